/*
 * Sets up the ARC4 state from a key and runs the key stream over data. initCrypt must come first:
 * it fills the table and both indices in the context, and cryptStream continues from there and
 * writes the indices back. Encryption and decryption are the same XOR.
 */
#include "crypto/cipher/arc4.h"

#include <string.h>

#include <algorithm>
#include <utility>

#include "core/log/refuse.h"

namespace tolvane {

bool _qxCryptArc4::initCrypt(bool, _qxSymSettings& settings, _qxCryptContext* context, LogBase& log) {
  const LogContextExitor scope(log, "initCrypt_arc4");
  if (!context) return refuse("ARC4 needs context for initialization.", log);
  uint8_t key[256];
  // Bits become bytes, so 40 gives 5. At least 1 is kept because the length is a divisor below.
  const size_t length = size_t(std::clamp(settings.m_keyLength / 8, 1, 256));
  settings.copyKey(key, length);
  auto& s = context->m_arc4.m_state;
  for (uint32_t i = 0; i < 256; ++i) s[i] = uint8_t(i);
  for (uint32_t i = 0, j = 0; i < 256; ++i) {
    j = (j + s[i] + key[i % length]) & 0xFF;
    std::swap(s[i], s[j]);
  }
  explicit_bzero(key, sizeof key);
  context->m_arc4.m_i = context->m_arc4.m_j = 0;
  if (settings.m_arc4Discard) {
    uint8_t unused[1536] = {};
    // Moves the state on by 1536 bytes whose output is dropped.
    cryptStream(*context, unused, unused, sizeof unused, true);
    explicit_bzero(unused, sizeof unused);
  }
  return true;
}

bool _qxCryptArc4::cryptStream(_qxCryptContext& context, const uint8_t* in, uint8_t* out, size_t length, bool) {
  auto& s = context.m_arc4.m_state;
  uint8_t i = context.m_arc4.m_i, j = context.m_arc4.m_j;
  const auto next = [&] {
    // i and j are bytes, so they wrap from 255 to 0 by themselves.
    const uint8_t a = s[++i];
    j = uint8_t(j + a);
    const uint8_t b = s[j];
    s[i] = b, s[j] = a;
    return s[uint8_t(a + b)];
  };
  for (; length >= 8; length -= 8, in += 8, out += 8) {
    uint64_t data, keystream = 0;
#pragma GCC unroll 8
    // After eight shifts the first byte is the lowest, which is the first in memory on a
    // little-endian processor.
    for (int n = 0; n < 8; ++n) keystream = keystream >> 8 | uint64_t{next()} << 56;
    memcpy(&data, in, 8);
    data ^= keystream;
    memcpy(out, &data, 8);
  }
  for (; length; --length) *out++ = *in++ ^ next();
  context.m_arc4.m_i = i, context.m_arc4.m_j = j;
  return true;
}

}  // namespace tolvane
