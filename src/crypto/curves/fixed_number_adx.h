// Products of four limbs for processors with mulx, adcx and adox, which keep two chains of carries going at once.
// Constant time; any thread, after hasTwoCarryChains() said yes.
//
// A product in a field and its reduction are one piece of assembly: compilers would break the chains apart and move
// limbs to memory in between. It is volatile, or they would be free to run it ahead of that question.
#pragma once
#include "core/bytes/cpu.h"
#include "crypto/curves/fixed_number.h"

namespace tolvane::adx {

// Forms products of 64-bit limbs in registers and, where a field is known, reduces them in the
// same piece of assembly. multiply and square hand out all eight limbs of a product, low half and
// high half. The field versions put a reduction straight behind the same text and give back four
// limbs. For other moduli the row functions below do the reduction: Residue::reduce calls
// addRowAndShift once per limb on the low half, then adds the high half. The question here has to
// be answered first, since a processor without these instructions stops with an illegal
// instruction.
inline bool hasTwoCarryChains() { return cpuHas(kCpuBmi2 | kCpuAdx); }

// The pieces work on registers by name: r0 ... r7 for the long product, t and u for what is short-lived. a and b point
// to the factors, and are free once the product is there.

// clang-format off
#define TOLVANE_ADD_PRODUCT(limb, toLow, toHigh) \
  "mulx " limb ", %[t], %[u]\n\t"                \
  "adcx %[t], %[" toLow "]\n\t"                  \
  "adox %[u], %[" toHigh "]\n\t"

// b times rdx is added. The registers can be any; `top` is the new highest.
#define TOLVANE_ADD_ROW(r0, r1, r2, r3, top) \
  "xorl %k[" top "], %k[" top "]\n\t"        \
  TOLVANE_ADD_PRODUCT("(%[b])", r0, r1)      \
  TOLVANE_ADD_PRODUCT("8(%[b])", r1, r2)     \
  TOLVANE_ADD_PRODUCT("16(%[b])", r2, r3)    \
  TOLVANE_ADD_PRODUCT("24(%[b])", r3, top)   \
  "adcq $0, %[" top "]\n\t"

// Schoolbook product, one row for each limb of a. The first row fills r0 to r4 and needs a single
// chain, as nothing is there yet to add to. Each later row starts with an xor that clears its new
// top register and both carry flags; low halves then go along the carry flag and high halves along
// the overflow flag, one limb further up. mulx and movq leave the flags alone, so they may stand
// between the additions. The last adcq cannot wrap: four limbs plus a four-limb number times one
// limb stay below 2^320.
#define TOLVANE_MULTIPLY                                                          \
  "movq (%[a]), %%rdx\n\t"                                                        \
  "mulx (%[b]), %[r0], %[r1]\n\t"                                                 \
  "mulx 8(%[b]), %[t], %[r2]\n\taddq %[t], %[r1]\n\t"                             \
  "mulx 16(%[b]), %[t], %[r3]\n\tadcq %[t], %[r2]\n\t"                            \
  "mulx 24(%[b]), %[t], %[r4]\n\tadcq %[t], %[r3]\n\tadcq $0, %[r4]\n\t"          \
  "movq 8(%[a]), %%rdx\n\t" TOLVANE_ADD_ROW("r1", "r2", "r3", "r4", "r5")         \
  "movq 16(%[a]), %%rdx\n\t" TOLVANE_ADD_ROW("r2", "r3", "r4", "r5", "r6")        \
  "movq 24(%[a]), %%rdx\n\t" TOLVANE_ADD_ROW("r3", "r4", "r5", "r6", "r7")

// The products of two different limbs are doubled in one chain, while the other adds the squares.
#define TOLVANE_ADD_SQUARE(limb, low, high)                                      \
  "movq " limb ", %%rdx\n\tmulx %%rdx, %[t], %[u]\n\t"                           \
  "adcx %[" low "], %[" low "]\n\tadox %[t], %[" low "]\n\t"                     \
  "adcx %[" high "], %[" high "]\n\tadox %[u], %[" high "]\n\t"
// Ten multiplications instead of sixteen. The six products of different limbs come first, in an
// order that lets five of them share one chain from r2 to r6: a0 a1, a0 a2, a0 a3, a3 a1, a3 a2.
// Only a1 a2 needs a second pass, from r3 up. The xor then clears r7 and both flags for doubling
// and squares. For a = 2^64 + 1 the cross product leaves 1 in r1, doubling makes it 2, and the
// squares put 1 into r0 and r2, which is 2^128 + 2 * 2^64 + 1.
#define TOLVANE_SQUARE                                                           \
  "movq (%[a]), %%rdx\n\t"                                                       \
  "mulx 8(%[a]), %[r1], %[r2]\n\t"                                               \
  "mulx 16(%[a]), %[t], %[r3]\n\taddq %[t], %[r2]\n\t"                           \
  "mulx 24(%[a]), %[t], %[r4]\n\tadcq %[t], %[r3]\n\t"                           \
  "movq 24(%[a]), %%rdx\n\t"                                                     \
  "mulx 8(%[a]), %[t], %[r5]\n\tadcq %[t], %[r4]\n\t"                            \
  "mulx 16(%[a]), %[t], %[r6]\n\tadcq %[t], %[r5]\n\tadcq $0, %[r6]\n\t"         \
  "movq 8(%[a]), %%rdx\n\t"                                                      \
  "mulx 16(%[a]), %[t], %[u]\n\taddq %[t], %[r3]\n\tadcq %[u], %[r4]\n\t"        \
  "adcq $0, %[r5]\n\tadcq $0, %[r6]\n\t"                                         \
  "xorl %k[r7], %k[r7]\n\t"                                                      \
  "movq (%[a]), %%rdx\n\tmulx %%rdx, %[r0], %[u]\n\t"                            \
  "adcx %[r1], %[r1]\n\tadox %[u], %[r1]\n\t"                                    \
  TOLVANE_ADD_SQUARE("8(%[a])", "r2", "r3")                                      \
  TOLVANE_ADD_SQUARE("16(%[a])", "r4", "r5")                                     \
  TOLVANE_ADD_SQUARE("24(%[a])", "r6", "r7")

// Modulo 2^255 - 19: the upper half comes back 38 times. What is then above 2^255 comes back 19 times, which leaves a
// number little above 2^255.
#define TOLVANE_FOLD_25519                                                       \
  "movl $38, %%edx\n\txorl %k[a], %k[a]\n\t"                                     \
  TOLVANE_ADD_PRODUCT("%[r4]", "r0", "r1")                                       \
  TOLVANE_ADD_PRODUCT("%[r5]", "r1", "r2")                                       \
  TOLVANE_ADD_PRODUCT("%[r6]", "r2", "r3")                                       \
  TOLVANE_ADD_PRODUCT("%[r7]", "r3", "a")                                        \
  "adcq $0, %[a]\n\t"                                                            \
  "addq %[r3], %[r3]\n\tadcq %[a], %[a]\n\tshrq $1, %[r3]\n\t"                   \
  "leaq (%[a], %[a], 8), %[t]\n\tleaq (%[a], %[t], 2), %[t]\n\t"                 \
  "addq %[t], %[r0]\n\tadcq $0, %[r1]\n\tadcq $0, %[r2]\n\tadcq $0, %[r3]\n\t"

// One step of Montgomery's reduction modulo p = 2^256 - 2^224 + 2^192 + 2^96 - 1, of which r0 multiples are added. r0
// is gone then, and `top` is the new highest limb.
#define TOLVANE_REDUCE_STEP(r0, r1, r2, r3, top)                                 \
  "movq %[" r0 "], %%rdx\n\tmovq %[" r0 "], %[t]\n\t"                            \
  "shlq $32, %[t]\n\tshrq $32, %[" r0 "]\n\t"                                    \
  "mulx %[highest], %[u], %[" top "]\n\t"                                        \
  "addq %[t], %[" r1 "]\n\tadcq %[" r0 "], %[" r2 "]\n\t"                        \
  "adcq %[u], %[" r3 "]\n\tadcq $0, %[" top "]\n\t"
// At the end p is taken away, unless that borrows.
#define TOLVANE_REDUCE_P256                                                      \
  TOLVANE_REDUCE_STEP("r0", "r1", "r2", "r3", "a")                               \
  TOLVANE_REDUCE_STEP("r1", "r2", "r3", "a", "r0")                               \
  TOLVANE_REDUCE_STEP("r2", "r3", "a", "r0", "r1")                               \
  TOLVANE_REDUCE_STEP("r3", "a", "r0", "r1", "r2")                               \
  "xorl %%edx, %%edx\n\t"                                                        \
  "addq %[a], %[r4]\n\tadcq %[r0], %[r5]\n\tadcq %[r1], %[r6]\n\t"               \
  "adcq %[r2], %[r7]\n\tadcq $0, %%rdx\n\t"                                      \
  "movq %[r4], %[r0]\n\tmovq %[r5], %[r1]\n\tmovq %[r6], %[r2]\n\t"              \
  "movq %[r7], %[r3]\n\tmovl $0xffffffff, %k[t]\n\t"                             \
  "subq $-1, %[r0]\n\tsbbq %[t], %[r1]\n\tsbbq $0, %[r2]\n\t"                    \
  "sbbq %[highest], %[r3]\n\tsbbq $0, %%rdx\n\t"                                 \
  "cmovcq %[r4], %[r0]\n\tcmovcq %[r5], %[r1]\n\t"                               \
  "cmovcq %[r6], %[r2]\n\tcmovcq %[r7], %[r3]\n\t"
// clang-format on

#define TOLVANE_REGISTERS(r)                                                                              \
  [r0] "=&r"(r[0]), [r1] "=&r"(r[1]), [r2] "=&r"(r[2]), [r3] "=&r"(r[3]), [r4] "=&r"(r4), [r5] "=&r"(r5), \
      [r6] "=&r"(r6), [r7] "=&r"(r7), [t] "=&r"(t), [u] "=&r"(u)

// The full product, without any reduction, so the factors may be any four-limb numbers: even
// (2^256 - 1)^2 fits into eight limbs. The result is a local of its own, so x and y may be the
// same object.
[[gnu::always_inline]] inline WideProduct<4> multiply(const FixedNumber<4>& x, const FixedNumber<4>& y) {
  WideProduct<4> r;
  // The assembly's operand list asks for variables called r4 to r7. Here they are references to
  // the high half, so the asm's results land in r directly; the field versions use plain locals,
  // because the reduction consumes these limbs.
  Limb &r4 = r.high[0], &r5 = r.high[1], &r6 = r.high[2], &r7 = r.high[3], t, u;
  // The outputs are marked as written early, since r0 and others change while a and b are still
  // being read through; sharing a register would destroy a pointer. The compiler sees only two
  // addresses go in, so the memory clobber is what makes it finish pending stores to the limbs
  // before.
  __asm__ volatile(TOLVANE_MULTIPLY
                   : TOLVANE_REGISTERS(r.low)
                   : [a] "r"(x.limb), [b] "r"(y.limb)
                   : "rdx", "cc", "memory");
  return r;
}
// The same eight limbs as multiply(x, x), with fewer multiplications.
[[gnu::always_inline]] inline WideProduct<4> square(const FixedNumber<4>& x) {
  WideProduct<4> r;
  Limb &r4 = r.high[0], &r5 = r.high[1], &r6 = r.high[2], &r7 = r.high[3], t, u;
  // The pointer stays a plain input: the text reads through it up to the last square and leaves it
  // unchanged.
  __asm__ volatile(TOLVANE_SQUARE : TOLVANE_REGISTERS(r.low) : [a] "r"(x.limb) : "rdx", "cc", "memory");
  return r;
}

// The same with the reduction behind it.
#define TOLVANE_FIELD_PRODUCTS(Field, reduction)                                                                   \
  [[gnu::always_inline]] inline FixedNumber<4> multiply##Field(const FixedNumber<4>& x, const FixedNumber<4>& y) { \
    FixedNumber<4> r;                                                                                              \
    const Limb *a = x.limb, *b = y.limb;                                                                           \
    Limb r4, r5, r6, r7, t, u;                                                                                     \
    __asm__ volatile(TOLVANE_MULTIPLY reduction                                                                    \
                     : TOLVANE_REGISTERS(r), [a] "+&r"(a), [b] "+&r"(b)                                            \
                     : [highest] "m"(kHighestOfP256)                                                               \
                     : "rdx", "cc", "memory");                                                                     \
    return r;                                                                                                      \
  }                                                                                                                \
  [[gnu::always_inline]] inline FixedNumber<4> square##Field(const FixedNumber<4>& x) {                            \
    FixedNumber<4> r;                                                                                              \
    const Limb* a = x.limb;                                                                                        \
    Limb r4, r5, r6, r7, t, u;                                                                                     \
    __asm__ volatile(TOLVANE_SQUARE reduction                                                                      \
                     : TOLVANE_REGISTERS(r), [a] "+&r"(a)                                                          \
                     : [highest] "m"(kHighestOfP256)                                                               \
                     : "rdx", "cc", "memory");                                                                     \
    return r;                                                                                                      \
  }

