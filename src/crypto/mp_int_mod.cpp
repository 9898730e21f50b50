// Remainders, greatest common divisor, inverses and powers.
#include "crypto/mod_exp.h"
#include "crypto/mp_int.h"

namespace tolvane {

using limbs::Scratch;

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

int mp_int::mulModSecret(const mp_int& a, const mp_int& b, const mp_int& m, mp_int& c) {
  if (!m.isOdd() || m.m_negative || a.m_negative || b.m_negative) return kInvalid;
  const size_t n = m.m_used;
  if (a.m_used > n || b.m_used > n) return kInvalid;
  Montgomery field(m.digits(), n, kPublicModulus);
  Scratch scratch(2 * n);
  Limb *x = scratch.data(), *y = x + n;
  if (!field.ok() || !x) return kNoMemory;
  a.toLimbs(x, n);
  b.toLimbs(y, n);
  field.enter(x, x);
  field.enter(y, y);
  field.mul(x, x, y);
  field.leave(x, x);
  return c.setLimbs(x, n) ? 0 : kNoMemory;
}

// Euclid's algorithm: each step replaces (u, v) by (v, u mod v).
int mp_int::gcd(const mp_int& a, const mp_int& b, mp_int& c) {
  mp_int u, v;
  int code = copy(a, u);
  if (!code) code = copy(b, v);
  while (!code && !v.isZero()) {
    code = div(u, v, nullptr, &u);
    exchange(u, v);
  }
  if (code) return code;
  u.m_negative = false;
  exchange(u, c);
  return 0;
}

int mp_int::lcm(const mp_int& a, const mp_int& b, mp_int& c) {
  mp_int result;
  int code = gcd(a, b, result);
  if (!code) code = div(a, result, &result, nullptr);
  if (!code) code = mul(result, b, result);
  if (code) return code;
  result.m_negative = false;
  exchange(result, c);
  return 0;
}

// The same steps as in gcd, which also keep x with x * a = u (mod m), and likewise y for v.
int mp_int::invMod(const mp_int& a, const mp_int& m, mp_int& c) {
  if (m.isZero() || m.m_negative) return kInvalid;
  mp_int u, v, x(1), y, quotient, product;
  int code = mod(a, m, u);
  if (!code) code = copy(m, v);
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

int mp_int::power(const mp_int& g, const mp_int& x, const mp_int& p, bool isPublic, mp_int& y) {
  if (p.isZero() || p.m_negative) return kInvalid;
  mp_int base;
  if (x.m_negative) {
    if (const int code = invMod(g, p, base)) return code;
  } else if (g.m_negative || g.m_used > p.m_used) {
    if (const int code = mod(g, p, base)) return code;
  } else {
    if (const int code = copy(g, base)) return code;
  }
  const size_t n = p.m_used, xn = x.m_used;
  if (xn == 0) return mod(mp_int(1), p, y);
  if (!p.isOdd()) {  // no Montgomery form: square and multiply with divisions
    mp_int result(1);
    int code = 0;
    for (int i = countBits(x); i-- > 0 && !code;) {
      code = sqrMod(result, p, result);
      if (!code && x.bit(size_t(i))) code = mulMod(result, base, p, result);
    }
    if (!code) exchange(result, y);
    return code;
  }
  Scratch scratch(2 * n);
  Limb *in = scratch.data(), *out = in + n;
  if (!in) return kNoMemory;
  base.toLimbs(in, n);
  const PowerJob job{out, in, x.digits(), p.digits()};
  const bool done = isPublic ? powerPublic(job, n, xn) : powers(&job, 1, n, xn);
  return done && y.setLimbs(out, n) ? 0 : kNoMemory;
}

int mp_int::exptMod(const mp_int& g, const mp_int& x, const mp_int& p, mp_int& y) { return power(g, x, p, false, y); }

int mp_int::exptModPublic(const mp_int& g, const mp_int& x, const mp_int& p, mp_int& y) {
  return power(g, x, p, true, y);
}

}  // namespace tolvane
