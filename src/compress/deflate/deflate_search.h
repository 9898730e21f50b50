// What the searches for repetitions share.
#pragma once
#include <algorithm>
#include <array>
#include <cstdint>

#include "compress/deflate/deflate_blocks.h"
#include "core/bytes/simd.h"

namespace tolvane::deflate {

constexpr uint32_t kHashedBytes = 4, kHashFactor = 0x9E3779B1;

// Numbers of 16 positions. Reached by a pointer, since clang takes a returned reference for aligned.
constexpr uint32_t kLanes = 16;
typedef int16_t Lanes __attribute__((vector_size(2 * kLanes), aligned(1)));
template <class T>
[[gnu::always_inline]] inline Lanes* lanes(T* numbers) {
  static_assert(sizeof(T) == sizeof(int16_t));
  return reinterpret_cast<Lanes*>(numbers);
}

// A bit for each of 16 bytes.
[[gnu::always_inline]] inline uint32_t equalBytes(const uint8_t* a, const uint8_t* b) {
  return uint32_t(_mm_movemask_epi8(_mm_cmpeq_epi8(_mm_loadu_si128(reinterpret_cast<const __m128i*>(a)),
                                                   _mm_loadu_si128(reinterpret_cast<const __m128i*>(b)))));
}

// Text of some length: bytes are cheap there, so that matches of three do not pay.
bool isText(const uint8_t* bytes, uint32_t n);

// Of two places that have so many bytes in common already; reads up to 63 bytes behind the limit.
[[gnu::always_inline]] inline uint32_t commonLength(const uint8_t* a, const uint8_t* b, uint32_t known,
                                                    uint32_t limit) {
  const auto differences = [&](uint32_t at) {
    const auto equal = _mm_cmpeq_epi8(_mm_loadu_si128(reinterpret_cast<const __m128i*>(a + at)),
                                      _mm_loadu_si128(reinterpret_cast<const __m128i*>(b + at)));
    return uint32_t(_mm_movemask_epi8(equal)) ^ 0xFFFF;
  };
  for (uint32_t n = known; n < limit; n += 32)
    if (const uint32_t mask = differences(n) | differences(n + 16) << 16)
      return std::min(n + __builtin_ctz(mask), limit);
  return limit;
}

// How far back the last very long matches were, but for those beside their places. In a picture these are the rows above:
// like this one, but seldom the nearest places.
struct RowsAbove {
  void sawMatch(uint32_t length, uint32_t distance) {
    constexpr uint32_t kVeryLong = 200, kSameRow = 32;
    if (length > kVeryLong && distance > kSameRow && distance != distances[0]) distances = {distance, distances[0]};
  }

  static constexpr uint32_t kWorthIt = 2;  // bytes more than the nearest place has
  std::array<uint32_t, 2> distances;       // 0: none yet
};

// Adds matches as long as the input goes on repeating its last few bytes, if that is long, and gives the new position.
uint32_t takePeriod(const uint8_t* data, uint32_t position, uint32_t stop, TokenRun& run);

// Bytes that come after noise: how often each occurs, and whether they are noise of the same kind by that.
class NoiseSample {
 public:
  static constexpr uint32_t kSize = TokenRun::kNoiseSample;

  // A sample may stand for so many times as many bytes.
  explicit NoiseSample(const uint8_t* bytes, uint32_t sparseness = 1) {
    for (uint32_t i = 0; i < kSize; i += 8) {
      const auto eight = load<uint64_t>(bytes + i * sparseness);
#pragma GCC unroll 8
      for (uint32_t shift = 0; shift < 64; shift += 8) counts[uint8_t(eight >> shift)]++;
    }
    uint32_t unevenness = 0;
    for (const uint32_t n : counts) unevenness += n * n;
    m_unevenness = unevenness;
  }
  bool isLike(const NoiseSample& other) const {
    constexpr uint32_t kTolerance = 8;  // an eighth
    return std::max(m_unevenness, other.m_unevenness) - std::min(m_unevenness, other.m_unevenness) <
           other.m_unevenness / kTolerance;
  }

  bool isIncompressible() const {
    constexpr uint32_t kByChance = kSize + kSize * kSize / kEndOfBlock;
    return m_unevenness < kByChance + kByChance / 16;
  }

  uint32_t counts[kEndOfBlock] = {};

 private:
  uint32_t m_unevenness;
};

// Adds literals as long as the input is like that noise, of which there is one sample, or stores it if that is as
// short. Only a few positions are entered in the table of the last occurrences, and only some are looked up there, in
// such a way that a repetition of some length is noticed.
//   lastAt(p)  gives how far back the four bytes at p stood last, anything if nowhere
//   enter(p)   makes p the last place of its bytes
template <class LastAt, class Enter>
[[gnu::always_inline]] inline uint32_t takeNoise(const uint8_t* noise, const uint8_t* data, uint32_t position,
                                                 uint32_t stop, TokenRun& run, LastAt lastAt, Enter enter) {
  constexpr uint32_t kSize = NoiseSample::kSize, kSparseness = 4, kEntered = 8, kPerGroup = 64;
  constexpr uint32_t kLookedUp = kEntered * kPerGroup;
  const NoiseSample before(noise);
  const bool isStored = before.isIncompressible();
  const uint32_t sparseness = isStored ? kSparseness : 1, step = kSize * sparseness;
  for (uint32_t added = 0; (isStored || added + kSize <= TokenRun::kTarget) && position + step <= stop; added += step) {
    const NoiseSample sample(data + position, sparseness);
    if (isStored ? !sample.isIncompressible() : !sample.isLike(before)) break;
    uint32_t repeats = 0;
    for (uint32_t p = position + step - kLookedUp; p < position + step; p += kEntered) {
      const uint32_t distance = lastAt(p), furthest = std::min(kWindowSize, p);
      const uint64_t difference = load<uint64_t>(data + p) ^ load<uint64_t>(data + p - std::min(distance, furthest));
      repeats |= uint32_t(difference == 0) & uint32_t(distance - 1 < furthest);
    }
    if (repeats) break;
    for (uint32_t p = position; p < position + step; p += kPerGroup)
      for (uint32_t i = 0; i < kEntered; i++) enter(p + i);
    if (isStored)
      run.store(step);
    else
      run.addLiterals<kSize>(data + position, sample.counts);
    position += step;
  }
  return position;
}

}  // namespace tolvane::deflate
