/*
 * Splits input into literals and matches so that a stretch costs as little as current prices
 * allow. parse refreshes the prices and picks the lengths to look up by. parsePlain then finds
 * matches, prices them, lengthens the long ones, chooses from the back, and lays the choices out
 * in arrays that one short walk turns into tokens. These steps hand over through member arrays and
 * must keep their order. The average price of a byte carries over from one stretch to the next.
 */
#include "compress/deflate/deflate_short.h"

#include <algorithm>

#include "compress/deflate/deflate_matcher.h"
#include "core/bytes/cpu.h"

namespace tolvane::deflate {
namespace {

constexpr uint32_t kDearBytes = 6 * 8;  // from here on matches of three bytes matter, and long ones less

typedef uint8_t Bytes __attribute__((vector_size(kLanes), aligned(1)));
// A choice is a table's index plus 1, as 0 means a literal, so kMaxTables itself must fit into the
// choice bits.
static_assert(LastPlaces::kMaxTables <= kChoiceMask);

// A bit for each of 16 lengths that may go on.
[[gnu::always_inline]] inline uint32_t longOnes(const int16_t* lengths) {
  const auto areLong = [&](int i) __attribute__((always_inline)) {
    return _mm_cmpeq_epi16(_mm_loadu_si128(reinterpret_cast<const __m128i*>(lengths) + i),
                           _mm_set1_epi16(LastPlaces::kCompared));
  };
  return uint32_t(_mm_movemask_epi8(_mm_packs_epi16(areLong(0), areLong(1))));
}

}  // namespace

bool ShortMatcher::suits(uint32_t position, uint32_t stop, int level, const TokenRun& run) const {
  constexpr uint32_t kWorthwhile = 8192;  // to enter what came before
  const uint32_t price = run.forecast.literalPrice;
  constexpr uint32_t kManyMatches = 16;  // for each long one
  // Where only long matches pay, level 3 alone comes here, so no other level meets the single
  // table of 11 bytes in parse.
  return (Matcher::onlyLongMatchesPay(price) ? level == 3 : run.forecast.matchesPerLong >= kManyMatches) &&
         (m_places.isUpTo(position) || stop - position >= kWorthwhile);
}

// Mostly a long match goes on as one that is shorter by a byte, from the next position.
[[gnu::always_inline]] inline void ShortMatcher::extend(const uint8_t* bytes, uint32_t n, uint32_t available,
                                                        uint32_t table) {
  LastPlaces::Found& found = m_places.found[table];
  // The zeros keep the last group, rounded up, from finding anything behind n, and make goesOn
  // false for position n - 1.
  std::fill_n(found.lengths + n, kLanes, 0);
  for (uint32_t group = (n + kLanes - 1) / kLanes * kLanes; group > 0;) {
    group -= kLanes;
    for (uint32_t mask = longOnes(found.lengths + group); mask;) {
      // The highest bit comes first, so the length at i + 1 is final before i asks for it.
      const auto lane = uint32_t(std::bit_width(mask)) - 1, i = group + lane;
      mask ^= 1 << lane;
      // With the same offset, the match at i is the next one plus a byte: 40 there gives 41 here
      // without comparing.
      const bool goesOn = found.lengths[i + 1] && found.offsets[i + 1] == found.offsets[i];
      const uint32_t limit = std::min(kMaxMatch, available - i);
      const uint32_t length =
          goesOn ? std::min<uint32_t>(found.lengths[i + 1] + 1, limit)
                 : commonLength(bytes + i, bytes + i - found.offsets[i] - 1, LastPlaces::kCompared, limit);
      m_matchPrices[table][i] += uint16_t((m_prices.lengths[length] - m_prices.lengths[0]) << kChoiceBits);
      found.lengths[i] = int16_t(length);
    }
  }
}

// From the last position on. What lies behind the stretch is taken to cost as much as what came before it.
template <uint32_t kTables>
[[gnu::always_inline]] inline void ShortMatcher::choose(const uint8_t* bytes, uint32_t n) {
  // A match that ends at n is charged for kMaxMatch more bytes, one that runs 10 bytes further for
  // 10 fewer, so it gets credit for what it covers there.
  for (uint32_t i = 0; i <= kMaxMatch; i++) m_costs[n + i] = (kMaxMatch - i) * m_bytePrice << kChoiceBits;
  uint32_t cost = m_costs[n];
  for (size_t i = n; i-- > 0;) {
    uint32_t* const costs = m_costs + i;
    uint32_t best = UINT32_MAX;
#pragma GCC unroll 8
    for (uint32_t t = 0; t < kTables; t++)
      best = std::min(best, costs[m_places.found[t].lengths[i]] + m_matchPrices[t][i]);
    // A literal leaves the choice bits 0, so at equal cost it wins over a match, and an earlier
    // table over a later one.
    best = std::min(best, cost + (m_prices.literals[bytes[i]] << kChoiceBits));
    m_choices[i] = uint16_t(best);
    *costs = cost = best & ~kChoiceMask;
  }
  // The maximum keeps the unsigned difference from wrapping when the front comes out cheaper than
  // the estimate for what lies behind.
  m_bytePrice = (std::max(m_costs[0], m_costs[n]) - m_costs[n]) / n >> kChoiceBits;
}

// What was chosen from the tables.
template <uint32_t kTables>
[[gnu::always_inline]] inline void ShortMatcher::gather(const uint8_t* bytes, uint32_t n) {
  for (uint32_t i = 0; i < n; i += kLanes) {
    const Lanes choice = *lanes(m_choices + i) & int16_t(kChoiceMask), isLiteral = choice == int16_t(0);
    Lanes length = Lanes{} + 1, offset = Lanes{} + int16_t(TokenRun::kNoOffset);
#pragma GCC unroll 8
    for (uint32_t t = 0; t < kTables; t++) {
      const Lanes isThis = choice == int16_t(t + 1);
      length = isThis ? *lanes(m_places.found[t].lengths + i) : length;
      offset = isThis ? *lanes(m_places.found[t].offsets + i) : offset;
    }
    const Lanes literal = __builtin_convertvector(*reinterpret_cast<const Bytes*>(bytes + i), Lanes);
    *lanes(m_values + i) = isLiteral ? literal : length + int16_t(kTokenLengthOffset);
    *lanes(m_offsets + i) = offset;
    *lanes(m_steps + i) = length;
  }
}

template <uint32_t... kNumBytes>
[[gnu::always_inline]] inline uint32_t ShortMatcher::parsePlain(const uint8_t* data, uint32_t position, uint32_t stop,
                                                                uint32_t end, TokenRun& result) {
  constexpr uint32_t kTables = sizeof...(kNumBytes);
  TokenRun run = result;
  while (position < stop && !run.isFull()) {
    position = takePeriod(data, position, stop, run);
    const uint32_t n = std::min(stop - position, LastPlaces::kStretch);
    const uint8_t* const start = data + position;
    m_places.lookUp<true, kNumBytes...>(data, position, n, end);
    for (uint32_t t = 0; t < kTables; t++)
      m_prices.lookUp(m_places.found[t].lengths, m_places.found[t].offsets, n, t + 1, m_matchPrices[t]);
    // Only the last table, looked up by the largest number of bytes, gets its long matches
    // extended.
    extend(start, n, end - position, kTables - 1);
    choose<kTables>(start, n);
    gather<kTables>(start, n);
    uint32_t i = 0;
    // Only positions where a token begins count: steps of 1, 1 and 7 visit 0, 1 and 2 and end at
    // 9. With n = 8 the next stretch then starts a byte later, and the returned position can lie
    // beyond stop.
    for (; i < n; i += m_steps[i]) run.add(m_values[i], m_offsets[i]);
    position += i;
  }
  result = run;
  return position;
}

template <uint32_t... kNumBytes>
__attribute__((target("avx2,bmi,bmi2,lzcnt"))) uint32_t ShortMatcher::parseAvx2(const uint8_t* data, uint32_t position,
                                                                                uint32_t stop, uint32_t end,
                                                                                TokenRun& run) {
  return parsePlain<kNumBytes...>(data, position, stop, end, run);
}

uint32_t ShortMatcher::parse(const uint8_t* data, uint32_t position, uint32_t stop, uint32_t end, int level,
                             TokenRun& run) {
  // After a gap, the average of the last stretch says nothing about these bytes.
  if (!m_places.isUpTo(position)) m_bytePrice = run.forecast.literalPrice;
  if (m_counts != *run.forecast.counts) {
    m_counts = *run.forecast.counts;
    m_prices.set(m_counts, false);
  }
  const auto parseBy = [&]<uint32_t... kNumBytes>() {
    return cpuHas(kCpuAvx2 | kCpuBmi2) ? parseAvx2<kNumBytes...>(data, position, stop, end, run)
                                       : parsePlain<kNumBytes...>(data, position, stop, end, run);
  };
  if (Matcher::onlyLongMatchesPay(run.forecast.literalPrice)) return parseBy.operator()<11>();
  if (level == 3 && run.forecast.literalPrice < kDearBytes) return parseBy.operator()<3, 7>();
  if (level <= 5) return parseBy.operator()<3, 5, 7>();
  if (level == 6) return parseBy.operator()<3, 5, 7, 9>();
  if (level == 7) return parseBy.operator()<3, 5, 6, 7, 9>();
  // Levels 8 and 9 end up here too, when choosePrices takes a sample.
  return parseBy.operator()<3, 5, 6, 7, 8>();
}

}  // namespace tolvane::deflate
