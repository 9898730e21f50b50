#include "compress/deflate/deflate_quick.h"

#include <algorithm>

#include "compress/deflate/deflate_search.h"
#include "core/bytes/cpu.h"

namespace tolvane::deflate {

void QuickMatcher::begin() { std::ranges::fill(m_heads, 0); }

[[gnu::always_inline]] inline uint16_t& QuickMatcher::head(uint32_t bytes) {
  return m_heads[bytes * kHashFactor >> (32 - kHashBits)];
}

// Short code and branches that are often foreseen right do better here than looking at several positions at once, since
// the next step need not wait for the length of a match.
[[gnu::always_inline]] inline uint32_t QuickMatcher::parsePlain(const uint8_t* data, uint32_t position, uint32_t stop,
                                                                uint32_t end, TokenRun& result) {
  constexpr uint32_t kAtOnce = sizeof(uint64_t), kEnteredAtEnd = 3;
  TokenRun run = result;
  if (position == 0 && stop) run.addLiteral(data[position++]);
  if (const uint8_t* const noise = run.noiseBefore(data + position)) {
    const auto lastAt = [&](uint32_t p) { return uint32_t{uint16_t(p - head(load<uint32_t>(data + p)))}; };
    const auto enter = [&](uint32_t p) { head(load<uint32_t>(data + p)) = uint16_t(p); };
    position = takeNoise(noise, data, position, stop, run, lastAt, enter);
  }
  const uint32_t searched = std::min(stop, std::max(end, kAtOnce) - (kAtOnce - 1));
  uint32_t lastDistance = 1;
  while (position < searched && !run.isFull()) {
    const uint8_t* const here = data + position;
    const auto bytes = load<uint64_t>(here);
    const auto enter = [&](uint32_t i) { head(uint32_t(bytes >> 8 * i)) = uint16_t(position + i); };
    const auto extend = [&](uint32_t length, uint32_t distance) {
      return commonLength(here, here - distance, length, std::min(kMaxMatch, end - position));
    };
    uint16_t& last = head(uint32_t(bytes));
    const uint32_t distance = uint16_t(position - last), tooFar = (distance - 1) / kWindowSize;
    last = uint16_t(position);
    const uint64_t difference = (bytes ^ load<uint64_t>(here - distance)) | tooFar;
    if (const auto length = uint32_t(std::countr_zero(difference)) / 8; length >= kHashedBytes) {
      for (uint32_t i = 1; i < kHashedBytes; i++) enter(i);
      const uint32_t whole = length < kAtOnce ? length : extend(kAtOnce, distance);
      run.addMatch(whole, distance);
      position += whole;
      for (uint32_t p = position - kEnteredAtEnd; p < position; p++) head(load<uint32_t>(data + p)) = uint16_t(p);
      lastDistance = distance;
    } else if (uint32_t(bytes ^ load<uint32_t>(here - lastDistance)) << 8 == 0) {  // tables and pictures
      for (uint32_t i = 1; i < kMinMatch; i++) enter(i);
      const uint32_t whole = extend(kMinMatch, lastDistance);
      run.addMatch(whole, lastDistance);
      position += whole;
    } else {
      run.addLiteral(uint8_t(bytes));
      position++;
    }
  }
  if (stop == end)
    while (position < end && !run.isFull()) run.addLiteral(data[position++]);
  result = run;
  return position;
}

__attribute__((target("avx2,bmi,bmi2,lzcnt"))) uint32_t QuickMatcher::parseAvx2(const uint8_t* data, uint32_t position,
                                                                                uint32_t stop, uint32_t end,
                                                                                TokenRun& run) {
  return parsePlain(data, position, stop, end, run);
}

uint32_t QuickMatcher::parse(const uint8_t* data, uint32_t position, uint32_t stop, uint32_t end, TokenRun& run) {
  return cpuHas(kCpuAvx2 | kCpuBmi2) ? parseAvx2(data, position, stop, end, run)
                                     : parsePlain(data, position, stop, end, run);
}

}  // namespace tolvane::deflate
