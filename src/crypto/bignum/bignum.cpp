/*
 * Holds an unsigned whole number as 32-bit words, the lowest first, and turns it into big-endian
 * bytes, bytes behind a 16-bit count of bits, and mp_int. The loaders go through allocate, which
 * wipes the old number before it takes zeroed memory. The way to and from mp_int leads through
 * bytes in a SecretBytes.
 */
#include "crypto/bignum/bignum.h"

#include <stdlib.h>
#include <string.h>

#include "core/bytes/data_buffer.h"
#include "crypto/secret.h"

namespace tolvane {

static constexpr size_t kMaxWords = 64000;

void TolvaneBignum::clear() {
  if (m_words) {
    // The wipe needs the old pointer and count, so both are reset only afterwards.
    explicit_bzero(m_words, m_count * sizeof(uint32_t));
    free(m_words);
  }
  m_words = nullptr;
  m_count = 0;
}

bool TolvaneBignum::allocate(size_t words) {  // the words are zero
  clear();
  if (words == 0 || words > kMaxWords) return false;
  m_words = static_cast<uint32_t*>(calloc(words, sizeof(uint32_t)));
  if (m_words) m_count = uint32_t(words);
  return m_words != nullptr;
}

bool TolvaneBignum::copyFrom(const TolvaneBignum& other) {
  // Copying to itself would otherwise clear the source.
  if (this == &other) return true;
  clear();
  if (other.m_count == 0) return true;
  if (!allocate(other.m_count)) return false;
  memcpy(m_words, other.m_words, m_count * sizeof(uint32_t));
  return true;
}

bool TolvaneBignum::loadBytes(const void* bytes, size_t count) {
  if (!bytes || !allocate((count + 3) / 4)) {
    clear();
    return false;
  }
  const uint8_t* from = static_cast<const uint8_t*>(bytes);
  // The last byte is the lowest: 01 02 03 04 05 becomes the words 02030405 and 00000001. Zero
  // words at the top are then dropped, except the last one.
  for (size_t i = 0; i < count; ++i) m_words[i / 4] |= uint32_t(from[count - 1 - i]) << (i % 4 * 8);
  while (m_count > 1 && !m_words[m_count - 1]) --m_count;
  return true;
}

bool TolvaneBignum::loadBitPrefixed(const void* bytes, size_t count) {
  const uint8_t* from = static_cast<const uint8_t*>(bytes);
  clear();
  if (!from || count < 2) return false;
  // Bits are rounded up to bytes: a prefix of 00 11 means 17 bits and so 3 bytes. Bytes beyond
  // those are ignored.
  const size_t size = (size_t(from[0]) * 256 + from[1] + 7) / 8;
  return size <= count - 2 && loadBytes(from + 2, size);
}

bool TolvaneBignum::fromMpInt(const mp_int& value) {
  SecretBytes bytes;
  const bool loaded = mp_int::appendUnsignedBytes(value, bytes) && loadBytes(bytes.getData(), bytes.getSize());
  if (!loaded) clear();
  return loaded;
}

bool TolvaneBignum::setUint32(uint32_t value) { return fromMpInt(mp_int(value)); }

uint8_t TolvaneBignum::getByte(uint32_t index) const { return uint8_t(word(index / 4) >> (index % 4 * 8)); }

uint32_t TolvaneBignum::getUint32() const { return word(0); }

uint32_t TolvaneBignum::bitCount() const {
  size_t top = m_count;
  while (top && !m_words[top - 1]) --top;
  // Zero counts as one bit, so that appendBytes writes a single 00 for it.
  return top ? uint32_t(32 * top) - uint32_t(__builtin_clz(m_words[top - 1])) : 1;
}

bool TolvaneBignum::appendBytes(DataBuffer& out) const {
  const uint32_t size = (bitCount() + 7) / 8;
  if (!out.getAppendPtr(size)) return false;
  for (uint32_t i = size; i-- > 0;) out.appendChar(getByte(i));
  return true;
}

bool TolvaneBignum::appendBitPrefixed(DataBuffer& out) const {
  return out.appendUint16_be(uint16_t(bitCount())) && appendBytes(out);
}

bool TolvaneBignum::toMpInt(mp_int& out) const {
  SecretBytes bytes;
  return appendBytes(bytes) && mp_int::loadUnsignedBytes(out, bytes.getData(), bytes.getSize());
}

}  // namespace tolvane