// The top limb of p, 2^64 - 2^32 + 1. It sits in memory because neither mulx nor sbbq takes a
// 64-bit immediate. As p + 1 = 2^96 + 2^192 times this limb, adding r0 * p clears r0 and leaves r0
// * 2^32 to add from r1 on, and r0 times this limb from r3 on. For r0 = 1, r1 gets 2^32, r2 gets 0
// and r3 gets this constant. It must be declared before the functions below, which name it as an
// operand.
inline constexpr Limb kHighestOfP256 = 0xFFFFFFFF00000001;
// Both reductions reuse the register of a as a limb, hence the local pointer copies marked as read
// and written. For 25519 the first fold leaves at most 38 in a; with bit 255 moved in, that is at
// most 77, so at most 19 * 77 = 1463 is added at the end. The result fits four limbs but may still
// be p or more, so it is no canonical value. The P-256 version gives x * y / 2^256, and this is
// below p if both factors are.
TOLVANE_FIELD_PRODUCTS(25519, TOLVANE_FOLD_25519)
TOLVANE_FIELD_PRODUCTS(P256, TOLVANE_REDUCE_P256)

#undef TOLVANE_ADD_PRODUCT
#undef TOLVANE_ADD_ROW
#undef TOLVANE_MULTIPLY
#undef TOLVANE_ADD_SQUARE
#undef TOLVANE_SQUARE
#undef TOLVANE_FOLD_25519
#undef TOLVANE_REDUCE_STEP
#undef TOLVANE_REDUCE_P256
#undef TOLVANE_REGISTERS
#undef TOLVANE_FIELD_PRODUCTS

