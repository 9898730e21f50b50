// PBKDF2 with HMAC over every digest of crypto/hash/hash_registry.h. Any thread may call this.
#pragma once
#include <cstddef>
#include <cstdint>

namespace tolvane {

// Writes `length` bytes of key. A count of 0 rounds means 1.
void pbkdf2(int hashId, const void* password, size_t passwordLength, const void* salt, size_t saltLength,
            uint32_t rounds, uint8_t* out, size_t length);

}  // namespace tolvane
