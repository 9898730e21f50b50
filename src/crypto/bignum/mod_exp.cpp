/*
 * Computes powers modulo an odd number with Montgomery products, which divide by R = 2^(64 n)
 * instead of by m. Setting up a Montgomery object yields -1/m and R^2 mod m; entering multiplies
 * by R^2, so that later products keep one factor R, and leaving takes it off. Secret exponents go
 * through fixed windows and a table read in full, public ones through sliding windows. The
 * products of one object share the buffer m_t, so one must end before the next begins. The
 * functions at the end prefer the IFMA code where length and processor allow it.
 */
#include "crypto/bignum/mod_exp.h"

#include <string.h>

#include <type_traits>

#include "core/bytes/cpu.h"
#include "crypto/bignum/digits.h"
#include "crypto/bignum/limbs_ifma.h"
#include "crypto/bignum/limbs_x64.h"

namespace tolvane {

using limbs::bitsAt;
using limbs::Scratch;
using Wide = unsigned __int128;

// r = a * b / 2^(64 n) mod m. Each round adds one limb's row of the product and the multiple of m that clears the
// lowest limb. t has 2 n limbs; r may be a or b.
static void montgomeryMul(Limb* r, const Limb* a, const Limb* b, const Limb* m, Limb inverse, size_t n, Limb* t) {
  if (n % 8 == 0 && cpuHas(kCpuBmi2 | kCpuAdx)) {
    return a == b ? x64::montgomerySquare(r, a, m, inverse, n, t) : x64::montgomeryMul(r, a, b, m, inverse, n, t);
  }
  limbs::clear(t, n + 1);
  for (size_t i = 0; i < n; ++i) {
    const Limb factor = b[i];
    Wide product = Wide(a[0]) * factor + t[0];
    // Since inverse is -1/m[0], adding m[0] * u makes the lowest limb zero. That limb is dropped,
    // which is why the inner loop stores one place lower.
    const Limb u = Limb(product) * inverse;
    Wide cleared = Wide(m[0]) * u + Limb(product);
    for (size_t j = 1; j < n; ++j) {
      // This cannot overflow: (2^64 - 1)^2 + 2 (2^64 - 1) is exactly 2^128 - 1.
      product = Wide(a[j]) * factor + t[j] + Limb(product >> 64);
      cleared = Wide(m[j]) * u + Limb(product) + Limb(cleared >> 64);
      t[j - 1] = Limb(cleared);
    }
    const Wide top = Wide(t[n]) + Limb(product >> 64) + Limb(cleared >> 64);
    t[n - 1] = Limb(top);
    t[n] = Limb(top >> 64);
  }
  // For a * b < m * 2^(64 n), t is below 2 m, so one subtraction is enough. t is kept only if that
  // borrows and t[n] is 0. r is first written here, after the last read of a and b.
  const Limb borrow = limbs::sub(r, t, m, n);
  limbs::select(r, limbs::maskIf(borrow & (t[n] ^ 1)), t, r, n);
}

Limb negativeInverse(Limb m) {  // each round doubles the number of right bits
  // An odd m has m * m = 1 mod 8, so m is its own inverse in 3 bits. Five rounds make that 6, 12,
  // 24, 48 and 96, enough for 64.
  Limb x = m;
  for (int i = 0; i < 5; ++i) x *= 2 - m * x;
  return 0 - x;
}

bool powerOfTwoMod(Limb* r, size_t exponent, const Limb* m, size_t n, ModulusKind kind) {
  const size_t bits = limbs::bitLength(m, n);
  if (kind == kPublicModulus && bits > 64 * (n - 1)) {
    Scratch power(exponent / 64 + 1);
    // Only one limb is set; the others must be zero already, as Scratch hands them out.
    if (power.data()) power.data()[exponent / 64] = Limb(1) << (exponent % 64);
    return power.data() && limbs::divide(nullptr, r, power.data(), exponent / 64 + 1, m, n);
  }
  // Starts from the largest power of two below m, doubles it up to R times a small power, and squares from there on.
  Scratch scratch(2 * n);
  if (!scratch.data()) return false;
  // For n = 32 and exponent 4096, wanted is 2048 and shift becomes 6. The doublings reach R *
  // 2^32, and six Montgomery squarings double the 32 up to 2048.
  const size_t wanted = exponent - 64 * n;
  size_t shift = 0;
  while (wanted >> shift >= 64) ++shift;
  size_t doublings = 64 * n - (bits - 1) + (wanted >> shift);
  limbs::clear(r, n);
  // For m = 1 the start stays 0, as 2^0 would not be below m.
  if (bits > 1) r[(bits - 1) / 64] = Limb(1) << ((bits - 1) % 64);
  // The step expression runs after --shift, so it reads the next lower bit of wanted: a set bit
  // costs one more doubling.
  for (const Limb inverse = negativeInverse(m[0]);; doublings = wanted >> shift & 1) {
    while (doublings--) limbs::addMod(r, r, r, m, n);
    if (!shift) return true;
    montgomeryMul(r, r, r, m, inverse, n, scratch.data());
    --shift;
  }
}

Montgomery::Montgomery(const Limb* m, size_t n, ModulusKind kind) : m_scratch(4 * n + 2), m_n(n) {
  Limb* memory = m_scratch.data();
  if (!memory) return;
  m_rr = memory + n;
  m_t = memory + 2 * n;
  m_inverse = negativeInverse(m[0]);
  memcpy(memory, m, n * sizeof(Limb));
  // m_m is set last and only on success, since ok() judges by it.
  if (powerOfTwoMod(m_rr, 128 * n, m, n, kind)) m_m = memory;
}

void Montgomery::mul(Limb* r, const Limb* a, const Limb* b) { montgomeryMul(r, a, b, m_m, m_inverse, m_n, m_t); }

void Montgomery::reduceProduct(Limb* r) {
  Limb above = 0;
  for (size_t i = 0; i < m_n; ++i) {
    // Each round clears m_t[i] by adding a multiple of m, so after n rounds the quotient by R
    // stands in the upper half. above carries the overflow of one round into the next.
    const Limb carry = limbs::mulAdd(m_t + i, m_m, m_n, m_t[i] * m_inverse);
    const Wide top = Wide(m_t[i + m_n]) + carry + above;
    m_t[i + m_n] = Limb(top);
    above = Limb(top >> 64);
  }
  const Limb borrow = limbs::sub(r, m_t + m_n, m_m, m_n);
  limbs::select(r, limbs::maskIf(borrow & (above ^ 1)), m_t + m_n, r, m_n);
}

void Montgomery::leave(Limb* r, const Limb* a) {
  limbs::copy(m_t, a, m_n);
  limbs::clear(m_t + m_n, m_n);
  reduceProduct(r);
}

void Montgomery::reduce(Limb* r, const Limb* wide) {
  limbs::copy(m_t, wide, 2 * m_n);
  reduceProduct(r);
  enter(r, r);
}

// r = table[index]: reads the whole table, so that the memory touched tells nothing.
static void selectEntry(Limb* r, const Limb* table, size_t entries, size_t n, Limb index) {
  using Pair = Limb __attribute__((vector_size(16), aligned(8)));
  // Holds one mask per entry, so entries may be 32 at most, the size of a window of 5 bits.
  Pair masks[32];
  for (size_t entry = 0; entry < entries; ++entry) {
    const Limb mask = limbs::maskIfEqual(entry, index);
    masks[entry] = Pair{mask, mask};
  }
  size_t i = 0;
  const auto take = [&]<size_t pairs>(std::integral_constant<size_t, pairs>) {
    // i runs on between the calls: 35 limbs go as two blocks of 16, one pair and a last single
    // limb.
    for (; i + 2 * pairs <= n; i += 2 * pairs) {
      Pair found[pairs] = {};
      for (size_t entry = 0; entry < entries; ++entry) {
        const auto* from = reinterpret_cast<const Pair*>(table + entry * n + i);
        _Pragma("GCC unroll 8") for (size_t k = 0; k < pairs; ++k) found[k] |= from[k] & masks[entry];
      }
      memcpy(r + i, found, sizeof found);
    }
  };
  take(std::integral_constant<size_t, 8>());
  take(std::integral_constant<size_t, 1>());
  if (i == n) return;
  r[i] = 0;
  for (size_t entry = 0; entry < entries; ++entry) r[i] |= table[entry * n + i] & masks[entry][0];
}

bool Montgomery::power(Limb* r, const Limb* x, const Limb* e, size_t eLimbs) {
  const size_t window = eLimbs > 3 ? 5 : 4, entries = size_t(1) << window;
  Scratch scratch((entries + 1) * m_n);
  Limb* table = scratch.data();
  if (!table) return false;
  Limb* entry = table + entries * m_n;
  one(table);
  for (size_t i = 1; i < entries; ++i) mul(table + i * m_n, table + (i - 1) * m_n, x);

  // The highest multiple of window inside the exponent, so that the steps end at exactly 0. Four
  // limbs give 255 with a window of 5, and the first window then holds a single bit. The number of
  // rounds depends on eLimbs alone, which must not be 0.
  size_t position = (64 * eLimbs - 1) / window * window;
  selectEntry(r, table, entries, m_n, bitsAt(e, eLimbs, position, window));
  while (position) {
    position -= window;
    for (size_t i = 0; i < window; ++i) mul(r, r, r);
    selectEntry(entry, table, entries, m_n, bitsAt(e, eLimbs, position, window));
    mul(r, r, entry);
  }
  return true;
}

// Sliding windows over odd powers. Short exponents take no table: the usual 65537 has only two bits set. The lowest bit
// comes last, alone: the product with the plain x is plain, too.
bool Montgomery::powerPublic(Limb* r, const Limb* x, const Limb* e, size_t eLimbs) {
  size_t position = limbs::bitLength(e, eLimbs);
  const size_t window = position > 64 ? 5 : 1;
  Scratch table((size_t(1) << (window - 1)) * m_n);
  if (!table.data()) return false;
  enter(table.data(), x);
  if (window > 1) {
    // r holds x^2 for now, so that entry i becomes x^(2 i + 1).
    mul(r, table.data(), table.data());
    for (size_t i = 1; i < size_t(1) << (window - 1); ++i) mul(table.data() + i * m_n, table.data() + (i - 1) * m_n, r);
  }
  bool started = false;
  while (position > 1) {
    if (!(e[(position - 1) / 64] >> ((position - 1) % 64) & 1)) {
      mul(r, r, r);
      --position;
      continue;
    }
    // low stays at 1 or above, which leaves bit 0 for the end, and moves up to a set bit so that
    // the window is odd. Bits 10110 shrink to 1011 = 11, which is entry 11 / 2 = 5.
    size_t low = position > window ? position - window : 1;
    while (!(e[low / 64] >> (low % 64) & 1)) ++low;
    const Limb* entry = table.data() + bitsAt(e, eLimbs, low, position - low) / 2 * m_n;
    if (started) {
      while (position > low) mul(r, r, r), --position;
      mul(r, r, entry);
    } else {
      limbs::copy(r, entry, m_n);
    }
    started = true;
    position = low;
  }
  // For the exponents 0 and 1 no window was found; the square of one is still one, and the last
  // line makes 1 or x of it.
  if (!started) one(r);
  mul(r, r, r);
  e[0] & 1 ? mul(r, r, x) : leave(r, r);
  return true;
}

static bool power(const PowerJob& job, size_t n, size_t exponentLimbs) {
  Montgomery field(job.modulus, n, kSecretModulus);
  Scratch base(n);
  if (!field.ok() || !base.data()) return false;
  field.enter(base.data(), job.base);
  if (!field.power(job.result, base.data(), job.exponent, exponentLimbs)) return false;
  field.leave(job.result, job.result);
  return true;
}

static bool useIfma(size_t n) {
  return n >= 8 && n <= ifma::kMaxModulusLimbs && cpuHas(kCpuAvx512 | kCpuAvx512Ifma | kCpuBmi2);
}

bool powers(const PowerJob* jobs, size_t count, size_t n, size_t exponentLimbs) {
  if (useIfma(n)) return ifma::powers(jobs, count, n, exponentLimbs, false);
  for (size_t i = 0; i < count; ++i) {
    // A failure ends the loop, with the results of earlier jobs already written.
    if (!power(jobs[i], n, exponentLimbs)) return false;
  }
  return true;
}

bool powerPublic(const PowerJob& job, size_t n, size_t exponentLimbs) {
  if (useIfma(n)) return ifma::powers(&job, 1, n, exponentLimbs, true);
  Montgomery field(job.modulus, n, kPublicModulus);
  return field.ok() && field.powerPublic(job.result, job.base, job.exponent, exponentLimbs);
}

}  // namespace tolvane
