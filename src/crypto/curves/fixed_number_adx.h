// Products of four and six limbs for processors with mulx, adcx and adox, which keep two chains of carries going at
// once. Constant time; any thread, after hasTwoCarryChains() said yes. The assembly is volatile, or the compiler would
// be free to run it ahead of that question.
#pragma once
#include "core/bytes/cpu.h"
#include "crypto/curves/fixed_number.h"

namespace tolvane::adx {

inline bool hasTwoCarryChains() { return cpuHas(kCpuBmi2 | kCpuAdx); }

#define TOLVANE_ADD_PRODUCT(limb, toLow, toHigh) \
  "mulx " limb ", %[low], %[high]\n\tadcx %[low], " toLow "\n\tadox %[high], " toHigh "\n\t"

// sum += a * factor. The result is the limb above.
[[gnu::always_inline]] inline Limb addRow(FixedNumber<4>& sum, const FixedNumber<4>& a, Limb factor) {
  Limb top, low, high;
  __asm__ volatile("xorl %k[top], %k[top]\n\t"                   //
                   TOLVANE_ADD_PRODUCT("%[a0]", "%0", "%1")      //
                   TOLVANE_ADD_PRODUCT("%[a1]", "%1", "%2")      //
                   TOLVANE_ADD_PRODUCT("%[a2]", "%2", "%3")      //
                   TOLVANE_ADD_PRODUCT("%[a3]", "%3", "%[top]")  //
                   "adcq $0, %[top]"
                   : "+&r"(sum[0]), "+&r"(sum[1]), "+&r"(sum[2]),
                     "+&r"(sum[3]), [top] "=&r"(top), [low] "=&r"(low), [high] "=&r"(high)
                   : [a0] "rm"(a[0]), [a1] "rm"(a[1]), [a2] "rm"(a[2]), [a3] "rm"(a[3]), "d"(factor)
                   : "cc");
  return top;
}

[[gnu::always_inline]] inline Limb addRow(FixedNumber<6>& sum, const FixedNumber<6>& a, Limb factor) {
  Limb top, low, high;
  __asm__ volatile("xorl %k[top], %k[top]\n\t"                      //
                   TOLVANE_ADD_PRODUCT("(%[a])", "%0", "%1")        //
                   TOLVANE_ADD_PRODUCT("8(%[a])", "%1", "%2")       //
                   TOLVANE_ADD_PRODUCT("16(%[a])", "%2", "%3")      //
                   TOLVANE_ADD_PRODUCT("24(%[a])", "%3", "%4")      //
                   TOLVANE_ADD_PRODUCT("32(%[a])", "%4", "%5")      //
                   TOLVANE_ADD_PRODUCT("40(%[a])", "%5", "%[top]")  //
                   "adcq $0, %[top]"
                   : "+&r"(sum[0]), "+&r"(sum[1]), "+&r"(sum[2]), "+&r"(sum[3]), "+&r"(sum[4]),
                     "+&r"(sum[5]), [top] "=&r"(top), [low] "=&r"(low), [high] "=&r"(high)
                   : [a] "r"(&a), "m"(a), "d"(factor)
                   : "cc");
  return top;
}
#undef TOLVANE_ADD_PRODUCT

// sum = (sum + a * factor) / 2^64. The result is the remainder.
template <int N>
[[gnu::always_inline]] inline Limb addRowAndShift(FixedNumber<N>& sum, const FixedNumber<N>& a, Limb factor) {
  const Limb top = addRow(sum, a, factor), lowest = sum[0];
  unrolled<N - 1>([&](auto i) { sum[i] = sum[i + 1]; });
  sum[N - 1] = top;
  return lowest;
}

template <int N>
[[gnu::always_inline]] inline WideProduct<N> multiply(const FixedNumber<N>& a, const FixedNumber<N>& b) {
  WideProduct<N> product{};
  unrolled<N>([&](auto i) { product.low[i] = addRowAndShift(product.high, a, b[i]); });
  return product;
}

[[gnu::always_inline]] inline WideProduct<4> square(const FixedNumber<4>& a) {
  WideProduct<4> r;
  Limb t, u;
  __asm__ volatile(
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

// Twelve limbs don't fit into the registers at once: by columns, each product of two different limbs is made only once.
[[gnu::always_inline]] inline WideProduct<6> square(const FixedNumber<6>& a) {
  return sumColumns<6>([&](ColumnSum& sum, auto column) { sum.addSquareColumn<column>(a); });
}

// One step of Montgomery's reduction for a modulus of top * 2^192 + 2^96 - 1, as P-256 has.
[[gnu::always_inline]] inline void reduceSparse(FixedNumber<4>& sum, const Limb& top) {
  Limb low, high;
  __asm__ volatile(
      "mulx %[top], %[low], %[high]\n\t"
      "addq %[up], %0\n\tadcq %[down], %1\n\tadcq %[low], %2\n\tadcq $0, %[high]"
      : "+&r"(sum[1]), "+&r"(sum[2]), "+&r"(sum[3]), [low] "=&r"(low), [high] "=&r"(high)
      : [up] "r"(sum[0] << 32), [down] "r"(sum[0] >> 32), [top] "rm"(top), "d"(sum[0])
      : "cc");
  sum = {{sum[1], sum[2], sum[3], high}};
}

}  // namespace tolvane::adx
