// ChaCha20 and Poly1305 together on plain memory: the text of a message in pieces, and whole packets.
#pragma once
#include <cstddef>
#include <cstdint>

namespace tolvane {

class _qxPoly1305;

// The first block of the key stream is the key of the tag; the text follows in the next one. Alone that block would
// take as long as many do, so this makes the key stream for the beginning of the text with it. Returns how much of the
// text is done.
size_t chachaStart(uint32_t* state, _qxPoly1305& mac, const void* aad, size_t aadLength, const uint8_t* in,
                   uint8_t* out, size_t length, bool encrypting);
// The next piece of the text.
void chachaGoOn(uint32_t* state, _qxPoly1305& mac, const uint8_t* in, uint8_t* out, size_t length, bool encrypting);
void chachaFinish(_qxPoly1305& mac, uint64_t aadBytes, uint64_t cipherBytes, uint8_t* tag);

// A whole packet (RFC 8439), under a key of 32 bytes and a nonce of 12. `out` may be `in`, and the tag has 16 bytes.
// After false nothing that was decrypted may be used.
void chachaSeal(const uint8_t* key, const uint8_t* nonce, const void* aad, size_t aadLength, const uint8_t* in,
                uint8_t* out, size_t length, uint8_t* tag);
bool chachaOpen(const uint8_t* key, const uint8_t* nonce, const void* aad, size_t aadLength, const uint8_t* in,
                uint8_t* out, size_t length, const uint8_t* tag);

}  // namespace tolvane
