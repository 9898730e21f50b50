// ChaCha20 and Poly1305 together on plain memory: the text of a message in pieces, and whole packets.
#pragma once
#include <cstddef>
#include <cstdint>

namespace tolvane {

class _qxPoly1305;

// The beginning of a message's key stream: first the key of the tag, and from the next block on what the text needs.
// Alone that first block would take as long as many do. Returns how many bytes of the text are served; the state goes
// on behind them.
struct ChaChaStart {
  ~ChaChaStart();  // wipes it
  size_t make(uint32_t* state, size_t textLength);
  const uint8_t* text() const { return bytes + 64; }

  alignas(64) uint8_t bytes[2048];
  size_t made = 0;
};

// The first piece of the text, with what the tag needs. Returns how much of it is done.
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
