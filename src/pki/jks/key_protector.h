// How a Java key store of type JKS protects a private key: a salt, the key under a stream of SHA-1 digests, and a
// digest that tells whether the password was right. Any thread may call these functions. Outputs are replaced.
#pragma once
#include "pki/asn1/oid.h"

namespace tolvane {

class LogBase;
class XString;

inline constexpr OidBytes kJksKeyProtector("1.3.6.1.4.1.42.2.17.1.1");

bool jksDecrypt(const XString& password, const DataBuffer& protectedKey, DataBuffer& out, LogBase& log);
bool jksEncrypt(const XString& password, const DataBuffer& plain, DataBuffer& out, LogBase& log);
// The protected key as an EncryptedPrivateKeyInfo, which is what the store holds.
bool encapsulateJks(const DataBuffer& pkcs8Der, const XString& password, DataBuffer& out, LogBase& log);

}  // namespace tolvane
