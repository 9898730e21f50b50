// X25519 key agreement (RFC 7748) and Ed25519 signatures (RFC 8032). Any thread may call the functions; those with a
// private key run in constant time.
#pragma once
#include <cstddef>
#include <cstdint>

#include "core/bytes/data_buffer.h"
#include "core/object/object.h"

namespace tolvane {

void x25519PublicKey(const uint8_t privateKey[32], uint8_t publicKey[32]);
// False for a peer's value of small order, which would give a secret that everybody knows.
bool x25519SharedSecret(const uint8_t privateKey[32], const uint8_t peerPublicKey[32], uint8_t secret[32]);

inline constexpr size_t kEd25519KeyBytes = 32;  // of the seed, and of the public key
void ed25519PublicKey(const uint8_t seed[32], uint8_t publicKey[32]);
// The private key is the seed followed by its own public key.
bool ed25519Sign(const void* message, size_t messageLen, const uint8_t privateKey[64], uint8_t signature[64]);
bool ed25519Verify(const void* message, size_t messageLen, const uint8_t signature[64], const uint8_t publicKey[32]);

// An Ed25519 key as the key holder keeps it. It is private when it has its private part.
class _qxEd25519 : public NonRefCountedObj {
 public:
  _qxEd25519() { m_private.setSecureFlag(true); }
  bool isPrivate() const { return !m_private.isEmpty(); }

  DataBuffer m_public;   // 32 bytes
  DataBuffer m_private;  // 32 bytes: the seed
};

}  // namespace tolvane
