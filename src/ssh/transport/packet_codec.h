// The binary packets of SSH (RFC 4253, section 6), an object for each direction: padding, encryption, MAC and count.
// Without keys they travel in the clear. One thread at a time.
#pragma once
#include <memory>
#include <optional>
#include <string_view>

#include "crypto/hash/hmac.h"
#include "crypto/secret.h"
#include "ssh/transport/algorithms.h"
#include "ssh/transport/chacha_poly.h"

namespace tolvane {

inline constexpr uint32_t kSshMaxPacket = 262144;  // the length that a packet may state, and its content when unpacked

struct SshKeys {
  SecretBytes iv, cipher, mac;
};

// The cipher and the MAC of one direction under one set of keys. A packet is its length in 4 bytes, that many more, and
// the tag. All work in place.
class SshProtection {
 public:
  // Null when memory runs out. An AEAD cipher takes no MAC.
  static std::unique_ptr<SshProtection> create(bool sending, const SshCipher& cipher, const SshMac* mac,
                                               const SshKeys& keys);

  uint32_t blockBytes() const { return m_cipher.blockBytes; }
  uint32_t tagBytes() const { return m_tagBytes; }
  // Whether the length is no part of the encrypted blocks.
  bool lengthIsApart() const { return m_cipher.isAead() || (m_macMethod && m_macMethod->overCipherText); }
  // A wrong length must look like a wrong MAC: an attacker could otherwise use it to decrypt.
  bool hidesBadLength() const { return m_cipher.mode == kModeCbc && !lengthIsApart(); }

  void seal(uint32_t number, uint8_t* packet, size_t size);
  // First the length, for which a block must be there, or 4 bytes if it is apart; then the rest.
  uint32_t openLength(uint32_t number, uint8_t* packet);
  bool open(uint32_t number, uint8_t* packet, size_t size);  // false: the tag is wrong

 private:
  SshProtection(const SshCipher& cipher, const SshMac* mac) : m_cipher(cipher), m_macMethod(mac) {}
  void crypt(uint8_t* bytes, size_t size);
  bool cryptGcm(uint8_t* packet, size_t size);
  void makeMac(uint32_t number, const uint8_t* packet, size_t size, uint8_t* out) const;

  const SshCipher& m_cipher;
  const SshMac* const m_macMethod;
  bool m_sending = false;
  uint32_t m_tagBytes = 16;
  std::unique_ptr<_qxCrypt> m_crypt;
  _qxCryptContext m_context;
  _qxSymSettings m_settings;
  uint8_t m_gcmIv[12] = {};
  SshChaChaPoly m_chacha;
  std::optional<HmacKey> m_mac;
};

class SshPacketWriter {
 public:
  void useKeys(std::unique_ptr<SshProtection> keys, bool restartCount);
  bool write(std::string_view payload, DataBuffer& out);  // appends; false when memory runs out
  uint32_t number() const { return m_number; }            // of the next packet
  uint64_t packetsUnderKeys() const { return m_packets; }
  uint64_t bytesUnderKeys() const { return m_bytes; }

 private:
  std::unique_ptr<SshProtection> m_keys;
  uint32_t m_number = 0;
  uint64_t m_packets = 0, m_bytes = 0;
};

class SshPacketReader {
 public:
  enum Result { kNeedsMore, kPacket, kBadLength, kBadMac };

  void useKeys(std::unique_ptr<SshProtection> keys, bool restartCount);
  // Decrypts the packet at the start of the bytes, which stay where they are until it is complete. Then the payload
  // lies among them, and `used` are spent.
  Result read(uint8_t* bytes, size_t size, std::string_view& payload, size_t& used);
  uint32_t number() const { return m_number; }
  uint64_t packetsUnderKeys() const { return m_packets; }
  uint64_t bytesUnderKeys() const { return m_bytes; }

 private:
  bool isSound(uint32_t length) const;

  std::unique_ptr<SshProtection> m_keys;
  uint32_t m_number = 0;
  uint64_t m_packets = 0, m_bytes = 0;
  uint32_t m_length = 0;  // of the packet that is still coming, once it is known
  bool m_isDoomed = false;
};

}  // namespace tolvane
