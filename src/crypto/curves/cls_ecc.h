// The public class Ecc: new elliptic-curve keys, ECDSA and ECDH, with all bytes as encoded text. It keeps nothing
// between calls. Any thread may call it.
#pragma once
#include "core/call/cls_base.h"
#include "core/string/xstring.h"

namespace tolvane {

class ClsPrivateKey;
class ClsPrng;
class ClsPublicKey;

/// Keys on elliptic curves: signatures and shared secrets.
class ClsEcc : public ClsBase {
 public:
  static ClsEcc* createNew();  // null when memory runs out

  /// Makes a new key on the curve `secp256r1` (P-256), `secp384r1`, `secp521r1`, `secp192r1` or `secp256k1`.
  ClsPrivateKey* GenEccKey(const XString& curveName, ClsPrng* prng);
  /// The key that has this private number, as encoded text.
  ClsPrivateKey* GenEccKey2(const XString& curveName, const XString& encodedK, const XString& encoding);

  /// The secret that both sides find from their own private key and the other's public one.
  bool SharedSecretENC(ClsPrivateKey* privateKey, ClsPublicKey* publicKey, const XString& encoding, XString& out);
  /// The signature of a hash, both as encoded text.
  bool SignHashENC(const XString& encodedHash, const XString& encoding, ClsPrivateKey* key, ClsPrng* prng,
                   XString& out);
  /// 1 when the signature fits the hash, 0 when not, -1 when it can't be checked.
  int32_t VerifyHashENC(const XString& encodedHash, const XString& encodedSignature, const XString& encoding,
                        ClsPublicKey* key);
};

}  // namespace tolvane
