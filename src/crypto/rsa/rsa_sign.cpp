// Signatures. What PKCS#1 signs is a DigestInfo: the hash together with the name of its algorithm, in DER.
#include <algorithm>

#include "core/log/refuse.h"
#include "crypto/hash/hash_registry.h"
#include "crypto/rsa/rsa.h"
#include "crypto/rsa/rsa_padding.h"
#include "crypto/rsa/rsa_power.h"
#include "pki/asn1/oid.h"

namespace tolvane {

namespace {

// These are the DER tag bytes that begin each part of a DigestInfo. Each is followed by one length
// byte.
constexpr uint8_t kSequence = 0x30, kOid = 0x06, kNull = 0x05, kOctets = 0x04;

}  // namespace

// The DigestInfo up to the digest, whose length is below 100.
static void digestInfoHead(std::string_view oid, bool withNull, size_t digestLen, DataBuffer& out) {
  // The algorithm's part holds the OID with its tag and length, then an optional NULL of two
  // bytes. For SHA-256, whose OID has 9 bytes, that is 2 + 9 + 2 = 13.
  const size_t algorithmLen = 2 + oid.size() + (withNull ? 2 : 0);
  out.appendChar(kSequence);
  // What follows this byte is the algorithm's sequence with its own two bytes, then tag and length
  // of the digest, then the digest: 2 + 13 + 2 + 32 = 49 for SHA-256. One byte can state a DER
  // length only up to 127, hence the limit on the digest.
  out.appendChar(uint8_t(2 + algorithmLen + 2 + digestLen));
  out.appendChar(kSequence);
  out.appendChar(uint8_t(algorithmLen));
  out.appendChar(kOid);
  out.appendChar(uint8_t(oid.size()));
  out.append(oid);
  // The tag in the upper byte and a length of zero in the lower one make 05 00, a complete NULL.
  if (withNull) out.appendUint16_be(kNull << 8);
  out.appendChar(kOctets);
  out.appendChar(uint8_t(digestLen));
}

// Nothing is parsed here. For each known algorithm the head is built anew and compared with the
// start of the block, so only the exact encodings that digestInfoHead writes are accepted. Without
// a match the digest stays empty and hashId keeps its old value.
bool Rsa2::readDigestInfo(const DataBuffer& block, int& hashId, DataBuffer& digest) {
  digest.clear();
  for (const HashAlgorithm& hash : HashAlgorithm::all()) {
    const std::string_view oid = hash.oid;
    // An algorithm without an OID cannot be named in a DigestInfo, so there is no head to compare.
    if (oid.empty()) continue;
    // The algorithm's NULL parameter may be present or absent in signatures of others, while
    // encodeDigestInfo writes it.
    for (const bool withNull : {true, false}) {
      // Only one length of the digest can make the block as long as it is; all other bytes are then known.
      const size_t headLen = 8 + oid.size() + (withNull ? 2 : 0);
      // The first test keeps the unsigned subtraction from wrapping round and asks for at least
      // one byte of digest. A block of 51 bytes with an OID of 9 and a NULL has a head of 19,
      // which leaves 32 for the digest.
      if (block.getSize() <= headLen || block.getSize() - headLen > hash.length) continue;
      DataBuffer head;
      digestInfoHead(oid, withNull, block.getSize() - headLen, head);
      // Both outer lengths in the head were derived from the block's size, so a match also shows
      // that no bytes follow the digest.
      if (!block.beginsWith(head.getData(), head.getSize())) continue;
      hashId = hash.id;
      return digest.append(block.view().substr(headLen));
    }
  }
  return false;
}

// True means that the caller must stop, and the reason is then already in the log. A null pointer
// counts as empty whatever the count says.
static bool isEmpty(const void* bytes, size_t count, LogBase& log, const char* message = "Null or zero-length input") {
  if (bytes && count) return false;
  log.LogError(message);
  return true;
}

static bool isSignaturePadding(int padding, const char* message, LogBase& log) {
  if (padding == Rsa2::kPkcs1 || padding == Rsa2::kPss) return true;
  return refuse(message, log);
}

// The bytes are appended, so out must come in empty. The digest's length is not checked here:
// padAndSignHash does so first with checkHashLength.
static bool encodeDigestInfo(const void* hash, size_t hashLen, int hashId, DataBuffer& out, LogBase& log) {
  const HashAlgorithm* const algorithm = HashAlgorithm::withId(hashId);
  if (!algorithm) {
    StringBuffer name;
    hashAlgorithmDisplayName(hashId, name);
    log.LogError("No OID available for selected hash algorithm");
    log.LogDataSb("HashAlg", name);
    return false;
  }
  digestInfoHead(algorithm->oid, true, hashLen, out);
  return out.append(hash, hashLen);
}

static bool checkHashLength(size_t hashLen, int hashId, LogBase& log) {
  // An expected length of 0 gives nothing to compare with, so any length passes here.
  const uint32_t expected = hashDigestLength(hashId);
  if (hashLen == expected || expected == 0) return true;
  return refuse("The hash does not have the length of its algorithm.", "numBytes", int64_t(hashLen), log);
}

// Both ways to a PKCS#1 signature, padAndSignHash and signData, ask this before they build a
// block.
static bool allowsPkcs1(const rsa_key& key, LogBase& log) {
  return !key.allowsOnlyPss || refuse("This key allows signatures with PSS padding only.", log);
}

// The hash is padded to a block as long as the modulus and then raised to the power that keyType
// selects. The output is emptied before the checks, so that a refused call leaves no earlier
// signature in it.
bool Rsa2::padAndSignHash(const void* hash, size_t hashLen, int padding, int hashId, const rsa_key& key, int keyType,
                          DataBuffer& out, LogBase& log) {
  const LogContextExitor context(log, "padAndSignHash");
  out.clear();
  if (log.m_verboseLogging) {
    log.LogData("keyType", keyType == kPrivateKey ? "Private" : "Public");
    log.LogDataInt64("hashInSize", int64_t(hashLen));
    log.LogData("padding", padding == kPss ? "PSS" : "PKCS v1.5");
  }
  // The tests run from left to right and stop at the first that fails, so the log names one
  // reason. The key's restriction matters for PKCS#1 only; PSS passes without that question.
  if (isEmpty(hash, hashLen, log, "Null or empty input") ||
      !isSignaturePadding(padding, "Invalid padding selection", log) || !checkHashLength(hashLen, hashId, log) ||
      (padding == kPkcs1 && !allowsPkcs1(key, log))) {
    return false;
  }
  const uint32_t bits = key.getModulusBitLen();
  DataBuffer block;
  if (padding == kPss) {
    if (!pss_encode(hash, hashLen, hashId, bits, block, log)) return refuse("PSS encoding failed.", log);
  } else {
    DataBuffer digestInfo;
    // The 1 selects PKCS#1 block type 1, the type for signatures, which decodeSigned asks for
    // again when it reads one.
    if (!encodeDigestInfo(hash, hashLen, hashId, digestInfo, log) ||
        !Pkcs1_5_encode(digestInfo.getData(), digestInfo.getSize(), 1, bits, block, log)) {
      return false;
    }
  }
  return rsaBlockPower(block.getData(), block.getSize(), keyType, key, out, log);
}

// This needs no question to allowsPkcs1, since the padding is PSS in any case. Each step runs only
// if the one before succeeded, so the key is never applied to an incomplete block.
bool Rsa2::signPss(const void* hash, size_t hashLen, const rsa_key& key, int hashId, DataBuffer& out, LogBase& log) {
  const LogContextExitor context(log, "signPss");
  out.clear();
  DataBuffer block;
  return !isEmpty(hash, hashLen, log) && checkHashLength(hashLen, hashId, log) &&
         pss_encode(hash, hashLen, hashId, key.getModulusBitLen(), block, log) &&
         rsaBlockPower(block.getData(), block.getSize(), kPrivateKey, key, out, log);
}

// The data goes into the block as it is, without a DigestInfo around it. A caller who needs one
// must pass it in already encoded. Emptying out is left to the callers.
static bool signData(const void* data, size_t dataLen, const rsa_key& key, int keyType, DataBuffer& out, LogBase& log) {
  DataBuffer block;
  return allowsPkcs1(key, log) && Pkcs1_5_encode(data, dataLen, 1, key.getModulusBitLen(), block, log) &&
         rsaBlockPower(block.getData(), block.getSize(), keyType, key, out, log);
}

bool Rsa2::rsa_pad_and_sign(const void* data, size_t dataLen, const rsa_key& key, int keyType, DataBuffer& out,
                            LogBase& log) {
  const LogContextExitor context(log, "rsa_pad_and_sign");
  out.clear();
  return !isEmpty(data, dataLen, log, "Null or empty input") && signData(data, dataLen, key, keyType, out, log);
}

// The private key is used in any case, unlike in rsa_pad_and_sign, where the caller chooses.
// verifySslSig compares such a signature with the same data.
bool Rsa2::signSslSig(const void* data, size_t dataLen, const rsa_key& key, DataBuffer& out, LogBase& log) {
  const LogContextExitor context(log, "signSslSig");
  out.clear();
  return !isEmpty(data, dataLen, log) && signData(data, dataLen, key, kPrivateKey, out, log);
}

// Checks

static bool isTooLong(size_t sigLen, const rsa_key& key, LogBase& log) {
  // A shorter signature passes, because one that lost its leading zero bytes is still the same
  // number. For a modulus of 2048 bits the limit is 256 bytes. verifyHashStrict asks for the exact
  // length instead.
  if (sigLen <= size_t(mp_int::unsignedByteLength(key.n))) return false;
  log.LogError("The signature is longer than the key's modulus.");
  return true;
}

static bool decodeSigned(const DataBuffer& block, const rsa_key& key, DataBuffer& out, LogBase& log) {
  bool decoded;
  // recoverSigned may decode twice into the same buffer, so what a first attempt left must go.
  out.clear();
  return Pkcs1_5_decode(block.getData(), block.getSize(), 1, key.getModulusBitLen(), out, decoded, log);
}

// The signed bytes. Signatures of the Windows CryptoAPI come in reversed byte order.
static bool recoverSigned(const void* sig, size_t sigLen, const rsa_key& key, int keyType, bool isHash, DataBuffer& out,
                          LogBase& log) {
  DataBuffer block;
  bool reversed;
  // This call may already have turned the bytes round, where the input as given was no valid
  // number. Then there is no other order left to try, and a failure to decode is final.
  if (!rsaBlockPowerRetryReversed(sig, sigLen, keyType, key, block, reversed, log)) return false;
  if (reversed) {
    if (decodeSigned(block, key, out, log)) return true;
    return refuse("PKCS v1.5 decode failed", log);
  }
  // A failure of this first attempt is expected for signatures in reversed order, so its errors
  // are kept out of the caller's log.
  LogNull quiet;
  if (decodeSigned(block, key, out, quiet)) return true;
  // The block keeps its leading zeros, so a block of type 1 begins with 00 01 and the type is at
  // index 1. It must be read now, as the next power overwrites the block. It affects only the
  // wording of the log.
  const bool beginsRight = block.byteAt(1) == 1;
  StringBuffer message;
  message.append("Retry with reversed bytes to handle CryptoAPI produced signatures. ");
  // The number tells who called and how the first block began: (1) and (2) come from verifyHash,
  // (3) and (4) from rsa_unsign, the even ones with the right type byte.
  message.append(isHash ? (beginsRight ? "(2)" : "(1)") : (beginsRight ? "(4)" : "(3)"));
  log.LogInfo(message.getString());
  if (!rsaBlockPowerReversed(sig, sigLen, keyType, key, block, log)) {
    log.LogError(beginsRight ? "Modular exponentiation failed after reversing bytes"
                             : "Modular exponentiation failed after reversing bytes.");
    return false;
  }
  if (decodeSigned(block, key, out, log)) return true;
  log.LogError(beginsRight ? "PKCS v1.5 decoding failed after reversing bytes"
                           : "PKCS v1.5 decoding failed after reversing bytes.");
  return false;
}

// Success means only that the padding was right. The signed bytes are handed out without being
// compared with anything, which remains the caller's task.
bool Rsa2::rsa_unsign(const void* sig, size_t sigLen, DataBuffer& out, const rsa_key& key, int keyType, LogBase& log) {
  const LogContextExitor context(log, "rsa_unsign");
  out.clear();
  log.LogData("KeyType", keyType == kPrivateKey ? "Private" : "Public");
  return !isEmpty(sig, sigLen, log) && !isTooLong(sigLen, key, log) &&
         recoverSigned(sig, sigLen, key, keyType, false, out, log);
}

// Compares what was signed with the hash. False when it is no DigestInfo with a hash of this length.
static bool compareDigest(const DataBuffer& signedBytes, const void* hash, size_t hashLen, int* hashId, bool& verified,
                          LogBase& log) {
  // There are two results: the return value tells whether a comparison took place, and verified
  // tells how it ended. Different hashes of equal length give true with verified false.
  DataBuffer digest;
  int foundId;
  if (!Rsa2::readDigestInfo(signedBytes, foundId, digest)) return refuse("Failed to ASN.1 decode signature", log);
  if (digest.getSize() != hashLen) return refuse("ASN.1 structure is invalid (3)", log);
  // The algorithm is reported before the comparison, so it is known after a mismatch too.
  // verifyHash passes null here and does not ask for it.
  if (hashId) *hashId = foundId;
  verified = digest.equalsBytes(hash, hashLen);
  if (!verified) {
    log.LogDataHex("hash", hash, hashLen);
    log.LogDataHexDb("asnHash", digest);
    log.LogError("Hashes do not match!");
  }
  return true;
}

static bool verifyPssEitherWay(const void* sig, size_t sigLen, const void* hash, size_t hashLen, int hashId,
                               bool& verified, const rsa_key& key, int keyType, LogBase& log) {
  DataBuffer block;
  bool reversed;
  if (!rsaBlockPowerRetryReversed(sig, sigLen, keyType, key, block, reversed, log)) return false;
  const uint32_t bits = key.getModulusBitLen();
  // A PSS block ends in a fixed byte, so this cheap look decides whether decoding is worth a try.
  const bool endsRight = block.lastByte() == kPssTrailer;
  // The block is captured by reference, so the second call decodes the result of the reversed
  // bytes. The same hash algorithm serves for the message and for the mask.
  const auto decode = [&] {
    return pss_decode(hash, hashLen, block.getData(), block.getSize(), hashId, hashId, bits, verified, log);
  };
  // Bytes in the wrong order now and then give a well-formed block by chance, so that only a match ends the search.
  const bool wellFormed = endsRight && decode();
  // Decoding may have been skipped, so this relies on verifyHash having set verified to false
  // beforehand.
  if (verified) return true;
  if (!reversed) {
    log.LogInfo("Reversing signature bytes...");
    // If the other order cannot be computed, the first one decides: a well-formed block without a
    // match still counts as a finished check, with verified false.
    if (!rsaBlockPowerReversed(sig, sigLen, keyType, key, block, log)) return wellFormed;
    // Only when neither order ends in the trailer is the content refused as unexpected.
    if (!endsRight && block.lastByte() != kPssTrailer) return refuse("Unexpected signature content (A)", log);
    if (decode()) return true;
  }
  return wellFormed || refuse("PSS decode failed", log);
}

// Callers must look at both results: the return value says that the signature could be read,
// verified that it fits the hash. pssHashId is used for PSS only; with PKCS#1 the algorithm is the
// one that the signature names.
bool Rsa2::verifyHash(const void* sig, size_t sigLen, const void* hash, size_t hashLen, int padding, int pssHashId,
                      bool& verified, const rsa_key& key, int keyType, LogBase& log) {
  const LogContextExitor context(log, "verifyHash");
  verified = false;
  if (isEmpty(sig, sigLen, log) || isEmpty(hash, hashLen, log) ||
      !isSignaturePadding(padding, "Invalid padding selector", log) || isTooLong(sigLen, key, log)) {
    return false;
  }
  if (padding == kPss) {
    return verifyPssEitherWay(sig, sigLen, hash, hashLen, pssHashId, verified, key, keyType, log);
  }
  DataBuffer signedBytes;
  return recoverSigned(sig, sigLen, key, keyType, true, signedBytes, log) &&
         compareDigest(signedBytes, hash, hashLen, nullptr, verified, log);
}

// Unlike verifyHash this has a single result and tries one byte order only, always with the public
// key. True means that length, padding, hash and algorithm all fit.
bool Rsa2::verifyHashStrict(const void* sig, size_t sigLen, const void* hash, size_t hashLen, int padding, int hashId,
                            const rsa_key& key, LogBase& log) {
  const LogContextExitor context(log, "verifyHashStrict");
  if (isEmpty(sig, sigLen, log) || isEmpty(hash, hashLen, log) ||
      !isSignaturePadding(padding, "Invalid padding selector", log)) {
    return false;
  }
  if (sigLen != size_t(mp_int::unsignedByteLength(key.n)))
    return refuse("The signature is not as long as the key's modulus.", log);
  DataBuffer block, signedBytes;
  if (!rsaBlockPower(sig, sigLen, kPublicKey, key, block, log)) return false;
  bool verified = false;
  if (padding == kPss) {
    // A well-formed block is not enough here, so the match is asked for as well.
    return pss_decode(hash, hashLen, block.getData(), block.getSize(), hashId, hashId, key.getModulusBitLen(), verified,
                      log) &&
           verified;
  }
  int signedId = 0;
  if (!decodeSigned(block, key, signedBytes, log) ||
      !compareDigest(signedBytes, hash, hashLen, &signedId, verified, log)) {
    return false;
  }
  // The length cannot tell algorithms apart that have equally long digests, such as SHA-256 and
  // SHA3-256 with 32 bytes each, so the id is compared too.
  if (signedId == hashId) return verified;
  return refuse("The signature was made with another hash algorithm.", log);
}

// The bytes are taken in the given order only. The hash of the message and that of the mask may
// differ, which verifyHash does not allow for.
bool Rsa2::verifyRsaPss(const void* sig, size_t sigLen, const void* hash, size_t hashLen, int hashId, int mgfHashId,
                        const rsa_key& key, LogBase& log) {
  const LogContextExitor context(log, "verifyRsaPss");
  if (isEmpty(sig, sigLen, log) || isTooLong(sigLen, key, log)) return false;
  DataBuffer block;
  if (!rsaBlockPower(sig, sigLen, kPublicKey, key, block, log)) return refuse("exptmod failed.", log);
  if (block.lastByte() != kPssTrailer) return refuse("Invalid PSS padding.", log);
  bool verified;
  if (!pss_decode(hash, hashLen, block.getData(), block.getSize(), hashId, mgfHashId, key.getModulusBitLen(), verified,
                  log)) {
    log.LogError("PSS decode failed");
  }
  return verified;
}

// The padding decides what success means. With kPkcs1 the signed bytes go to out and the hash is
// not looked at, so the caller must compare. Any other value is treated as PSS: the hash is
// checked here and out stays empty.
bool Rsa2::unsignSslSig(const void* sig, size_t sigLen, const void* hash, size_t hashLen, const rsa_key& key,
                        int padding, int pssHashId, DataBuffer& out, LogBase& log) {
  const LogContextExitor context(log, "unsignSslSig");
  out.clear();
  if (isEmpty(sig, sigLen, log) || isTooLong(sigLen, key, log)) return false;
  if (padding != kPkcs1) return verifyRsaPss(sig, sigLen, hash, hashLen, pssHashId, pssHashId, key, log);
  DataBuffer block;
  if (!rsaBlockPower(sig, sigLen, kPublicKey, key, block, log)) return refuse("exptmod failed.", log);
  if (decodeSigned(block, key, out, log)) return true;
  log.LogError("Failed to PKCS 1.5 decode.");
  log.LogDataHexDb("exptmod_out", block);
  return false;
}

bool Rsa2::verifySslSig(const void* sig, size_t sigLen, const void* data, size_t dataLen, bool& verified,
                        const rsa_key& key, LogBase& log) {
  const LogContextExitor context(log, "verifySslSig");
  verified = false;
  if (isEmpty(sig, sigLen, log) || isEmpty(data, dataLen, log) || isTooLong(sigLen, key, log)) {
    return false;
  }
  DataBuffer block, decoded;
  bool reversed;
  // Only input that is no valid number is tried in reversed order. Unlike in recoverSigned, a
  // failure to decode leads to no second attempt.
  if (!rsaBlockPowerRetryReversed(sig, sigLen, kPublicKey, key, block, reversed, log)) return false;
  if (!decodeSigned(block, key, decoded, log)) return refuse("PKCS v1.5 decoding failed", log);
  // Another length is an error and returns false, while equal length with other content returns
  // true with verified false.
  if (decoded.getSize() != dataLen) {
    log.LogError("Decoded length is incorrect.");
    log.LogDataUint32("decodedLength", decoded.getSize());
    log.LogDataInt64("originalLength", int64_t(dataLen));
    log.LogDataHexDb("decodedData", decoded);
    log.LogDataHex("origData", data, dataLen);
    return false;
  }
  verified = decoded.equalsBytes(data, dataLen);
  if (!verified) {
    log.LogDataHex("originalData", data, dataLen);
    log.LogDataHexDb("decoded", decoded);
    log.LogError("Decoded result does not match!");
  }
  return true;
}

}  // namespace tolvane
