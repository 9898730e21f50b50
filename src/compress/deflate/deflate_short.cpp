#include "compress/deflate/deflate_short.h"

#include <algorithm>

#include "compress/deflate/deflate_matcher.h"
#include "compress/deflate/deflate_prices.h"
#include "core/bytes/cpu.h"

namespace tolvane::deflate {
namespace {

constexpr uint32_t kImpossible = 1 << 28;

// A bit for each of 16 lengths that may go on.
[[gnu::always_inline]] inline uint32_t longOnes(const int16_t* lengths) {
  const auto areLong = [&](int i) __attribute__((always_inline)) {
    return _mm_cmpeq_epi16(_mm_loadu_si128(reinterpret_cast<const __m128i*>(lengths) + i),
                           _mm_set1_epi16(LastPlaces::kCompared));
  };
  return uint32_t(_mm_movemask_epi8(_mm_packs_epi16(areLong(0), areLong(1))));
}

}  // namespace

bool ShortMatcher::suits(uint32_t position, uint32_t stop, const TokenRun& run) const {
  constexpr uint32_t kWorthwhile = 8192;  // to enter what came before
  return run.forecast.onlyShortMatches && !Matcher::onlyLongMatchesPay(run.forecast.literalPrice) &&
         (m_places.isUpTo(position) || stop - position >= kWorthwhile);
}

void ShortMatcher::setPrices(const SymbolCounts& counts) {
  m_counts = counts;
  const auto eighths = [](float bits) { return uint32_t(8 * bits); };
  float prices[kNumLitLen];
  priceSymbols(counts.data(), kNumLitLen, false, prices);
  std::transform(prices, prices + kEndOfBlock, m_prices.literals, eighths);
  std::fill_n(m_prices.lengths, kMinMatch, kImpossible);
  for (uint32_t s = kFirstLength; s <= kLastLength; s++)
    std::fill(m_prices.lengths + lengthBase(s), m_prices.lengths + lengthEnd(s),
              eighths(prices[s]) + 8 * lengthExtraBits(s));
  priceSymbols(counts.data() + kNumLitLen, kUsedDistances, false, prices);
  for (uint32_t s = 0; s < kUsedDistances; s++)
    std::fill_n(m_prices.offsets + distanceBase(s) - 1, 1 << distanceExtraBits(s),
                uint8_t(eighths(prices[s]) + 8 * distanceExtraBits(s)));
}

// Mostly a long match goes on as one that is shorter by a byte, from the next position.
[[gnu::always_inline]] inline void ShortMatcher::extend(const uint8_t* bytes, uint32_t n, uint32_t available,
                                                        LastPlaces::Found& found) {
  constexpr uint32_t kLanes = LastPlaces::kLanes;
  std::fill_n(found.lengths + n, kLanes, 0);
  for (uint32_t group = (n + kLanes - 1) / kLanes * kLanes; group > 0;) {
    group -= kLanes;
    for (uint32_t mask = longOnes(found.lengths + group); mask;) {
      const auto lane = uint32_t(std::bit_width(mask)) - 1, i = group + lane;
      mask ^= 1 << lane;
      const bool goesOn = found.lengths[i + 1] && found.offsets[i + 1] == found.offsets[i];
      const uint32_t limit = std::min(kMaxMatch, available - i);
      found.lengths[i] =
          int16_t(goesOn ? std::min<uint32_t>(found.lengths[i + 1] + 1, limit)
                         : commonLength(bytes + i, bytes + i - found.offsets[i] - 1, LastPlaces::kCompared, limit));
    }
  }
}

// From the last position on. What lies behind the stretch is taken to cost as much as what came before it.
template <uint32_t kTables>
[[gnu::always_inline]] inline void ShortMatcher::choose(const uint8_t* bytes, uint32_t n) {
  for (uint32_t i = 0; i <= kMaxMatch; i++) m_costs[n + i] = (kMaxMatch - i) * m_bytePrice;
  uint32_t cost = m_costs[n];
  for (uint32_t i = n; i-- > 0;) {
    uint32_t best = UINT32_MAX, choice = 0;
#pragma GCC unroll 8
    for (uint32_t t = 0; t < kTables; t++) {
      const LastPlaces::Found& found = m_places.found[t];
      const uint32_t length = uint16_t(found.lengths[i]), offset = uint16_t(found.offsets[i]);
      const uint32_t match = m_costs[i + length] + m_prices.lengths[length] + m_prices.offsets[offset];
      choice = match < best ? t : choice;
      best = match < best ? match : best;
    }
    const uint32_t literal = cost + m_prices.literals[bytes[i]];
    choice = literal <= best ? kTables : choice;
    cost = literal <= best ? literal : best;
    m_choices[i] = uint8_t(choice);
    m_costs[i] = cost;
  }
  m_bytePrice = (std::max(m_costs[0], m_costs[n]) - m_costs[n]) / n;
}

template <uint32_t... kNumBytes>
[[gnu::always_inline]] inline uint32_t ShortMatcher::parsePlain(const uint8_t* data, uint32_t position, uint32_t stop,
                                                                uint32_t end, TokenRun& result) {
  constexpr uint32_t kTables = sizeof...(kNumBytes);
  TokenRun run = result;
  while (position < stop && !run.isFull()) {
    position = takePeriod(data, position, stop, run);
    const uint32_t n = std::min(stop - position, kStretch);
    const uint8_t* const start = data + position;
    m_places.lookUp<true, kNumBytes...>(data, position, n, end);
    extend(start, n, end - position, m_places.found[kTables - 1]);
    choose<kTables>(start, n);
    uint32_t i = 0;
    while (i < n) {
      const bool isLiteral = m_choices[i] == kTables;
      const LastPlaces::Found& found = m_places.found[isLiteral ? 0 : m_choices[i]];
      const uint32_t length = isLiteral ? 1 : found.lengths[i];
      run.add(isLiteral ? start[i] : length + kTokenLengthOffset, isLiteral ? TokenRun::kNoOffset : found.offsets[i]);
      i += length;
    }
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
  if (!m_places.isUpTo(position)) m_bytePrice = run.forecast.literalPrice;
  if (m_counts != *run.forecast.counts) setPrices(*run.forecast.counts);
  const auto parseBy = [&]<uint32_t... kNumBytes>() {
    return cpuHas(kCpuAvx2 | kCpuBmi2) ? parseAvx2<kNumBytes...>(data, position, stop, end, run)
                                       : parsePlain<kNumBytes...>(data, position, stop, end, run);
  };
  if (level <= 4) return parseBy.operator()<3, 5, 7>();
  if (level <= 6) return parseBy.operator()<3, 5, 7, 8>();
  return parseBy.operator()<3, 5, 6, 7, 8>();
}

}  // namespace tolvane::deflate
