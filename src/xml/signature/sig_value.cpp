/*
 * Makes and checks the value of a signature over the bytes of a SignedInfo, with a key pair or
 * with an HMAC secret. Both directions hash those bytes with the hash that the method names.
 * Signing then picks the algorithm by the kind of key it gets, while verifying picks it by the
 * scheme of the method and refuses a key of another kind. The HMAC check makes the MAC anew and
 * compares, so it shares its path with signing. Nothing is kept between calls.
 */
#include "xml/signature/sig_value.h"

#include "core/log/refuse.h"
#include "core/string/cstring.h"
#include "crypto/dsa/signature_pair.h"
#include "crypto/hash/hash_registry.h"
#include "crypto/hash/hmac.h"
#include "crypto/keys/public_key.h"
#include "crypto/random/prng.h"
#include "crypto/rsa/rsa.h"
#include "crypto/secret.h"
#include "text/charset.h"
#include "text/cls_encode.h"
#include "text/decode_key.h"

namespace tolvane {
namespace {

constexpr int kPrivateKey = 1;

// A scheme other than kRsaPss gives PKCS #1 here, so the answer has a meaning only where the key
// is known to be RSA.
int paddingOf(SignatureMethod method) { return method.scheme == SignatureMethod::kRsaPss ? Rsa2::kPss : Rsa2::kPkcs1; }

bool verifyRsa(const DataBuffer& hash, SignatureMethod method, const rsa_key* key, std::string_view value,
               LogBase& log) {
  if (!key) return refuse("Public key is not an RSA key.", log);
  if (Rsa2::verifyHashStrict(value.data(), value.size(), hash.getData(), hash.getSize(), paddingOf(method),
                             method.hashId, *key, log)) {
    return true;
  }
  log.LogError("RSA verify hash found the signature to be invalid.");
  log.LogDataHexDb("signedInfoHash", hash);
  return false;
}

bool verifyDsa(const DataBuffer& hash, const dsa_key* key, std::string_view value, LogBase& log) {
  if (!key) return refuse("Public key is not an DSA key.", log);
  SignaturePair pair;
  bool valid = false;
  // If readRaw fails, r and s are not used. The flag starts as false, so a true result needs both
  // a check that ran and a match that it found.
  const bool ran =
      pair.readRaw(value) && dsaVerifyHashRaw(pair.r, pair.s, hash.getData(), hash.getSize(), *key, valid, log);
  return (ran && valid) || refuse("DSA verify hash failed.", log);
}

bool verifyEcdsa(const DataBuffer& hash, const _qxEccKey* key, std::string_view value, LogBase& log) {
  if (!key) return refuse("Public key is not an ECDSA key.", log);
  bool valid = false;
  if (!key->eccVerifyHash(value.data(), value.size(), hash.getData(), hash.getSize(), valid, log))
    return refuse("ECDSA verify hash failed.", log);
  return valid || refuse("ECDSA verify hash found the signature to be invalid.", log);
}

}  // namespace

bool decodeHmacKey(const XString& text, const XString& encoding, DataBuffer& key, LogBase& log) {
  // Cleared first, so that an empty text, which counts as success, leaves an empty key and not the
  // one from before.
  key.secureClear();
  const int32_t mode = encodingModeFromName(encoding.getUtf8()), codePage = codePageFromName(encoding.getUtf8());
  return text.isEmpty() ||
         decodeKey(text.view(),
                   mode       ? mode
                   : codePage ? codePage
                              : EncodingMode::base64,
                   key, log) ||
         refuse("The text yields no key in this encoding.", "encoding", encoding, log);
}

bool signWithKey(std::string_view signedInfo, SignatureMethod method, const _qxPublicKey& key, DataBuffer& value,
                 LogBase& log) {
  DataBuffer hash;
  hashBytesToDb(signedInfo.data(), signedInfo.size(), method.hashId, hash);
  if (log.m_verboseLogging) log.LogDataHexDb("signedInfoHash", hash);
  // The kind of key picks the algorithm. The method adds only the hash and, for RSA, the padding.
  if (const rsa_key* const rsa = key.getRsaKey()) {
    return Rsa2::padAndSignHash(hash.getData(), hash.getSize(), paddingOf(method), method.hashId, *rsa, kPrivateKey,
                                value, log) ||
           refuse("Failed to RSA sign.", log);
  }
  if (const dsa_key* const dsa = key.getDsaKey()) {
    return dsaSignHashRs(hash.getData(), hash.getSize(), *dsa, value, log) ||
           refuse("Unable to create DSA signature.", log);
  }
  if (!key.isEcc()) return refuse("Not an ECDSA key.", log);
  _qxPrngR250 random;
  return key.getEccKey()->eccSignHash(hash.getData(), hash.getSize(), random, false, value, log) ||
         refuse("Unable to create ECDSA signature.", log);
}

bool signWithHmac(std::string_view signedInfo, int hashId, const DataBuffer& key, DataBuffer& value, LogBase& log) {
  return Hmac::doHmacToDb(signedInfo.data(), signedInfo.size(), key.getData(), key.getSize(), hashId, value) ||
         refuse("HMAC failed.", log);
}

bool verifyWithKey(std::string_view signedInfo, SignatureMethod method, const _qxPublicKey& key, std::string_view value,
                   LogBase& log) {
  DataBuffer hash;
  hashBytesToDb(signedInfo.data(), signedInfo.size(), method.hashId, hash);
  // Each check gets a null pointer when the key is of another kind and refuses it, so an ECDSA
  // signature with an RSA key fails before any arithmetic. What is neither DSA nor ECDSA goes to
  // RSA, so the caller has to send an HMAC method to verifyWithHmac instead.
  if (method.scheme == SignatureMethod::kDsa) return verifyDsa(hash, key.getDsaKey(), value, log);
  if (method.scheme == SignatureMethod::kEcdsa) return verifyEcdsa(hash, key.getEccKey(), value, log);
  return verifyRsa(hash, method, key.getRsaKey(), value, log);
}

bool verifyWithHmac(std::string_view signedInfo, int hashId, const DataBuffer& key, std::string_view value,
                    LogBase& log) {
  // HMAC is defined for an empty key too, and anybody can compute such a MAC, so a missing key
  // must not get as far as the comparison.
  if (key.isEmpty()) return refuse("No HMAC key available to verify signature.", log);
  SecretBytes mac;
  if (!signWithHmac(signedInfo, hashId, key, mac, log)) return refuse("HMAC verify failed.", log);
  // Both lengths take part, so a shortened MAC does not match. The time taken must not tell how
  // many leading bytes were right.
  return constantTimeEquals(mac.getData(), mac.getSize(), value.data(), value.size()) ||
         refuse("HMAC validation failed.", log);
}

}  // namespace tolvane
