/*
 * Turns each 64 bytes of JSON text into bit masks, one bit per byte, and works out from these
 * where strings and literals end. findMore moves the ends not yet taken to the front of m_ends and
 * has the reader that the constructor chose append more behind them, up to 64 blocks a call. Both
 * readers share the arithmetic in State, whose carries are right only if the blocks pass in text
 * order. They work on a copy of it and store that when they stop, so that the next call goes on
 * from there.
 */
#include "docs/json/json_ends.h"

#include <algorithm>
#include <utility>

#include "core/bytes/mask_positions.h"

namespace tolvane {

JsonEnds::JsonEnds(const char* text, size_t size) : m_text(text), m_size(uint32_t(size / kBlock * kBlock)) {
  if (hasAvx512Masks()) {
    m_read = &JsonEnds::readAvx512;
  } else if (hasAvx2Masks()) {
    m_read = &JsonEnds::readAvx2;
  } else {
    // With nothing left to read, findMore never calls m_read, which stays null here.
    m_state.at = m_size;
  }
}

JsonEnds::Known JsonEnds::findMore(Known known, uint32_t wanted) {
  while (!known.has(wanted) && m_state.at < m_size) {
    // At most 63 ends are left over here; m_ends has kBlock entries for them on top of those for a
    // full read.
    uint32_t* const last = std::copy(known.next, known.last, m_ends);
    known = {m_ends, (this->*m_read)(last)};
  }
  return known;
}

[[gnu::always_inline]] inline bool JsonEnds::State::isWithinString(uint64_t quotes, uint64_t backslashes) {
  if (!inString || (quotes | backslashes)) return false;
  // A backslash that ended the last block escaped a byte of this one, so that carry is spent. The
  // other carries stay right, since nothing ends inside a string.
  escaped = 0;
  return true;
}

// A backslash that is not escaped itself escapes the next byte, whatever that is.
[[gnu::always_inline]] inline uint64_t JsonEnds::State::unescaped(uint64_t quotes, uint64_t backslashes) {
  if ((backslashes | escaped) == 0) return quotes;
  uint64_t bits = std::exchange(escaped, 0);
  // With backslashes at 0 and 1 and a quote at 2, the first escapes the second, both leave the
  // loop, and the quote still counts. With one backslash at 0, a quote at 1 is cleared.
  for (uint64_t left = backslashes & ~bits; left;) {
    const uint64_t first = left & -left;
    bits |= first << 1;
    // A backslash in the last byte is shifted out of bits and lives on as the carry for byte 0 of
    // the next block.
    escaped = first >> 63;
    left &= ~(first | first << 1);
  }
  return quotes & ~bits;
}

// False when a literal runs into what no literal holds.
[[gnu::always_inline]] inline bool JsonEnds::State::findEnds(const Marks& marks, uint64_t quotes, uint64_t inStrings,
                                                             uint64_t& ends) {
  inStrings ^= inString;  // from the opening quote up to the one that closes, which is not in it
  const uint64_t others = inStrings | quotes | marks.closers | marks.openers;
  // In "ab",12} the string covers bits 0 to 2 and closes at 3, and the literal covers 5 and 6, so
  // the ends are 4 and 7.
  const uint64_t behindLiterals = others & (~others << 1 | inLiteral);
  inString = uint64_t(int64_t(inStrings) >> 63);
  inLiteral = ~others >> 63;
  const uint64_t closing = quotes & ~inStrings;
  ends = closing << 1 | behindQuote | behindLiterals;
  behindQuote = closing >> 63;
  return !(behindLiterals & ~marks.closers);
}

// Each bit becomes the sum of those up to it: set between an opening quote and the next.
TOLVANE_AVX2_MASKS static inline uint64_t sumUpToEach(uint64_t bits) {
  // Multiplying by all ones without carries leaves each sum odd or even: quotes at 0 and 3 set
  // bits 0 to 2.
  const __m128i product = _mm_clmulepi64_si128(_mm_set_epi64x(0, int64_t(bits)), _mm_set1_epi8(-1), 0);
  return uint64_t(_mm_cvtsi128_si64(product));
}

TOLVANE_AVX2_MASKS uint32_t* JsonEnds::readAvx2(uint32_t* to) {
  State state = m_state;
  const char* const text = m_text;
  // The smaller distance is added, since state.at + 4096 could overflow in a text of almost 4 GB.
  const uint32_t end = state.at + std::min(m_size - state.at, kBlocksAtOnce * kBlock);
  for (; state.at < end; state.at += kBlock) {
    const auto* const from = reinterpret_cast<const __m256i*>(text + state.at);
    const __m256i low = _mm256_loadu_si256(from), high = _mm256_loadu_si256(from + 1);
    // Setting this bit turns [ into { and ] into }, so that one comparison finds both.
    const __m256i caseBit = _mm256_set1_epi8(' ');
    const __m256i lowBrackets = _mm256_or_si256(low, caseBit), highBrackets = _mm256_or_si256(high, caseBit);
// Without the step through uint32_t, a match in byte 31 would fill the upper half with ones.
#define MASK(found) uint64_t(uint32_t(_mm256_movemask_epi8(found)))
#define IS(bytes, c) _mm256_cmpeq_epi8(bytes, _mm256_set1_epi8(c))
    // By their low halves: a space, a tab, a line feed, a comma and a carriage return.
    const __m256i table = _mm256_setr_epi8(' ', 0, 0, 0, 0, 0, 0, 0, 0, '\t', '\n', 0, ',', '\r', 0, 0,  //
                                           ' ', 0, 0, 0, 0, 0, 0, 0, 0, '\t', '\n', 0, ',', '\r', 0, 0);
// The low four bits of a byte pick the one mark that it could be, and only an equal byte matches:
// 0x2C picks entry 12, the comma.
#define CLOSERS(bytes, brackets) \
  _mm256_or_si256(_mm256_cmpeq_epi8(_mm256_shuffle_epi8(table, bytes), bytes), IS(brackets, '}'))
#define OPENERS(bytes, brackets) _mm256_or_si256(IS(bytes, ':'), IS(brackets, '{'))
    const uint64_t quotes = MASK(IS(low, '"')) | MASK(IS(high, '"')) << 32;
    const uint64_t backslashes = MASK(IS(low, '\\')) | MASK(IS(high, '\\')) << 32;
    if (state.isWithinString(quotes, backslashes)) continue;
    const Marks marks{
        MASK(CLOSERS(low, lowBrackets)) | MASK(CLOSERS(high, highBrackets)) << 32,
        MASK(OPENERS(low, lowBrackets)) | MASK(OPENERS(high, highBrackets)) << 32,
    };
#undef OPENERS
#undef CLOSERS
#undef IS
#undef MASK
    const uint64_t delimiters = state.unescaped(quotes, backslashes);
    uint64_t ends;
    if (!state.findEnds(marks, delimiters, sumUpToEach(delimiters), ends)) {
      // Counts the text as read through, so that findMore stops for good. The ends of this block
      // are not written.
      state.at = m_size;
      break;
    }
    to = writePositionsAvx2(ends, state.at, to);
  }
  m_state = state;
  return to;
}

TOLVANE_AVX512_MASKS uint32_t* JsonEnds::readAvx512(uint32_t* to) {
  State state = m_state;
  const char* p = m_text + state.at;
  const char* const end = p + std::min(m_size - state.at, kBlocksAtOnce * kBlock);
  __m512i first = _mm512_set1_epi32(int(state.at));
  const __m512i table =
      _mm512_broadcast_i32x4(_mm_setr_epi8(' ', 0, 0, 0, 0, 0, 0, 0, 0, '\t', '\n', 0, ',', '\r', 0, 0));
  // The position advances in the loop's step, so that blocks skipped by continue count too.
  for (; p < end; p += kBlock, first = _mm512_add_epi32(first, _mm512_set1_epi32(kBlock))) {
    const __m512i bytes = _mm512_loadu_si512(p);
    const __m512i brackets = _mm512_or_si512(bytes, _mm512_set1_epi8(' '));
#define IS(bytes, c) _mm512_cmpeq_epi8_mask(bytes, _mm512_set1_epi8(c))
    const uint64_t quotes = IS(bytes, '"'), backslashes = IS(bytes, '\\');
    if (state.isWithinString(quotes, backslashes)) continue;
    const Marks marks{
        _mm512_cmpeq_epi8_mask(_mm512_shuffle_epi8(table, bytes), bytes) | IS(brackets, '}'),
        IS(bytes, ':') | IS(brackets, '{'),
    };
#undef IS
    const uint64_t delimiters = state.unescaped(quotes, backslashes);
    uint64_t ends;
    if (!state.findEnds(marks, delimiters, sumUpToEach(delimiters), ends)) {
      p = m_text + m_size;
      break;
    }
    to = writePositionsAvx512(ends, first, to);
  }
  state.at = uint32_t(p - m_text);
  m_state = state;
  return to;
}

}  // namespace tolvane
