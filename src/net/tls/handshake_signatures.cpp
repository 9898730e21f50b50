/*
 * Signs and checks handshake hashes with whichever key the key object holds, elliptic-curve or
 * RSA. hashIdOf turns a TLS 1.2 hash number into the library's id, and that id steers the other
 * two: for RSA, kHashSslHandshake selects the bare pair of digests, another id the PKCS #1 form.
 * The functions share no state.
 */
#include "net/tls/handshake_signatures.h"

#include <iterator>

#include "core/log/refuse.h"
#include "crypto/hash/hash_registry.h"
#include "crypto/keys/public_key.h"
#include "crypto/random/prng.h"
#include "crypto/rsa/rsa.h"

namespace tolvane {

int hashIdOf(uint32_t tlsHashCode) {
  // The index is the TLS number: 4 gives kHashSha256, while the gaps and numbers above 6 give 0.
  constexpr int ids[] = {0, 0, kHashSha1, 0, kHashSha256, kHashSha384, kHashSha512};
  return tlsHashCode < std::size(ids) ? ids[tlsHashCode] : 0;
}

bool signHandshakeHash(const DataBuffer& hash, int hashId, const _qxPublicKey& key, DataBuffer& signature,
                       LogBase& log) {
  if (const _qxEccKey* const ecc = key.getEccKey()) {
    constexpr uint32_t kSha1Size = 20;  // before TLS 1.2 it stands behind the MD5, and is signed alone
    // Of the 36 bytes the first 16 are skipped. The whole pair must be passed, as a hash below 20
    // bytes would make the subtraction wrap.
    const uint32_t before = hashId == kHashSslHandshake ? hash.getSize() - kSha1Size : 0;
    _qxPrngR250 random;
    return ecc->eccSignHash(hash.getData() + before, hash.getSize() - before, random, true, signature, log);
  }
  const rsa_key* const rsa = key.getRsaKey();
  if (!rsa) return refuse("This key can't sign.", log);
  return hashId == kHashSslHandshake ? Rsa2::signSslSig(hash.getData(), hash.getSize(), *rsa, signature, log)
                                     : Rsa2::padAndSignHash(hash.getData(), hash.getSize(), Rsa2::kPkcs1, hashId, *rsa,
                                                            Rsa2::kPrivateKey, signature, log);
}

bool verifyHandshakeHash(const DataBuffer& hash, int hashId, const DataBuffer& signature, const _qxPublicKey& key,
                         LogBase& log) {
  const uint8_t* const sig = signature.getData();
  const uint32_t sigLen = signature.getSize();
  bool valid = false;
  // Nothing is cut off here, unlike in signing: composeVerifyData already chooses SHA-1 alone for
  // signatures other than RSA.
  if (const _qxEccKey* const ecc = key.getEccKey())
    return ecc->eccVerifyHash(sig, sigLen, hash.getData(), hash.getSize(), valid, log) && valid;
  const rsa_key* const rsa = key.getRsaKey();
  if (!rsa) return refuse("Unsupported kex signature algorithm.", log);
  if (hashId != kHashSslHandshake)
    return Rsa2::verifyHashStrict(sig, sigLen, hash.getData(), hash.getSize(), Rsa2::kPkcs1, hashId, *rsa, log);
  return Rsa2::verifySslSig(sig, sigLen, hash.getData(), hash.getSize(), valid, *rsa, log) && valid;
}

}  // namespace tolvane
