// The ChaCha20 key stream on plain memory.
//
// The state is 16 words: a constant, the key in 4 to 11, the block counter in 12 and the nonce behind it. The counter
// carries into word 13, so that both forms of the cipher work: a counter of 32 bits with a nonce of 96, which users
// never let wrap, and one of 64 bits with a nonce of 64.
#pragma once
#include <cstddef>
#include <cstdint>

namespace tolvane {

namespace poly1305 {
struct Work;
}

void chachaSetKey(uint32_t* state, const uint8_t* key, size_t keyBytes);  // 16 or 32; sets words 0 to 11
// out = in xor key stream; `out` may be `in`. A call always begins with a new block of the key stream.
void chachaXor(uint32_t* state, const uint8_t* in, uint8_t* out, size_t length);
size_t chachaStep();  // this many bytes take no longer than one block; a power of 2, at most 1024

// The same for at most twice as many bytes, with some work for the time in which the steps wait for each other. It is
// done before anything is written.
void chachaXorWith(poly1305::Work& work, uint32_t* state, const uint8_t* in, uint8_t* out, size_t length);

// The key stream itself: at least `length` bytes, at most 2 * chachaStep(), and as many as take no longer. Returns how
// many, and leaves the counter anywhere.
size_t chachaBegin(uint32_t* state, uint8_t* out, size_t length);

}  // namespace tolvane
