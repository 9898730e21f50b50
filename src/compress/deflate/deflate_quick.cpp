#include "compress/deflate/deflate_quick.h"

#include <algorithm>

#include "compress/deflate/deflate_search.h"
#include "core/bytes/cpu.h"

namespace tolvane::deflate {
namespace {

constexpr int8_t kCompared = 16;
constexpr int16_t kShortReach = 16384;  // how far back a match of three bytes may be

typedef int8_t Lengths __attribute__((vector_size(16), aligned(1)));
typedef int16_t Offsets __attribute__((vector_size(32), aligned(1)));

// Pointers, since clang takes a returned reference for aligned.
Lengths* lanes(int8_t* p) { return reinterpret_cast<Lengths*>(p); }
Offsets* lanes(int16_t* p) { return reinterpret_cast<Offsets*>(p); }

}  // namespace

void QuickMatcher::Table::hash(uint32_t numBytes) { factor = 0x9E3779B97F4A7C15 << (64 - 8 * numBytes); }

void QuickMatcher::begin(int level) {
  m_looksTwice = level == 2;
  std::ranges::fill(m_table.positions, 0);
  if (m_looksTwice) std::ranges::fill(m_longTable.positions, 0);
  m_longTable.hash(7);
}

[[gnu::always_inline]] inline void QuickMatcher::lookUp(const uint8_t* data, uint32_t position, uint32_t n,
                                                        uint32_t end, Table& table, Found& found) {
#pragma GCC unroll 4
  for (size_t i = 0; i < n; i++) {
    const uint8_t* const here = data + position + i;
    uint16_t& last = table.last(here);
    const auto offset = int16_t(last - position - i);
    last = uint16_t(position + i);
    found.offsets[i] = offset;
    found.lengths[i] = int8_t(std::countr_zero(~equalBytes(here, here + offset)));
  }
  for (uint32_t i = n - std::min<uint32_t>(n, kCompared); i < n; i++)
    found.lengths[i] = int8_t(std::min<uint32_t>(found.lengths[i], end - position - i));
  found.lengths[n] = found.lengths[n + 1] = 0;
  for (uint32_t i = 0; i < n; i += kLanes) {
    const Offsets offset = *lanes(found.offsets + i);
    const Offsets isBehind = offset < 0, isNear = offset >= -kShortReach;  // what is too far back seems to lie ahead
    Lengths& length = *lanes(found.lengths + i);
    length &= __builtin_convertvector(isBehind, Lengths) &
              ((length > 3) | ((length == 3) & __builtin_convertvector(isNear, Lengths)));
  }
}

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
  for (uint32_t i = 0; i < n; i += kLanes) {
    Lengths& length = *lanes(m_found.lengths + i);
    Offsets& offset = *lanes(m_found.offsets + i);
    const Lengths isLiteral =
        (length == 0) | (*lanes(m_found.lengths + i + 1) > length) | (*lanes(m_found.lengths + i + 2) > length + 2);
    const Offsets isLiteralToo = __builtin_convertvector(isLiteral, Offsets);
    const Offsets literal = __builtin_convertvector(*reinterpret_cast<const Lengths*>(bytes + i), Offsets) & 0xFF;
    const Offsets match = __builtin_convertvector(length, Offsets) + int16_t(kTokenLengthOffset);
    *lanes(m_values + i) = isLiteralToo ? literal : match;
    offset = isLiteralToo ? Offsets{} + int16_t(~TokenRun::kNoOffset) : offset;
    length = isLiteral ? Lengths{} + 1 : length;
  }
}

[[gnu::always_inline]] inline uint32_t QuickMatcher::parsePlain(const uint8_t* data, uint32_t position, uint32_t stop,
                                                                uint32_t end, TokenRun& result) {
  constexpr uint32_t kSampled = 8192;
  TokenRun run = result;
  m_table.hash(isText(data + position, std::min(stop - position, kSampled)) ? 5 : m_looksTwice ? 3 : 4);
  if (const uint8_t* const noise = run.noiseBefore(data + position)) {
    const auto lastAt = [&](uint32_t p) { return uint32_t{uint16_t(p - m_table.last(data + p))}; };
    const auto enter = [&](uint32_t p) { m_table.last(data + p) = uint16_t(p); };
    position = takeNoise(noise, data, position, stop, run, lastAt, enter);
  }
  while (position < stop && !run.isFull()) {
    position = takePeriod(data, position, stop, run);
    const uint32_t n = std::min(stop - position, kStretch);
    const uint8_t* const start = data + position;
    lookUp(data, position, n, end, m_table, m_found);
    if (m_looksTwice) {
      lookUp(data, position, n, end, m_longTable, m_long);
      takeLonger();
    }
    decide(start, n);
    uint32_t i = 0;
    while (i < n) {
      const int offset = m_found.offsets[i];
      uint32_t step = m_found.lengths[i], value = m_values[i];
      if (step == kCompared) [[unlikely]] {
        step = commonLength(start + i, start + i + offset, kCompared, std::min(kMaxMatch, end - position - i));
        value = step + kTokenLengthOffset;
      }
      run.add(value, uint16_t(~offset));
      i += step;
    }
    position += i;
  }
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
