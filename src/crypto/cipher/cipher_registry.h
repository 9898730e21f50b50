// All that is known of the ciphers before one is made: their names, and the forms in which files and messages name them
// by an object identifier. A new one is one more row in cipher_registry.cpp. Any thread may call this.
#pragma once
#include <string_view>

#include "crypto/cipher/cipher.h"
#include "crypto/named_algorithm.h"
#include "pki/asn1/oid.h"

namespace tolvane {

bool cryptAlgorithmName(int id, StringBuffer& out);  // appended; false for an id without a name
// In any case and with or without "-". Unknown names mean AES.
NamedAlgorithm cryptAlgorithmIdFromName(const char* name);
// Before something is encrypted: false, with the reason in the log, for a name that is not known.
bool checkCipherName(NamedAlgorithm cipher, LogBase& log);

// A cipher with a length of its key, in mode CBC unless it is a stream.
struct CipherForm {
  OidBytes oid;
  CipherId id;
  uint32_t keyBytes;       // 0: the sender's choice
  uint32_t ivBytes;        // 0: a stream
  const char* label;       // "AES128_CBC"
  const char* reportName;  // "aes"

  // Null when there is none.
  static const CipherForm* withOid(std::string_view oid);
  static const CipherForm* withKey(int cipherId, uint32_t keyBytes);  // any length where it is the sender's choice
};

}  // namespace tolvane
