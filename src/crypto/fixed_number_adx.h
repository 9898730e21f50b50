// Products of four limbs for processors with mulx, adcx and adox, which keep two chains of carries going at once.
// Constant time; any thread, after hasTwoCarryChains() said yes.
#pragma once
#include "core/cpu.h"
#include "crypto/fixed_number.h"

namespace tolvane::adx {

using Number = FixedNumber<4>;
struct Product {
  Number low, high;
};

inline bool hasTwoCarryChains() { return cpuHas(kCpuBmi2 | kCpuAdx); }

// sum += a * factor. The result is the fifth limb.
[[gnu::always_inline]] inline Limb addRow(Number& sum, const Number& a, Limb factor) {
  Limb top, low, high;
  __asm__(
      "xorl %k[top], %k[top]\n\t"
      "mulx %[a0], %[low], %[high]\n\tadcx %[low], %0\n\tadox %[high], %1\n\t"
      "mulx %[a1], %[low], %[high]\n\tadcx %[low], %1\n\tadox %[high], %2\n\t"
      "mulx %[a2], %[low], %[high]\n\tadcx %[low], %2\n\tadox %[high], %3\n\t"
      "mulx %[a3], %[low], %[high]\n\tadcx %[low], %3\n\tadox %[high], %[top]\n\t"
      "adcq $0, %[top]"
      : "+&r"(sum[0]), "+&r"(sum[1]), "+&r"(sum[2]),
        "+&r"(sum[3]), [top] "=&r"(top), [low] "=&r"(low), [high] "=&r"(high)
      : [a0] "rm"(a[0]), [a1] "rm"(a[1]), [a2] "rm"(a[2]), [a3] "rm"(a[3]), "d"(factor)
      : "cc");
  return top;
}

// sum = (sum + a * factor) / 2^64. The result is the remainder.
[[gnu::always_inline]] inline Limb addRowAndShift(Number& sum, const Number& a, Limb factor) {
  const Limb top = addRow(sum, a, factor), lowest = sum[0];
  sum = {{sum[1], sum[2], sum[3], top}};
  return lowest;
}

[[gnu::always_inline]] inline Product multiply(const Number& a, const Number& b) {
  Limb first, limb;
  Number sum;
  __asm__(
      "mulx %[a0], %[first], %0\n\t"
      "mulx %[a1], %[limb], %1\n\taddq %[limb], %0\n\t"
      "mulx %[a2], %[limb], %2\n\tadcq %[limb], %1\n\t"
      "mulx %[a3], %[limb], %3\n\tadcq %[limb], %2\n\tadcq $0, %3"
      : "=&r"(sum[0]), "=&r"(sum[1]), "=&r"(sum[2]), "=&r"(sum[3]), [first] "=&r"(first), [limb] "=&r"(limb)
      : [a0] "m"(a[0]), [a1] "m"(a[1]), [a2] "m"(a[2]), [a3] "m"(a[3]), "d"(b[0])
      : "cc");
  const Number low = {
      {first, addRowAndShift(sum, a, b[1]), addRowAndShift(sum, a, b[2]), addRowAndShift(sum, a, b[3])}};
  return {low, sum};
}

[[gnu::always_inline]] inline Product square(const Number& a) {
  Product r;
  Limb t, u;
  __asm__(
      // The products of two different limbs ...
      "movq (%[a]), %%rdx\n\t"
      "mulx 8(%[a]), %1, %2\n\t"
      "mulx 16(%[a]), %[t], %3\n\taddq %[t], %2\n\t"
      "mulx 24(%[a]), %[t], %4\n\tadcq %[t], %3\n\t"
      "movq 24(%[a]), %%rdx\n\t"
      "mulx 8(%[a]), %[t], %5\n\tadcq %[t], %4\n\t"
      "mulx 16(%[a]), %[t], %6\n\tadcq %[t], %5\n\tadcq $0, %6\n\t"
      "movq 8(%[a]), %%rdx\n\t"
      "mulx 16(%[a]), %[t], %[u]\n\taddq %[t], %3\n\tadcq %[u], %4\n\tadcq $0, %5\n\tadcq $0, %6\n\t"
      // ... are doubled in one chain, while the other adds the squares.
      "xorl %k7, %k7\n\t"
      "movq (%[a]), %%rdx\n\tmulx %%rdx, %0, %[u]\n\t"
      "adcx %1, %1\n\tadox %[u], %1\n\t"
      "movq 8(%[a]), %%rdx\n\tmulx %%rdx, %[t], %[u]\n\t"
      "adcx %2, %2\n\tadox %[t], %2\n\tadcx %3, %3\n\tadox %[u], %3\n\t"
      "movq 16(%[a]), %%rdx\n\tmulx %%rdx, %[t], %[u]\n\t"
      "adcx %4, %4\n\tadox %[t], %4\n\tadcx %5, %5\n\tadox %[u], %5\n\t"
      "movq 24(%[a]), %%rdx\n\tmulx %%rdx, %[t], %[u]\n\t"
      "adcx %6, %6\n\tadox %[t], %6\n\tadcx %7, %7\n\tadox %[u], %7"
      : "=&r"(r.low[0]), "=&r"(r.low[1]), "=&r"(r.low[2]), "=&r"(r.low[3]), "=&r"(r.high[0]), "=&r"(r.high[1]),
        "=&r"(r.high[2]), "=&r"(r.high[3]), [t] "=&r"(t), [u] "=&r"(u)
      : [a] "r"(&a), "m"(a)
      : "rdx", "cc");
  return r;
}

// One step of Montgomery's reduction for a modulus of top * 2^192 + 2^96 - 1, as P-256 has.
[[gnu::always_inline]] inline void reduceSparse(Number& sum, const Limb& top) {
  Limb low, high;
  __asm__(
      "mulx %[top], %[low], %[high]\n\t"
      "addq %[up], %0\n\tadcq %[down], %1\n\tadcq %[low], %2\n\tadcq $0, %[high]"
      : "+&r"(sum[1]), "+&r"(sum[2]), "+&r"(sum[3]), [low] "=&r"(low), [high] "=&r"(high)
      : [up] "r"(sum[0] << 32), [down] "r"(sum[0] >> 32), [top] "rm"(top), "d"(sum[0])
      : "cc");
  sum = {{sum[1], sum[2], sum[3], high}};
}

}  // namespace tolvane::adx
