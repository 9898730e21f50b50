// Numbers are taken in groups of eight limbs. The sum of a group's products stays in registers for eight rows, each of
// which finishes one limb.
#include "crypto/bignum/limbs_x64.h"

#include <string.h>

namespace tolvane::x64 {

static constexpr size_t kGroup = 8;

namespace {

struct Rows {
  Limb factor[kGroup];  // what the rows multiply by
  Limb high[kGroup];    // the sum above the finished limbs
  Limb carry;           // 0 or 1, above `high`
  Limb inverse;         // -1/m mod 2^64
};
static_assert(offsetof(Rows, high) == 64 && offsetof(Rows, carry) == 128 && offsetof(Rows, inverse) == 136);

}  // namespace

// clang-format off

// The sum lies in the registers r8 to r15, lowest limb first. It begins as what the group before left over, plus eight
// limbs of t.
#define LOAD                   \
  "movq 64(%[rows]), %%r8\n"   \
  "movq 72(%[rows]), %%r9\n"   \
  "movq 80(%[rows]), %%r10\n"  \
  "movq 88(%[rows]), %%r11\n"  \
  "movq 96(%[rows]), %%r12\n"  \
  "movq 104(%[rows]), %%r13\n" \
  "movq 112(%[rows]), %%r14\n" \
  "movq 120(%[rows]), %%r15\n" \
  "xorl %%ecx, %%ecx\n"        \
  "movq 128(%[rows]), %%rax\n" \
  "negq %%rax\n"               \
  "adcq 0(%[t]), %%r8\n"       \
  "adcq 8(%[t]), %%r9\n"       \
  "adcq 16(%[t]), %%r10\n"     \
  "adcq 24(%[t]), %%r11\n"     \
  "adcq 32(%[t]), %%r12\n"     \
  "adcq 40(%[t]), %%r13\n"     \
  "adcq 48(%[t]), %%r14\n"     \
  "adcq 56(%[t]), %%r15\n"     \
  "adcq %%rcx, %%rcx\n"        \
  "movq %%rcx, 128(%[rows])\n"

#define STORE                  \
  "movq %%r8, 64(%[rows])\n"   \
  "movq %%r9, 72(%[rows])\n"   \
  "movq %%r10, 80(%[rows])\n"  \
  "movq %%r11, 88(%[rows])\n"  \
  "movq %%r12, 96(%[rows])\n"  \
  "movq %%r13, 104(%[rows])\n" \
  "movq %%r14, 112(%[rows])\n" \
  "movq %%r15, 120(%[rows])\n"

#define STEP(at, low, high)            \
  "mulxq " at "(%[a]), %%rax, %%rcx\n" \
  "adcxq %%rax, %%" low "\n"           \
  "adoxq %%rcx, %%" high "\n"

// One row: the sum += a * rdx. Its lowest limb, in r0, is finished, and r0 becomes the highest one.
#define ROW(finish, r0, r1, r2, r3, r4, r5, r6, r7)                                         \
  "xorl %%eax, %%eax\n"                                                                     \
  STEP("0", r0, r1)                                                                         \
  finish                                                                                    \
  "movl $0, %%" r0 "d\n"                                                                    \
  STEP("8", r1, r2) STEP("16", r2, r3) STEP("24", r3, r4) STEP("32", r4, r5)                \
  STEP("40", r5, r6) STEP("48", r6, r7) STEP("56", r7, r0)                                  \
  "movl $0, %%eax\n"                                                                        \
  "adcxq %%rax, %%" r0 "\n"

#define ROWS(R)                                                 \
  R("0", "r8", "r9", "r10", "r11", "r12", "r13", "r14", "r15")  \
  R("8", "r9", "r10", "r11", "r12", "r13", "r14", "r15", "r8")  \
  R("16", "r10", "r11", "r12", "r13", "r14", "r15", "r8", "r9") \
  R("24", "r11", "r12", "r13", "r14", "r15", "r8", "r9", "r10") \
  R("32", "r12", "r13", "r14", "r15", "r8", "r9", "r10", "r11") \
  R("40", "r13", "r14", "r15", "r8", "r9", "r10", "r11", "r12") \
  R("48", "r14", "r15", "r8", "r9", "r10", "r11", "r12", "r13") \
  R("56", "r15", "r8", "r9", "r10", "r11", "r12", "r13", "r14")

#define MULTIPLY_ROW(at, r0, ...)   \
  "movq " at "(%[rows]), %%rdx\n"   \
  ROW("movq %%" r0 ", " at "(%[t])\n", r0, __VA_ARGS__)

#define REDUCE_ROW(at, r0, ...)     \
  "movq %%" r0 ", %%rdx\n"          \
  "imulq 136(%[rows]), %%rdx\n"     \
  "movq %%rdx, " at "(%[rows])\n"   \
  ROW("", r0, __VA_ARGS__)

#define REGISTERS "rax", "rcx", "rdx", "r8", "r9", "r10", "r11", "r12", "r13", "r14", "r15", "cc", "memory"

// t += a * factor, for one group of each.
static inline void multiplyGroup(Rows& rows, const Limb* a, Limb* t) {
  __asm__ volatile(LOAD ROWS(MULTIPLY_ROW) STORE : : [rows] "r"(&rows), [a] "r"(a), [t] "r"(t) : REGISTERS);
}

// Finds the factors with which the group of m clears that of t.
static inline void reduceGroup(Rows& rows, const Limb* a, const Limb* t) {
  __asm__ volatile(LOAD ROWS(REDUCE_ROW) STORE : : [rows] "r"(&rows), [a] "r"(a), [t] "r"(t) : REGISTERS);
}

// Adds high, carry and `above` (0 or 1) to the eight limbs at t, and gives the carry out of them.
static inline Limb finishRows(const Rows& rows, Limb* t, Limb above) {
#define FINISH(at, limb)                  \
  "movq " at "(%[t]), %%rax\n"            \
  "adcxq " limb "(%[rows]), %%rax\n"      \
  "adoxq %%rdx, %%rax\n"                  \
  "movq %%rax, " at "(%[t])\n"
  Limb carry;
  __asm__ volatile(
      "xorl %%edx, %%edx\n"
      "movq $-1, %%rax\n"
      "adcxq %[above], %%rax\n"
      "movq $-1, %%rax\n"
      "adoxq 128(%[rows]), %%rax\n"  // both flags are set like their carries now
      FINISH("0", "64") FINISH("8", "72") FINISH("16", "80") FINISH("24", "88")
      FINISH("32", "96") FINISH("40", "104") FINISH("48", "112") FINISH("56", "120")
      "movl $0, %%eax\n"
      "adcxq %%rdx, %%rax\n"
      "adoxq %%rdx, %%rax\n"  // one of the two at most
      : "=&a"(carry)
      : [rows] "r"(&rows), [t] "r"(t), [above] "r"(above)
      : "rdx", "cc", "memory");
#undef FINISH
  return carry;
}

// The products of different limbs of a group, each once: 16 limbs at t. Every row finishes two of them.
static inline void crossProducts(const Limb* a, Limb* t) {
#define FROM(at) "movq " at "(%[a]), %%rdx\n" "xorl %%eax, %%eax\n"
#define TO(r0, at0, r1, at1)                                        \
  "movq %%" r0 ", " at0 "(%[t])\n" "movq %%" r1 ", " at1 "(%[t])\n" \
  "movl $0, %%" r0 "d\n" "movl $0, %%" r1 "d\n"
#define END(top) "movl $0, %%eax\n" "adcxq %%rax, %%" top "\n"
  __asm__ volatile(
      "xorl %%r8d, %%r8d\n xorl %%r9d, %%r9d\n xorl %%r10d, %%r10d\n xorl %%r11d, %%r11d\n"
      "xorl %%r12d, %%r12d\n xorl %%r13d, %%r13d\n xorl %%r14d, %%r14d\n xorl %%r15d, %%r15d\n"
      "movq %%r8, 0(%[t])\n movq %%r8, 120(%[t])\n"
      FROM("0") STEP("8", "r8", "r9") STEP("16", "r9", "r10") STEP("24", "r10", "r11") STEP("32", "r11", "r12")
      STEP("40", "r12", "r13") STEP("48", "r13", "r14") STEP("56", "r14", "r15") END("r15")
      TO("r8", "8", "r9", "16")
      FROM("8") STEP("16", "r10", "r11") STEP("24", "r11", "r12") STEP("32", "r12", "r13") STEP("40", "r13", "r14")
      STEP("48", "r14", "r15") STEP("56", "r15", "r8") END("r8")
      TO("r10", "24", "r11", "32")
      FROM("16") STEP("24", "r12", "r13") STEP("32", "r13", "r14") STEP("40", "r14", "r15") STEP("48", "r15", "r8")
      STEP("56", "r8", "r9") END("r9")
      TO("r12", "40", "r13", "48")
      FROM("24") STEP("32", "r14", "r15") STEP("40", "r15", "r8") STEP("48", "r8", "r9") STEP("56", "r9", "r10")
      END("r10")
      TO("r14", "56", "r15", "64")
      FROM("32") STEP("40", "r8", "r9") STEP("48", "r9", "r10") STEP("56", "r10", "r11") END("r11")
      TO("r8", "72", "r9", "80")
      FROM("40") STEP("48", "r10", "r11") STEP("56", "r11", "r12") END("r12")
      TO("r10", "88", "r11", "96")
      FROM("48") STEP("56", "r12", "r13") END("r13")
      TO("r12", "104", "r13", "112")
      : : [a] "r"(a), [t] "r"(t) : REGISTERS);
#undef FROM
#undef TO
#undef END
}

// t = 2 t + the square of each limb of a, for `groups` groups. The loop is counted without touching the carries.
static inline void doubleAndAddSquares(const Limb* a, Limb* t, size_t groups) {
#define PAIR(at, t0, t1)                                                  \
  "movq " at "(%[a]), %%rdx\n"                                            \
  "mulxq %%rdx, %%rax, %%rdx\n"                                           \
  "movq " t0 "(%[t]), %%r8\n" "movq " t1 "(%[t]), %%r9\n"                 \
  "adcxq %%r8, %%r8\n" "adoxq %%rax, %%r8\n"                              \
  "adcxq %%r9, %%r9\n" "adoxq %%rdx, %%r9\n"                              \
  "movq %%r8, " t0 "(%[t])\n" "movq %%r9, " t1 "(%[t])\n"
  __asm__ volatile(
      "xorl %%eax, %%eax\n"
      "1:\n"
      PAIR("0", "0", "8") PAIR("8", "16", "24") PAIR("16", "32", "40") PAIR("24", "48", "56")
      PAIR("32", "64", "72") PAIR("40", "80", "88") PAIR("48", "96", "104") PAIR("56", "112", "120")
      "leaq 64(%[a]), %[a]\n"
      "leaq 128(%[t]), %[t]\n"
      "leaq -1(%%rcx), %%rcx\n"
      "jrcxz 2f\n"
      "jmp 1b\n"
      "2:\n"
      : [a] "+r"(a), [t] "+r"(t), "+c"(groups) : : "rax", "rdx", "r8", "r9", "cc", "memory");
#undef PAIR
}

// clang-format on

static void beginRows(Rows& rows, const Limb* factor) {
  memset(rows.high, 0, sizeof rows.high);
  rows.carry = 0;
  if (factor) memcpy(rows.factor, factor, sizeof rows.factor);
}

// r = t / 2^(64 n) mod m
static void reduce(Rows& rows, Limb* r, const Limb* m, Limb inverse, size_t n, Limb* t) {
  rows.inverse = inverse;
  Limb above = 0;
  for (size_t i = 0; i < n; i += kGroup) {
    beginRows(rows, nullptr);
    reduceGroup(rows, m, t + i);
    for (size_t j = kGroup; j < n; j += kGroup) multiplyGroup(rows, m + j, t + i + j);
    above = finishRows(rows, t + i + n, above);
  }
  const Limb borrow = limbs::sub(r, t + n, m, n);
  limbs::select(r, limbs::maskIf(borrow & (above ^ 1)), t + n, r, n);
}

void montgomeryMul(Limb* r, const Limb* a, const Limb* b, const Limb* m, Limb inverse, size_t n, Limb* t) {
  Rows rows;
  limbs::clear(t, 2 * n);
  for (size_t i = 0; i < n; i += kGroup) {
    beginRows(rows, b + i);
    for (size_t j = 0; j < n; j += kGroup) multiplyGroup(rows, a + j, t + i + j);
    finishRows(rows, t + i + n, 0);
  }
  reduce(rows, r, m, inverse, n, t);
}

void montgomerySquare(Limb* r, const Limb* a, const Limb* m, Limb inverse, size_t n, Limb* t) {
  Rows rows;
  for (size_t i = 0; i < n; i += kGroup) crossProducts(a + i, t + 2 * i);
  Limb above = 0;
  for (size_t i = 0; i + kGroup < n; i += kGroup) {
    beginRows(rows, a + i);
    for (size_t j = i + kGroup; j < n; j += kGroup) multiplyGroup(rows, a + j, t + i + j);
    above = finishRows(rows, t + i + n, above);
  }
  for (size_t i = 2 * n - kGroup; i < 2 * n; ++i) {
    t[i] += above;
    above &= limbs::maskIfZero(t[i]);
  }
  doubleAndAddSquares(a, t, n / kGroup);
  reduce(rows, r, m, inverse, n, t);
}

}  // namespace tolvane::x64
