/*
 * Turns input into literal and match tokens, a stretch of up to 1024 positions at a time. For each
 * call the tables are told how many bytes to hash, then noise and short periods are passed over,
 * and the rest is looked up as a whole before the tokens are chosen. How many bytes a token
 * covered in one stretch decides between takeAll and takeLongOnes for the next. The tables outlive
 * a call, so begin has to come first, and what they give is a mere candidate until its bytes are
 * compared.
 */
#include "compress/deflate/deflate_quick.h"

#include <algorithm>

#include "compress/deflate/deflate_search.h"
#include "core/bytes/cpu.h"

namespace tolvane::deflate {
namespace {

// A measured length of 16 means 16 or more; the true one is found only for matches that are taken.
constexpr int8_t kCompared = 16;

typedef int8_t Lengths __attribute__((vector_size(16), aligned(1)));
typedef int16_t Offsets __attribute__((vector_size(32), aligned(1)));

// Pointers, since clang takes a returned reference for aligned.
Lengths* lanes(int8_t* p) { return reinterpret_cast<Lengths*>(p); }
Offsets* lanes(int16_t* p) { return reinterpret_cast<Offsets*>(p); }

}  // namespace

// Below four bytes, the shift pushes the others out of the 32-bit product: for 3 it is 8, which
// moves the fourth byte past bit 31. Above four, a second load ends at the last byte: for 5 it
// starts at 1, for 12 at 8, so bytes 4 to 7 do not count. Places entered under another length
// stay, and the comparison sorts them out. numBytes must not be 0.
void QuickMatcher::Table::hash(uint32_t numBytes) {
  constexpr uint32_t kFactor = 0xD0E26BC9, kRestFactor = 0x66879EBD;
  factor = numBytes < 4 ? kFactor << (32 - 8 * numBytes) : kFactor;
  rest = numBytes > 4 ? numBytes - 4 : 0;
  restFactor = numBytes > 4 ? kRestFactor : 0;
}

// One byte per token sends the first stretch to takeAll. A 0 in the tables needs no special care:
// it is compared like another place, and at position 0 it gives offset 0, which is no match.
void QuickMatcher::begin(int level) {
  m_alwaysLooksTwice = level == 2;
  m_takesShort = true;
  m_bytesPerToken = 1;
  m_rowsAbove = {};
  std::ranges::fill(m_table.positions, 0);
  std::ranges::fill(m_longTable.positions, 0);
}

void QuickMatcher::hashPlain(const uint8_t* bytes, uint32_t n, const Table& table) {
  for (size_t i = 0; i < n; i++) m_hashes[i] = table.hashOf(bytes + i);
}

// Has to agree with hashOf, by which takeNoise reaches the same table. Writes whole groups of 16,
// so up to 15 hashes behind n, for which kRoom has space.
__attribute__((target("avx2"))) void QuickMatcher::hashAvx2(const uint8_t* bytes, uint32_t n, const Table& table) {
  const __m256i fourOfEach = _mm256_setr_epi8(0, 1, 2, 3, 1, 2, 3, 4, 2, 3, 4, 5, 3, 4, 5, 6,  //
                                              4, 5, 6, 7, 5, 6, 7, 8, 6, 7, 8, 9, 7, 8, 9, 10);
  const __m256i factor = _mm256_set1_epi32(int(table.factor)), restFactor = _mm256_set1_epi32(int(table.restFactor));
  const auto multiply = [&](const uint8_t* p, __m256i by) __attribute__((target("avx2"), always_inline)) {
    const __m256i twice = _mm256_broadcastsi128_si256(_mm_loadu_si128(reinterpret_cast<const __m128i*>(p)));
    return _mm256_mullo_epi32(_mm256_shuffle_epi8(twice, fourOfEach), by);
  };
  const auto hashEight = [&](const uint8_t* p) __attribute__((target("avx2"), always_inline)) {
    __m256i hash = multiply(p, factor);
    if (table.rest) hash = _mm256_add_epi32(hash, multiply(p + table.rest, restFactor));
    return _mm256_srli_epi32(hash, 32 - kHashBits);
  };
  for (size_t i = 0; i < n; i += kLanes) {
    // Hashes have 15 bits, so packing cuts none. It works by halves and gives positions 0-3, 8-11,
    // 4-7, 12-15; 0xD8 swaps the middle two.
    const __m256i hashes = _mm256_packus_epi32(hashEight(bytes + i), hashEight(bytes + i + 8));
    _mm256_storeu_si256(reinterpret_cast<__m256i*>(m_hashes + i), _mm256_permute4x64_epi64(hashes, 0xD8));
  }
}

[[gnu::always_inline]] inline void QuickMatcher::lookUp(const uint8_t* bytes, uint32_t position, uint32_t n,
                                                        Table& table, Found& found) {
  cpuHas(kCpuAvx2) ? hashAvx2(bytes, n, table) : hashPlain(bytes, n, table);
#pragma GCC unroll 4
  // In order, because a position can find an earlier one of the same stretch: in a run of equal
  // bytes the offset is -1.
  for (size_t i = 0; i < n; i++) {
    uint16_t& last = table.positions[m_hashes[i]];
    // 16 bits are enough: last 65530 and position 65540 give -10. Distances from 32769 to 65535
    // wrap to positive offsets, as 40000 does to 25536, and are refused later.
    found.offsets[i] = int16_t(last - position - i);
    last = uint16_t(position + i);
  }
  // The choice at the last position also looks at the next two, where an offset of 0 means no
  // match.
  found.offsets[n] = found.offsets[n + 1] = 0;
}

void QuickMatcher::comparePlain(const uint8_t* bytes, uint32_t n, Found& found) {
  for (size_t i = 0; i < n; i++)
    found.lengths[i] = int8_t(std::countr_zero(~equalBytes(bytes + i, bytes + i + found.offsets[i])));
}

// Two positions at a time, so far apart that one load brings the bytes of both.
__attribute__((target("avx2"))) void QuickMatcher::compareAvx2(const uint8_t* bytes, uint32_t n, Found& found) {
  const auto load = [&](const void* p) __attribute__((target("avx2"), always_inline)) {
    return _mm256_loadu_si256(static_cast<const __m256i*>(p));
  };
  const auto loadTwo = [&](const uint8_t* a, const uint8_t* b) __attribute__((target("avx2"), always_inline)) {
    return _mm256_loadu2_m128i(reinterpret_cast<const __m128i*>(b), reinterpret_cast<const __m128i*>(a));
  };
  // Goes by 32 positions, so up to 31 behind n are compared by whatever offsets stand there. 16
  // bits cannot lead further than kOverread allows for.
  for (size_t i = 0; i < n; i += 2 * kLanes)
#pragma GCC unroll 16
    for (size_t lane = 0; lane < kLanes; lane++) {
      const uint8_t* const here = bytes + i + lane;
      const int16_t* const offset = found.offsets + i + lane;
      const __m256i equal = _mm256_cmpeq_epi8(load(here), loadTwo(here + *offset, here + kLanes + offset[kLanes]));
      m_equalBytes[i / 2 + lane] = uint32_t(_mm256_movemask_epi8(equal));
    }
  const __m256i bitsOfNibble =
      _mm256_broadcastsi128_si256(_mm_setr_epi8(0, 1, 1, 2, 1, 2, 2, 3, 1, 2, 2, 3, 2, 3, 3, 4));
  const __m256i nibble = _mm256_set1_epi8(15), ones = _mm256_set1_epi8(1);
  // Adding 1 clears the lowest run of ones and sets the bit above, so removing the sum's bits from
  // x leaves that run: 01110111 plus 1 is 01111000, which leaves 111. Sixteen ones wrap to 0 and
  // all stay. They are then counted by nibbles.
  const auto countFirstOnes = [&](__m256i x) __attribute__((target("avx2"), always_inline)) {
    x = _mm256_andnot_si256(_mm256_add_epi16(x, _mm256_set1_epi16(1)), x);
    const __m256i low = _mm256_shuffle_epi8(bitsOfNibble, _mm256_and_si256(x, nibble));
    const __m256i high = _mm256_shuffle_epi8(bitsOfNibble, _mm256_and_si256(_mm256_srli_epi16(x, 4), nibble));
    return _mm256_maddubs_epi16(_mm256_add_epi8(low, high), ones);
  };
  // Lengths come in pairs, for a position and the one 16 behind it, and packing works by halves.
  // The shuffle parts the pairs within each half, and the permutation then interleaves the halves,
  // so that 0 to 15 come before 16 to 31.
  const __m256i evenFirst =
      _mm256_broadcastsi128_si256(_mm_setr_epi8(0, 2, 4, 6, 8, 10, 12, 14, 1, 3, 5, 7, 9, 11, 13, 15));
  const __m256i inOrder = _mm256_setr_epi32(0, 4, 1, 5, 2, 6, 3, 7);
  for (size_t i = 0; i < n; i += 2 * kLanes) {
    const uint32_t* const equal = m_equalBytes + i / 2;
    const __m256i pairs = _mm256_packus_epi16(countFirstOnes(load(equal)), countFirstOnes(load(equal + 8)));
    _mm256_storeu_si256(reinterpret_cast<__m256i*>(found.lengths + i),
                        _mm256_permutevar8x32_epi32(_mm256_shuffle_epi8(pairs, evenFirst), inOrder));
  }
}

// Needs the offsets that lookUp left for the same n. Afterwards a length is 0 unless the place
// lies behind and enough bytes are equal, and none goes beyond what is available.
[[gnu::always_inline]] inline void QuickMatcher::measure(const uint8_t* bytes, uint32_t n, uint32_t available,
                                                         Found& found) {
  cpuHas(kCpuAvx2) ? compareAvx2(bytes, n, found) : comparePlain(bytes, n, found);
  for (uint32_t i = n - std::min<uint32_t>(n, kCompared); i < n; i++)
    found.lengths[i] = int8_t(std::min<uint32_t>(found.lengths[i], available - i));
  // Has to follow the comparison, which may write behind n; decide reads these two.
  found.lengths[n] = found.lengths[n + 1] = 0;
  for (uint32_t i = 0; i < n; i += kLanes) {
    const Offsets offset = *lanes(found.offsets + i);
    Lengths& length = *lanes(found.lengths + i);
    length &= __builtin_convertvector(offset < 0, Lengths) & (length >= int8_t(kMinMatch));
  }
}

// Runs over the whole stretch whatever n is: the zeros behind n are in both, so they stay. On a
// tie the offset of m_found is kept.
[[gnu::always_inline]] inline void QuickMatcher::takeLonger() {
  for (uint32_t i = 0; i < kStretch; i += kLanes) {
    Lengths& length = *lanes(m_found.lengths + i);
    Offsets& offset = *lanes(m_found.offsets + i);
    const Lengths isLonger = *lanes(m_long.lengths + i) > length;
    length = isLonger ? *lanes(m_long.lengths + i) : length;
    offset = __builtin_convertvector(isLonger, Offsets) ? *lanes(m_long.offsets + i) : offset;
  }
}

// A match gives way to a longer one that begins at the next byte, or to a much longer one behind that.
[[gnu::always_inline]] inline void QuickMatcher::decide(const uint8_t* bytes, uint32_t n) {
  Offsets next = {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16};
  for (uint32_t i = 0; i < n; i += kLanes) {
    const Lengths length = *lanes(m_found.lengths + i);
    Offsets& offset = *lanes(m_found.offsets + i);
    // Lengths 5, 5, 7 keep the first match; 5, 6 or 5, 5, 8 make it a literal. Matches that all
    // reach 16 count as equal here.
    const Lengths isLiteral =
        (length == 0) | (*lanes(m_found.lengths + i + 1) > length) | (*lanes(m_found.lengths + i + 2) > length + 2);
    const Offsets isLiteralToo = __builtin_convertvector(isLiteral, Offsets);
    const Offsets literal = __builtin_convertvector(*reinterpret_cast<const Lengths*>(bytes + i), Offsets) & 0xFF;
    const Offsets match = __builtin_convertvector(length, Offsets) + int16_t(kTokenLengthOffset);
    *lanes(m_values + i) = isLiteralToo ? literal : match;
    // takeAll inverts the offsets: -1 becomes 0, for a distance of 1, and this becomes kNoOffset.
    offset = isLiteralToo ? Offsets{} + int16_t(~TokenRun::kNoOffset) : offset;
    *reinterpret_cast<Offsets*>(m_next + i) = isLiteralToo ? next : next + match - int16_t(kTokenLengthOffset + 1);
    next += int16_t(kLanes);
  }
}

// Follows m_next from token to token. The result may exceed n, since a match can reach across the
// end of the stretch, up to available; what it covers there is not entered in the tables.
[[gnu::always_inline]] inline uint32_t QuickMatcher::takeAll(const uint8_t* bytes, uint32_t n, uint32_t available,
                                                             TokenRun& result) {
  measure(bytes, n, available, m_found);
  if (m_looksTwice) {
    measure(bytes, n, available, m_long);
    takeLonger();
  }
  decide(bytes, n);
  TokenRun run = result;
  size_t i = 0;
  while (i < n) {
    const size_t here = i;
    const int offset = m_found.offsets[here];
    uint32_t value = uint16_t(m_values[here]);
    i = m_next[here];
    // Measuring stopped at 16, so both the length and the next position that decide stored may be
    // too small.
    if (value == kCompared + kTokenLengthOffset) [[unlikely]] {
      const uint32_t limit = std::min(kMaxMatch, available - uint32_t(here));
      const uint32_t length = commonLength(bytes + here, bytes + here + offset, kCompared, limit);
      value = length + kTokenLengthOffset;
      i = here + length;
    }
    run.add(value, uint16_t(~offset));
  }
  result.next = run.next;
  return uint32_t(i);
}

// Does for one position what measure and takeLonger do for a stretch. i may be n or n + 1, where
// lookUp left zeros.
[[gnu::always_inline]] inline QuickMatcher::Match QuickMatcher::matchAt(const uint8_t* bytes, uint32_t i,
                                                                        uint32_t available) const {
  const auto measure = [&](const Found& found) __attribute__((always_inline)) {
    const int offset = found.offsets[i];
    const int length = std::min(std::countr_zero(~equalBytes(bytes + i, bytes + i + offset)), int(available - i));
    return Match{(offset < 0) & (length >= int(kMinMatch)) ? length : 0, offset};
  };
  const Match match = measure(m_found);
  if (!m_looksTwice) return match;
  const Match other = measure(m_long);
  return other.length > match.length ? other : match;
}

// As takeAll. Where matches are long, most positions lie within one, and only the others are compared. That leaves time
// to look elsewhere, too.
[[gnu::always_inline]] inline uint32_t QuickMatcher::takeLongOnes(const uint8_t* data, uint32_t position, uint32_t n,
                                                                  uint32_t available, TokenRun& result) {
  // A match at 100 of length 20 looks at place 116: if its bytes stood 500 back, distance 500 is
  // tried from 100 on. Only places below n were looked up.
  constexpr uint32_t kBytesAcross = 4;
  const uint8_t* const bytes = data + position;
  const int16_t* const places = (m_looksTwice ? m_long : m_found).offsets;
  TokenRun run = result;
  uint32_t i = 0;
  while (i < n) {
    // Three neighbouring matches slide along, so that a literal costs one new comparison. The rule
    // is that of decide.
    Match match = matchAt(bytes, i, available), next = matchAt(bytes, i + 1, available);
    for (; i < n; i++) {
      const Match afterNext = matchAt(bytes, i + 2, available);
      if (match.length && next.length <= match.length && afterNext.length <= match.length + 2) break;
      run.addLiteral(bytes[i]);
      match = next;
      next = afterNext;
    }
    if (i == n) break;
    const uint32_t limit = std::min(kMaxMatch, available - i);
    const auto lengthAt = [&](uint32_t distance) { return commonLength(bytes + i, bytes + i - distance, 0, limit); };
    uint32_t length = match.length, distance = -match.offset;
    if (length == kCompared) length = lengthAt(distance);
    // 0 means that no row is known, and a distance above position + i would lead before the
    // buffer. Against 20 bytes, 22 do not win, but 23 do.
    const auto consider = [&](uint32_t other) {
      const uint32_t there = other && other <= position + i ? lengthAt(other) : 0;
      if (there <= length + RowsAbove::kWorthIt) return;
      length = there;
      distance = other;
    };
    for (const uint32_t rowAbove : m_rowsAbove.distances) consider(rowAbove);
    // Where the bytes across its end stood last, the match may go on.
    if (const uint32_t across = i + length - kBytesAcross; length >= kCompared && across < n && places[across] < 0)
      consider(uint32_t(-places[across]));
    m_rowsAbove.sawMatch(length, distance);
    run.addMatch(length, distance);
    i += length;
  }
  result.next = run.next;
  return i;
}

[[gnu::always_inline]] inline uint32_t QuickMatcher::parsePlain(const uint8_t* data, uint32_t position, uint32_t stop,
                                                                uint32_t end, TokenRun& run) {
  constexpr uint32_t kSampled = 8192, kLongOnAverage = 8, kVeryLong = 64;
  const uint32_t numSampled = std::min(stop - position, kSampled);
  const bool text = isText(data + position, numSampled);
  // Short matches may cost more than their bytes do. Without them the price tells less, so they come back late.
  const uint32_t price = priceOfBytes(data + position, numSampled);
  // At a price of 60, short matches are dropped once bytePrice reaches 70, and return only below
  // 60.
  m_takesShort = run.forecast.bytePrice < (m_takesShort ? price + price / 6 : price);
  // Comes before the noise, whose lookups use this hash. Five bytes instead of three hide most
  // matches of three and four.
  m_table.hash(text || !m_takesShort ? 5 : 3);
  m_longTable.hash(text ? 12 : 7);
  if (const uint8_t* const noise = run.noiseBefore(data + position)) {
    const auto lastAt = [&](uint32_t p) { return uint32_t{uint16_t(p - m_table.last(data + p))}; };
    const auto enter = [&](uint32_t p) { m_table.last(data + p) = uint16_t(p); };
    position = takeNoise(noise, data, position, stop, run, lastAt, enter);
  }
  while (position < stop && !run.isFull()) {
    // May take everything up to stop; n is then 0, and the steps below add nothing.
    position = takePeriod(data, position, stop, run);
    const uint32_t n = std::min(stop - position, kStretch);
    // While level 1 does without the second table, these positions are missing from it, and its
    // places grow older.
    m_looksTwice = m_alwaysLooksTwice || (!text && m_bytesPerToken < kVeryLong);
    const uint8_t* const bytes = data + position;
    lookUp(bytes, position, n, m_table, m_found);
    if (m_looksTwice) lookUp(bytes, position, n, m_longTable, m_long);
    // Set behind takePeriod, whose tokens would spoil the average. 1024 bytes in 100 tokens give
    // 10, so takeLongOnes comes next.
    const Token* const first = run.next;
    const uint32_t taken = m_bytesPerToken >= kLongOnAverage ? takeLongOnes(data, position, n, end - position, run)
                                                             : takeAll(bytes, n, end - position, run);
    m_bytesPerToken = taken / std::max(uint32_t(run.next - first), 1u);  // none where a period was all
    position += taken;
  }
  return position;
}

// parsePlain is inlined here, and so compiled once more with these instructions.
__attribute__((target("avx2,bmi,bmi2,lzcnt"))) uint32_t QuickMatcher::parseAvx2(const uint8_t* data, uint32_t position,
                                                                                uint32_t stop, uint32_t end,
                                                                                TokenRun& run) {
  return parsePlain(data, position, stop, end, run);
}

// Gives the position behind the last token: past stop if a match reaches across it, though never
// past end, or before stop if the run is full.
uint32_t QuickMatcher::parse(const uint8_t* data, uint32_t position, uint32_t stop, uint32_t end, TokenRun& run) {
  return cpuHas(kCpuAvx2 | kCpuBmi2) ? parseAvx2(data, position, stop, end, run)
                                     : parsePlain(data, position, stop, end, run);
}

}  // namespace tolvane::deflate
