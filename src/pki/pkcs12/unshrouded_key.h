// A private key in the clear, with the attributes that came with it from a PFX or a PEM text, or will be written with
// it. It has one owner.
#pragma once
#include "crypto/keys/public_key.h"
#include "pki/pkcs12/safe_bag_attributes.h"

namespace tolvane {

class UnshroudedKey2 : public NonRefCountedObj {
 public:
  bool makeLocalKeyId(LogBase& log);  // from the public key, so that its certificate can get the same

  _qxPublicKey key;
  SafeBagAttributes bagAttrs;
};

}  // namespace tolvane
