/*
 * Computes the Poly1305 authenticator: each block of 16 bytes is added to a running sum, which is
 * then multiplied by the key half r modulo 2^130 - 5; at the end the other half s is added. The
 * order is init, any number of updates, then finish, which wipes the object, so that the next
 * message needs init again. Updates may cut the message anywhere, because an incomplete block
 * waits in m_pending. Long input goes eight blocks at a time where the processor can, and both
 * ways leave the same kind of sum in three words. A key must serve only one message.
 */
#include "crypto/poly1305.h"

#include <algorithm>
#include <cstring>

#include "core/cpu.h"
#include "core/simd.h"

namespace tolvane {
namespace {

using Wide = unsigned __int128;

// h = h * r modulo 2^130 - 5, but for a few bits above. r[1] is a multiple of 4 and both words of r are small, which
// the key's clamping makes sure of; so 2^128 * r[1] is 5 * r[1] / 4.
inline void multiply(uint64_t (&h)[3], const uint64_t (&r)[2]) {
  // 5 * r[1] / 4 without a remainder: for r[1] = 4, 2^128 * 4 is 2^130, which is 5 modulo the
  // prime.
  const uint64_t folded = r[1] + (r[1] >> 2);
  const Wide low = Wide(h[0]) * r[0] + Wide(h[1]) * folded;
  const Wide high = Wide(h[0]) * r[1] + Wide(h[1]) * r[0] + h[2] * folded + uint64_t(low >> 64);
  const uint64_t top = h[2] * r[0] + uint64_t(high >> 64);
  // The bits of `top` from 2 up count multiples of 2^130, and each is worth 5. With top = 13 there
  // are 3 of them, and (13 >> 2) + (13 & ~3) = 3 + 12 = 15 = 3 * 5. The two low bits stay in h[2].
  const Wide sum = Wide(uint64_t(low)) + (top >> 2) + (top & ~uint64_t(3));
  const Wide carried = Wide(uint64_t(high)) + uint64_t(sum >> 64);
  h[0] = uint64_t(sum);
  h[1] = uint64_t(carried);
  // At most 3 + 1 = 4, small enough for the products with h[2] above to fit in 64 bits.
  h[2] = (top & 3) + uint64_t(carried >> 64);
}

// Adds whole blocks. `mark` is the bit above each: 1, or 0 for a last block that carries its own.
void addBlocks(uint64_t (&h)[3], const uint64_t (&r)[2], const uint8_t* p, size_t length, uint64_t mark) {
  // The length must be a multiple of 16, or the loop would run past 0.
  for (; length; p += 16, length -= 16) {
    uint64_t m[2];
    memcpy(m, p, 16);
    const Wide low = Wide(h[0]) + m[0];
    const Wide high = Wide(h[1]) + m[1] + uint64_t(low >> 64);
    h[0] = uint64_t(low);
    h[1] = uint64_t(high);
    h[2] += uint64_t(high >> 64) + mark;
    multiply(h, r);
  }
}

// Eight blocks side by side. The numbers lie in limbs of 44, 44 and 42 bits, whose products of 52 + 52 bits the
// processor adds up.
struct Limbs {
  uint64_t v[3];
};
constexpr uint64_t kMask44 = (uint64_t(1) << 44) - 1, kMask42 = (uint64_t(1) << 42) - 1;

Limbs toLimbs(const uint64_t (&h)[3]) {
  // Bits 0 to 43, 44 to 87, and the rest from 88 up. As h[2] may be 4, the last limb can reach 43
  // bits, still within the 52 that the multiplication reads.
  return {{h[0] & kMask44, (h[0] >> 44 | h[1] << 20) & kMask44, h[1] >> 24 | h[2] << 40}};
}

#define TOLVANE_IFMA __attribute__((target("avx512f,avx512dq,avx512vl,avx512ifma"), always_inline))

struct Vector {
  __m512i v[3];
};

// x * y, where y1 and y2 come times 20 too: what passes 2^130 returns times 5, and a limb of 42 bits shifts it by 4.
TOLVANE_IFMA inline Vector multiplyEight(const Vector& x, const Vector& y, __m512i y1Folded, __m512i y2Folded) {
  const __m512i zero = _mm512_setzero_si512();
  // Row i lists what the limbs of x are multiplied by for limb i of the result. Limbs 1 and 2
  // stand at bits 44 and 88, so their product stands at 132 = 130 + 2: times 5 for the 130, times
  // 4 for the 2, hence 20.
  const __m512i factors[3][3] = {{y.v[0], y2Folded, y1Folded}, {y.v[1], y.v[0], y2Folded}, {y.v[2], y.v[1], y.v[0]}};
  __m512i low[3], high[3];
  for (int i = 0; i < 3; i++) {
    low[i] = _mm512_madd52lo_epu64(zero, x.v[0], factors[i][0]);
    high[i] = _mm512_madd52hi_epu64(zero, x.v[0], factors[i][0]);
    for (int k = 1; k < 3; k++) {
      low[i] = _mm512_madd52lo_epu64(low[i], x.v[k], factors[i][k]);
      high[i] = _mm512_madd52hi_epu64(high[i], x.v[k], factors[i][k]);
    }
  }
  const __m512i mask44 = _mm512_set1_epi64(int64_t(kMask44)), mask42 = _mm512_set1_epi64(int64_t(kMask42));
  // What a limb passes on: the number is low + high * 2^52, so shifting it down by 44 leaves high
  // shifted up by 8. The low part is a sum of several products and may itself exceed 52 bits.
  const auto carry = [&](__m512i lowPart, __m512i highPart, int bits) TOLVANE_IFMA {
    return _mm512_add_epi64(_mm512_srli_epi64(lowPart, unsigned(bits)),
                            _mm512_slli_epi64(highPart, unsigned(52 - bits)));
  };
  Vector out;
  low[1] = _mm512_add_epi64(low[1], carry(low[0], high[0], 44));
  low[2] = _mm512_add_epi64(low[2], carry(low[1], high[1], 44));
  const __m512i over = carry(low[2], high[2], 42);
  // What lies above bit 130 comes back times 5, as over + 4 * over.
  out.v[0] = _mm512_add_epi64(_mm512_and_si512(low[0], mask44), _mm512_add_epi64(over, _mm512_slli_epi64(over, 2)));
  // One more carry from limb 0. Limb 1 may end slightly above 44 bits, for which there is room.
  out.v[1] = _mm512_add_epi64(_mm512_and_si512(low[1], mask44), _mm512_srli_epi64(out.v[0], 44));
  out.v[0] = _mm512_and_si512(out.v[0], mask44);
  out.v[2] = _mm512_and_si512(low[2], mask42);
  return out;
}

// Takes a multiple of 128 bytes. Lane by lane the sum is multiplied by r^8; at the end each lane gets the power that
// its last block is away from the end.
__attribute__((target("avx512f,avx512dq,avx512vl,avx512ifma"))) void addBlocksIfma(uint64_t (&h)[3],
                                                                                   const uint64_t (&r)[2],
                                                                                   const uint8_t* p, size_t length) {
  // The order in which the unpack instructions below deal out blocks: lane 1 holds block 4, lane 2
  // block 1.
  constexpr int kBlockOfLane[8] = {0, 4, 1, 5, 2, 6, 3, 7};
  Limbs powers[9];  // of r; [0] is not used
  uint64_t power[3] = {r[0], r[1], 0};
  // The multiplication runs after each assignment, so powers[1] is r itself.
  for (int i = 1; i <= 8; i++, multiply(power, r)) powers[i] = toLimbs(power);

  Vector sum, byEight, last;
  for (int limb = 0; limb < 3; limb++) {
    alignas(64) uint64_t lanes[8];
    // Block 0 of the last eight is multiplied by r^8, block 7 by r^1.
    for (int lane = 0; lane < 8; lane++) lanes[lane] = powers[8 - kBlockOfLane[lane]].v[limb];
    last.v[limb] = _mm512_load_si512(lanes);
    byEight.v[limb] = _mm512_set1_epi64(int64_t(powers[8].v[limb]));
    // The sum so far goes into lane 0 alone, because it belongs to the first block.
    sum.v[limb] = _mm512_zextsi128_si512(_mm_cvtsi64_si128(int64_t(toLimbs(h).v[limb])));
  }
  const auto timesTwenty = [&](__m512i x) TOLVANE_IFMA {
    return _mm512_add_epi64(_mm512_slli_epi64(x, 4), _mm512_slli_epi64(x, 2));
  };
  const __m512i folded1 = timesTwenty(byEight.v[1]), folded2 = timesTwenty(byEight.v[2]);
  // The bit above each block: limb 2 starts at bit 88, and 88 + 40 = 128.
  const __m512i mask44 = _mm512_set1_epi64(int64_t(kMask44)), mark = _mm512_set1_epi64(int64_t(1) << 40);
  for (;; p += 128) {
    const __m512i a = _mm512_loadu_si512(p), b = _mm512_loadu_si512(p + 64);
    const __m512i low = _mm512_unpacklo_epi64(a, b), high = _mm512_unpackhi_epi64(a, b);
    sum.v[0] = _mm512_add_epi64(sum.v[0], _mm512_and_si512(low, mask44));
    sum.v[1] = _mm512_add_epi64(
        sum.v[1], _mm512_and_si512(_mm512_or_si512(_mm512_srli_epi64(low, 44), _mm512_slli_epi64(high, 20)), mask44));
    sum.v[2] = _mm512_add_epi64(sum.v[2], _mm512_or_si512(_mm512_srli_epi64(high, 24), mark));
    length -= 128;
    // The last group leaves before the multiplication by r^8, as it gets its own powers below.
    // With 256 bytes, block 0 is multiplied by r^8 twice, which is the r^16 it needs.
    if (!length) break;
    sum = multiplyEight(sum, byEight, folded1, folded2);
  }
  sum = multiplyEight(sum, last, timesTwenty(last.v[1]), timesTwenty(last.v[2]));

  uint64_t total[3] = {};
  for (int limb = 0; limb < 3; limb++) {
    alignas(64) uint64_t lanes[8];
    _mm512_store_si512(lanes, sum.v[limb]);
    for (uint64_t lane : lanes) total[limb] += lane;
  }
  // Joins the limbs at bits 0, 44 and 88 into words again; 88 is bit 24 of the second word.
  const Wide low = Wide(total[0]) + (Wide(total[1]) << 44);
  const Wide high = (Wide(total[2]) << 24) + uint64_t(low >> 64);
  const uint64_t top = uint64_t(high >> 64);
  // Whatever reaches 2^130 is folded back times 5, so that h[2] is small again, as multiply needs
  // it.
  const Wide folded = Wide(uint64_t(low)) + (top >> 2) * 5;
  const Wide carried = Wide(uint64_t(high)) + uint64_t(folded >> 64);
  h[0] = uint64_t(folded);
  h[1] = uint64_t(carried);
  h[2] = (top & 3) + uint64_t(carried >> 64);
}

// The vector way first computes eight powers of r, a cost that short input would not earn back. Of
// 1008 bytes it takes 896, and the other 112 go one block at a time.
void addWhole(uint64_t (&h)[3], const uint64_t (&r)[2], const uint8_t* p, size_t length) {
  if (length >= 512 && cpuHas(kCpuAvx512 | kCpuAvx512Ifma)) {
    const size_t wide = length & ~size_t(127);
    addBlocksIfma(h, r, p, wide);
    p += wide;
    length -= wide;
  }
  addBlocks(h, r, p, length, 1);
}

}  // namespace

_qxPoly1305::~_qxPoly1305() { explicit_bzero(this, sizeof *this); }

bool _qxPoly1305::init(const uint8_t* key) {
  if (!key) return false;
  memcpy(m_r, key, 16);
  memcpy(m_s, key + 16, 16);
  // The clamping that multiply relies on: the top 4 bits of each 32-bit part are cleared, and the
  // low 2 bits of all parts but the first.
  m_r[0] &= 0x0FFFFFFC0FFFFFFF;
  m_r[1] &= 0x0FFFFFFC0FFFFFFC;
  m_h[0] = m_h[1] = m_h[2] = 0;
  m_numPending = 0;
  return true;
}

// Null data counts as empty. Between calls fewer than 16 bytes are pending: after 20 bytes 4 wait,
// and 12 more complete the block.
bool _qxPoly1305::update(const void* data, size_t length) {
  if (!data) return true;
  const auto* p = static_cast<const uint8_t*>(data);
  if (m_numPending) {
    const size_t taken = std::min<size_t>(length, 16 - m_numPending);
    memcpy(m_pending + m_numPending, p, taken);
    m_numPending += uint32_t(taken);
    p += taken;
    length -= taken;
    if (m_numPending < 16) return true;
    addBlocks(m_h, m_r, m_pending, 16, 1);
    m_numPending = 0;
  }
  const size_t rest = length % 16;
  addWhole(m_h, m_r, p, length - rest);
  if (rest) memcpy(m_pending, p + length - rest, rest);
  // Overwriting the pending bytes is right here, because any earlier ones were used up above.
  m_numPending = uint32_t(rest);
  return true;
}

bool _qxPoly1305::finish(uint8_t* out) {
  if (!out) return false;
  if (m_numPending) {
    // A short last block gets its 1 right after the data instead of at bit 128, so `mark` is 0.
    // After 5 bytes come the 1 and 10 zeros.
    m_pending[m_numPending] = 1;
    memset(m_pending + m_numPending + 1, 0, 15 - m_numPending);
    addBlocks(m_h, m_r, m_pending, 16, 0);
  }
  // Take 2^130 - 5 away when the sum reaches it: it does when adding 5 passes 2^130.
  const Wide low = Wide(m_h[0]) + 5;
  const Wide high = Wide(m_h[1]) + uint64_t(low >> 64);
  // All ones or all zeros, so the choice between the two sums takes no branch that depends on
  // secret values.
  const uint64_t reached = 0 - uint64_t((m_h[2] + uint64_t(high >> 64)) >> 2 != 0);
  const uint64_t h0 = (m_h[0] & ~reached) | (uint64_t(low) & reached);
  const uint64_t h1 = (m_h[1] & ~reached) | (uint64_t(high) & reached);
  const Wide first = Wide(h0) + m_s[0];
  // The tag is the sum modulo 2^128, so h[2] and the last carry are dropped.
  const uint64_t tag[2] = {uint64_t(first), h1 + m_s[1] + uint64_t(first >> 64)};
  memcpy(out, tag, 16);
  explicit_bzero(this, sizeof *this);
  return true;
}

// False for a null key or output; a null message is authenticated as an empty one.
bool poly1305Mac(const uint8_t* key, const void* message, size_t length, uint8_t* out) {
  _qxPoly1305 mac;
  return out && mac.init(key) && mac.update(message, length) && mac.finish(out);
}

}  // namespace tolvane
