/*
 * Encrypts and authenticates SSH packets with ChaCha20 and Poly1305 under two separate keys, one
 * for the length and one for the rest. A receiver first calls packetLength to learn how much to
 * wait for, then open with the complete packet; a sender calls seal alone. Both directions put the
 * packet number into the nonce before use, so setKey must come first and a number must not return
 * under the same key.
 */
#include "ssh/transport/chacha_poly.h"

#include <string.h>

#include "core/bytes/byte_order.h"
#include "core/string/cstring.h"
#include "crypto/cipher/chacha_core.h"
#include "crypto/cipher/chacha_poly1305.h"
#include "crypto/cipher/modes.h"
#include "crypto/cipher/poly1305.h"

namespace tolvane {

static constexpr size_t kLengthBytes = 4;

SshChaChaPoly::~SshChaChaPoly() {
  explicit_bzero(m_body, sizeof m_body);
  explicit_bzero(m_length, sizeof m_length);
}

void SshChaChaPoly::setKey(const uint8_t key[kKeyBytes]) {
  chachaSetKey(m_body, key, 32);
  // The first half of the 64 bytes is for the text and the Poly1305 key, the second half for the
  // length alone.
  chachaSetKey(m_length, key + 32, 32);
}

// Words 12 and 13 count the blocks; the nonce of 64 bits has the most significant byte first.
static void startAt(uint32_t* state, uint32_t block, uint32_t number) {
  state[12] = block;
  state[13] = state[14] = 0;
  // Only the low half of the nonce carries the number; word 14, the high half, stays zero because
  // packet numbers have 32 bits.
  state[15] = swapBytes(number);
}

void SshChaChaPoly::cryptLength(uint32_t number, const uint8_t* in, uint8_t* out) {
  startAt(m_length, 0, number);
  chachaXor(m_length, in, out, kLengthBytes);
}

// The text behind the length; `start` serves its first bytes.
static void cryptBody(uint32_t* state, const ChaChaStart& start, size_t served, uint8_t* packet, size_t size) {
  uint8_t* const text = packet + kLengthBytes;
  xorBytes(text, text, start.text(), served);
  // Whatever `start` could not serve comes from the following blocks; `served` must match what
  // make() returned for this same packet.
  chachaXor(state, text + served, text + served, size - kLengthBytes - served);
}

uint32_t SshChaChaPoly::packetLength(uint32_t number, const uint8_t* packet) {
  uint8_t length[kLengthBytes];
  // Decrypts into a buffer of its own, because the tag covers the encrypted length and open()
  // still needs it in the packet.
  cryptLength(number, packet, length);
  return readUint32(false, length);
}

void SshChaChaPoly::seal(uint32_t number, uint8_t* packet, size_t size) {
  cryptLength(number, packet, packet);
  ChaChaStart start;
  startAt(m_body, 0, number);
  // Block 0 yields the Poly1305 key in start.bytes and the first bytes of key stream for the text.
  // `size` must be at least 4, since the subtraction is unsigned.
  const size_t served = start.make(m_body, size - kLengthBytes);
  cryptBody(m_body, start, served, packet, size);
  // The tag covers the encrypted length and the encrypted text, so it comes last. The buffer needs
  // 16 more bytes behind `size`.
  poly1305Mac(start.bytes, packet, size, packet + size);
}

bool SshChaChaPoly::open(uint32_t number, uint8_t* packet, size_t size) {
  uint8_t tag[kTagBytes];
  ChaChaStart start;
  startAt(m_body, 0, number);
  const size_t served = start.make(m_body, size - kLengthBytes);
  poly1305Mac(start.bytes, packet, size, tag);
  // The comparison takes the same time wherever the tags differ, and it precedes the decryption so
  // that forged text is never produced.
  if (!constantTimeEquals(tag, kTagBytes, packet + size, kTagBytes)) return false;
  cryptBody(m_body, start, served, packet, size);
  return true;
}

}  // namespace tolvane
