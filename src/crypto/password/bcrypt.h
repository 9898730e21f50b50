// The password hash bcrypt, and the key derivation of protected OpenSSH keys that is built from it. One thread at a
// time may use an object.
#pragma once
#include "core/string/string_buffer.h"
#include "crypto/cipher/blowfish_core.h"

namespace tolvane {

class DataBuffer;
class LogBase;

class _qxBcrypt {
 public:
  _qxBcrypt() = default;
  ~_qxBcrypt();

  // "$2a$10$", 22 characters of salt, 31 of hash. The cost is 4 to 31: each step doubles the time.
  bool hashPassword(const char* password, int cost, StringBuffer& out, LogBase& log);
  bool generateSalt(int cost, StringBuffer& out, LogBase& log);
  // With a whole hash as the salt, the result is the same text when the password is right.
  bool bcryptHash(const char* password, const char* salt, StringBuffer& out, LogBase& log);

  bool eksBlowfishHash(const uint8_t* salt, size_t saltLength, const uint8_t* key, size_t keyLength, int cost,
                       DataBuffer& out, LogBase& log);  // 24 bytes
  bool bcryptPbkdf(const void* password, size_t passwordLength, const void* salt, size_t saltLength, uint32_t rounds,
                   uint32_t keyLength, DataBuffer& out, LogBase& log);

  StringBuffer m_prefix{"$2a$"};  // of new salts; "$2b$" is the other one

 private:
  void hashTwo(const uint8_t* password, const uint8_t (&salts)[2][64], uint8_t (&out)[2][32]);

  BlowfishCore m_blowfish[2];
};

// The base64 of bcrypt has an alphabet of its own and no padding.
bool bcryptBase64Encode(const uint8_t* bytes, int length, StringBuffer& out);  // appends; false for nothing
bool bcryptBase64Decode(const char* text, DataBuffer& out);  // appends 16 bytes, or fewer where a character is foreign

}  // namespace tolvane
