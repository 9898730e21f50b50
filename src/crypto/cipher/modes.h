// Modes that turn a block cipher into encryption of byte runs, from memory to memory; `out` may be `in`. CBC, ECB and
// the counter itself are members of _qxCrypt, since AES has faster forms of them.
#pragma once
#include <cstddef>
#include <cstdint>

namespace tolvane {

class _qxCrypt;
struct CtrModeContext;

// Whole blocks. `chain` moves on from call to call.
void cfbEncrypt(const _qxCrypt& cipher, uint8_t* chain, const uint8_t* in, uint8_t* out, size_t blocks);
void cfbDecrypt(const _qxCrypt& cipher, uint8_t* chain, const uint8_t* in, uint8_t* out, size_t blocks);
void ofbXor(const _qxCrypt& cipher, uint8_t* chain, const uint8_t* in, uint8_t* out, size_t blocks);

// Any length. The whole counter block is one big-endian number.
void ctrXor(const _qxCrypt& cipher, CtrModeContext& ctr, const uint8_t* in, uint8_t* out, size_t length);

// The counter mode of encrypted Zip entries, in place: the first `width` bytes of the counter block are a little-endian
// number that goes up before each block. A position of 16 means that a new block is needed.
void ctrModeXorLittleEndian(const _qxCrypt& cipher, uint8_t* data, size_t length, uint8_t* counter, uint32_t width,
                            uint8_t* keystream, uint32_t& position);

// out = a xor b
void xorBytes(uint8_t* out, const uint8_t* a, const uint8_t* b, size_t length);

}  // namespace tolvane
