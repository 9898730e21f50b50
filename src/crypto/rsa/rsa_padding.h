// The blocks that RSA signs and encrypts: PKCS#1 v1.5, OAEP and PSS (RFC 8017). Hashes are given by their numeric ids.
// Encoders empty their output first, decoders append to it. Any thread may call the functions.
// Decoders of encrypted blocks take the same time whatever is wrong with a block, and don't tell what it was.
#pragma once
#include <cstddef>
#include <cstdint>

namespace tolvane {

class DataBuffer;
class LogBase;

inline constexpr uint8_t kPssTrailer = 0xBC;  // the last byte of a PSS block

bool mgf1(int hashId, const void* seed, size_t seedLen, size_t maskLen, DataBuffer& out, LogBase& log);

bool oaep_encode(const void* message, size_t messageLen, const void* label, size_t labelLen, uint32_t modBits,
                 int hashId, int mgfHashId, DataBuffer& out, LogBase& log);
bool oaep_decode(const void* block, size_t blockLen, const void* label, size_t labelLen, uint32_t modBits, int hashId,
                 int mgfHashId, DataBuffer& out, LogBase& log);

// The length of the salt that pss_encode takes; pss_decode accepts any.
uint32_t pss_autoSaltLen(int hashId, uint32_t modBits);
bool pss_encode(const void* hash, size_t hashLen, int hashId, uint32_t modBits, DataBuffer& out, LogBase& log);
// True when the block is well formed; matched tells whether the hashes agree.
bool pss_decode(const void* hash, size_t hashLen, const void* block, size_t blockLen, int hashId, int mgfHashId,
                uint32_t modBits, bool& matched, LogBase& log);

// Block type 1 for signatures, 2 for encryption. Leading zero bytes of a block may be missing.
bool Pkcs1_5_encode(const void* message, size_t messageLen, int blockType, uint32_t modBits, DataBuffer& out,
                    LogBase& log);
bool Pkcs1_5_decode(const void* block, size_t blockLen, int blockType, uint32_t modBits, DataBuffer& out, bool& decoded,
                    LogBase& log);
// Implicit rejection, for a whole block of type 2: wrong padding gives a made-up message of some possible length.
// Whoever can learn which of his blocks were well padded can decrypt and sign with the key.
bool Pkcs1_5_decodeOrInvent(const DataBuffer& block, DataBuffer& out, LogBase& log);

}  // namespace tolvane
