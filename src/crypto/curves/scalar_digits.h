// How multiplications on a curve take a scalar apart, and how they pick a multiple of the point from a table without
// showing which. Any thread.
#pragma once
#include <emmintrin.h>

#include <vector>

#include "crypto/curves/fixed_number.h"

namespace tolvane {

// A secret scalar is odd, and the sum of odd digits between -2^kBits and 2^kBits, times the powers of 2^kBits. Since no
// digit is 0, an addition follows for each, and never with the point at infinity.
inline constexpr int kPointWindowBits = 5, kBaseWindowBits = 6;
template <int kBits>
constexpr int kMultiples = 1 << (kBits - 1);  // 1, 3, 5 ... times the point
template <int kBits>
constexpr int windowsFor(int bits) {
  return (bits + kBits - 1) / kBits;
}

struct OddDigit {
  Limb index;     // the digit is 2 index + 1,
  Limb negative;  // negated under this mask
};

// The bits of a window, read one place further up, are b; the digit is 2 b + 1 - 2^kBits. What that takes away too
// much, the next window has too much. The highest one keeps its 2^kBits.
template <int kBits, int N>
[[gnu::always_inline]] inline OddDigit digitAt(const FixedNumber<N>& oddK, int window, int windows) {
  const Limb highest = Limb(window == windows - 1) << (kBits - 1);
  const Limb bits = bitsAt(oddK, window * kBits + 1, kBits) | highest;
  const Limb negative = ~limbs::maskIf(bits >> (kBits - 1));
  return {(bits ^ negative) & (kMultiples<kBits> - 1), negative};
}

// multiples[index]. Reads the whole table.
template <int kCount, class Entry>
Entry pickMultiple(const Entry* multiples, Limb index) {
  constexpr int kPieces = sizeof(Entry) / sizeof(__m128i);
  __m128i pieces[kPieces] = {}, i = _mm_setzero_si128();
  const __m128i wanted = _mm_set1_epi32(int(index)), one = _mm_set1_epi32(1);
  for (const Entry* entry = multiples; entry != multiples + kCount; ++entry) {
    const __m128i mask = _mm_cmpeq_epi32(i, wanted), *from = reinterpret_cast<const __m128i*>(entry);
    unrolled<kPieces>([&](auto j) { pieces[j] = _mm_or_si128(pieces[j], _mm_and_si128(from[j], mask)); });
    i = _mm_add_epi32(i, one);
  }
  Entry picked;
  unrolled<kPieces>([&](auto j) { reinterpret_cast<__m128i*>(&picked)[j] = pieces[j]; });
  return picked;
}

// A public scalar as one digit for each bit: 0, or odd from -15 to 15 with at least four zeros above. Variable time.
inline constexpr int kSparseBits = 5, kOddMultiples = 1 << (kSparseBits - 2);
template <int N>
struct SparseDigits {
  explicit SparseDigits(const FixedNumber<N>& k) {
    int carry = 0;
    for (int position = 0; position <= 64 * N;) {
      const int window = int(bitsAt(k, position, kSparseBits)) + carry;
      if (window % 2 == 0) {
        ++position;
        continue;
      }
      carry = window > 1 << (kSparseBits - 1);
      digit[position] = int8_t(window - (carry << kSparseBits));
      count = position + 1;
      position += kSparseBits;
    }
  }
  int8_t digit[64 * N + 1] = {};
  int count = 0;
};

// The inverses of the z of many points, none of them 0, for the price of one and three products each.
template <class Point>
auto invertEachZ(const std::vector<Point>& points) {
  using Field = decltype(Point::z);
  std::vector<Field> inverses(points.size());
  Field product = Field::one();
  for (size_t i = 0; i < points.size(); ++i) {
    inverses[i] = product;
    product = product * points[i].z;
  }
  product = product.inverse();
  for (size_t i = points.size(); i-- > 0;) {
    inverses[i] = inverses[i] * product;
    product = product * points[i].z;
  }
  return inverses;
}

// For each window the multiples of a base point that its digit can ask for: a multiplication then needs no doubling.
template <int kBits, class Entry, class Point>
std::vector<Entry> baseTable(Point base, int windows) {
  constexpr int kCount = kMultiples<kBits>;
  std::vector<Point> points;
  points.reserve(size_t(windows) * kCount);
  for (int window = 0; window < windows; ++window) {
    const Point twice = base.doubled();
    points.push_back(base);
    for (int i = 1; i < kCount; ++i) points.push_back(points.back().plus(twice));
    base = points.back().plus(base);  // 2^kBits - 1, and 1
  }
  const auto inverses = invertEachZ(points);
  std::vector<Entry> table(points.size());
  for (size_t i = 0; i < points.size(); ++i) table[i] = points[i].toAffine(inverses[i]);
  return table;
}

}  // namespace tolvane
