// What protects a PFX file with a password (RFC 7292, appendices B and C): its key derivation, the ciphers under it and
// the MAC over the whole file. Any thread may call this. Outputs are replaced.
#pragma once
#include <cstdint>
#include <string_view>

#include "crypto/password/most_rounds.h"

namespace tolvane {

class DataBuffer;
class LogBase;
class XString;
struct KeyCipher;

// A password, and how PKCS#12 makes bytes of it. The schemes of PKCS#5 and of Java look at the text alone.
struct PbePassword {
  enum Form {
    kStandard,  // big-endian UTF-16 and a terminator
    kNull,      // no bytes at all: the other meaning of an empty password
    kCut,       // the first 64 bytes of the standard form, which is all that some writers use
  };
  Form otherForm() const;  // the one to try when the standard form fails; that again when there is none

  const XString& text;
  Form form = kStandard;
  int64_t* roundsLeft = nullptr;  // shared by the many decryptions of one file; each takes its count of rounds off
};

// False, with the number in the log, for a count of rounds that would block the process for hours.
bool checkIterationCount(int64_t iterations, LogBase& log, int64_t most = kMostIterations);

class Pkcs12Crypto {
 public:
  enum Purpose : uint8_t { kCipherKey = 1, kIv = 2, kMacKey = 3 };

  // A count of 0 iterations means 1.
  static bool deriveKey(const PbePassword& password, std::string_view salt, Purpose purpose, uint32_t iterations,
                        int hashId, uint32_t numBytes, DataBuffer& out, LogBase& log);

  // Key and IV are derived with SHA-1.
  static bool decryptPkcs12(const PbePassword& password, const KeyCipher& cipher, std::string_view salt,
                            uint32_t iterations, const DataBuffer& input, DataBuffer& out, LogBase& log);
  static bool encryptPkcs12(const PbePassword& password, const KeyCipher& cipher, std::string_view salt,
                            uint32_t iterations, const DataBuffer& input, DataBuffer& out, LogBase& log);

  // The MAC over the content of a PFX's authSafe.
  static bool computeMac(const PbePassword& password, int hashId, std::string_view salt, uint32_t iterations,
                         std::string_view content, DataBuffer& out, LogBase& log);
  // True also for a PFX without a MAC. When only the password's other form fits, the password is left in that form.
  static bool verifyHmacIntegrity(const DataBuffer& pfxDer, PbePassword& password, LogBase& log);
};

}  // namespace tolvane
