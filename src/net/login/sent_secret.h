// The secret in the last command to a mail or file server. Some servers repeat a login that they refuse, and replies
// stand in logs. One thread at a time.
#pragma once
#include <string>
#include <string_view>

#include "crypto/secret.h"

namespace tolvane {

class SentSecret {
 public:
  void set(std::string_view secret);
  // A whole line, if it was a login: "PASS ..." and "ACCT ..." have all behind the word, others the last word.
  void note(std::string_view line, bool isLogin);
  void hideIn(std::string& reply) const;
  void hideIn(StringBuffer& reply) const;

 private:
  SecretText m_secret;
};

}  // namespace tolvane
