// A cipher as key files use it: one short message under a key that comes from a password. Any thread may call it.
#pragma once
#include <string_view>

#include "crypto/cipher/cipher.h"

namespace tolvane {

struct KeyCipher {
  enum Mode {
    kPaddedCbc,  // decryption fails unless the padding is sound, which catches most wrong passwords
    kBareCbc,    // whole blocks only
    kCfb,
    kCtr,
    kStream,
  };
  int id;
  uint32_t keyBytes;  // so many leading bytes of a key count
  Mode mode = kPaddedCbc;

  // Both replace the output.
  bool encrypt(std::string_view key, std::string_view iv, const DataBuffer& in, DataBuffer& out, LogBase& log) const;
  bool decrypt(std::string_view key, std::string_view iv, const DataBuffer& in, DataBuffer& out, LogBase& log) const;
};

// Wrong padding stays where it is, so that a plain text as long as its cipher text had none. Wipes such a text.
bool checkPaddingWasRemoved(const DataBuffer& cipherText, DataBuffer& plainText, LogBase& log);

}  // namespace tolvane
