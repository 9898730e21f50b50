// The outer loop of conversions in which each character gives as much as any other. Any thread.
#pragma once
#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <numeric>

namespace tolvane {

// `step(p, out)` turns the Step::kIn bytes at p into Step::kOut at out, or returns false when there is anything unusual
// among them, which ends the conversion there. Moves its input and returns the end of what it wrote. Texts shorter than
// a step are left to the caller.
//
// After the first step the longer side goes on where a line of the processor's cache begins: whatever touches two lines
// takes twice as long, and a store across the edge of a page as long as twenty others. The last step overlaps the one
// before it.
template <class Step>
__attribute__((always_inline)) inline uint8_t* convertEvenly(const uint8_t*& start, const uint8_t* end, uint8_t* out,
                                                             const Step& step) {
  constexpr ptrdiff_t kIn = Step::kIn, kOut = Step::kOut, kCommon = std::gcd(kIn, kOut), kLine = 64;
  constexpr ptrdiff_t kUnitIn = kIn / kCommon, kUnitOut = kOut / kCommon;  // what can be converted on its own
  static_assert(std::max(kIn, kOut) >= kLine);
  const uint8_t* p = start;
  if (end - p < kIn || !step(p, out)) return out;
  const uint8_t* const last = end - kIn;
  const ptrdiff_t repeated =
      kIn > kOut ? ptrdiff_t(uintptr_t(p) % kLine) / kUnitIn : ptrdiff_t(uintptr_t(out) % kLine) / kUnitOut;
  p += kIn - repeated * kUnitIn;
  out += kOut - repeated * kUnitOut;
  for (; p <= last; p += kIn, out += kOut) {
    if (!step(p, out)) {
      start = p;
      return out;
    }
  }
  const ptrdiff_t left = end - p, behind = left / kUnitIn * kUnitOut;
  if (left && step(last, out + behind - kOut)) {
    p = end;
    out += behind;
  }
  start = p;
  return out;
}

}  // namespace tolvane