#define TOLVANE_ADD_TO_SUM(limb, toLow, toHigh) \
  "mulx " limb ", %[low], %[high]\n\tadcx %[low], " toLow "\n\tadox %[high], " toHigh "\n\t"

// sum += a * factor. The result is the limb above.
[[gnu::always_inline]] inline Limb addRow(FixedNumber<4>& sum, const FixedNumber<4>& a, Limb factor) {
  Limb top, low, high;
  // The sum's limbs have to stay first in the operand list, as the text calls them %0 to %3. The
  // factor is bound to rdx, where mulx looks for it. Every limb read is an operand, so no memory
  // clobber is needed.
  __asm__ volatile("xorl %k[top], %k[top]\n\t"                  //
                   TOLVANE_ADD_TO_SUM("%[a0]", "%0", "%1")      //
                   TOLVANE_ADD_TO_SUM("%[a1]", "%1", "%2")      //
                   TOLVANE_ADD_TO_SUM("%[a2]", "%2", "%3")      //
                   TOLVANE_ADD_TO_SUM("%[a3]", "%3", "%[top]")  //
                   "adcq $0, %[top]"
                   : "+&r"(sum[0]), "+&r"(sum[1]), "+&r"(sum[2]),
                     "+&r"(sum[3]), [top] "=&r"(top), [low] "=&r"(low), [high] "=&r"(high)
                   : [a0] "rm"(a[0]), [a1] "rm"(a[1]), [a2] "rm"(a[2]), [a3] "rm"(a[3]), "d"(factor)
                   : "cc");
  // Sum and top together are exact. With all limbs and the factor at 2^64 - 1 the total is 2^320 -
  // 2^64: sum[0] becomes 0, the other limbs and top are all ones.
  return top;
}

