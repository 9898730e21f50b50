#include "compress/deflate/deflate_prices.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "compress/deflate/huffman_lengths.h"
#include "core/bytes/cpu.h"

namespace tolvane::deflate {
namespace {

// A price is in 16ths of a bit. Costs stand above the length of the match that leads to them, so that the smallest cost
// brings its choice along, without a branch that nobody could foresee.
constexpr uint32_t kBit = 16, kLengthBits = 9, kLengthMask = (1 << kLengthBits) - 1;
static_assert(uint64_t{Candidates::kRoom} * kMaxCodeLength * kBit < 1 << (32 - kLengthBits));

// The lengths from shortest to longest, each with the cost of going on behind it.
[[gnu::always_inline]] inline uint32_t cheapest(const uint32_t* lengths, const uint32_t* costs, uint32_t shortest,
                                                uint32_t longest) {
  typedef uint32_t Lanes __attribute__((vector_size(32), aligned(4)));
  const Lanes lanes = {0, 1, 2, 3, 4, 5, 6, 7};
  Lanes best = ~Lanes{};
  for (uint32_t length = shortest; length <= longest; length += 8) {
    const Lanes cost =
        *reinterpret_cast<const Lanes*>(lengths + length) + *reinterpret_cast<const Lanes*>(costs + length);
    const Lanes valid = cost | Lanes(lanes > longest - length);
    best = valid < best ? valid : best;
  }
  uint32_t result = best[0];
  for (int i = 1; i < 8; i++) result = std::min(result, best[i]);
  return result;
}

uint32_t distanceSymbol(uint32_t offset) {
  const uint32_t extraBits = 30 - std::countl_zero(offset | 2);
  return 2 * extraBits + (offset >> extraBits);
}

void priceAll(const uint32_t* counts, uint32_t n, bool wholeBits, uint32_t* prices) {
  float bits[kNumLitLen];
  priceSymbols(counts, n, wholeBits, bits);
  for (uint32_t s = 0; s < n; s++) prices[s] = uint32_t(kBit * bits[s]) << kLengthBits;
}

}  // namespace

void priceSymbols(const uint32_t* counts, uint32_t n, bool wholeBits, float* prices) {
  uint32_t total = 0;
  for (uint32_t s = 0; s < n; s++) total += counts[s];
  const float all = std::log2(float(std::max(total, 1u)));
  uint8_t lengths[kNumLitLen];
  if (wholeBits) huffmanLengths(counts, n, kMaxCodeLength, lengths);
  for (uint32_t s = 0; s < n; s++) {
    const float bits = !counts[s] ? all + 1 : wholeBits ? lengths[s] : all - std::log2(float(counts[s]));
    prices[s] = std::clamp(bits, 0.1f, float(kMaxCodeLength));
  }
}

PricedParser::Prices::Prices(const SymbolCounts& counts, bool wholeBits) {
  uint32_t litLen[kNumLitLen];
  priceAll(counts.data(), kNumLitLen, wholeBits, litLen);
  for (uint32_t s = 0; s < 256; s++) literals[s] = litLen[s] + 1;
  for (uint32_t s = kFirstLength; s <= kLastLength; s++)
    for (uint32_t length = lengthBase(s); length <= kMaxMatch; length++)
      lengths[length] = litLen[s] + (kBit * lengthExtraBits(s) << kLengthBits) + length;
  priceAll(counts.data() + kNumLitLen, kUsedDistances, wholeBits, distances);
  for (uint32_t s = 0; s < kUsedDistances; s++) distances[s] += kBit * distanceExtraBits(s) << kLengthBits;
}

uint32_t PricedParser::begin(Matcher& matcher, const uint8_t* data, uint32_t position, uint32_t stop, uint32_t end,
                             int level) {
  stop = std::min(stop, position + Candidates::kMaxPositions);
  const uint32_t bytePrice = priceOfBytes(data + position, stop - position);
  m_cheapBytes = Matcher::onlyLongMatchesPay(bytePrice);
  matcher.findAll(data, position, stop, end, level, bytePrice, m_candidates);
  m_bytes = data + position;
  m_passes = level == 9 ? 2 : 1;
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
    const uint32_t last = m_candidates.first[i + 1];
    if (i == n || last == m_candidates.first[i]) return Candidates::Match{1, 0};
    auto [length, offset] = m_candidates.matches[last - 1];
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
      if (cost <= last.cost + part.cost + costOfNewBlock(part.counts)) {
        last = {i, joined, cost};
        continue;
      }
    }
    m_blocks[m_numBlocks++] = part;
  }
}

