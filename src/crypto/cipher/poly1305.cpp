/*
 * Computes Poly1305 tags: each 16-byte block is added to a total, which is then multiplied by r
 * modulo 2^130 - 5, and at the end s is added. After init, update collects bytes into blocks and
 * hands whole ones to addWhole, which picks an AVX-512, AVX2 or plain loop; the wide loops turn
 * the total into limbs and back, so the forms can be mixed within a message. finish makes the tag
 * and wipes the object.
 */
#include "crypto/cipher/poly1305.h"

#include <algorithm>
#include <cstring>

#include "core/bytes/byte_order.h"
#include "core/bytes/cpu.h"
#include "core/bytes/simd.h"
#include "crypto/block16.h"
#include "crypto/cipher/poly1305_sum.h"

namespace tolvane {

using poly1305::add;
using poly1305::fold;
using poly1305::multiply;
using poly1305::Wide;

namespace {

// Adds whole blocks. `mark` is the bit above each: 1, or 0 for a last block that carries its own.
void addBlocks(uint64_t (&total)[3], const uint64_t (&factor)[2], const uint8_t* p, size_t length, uint64_t mark) {
  uint64_t h[3] = {total[0], total[1], total[2]};  // copies, which can stay in registers
  const uint64_t r[2] = {factor[0], factor[1]};
  for (; length; p += 16, length -= 16) {
    add(h, readUint64(true, p), readUint64(true, p + 8), mark);
    multiply(h, r);
  }
  for (int i = 0; i < 3; i++) total[i] = h[i];
}

// Eight blocks side by side. The numbers lie in limbs of 44, 44 and 42 bits, whose products of 52 + 52 bits the
// processor adds up.
struct Limbs {
  uint64_t v[3];
};
constexpr uint64_t kMask44 = (uint64_t(1) << 44) - 1, kMask42 = (uint64_t(1) << 42) - 1;

Limbs toLimbs(const uint64_t (&h)[3]) {
  return {{h[0] & kMask44, (h[0] >> 44 | h[1] << 20) & kMask44, h[1] >> 24 | h[2] << 40}};
}

// The sum of lower and 2^64 * upper.
void fromTotals(Wide lower, Wide upper, uint64_t (&h)[3]) {
  h[0] = uint64_t(lower), h[1] = uint64_t(lower >> 64), h[2] = 0;
  add(h, 0, uint64_t(upper), uint64_t(upper >> 64));
  fold(h);
}

#define TOLVANE_IFMA __attribute__((target("avx512f,avx512dq,avx512vl,avx512ifma"), always_inline))

using Eight = uint64_t __attribute__((vector_size(64)));
struct Numbers {
  Eight a, b, c;
};

// Adds the lower 52 bits of each product to sum, as high does with the upper 52, which weigh 2^52
// times as much. Both read just the low 52 bits of a factor, so limbs may run a little over 44.
TOLVANE_IFMA inline Eight low(Eight sum, Eight x, Eight y) {
  return Eight(_mm512_madd52lo_epu64(__m512i(sum), __m512i(x), __m512i(y)));
}
TOLVANE_IFMA inline Eight high(Eight sum, Eight x, Eight y) {
  return Eight(_mm512_madd52hi_epu64(__m512i(sum), __m512i(x), __m512i(y)));
}

// x * y. What passes 2^130 returns times 5, and as the upper limb has 42 bits, another factor of 4 comes from the
// shift.
TOLVANE_IFMA inline Numbers times(const Numbers& x, const Numbers& y) {
  // x.b * y.c stands at 2^(44 + 88) = 2^132 = 4 * 2^130, so it comes back to the bottom limb times
  // 4 * 5 = 20.
  const Eight none{}, foldedB = y.b * 20, foldedC = y.c * 20;
  Eight a = low(low(low(none, x.a, y.a), x.b, foldedC), x.c, foldedB);
  Eight b = low(low(low(none, x.a, y.b), x.b, y.a), x.c, foldedC);
  Eight c = low(low(low(none, x.a, y.c), x.b, y.b), x.c, y.a);
  const Eight overA = high(high(high(none, x.a, y.a), x.b, foldedC), x.c, foldedB);
  const Eight overB = high(high(high(none, x.a, y.b), x.b, y.a), x.c, foldedC);
  const Eight overC = high(high(high(none, x.a, y.c), x.b, y.b), x.c, y.a);
  // overA weighs 2^52 and the next limb 2^44, hence the shift by 8. overC stands at 2^(88 + 52) =
  // 2^140, which is 2^10 above 2^130.
  b += (a >> 44) + (overA << 8);
  c += (b >> 44) + (overB << 8);
  a = (a & kMask44) + ((c >> 42) + (overC << 10)) * 5;
  return {a & kMask44, (b & kMask44) + (a >> 44), c & kMask42};
}

TOLVANE_IFMA inline Numbers plus(const Numbers& x, const Numbers& y) { return {x.a + y.a, x.b + y.b, x.c + y.c}; }

// Eight blocks; block i stands in lane kLanes[i].
constexpr int kLanes[8] = {0, 2, 4, 6, 1, 3, 5, 7};
TOLVANE_IFMA inline Numbers loadBlocks(const uint8_t* p) {
  const __m512i first = _mm512_loadu_si512(p), second = _mm512_loadu_si512(p + 64);
  // Unpacking pairs each block of first with the one at the same place in second, so block 4 lands
  // in lane 1, beside block 0.
  const Eight lower = Eight(_mm512_unpacklo_epi64(first, second)), upper = Eight(_mm512_unpackhi_epi64(first, second));
  // The third limb starts at bit 88, so its bit 40 is the mark at 2^128.
  return {lower & kMask44, (lower >> 44 | upper << 20) & kMask44, upper >> 24 | uint64_t(1) << 40};
}

// Takes a multiple of 128 bytes. Each lane sums up its own blocks and multiplies by the power of r that lies between
// them; at the end it gets the power that its last block is away from the end. Longer messages run two such sums, since
// a single one waits for its own results.
__attribute__((target("avx512f,avx512dq,avx512vl,avx512ifma"))) void addBlocksIfma(uint64_t (&h)[3],
                                                                                   const uint64_t (&r)[2],
                                                                                   const uint8_t* p, size_t length) {
  Numbers last{}, sum{};
  Limbs limbs{};
  uint64_t power[3] = {r[0], r[1], 0};
  // Block 7 is the last and gets r, block 0 gets r^8. After the loop limbs still holds that eighth
  // power, which by8 needs.
  for (int i = 7; i >= 0; i--, multiply(power, r)) {
    limbs = toLimbs(power);
    last.a[kLanes[i]] = limbs.v[0];
    last.b[kLanes[i]] = limbs.v[1];
    last.c[kLanes[i]] = limbs.v[2];
  }
  const Numbers by8 = {Eight{} + limbs.v[0], Eight{} + limbs.v[1], Eight{} + limbs.v[2]};
  const Limbs start = toLimbs(h);
  // The total so far goes into lane 0 only, as it belongs to block 0 of the first group.
  sum.a[0] = start.v[0];
  sum.b[0] = start.v[1];
  sum.c[0] = start.v[2];

  sum = plus(sum, loadBlocks(p));
  p += 128;
  length -= 128;
  if (length >= 512) {
    // In 1024 bytes sum takes the groups 0, 2, 4 and 6 and other takes 1, 3, 5 and 7, each
    // stepping by r^16; then sum moves up by r^8 to meet other.
    const Numbers by16 = times(by8, by8);
    Numbers other = loadBlocks(p);
    for (p += 128, length -= 128; length >= 256; p += 256, length -= 256) {
      sum = plus(times(sum, by16), loadBlocks(p));
      other = plus(times(other, by16), loadBlocks(p + 128));
    }
    sum = plus(times(sum, by8), other);
  }
  for (; length; p += 128, length -= 128) sum = plus(times(sum, by8), loadBlocks(p));
  sum = times(sum, last);

  uint64_t total[3] = {};
  for (int lane = 0; lane < 8; lane++) total[0] += sum.a[lane], total[1] += sum.b[lane], total[2] += sum.c[lane];
  fromTotals(Wide(total[0]) + (Wide(total[1]) << 44), Wide(total[2]) << 24, h);
}

// Four blocks side by side, in limbs of 26 bits, for processors without those products.
#define TOLVANE_AVX2 __attribute__((target("avx2"), always_inline))

using Four = uint64_t __attribute__((vector_size(32)));
struct Fours {
  Four v[5];
};
constexpr uint64_t kMask26 = (uint64_t(1) << 26) - 1;

TOLVANE_AVX2 inline Fours times(const Fours& x, const Fours& y) {
  Four sum[5], folded[5];
#pragma GCC unroll 5
  for (int i = 0; i < 5; i++) folded[i] = y.v[i] + (y.v[i] << 2);
#pragma GCC unroll 5
  for (int i = 0; i < 5; i++) {
    sum[i] = Four{};
#pragma GCC unroll 5
    // Limb k times limb i - k belongs to limb i. Products past the top stand at 2^130 or more and
    // use the fivefold limbs: for i = 0 and k = 1 that is limb 4, at 26 * 5 = 130.
    for (int k = 0; k < 5; k++)
      sum[i] += Four(_mm256_mul_epu32(__m256i(x.v[k]), __m256i(k <= i ? y.v[i - k] : folded[5 + i - k])));
  }
  // Two chains of carries side by side. Afterwards each limb is less than a bit too long.
  sum[1] += sum[0] >> 26, sum[0] &= kMask26;
  sum[4] += sum[3] >> 26, sum[3] &= kMask26;
  sum[2] += sum[1] >> 26, sum[1] &= kMask26;
  const Four over = sum[4] >> 26;
  sum[0] += over + (over << 2), sum[4] &= kMask26;
  sum[3] += sum[2] >> 26, sum[2] &= kMask26;
  sum[1] += sum[0] >> 26, sum[0] &= kMask26;
  sum[4] += sum[3] >> 26, sum[3] &= kMask26;
  return {{sum[0], sum[1], sum[2], sum[3], sum[4]}};
}

constexpr int kLanesOfFour[4] = {0, 2, 1, 3};
TOLVANE_AVX2 inline void addFour(Fours& sum, const uint8_t* p) {
  const __m256i first = _mm256_loadu_si256(reinterpret_cast<const __m256i*>(p));
  const __m256i second = _mm256_loadu_si256(reinterpret_cast<const __m256i*>(p + 32));
  const Four lower = Four(_mm256_unpacklo_epi64(first, second)), upper = Four(_mm256_unpackhi_epi64(first, second));
  // Nothing is carried here: the limbs grow to about 27 bits, and times reads 32 of them.
  sum.v[0] += lower & kMask26;
  sum.v[1] += lower >> 26 & kMask26;
  sum.v[2] += (lower >> 52 | upper << 12) & kMask26;
  sum.v[3] += upper >> 14 & kMask26;
  sum.v[4] += upper >> 40 | uint64_t(1) << 24;
}

// Takes a multiple of 64 bytes.
__attribute__((target("avx2"))) void addBlocksAvx2(uint64_t (&h)[3], const uint64_t (&r)[2], const uint8_t* p,
                                                   size_t length) {
  const auto limb = [](const uint64_t(&x)[3], int i) {
    const int at = 26 * i, word = at / 64, shift = at % 64;
    // A limb reaches into the next word when its shift is above 64 - 26 = 38: limb 2 begins at bit
    // 52 and gets 14 of its bits from there.
    const uint64_t next = shift > 38 ? x[word + 1] << (64 - shift) : 0;
    return i == 4 ? x[1] >> 40 | x[2] << 24 : (x[word] >> shift | next) & kMask26;
  };
  Fours last{}, by4{}, sum{};
  uint64_t power[3] = {r[0], r[1], 0};
  for (int lane = 3; lane >= 0; lane--, multiply(power, r))
    for (int i = 0; i < 5; i++) {
      last.v[i][kLanesOfFour[lane]] = limb(power, i);
      by4.v[i] = Four{} + limb(power, i);
    }
  for (int i = 0; i < 5; i++) sum.v[i][0] = limb(h, i);
  addFour(sum, p);
  for (p += 64, length -= 64; length; p += 64, length -= 64) {
    sum = times(sum, by4);
    addFour(sum, p);
  }
  sum = times(sum, last);
  uint64_t total[5] = {};
  for (int i = 0; i < 5; i++)
    for (int lane = 0; lane < 4; lane++) total[i] += sum.v[i][lane];
  // The limbs stand at bits 0, 26, 52, 78 and 104; the last two are counted from bit 64, hence 14
  // and 40.
  fromTotals(Wide(total[0]) + (Wide(total[1]) << 26) + (Wide(total[2]) << 52),
             (Wide(total[3]) << 14) + (Wide(total[4]) << 40), h);
}

void addWhole(uint64_t (&h)[3], const uint64_t (&r)[2], const uint8_t* p, size_t length) {
  const bool ifma = cpuHas(kCpuAvx512 | kCpuAvx512Ifma);
  if (length >= 512 && (ifma || cpuHas(kCpuAvx2))) {
    // Of 720 bytes the AVX-512 form takes 640 and the AVX2 form 704; what is left goes block by
    // block below.
    const size_t wide = length & ~size_t(ifma ? 127 : 63);
    (ifma ? addBlocksIfma : addBlocksAvx2)(h, r, p, wide);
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
  // Poly1305 clears these bits of r: the top four of each 32-bit word and the bottom two of all
  // but the first. Without this the tags wouldn't match those of other implementations.
  m_r[0] &= 0x0FFFFFFC0FFFFFFF;
  m_r[1] &= 0x0FFFFFFC0FFFFFFC;
  m_h[0] = m_h[1] = m_h[2] = 0;
  m_numPending = 0;
  return true;
}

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
  // Fills the bytes after the rest with zeros, on which fillBlock and finish rely.
  if (rest) storeBlock(m_pending, loadShortBlock(p + length - rest, rest));
  m_numPending = uint32_t(rest);
  return true;
}

// Counts a pending rest as a full block padded with zeros, unlike finish, where the mark follows
// the last byte. On a block boundary nothing is added.
void _qxPoly1305::fillBlock() {
  if (m_numPending) addBlocks(m_h, m_r, m_pending, 16, 1);
  m_numPending = 0;
}

bool _qxPoly1305::finish(uint8_t* out) {
  if (!out) return false;
  if (m_numPending) {
    // A rest of 5 bytes gets its 1 in byte 5, at 2^40, so no mark is set above the block.
    m_pending[m_numPending] = 1;
    addBlocks(m_h, m_r, m_pending, 16, 0);
  }
  // Take 2^130 - 5 away when the sum reaches it: it does when adding 5 passes 2^130.
  const Wide low = Wide(m_h[0]) + 5;
  const Wide high = Wide(m_h[1]) + uint64_t(low >> 64);
  // All ones or zero, so that the choice needs no branch that depends on the sum. For a sum of
  // 2^130 - 5, adding 5 gives 2^130, whose low 128 bits are 0, the reduced value.
  const uint64_t reached = 0 - uint64_t((m_h[2] + uint64_t(high >> 64)) >> 2 != 0);
  const uint64_t h0 = (m_h[0] & ~reached) | (uint64_t(low) & reached);
  const uint64_t h1 = (m_h[1] & ~reached) | (uint64_t(high) & reached);
  const Wide first = Wide(h0) + m_s[0];
  const uint64_t tag[2] = {uint64_t(first), h1 + m_s[1] + uint64_t(first >> 64)};
  memcpy(out, tag, 16);
  explicit_bzero(this, sizeof *this);
  return true;
}

// Hands out the total and r so that the blocks can be added elsewhere. Pending bytes are not
// looked at, so the message has to be at a block boundary, and only whole blocks of data are
// counted.
poly1305::Work _qxPoly1305::beginWork(const uint8_t* data, size_t length) const {
  return {{m_h[0], m_h[1], m_h[2]}, {m_r[0], m_r[1]}, data, length / 16};
}

// Replaces the total, so an update between beginWork and this call would be lost. The copy of r in
// work is wiped.
void _qxPoly1305::endWork(poly1305::Work& work) {
  memcpy(m_h, work.h, sizeof m_h);
  explicit_bzero(&work, sizeof work);
}

bool poly1305Mac(const uint8_t* key, const void* message, size_t length, uint8_t* out) {
  _qxPoly1305 mac;
  return out && mac.init(key) && mac.update(message, length) && mac.finish(out);
}

}  // namespace tolvane