[[gnu::always_inline]] inline Limb addRow(FixedNumber<6>& sum, const FixedNumber<6>& a, Limb factor) {
  Limb top, low, high;
  // Sum, temporaries and rdx already take ten registers, so a comes as one pointer instead of six
  // operands. The extra "m" operand is not named in the text; it tells the compiler that the whole
  // of a is read.
  __asm__ volatile("xorl %k[top], %k[top]\n\t"                     //
                   TOLVANE_ADD_TO_SUM("(%[a])", "%0", "%1")        //
                   TOLVANE_ADD_TO_SUM("8(%[a])", "%1", "%2")       //
                   TOLVANE_ADD_TO_SUM("16(%[a])", "%2", "%3")      //
                   TOLVANE_ADD_TO_SUM("24(%[a])", "%3", "%4")      //
                   TOLVANE_ADD_TO_SUM("32(%[a])", "%4", "%5")      //
                   TOLVANE_ADD_TO_SUM("40(%[a])", "%5", "%[top]")  //
                   "adcq $0, %[top]"
                   : "+&r"(sum[0]), "+&r"(sum[1]), "+&r"(sum[2]), "+&r"(sum[3]), "+&r"(sum[4]),
                     "+&r"(sum[5]), [top] "=&r"(top), [low] "=&r"(low), [high] "=&r"(high)
                   : [a] "r"(&a), "m"(a), "d"(factor)
                   : "cc");
  return top;
}
#undef TOLVANE_ADD_TO_SUM

// sum = (sum + a * factor) / 2^64. The result is the remainder.
template <int N>
[[gnu::always_inline]] inline Limb addRowAndShift(FixedNumber<N>& sum, const FixedNumber<N>& a, Limb factor) {
  // The order of the two declarations matters: sum[0] has to be read after the row was added, and
  // before the shift overwrites it.
  const Limb top = addRow(sum, a, factor), lowest = sum[0];
  // Goes upwards, so that each limb is read before it is replaced.
  unrolled<N - 1>([&](auto i) { sum[i] = sum[i + 1]; });
  sum[N - 1] = top;
  // This is 0 if the factor was sum[0] times -1/a[0] modulo 2^64, as in Residue::reduce, which
  // therefore ignores it. With a[0] = 2^64 - 1 that factor is sum[0] itself: sum[0] + sum[0] *
  // (2^64 - 1) = sum[0] * 2^64, whose low limb is 0.
  return lowest;
}

}  // namespace tolvane::adx
