// Keys and encryption from passwords, as PKCS#5 defines them, and the older scheme of Java key stores. Any thread may
// call this.
//
// Passwords are used as the bytes they have. Hashes go by name: an unknown one means SHA-1. Every output is emptied
// first. A wrong password is not always noticed: look at what was decrypted.
#pragma once
#include <cstdint>

namespace tolvane {

class DataBuffer;
class LogBase;

class Pkcs5 {
 public:
  // Key lengths are in bytes. PBKDF1 gives no more than one digest. A count of 0 rounds means 1.
  static bool Pbkdf1(const char* password, const char* hashName, const DataBuffer& salt, int rounds, int keyLength,
                     DataBuffer& out);
  static bool Pbkdf2(const DataBuffer& password, const char* hashName, const DataBuffer& salt, int rounds,
                     int keyLength, DataBuffer& out, LogBase& log);
  static bool Pbkdf2Text(const char* password, const char* hashName, const DataBuffer& salt, int rounds, int keyLength,
                         DataBuffer& out, LogBase& log);

  // DES or RC2 with keys of 64 bits; any other cipher id means RC2. The key length is not used.
  static bool Pbes1Decrypt(const char* password, const char* hashName, int cipherId, int keyBits,
                           const DataBuffer& salt, int rounds, const DataBuffer& cipherText, DataBuffer& out,
                           LogBase& log);
  static bool Pbes1Encrypt(const char* password, const char* hashName, int cipherId, const DataBuffer& salt, int rounds,
                           const DataBuffer& plainText, DataBuffer& out, LogBase& log);

  // Any cipher in CBC mode, or kPbes2KeyWrap, which needs no IV. The name is that of the hash within HMAC.
  static constexpr int kPbes2KeyWrap = 333;  // AES key wrap
  static bool Pbes2Decrypt(const char* password, const char* hashName, int cipherId, int keyBits, int rc2EffectiveBits,
                           const DataBuffer& salt, int rounds, const DataBuffer& iv, const DataBuffer& cipherText,
                           DataBuffer& out, LogBase& log);
  static bool Pbes2Encrypt(const char* password, const char* hashName, int cipherId, int keyBits, int rc2EffectiveBits,
                           const DataBuffer& salt, int rounds, const DataBuffer& iv, const DataBuffer& plainText,
                           DataBuffer& out, LogBase& log);

  static bool PbeWithMd5AndTripleDes(bool encrypt, const char* password, const DataBuffer& salt, int rounds,
                                     const DataBuffer& input, DataBuffer& out, LogBase& log);
};

}  // namespace tolvane
