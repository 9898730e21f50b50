/*
 * Protects and opens single TLS records for one direction, with the keys that setKeys puts in
 * place. encryptRecord and decryptRecord choose by suite between a cipher with a separate MAC and
 * an AEAD cipher, and pass the bytes through unchanged while no keys are active. Both sides count
 * records in m_seqNum, which enters every MAC and nonce, so records must be opened in exactly the
 * order in which they were made. CBC before TLS 1.1 also carries its chain from one record to the
 * next in m_cryptContext.
 */
#include "net/tls/record_protection.h"

#include <string.h>

#include "core/bytes/byte_order.h"
#include "core/log/refuse.h"
#include "core/string/cstring.h"
#include "crypto/cipher/chacha_poly1305.h"
#include "crypto/cipher/factory.h"
#include "crypto/cipher/gcm.h"
#include "crypto/hash/hash_registry.h"
#include "crypto/random/random.h"
#include "net/tls/cbc_mac.h"

namespace tolvane {

// These size the buffers on the stack, so a suite with a longer MAC or a larger block needs them
// raised.
static constexpr uint32_t kMaxMac = 64, kMaxBlock = 16;

bool TlsSecurityParams::setKeys(const TlsCipherSuite& suite, uint32_t minorVersion, bool forSending,
                                const uint8_t* macKey, const uint8_t* key, const uint8_t* iv, LogBase& log) {
  // Stays false until everything has worked, so a failure halfway leaves no half-set keys in use.
  m_active = false;
  m_cipherSuite = suite;
  m_minorVersion = minorVersion;
  // TLS counts from zero again under each new set of keys.
  m_seqNum = 0;
  m_crypt = createNewCrypt(suite.m_cipher);
  if (!m_crypt) return refuse("The cipher of the suite is missing.", log);
  // AEAD suites have a MAC length of zero, which is also how the other methods tell the two kinds
  // apart. The raw key is kept beside the HMAC because SSL 3.0 hashes it directly.
  if (suite.m_macLength) {
    m_macKey.clear();
    m_macKey.append(macKey, suite.m_macLength);
    m_hmac.emplace(suite.m_macHash, macKey, suite.m_macLength);
  }
  m_fixedIv.clear();
  m_fixedIv.append(iv, suite.m_ivLength);
  _qxSymSettings& settings = m_symSettings;
  settings.m_cipherMode = suite.m_cipherMode == TlsCipherSuite::kModeStream ? uint32_t{kModeNone} : suite.m_cipherMode;
  settings.setKeyLength(int(suite.m_keyLength) * 8, suite.m_cipher);
  settings.m_secretKey.clear();
  settings.m_secretKey.append(key, suite.m_keyLength);
  settings.setIVBytes(iv, suite.m_ivLength);
  if (!m_crypt->initCrypt(forSending, settings, &m_cryptContext, log)) return false;
  // This chain serves the first record in SSL 3.0 and TLS 1.0. From TLS 1.1 on, each record
  // replaces it with its own IV.
  if (suite.isCbc()) m_cryptContext.loadInitialIv(m_crypt->m_blockSize, settings);
  return m_active = true;
}

// What is authenticated besides the text.
void TlsSecurityParams::macHeader(uint32_t contentType, uint32_t minorVersion, size_t length, uint8_t* out) const {
  // Thirteen bytes: sequence number, type, version, length. Record 1 with 5 bytes of application
  // data in TLS 1.2 gives 00 00 00 00 00 00 00 01 17 03 03 00 05.
  writeUint64(false, m_seqNum, out);
  out[8] = uint8_t(contentType);
  out[9] = 3;
  out[10] = uint8_t(minorVersion);
  writeUint16(false, uint16_t(length), out + 11);
}

void TlsSecurityParams::computeMac(const uint8_t* header, const uint8_t* data, size_t length, uint8_t* out) const {
  if (m_minorVersion > 0) {
    // A copy of the keyed state is used up here, so m_hmac stays ready for the next record.
    HmacState mac(*m_hmac);
    mac.update(header, kTlsMacHeaderSize);
    mac.update(data, length);
    return mac.final(out);
  }
  // SSL 3.0 has a form of its own, and leaves out the version.
  const HashEngine& engine = m_hmac->engine();
  // The pad is 48 bytes for MD5 with its digest of 16, and 40 for SHA-1.
  const size_t padLength = engine.digestLength == 16 ? 48 : 40;
  uint8_t pad[48];
  memset(pad, 0x36, sizeof pad);
  HashState inner(engine), outer(engine);
  inner.update(m_macKey.getData(), m_macKey.getSize());
  inner.update(pad, padLength);
  // Nine bytes are sequence number and type; the two of the version are skipped, and the length
  // follows.
  inner.update(header, 9);
  inner.update(header + 11, 2);
  inner.update(data, length);
  inner.final(out);
  memset(pad, 0x5C, sizeof pad);
  outer.update(m_macKey.getData(), m_macKey.getSize());
  outer.update(pad, padLength);
  // out holds the inner digest here, and the outer one then replaces it.
  outer.update(out, engine.digestLength);
  outer.final(out);
}

// The nonce of the current record. GCM takes its second part from the record.
void TlsSecurityParams::makeNonce(const uint8_t* explicitNonce, uint8_t* nonce) const {
  // Twelve bytes: four zeros, then eight from the record or the sequence number. A fixed IV of 4
  // bytes fills only the zeros, as GCM wants it; one of 12 is mixed into the whole, as
  // ChaCha20-Poly1305 wants it. A longer one would run past the end.
  memset(nonce, 0, 4);
  if (explicitNonce)
    memcpy(nonce + 4, explicitNonce, 8);
  else
    writeUint64(false, m_seqNum, nonce + 4);
  for (uint32_t i = 0; i < m_fixedIv.getSize(); ++i) nonce[i] ^= m_fixedIv.getData()[i];
}

bool TlsSecurityParams::encryptRecord(uint32_t contentType, uint32_t minorVersion, const uint8_t* data, uint32_t length,
                                      DataBuffer& out, LogBase& log) {
  // Room for the worst case: header, IV, a full block of padding and the longest MAC. Only
  // addToSize makes the bytes count, so a record that fails leaves out as it was.
  const uint32_t perRecord = kTlsHeaderSize + 2 * kMaxBlock + kMaxMac;
  uint8_t* const header = out.getAppendPtr(perRecord + length);
  if (!header) return refuse("Out of memory for a TLS record.", log);
  uint8_t* const fragment = header + kTlsHeaderSize;
  uint32_t size = length;
  if (!m_active)
    memcpy(fragment, data, length);
  else if (!m_cipherSuite.m_macLength)
    size = encryptAead(contentType, minorVersion, data, length, fragment);
  else if (!encryptWithMac(contentType, minorVersion, data, length, fragment, size))
    return refuse("Failed to encrypt TLS fragment", log);
  // The header comes last, because the size is known only now.
  header[0] = uint8_t(contentType);
  header[1] = 3;
  header[2] = uint8_t(minorVersion);
  writeUint16(false, uint16_t(size), header + 3);
  // Raised after the record is made, and also without keys. No two records may share a number
  // under one key, or a nonce would repeat.
  ++m_seqNum;
  return out.addToSize(kTlsHeaderSize + size);
}

// Gives the size of the fragment.
uint32_t TlsSecurityParams::encryptAead(uint32_t contentType, uint32_t minorVersion, const uint8_t* data,
                                        uint32_t length, uint8_t* out) {
  uint8_t header[kTlsMacHeaderSize], nonce[12];
  macHeader(contentType, minorVersion, length, header);
  // No explicit nonce is passed, as the sequence number serves for it. The line below writes the
  // same eight bytes into the record, where the receiver finds them.
  makeNonce(nullptr, nonce);
  const uint32_t nonceSize = m_cipherSuite.m_recordIvLength;
  if (nonceSize) writeUint64(false, m_seqNum, out);
  uint8_t* const text = out + nonceSize;
  if (m_cipherSuite.isGcm())
    gcmSeal(*m_crypt, nonce, header, sizeof header, data, text, length, text + length);
  else
    chachaSeal(m_symSettings.m_secretKey.getData(), nonce, header, sizeof header, data, text, length, text + length);
  // With 8 bytes of nonce and a tag of 16, a text of 100 makes 124.
  return nonceSize + length + m_cipherSuite.m_tagLength;
}

bool TlsSecurityParams::encryptWithMac(uint32_t contentType, uint32_t minorVersion, const uint8_t* data,
                                       uint32_t length, uint8_t* out, uint32_t& size) {
  const uint32_t block = m_crypt->m_blockSize;
  uint8_t* text = out;
  if (m_cipherSuite.isCbc() && m_minorVersion >= 2) {  // each record begins a chain of its own
    fillGlobalRandomBytes(block, text);
    // The random block travels in the clear before the text, and the chain starts from it.
    memcpy(m_cryptContext.m_chain, text, block);
    text += block;
  }
  // Whole blocks go straight from the caller's memory; the rest, the MAC and the padding are put together first.
  const uint32_t whole = length / block * block, rest = length - whole;
  uint8_t header[kTlsMacHeaderSize], last[kMaxMac + 2 * kMaxBlock];
  memcpy(last, data + whole, rest);
  macHeader(contentType, minorVersion, length, header);
  // The MAC covers the complete text, not just the rest, and is taken before encryption.
  computeMac(header, data, length, last + rest);
  uint32_t lastSize = rest + m_cipherSuite.m_macLength;
  if (m_cipherSuite.isCbc()) {
    // At least one byte and at most a whole block, since the receiver must always find a padding
    // length at the end.
    const uint32_t padding = block - lastSize % block;
    memset(last + lastSize, int(padding - 1), padding);
    lastSize += padding;
  }
  // The order matters: the second call goes on with the chain that the first one left.
  const bool done = m_crypt->encryptBytes(&m_cryptContext, m_symSettings, data, whole, text, m_quiet) &&
                    m_crypt->encryptBytes(&m_cryptContext, m_symSettings, last, lastSize, text + whole, m_quiet);
  // The end of the text and its MAC are in here. A plain memset before the return could be
  // optimised away.
  explicit_bzero(last, sizeof last);
  size = uint32_t(text - out) + whole + lastSize;
  return done;
}

bool TlsSecurityParams::decryptRecord(TlsRawRecord& record, LogBase& log) {
  record.m_begin = 0;
  if (!m_active || (m_cipherSuite.m_macLength ? decryptAndCheckMac(record, log) : decryptAead(record, log))) {
    // Counted only for a record that was accepted, in step with the sender.
    ++m_seqNum;
    return true;
  }
  // The text was decrypted in place, so what failed the check is wiped before the caller can see
  // it.
  record.m_content.secureClear();
  record.m_begin = 0;
  return false;
}

bool TlsSecurityParams::decryptAead(TlsRawRecord& record, LogBase& log) {
  DataBuffer& content = record.m_content;
  const bool isGcm = m_cipherSuite.isGcm();
  const uint32_t nonceSize = m_cipherSuite.m_recordIvLength, tagSize = m_cipherSuite.m_tagLength;
  // Without this the subtraction below would wrap around to a huge length.
  if (content.getSize() < nonceSize + tagSize)
    return refuse(isGcm ? "GCM fragment not large enough." : "AEAD fragment not large enough.", log);
  const uint32_t length = content.getSize() - nonceSize - tagSize;
  uint8_t* const text = content.getData() + nonceSize;
  uint8_t header[kTlsMacHeaderSize], nonce[12];
  // Type and version are taken from the record as it came, so a change to either makes the tag
  // wrong. The length is that of the text alone, as the sender used it.
  macHeader(record.m_contentType, record.m_minorVersion, length, header);
  makeNonce(nonceSize ? content.getData() : nullptr, nonce);
  const bool right = isGcm ? gcmOpen(*m_crypt, nonce, header, sizeof header, text, text, length, text + length)
                           : chachaOpen(m_symSettings.m_secretKey.getData(), nonce, header, sizeof header, text, text,
                                        length, text + length);
  if (!right) return refuse(isGcm ? "GCM decrypt finalize failed." : "AEAD decrypt finalize failed.", log);
  // The text isn't moved: m_begin skips the nonce, and the tag is cut off the end. Of 124 bytes
  // with GCM, the 100 from offset 8 remain.
  record.m_begin = nonceSize;
  content.shorten(tagSize);
  return true;
}

bool TlsSecurityParams::decryptAndCheckMac(TlsRawRecord& record, LogBase& log) {
  DataBuffer& content = record.m_content;
  const bool isCbc = m_cipherSuite.isCbc();
  const uint32_t block = m_crypt->m_blockSize, macSize = m_cipherSuite.m_macLength;
  const uint32_t ivSize = isCbc && m_minorVersion >= 2 ? block : 0;
  // These are no secrets: everybody sees how long the record is.
  if (content.getSize() % block) return refuse("Failed to decrypt SSL/TLS record.", log);
  // CBC needs one byte more than the MAC, for the padding length. This also keeps the subtractions
  // below from wrapping.
  if (content.getSize() < ivSize + macSize + (isCbc ? 1 : 0))
    return refuse("SSL/TLS record shorter than MAC length!", log);
  uint8_t* const text = content.getData() + ivSize;
  size_t length = content.getSize() - ivSize;
  // Must come before decryption, as the first block is chained to this IV.
  if (ivSize) memcpy(m_cryptContext.m_chain, content.getData(), ivSize);
  if (!m_crypt->decryptBytes(&m_cryptContext, m_symSettings, text, length, text, m_quiet))
    return refuse("Failed to decrypt SSL/TLS record.", log);

  uint8_t header[kTlsMacHeaderSize], mac[kMaxMac];
  bool good;
  if (isCbc && m_minorVersion > 0) {
    // The length goes in as zero, because the true one is known only when the padding has been
    // read. openCbcRecord hands it back in its last argument.
    macHeader(record.m_contentType, record.m_minorVersion, 0, header);
    good = openCbcRecord(*m_hmac, header, text, length, length);
  } else {
    // In SSL 3.0 only the last byte of the padding means something.
    const uint32_t padding = isCbc ? text[length - 1] + 1u : 0;
    const bool fits = padding <= block && padding + macSize <= length;
    // Padding that doesn't fit isn't taken off, but the MAC is still computed, and fits then turns
    // the record down.
    length -= macSize + (fits && isCbc ? padding : 0);
    macHeader(record.m_contentType, record.m_minorVersion, length, header);
    computeMac(header, text, length, mac);
    good = constantTimeEquals(mac, macSize, text + length, macSize) && (fits || !isCbc);
  }
  // Bad padding and a bad MAC end here alike, with the same words in the log.
  if (!good) {
    log.LogError("Invalid MAC");
    log.LogDataUint32("macLen", macSize);
    return false;
  }
  record.m_begin = ivSize;
  // The MAC and the padding fall off the end; the IV stays in front, and m_begin skips it.
  content.setDataSize(ivSize + uint32_t(length));
  return true;
}

}  // namespace tolvane
