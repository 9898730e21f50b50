/*
 * Checks and makes SSH signatures, each a method name followed by a value, over data that the
 * caller gives whole. Checking settles names and types first, then loads the key and writes it
 * again, and only then lets the kind of the loaded key choose the arithmetic. Signing also goes by
 * the kind of the key, and puts the name in front last. ECDSA values need a conversion both ways,
 * since SSH writes their two numbers with lengths and the curve code takes them at fixed width.
 */
#include "ssh/transport/host_key.h"

#include <string.h>

#include "core/log/refuse.h"
#include "crypto/dsa/signature_pair.h"
#include "crypto/hash/hash_registry.h"
#include "crypto/keys/public_key.h"
#include "crypto/keys/ssh_blob.h"
#include "crypto/random/prng.h"
#include "crypto/rsa/rsa.h"
#include "crypto/secret.h"
#include "ssh/transport/messages.h"

namespace tolvane {
namespace {

struct Digest {
  Digest(int hashId, std::string_view data) : size(hashDigestLength(hashId)) {
    hashBytes(data.data(), data.size(), hashId, bytes);
  }
  uint8_t bytes[64];
  uint32_t size;
};

constexpr uint32_t kDsaHalf = 20, kEd25519Signature = 64;

const uint8_t* bytesOf(std::string_view text) { return reinterpret_cast<const uint8_t*>(text.data()); }

// Some servers drop the zeros at the start of a signature.
bool verifyRsa(const rsa_key& key, const SshSignatureMethod& method, std::string_view signature, std::string_view data,
               LogBase& log) {
  const size_t size = size_t(mp_int::unsignedByteLength(key.n));
  // A longer one must go first, since the subtraction below would wrap. With a key of 256 bytes, a
  // signature of 254 gets two zeros in front and is checked as 256.
  if (signature.size() > size) return false;
  DataBuffer whole;
  whole.appendCharN(0, size - signature.size());
  whole.append(signature);
  const Digest digest(method.hashId, data);
  return Rsa2::verifyHashStrict(whole.getData(), whole.getSize(), digest.bytes, digest.size, Rsa2::kPkcs1,
                                method.hashId, key, log);
}

bool verifyEcdsa(const _qxEccKey& key, const SshSignatureMethod& method, std::string_view signature,
                 std::string_view data, LogBase& log) {
  DataBuffer numbers, raw;
  numbers.append(signature);
  uint32_t at = 0;
  SignaturePair pair;
  bool valid = false;
  const Digest digest(method.hashId, data);
  // r must be read before s, as at moves on with each. writeRaw brings both to the size of the
  // curve. The last test is needed because the result of eccVerifyHash alone doesn't say that the
  // signature fits.
  return sshGetMpInt(numbers, at, pair.r) && sshGetMpInt(numbers, at, pair.s) &&
         pair.writeRaw(key.m_curve.m_size, raw) &&
         key.eccVerifyHash(raw.getData(), raw.getSize(), digest.bytes, digest.size, valid, log) && valid;
}

bool verify(const _qxPublicKey& key, const SshSignatureMethod& method, std::string_view signature,
            std::string_view data, LogBase& log) {
  if (const rsa_key* rsa = key.getRsaKey()) return verifyRsa(*rsa, method, signature, data, log);
  if (const _qxEccKey* ecc = key.getEccKey()) return verifyEcdsa(*ecc, method, signature, data, log);
  // DSA and Ed25519 get the data itself, not a digest, and a value of fixed length: 2 * 20 = 40
  // bytes for DSA, with no lengths inside.
  if (const dsa_key* dsa = key.getDsaKey())
    return signature.size() == 2 * kDsaHalf &&
           dssVerifySig(*dsa, signature.data(), signature.size(), false, data.data(), data.size(), log);
  const _qxEd25519* ed25519 = key.getEd25519Key();
  return ed25519 && signature.size() == kEd25519Signature &&
         ed25519Verify(data.data(), data.size(), bytesOf(signature), ed25519->m_public.getData());
}

bool sign(const _qxPublicKey& key, const SshSignatureMethod& method, std::string_view data, DataBuffer& out,
          LogBase& log) {
  if (const _qxEd25519* ed25519 = key.getEd25519Key()) {
    SecretBytes pair(ed25519->m_private.view());
    uint8_t signature[kEd25519Signature];
    // The signing call takes the private half followed by the public one. A key without its
    // private half falls short of 64 bytes and fails here.
    return pair.appendDb(ed25519->m_public) && pair.getSize() == sizeof signature &&
           ed25519Sign(data.data(), data.size(), pair.getData(), signature) && out.append(signature, sizeof signature);
  }
  const Digest digest(method.hashId, data);
  if (const rsa_key* rsa = key.getRsaKey())
    return Rsa2::padAndSignHash(digest.bytes, digest.size, Rsa2::kPkcs1, method.hashId, *rsa, Rsa2::kPrivateKey, out,
                                log);
  if (const dsa_key* dsa = key.getDsaKey())
    return dsaSignHashRs(digest.bytes, digest.size, *dsa, out, log) && out.getSize() == 2 * kDsaHalf;
  const _qxEccKey* ecc = key.getEccKey();
  _qxPrngR250 random;
  DataBuffer raw;
  SignaturePair pair;
  return ecc && ecc->eccSignHash(digest.bytes, digest.size, random, false, raw, log) && pair.readRaw(raw.view()) &&
         sshPutMpInt(pair.r, out) && sshPutMpInt(pair.s, out);
}

}  // namespace

// On false the key may have been loaded already, so it counts only after true.
bool sshVerifySignature(const SshSignatureMethod& method, std::string_view keyBlob, std::string_view signature,
                        std::string_view data, _qxPublicKey& key, LogBase& log) {
  const LogContextExitor context(log, "verifyHostKey");
  DataBuffer blob, again;
  blob.append(keyBlob);
  SshFields fields(signature);
  const std::string_view name = fields.string(), value = fields.string();
  // An RSA key keeps the type ssh-rsa while its signature may be named rsa-sha2-256, so name and
  // key type are compared separately.
  if (!fields.ok() || name != method.name || sshKeyTypeOf(blob) != method.keyType)
    return refuse("The host key or its signature is not of the type that was agreed.", log);
  // The key written anew must be the same: its own fields can't name another type or curve.
  if (!publicKeyBlobsToKey(blob, DataBuffer(), true, key, log) || !keyToPublicKeyBlob(key, again, log) ||
      !again.equals(blob))
    return refuse("The host key is malformed.", log);
  return verify(key, method, value, data, log) || refuse("The signature of the server is wrong.", log);
}

bool sshSign(const SshSignatureMethod& method, const _qxPublicKey& key, std::string_view data, DataBuffer& out,
             LogBase& log) {
  DataBuffer signature;
  // The data must not lie in out, which is emptied before the data is read. If signing fails, out
  // stays empty.
  out.clear();
  return sign(key, method, data, signature, log) && sshPutString(method.name, out) &&
         sshPutString(signature.view(), out);
}

}  // namespace tolvane
