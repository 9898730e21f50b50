// Numbers are taken in groups of eight limbs. The sum of a group's products stays in registers for eight rows, each of
// which finishes one limb.
#include "crypto/bignum/limbs_x64.h"

#include <string.h>

namespace tolvane::x64 {

static constexpr size_t kGroup = 8;

namespace {

struct Rows {
  Limb factor[kGroup];  // what the rows multiply by
  Limb carry;           // 0 or 1, out of the last group
  Limb above;           // 0 or 1, out of the whole number
  Limb groups;          // of the other number, that are still to come
  Limb inverse;         // -1/m mod 2^64
};
static_assert(offsetof(Rows, carry) == 64 && offsetof(Rows, above) == 72 && offsetof(Rows, groups) == 80 &&
              offsetof(Rows, inverse) == 88);

}  // namespace

// clang-format off

// The sum lies in the registers r8 to r15, lowest limb first. It begins as eight limbs of t; each further group adds its
// own eight to what is left over above the finished limbs.
#define BEGIN                    \
  "movq 0(%[t]), %%r8\n"         \
  "movq 8(%[t]), %%r9\n"         \
  "movq 16(%[t]), %%r10\n"       \
  "movq 24(%[t]), %%r11\n"       \
  "movq 32(%[t]), %%r12\n"       \
  "movq 40(%[t]), %%r13\n"       \
  "movq 48(%[t]), %%r14\n"       \
  "movq 56(%[t]), %%r15\n"       \
  "movq $0, 64(%[rows])\n"

#define NEXT                     \
  "leaq 64(%[a]), %[a]\n"        \
  "leaq 64(%[t]), %[t]\n"        \
  "decq 80(%[rows])\n"           \
  "jz 2f\n"                      \
  "xorl %%ecx, %%ecx\n"          \
  "movq 64(%[rows]), %%rax\n"    \
  "negq %%rax\n"                 \
  "adcq 0(%[t]), %%r8\n"         \
  "adcq 8(%[t]), %%r9\n"         \
  "adcq 16(%[t]), %%r10\n"       \
  "adcq 24(%[t]), %%r11\n"       \
  "adcq 32(%[t]), %%r12\n"       \
  "adcq 40(%[t]), %%r13\n"       \
  "adcq 48(%[t]), %%r14\n"       \
  "adcq 56(%[t]), %%r15\n"       \
  "adcq %%rcx, %%rcx\n"          \
  "movq %%rcx, 64(%[rows])\n"

// The rest, the carry and `above` are added to the eight limbs behind the last group.
#define ADD_REST(at, limb)       \
  "adcxq " at "(%[t]), %%" limb "\n" \
  "adoxq %%rdx, %%" limb "\n"    \
  "movq %%" limb ", " at "(%[t])\n"
#define FINISH                   \
  "2:\n"                         \
  "xorl %%edx, %%edx\n"          \
  "movq $-1, %%rax\n"            \
  "adcxq 72(%[rows]), %%rax\n"   \
  "movq $-1, %%rax\n"            \
  "adoxq 64(%[rows]), %%rax\n"   /* both flags are set like their carries now */ \
  ADD_REST("0", "r8") ADD_REST("8", "r9") ADD_REST("16", "r10") ADD_REST("24", "r11")   \
  ADD_REST("32", "r12") ADD_REST("40", "r13") ADD_REST("48", "r14") ADD_REST("56", "r15") \
  "movl $0, %%eax\n"             \
  "adcxq %%rdx, %%rax\n"         \
  "adoxq %%rdx, %%rax\n"         /* one of the two at most */ \
  "movq %%rax, 72(%[rows])\n"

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
  "imulq 88(%[rows]), %%rdx\n"     \
  "movq %%rdx, " at "(%[rows])\n"   \
  ROW("", r0, __VA_ARGS__)

#define REGISTERS "rax", "rcx", "rdx", "r8", "r9", "r10", "r11", "r12", "r13", "r14", "r15", "cc", "memory"

// t += a * factor, for all groups of a, and the carry out of what lies above them.
static inline void multiplyRows(Rows& rows, const Limb* a, Limb* t, size_t groups) {
  rows.groups = groups;
  __asm__ volatile(
      BEGIN
      "1:\n"
      ROWS(MULTIPLY_ROW) NEXT
      "jmp 1b\n"
      FINISH
      : [a] "+r"(a), [t] "+r"(t) : [rows] "r"(&rows) : REGISTERS);
}

// The same with the factors that clear the lowest group of t.
static inline void reduceRows(Rows& rows, const Limb* m, Limb* t, size_t groups) {
  rows.groups = groups;
  __asm__ volatile(
      BEGIN ROWS(REDUCE_ROW)
      "1:\n"
      NEXT ROWS(MULTIPLY_ROW)
      "jmp 1b\n"
      FINISH
      : [a] "+r"(m), [t] "+r"(t) : [rows] "r"(&rows) : REGISTERS);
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

// Adds 0 or 1 to eight limbs that have room for it.
static inline void addCarry(Limb* t, Limb carry) {
  __asm__ volatile(
      "addq %[carry], 0(%[t])\n adcq $0, 8(%[t])\n adcq $0, 16(%[t])\n adcq $0, 24(%[t])\n"
      "adcq $0, 32(%[t])\n adcq $0, 40(%[t])\n adcq $0, 48(%[t])\n adcq $0, 56(%[t])\n"
      :
      : [t] "r"(t), [carry] "r"(carry)
      : "cc", "memory");
}

// r = mask ? a : r
static void select(Limb* r, Limb mask, const Limb* a, size_t n) {
  using Pair = Limb __attribute__((vector_size(16), aligned(8)));
  for (size_t i = 0; i < n; i += 2) {
    Pair& x = *reinterpret_cast<Pair*>(r + i);
    x ^= (x ^ *reinterpret_cast<const Pair*>(a + i)) & Pair{mask, mask};
  }
}

// r = t / 2^(64 n) mod m
static void reduce(Rows& rows, Limb* r, const Limb* m, Limb inverse, size_t n, Limb* t) {
  rows.inverse = inverse;
  rows.above = 0;
  for (size_t i = 0; i < n; i += kGroup) reduceRows(rows, m, t + i, n / kGroup);
  const Limb borrow = limbs::sub(r, t + n, m, n);
  select(r, limbs::maskIf(borrow & (rows.above ^ 1)), t + n, n);
}

void montgomeryMul(Limb* r, const Limb* a, const Limb* b, const Limb* m, Limb inverse, size_t n, Limb* t) {
  Rows rows;
  limbs::clear(t, 2 * n);
  for (size_t i = 0; i < n; i += kGroup) {
    memcpy(rows.factor, b + i, sizeof rows.factor);
    rows.above = 0;
    multiplyRows(rows, a, t + i, n / kGroup);
  }
  reduce(rows, r, m, inverse, n, t);
}

void montgomerySquare(Limb* r, const Limb* a, const Limb* m, Limb inverse, size_t n, Limb* t) {
  Rows rows;
  for (size_t i = 0; i < n; i += kGroup) crossProducts(a + i, t + 2 * i);
  rows.above = 0;
  for (size_t i = 0; i + kGroup < n; i += kGroup) {
    memcpy(rows.factor, a + i, sizeof rows.factor);
    multiplyRows(rows, a + i + kGroup, t + 2 * i + kGroup, (n - i) / kGroup - 1);
  }
  if (n > kGroup) addCarry(t + 2 * n - kGroup, rows.above);
  doubleAndAddSquares(a, t, n / kGroup);
  reduce(rows, r, m, inverse, n, t);
}

}  // namespace tolvane::x64
