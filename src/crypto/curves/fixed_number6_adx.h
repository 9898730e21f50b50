// Products of six limbs, and the field of P-384, as fixed_number_adx.h has them for four. Twelve limbs don't fit into
// the registers at once: each goes to memory as soon as nothing more is added to it.
#pragma once
#include "crypto/curves/fixed_number_adx.h"

namespace tolvane::adx {

// clang-format off
#define TOLVANE_ADD_PRODUCT(limb, toLow, toHigh) \
  "mulx " limb ", %[t], %[u]\n\t"                \
  "adcx %[t], %[" toLow "]\n\t"                  \
  "adox %[u], %[" toHigh "]\n\t"

// b times one limb of a is added. The lowest limb is complete then, and `top` is the new highest.
#define TOLVANE_ADD_ROW(offset, r0, r1, r2, r3, r4, r5, top)              \
  "movq " offset "(%[a]), %%rdx\n\txorl %k[" top "], %k[" top "]\n\t"     \
  TOLVANE_ADD_PRODUCT("(%[b])", r0, r1)                                   \
  TOLVANE_ADD_PRODUCT("8(%[b])", r1, r2)                                  \
  TOLVANE_ADD_PRODUCT("16(%[b])", r2, r3)                                 \
  TOLVANE_ADD_PRODUCT("24(%[b])", r3, r4)                                 \
  TOLVANE_ADD_PRODUCT("32(%[b])", r4, r5)                                 \
  TOLVANE_ADD_PRODUCT("40(%[b])", r5, top)                                \
  "adcq $0, %[" top "]\n\tmovq %[" r0 "], " offset "(%[out])\n\t"

[[gnu::always_inline]] inline WideProduct<6> multiply(const FixedNumber<6>& a, const FixedNumber<6>& b) {
  WideProduct<6> out;
  Limb r0, r1, r2, r3, r4, r5, r6, t, u;
  __asm__ volatile(
      "movq (%[a]), %%rdx\n\t"
      "mulx (%[b]), %[t], %[r1]\n\tmovq %[t], (%[out])\n\t"
      "mulx 8(%[b]), %[t], %[r2]\n\taddq %[t], %[r1]\n\t"
      "mulx 16(%[b]), %[t], %[r3]\n\tadcq %[t], %[r2]\n\t"
      "mulx 24(%[b]), %[t], %[r4]\n\tadcq %[t], %[r3]\n\t"
      "mulx 32(%[b]), %[t], %[r5]\n\tadcq %[t], %[r4]\n\t"
      "mulx 40(%[b]), %[t], %[r6]\n\tadcq %[t], %[r5]\n\tadcq $0, %[r6]\n\t"
      TOLVANE_ADD_ROW("8", "r1", "r2", "r3", "r4", "r5", "r6", "r0")
      TOLVANE_ADD_ROW("16", "r2", "r3", "r4", "r5", "r6", "r0", "r1")
      TOLVANE_ADD_ROW("24", "r3", "r4", "r5", "r6", "r0", "r1", "r2")
      TOLVANE_ADD_ROW("32", "r4", "r5", "r6", "r0", "r1", "r2", "r3")
      TOLVANE_ADD_ROW("40", "r5", "r6", "r0", "r1", "r2", "r3", "r4")
      "movq %[r6], 48(%[out])\n\tmovq %[r0], 56(%[out])\n\tmovq %[r1], 64(%[out])\n\t"
      "movq %[r2], 72(%[out])\n\tmovq %[r3], 80(%[out])\n\tmovq %[r4], 88(%[out])"
      : [r0] "=&r"(r0), [r1] "=&r"(r1), [r2] "=&r"(r2), [r3] "=&r"(r3), [r4] "=&r"(r4), [r5] "=&r"(r5),
        [r6] "=&r"(r6), [t] "=&r"(t), [u] "=&r"(u)
      : [a] "r"(&a), [b] "r"(&b), [out] "r"(&out)
      : "rdx", "cc", "memory");
  return out;
}

// The products of two different limbs come first. Then they are doubled in one chain, while the other adds the squares.
#define TOLVANE_DOUBLE_AND_ADD(offset, square) \
  "movq " offset "(%[out]), %%rdx\n\t"         \
  "adcx %%rdx, %%rdx\n\t"                      \
  "adox %[" square "], %%rdx\n\t"              \
  "movq %%rdx, " offset "(%[out])\n\t"
#define TOLVANE_ADD_SQUARE(limb, low, high)                     \
  "movq " limb "(%[a]), %%rdx\n\tmulx %%rdx, %[t], %[u]\n\t"    \
  TOLVANE_DOUBLE_AND_ADD(low, "t")                              \
  TOLVANE_DOUBLE_AND_ADD(high, "u")

[[gnu::always_inline]] inline WideProduct<6> square(const FixedNumber<6>& a) {
  WideProduct<6> out;
  Limb r1, r2, r3, r4, r5, r6, t, u;
  __asm__ volatile(
      "movq (%[a]), %%rdx\n\t"
      "mulx 8(%[a]), %[r1], %[r2]\n\tmovq %[r1], 8(%[out])\n\t"
      "mulx 16(%[a]), %[t], %[r3]\n\taddq %[t], %[r2]\n\tmovq %[r2], 16(%[out])\n\t"
      "mulx 24(%[a]), %[t], %[r4]\n\tadcq %[t], %[r3]\n\t"
      "mulx 32(%[a]), %[t], %[r5]\n\tadcq %[t], %[r4]\n\t"
      "mulx 40(%[a]), %[t], %[r6]\n\tadcq %[t], %[r5]\n\tadcq $0, %[r6]\n\t"
      "movq 8(%[a]), %%rdx\n\txorl %k[r1], %k[r1]\n\t"
      TOLVANE_ADD_PRODUCT("16(%[a])", "r3", "r4") "movq %[r3], 24(%[out])\n\t"
      TOLVANE_ADD_PRODUCT("24(%[a])", "r4", "r5") "movq %[r4], 32(%[out])\n\t"
      TOLVANE_ADD_PRODUCT("32(%[a])", "r5", "r6")
      TOLVANE_ADD_PRODUCT("40(%[a])", "r6", "r1") "adcq $0, %[r1]\n\t"
      "movq 16(%[a]), %%rdx\n\txorl %k[r2], %k[r2]\n\t"
      TOLVANE_ADD_PRODUCT("24(%[a])", "r5", "r6") "movq %[r5], 40(%[out])\n\t"
      TOLVANE_ADD_PRODUCT("32(%[a])", "r6", "r1") "movq %[r6], 48(%[out])\n\t"
      TOLVANE_ADD_PRODUCT("40(%[a])", "r1", "r2") "adcq $0, %[r2]\n\t"
      "movq 24(%[a]), %%rdx\n\txorl %k[r3], %k[r3]\n\t"
      TOLVANE_ADD_PRODUCT("32(%[a])", "r1", "r2") "movq %[r1], 56(%[out])\n\t"
      TOLVANE_ADD_PRODUCT("40(%[a])", "r2", "r3") "adcq $0, %[r3]\n\tmovq %[r2], 64(%[out])\n\t"
      "movq 32(%[a]), %%rdx\n\tmulx 40(%[a]), %[t], %[u]\n\t"
      "addq %[t], %[r3]\n\tadcq $0, %[u]\n\tmovq %[r3], 72(%[out])\n\tmovq %[u], 80(%[out])\n\t"
      "xorl %k[r1], %k[r1]\n\tmovq %[r1], 88(%[out])\n\t"
      "movq (%[a]), %%rdx\n\tmulx %%rdx, %[t], %[u]\n\tmovq %[t], (%[out])\n\t" TOLVANE_DOUBLE_AND_ADD("8", "u")
      TOLVANE_ADD_SQUARE("8", "16", "24")
      TOLVANE_ADD_SQUARE("16", "32", "40")
      TOLVANE_ADD_SQUARE("24", "48", "56")
      TOLVANE_ADD_SQUARE("32", "64", "72")
      TOLVANE_ADD_SQUARE("40", "80", "88")
      : [r1] "=&r"(r1), [r2] "=&r"(r2), [r3] "=&r"(r3), [r4] "=&r"(r4), [r5] "=&r"(r5), [r6] "=&r"(r6), [t] "=&r"(t),
        [u] "=&r"(u)
      : [a] "r"(&a), [out] "r"(&out)
      : "rdx", "cc", "memory");
  return out;
}

// Montgomery's reduction modulo p = 2^384 - c with c = 2^128 + 2^96 - 2^32 + 1. A step adds k p, with k = r0 + 2^32 r0
// so that r0 becomes 0: it takes k c away and puts k on top, in the place of r0. What r3 borrows from r4 is left to the
// next step. All that the next r0 has to wait for are five short instructions.
#define TOLVANE_REDUCE_STEP(r0, r1, r2, r3)                                      \
  "movq %[" r0 "], %[t]\n\tshlq $32, %[t]\n\t"                                   \
  "movq %[" r0 "], %%rdx\n\taddq %[t], %%rdx\n\t"                                \
  "shrxq %[by32], %%rdx, %[u]\n\tsbbq %[u], %[t]\n\tsbbq $0, %[u]\n\t"           \
  "addq %%rdx, %[u]\n\tadcq $0, %[borrow]\n\t"                                   \
  "subq %[t], %[" r1 "]\n\tsbbq %[u], %[" r2 "]\n\tsbbq %[borrow], %[" r3 "]\n\t" \
  "movl $0, %k[borrow]\n\tadcq $0, %[borrow]\n\t"                                \
  "movq %%rdx, %[" r0 "]\n\t"

[[gnu::always_inline]] inline FixedNumber<6> reduceP384(const WideProduct<6>& product) {
  FixedNumber<6> r, sum;
  unrolled<6>([&](auto i) { r[i] = product.low[i]; });  // a wider copy would have to wait for the narrow stores
  Limb t, u, borrow = 0;
  __asm__ volatile(
      TOLVANE_REDUCE_STEP("r0", "r1", "r2", "r3")
      TOLVANE_REDUCE_STEP("r1", "r2", "r3", "r4")
      TOLVANE_REDUCE_STEP("r2", "r3", "r4", "r5")
      TOLVANE_REDUCE_STEP("r3", "r4", "r5", "r0")
      TOLVANE_REDUCE_STEP("r4", "r5", "r0", "r1")
      TOLVANE_REDUCE_STEP("r5", "r0", "r1", "r2")
      "subq %[borrow], %[r3]\n\tsbbq $0, %[r4]\n\tsbbq $0, %[r5]\n\t"
      "xorl %k[t], %k[t]\n\t"
      "addq (%[high]), %[r0]\n\tadcq 8(%[high]), %[r1]\n\tadcq 16(%[high]), %[r2]\n\t"
      "adcq 24(%[high]), %[r3]\n\tadcq 32(%[high]), %[r4]\n\tadcq 40(%[high]), %[r5]\n\tadcq $0, %[t]\n\t"
      // p is taken away, unless that borrows.
      "movq %[r0], (%[sum])\n\tmovq %[r1], 8(%[sum])\n\tmovq %[r2], 16(%[sum])\n\t"
      "movq %[r3], 24(%[sum])\n\tmovq %[r4], 32(%[sum])\n\tmovq %[r5], 40(%[sum])\n\t"
      "movl $0xffffffff, %k[u]\n\t"
      "subq %[u], %[r0]\n\tnotq %[u]\n\tsbbq %[u], %[r1]\n\tsbbq $-2, %[r2]\n\tsbbq $-1, %[r3]\n\t"
      "sbbq $-1, %[r4]\n\tsbbq $-1, %[r5]\n\tsbbq $0, %[t]\n\t"
      "cmovcq (%[sum]), %[r0]\n\tcmovcq 8(%[sum]), %[r1]\n\tcmovcq 16(%[sum]), %[r2]\n\t"
      "cmovcq 24(%[sum]), %[r3]\n\tcmovcq 32(%[sum]), %[r4]\n\tcmovcq 40(%[sum]), %[r5]"
      : [r0] "+&r"(r[0]), [r1] "+&r"(r[1]), [r2] "+&r"(r[2]), [r3] "+&r"(r[3]), [r4] "+&r"(r[4]), [r5] "+&r"(r[5]),
        [t] "=&r"(t), [u] "=&r"(u), [borrow] "+&r"(borrow)
      : [high] "r"(&product.high), [sum] "r"(&sum), [by32] "r"(Limb(32))
      : "rdx", "cc", "memory");
  return r;
}

// clang-format on

#undef TOLVANE_ADD_PRODUCT
#undef TOLVANE_ADD_ROW
#undef TOLVANE_DOUBLE_AND_ADD
#undef TOLVANE_ADD_SQUARE
#undef TOLVANE_REDUCE_STEP

}  // namespace tolvane::adx
