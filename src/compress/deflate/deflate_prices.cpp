/*
 * Chooses the cheapest tokens for levels 8 and 9 from the candidates of the matcher. begin
 * collects these and divides the positions into blocks of similar data; each call of parseBlock
 * then handles the next block and gives 0 when none is left. Symbol counts yield prices, a walk
 * from the end of the block to its start finds the cheapest way on from each position, and the
 * choices give the counts for a further pass. Costs share a word with the length they belong to,
 * so a single minimum finds both.
 */
#include "compress/deflate/deflate_prices.h"

#include <algorithm>
#include <numeric>

#include "core/bytes/cpu.h"

namespace tolvane::deflate {
namespace {

// What a long match costs stands above its length, as it does above the choice for a short one.
constexpr uint32_t kLengthBits = 9, kLengthMask = (1 << kLengthBits) - 1;
// A block of the dearest literals must fit above the length: with codes of 15 bits, 32758
// positions come to 3930960 eighths, which is below 2 to the 23rd.
static_assert(uint64_t{Candidates::kRoom} * kMaxCodeLength * 8 < 1 << (32 - kLengthBits));
static_assert(Candidates::kFirstLong - 1 <= kChoiceMask, "the choice is the length, or 0 for a long one");

uint32_t distanceSymbol(uint32_t offset) {
  // The offset is the distance less one. Offset 100 has 5 extra bits, so its symbol is 10 + 3 =
  // 13. Setting bit 1 lets offsets 0 and 1 come out as symbols 0 and 1 without a negative shift.
  const uint32_t extraBits = 30 - std::countl_zero(offset | 2);
  return 2 * extraBits + (offset >> extraBits);
}

// The lengths from shortest to longest, each with the cost of going on behind it.
[[gnu::always_inline]] inline uint32_t cheapest(const uint32_t* lengths, const uint32_t* costs, uint32_t shortest,
                                                uint32_t longest) {
  typedef uint32_t Lanes __attribute__((vector_size(32), aligned(4)));
  const Lanes lanes = {0, 1, 2, 3, 4, 5, 6, 7};
  Lanes best = ~Lanes{};
  for (uint32_t length = shortest; length <= longest; length += 8) {
    // The costs are already shifted by kChoiceBits, so the remaining shift lines them up with the
    // prices, and the low bits keep the length.
    const Lanes cost = *reinterpret_cast<const Lanes*>(lengths + length) +
                       (*reinterpret_cast<const Lanes*>(costs + length) << (kLengthBits - kChoiceBits));
    // Lanes beyond longest become all ones and cannot win. From 8 to 12 the first five lanes
    // count, and the other three are read but masked.
    const Lanes valid = cost | Lanes(lanes > longest - length);
    best = valid < best ? valid : best;
  }
  const auto takeLower = [&](Lanes other) __attribute__((always_inline)) { best = other < best ? other : best; };
  takeLower(__builtin_shufflevector(best, best, 4, 5, 6, 7, 0, 1, 2, 3));
  takeLower(__builtin_shufflevector(best, best, 2, 3, 0, 1, 6, 7, 4, 5));
  takeLower(__builtin_shufflevector(best, best, 1, 0, 3, 2, 5, 4, 7, 6));
  return best[0];
}

}  // namespace

uint32_t PricedParser::begin(Matcher& matcher, const uint8_t* data, uint32_t position, uint32_t stop, uint32_t end,
                             int level) {
  stop = std::min(stop, position + Candidates::kMaxPositions);
  m_cheapBytes = Matcher::onlyLongMatchesPay(priceOfBytes(data + position, stop - position));
  // May cover more than asked for if a long match crosses stop, so the count is returned and not
  // the distance to stop.
  matcher.findAll(data, position, stop, end, level, m_candidates);
  m_bytes = data + position;
  m_passes = 1 + int(level == 9) + int(m_cheapBytes);
  divide();
  return m_candidates.count;
}

// Takes the longest matches that save anything, which shows well enough where the data changes.
void PricedParser::divide() {
  m_numBlocks = m_nextBlock = 0;
  const uint32_t n = m_candidates.count;
  SymbolCounts bytes{};
  for (uint32_t i = 0; i < n; i++) bytes[m_bytes[i]]++;
  const auto bytePrice = estimatedCost(bytes) / float(n);
  const auto longest = [&](uint32_t i) {
    constexpr uint32_t kWorthAMatch = 6;
    if (i == n) return Candidates::Match{1, 0};
    const uint32_t last = m_candidates.first[i + 1];
    const auto shortLength = uint16_t(m_candidates.longestShort[i]);
    if (last == m_candidates.first[i] && !shortLength) return Candidates::Match{1, 0};
    auto [length, offset] = last != m_candidates.first[i] ? m_candidates.matches[last - 1] : shortOne(i, shortLength);
    // The last matches may reach beyond the positions covered. If fewer than three bytes remain, a
    // literal is given instead.
    length = uint16_t(std::min<uint32_t>(length, n - i));
    const bool worthwhile = float(length) * bytePrice > float(kWorthAMatch + std::bit_width(offset));
    return length < kMinMatch || !worthwhile ? Candidates::Match{1, 0} : Candidates::Match{length, offset};
  };
  for (uint32_t i = 0; i < n;) {
    Block part{};
    for (uint32_t tokens = 0; i < n && tokens < kPart; tokens++) {
      const auto [length, offset] = longest(i);
      if (length == 1 || longest(i + 1).length > length) {
        part.counts[m_bytes[i++]]++;
      } else {
        part.counts[symbolOfLength(length)]++;
        part.counts[kNumLitLen + distanceSymbol(offset)]++;
        i += length;
      }
    }
    part.end = i;
    part.cost = estimatedCost(part.counts);
    if (m_numBlocks) {
      Block& last = m_blocks[m_numBlocks - 1];
      SymbolCounts joined;
      for (size_t s = 0; s < joined.size(); s++) joined[s] = last.counts[s] + part.counts[s];
      const float cost = estimatedCost(joined);
      // Neighbours are joined unless a table of its own pays for the new part. Only the last block
      // is compared, so blocks grow from front to back.
      if (cost <= last.cost + part.cost + costOfNewBlock(part.counts)) {
        last = {i, joined, cost};
        continue;
      }
    }
    m_blocks[m_numBlocks++] = part;
  }
}

void PricedParser::setPrices(const SymbolCounts& counts) {
  m_prices.set(counts, m_cheapBytes);
  for (uint32_t length = kMinMatch; length <= kMaxMatch; length++)
    m_lengthPrices[length] = uint32_t{m_prices.lengths[length]} << kLengthBits | length;
}

[[gnu::always_inline]] inline void PricedParser::priceShort(uint32_t start, uint32_t n) {
  for (uint32_t t = 0; t < Candidates::kNumShort; t++) {
    int16_t* const offsets = m_candidates.shortOffsets[t] + start;
    for (uint32_t i = 0; i < n; i += kLanes)
      *lanes(m_shortLengths + i) = (*lanes(offsets + i) >= 0) & int16_t(kMinMatch + t);
    m_prices.lookUp(m_shortLengths, offsets, n, kMinMatch + t, m_shortPrices[t]);
  }
}

// The cost above the length.
[[gnu::always_inline]] inline uint32_t PricedParser::cheapestLong(uint32_t i, uint32_t end) const {
  uint32_t best = UINT32_MAX, length = Candidates::kFirstLong;
  // Lengths rise from match to match. With 10 bytes at offset 5 and 20 at offset 900, the first is
  // priced for 8 to 10 and the second for 11 to 20, so each length is tried once, at its nearest
  // place.
  for (uint32_t m = m_candidates.first[i]; m < m_candidates.first[i + 1]; m++) {
    const Candidates::Match& match = m_candidates.matches[m];
    const uint32_t longest = std::min<uint32_t>(match.length, end - i);
    if (length > longest) continue;
    best = std::min(best, (uint32_t{m_prices.ofOffset(match.offset)} << kLengthBits) +
                              cheapest(m_lengthPrices, m_costs + i, length, longest));
    length = longest + 1;
  }
  return best;
}

// The cheapest way from each position to the end, from the last one on.
[[gnu::always_inline]] inline void PricedParser::choosePlain(uint32_t start, uint32_t end) {
  constexpr uint32_t kNever = 1 << 30, kLiteral = 1;
  // Matches of three to seven bytes look up to six entries behind the end. These cost more than
  // any real way, so no match crosses the end of the block.
  std::fill_n(m_costs + end + 1, Candidates::kFirstLong - 1, kNever);
  uint32_t cost = m_costs[end] = 0;
  for (uint32_t first = end; first > start;) {
    const uint32_t n = std::min(first - start, kStretch);
    first -= n;
    priceShort(first, n);
    for (size_t i = first + n; i-- > first;) {
      const uint32_t* const costs = m_costs + i;
      uint32_t best = UINT32_MAX;
#pragma GCC unroll 8
      for (uint32_t t = 0; t < Candidates::kNumShort; t++)
        best = std::min(best, costs[kMinMatch + t] + m_shortPrices[t][i - first]);
      best = std::min(best, cost + (m_prices.literals[m_bytes[i]] << kChoiceBits | kLiteral));
      uint32_t length = best & kChoiceMask;
      // Stored costs have empty choice bits, so adding a price to them leaves its length intact.
      cost = best - length;
      if (m_candidates.first[i] != m_candidates.first[i + 1])
        if (const uint32_t found = cheapestLong(uint32_t(i), end); found >> kLengthBits << kChoiceBits < cost) {
          // Moves the cost from above the nine bits of a length to above the choice. On equal cost
          // the literal or short match stays.
          cost = found >> kLengthBits << kChoiceBits;
          length = found & kLengthMask;
        }
      m_costs[i] = cost;
      m_choices[i] = uint16_t(length);
    }
  }
}

__attribute__((target("avx2,bmi,bmi2,lzcnt"))) void PricedParser::chooseAvx2(uint32_t start, uint32_t end) {
  choosePlain(start, end);
}

Candidates::Match PricedParser::shortOne(uint32_t i, uint16_t length) const {
  return {length, uint16_t(m_candidates.shortOffsets[length - kMinMatch][i])};
}

// As TokenRun::add takes it; gives the length.
[[gnu::always_inline]] inline uint32_t PricedParser::chosen(uint32_t i, uint32_t& value, uint32_t& offset) const {
  const uint32_t length = m_choices[i];
  if (length >= Candidates::kFirstLong) {
    // The first match that is long enough is the one cheapestLong priced this length with. There
    // is one, since the choice came from the same range.
    const Candidates::Match* match = m_candidates.matches + m_candidates.first[i];
    while (match->length < length) match++;
    offset = match->offset;
  } else {
    // The maximum keeps the index valid for a literal, whose offset is not used.
    const uint32_t shortOffset = uint16_t(m_candidates.shortOffsets[std::max(length, kMinMatch) - kMinMatch][i]);
    offset = length == 1 ? TokenRun::kNoOffset : shortOffset;
  }
  value = length == 1 ? m_bytes[i] : length + kTokenLengthOffset;
  return length;
}

SymbolCounts PricedParser::count(uint32_t start, uint32_t end) const {
  TokenRun::Counts counts{};
  // Needs the choices of a finished pass. Each step is one byte at least, and matches were cut at
  // the end, so the walk stops exactly there.
  for (uint32_t i = start, value, offset; i < end;) {
    i += chosen(i, value, offset);
    counts.values[value]++;
    counts.distances[distanceSymbol(offset)]++;
  }
  return toSymbols(counts);
}

// The choices of the last block say more than the longest matches of this one, unless it is quite another kind of data.
SymbolCounts PricedParser::foresee(const SymbolCounts& counts) const {
  // Without an earlier block there is nothing to blend in, and the division below would be by 0.
  if (m_lastTotal == 0) return counts;
  constexpr uint32_t kScale = 64, kWeightOfLast = 3;
  // Scales the last counts to three times the total of these. With 1000 symbols here and 4000
  // there the weight is 48, so 100 earlier ones count 4800 and 10 present ones 640.
  const float weight =
      float(kScale * kWeightOfLast * std::accumulate(counts.begin(), counts.end(), 0u)) / float(m_lastTotal);
  static_assert(uint64_t{Candidates::kRoom} * kScale * (kWeightOfLast + 1) < 1 << 23, "too much for huffmanLengths");
  SymbolCounts both;
  for (size_t s = 0; s < both.size(); s++) both[s] = kScale * counts[s] + uint32_t(weight * float(m_lastCounts[s]));
  return both;
}

uint32_t PricedParser::parseBlock(TokenRun& run) {
  if (m_nextBlock == m_numBlocks) return 0;
  const uint32_t start = m_nextBlock ? m_blocks[m_nextBlock - 1].end : 0;
  Block& block = m_blocks[m_nextBlock++];
  SymbolCounts counts = m_keepsPrices ? m_lastCounts : foresee(block.counts);
  for (int pass = 0; pass < m_passes; pass++) {
    // From the second pass on, prices follow from what the pass before has chosen.
    if (pass) counts = count(start, block.end);
    setPrices(counts);
    cpuHas(kCpuAvx2 | kCpuBmi2) ? chooseAvx2(start, block.end) : choosePlain(start, block.end);
  }
  for (uint32_t i = start, value, offset; i < block.end;) {
    i += chosen(i, value, offset);
    run.add(value, offset);
  }
  m_lastCounts = toSymbols(*run.counts);
  m_lastTotal = std::accumulate(m_lastCounts.begin(), m_lastCounts.end(), 0u);
  return block.end - start;
}

}  // namespace tolvane::deflate
