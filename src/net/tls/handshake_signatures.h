// The signatures in a handshake: the server's under its ephemeral key, the client's under the transcript. Any thread.
//
// A HashId of kHashSslHandshake stands for the pair of MD5 and SHA-1 that is signed before TLS 1.2, as it is; any other
// hash is signed together with its name.
#pragma once
#include <cstdint>

namespace tolvane {

class DataBuffer;
class LogBase;
class _qxPublicKey;

// As TLS 1.2 numbers them.
enum TlsHashCode : uint8_t { kTlsSha1 = 2, kTlsSha256 = 4, kTlsSha384 = 5, kTlsSha512 = 6 };
enum TlsSignatureCode : uint8_t { kTlsRsa = 1, kTlsDsa = 2, kTlsEcdsa = 3 };

struct TlsSignatureScheme {
  uint8_t hash, signature;
};
// What a client takes from a server and signs with, the best first.
inline constexpr TlsSignatureScheme kOfferedSignatures[] = {
    {kTlsSha256, kTlsRsa},   {kTlsSha384, kTlsRsa}, {kTlsSha512, kTlsRsa}, {kTlsSha256, kTlsEcdsa},
    {kTlsSha384, kTlsEcdsa}, {kTlsSha1, kTlsRsa},   {kTlsSha1, kTlsEcdsa}};

int hashIdOf(uint32_t tlsHashCode);  // 0 for unknown ones

// The key is an RSA or an elliptic-curve key.
bool signHandshakeHash(const DataBuffer& hash, int hashId, const _qxPublicKey& key, DataBuffer& signature,
                       LogBase& log);
bool verifyHandshakeHash(const DataBuffer& hash, int hashId, const DataBuffer& signature, const _qxPublicKey& key,
                         LogBase& log);

}  // namespace tolvane
