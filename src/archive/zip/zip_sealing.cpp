/*
 * Encrypts the compressed data of one entry on its way to the next output. begin() installs the
 * transform and writes what precedes the data straight to m_next, so that this does not pass
 * through the cipher; for AES, end() puts the authentication code behind the data. The order is
 * begin(), the data, end(). mark() and overhead() need no object: they fit the header to what
 * these steps will do.
 */
#include "archive/zip/zip_sealing.h"

#include "archive/zip/zip_crypto.h"
#include "core/log/refuse.h"
#include "crypto/random/random.h"

namespace tolvane {

using namespace zip;

void ZipSealingOutput::mark(Protection protection, Header& header, std::string& extra) {
  if (protection.encryption == kZipPlain) return;
  header.flags |= kEncrypted;
  header.versionNeeded = std::max<uint16_t>(header.versionNeeded, kVersionDeflate);
  if (protection.encryption != kZipAes) return;
  // The field keeps the real method, so it is filled before the marker replaces that: for a
  // deflated entry it holds kDeflated, and the header kAesMarker.
  appendAesField({.keyBits = protection.keyBits, .method = header.method}, extra);
  header.method = kAesMarker;
  header.crc = 0;  // it would give away short contents
}

uint32_t ZipSealingOutput::overhead(Protection protection) {
  if (protection.encryption == kZipAes) return WinZipAes::overhead(protection.keyBits);
  return protection.encryption == kZipTraditional ? sizeof(PwdProtect::Header) : 0;
}

bool ZipSealingOutput::begin(std::string_view password, uint32_t crc) {
  if (m_protection.encryption == kZipPlain) return true;
  return m_protection.encryption == kZipAes ? beginAes(password) : beginTraditional(password, crc);
}

bool ZipSealingOutput::beginTraditional(std::string_view password, uint32_t crc) {
  auto* cipher = new PwdProtect(password);
  setTransform(cipher);
  const PwdProtect::Header header = cipher->makeHeader(crc);
  return m_next.writeBytes(header.data(), header.size(), m_io, m_log) ||
         refuse("Failed to write password protection 12-byte header.", m_log);
}

bool ZipSealingOutput::beginAes(std::string_view password) {
  setTransform(m_aes = new WinZipAes(m_protection.keyBits));
  uint8_t salt[WinZipAes::kLongestSalt];
  // The buffer is filled for the longest salt, whatever the key length; only the first saltSize()
  // bytes are written.
  fillGlobalRandomBytes(sizeof salt, salt);
  WinZipAes::Verifier verifier;
  if (!m_aes->deriveKeys(password, salt, verifier, m_log))
    return refuse("WinZip AES encrypt initialization failed", m_log);
  return (m_next.writeBytes(salt, m_aes->saltSize(), m_io, m_log) &&
          m_next.writeBytes(verifier.data(), verifier.size(), m_io, m_log)) ||
         refuse("Failed to write WZ AES salt and pwd verification value.", m_log);
}

bool ZipSealingOutput::end() {
  if (!m_aes) return true;
  const WinZipAes::Code code = m_aes->finish();
  return m_next.writeBytes(code.data(), code.size(), m_io, m_log) || refuse("Failed to write WZ AES MAC.", m_log);
}

}  // namespace tolvane
