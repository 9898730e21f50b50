/*
 * Applies the two Zip encryptions to entry data in place, piece by piece. PwdProtect keeps three
 * running keys that each plain byte changes, so its 12-byte header must pass through before the
 * data and the data must follow in order. WinZipAes needs deriveKeys first, then the data in
 * order, then finish for the authentication code.
 */
#include "archive/zip/zip_crypto.h"

#include <string.h>

#include <algorithm>

#include "core/bytes/checksum.h"
#include "core/log/refuse.h"
#include "crypto/cipher/modes.h"
#include "crypto/hash/hash_registry.h"
#include "crypto/password/pbkdf2.h"
#include "crypto/random/random.h"

namespace tolvane {

// ---- PwdProtect ----

static const uint32_t* crcTable() {
  static const auto table = [] {
    std::array<uint32_t, 256> steps;
    uint8_t byte = 0;
    for (uint32_t& step : steps) step = crc32Register(0, &byte, 1), ++byte;
    return steps;
  }();
  return table.data();
}

inline uint8_t PwdProtect::Keys::keystreamByte() const {
  // Only bits 8 to 15 of the product are used, and they depend on the low 16 bits of c alone, so
  // the upper half needs no mask.
  const uint32_t low = c | 2;
  return uint8_t(low * (low ^ 1) >> 8);
}

inline void PwdProtect::Keys::update(uint8_t plain, const uint32_t* table) {
  // The order matters: b takes in the new a, and c the top byte of the new b.
  a = table[uint8_t(a ^ plain)] ^ a >> 8;
  b = (b + uint8_t(a)) * 134775813 + 1;
  c = table[uint8_t(c ^ b >> 24)] ^ c >> 8;
}

PwdProtect::PwdProtect(std::string_view password) {
  for (const char byte : password) m_keys.update(byte, crcTable());
}

PwdProtect::~PwdProtect() { explicit_bzero(&m_keys, sizeof m_keys); }

PwdProtect::Header PwdProtect::makeHeader(uint32_t crc) {
  Header header;
  fillGlobalRandomBytes(header.size(), header.data());
  // With a CRC of 0xAABBCCDD the header ends in 0xBB, 0xAA, and checkHeader compares the 0xAA.
  header[10] = uint8_t(crc >> 16);
  header[11] = uint8_t(crc >> 24);
  encodeInPlace(header.data(), header.size());
  return header;
}

bool PwdProtect::checkHeader(Header header, uint8_t lastByte) {
  // The header is a copy, so the caller's bytes stay encrypted, but m_keys moves on and is then
  // ready for the first byte of data.
  return decodeInPlace(header.data(), header.size()) && header.back() == lastByte;
}

// Both work on a copy of the keys, which can stay in registers.
bool PwdProtect::decodeInPlace(uint8_t* bytes, uint32_t n) {
  const uint32_t* table = crcTable();
  Keys keys = m_keys;
  // The argument is the byte after the XOR, so the keys advance by plain text, just as in
  // encodeInPlace.
  for (uint32_t i = 0; i < n; ++i) keys.update(bytes[i] ^= keys.keystreamByte(), table);
  m_keys = keys;
  return true;
}

bool PwdProtect::encodeInPlace(uint8_t* bytes, uint32_t n) {
  const uint32_t* table = crcTable();
  Keys keys = m_keys;
  for (uint32_t i = 0; i < n; ++i) {
    const uint8_t plain = bytes[i];
    bytes[i] = plain ^ keys.keystreamByte();
    keys.update(plain, table);
  }
  m_keys = keys;
  return true;
}

// ---- WinZipAes ----

WinZipAes::~WinZipAes() { explicit_bzero(m_keystream, sizeof m_keystream); }

bool WinZipAes::deriveKeys(std::string_view password, const uint8_t* salt, Verifier& verifier, LogBase& log) {
  constexpr uint32_t kLongestPassword = 128, kRounds = 1000, kLongestKey = 32;
  if (password.size() > kLongestPassword) return refuse("Password too long", log);
  uint8_t derived[2 * kLongestKey + sizeof verifier];  // the key, the key of the MAC, the verifier
  // A 256-bit key takes 32 + 32 + 2 = 66 bytes here, a 128-bit key 16 + 16 + 2 = 34.
  pbkdf2(kHashSha1, password.data(), password.size(), salt, saltSize(), kRounds, derived,
         2 * m_keySize + sizeof verifier);
  _qxSymSettings settings;
  settings.m_keyLength = 8 * m_keySize;
  // Counter mode runs the block cipher forwards in both directions, hence the encrypting setup for
  // decoding too.
  const bool ok = settings.m_secretKey.append(derived, m_keySize) && m_cipher.initCrypt(true, settings, nullptr, log);
  m_mac.emplace(m_macKey.emplace(kHashSha1, derived + m_keySize, m_keySize));
  std::copy_n(derived + 2 * m_keySize, verifier.size(), verifier.begin());
  explicit_bzero(derived, sizeof derived);
  return ok;
}

WinZipAes::Code WinZipAes::finish() {
  uint8_t mac[20];
  m_mac->final(mac);
  Code code;
  std::copy_n(mac, code.size(), code.begin());
  return code;
}

void WinZipAes::applyKeystream(uint8_t* bytes, uint32_t n) {
  // m_position starts at 16, the end of an unused keystream block, and is kept between calls, so a
  // piece may end in the middle of a block.
  ctrModeXorLittleEndian(m_cipher, bytes, n, m_counter, sizeof(uint64_t), m_keystream, m_position);
}

bool WinZipAes::decodeInPlace(uint8_t* bytes, uint32_t n) {
  // The MAC covers the encrypted bytes, so it is fed before they are decoded here, and after they
  // are encoded in encodeInPlace.
  m_mac->update(bytes, n);
  applyKeystream(bytes, n);
  return true;
}

bool WinZipAes::encodeInPlace(uint8_t* bytes, uint32_t n) {
  applyKeystream(bytes, n);
  m_mac->update(bytes, n);
  return true;
}

}  // namespace tolvane
