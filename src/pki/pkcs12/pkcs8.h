// Private keys in PKCS#8, plain or under a password. Any thread may call these functions. Outputs are replaced.
#pragma once
#include <cstdint>
#include <string_view>

#include "pki/pkcs12/pbe.h"

namespace tolvane {

class Asn1;
class _qxPublicKey;

// The password was right, but the key is of a kind that the holder does not know, such as Ed448.
inline constexpr int kFailPointUnknownKey = 65;

// An algorithm and an OCTET STRING. A public key has two parts too, but its second is a BIT STRING.
bool isEncryptedPkcs8(Asn1& node);

// Loads a PrivateKeyInfo, or an EncryptedPrivateKeyInfo in any scheme of pki/pkcs12/pbe.h. After a failure the key is
// empty, and `failPoint` tells the step. Where the form of the password matters, its other form is tried too.
bool pkcs8AsnToKey(Asn1& node, const PbePassword& password, _qxPublicKey& key, int& failPoint, LogBase& log);
bool plainPkcs8ToKey(std::string_view der, _qxPublicKey& key, int& failPoint, LogBase& log);
// The PrivateKeyInfo in an encrypted one, with the password in the one form that is given.
bool decryptPkcs8(std::string_view der, const PbePassword& password, DataBuffer& out, int& failPoint, LogBase& log);
// The same, loaded.
bool encryptedPkcs8ToKey(std::string_view der, const PbePassword& password, _qxPublicKey& key, int& failPoint,
                         LogBase& log);

// The EncryptedPrivateKeyInfo from the DER of its AlgorithmIdentifier and the cipher text.
bool writeEncryptedPkcs8(std::string_view algorithm, const DataBuffer& cipherText, DataBuffer& out);
bool encapsulatePbes2(const DataBuffer& pkcs8Der, const XString& password, const Pbes2Params& params, DataBuffer& out,
                      LogBase& log);
// The same with a random salt and IV.
bool getPkcs8Encrypted(const DataBuffer& pkcs8Der, const XString& password, int cipherId, int keyBits, int ivLength,
                       DataBuffer& out, LogBase& log);

}  // namespace tolvane
