// An unsigned number as Diffie-Hellman and SSH pass it around: its byte forms, comparison and single bits. Arithmetic
// is done with mp_int. A number belongs to one owner; its memory is wiped when it goes.
#pragma once
#include <cstddef>
#include <cstdint>

#include "crypto/bignum/mp_int.h"

namespace tolvane {

class DataBuffer;

class TolvaneBignum {
 public:
  TolvaneBignum() = default;
  TolvaneBignum(const TolvaneBignum&) = delete;
  TolvaneBignum& operator=(const TolvaneBignum&) = delete;
  ~TolvaneBignum() { clear(); }

  void clear();  // to the empty value, which reads as 0
  bool copyFrom(const TolvaneBignum& other);

  // Loaders replace the value. A failed one leaves it empty. There must be something to load: 0 and no bytes fail.
  bool loadBytes(const void* bytes, size_t count);
  bool loadBitPrefixed(const void* bytes, size_t count);  // a bit count in 2 bytes, then the value
  bool fromMpInt(const mp_int& value);
  bool setUint32(uint32_t value);

  // Writers append. A value of 0 is one zero byte, except in the SSH form, where it is none.
  bool appendBytes(DataBuffer& out) const;
  bool appendBitPrefixed(DataBuffer& out) const;
  bool toMpInt(mp_int& out) const;

  uint8_t getByte(uint32_t index) const;  // counted from the lowest
  uint32_t getUint32() const;             // the low 32 bits
  uint32_t bitCount() const;              // 1 for 0

 private:
  uint32_t word(size_t index) const { return index < m_count ? m_words[index] : 0; }
  bool allocate(size_t words);

  uint32_t* m_words = nullptr;  // least significant first
  uint32_t m_count = 0;         // 0: empty
};

}  // namespace tolvane
