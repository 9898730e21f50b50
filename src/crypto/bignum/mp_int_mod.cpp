// Remainders, greatest common divisor, inverses and powers.
#include "crypto/bignum/mod_exp.h"
#include "crypto/bignum/mp_int.h"

namespace tolvane {

using limbs::Scratch;

// div leaves a remainder with the sign of a, so a negative one is lifted by m; once is enough
// because it is smaller than m in magnitude. For -7 mod 5, div leaves -2 and the sum is 3.
int mp_int::mod(const mp_int& a, const mp_int& m, mp_int& c) {
  mp_int rest;
  if (const int code = div(a, m, nullptr, &rest)) return code;
  if (rest.m_negative != m.m_negative && !rest.isZero()) {
    if (const int code = add(rest, m, rest)) return code;
  }
  exchange(rest, c);
  return 0;
}

int mp_int::mulMod(const mp_int& a, const mp_int& b, const mp_int& m, mp_int& c) {
  mp_int product;
  const int code = mul(a, b, product);
  return code ? code : mod(product, m, c);
}

// Euclid's algorithm: each step replaces (u, v) by (v, u mod v).
int mp_int::gcd(const mp_int& a, const mp_int& b, mp_int& c) {
  mp_int u, v;
  int code = copy(a, u);
  if (!code) code = copy(b, v);
  // When |a| < |b|, the first round merely swaps the two: (12, 18) becomes (18, 12), then (12, 6),
  // then (6, 0). With b = 0 the loop is skipped and the result is |a|.
  while (!code && !v.isZero()) {
    code = div(u, v, nullptr, &u);
    exchange(u, v);
  }
  if (code) return code;
  u.m_negative = false;
  exchange(u, c);
  return 0;
}

// The same steps as in gcd, which also keep x with x * a = u (mod m), and likewise y for v.
int mp_int::invMod(const mp_int& a, const mp_int& m, mp_int& c) {
  if (m.isZero() || m.m_negative) return kInvalid;
  mp_int u, v, x(1), y, quotient, product;
  int code = mod(a, m, u);
  if (!code) code = copy(m, v);
  // For a = 3 and m = 7, the pair (u, x) runs from (3, 1) over (7, 0) and (3, 1) to (1, -2). The
  // last call of mod turns -2 into 5, and 3 * 5 = 15 leaves 1.
  while (!code && !v.isZero()) {
    code = div(u, v, &quotient, &u);
    if (!code) code = mul(quotient, y, product);
    if (!code) code = sub(x, product, x);
    exchange(u, v);
    exchange(x, y);
  }
  if (code) return code;
  return compareDigit(u, 1) == 0 ? mod(x, m, c) : kInvalid;
}

int mp_int::oddPower(const mp_int& g, const Limb* x, size_t xLimbs, const mp_int& p, bool isPublic, mp_int& y) {
  const size_t n = p.m_used;
  Scratch scratch(2 * n);
  if (!scratch.data()) return kNoMemory;
  Limb *base = scratch.data(), *result = base + n;
  // A base that fits into n limbs goes on as it is, even when it is p or larger; this spares it
  // the division, whose time depends on the values.
  if (g.m_negative || !g.toLimbs(base, n)) {
    mp_int reduced;
    if (const int code = mod(g, p, reduced)) return code;
    reduced.toLimbs(base, n);
  }
  const PowerJob job{result, base, x, p.digits()};
  if (!(isPublic ? powerPublic(job, n, xLimbs) : powers(&job, 1, n, xLimbs))) return kNoMemory;
  limbs::publish(result, n);
  return y.setLimbs(result, n) ? 0 : kNoMemory;
}

int mp_int::power(const mp_int& g, const mp_int& x, const mp_int& p, bool isPublic, mp_int& y) {
  if (p.isZero() || p.m_negative) return kInvalid;
  // This also keeps an exponent without limbs away from oddPower, and gives 0 for P = 1.
  if (x.isZero()) return mod(mp_int(1), p, y);
  mp_int inverse;
  int code = x.m_negative ? invMod(g, p, inverse) : 0;
  if (code) return code;
  const mp_int& base = x.m_negative ? inverse : g;
  if (p.isOdd()) return oddPower(base, x.digits(), x.m_used, p, isPublic, y);

  mp_int result(1);  // no Montgomery form: square and multiply with divisions
  // From the top bit down: X = 5, binary 101, gives G, then G^2, then G^4 * G. For a negative X
  // the bits are those of the magnitude, since base is already the inverse.
  for (int i = countBits(x); i-- > 0 && !code;) {
    code = sqrMod(result, p, result);
    if (!code && x.bit(size_t(i))) code = mulMod(result, base, p, result);
  }
  if (!code) exchange(result, y);
  return code;
}

int mp_int::exptModLimbs(const mp_int& g, const Limb* x, size_t xLimbs, const mp_int& p, mp_int& y) {
  return p.isOdd() && !p.m_negative && xLimbs ? oddPower(g, x, xLimbs, p, false, y) : kInvalid;
}

int mp_int::exptMod(const mp_int& g, const mp_int& x, const mp_int& p, mp_int& y) { return power(g, x, p, false, y); }

int mp_int::exptModPublic(const mp_int& g, const mp_int& x, const mp_int& p, mp_int& y) {
  return power(g, x, p, true, y);
}

}  // namespace tolvane
