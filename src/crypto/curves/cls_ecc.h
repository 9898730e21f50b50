// The public class Ecc: new elliptic-curve keys, ECDSA and ECDH, with all bytes as encoded text. It keeps nothing
// between calls. Any thread may call it.
#pragma once
#include "core/call/cls_base.h"
#include "core/string/xstring.h"

namespace tolvane {

class ClsPrivateKey;
class ClsPrng;
class ClsPublicKey;

class ClsEcc : public ClsBase {
 public:
  static ClsEcc* createNew();  // null when memory runs out

  // The curves are secp256r1 (P-256), secp384r1, secp521r1, secp192r1 and secp256k1.
  ClsPrivateKey* GenEccKey(const XString& curveName, ClsPrng* prng);
  // From the private number.
  ClsPrivateKey* GenEccKey2(const XString& curveName, const XString& encodedK, const XString& encoding);

  bool SharedSecretENC(ClsPrivateKey* privateKey, ClsPublicKey* publicKey, const XString& encoding, XString& out);
  // The signature is DER.
  bool SignHashENC(const XString& encodedHash, const XString& encoding, ClsPrivateKey* key, ClsPrng* prng,
                   XString& out);
  // The signature is DER, or r and s side by side. 1: valid, 0: invalid, -1: the check could not be made.
  int32_t VerifyHashENC(const XString& encodedHash, const XString& encodedSignature, const XString& encoding,
                        ClsPublicKey* key);
};

}  // namespace tolvane
