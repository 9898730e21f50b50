/*
 * Builds and opens the packets of one SSH connection in place, in the caller's buffer. The writer
 * pads a payload, numbers it and has SshProtection seal it; the reader learns the length first,
 * waits for the rest, then has the tag checked and hands out the payload. Both ends must process
 * the same packets in the same order, because packet numbers, cipher chaining and the GCM counter
 * move on with each one and are not sent along.
 */
#include "ssh/transport/packet_codec.h"

#include <string.h>

#include "core/bytes/byte_order.h"
#include "core/log/log_base.h"
#include "core/string/cstring.h"
#include "crypto/cipher/factory.h"
#include "crypto/cipher/gcm.h"
#include "crypto/random/random.h"

namespace tolvane {

// kMaxMac is the size of the stack buffer in open, so no MAC method may give a longer tag.
static constexpr uint32_t kLengthBytes = 4, kMinPadding = 4, kClearBlock = 8, kMaxMac = 64;

// --- Encryption -----------------------------------------------------------------------------------------------------

std::unique_ptr<SshProtection> SshProtection::create(bool sending, const SshCipher& cipher, const SshMac* mac,
                                                     const SshKeys& keys) {
  // The object keeps references to the cipher and the MAC method, not copies, so both must outlive
  // it.
  std::unique_ptr<SshProtection> made(new SshProtection(cipher, cipher.isAead() ? nullptr : mac));
  made->m_sending = sending;
  // This mode needs neither m_crypt nor m_settings. The tag size stays at its default of 16.
  if (cipher.mode == kModeAead) {
    made->m_chacha.setKey(keys.cipher.getData());
    return made;
  }
  LogNull log;
  _qxSymSettings& settings = made->m_settings;
  settings.m_cipherMode = cipher.mode;
  settings.m_keyLength = cipher.keyBytes * 8;
  settings.m_arc4Discard = 1536;
  if (!settings.m_secretKey.append(keys.cipher.getData(), cipher.keyBytes)) return nullptr;
  if (cipher.ivBytes) settings.setIVBytes(keys.iv.getData(), cipher.ivBytes);
  made->m_crypt = createNewCrypt(cipher.id);
  if (!made->m_crypt || !made->m_crypt->initCrypt(sending, settings, &made->m_context, log)) return nullptr;
  made->m_context.loadInitialIv(cipher.blockBytes, settings);
  if (cipher.mode == kModeGcm) memcpy(made->m_gcmIv, keys.iv.getData(), sizeof made->m_gcmIv);
  if (made->m_macMethod) {
    made->m_mac.emplace(made->m_macMethod->hashId, keys.mac.getData(), keys.mac.getSize());
    made->m_tagBytes = made->m_mac->length();
  }
  return made;
}

// m_context carries the chaining from one call to the next. Bytes must therefore pass through here
// once and in stream order, even when a packet is decrypted in two parts.
void SshProtection::crypt(uint8_t* bytes, size_t size) {
  LogNull log;
  m_sending ? m_crypt->encryptBytes(&m_context, m_settings, bytes, size, bytes, log)
            : m_crypt->decryptBytes(&m_context, m_settings, bytes, size, bytes, log);
}

// The packet number goes into the MAC though it is never sent, so a packet that is dropped,
// repeated or moved no longer fits its tag.
void SshProtection::makeMac(uint32_t number, const uint8_t* packet, size_t size, uint8_t* out) const {
  const uint32_t bigEndian = swapBytes(number);
  HmacState mac(*m_mac);
  mac.update(&bigEndian, sizeof bigEndian);
  mac.update(packet, size);
  mac.final(out);
}

// The length is authenticated with the packet. The last 8 bytes of the IV count the packets.
bool SshProtection::cryptGcm(uint8_t* packet, size_t size) {
  uint8_t* const text = packet + kLengthBytes;
  const size_t length = size - kLengthBytes;
  bool right = true;
  if (m_sending)
    gcmSeal(*m_crypt, m_gcmIv, packet, kLengthBytes, text, text, length, packet + size);
  else
    right = gcmOpen(*m_crypt, m_gcmIv, packet, kLengthBytes, text, text, length, packet + size);
  // Moves on after opening as after sealing, and whether or not the tag was right. A value used
  // twice under one key would break GCM. The packet number plays no part, so restarting that count
  // leaves this one alone.
  writeUint64(false, readUint64(false, m_gcmIv + 4) + 1, m_gcmIv + 4);
  return right;
}

// The buffer must have room for the tag behind size. With the length apart, the MAC covers the
// encrypted bytes and so comes second; otherwise it covers the clear packet and must be made
// before encryption overwrites it.
void SshProtection::seal(uint32_t number, uint8_t* packet, size_t size) {
  if (m_cipher.mode == kModeAead) return m_chacha.seal(number, packet, size);
  if (m_cipher.mode == kModeGcm) {
    cryptGcm(packet, size);
    return;
  }
  if (lengthIsApart()) {
    crypt(packet + kLengthBytes, size - kLengthBytes);
    return makeMac(number, packet, size, packet + size);
  }
  makeMac(number, packet, size, packet + size);
  crypt(packet, size);
}

uint32_t SshProtection::openLength(uint32_t number, uint8_t* packet) {
  if (m_cipher.mode == kModeAead) return m_chacha.packetLength(number, packet);
  // Decrypts the first block where it lies and advances the cipher, so this may run only once for
  // a packet. open carries on behind that block.
  if (!lengthIsApart()) crypt(packet, m_cipher.blockBytes);
  return readUint32(false, packet);
}

bool SshProtection::open(uint32_t number, uint8_t* packet, size_t size) {
  if (m_cipher.mode == kModeAead) return m_chacha.open(number, packet, size);
  if (m_cipher.mode == kModeGcm) return cryptGcm(packet, size);
  if (!lengthIsApart()) crypt(packet + m_cipher.blockBytes, size - m_cipher.blockBytes);
  uint8_t mac[kMaxMac];
  makeMac(number, packet, size, mac);
  // Takes the same time wherever the first difference is, so the timing doesn't tell how much of a
  // forged tag was right.
  if (!constantTimeEquals(mac, m_tagBytes, packet + size, m_tagBytes)) return false;
  if (lengthIsApart()) crypt(packet + kLengthBytes, size - kLengthBytes);
  return true;
}

// --- Packets --------------------------------------------------------------------------------------------------------

void SshPacketWriter::useKeys(std::unique_ptr<SshProtection> keys, bool restartCount) {
  m_keys = std::move(keys);
  // The number normally runs on across a change of keys, while the two other counters measure the
  // use of the present keys and start afresh.
  if (restartCount) m_number = 0;
  m_packets = m_bytes = 0;
}

bool SshPacketWriter::write(std::string_view payload, DataBuffer& out) {
  const uint32_t block = m_keys ? m_keys->blockBytes() : kClearBlock, tag = m_keys ? m_keys->tagBytes() : 0;
  const size_t inBlocks = payload.size() + 1 + (m_keys && m_keys->lengthIsApart() ? 0 : kLengthBytes);
  // Without keys, a payload of 1 byte gives 6 bytes to fill up; 2 of padding would complete the
  // block of 8 but are too few, so it takes 10 and the packet has 16. With blocks of 16 and the
  // length apart, 2 bytes get 14 of padding, and the packet has 20 with its length.
  uint32_t padding = block - uint32_t(inBlocks % block);
  if (padding < kMinPadding) padding += block;
  const size_t size = kLengthBytes + 1 + payload.size() + padding;
  uint8_t* const packet = out.getAppendPtr(size + tag);
  if (!packet) return false;
  writeUint32(false, uint32_t(size - kLengthBytes), packet);
  packet[kLengthBytes] = uint8_t(padding);
  memcpy(packet + kLengthBytes + 1, payload.data(), payload.size());
  fillGlobalRandomBytes(padding, packet + size - padding);
  if (m_keys) m_keys->seal(m_number, packet, size);
  ++m_number, ++m_packets, m_bytes += size;
  return out.addToSize(uint32_t(size + tag));
}

void SshPacketReader::useKeys(std::unique_ptr<SshProtection> keys, bool restartCount) {
  m_keys = std::move(keys);
  if (restartCount) m_number = 0;
  m_packets = m_bytes = 0;
}

// A length of 12 in the clear is sound, as 12 + 4 fills two blocks of 8. The upper bound also
// catches lengths so large that adding 4 wraps around.
bool SshPacketReader::isSound(uint32_t length) const {
  const uint32_t block = m_keys ? m_keys->blockBytes() : kClearBlock;
  const uint32_t inBlocks = length + (m_keys && m_keys->lengthIsApart() ? 0 : kLengthBytes);
  return length > kMinPadding && length <= kSshMaxPacket && inBlocks % block == 0;
}

SshPacketReader::Result SshPacketReader::read(uint8_t* bytes, size_t size, std::string_view& payload, size_t& used) {
  // Zero means that the length is not known yet. It is kept between calls because openLength may
  // not run twice on the same bytes; the caller has to come back with the same packet at the
  // start.
  if (!m_length) {
    if (size < (m_keys && !m_keys->lengthIsApart() ? m_keys->blockBytes() : kLengthBytes)) return kNeedsMore;
    m_length = m_keys ? m_keys->openLength(m_number, bytes) : readUint32(false, bytes);
    m_isDoomed = !isSound(m_length);
    if (m_isDoomed && !(m_keys && m_keys->hidesBadLength())) return kBadLength;
    // Reads on as if the largest packet were coming, 262144 bytes with its length field, so that
    // the answer is kBadMac and comes only after the full MAC has been computed.
    if (m_isDoomed) m_length = kSshMaxPacket - kLengthBytes;
  }
  const size_t packet = kLengthBytes + m_length, tag = m_keys ? m_keys->tagBytes() : 0;
  if (size < packet + tag) return kNeedsMore;
  if (m_keys && (!m_keys->open(m_number, bytes, packet) || m_isDoomed)) return kBadMac;
  const uint32_t padding = bytes[kLengthBytes];
  // Keeps the subtraction below from wrapping. A length of 12 with 10 of padding leaves a payload
  // of 1 byte.
  if (padding < kMinPadding || padding >= m_length) return kBadLength;
  payload = {reinterpret_cast<const char*>(bytes) + kLengthBytes + 1, m_length - 1 - padding};
  used = packet + tag;
  m_length = 0;
  ++m_number, ++m_packets, m_bytes += packet;
  return kPacket;
}

}  // namespace tolvane
