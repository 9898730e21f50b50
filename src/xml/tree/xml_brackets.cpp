/*
 * Lists the offsets of "<" and ">" in rising order, whole blocks at a time. findMore moves the
 * leftovers to the front of m_positions and lets the reader that the constructor chose write
 * behind them, so earlier results are overwritten. m_at keeps the progress between calls.
 */
#include "xml/tree/xml_brackets.h"

#include <algorithm>

#include "core/bytes/mask_positions.h"

namespace tolvane {

XmlBrackets::XmlBrackets(const char* text, size_t size)
    : m_text(text), m_size(hasAvx2Masks() ? uint32_t(size / kBlock * kBlock) : 0) {
  m_read = hasAvx512Masks() ? &XmlBrackets::readAvx512 : &XmlBrackets::readAvx2;
}

XmlBrackets::Known XmlBrackets::findMore(Known known) {
  while (known.count() < 2 && m_at < m_size) {
    // At most one position is left over here, so it fits into m_positions together with a full
    // round of 32 * 64 new ones.
    uint32_t* const last = std::copy(known.next, known.last, m_positions);
    known = {m_positions, (this->*m_read)(last)};
  }
  return known;
}

TOLVANE_AVX2_MASKS uint32_t* XmlBrackets::readAvx2(uint32_t* to) {
  for (const uint32_t end = m_at + std::min(m_size - m_at, kBlocksAtOnce * kBlock); m_at < end; m_at += kBlock) {
    uint64_t mask = 0;
    for (int half = 0; half < 2; ++half) {
      const __m256i bytes = _mm256_loadu_si256(reinterpret_cast<const __m256i*>(m_text + m_at) + half);
      const __m256i found = _mm256_or_si256(_mm256_cmpeq_epi8(bytes, _mm256_set1_epi8('<')),
                                            _mm256_cmpeq_epi8(bytes, _mm256_set1_epi8('>')));
      // Without the step through uint32_t, a set bit 31 of the low half would spread over the high
      // half.
      mask |= uint64_t(uint32_t(_mm256_movemask_epi8(found))) << 32 * half;
    }
    to = writePositionsAvx2<4>(mask, m_at, to);
  }
  return to;
}

TOLVANE_AVX512_MASKS uint32_t* XmlBrackets::readAvx512(uint32_t* to) {
  for (const uint32_t end = m_at + std::min(m_size - m_at, kBlocksAtOnce * kBlock); m_at < end; m_at += kBlock) {
    const __m512i bytes = _mm512_loadu_si512(m_text + m_at);
    to = writePositionsAvx512(
        _mm512_cmpeq_epi8_mask(bytes, _mm512_set1_epi8('<')) | _mm512_cmpeq_epi8_mask(bytes, _mm512_set1_epi8('>')),
        _mm512_set1_epi32(int(m_at)), to);
  }
  return to;
}

}  // namespace tolvane
