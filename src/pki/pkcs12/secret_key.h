// A symmetric key as Java keeps it in a PFX file: a PrivateKeyInfo whose algorithm is that of a cipher or an HMAC. It
// has one owner.
#pragma once
#include <string>
#include <string_view>

#include "crypto/secret.h"
#include "pki/pkcs12/safe_bag_attributes.h"

namespace tolvane {

struct Pkcs12SecretKey {
  // The algorithm has its name in Java, such as "AES". False for one that is not known here.
  bool set(std::string_view algorithm, std::string_view key, LogBase& log);
  bool get(std::string& algorithm, std::string_view& key, LogBase& log) const;  // the key lies in `info`

  SecretBytes info;
  SafeBagAttributes bagAttrs;
};

}  // namespace tolvane
