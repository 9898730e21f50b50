// The class Rsa: long data in blocks, the byte order of signatures, and the tolerance of its checks.
#include "core/log/refuse.h"
#include "crypto/hash/hash_registry.h"
#include "crypto/rsa/cls_rsa.h"
#include "crypto/rsa/rsa.h"

namespace tolvane {

static void logHashName(const char* tag, int hashId, LogBase& log) {
  StringBuffer name;
  hashAlgorithmDisplayName(hashId, name);
  log.LogDataSb(tag, name);
}

// The registry would give a part of a SHA-1 digest for a hash that it cannot compute.
static bool checkHashExists(NamedAlgorithm hashId, LogBase& log) {
  // The name is checked first, then whether there is an engine to compute the hash.
  if (!checkHashName(hashId, log)) return false;
  if (hashEngineFor(hashId)) return true;
  logHashName("HashAlg", hashId, log);
  return refuse("This hash algorithm is not available.", log);
}

static bool checkHasKey(const rsa_key& key, LogBase& log) {
  // A zero modulus is the sign of an empty key.
  return !key.n.isZero() || refuse("No RSA key is loaded.", log);
}

// How many bytes of data one block takes; 0 when the padding alone fills it.
static uint32_t blockCapacity(uint32_t modulusBytes, bool oaep, int hashId, LogBase& log) {
  constexpr uint32_t kPkcs1Overhead = 11;
  // OAEP spends two digests and two bytes. With SHA-1 (20 bytes) that is 42, so a 256-byte modulus
  // leaves 214 bytes for data; PKCS #1 v1.5 leaves 245.
  const uint32_t overhead = oaep ? 2 * hashDigestLength(hashId) + 2 : kPkcs1Overhead;
  // The comparison also keeps the unsigned subtraction from wrapping round when the modulus is
  // smaller than the overhead.
  if (modulusBytes > overhead) return modulusBytes - overhead;
  log.LogError(oaep ? "key size (modulus) too small for OAEP padding"
                    : "key size (modulus) too small for PKCS v1.5 padding");
  log.LogDataUint32("ModulusSizeInBytes", modulusBytes);
  if (oaep) log.LogDataUint32("HashSizeInBytes", hashDigestLength(hashId));
  return 0;
}

bool ClsRsa::rsaEncryptBytes(const DataBuffer& data, bool usePrivateKey, DataBuffer& out, LogBase& log) const {
  out.clear();
  // The properties are atomic and can change without the lock. They are read once here, so that
  // the blocks of one message share the same padding and byte order.
  const bool oaep = m_oaepPadding, bigEndian = !m_littleEndian;
  if (log.m_verboseLogging) {
    log.LogData("KeyType", usePrivateKey ? "Private" : "Public");
    log.LogDataUint32("InputSize", data.getSize());
    log.LogData("Padding", oaep ? "OAEP" : "PKCS v1.5");
    if (oaep) logHashName("OaepHashAlg", m_oaepHash, log);
    if (oaep) logHashName("MgfHashAlg", m_mgfHash, log);
    log.LogDataUint32("ModulusBitLen", m_key.getModulusBitLen());
  }
  if (!checkHasKey(m_key, log)) return false;
  if (oaep && !(checkHashExists(m_oaepHash, log) && checkHashExists(m_mgfHash, log))) return false;
  // The OAEP hash sets the capacity; the mask hash has no influence on it.
  const size_t capacity = blockCapacity(uint32_t(mp_int::unsignedByteLength(m_key.n)), oaep, m_oaepHash, log);
  // With a capacity of 0 the loop below would never advance.
  if (capacity == 0) return false;
  // For a 256-byte modulus and PKCS #1 v1.5, 500 bytes go in as 245, 245 and 10, and come out as
  // three blocks of 256. Empty data runs no round and succeeds with empty output.
  for (size_t at = 0; at < data.getSize(); at += capacity) {
    // substr shortens the last piece to what is left.
    const std::string_view piece = data.view().substr(at, capacity);
    if (!Rsa2::encrypt(piece.data(), piece.size(), nullptr, 0, m_oaepHash, m_mgfHash, oaep ? Rsa2::kOaep : Rsa2::kPkcs1,
                       m_key, usePrivateKey, bigEndian, out, log))
      return false;
  }
  log.LogDataUint32("OutputSize", out.getSize());
  return true;
}

bool ClsRsa::rsaDecryptBytes(const DataBuffer& data, bool usePrivateKey, DataBuffer& out, LogBase& log) const {
  out.clear();
  const size_t blockSize = size_t(mp_int::unsignedByteLength(m_key.n));
  // Catches a missing key, and must come before the divisions by blockSize below.
  if (blockSize == 0) return refuse("Invalid modulus length", log);
  // The engine puts back the zero that a writer of plain numbers dropped from the first block.
  const bool lostZero = data.getSize() % blockSize == blockSize - 1 && blockSize > 1;
  if (lostZero && log.m_verboseLogging) log.LogInfo("Adding leading zero...");
  // With blocks of 256 bytes, 512 passes, 511 passes as a first block that lost its zero, and 500
  // is refused.
  if (!lostZero && data.getSize() % blockSize) {
    log.LogError("Input size must be a multiple of modulus length");
    log.LogDataUint32("ModulusByteLen", uint32_t(blockSize));
    return false;
  }
  const int padding = m_oaepPadding ? Rsa2::kOaep : Rsa2::kPkcs1;
  const bool noUnpad = m_noUnpad, bigEndian = !m_littleEndian;
  // Only the first block may be short. For 511 bytes the pieces start at 0 (255 bytes) and 255
  // (256 bytes). The position must advance by the old length before the length is set to the full
  // block.
  for (size_t at = 0, length = blockSize - lostZero; at < data.getSize(); at += length, length = blockSize) {
    if (!Rsa2::decrypt(data.getData() + at, length, nullptr, 0, m_oaepHash, m_mgfHash, padding, noUnpad, m_key,
                       usePrivateKey, bigEndian, out, log))
      return false;
  }
  log.LogDataUint32("OutputSize", out.getSize());
  return true;
}

// Signatures are made with the highest byte first. With LittleEndian on, 01 02 03 becomes 03 02
// 01, in place.
void ClsRsa::applyByteOrder(DataBuffer& signature, LogBase& log) const {
  if (!m_littleEndian) return;
  if (log.m_verboseLogging) log.LogInfo("Byte swapping to produce little-endian output.");
  signature.reverseBytes();
}

bool ClsRsa::rsaSignHash(const DataBuffer& hash, int hashId, DataBuffer& out, LogBase& log) const {
  out.clear();
  if (m_key.n.isZero()) return refuse("No signature key.", log);
  // A key restricted to PSS overrides the property: it signs with PSS even when OaepPadding is
  // off.
  const int padding = m_oaepPadding || m_key.allowsOnlyPss ? Rsa2::kPss : Rsa2::kPkcs1;
  if (!Rsa2::padAndSignHash(hash.getData(), hash.getSize(), padding, hashId, m_key, Rsa2::kPrivateKey, out, log))
    return false;
  // Comes after the signing, because it reorders the finished signature and not the hash.
  applyByteOrder(out, log);
  return true;
}

bool ClsRsa::hashAndSign(const DataBuffer& data, const char* hashName, DataBuffer& out, LogBase& log) {
  // Other classes call this directly, so it cannot count on a method frame to hold the lock.
  const CritSecExitor lock(this);
  const NamedAlgorithm hashId = hashIdFromLooseName(hashName);
  if (!checkHashExists(hashId, log)) return false;
  DataBuffer hash;
  // Empty data is not refused: its digest is signed like that of other data.
  hashBytesToDb(data.getData(), data.getSize(), hashId, hash);
  if (log.m_verboseLogging) {
    log.LogDataHexDb("hashBytes", hash);
    log.LogData("byteOrder", m_littleEndian ? "LittleEndian" : "BigEndian");
  }
  return rsaSignHash(hash, hashId, out, log);
}

// The padding that the property names, then, when that gives no verdict, the other one.
bool ClsRsa::verifyWithEitherPadding(const DataBuffer& hash, int hashId, const DataBuffer& signature,
                                     const char* retryNote, LogBase& log) const {
  if (!checkHasKey(m_key, log)) return false;
  bool verified = false;
  // Two answers come back: the return value tells whether the padding could be judged at all, and
  // `verified` tells whether the signature fits.
  const auto reachesVerdict = [&](bool pss) {
    return Rsa2::verifyHash(signature.getData(), signature.getSize(), hash.getData(), hash.getSize(),
                            pss ? Rsa2::kPss : Rsa2::kPkcs1, hashId, verified, m_key, Rsa2::kPublicKey, log);
  };
  // Read once, so that the second attempt is surely the other padding even if the property changes
  // in between.
  const bool pss = m_oaepPadding;
  // A clear "no" ends the check here too. The other padding is tried only when this one reached no
  // verdict.
  if (reachesVerdict(pss)) return verified;
  log.LogInfo(retryNote);
  // Both are needed: an attempt without a verdict must not count as a match.
  return reachesVerdict(!pss) && verified;
}

bool ClsRsa::rsaVerifyHash(const DataBuffer& hash, int hashId, const DataBuffer& signature, LogBase& log) const {
  log.LogDataUint32("HashSize", hash.getSize());
  log.LogDataUint32("SignatureSize", signature.getSize());
  logHashName("HashAlg", hashId, log);
  return verifyWithEitherPadding(hash, hashId, signature,
                                 m_oaepPadding ? "Retry with PKCS v1.5 padding..." : "Retry with PSS padding...", log);
}

// Hashes the data anew on each call, so every further hash that verifyBytesDiscoverHash tries
// costs another pass over the data.
bool ClsRsa::rsaVerifyBytes(const DataBuffer& data, int hashId, const DataBuffer& signature, LogBase& log) const {
  if (!checkHashExists(hashId, log)) return false;
  DataBuffer hash;
  hashBytesToDb(data.getData(), data.getSize(), hashId, hash);
  log.LogDataUint32("dataSize", data.getSize());
  log.LogDataUint32("signatureSize", signature.getSize());
  log.LogDataUint32("hashSize", hash.getSize());
  log.LogDataHexDb("hashBytes", hash);
  log.LogInfo(m_oaepPadding ? "Using PSS decoding" : "Using PKCS 1.5 decoding");
  return verifyWithEitherPadding(
      hash, hashId, signature, m_oaepPadding ? "Retry with PKCS v1.5 decoding..." : "Retry with PSS decoding...", log);
}

bool ClsRsa::verifyBytesDiscoverHash(const DataBuffer& data, int hashId, const DataBuffer& signature,
                                     LogBase& log) const {
  if (log.m_verboseLogging) logHashName("hashAlg", hashId, log);
  // The named hash goes first and with the real log, so its failure stays visible even if another
  // hash fits afterwards.
  if (rsaVerifyBytes(data, hashId, signature, log)) return true;
  // Swallows the messages of the further attempts, most of which are expected to fail.
  LogNull quiet;
  for (const char* name : {"sha256", "sha1", "sha512", "sha384", "md5"}) {
    const int other = hashIdFromLooseName(name);
    // Skips the hash that was tried above. If the caller names sha256 and the signature was made
    // with sha1, sha256 fails, is passed over here, and sha1 gives the match.
    if (other == hashId || !rsaVerifyBytes(data, other, signature, quiet)) continue;
    log.LogInfo("Discovered the needed hash to be the following:");
    logHashName("correctHashAlgorithm", other, log);
    return true;
  }
  return false;
}

bool ClsRsa::openSslPadAndSign(const DataBuffer& data, DataBuffer& out, LogBase& log) const {
  log.LogDataUint32("inputNumBytes", data.getSize());
  if (m_key.n.isZero()) return refuse("No signature key.", log);
  log.LogDataUint32("modulusBitlen", m_key.getModulusBitLen());
  // There is no loop over blocks as in rsaEncryptBytes, so the data has to fit into one modulus
  // together with its padding.
  if (!Rsa2::rsa_pad_and_sign(data.getData(), data.getSize(), m_key, Rsa2::kPrivateKey, out, log)) return false;
  applyByteOrder(out, log);
  log.LogDataUint32("signatureNumBytes", out.getSize());
  return true;
}

bool ClsRsa::openSslUnsignBytes(const DataBuffer& signature, DataBuffer& out, LogBase& log) const {
  if (!checkHasKey(m_key, log)) return false;
  // One reading serves both the log and the copy below, so the two agree.
  const bool reversed = m_littleEndian;
  if (reversed && log.m_verboseLogging) log.LogInfo("Byte swapping to little-endian.");
  DataBuffer number;
  // The bytes are put in order in a copy, since the caller's signature is const. If the copy
  // fails, the key operation is not attempted.
  return number.appendReverse(signature.getData(), signature.getSize(), reversed) &&
         Rsa2::rsa_unsign(number.getData(), number.getSize(), out, m_key, Rsa2::kPublicKey, log);
}

}  // namespace tolvane
