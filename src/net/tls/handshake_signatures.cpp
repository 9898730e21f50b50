#include "net/tls/handshake_signatures.h"

#include "core/log/refuse.h"
#include "crypto/hash/hash_registry.h"
#include "crypto/keys/public_key.h"
#include "crypto/rsa/rsa.h"

namespace tolvane {

bool signHandshakeHash(const DataBuffer& hash, int hashId, const rsa_key& key, DataBuffer& signature, LogBase& log) {
  return hashId == kHashSslHandshake ? Rsa2::signSslSig(hash.getData(), hash.getSize(), key, signature, log)
                                     : Rsa2::padAndSignHash(hash.getData(), hash.getSize(), Rsa2::kPkcs1, hashId, key,
                                                            Rsa2::kPrivateKey, signature, log);
}

bool verifyHandshakeHash(const DataBuffer& hash, int hashId, const DataBuffer& signature, const _qxPublicKey& key,
                         LogBase& log) {
  const uint8_t* const sig = signature.getData();
  const uint32_t sigLen = signature.getSize();
  bool valid = false;
  if (const _qxEccKey* const ecc = key.getEccKey())
    return ecc->eccVerifyHash(sig, sigLen, hash.getData(), hash.getSize(), valid, log) && valid;
  const rsa_key* const rsa = key.getRsaKey();
  if (!rsa) return refuse("Unsupported kex signature algorithm.", log);
  if (hashId != kHashSslHandshake)
    return Rsa2::verifyHashStrict(sig, sigLen, hash.getData(), hash.getSize(), Rsa2::kPkcs1, hashId, *rsa, log);
  return Rsa2::verifySslSig(sig, sigLen, hash.getData(), hash.getSize(), valid, *rsa, log) && valid;
}

}  // namespace tolvane
