// Password-based encryption as an AlgorithmIdentifier describes it, for private keys, PFX files and CMS alike: PBES1
// and PBES2 of PKCS#5, the six schemes of PKCS#12, and the two of Java key stores. Any thread may call this. Outputs
// are replaced.
#pragma once
#include <cstdint>
#include <string_view>

#include "pki/pkcs12/pkcs12_kdf.h"

namespace tolvane {

struct DerItem;

// `failPoint` gets the number of the step that failed, for the log of whoever has to find out what a file lacks.
bool pbeDecrypt(const DerItem& algorithm, const PbePassword& password, const DataBuffer& cipherText, DataBuffer& out,
                int& failPoint, LogBase& log);
bool isPbes2(const DerItem& algorithm);

// The cipher of 1.2.840.113549.1.12.1.1 to .6, from the octets of the identifier; null for any other.
const KeyCipher* pkcs12CipherFor(std::string_view oid);

// PBKDF2 with HMAC-SHA-1, then AES, RC2 or triple DES in CBC mode.
struct Pbes2Params {
  int cipherId;
  uint32_t keyBits;
  uint32_t rc2EffectiveBits;
  std::string_view iv, salt;
  uint32_t iterations;
};
// Gives the DER of the AlgorithmIdentifier beside the cipher text.
bool pbes2Encrypt(const Pbes2Params& params, const XString& password, const DataBuffer& plainText,
                  DataBuffer& algorithm, DataBuffer& out, LogBase& log);

}  // namespace tolvane