// The cheapest way from each position to the end, from the last one on.
[[gnu::always_inline]] inline void PricedParser::choosePlain(uint32_t start, uint32_t end, const Prices& prices) {
  constexpr uint32_t kShort = 10;
  m_costs[end] = 0;
  for (uint32_t i = end; i-- > start;) {
    const uint32_t* const costs = m_costs + i;
    uint32_t best = prices.literals[m_bytes[i]] + costs[1], length = kMinMatch;
    const auto *match = m_candidates.matches + m_candidates.first[i], *const last = m_candidates.matches +
                                                                                    m_candidates.first[i + 1];
    for (; match != last; match++) {
      const uint32_t far = prices.distances[distanceSymbol(match->offset)];
      const uint32_t longest = std::min<uint32_t>(match->length, end - i);
      for (; length <= std::min(longest, kShort); length++)
        best = std::min(best, far + prices.lengths[length] + costs[length]);
      if (length <= longest) best = std::min(best, far + cheapest(prices.lengths, costs, length, longest));
      length = std::max(length, longest + 1);
    }
    m_costs[i] = best & ~kLengthMask;
    m_choices[i] = uint16_t(best & kLengthMask);
  }
}

__attribute__((target("avx2,bmi,bmi2,lzcnt"))) void PricedParser::chooseAvx2(uint32_t start, uint32_t end,
                                                                             const Prices& prices) {
  choosePlain(start, end, prices);
}

Candidates::Match PricedParser::chosen(uint32_t i) const {
  const uint16_t length = m_choices[i];
  if (length == 1) return {1, 0};
  const Candidates::Match* match = m_candidates.matches + m_candidates.first[i];
  while (match->length < length) match++;
  return {length, match->offset};
}

void PricedParser::count(uint32_t start, uint32_t end, SymbolCounts& counts) const {
  counts = {};
  for (uint32_t i = start; i < end; i += m_choices[i]) {
    const auto [length, offset] = chosen(i);
    if (length == 1) {
      counts[m_bytes[i]]++;
    } else {
      counts[symbolOfLength(length)]++;
      counts[kNumLitLen + distanceSymbol(offset)]++;
    }
  }
}

// The choices of the last block say more than the longest matches of this one, unless it is quite another kind of data.
SymbolCounts PricedParser::foresee(const SymbolCounts& counts) const {
  if (m_lastTotal == 0) return counts;
  constexpr uint32_t kScale = 64, kWeightOfLast = 3;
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
    if (pass) count(start, block.end, counts);
    const Prices prices(counts, m_cheapBytes);
    cpuHas(kCpuAvx2 | kCpuBmi2) ? chooseAvx2(start, block.end, prices) : choosePlain(start, block.end, prices);
  }
  for (uint32_t i = start; i < block.end; i += m_choices[i]) {
    const auto [length, offset] = chosen(i);
    if (length == 1)
      run.addLiteral(m_bytes[i]);
    else
      run.addMatch(length, offset + 1u);
  }
  count(start, block.end, m_lastCounts);
  m_lastTotal = std::accumulate(m_lastCounts.begin(), m_lastCounts.end(), 0u);
  return block.end - start;
}

}  // namespace tolvane::deflate
