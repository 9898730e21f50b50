// Finds the angle brackets of a text, 64 bytes at a time, well ahead of the parser. One thread at a time may use an
// object.
#pragma once
#include <cstddef>
#include <cstdint>

namespace tolvane {

class XmlBrackets {
 public:
  // Only whole blocks of 64 bytes are read; without AVX2 there are none.
  XmlBrackets(const char* text, size_t size);

  // Brackets that were found and not yet passed, as distances from the text's start.
  struct Known {
    const uint32_t *next = nullptr, *last = nullptr;
    size_t count() const { return size_t(last - next); }
  };
  // Looks on until two are known, or the blocks have no more. What was known moves.
  Known findMore(Known known);

 private:
  static constexpr uint32_t kBlock = 64, kBlocksAtOnce = 32, kSpare = 64;

  uint32_t* readAvx2(uint32_t* to);
  uint32_t* readAvx512(uint32_t* to);

  const char* const m_text;
  const uint32_t m_size;
  uint32_t m_at = 0;
  uint32_t* (XmlBrackets::*m_read)(uint32_t* to) = nullptr;
  uint32_t m_positions[1 + kBlocksAtOnce * kBlock + kSpare];
};

}  // namespace tolvane
