// What the two Digest logins, of HTTP and of SASL, are made of: parameters and hashes. Any thread.
#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "core/string/string_buffer.h"

namespace tolvane {

// name=value, name="quoted value", separated by commas.
class AuthParams {
 public:
  explicit AuthParams(std::string_view text);
  // The value without quotes and escapes, or null. Names are compared without regard to case.
  const std::string* find(std::string_view name) const;
  std::string valueOf(std::string_view name) const;  // empty when there is none

  struct Param {
    std::string name, value;
  };
  std::vector<Param> m_params;
};

// Appends name="value". False when the value holds a CR, LF or NUL, which no quotes can keep in.
bool appendQuotedParam(const char* name, std::string_view value, StringBuffer& out);

// Of texts with ":" between them.
class DigestHash {
 public:
  DigestHash(int hashId, std::initializer_list<std::string_view> parts);
  ~DigestHash();  // wipes it: the hash of a password is as good as the password
  std::string_view raw() const { return {m_raw, m_length}; }
  std::string_view hex() const { return {m_hex, 2 * m_length}; }  // in small letters

 private:
  size_t m_length;
  char m_raw[64], m_hex[128];
};

inline constexpr char kFirstNonceCount[] = "00000001";  // every nonce is used once

// The one that both sides know: "auth" out of a list such as "auth,auth-int", as it is written there. Empty: none.
std::string_view chooseQop(std::string_view list);

}  // namespace tolvane
