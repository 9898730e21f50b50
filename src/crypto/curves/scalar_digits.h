// How multiplications on a curve take a scalar apart, and how they pick a multiple of the point from a table without
// showing which. Any thread.
#pragma once
#include <emmintrin.h>

#include <vector>

#include "crypto/curves/fixed_number.h"

namespace tolvane {

// A secret scalar is the sum of digits from -16 to 16, times the powers of 32.
inline constexpr int kWindowBits = 5;
inline constexpr int kWindowMultiples = 1 << (kWindowBits - 1);
constexpr int windowsFor(int bits) { return bits / kWindowBits + 1; }

struct SignedDigit {
  Limb magnitude;
  Limb negative;  // a mask
};

// Booth's recoding: the top bit of a window counts as negative, and once more as 1 in the next window.
template <int N>
SignedDigit digitAt(const FixedNumber<N>& k, int window) {
  const Limb bits = window ? bitsAt(k, window * kWindowBits - 1, kWindowBits + 1) : bitsAt(k, 0, kWindowBits) << 1;
  const Limb negative = limbs::maskIf(bits >> kWindowBits);
  return {(((bits ^ negative) & (4 * kWindowMultiples - 1)) + 1) >> 1, negative};
}

// multiples[magnitude - 1], and bytes of zeros for 0. Reads the whole table.
template <class Entry>
Entry pickMultiple(const Entry* multiples, Limb magnitude) {
  static_assert(alignof(Entry) >= sizeof(__m128i));
  constexpr int kPieces = sizeof(Entry) / sizeof(__m128i);
  __m128i pieces[kPieces] = {}, index = _mm_setzero_si128();
  const __m128i wanted = _mm_set1_epi32(int(magnitude));
  for (int i = 0; i < kWindowMultiples; ++i) {
    index = _mm_add_epi32(index, _mm_set1_epi32(1));
    const __m128i mask = _mm_cmpeq_epi32(index, wanted), *from = reinterpret_cast<const __m128i*>(multiples + i);
    unrolled<kPieces>([&](auto j) { pieces[j] = _mm_or_si128(pieces[j], _mm_and_si128(from[j], mask)); });
  }
  Entry entry;
  unrolled<kPieces>([&](auto j) { reinterpret_cast<__m128i*>(&entry)[j] = pieces[j]; });
  return entry;
}

// A public scalar as one digit for each bit: 0, or odd from -15 to 15 with at least four zeros above. Variable time.
inline constexpr int kOddMultiples = kWindowMultiples / 2;
template <int N>
struct SparseDigits {
  explicit SparseDigits(const FixedNumber<N>& k) {
    int carry = 0;
    for (int position = 0; position <= 64 * N;) {
      const int window = int(bitsAt(k, position, kWindowBits)) + carry;
      if (window % 2 == 0) {
        ++position;
        continue;
      }
      carry = window > kWindowMultiples;
      digit[position] = int8_t(window - (carry << kWindowBits));
      count = position + 1;
      position += kWindowBits;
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

// For each window the 16 multiples of a base point that its digit can ask for: a multiplication then needs no doubling.
template <class Entry, class Point>
const Entry* newBaseTable(Point base, int windows) {
  std::vector<Point> points;
  points.reserve(size_t(windows) * kWindowMultiples);
  for (int window = 0; window < windows; ++window) {
    points.push_back(base);
    points.push_back(base.doubled());
    for (int i = 2; i < kWindowMultiples; ++i) points.push_back(points.back().plus(base));
    base = points.back().doubled();
  }
  const auto inverses = invertEachZ(points);
  Entry* table = new Entry[points.size()];
  for (size_t i = 0; i < points.size(); ++i) table[i] = points[i].toAffine(inverses[i]);
  return table;
}

}  // namespace tolvane
