/*
 * Turns symbol counts into small tables of prices, then prices whole arrays of matches from them.
 * The tables have to be set before any lookup, since a lookup only reads them. Each price is the
 * sum of a length part and an offset part, and where the processor has AVX2, vectors of 16
 * positions replace the plain loop.
 */
#include "compress/deflate/deflate_match_prices.h"

#include <algorithm>
#include <cmath>

#include "compress/deflate/huffman_lengths.h"
#include "core/bytes/cpu.h"
#include "core/bytes/simd.h"

namespace tolvane::deflate {
namespace {

constexpr int16_t kUnusedLength = 8;  // any but 1, since the processor would wait for the cost of the next position

// The bits that each symbol costs: one at least, however often it occurs. What does not occur costs as much as what
// occurs half a time.
void priceSymbols(const uint32_t* counts, uint32_t n, bool wholeBits, float* prices) {
  uint32_t total = 0;
  for (uint32_t s = 0; s < n; s++) total += counts[s];
  // With no symbols at all, 1 stands in for the total, so the logarithm is 0 and not minus
  // infinity.
  const float all = std::log2(float(std::max(total, 1u)));
  uint8_t lengths[kNumLitLen];
  if (wholeBits) huffmanLengths(counts, n, kMaxCodeLength, lengths);
  for (uint32_t s = 0; s < n; s++) {
    // Of 1024 symbols, one that occurs 256 times costs 10 - 8 = 2 bits, and one that never occurs
    // costs 11.
    const float bits = !counts[s] ? all + 1 : wholeBits ? lengths[s] : all - std::log2(float(counts[s]));
    prices[s] = std::clamp(bits, 1.f, float(kMaxCodeLength));
  }
}

}  // namespace

void MatchPrices::set(const SymbolCounts& counts, bool wholeBits) {
  // Fractions below an eighth are dropped. The dearest case, 15 bits and 13 extra ones, gives 224
  // and still fits a byte.
  const auto eighths = [](float bits, uint32_t extraBits = 0) { return uint8_t(uint32_t(8 * bits) + 8 * extraBits); };
  float prices[kNumLitLen];
  priceSymbols(counts.data(), kNumLitLen, wholeBits, prices);
  for (uint32_t byte = 0; byte < kEndOfBlock; byte++) literals[byte] = eighths(prices[byte]);
  for (uint32_t s = kFirstLength; s <= kLastLength; s++)
    std::fill(lengths + lengthBase(s), lengths + lengthEnd(s), eighths(prices[s], lengthExtraBits(s)));
  // Lookups use only the low four bits of a length, so 16 arrives at index 0.
  lengths[0] = lengths[kLongest];
  priceSymbols(counts.data() + kNumLitLen, kUsedDistances, wholeBits, prices);
  // One offset stands for its whole class: symbol 4 begins at distance 5, and offsets 4 and 5 both
  // fall into class 5.
  for (uint32_t s = 0; s < kUsedDistances; s++)
    offsets[classOf(distanceBase(s) - 1)] = eighths(prices[s], distanceExtraBits(s));
}

void MatchPrices::lookUp(int16_t* matchLengths, const int16_t* matchOffsets, uint32_t n, uint32_t choice,
                         uint16_t* prices) const {
  if (cpuHas(kCpuAvx2)) return lookUpAvx2(matchLengths, matchOffsets, n, choice, prices);
  for (uint32_t i = 0; i < n; i++) {
    const auto length = uint32_t(matchLengths[i]);
    const uint32_t price = length ? lengths[length % kLongest] + ofOffset(uint32_t(matchOffsets[i])) : 0;
    // A price of 100 with choice 2 becomes 100 * 8 + 2 = 802, so comparing two results compares
    // their prices first.
    prices[i] = length ? uint16_t(price << kChoiceBits | choice) : kNoMatch;
    if (!length) matchLengths[i] = kUnusedLength;
  }
}

__attribute__((target("avx2"))) void MatchPrices::lookUpAvx2(int16_t* matchLengths, const int16_t* matchOffsets,
                                                             uint32_t n, uint32_t choice, uint16_t* prices) const {
  const auto load = [&](const void* p) __attribute__((target("avx2"), always_inline)) {
    return _mm256_loadu_si256(static_cast<const __m256i*>(p));
  };
  const auto table = [&](const uint8_t* p) __attribute__((target("avx2"), always_inline)) {
    return _mm256_broadcastsi128_si256(_mm_loadu_si128(reinterpret_cast<const __m128i*>(p)));
  };
  // The vector form of classOf: the shift leaves the exponent and the highest bit of the mantissa.
  const auto fronts = [&](__m256i numbers) __attribute__((target("avx2"), always_inline)) {
    return _mm256_srli_epi32(_mm256_castps_si256(_mm256_cvtepi32_ps(numbers)), kFloatShift);
  };
  const __m256i lengthPrices = table(lengths), nearPrices = table(offsets), farPrices = table(offsets + 16),
                zero = _mm256_setzero_si256(), unused = _mm256_set1_epi16(kUnusedLength),
                choices = _mm256_set1_epi16(int16_t(choice)),
                top = _mm256_set1_epi16(int16_t(0x8000));  // the upper half of a lane has no price
  // Reads and writes whole vectors, so all three arrays need room up to the next multiple of
  // kLanes.
  for (uint32_t i = 0; i < n; i += kLanes) {
    const __m256i offset = load(matchOffsets + i), length = load(matchLengths + i);
    const __m256i front =
        _mm256_packus_epi32(fronts(_mm256_unpacklo_epi16(offset, zero)), fronts(_mm256_unpackhi_epi16(offset, zero)));
    // Saturation takes the place of the maximum in classOf: offset 0 has a front of 0 and stays in
    // class 0.
    const __m256i offsetClass = _mm256_subs_epu16(front, _mm256_set1_epi16(kFirstClass));
    // A shuffle reaches 16 entries and yields 0 where an index byte has its top bit set. Class 5
    // becomes 0x75 here, which picks entry 5, while class 20 becomes 0x84 and yields 0; in the far
    // half it picks entry 4. So one of the two is always 0, and OR joins them.
    const __m256i near = _mm256_add_epi16(offsetClass, _mm256_set1_epi16(int16_t(0x8070))),  // none from 16 on
        far = _mm256_or_si256(_mm256_sub_epi16(offsetClass, _mm256_set1_epi16(16)), top);    // none below
    const __m256i price =
        _mm256_add_epi16(_mm256_shuffle_epi8(lengthPrices, _mm256_or_si256(length, top)),
                         _mm256_or_si256(_mm256_shuffle_epi8(nearPrices, near), _mm256_shuffle_epi8(farPrices, far)));
    // All ones where there is no match, which turns the price into kNoMatch and lets the unused
    // length through below.
    const __m256i none = _mm256_cmpeq_epi16(length, zero);
    _mm256_storeu_si256(reinterpret_cast<__m256i*>(prices + i),
                        _mm256_or_si256(_mm256_or_si256(_mm256_slli_epi16(price, kChoiceBits), choices), none));
    _mm256_storeu_si256(reinterpret_cast<__m256i*>(matchLengths + i),
                        _mm256_or_si256(length, _mm256_and_si256(none, unused)));
  }
}

}  // namespace tolvane::deflate
