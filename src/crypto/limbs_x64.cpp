// Numbers are taken in groups of eight limbs. The sum of a group's products stays in registers for eight rows, each of
// which finishes one limb.
#include "crypto/limbs_x64.h"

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

// Adds what the group before left over: the registers r8 to r15 hold the sum, lowest limb first.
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

#define STEP(at, low, high) \
  "mulxq " at               \
  "(%[a]), %%rax, %%rcx\n"  \
  "adcxq %%rax, %%" low     \
  "\n"                      \
  "adoxq %%rcx, %%" high "\n"

// One row: the sum += a * rdx. Its lowest limb, in r0, is finished, and r0 becomes the highest one.
#define ROW(finish, r0, r1, r2, r3, r4, r5, r6, r7) \
  "xorl %%eax, %%eax\n" STEP("0", r0, r1) finish "movl $0, %%" r0 "d\n" STEP("8", r1, r2)        \
      STEP("16", r2, r3) STEP("24", r3, r4) STEP("32", r4, r5) STEP("40", r5, r6) STEP("48", r6, r7) \
          STEP("56", r7, r0) "movl $0, %%eax\n"                                                  \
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

#define MULTIPLY_ROW(at, r0, ...) "movq " at "(%[rows]), %%rdx\n" ROW("movq %%" r0 ", " at "(%[t])\n", r0, __VA_ARGS__)

#define REDUCE_ROW(at, r0, ...) \
  "movq %%" r0                  \
  ", %%rdx\n"                   \
  "imulq 136(%[rows]), %%rdx\n" \
  "movq %%rdx, " at "(%[rows])\n" ROW("", r0, __VA_ARGS__)

#define REGISTERS "rax", "rcx", "rdx", "r8", "r9", "r10", "r11", "r12", "r13", "r14", "r15", "cc", "memory"

// t += a * factor, for one group of each.
static inline void multiplyGroup(Rows& rows, const Limb* a, Limb* t) {
  __asm__ volatile(LOAD ROWS(MULTIPLY_ROW) STORE : : [rows] "r"(&rows), [a] "r"(a), [t] "r"(t) : REGISTERS);
}

// Finds the factors with which the group of m clears that of t.
static inline void reduceGroup(Rows& rows, const Limb* a, const Limb* t) {
  __asm__ volatile(LOAD ROWS(REDUCE_ROW) STORE : : [rows] "r"(&rows), [a] "r"(a), [t] "r"(t) : REGISTERS);
}

// t[0..8] += high + carry, and the carry out of it.
static Limb finishRows(Rows& rows, Limb* t, Limb carry) {
  Limb top = rows.carry;
  for (size_t i = 0; i < kGroup; ++i) {
    const unsigned __int128 sum = (unsigned __int128)(rows.high[i]) + t[i] + carry + top;
    t[i] = Limb(sum);
    carry = Limb(sum >> 64);
    top = 0;
  }
  return carry;
}

void montgomeryMul(Limb* r, const Limb* a, const Limb* b, const Limb* m, Limb inverse, size_t n, Limb* t) {
  Rows rows;
  limbs::clear(t, 2 * n);
  for (size_t i = 0; i < n; i += kGroup) {
    memset(&rows.high, 0, sizeof rows.high);
    rows.carry = 0;
    memcpy(rows.factor, b + i, sizeof rows.factor);
    for (size_t j = 0; j < n; j += kGroup) multiplyGroup(rows, a + j, t + i + j);
    finishRows(rows, t + i + n, 0);
  }
  rows.inverse = inverse;
  Limb above = 0;
  for (size_t i = 0; i < n; i += kGroup) {
    memset(&rows.high, 0, sizeof rows.high);
    rows.carry = 0;
    reduceGroup(rows, m, t + i);
    for (size_t j = kGroup; j < n; j += kGroup) multiplyGroup(rows, m + j, t + i + j);
    above = finishRows(rows, t + i + n, above);
  }
  const Limb borrow = limbs::sub(r, t + n, m, n);
  limbs::select(r, limbs::maskIf(borrow & (above ^ 1)), t + n, r, n);
}

}  // namespace tolvane::x64
