/*
 * Joins key stream and tag so that Poly1305 runs in the gaps of the ChaCha20 rounds. A message
 * goes through chachaStart once, chachaGoOn for what is left, and chachaFinish; cryptPacket does
 * this for a whole packet. The tag covers the cipher text, so when decrypting in place the input
 * has to be hashed before it is overwritten, and when encrypting the output is hashed one step
 * late. That rule decides the order of most steps here.
 */
#include "crypto/cipher/chacha_poly1305.h"

#include <string.h>

#include <algorithm>

#include "core/bytes/cpu.h"
#include "core/string/cstring.h"
#include "crypto/cipher/chacha_core.h"
#include "crypto/cipher/modes.h"
#include "crypto/cipher/poly1305.h"
#include "crypto/cipher/poly1305_sum.h"

namespace tolvane {

static constexpr size_t kBlockSize = 64;

// With these instructions the tag takes so little time that its blocks need not fill the gaps of the key stream.
static bool tagIsFast() { return cpuHas(kCpuAvx512 | kCpuAvx512Ifma); }

// A piece of up to twice chachaStep. The cipher text before it, `waiting` bytes in whole blocks, is hashed meanwhile,
// and when decrypting that of the piece, too.
static void cryptAndHash(uint32_t* state, _qxPoly1305& mac, const uint8_t* in, uint8_t* out, size_t length,
                         size_t waiting, bool encrypting) {
  // Only whole 16-byte blocks can be hashed during the pass. When decrypting 100 bytes, 96 go
  // along and the last 4 are saved first, because the pass may overwrite them. When encrypting,
  // the piece's cipher text does not exist yet, so only the waiting bytes are hashed and the
  // caller sees to the rest.
  const size_t rest = encrypting ? 0 : length % 16;
  uint8_t last[16];
  if (rest) memcpy(last, in + length - rest, rest);
  auto work = mac.beginWork((encrypting ? out : in) - waiting, waiting + (encrypting ? 0 : length - rest));
  chachaXorWith(work, state, in, out, length);
  mac.endWork(work);
  mac.update(last, rest);
}

size_t ChaChaStart::make(uint32_t* state, size_t textLength) {
  // Leaves one block for the tag's key: with AVX2 at most 1024 - 64 = 960 bytes of text, again
  // whole blocks.
  const size_t taken = std::min(textLength, 2 * chachaStep() - kBlockSize);
  state[12] = 0;
  made = chachaBegin(state, bytes, kBlockSize + taken);
  // chachaBegin leaves no usable counter. 100 bytes of text took blocks 1 and 2, so the state goes
  // on at 3.
  state[12] = uint32_t(1 + (taken + kBlockSize - 1) / kBlockSize);
  return taken;
}

ChaChaStart::~ChaChaStart() { explicit_bzero(bytes, made); }

size_t chachaStart(uint32_t* state, _qxPoly1305& mac, const void* aad, size_t aadLength, const uint8_t* in,
                   uint8_t* out, size_t length, bool encrypting) {
  ChaChaStart start;
  const size_t taken = start.make(state, length);
  // Not 0 only if the first part was full, so the bytes waiting before the next piece are whole
  // blocks.
  const size_t next = tagIsFast() ? 0 : std::min(length - taken, 2 * chachaStep());
  mac.init(start.bytes);
  mac.update(aad, aadLength);
  mac.fillBlock();
  // Encrypted before the hashing, since these bytes are what cryptAndHash finds waiting in front
  // of `out`.
  if (encrypting) xorBytes(out, in, start.text(), taken);
  if (next) {
    cryptAndHash(state, mac, in + taken, out + taken, next, taken, encrypting);
    if (encrypting) mac.update(out + taken, next);
  } else {
    mac.update(encrypting ? out : in, taken);
  }
  // Comes last because `out` may be `in`, and the cipher text had to be hashed first.
  if (!encrypting) xorBytes(out, in, start.text(), taken);
  return taken + next;
}

void chachaGoOn(uint32_t* state, _qxPoly1305& mac, const uint8_t* in, uint8_t* out, size_t length, bool encrypting) {
  // The interleaved way needs a sum that stands between two 16-byte blocks; otherwise the two run
  // one after the other.
  const bool apart = tagIsFast() || !mac.isBetweenBlocks();
  const size_t step = apart ? 8192 : 2 * chachaStep();  // both stay in the first cache between two passes
  size_t waiting = 0;
  for (size_t n; length; length -= n, in += n, out += n) {
    n = std::min(length, step);
    if (apart) {
      if (!encrypting) mac.update(in, n);
      chachaXor(state, in, out, n);
      if (encrypting) mac.update(out, n);
    } else {
      cryptAndHash(state, mac, in, out, n, waiting, encrypting);
      // Encrypting 2500 bytes with AVX2 takes pieces of 1024, 1024 and 452. Each pass hashes the
      // piece before it, and the update behind the loop hashes the final 452.
      waiting = encrypting ? n : 0;
    }
  }
  mac.update(out - waiting, waiting);
}

void chachaFinish(_qxPoly1305& mac, uint64_t aadBytes, uint64_t cipherBytes, uint8_t* tag) {
  const uint64_t lengths[2] = {aadBytes, cipherBytes};
  // Zeros fill up the text's last block, so that the two lengths form a block of their own.
  mac.fillBlock();
  mac.update(lengths, sizeof lengths);
  mac.finish(tag);
}

static void cryptPacket(const uint8_t* key, const uint8_t* nonce, const void* aad, size_t aadLength, const uint8_t* in,
                        uint8_t* out, size_t length, uint8_t* tag, bool encrypting) {
  // Word 12 is not set here: chachaStart sets the counter before it is read.
  uint32_t state[16];
  chachaSetKey(state, key, 32);
  memcpy(state + 13, nonce, 12);
  _qxPoly1305 mac;
  const size_t n = chachaStart(state, mac, aad, aadLength, in, out, length, encrypting);
  chachaGoOn(state, mac, in + n, out + n, length - n, encrypting);
  chachaFinish(mac, aadLength, length, tag);
  explicit_bzero(state, sizeof state);
}

void chachaSeal(const uint8_t* key, const uint8_t* nonce, const void* aad, size_t aadLength, const uint8_t* in,
                uint8_t* out, size_t length, uint8_t* tag) {
  cryptPacket(key, nonce, aad, aadLength, in, out, length, tag, true);
}

bool chachaOpen(const uint8_t* key, const uint8_t* nonce, const void* aad, size_t aadLength, const uint8_t* in,
                uint8_t* out, size_t length, const uint8_t* tag) {
  uint8_t found[16];
  // The text is written to `out` before the tag is compared, so on false it is already there.
  cryptPacket(key, nonce, aad, aadLength, in, out, length, found, false);
  const bool same = constantTimeEquals(found, sizeof found, tag, sizeof found);
  explicit_bzero(found, sizeof found);
  return same;
}

}  // namespace tolvane
