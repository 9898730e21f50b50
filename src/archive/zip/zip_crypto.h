// The two encryptions of Zip entries, as transforms of the compressed data. An object serves one entry, in one thread.
// Passwords are bytes.
#pragma once
#include <array>
#include <optional>
#include <string_view>

#include "crypto/cipher/aes.h"
#include "crypto/hash/hmac.h"
#include "io/data_transform.h"

namespace tolvane {

// The traditional stream cipher. It is weak, and kept because every program reads it.
class PwdProtect : public DataTransform {
 public:
  using Header = std::array<uint8_t, 12>;  // stands before the data

  explicit PwdProtect(std::string_view password);
  ~PwdProtect() override;

  Header makeHeader(uint32_t crc);
  bool checkHeader(Header header, uint8_t lastByte);  // lets one wrong password in 256 pass

  bool decodeInPlace(uint8_t* bytes, uint32_t n) override;
  bool encodeInPlace(uint8_t* bytes, uint32_t n) override;

 private:
  struct Keys {
    uint32_t a = 0x12345678, b = 0x23456789, c = 0x34567890;
    uint8_t keystreamByte() const;
    void update(uint8_t plain, const uint32_t* crcTable);
  };
  Keys m_keys;
};

// AES in counter mode with an HMAC. An entry holds salt, verifier, data and authentication code.
class WinZipAes : public DataTransform {
 public:
  using Verifier = std::array<uint8_t, 2>;
  using Code = std::array<uint8_t, 10>;
  static constexpr uint32_t kLongestSalt = 16;

  explicit WinZipAes(int32_t keyBits) : m_keySize(keySizeFor(keyBits)) {}
  ~WinZipAes() override;

  static uint32_t overhead(int32_t keyBits) { return keySizeFor(keyBits) / 2 + sizeof(Verifier) + sizeof(Code); }
  uint32_t saltSize() const { return m_keySize / 2; }
  bool deriveKeys(std::string_view password, const uint8_t* salt, Verifier& verifier, LogBase& log);
  Code finish();

  bool decodeInPlace(uint8_t* bytes, uint32_t n) override;
  bool encodeInPlace(uint8_t* bytes, uint32_t n) override;

 private:
  static uint32_t keySizeFor(int32_t keyBits) { return keyBits == 256 || keyBits == 192 ? keyBits / 8 : 16; }
  void applyKeystream(uint8_t* bytes, uint32_t n);

  const uint32_t m_keySize;
  _qxCryptAes2 m_cipher;
  uint8_t m_counter[16] = {}, m_keystream[16] = {};
  uint32_t m_position = sizeof m_keystream;
  std::optional<HmacKey> m_macKey;
  std::optional<HmacState> m_mac;
};

}  // namespace tolvane
