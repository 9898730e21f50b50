#include "text/large_number.h"

#include <algorithm>
#include <bit>
#include <cstdint>
#include <cstring>
#include <memory>
#include <vector>

#include "core/bytes/data_buffer.h"
#include "core/string/string_buffer.h"

namespace tolvane {

namespace {

// Whoever encodes a number may keep it secret.
template <class T>
struct WipingAllocator : std::allocator<T> {
  template <class Other>
  struct rebind {
    using other = WipingAllocator<Other>;
  };
  void deallocate(T* p, size_t n) {
    explicit_bzero(p, n * sizeof(T));
    std::allocator<T>::deallocate(p, n);
  }
};
template <class T>
using Wiped = std::vector<T, WipingAllocator<T>>;

using Wide = unsigned __int128;
using Limbs = Wiped<uint64_t>;  // the digits of a number in a base up to kMostBase, the lowest one first

constexpr uint64_t kMostBase = uint64_t(1) << 48;
constexpr int kMostHalvings = 16;  // of numbers with such digits: their sums stay below 2^64

// r = a * b without carries: 2 n sums of products. An odd n is not halved. Needs room for 3 n more.
void multiply(const uint64_t* a, const uint64_t* b, size_t n, Wide* r, Wide* room) {
  if (n % 2 != 0) {
    for (size_t k = 0; k < 2 * n; ++k) {
      Wide sum = 0;
      for (size_t i = k < n ? 0 : k - n + 1; i < std::min(k + 1, n); ++i) sum += Wide(a[i]) * b[k - i];
      r[k] = sum;
    }
    return;
  }
  // (a0 + a1 x) (b0 + b1 x) takes three products: the one in the middle is (a0 + a1) (b0 + b1) less the two others.
  const size_t half = n / 2;
  multiply(a, b, half, r, room);
  multiply(a + half, b + half, half, r + n, room);
  uint64_t* const sums = reinterpret_cast<uint64_t*>(room);
  for (size_t i = 0; i < half; ++i) {
    sums[i] = a[i] + a[half + i];
    sums[half + i] = b[i] + b[half + i];
  }
  Wide* const middle = room + half;
  multiply(sums, sums + half, half, middle, middle + n);
  for (size_t i = 0; i < n; ++i) middle[i] -= r[i] + r[n + i];
  for (size_t i = 0; i < n; ++i) r[half + i] += middle[i];
}

// number = number * factor + add
void multiplyAdd(uint64_t* number, size_t n, uint64_t factor, uint64_t add, uint64_t base) {
  Wide carry = add;
  for (size_t i = 0; i < n; ++i) {
    carry += Wide(number[i]) * factor;
    number[i] = uint64_t(carry % base);
    carry /= base;
  }
}

// The same number in a larger base. Short pieces are converted one by one, and then joined in pairs.
void changeBase(Limbs& number, uint64_t from, uint64_t to) {
  constexpr size_t kShort = 64;
  const int halvings = std::min(int(std::bit_width(number.size() / kShort)), kMostHalvings);
  const size_t piece = ((number.size() + (size_t(1) << halvings) - 1) >> halvings) | 1;
  number.resize(piece << halvings);
  Limbs digits(piece);
  for (size_t at = 0; at < number.size(); at += piece) {
    std::fill(digits.begin(), digits.end(), 0);
    for (size_t i = piece; i-- > 0;) multiplyAdd(digits.data(), piece - i, from, number[at + i], to);
    std::copy(digits.begin(), digits.end(), number.begin() + ptrdiff_t(at));
  }
  if (halvings == 0) return;

  Limbs power(piece);  // from to the power of a piece's length
  power[0] = 1;
  for (size_t i = 0; i < piece; ++i) multiplyAdd(power.data(), piece, from, 0, to);
  Wiped<Wide> product(number.size() * 5 / 2);
  const auto addProduct = [&](const uint64_t* a, const uint64_t* b, size_t n, uint64_t* sum) {
    multiply(a, b, n, product.data(), product.data() + 2 * n);
    Wide carry = 0;
    for (size_t i = 0; i < 2 * n; ++i) {
      carry += product[i] + sum[i];
      sum[i] = uint64_t(carry % to);
      carry /= to;
    }
  };
  for (size_t n = piece; n < number.size(); n *= 2) {
    for (size_t at = 0; at < number.size(); at += 2 * n) {
      const Limbs high(number.begin() + ptrdiff_t(at + n), number.begin() + ptrdiff_t(at + 2 * n));
      std::fill_n(number.begin() + ptrdiff_t(at + n), n, 0);
      addProduct(high.data(), power.data(), n, &number[at]);
    }
    if (4 * n > number.size()) break;
    Limbs square(2 * n);
    addProduct(power.data(), power.data(), n, square.data());
    power = std::move(square);
  }
}

}  // namespace

// So many digits go into a limb, and this is its base.
struct DigitGroup {
  explicit DigitGroup(uint64_t radix) {
    while (base < kMostBase / radix) base *= radix, ++size;
  }
  uint64_t base = 1;
  size_t size = 0;
};

bool appendAsDigits(const void* data, size_t n, std::string_view alphabet, StringBuffer& out) {
  constexpr size_t kBytes = 5;
  const uint8_t* const bytes = static_cast<const uint8_t*>(data);
  const DigitGroup group(alphabet.size());
  Limbs number((n + kBytes - 1) / kBytes);
  for (size_t i = 0; i < n; ++i) number[i / kBytes] |= uint64_t(bytes[n - 1 - i]) << (8 * (i % kBytes));
  changeBase(number, uint64_t(1) << (8 * kBytes), group.base);
  Wiped<char> text;
  text.reserve(number.size() * group.size);
  for (uint64_t limb : number) {
    for (size_t i = 0; i < group.size; ++i, limb /= alphabet.size()) text.push_back(alphabet[limb % alphabet.size()]);
  }
  std::reverse(text.begin(), text.end());
  const std::string_view digits(text.data(), text.size());
  return out.append(digits.substr(std::min(digits.find_first_not_of(alphabet[0]), digits.size())));
}

bool appendFromDigits(std::string_view text, std::string_view alphabet, DataBuffer& out) {
  constexpr size_t kBytes = 6;
  const DigitGroup group(alphabet.size());
  Limbs number;
  for (; !text.empty(); text.remove_suffix(std::min(text.size(), group.size))) {
    uint64_t limb = 0;
    for (const char c : text.substr(text.size() - std::min(text.size(), group.size)))
      limb = limb * alphabet.size() + alphabet.find(c);
    number.push_back(limb);
  }
  changeBase(number, group.base, uint64_t(1) << (8 * kBytes));
  Wiped<uint8_t> bytes;
  bytes.reserve(number.size() * kBytes);
  for (const uint64_t limb : number) {
    for (size_t i = 0; i < kBytes; ++i) bytes.push_back(uint8_t(limb >> (8 * i)));
  }
  std::reverse(bytes.begin(), bytes.end());
  const auto first = std::find_if(bytes.begin(), bytes.end(), [](uint8_t byte) { return byte != 0; });
  return out.append(std::to_address(first), size_t(bytes.end() - first));
}

constexpr std::string_view kDecimal = "0123456789";

bool encodeDecimal(const void* bytes, size_t n, StringBuffer& out) {
  const auto before = out.getSize();
  return appendAsDigits(bytes, n, kDecimal, out) && (out.getSize() != before || out.append("0"));
}

bool decodeDecimal(std::string_view text, DataBuffer& out) {
  if (text.starts_with('-')) text.remove_prefix(1);
  return appendFromDigits(text.substr(0, text.find_first_not_of(kDecimal)), kDecimal, out);
}

}  // namespace tolvane
