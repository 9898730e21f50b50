/*
 * Turns a password and a salt into key material as PKCS#12 prescribes, and uses it to encrypt, to
 * decrypt and to check the MAC of a PFX. Encryption, decryption and the MAC all go through
 * deriveKey, where a purpose byte keeps the key, the IV and the MAC key apart. The MAC check
 * parses the file itself, tries the password in its given form and then in the other one, and
 * leaves the form that fits in the caller's PbePassword, so that later decryptions can start with
 * it. Nothing is kept between calls.
 */
#include "pki/pkcs12/pkcs12_kdf.h"

#include <algorithm>

#include "core/log/refuse.h"
#include "core/string/cstring.h"
#include "core/string/xstring.h"
#include "crypto/hash/hash_registry.h"
#include "crypto/hash/hmac.h"
#include "crypto/keys/key_cipher.h"
#include "crypto/secret.h"
#include "pki/asn1/der_parts.h"
#include "pki/asn1/der_reader.h"
#include "pki/asn1/oid.h"

namespace tolvane {

static constexpr uint32_t kCutPasswordBytes = 64;

PbePassword::Form PbePassword::otherForm() const {
  // The answer depends on the text alone. Once the form is kNull or kCut the same form comes back,
  // so a caller must compare the two before it tries again. Cutting matters from 32 UTF-16 units
  // on: 31 of them and the terminator are exactly 64 bytes.
  if (text.isEmpty()) return kNull;
  return text.getSizeUtf16() >= kCutPasswordBytes ? kCut : kStandard;
}

bool checkIterationCount(int64_t iterations, LogBase& log, int64_t most) {
  // Zero passes, as deriveKey treats it like 1. The parameter is signed and wide so that a count
  // read from a file is judged before it is narrowed to 32 bits.
  if (iterations >= 0 && iterations <= most) return true;
  log.LogError("The iteration count is out of range.");
  log.LogDataInt64("iterationCount", iterations);
  return false;
}

// As many copies of the bytes, and a part of one, as fill the blocks that one copy touches.
static bool appendRepeated(std::string_view bytes, size_t blockLength, DataBuffer& out) {
  // Rounds the length up to whole blocks. With blocks of 64 bytes, a salt of 20 gives 64: three
  // copies and 4 bytes more. No bytes at all give no block, and the loop does not start.
  for (size_t left = (bytes.size() + blockLength - 1) / blockLength * blockLength; left;) {
    const std::string_view piece = bytes.substr(0, left);
    if (!out.append(piece)) return false;
    left -= piece.size();
  }
  return true;
}

// block += the digest, repeated to the block's length, + 1: big-endian, without the last carry.
static void addDigest(const HashEngine& hash, const uint8_t* digest, uint8_t* block) {
  // The sum begins with the 1 to be added and then carries from byte to byte, starting at the
  // last. A block byte of 255 and a digest byte of 1 make 257: 1 is stored and 1 carried. It stays
  // below 512, so the carry is at most 1.
  uint32_t sum = 1;
  for (size_t i = hash.blockLength; i-- > 0; sum >>= 8) {
    sum += block[i] + digest[i % hash.digestLength];
    block[i] = uint8_t(sum);
  }
}

bool Pkcs12Crypto::deriveKey(const PbePassword& password, std::string_view salt, Purpose purpose, uint32_t iterations,
                             int hashId, uint32_t numBytes, DataBuffer& out, LogBase& log) {
  const LogContextExitor context(log, "deriveKey");
  out.setSecureFlag(true);
  out.clear();
  const HashEngine* const hash = hashEngineFor(hashId);
  // A caller that gets false here finds out empty, not with an older key in it.
  if (!hash || !checkIterationCount(iterations, log)) return false;

  SecretBytes secret, input;
  // An empty password in standard form still has its terminator, two zero bytes that are repeated
  // to fill a block. In the null form there is no password block, and so the keys differ.
  if (password.form != PbePassword::kNull) {
    password.text.getUtf16Be(false, secret);
    secret.appendCharN(0, 2);
  }
  const size_t secretLength = password.form == PbePassword::kCut ? kCutPasswordBytes : secret.getSize();
  // The input is one block of the purpose byte, then the blocks of the salt, then those of the
  // password. The loop below relies on this order.
  if (!input.appendCharN(purpose, hash->blockLength) || !appendRepeated(salt, hash->blockLength, input) ||
      !appendRepeated(secret.view().substr(0, secretLength), hash->blockLength, input))
    return false;

  // Room for 64 bytes, the length of SHA-512. A hash with a longer digest would need a larger
  // buffer.
  uint8_t digest[64];
  bool ok = true;
  while (ok && out.getSize() < numBytes) {
    hashOnce(*hash, input.getData(), input.getSize(), digest);
    // Hashing the input was the first iteration, so counting starts at 1. A key of 24 bytes with
    // SHA-1 takes two passes of the outer loop, for 20 bytes and then 4, each with the full count.
    for (uint32_t i = 1; i < iterations; i++) hashOnce(*hash, digest, hash->digestLength, digest);
    ok = out.append(digest, std::min<uint32_t>(hash->digestLength, numBytes - out.getSize()));
    // Starts behind the purpose block, which stays the same for each digest. The changed salt and
    // password blocks make the next digest differ.
    for (uint32_t at = hash->blockLength; at < input.getSize(); at += hash->blockLength)
      addDigest(*hash, digest, input.getData() + at);
  }
  // An ordinary memset could be optimised away here, and the digest is key material.
  explicit_bzero(digest, sizeof digest);
  return ok;
}

static bool deriveKeyAndIv(const PbePassword& password, const KeyCipher& cipher, std::string_view salt,
                           uint32_t iterations, DataBuffer& key, DataBuffer& iv, LogBase& log) {
  const auto derive = [&](Pkcs12Crypto::Purpose purpose, uint32_t numBytes, DataBuffer& out, const char* failure) {
    return Pkcs12Crypto::deriveKey(password, salt, purpose, iterations, kHashSha1, numBytes, out, log) ||
           refuse(failure, log);
  };
  // The IV is as long as the cipher's block. A stream cipher has none: deriveKey then succeeds
  // with an empty result.
  const uint32_t ivBytes = cipher.mode == KeyCipher::kStream ? 0 : cipher.id == kCipherAes ? 16 : 8;
  return derive(Pkcs12Crypto::kCipherKey, cipher.keyBytes, key, "PKCS12 derive key failed.") &&
         derive(Pkcs12Crypto::kIv, ivBytes, iv, "PKCS12 derive IV failed.");
}

bool Pkcs12Crypto::decryptPkcs12(const PbePassword& password, const KeyCipher& cipher, std::string_view salt,
                                 uint32_t iterations, const DataBuffer& input, DataBuffer& out, LogBase& log) {
  const LogContextExitor context(log, "decryptPkcs12");
  DataBuffer key, iv;
  return deriveKeyAndIv(password, cipher, salt, iterations, key, iv, log) &&
         cipher.decrypt(key.view(), iv.view(), input, out, log);
}

bool Pkcs12Crypto::encryptPkcs12(const PbePassword& password, const KeyCipher& cipher, std::string_view salt,
                                 uint32_t iterations, const DataBuffer& input, DataBuffer& out, LogBase& log) {
  const LogContextExitor context(log, "encryptPkcs12");
  DataBuffer key, iv;
  return deriveKeyAndIv(password, cipher, salt, iterations, key, iv, log) &&
         cipher.encrypt(key.view(), iv.view(), input, out, log);
}

bool Pkcs12Crypto::computeMac(const PbePassword& password, int hashId, std::string_view salt, uint32_t iterations,
                              std::string_view content, DataBuffer& out, LogBase& log) {
  out.clear();
  DataBuffer key;
  return deriveKey(password, salt, kMacKey, iterations, hashId, hashDigestLength(hashId), key, log) &&
         Hmac::doHmacToDb(content.data(), content.size(), key.getData(), key.getSize(), hashId, out);
}

namespace {

struct MacData {
  int hashId = 0;
  std::string_view digest, salt;
  // Stays 1 when the file names no count, which is the default in the standard.
  int64_t iterations = 1;
};

// The octets of the authSafe: ContentInfo { type, [0] { OCTET STRING } }. All that the reader will take is covered.
bool readAuthenticatedContent(DerReader contentInfo, DataBuffer& out, LogBase& log) {
  DerItem type, wrapper, octets;
  if (!contentInfo.next(type) || !contentInfo.next(wrapper)) return refuse("Unexpected ASN.1 (2)", log);
  if (!contentInfo.inside(wrapper).read(AsnTag::OctetString, octets)) return refuse("Unexpected ASN.1 (3)", log);
  // The reader joins the same wrapper with the same function, so the bytes under the MAC are the
  // ones it goes on to parse.
  if (!appendOctets(wrapper, out) || out.isEmpty())
    return refuse("Failed to get data to be digested for password verification.", log);
  return true;
}

bool readMacData(DerReader parts, MacData& mac, LogBase& log) {
  DerItem digestInfo, algorithm, oid, digest, salt, iterations;
  if (!parts.read(AsnTag::Sequence, digestInfo)) return refuse("Unexpected ASN.1 (4)", log);
  DerReader digestParts = parts.inside(digestInfo);
  if (!digestParts.read(AsnTag::Sequence, algorithm) || !digestParts.inside(algorithm).read(AsnTag::Oid, oid) ||
      !digestParts.read(AsnTag::OctetString, digest))
    return refuse("Unexpected ASN.1 (4)", log);
  // The count is optional: a missing one is fine, one that does not fit the integer is not.
  if (!parts.read(AsnTag::OctetString, salt) ||
      (parts.read(AsnTag::Integer, iterations) && !iterations.getInt(mac.iterations)))
    return refuse("Unexpected ASN.1 (5)", log);
  mac.digest = digest.content;
  mac.salt = salt.content;

  // Logged ahead of the checks below, so that the log also shows an algorithm or a count that gets
  // refused.
  StringBuffer oidText;
  oidToText(oid.content, oidText);
  log.LogDataUint32("saltNumBytes", uint32_t(mac.salt.size()));
  log.LogDataBase64("saltBase64", mac.salt.data(), mac.salt.size());
  log.LogDataInt64("numIterations", mac.iterations);
  log.LogDataSb("macHashOid", oidText);
  log.LogDataHex("macStoredDigest", mac.digest.data(), mac.digest.size());
  const HashAlgorithm* const hash = HashAlgorithm::withOid(oid.content);
  if (!hash) return refuse("Unsupported hash algorithm in the PFX MacData.", log);
  mac.hashId = hash->id;
  return checkIterationCount(mac.iterations, log);
}

}  // namespace

bool Pkcs12Crypto::verifyHmacIntegrity(const DataBuffer& pfxDer, PbePassword& password, LogBase& log) {
  const LogContextExitor context(log, "verifyHmacIntegrity");
  DerReader file(pfxDer.view(), DerReader::Ber);
  DerItem pfx, version, authSafe, macItem;
  if (!file.read(AsnTag::Sequence, pfx)) return refuse("Failed to decode PFX ASN.1 for integrity verification.", log);
  DerReader parts = file.inside(pfx);
  if (!parts.next(version) || !parts.read(AsnTag::Sequence, authSafe)) return refuse("Unexpected ASN.1 (1)", log);
  if (parts.atEnd()) {
    log.LogInfo("PFX does not have MacData for integrity verification.");
    return true;
  }
  SecretBytes content;  // may hold keys that are not encrypted
  MacData mac;
  if (!readAuthenticatedContent(parts.inside(authSafe), content, log)) return false;
  if (!parts.read(AsnTag::Sequence, macItem)) return refuse("Unexpected ASN.1 (4)", log);
  if (!readMacData(parts.inside(macItem), mac, log)) return false;

  // Stores the form only after a match, so a failed check leaves the password as it was.
  const auto fits = [&](PbePassword::Form form) {
    SecretBytes computed;
    if (!computeMac({password.text, form}, mac.hashId, mac.salt, uint32_t(mac.iterations), content.view(), computed,
                    log) ||
        !constantTimeEquals(computed.getData(), computed.getSize(), mac.digest.data(), mac.digest.size()))
      return false;
    password.form = form;
    return true;
  };
  const bool verified = fits(password.form) || (password.otherForm() != password.form && fits(password.otherForm()));
  log.LogInfo(verified ? "Password and HMAC verified." : "Failed to verify PFX HMAC with password.");
  return verified;
}

}  // namespace tolvane
