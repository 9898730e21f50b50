#include "core/lists/hash_slots.h"

#include <algorithm>
#include <array>
#include <bit>
#include <span>
#include <utility>

#include "core/bytes/byte_order.h"
#include "platform/large_pages.h"
#include "platform/random.h"

namespace tolvane {

static std::array<uint64_t, 4> makeKeys() {
  std::array<uint64_t, 4> keys;
  if (getEntropy(keys.data(), sizeof keys)) return keys;
  return {0x243F6A8885A308D3, 0x13198A2E03707344, 0xA4093822299F31D0, 0x082EFA98EC4E6C89};  // digits of pi
}

// Both halves of the product: every bit of the result depends on nearly all bits of the factors.
static uint64_t fold(uint64_t a, uint64_t b) {
  const __uint128_t product = __uint128_t{a} * b;
  return uint64_t(product) ^ uint64_t(product >> 64);
}

uint64_t hashText(std::string_view text) {
  static const std::array<uint64_t, 4> keys = makeKeys();
  const char* p = text.data();
  size_t n = text.size();
  uint64_t state = fold(keys[0] ^ n, keys[1]);
  // Each factor has a secret in it, so that no text can make one of them 0.
  const auto mixIn = [&state](uint64_t first, uint64_t second) { state = fold(first ^ keys[2], second ^ state); };
  for (; n > 16; p += 16, n -= 16) mixIn(readUint64(true, p), readUint64(true, p + 8));
  if (n >= 8) {
    mixIn(readUint64(true, p), readUint64(true, p + n - 8));
  } else if (n >= 4) {
    mixIn(readUint32(true, p), readUint32(true, p + n - 4));
  } else if (n > 0) {
    mixIn(uint8_t(p[0]) << 8 | uint8_t(p[n / 2]), uint8_t(p[n - 1]));
  }
  return fold(state, keys[3] | 1) | 1;
}

bool HashSlots::reserve(size_t count) {
  constexpr size_t kFewestSlots = 16;
  if (count <= m_capacity / 2) return true;
  if (count > INT32_MAX) return false;
  const size_t capacity = std::bit_ceil(std::max(2 * count, kFewestSlots));
  std::unique_ptr<uint64_t[], Free> words(static_cast<uint64_t*>(calloc(capacity, sizeof(uint64_t))));
  if (!words) return false;
  preferLargePagesForBlock(words.get(), capacity * sizeof(uint64_t));
  words.swap(m_words);
  for (const uint64_t word : std::span(words.get(), std::exchange(m_capacity, capacity))) {
    if (word != 0) place(word);
  }
  return true;
}

void HashSlots::place(uint64_t word) {
  size_t i = homeOf(word);
  while (m_words[i] != 0) i = after(i);
  m_words[i] = word;
}

bool HashSlots::insert(uint64_t word) {
  if (!reserve(m_count + 1)) return false;
  place(word);
  ++m_count;
  return true;
}

// A search ends at a free slot, so the words that were placed beyond this one move up.
void HashSlots::erase(uint64_t* slot) {
  const auto steps = [this](size_t from, size_t to) { return (to - from) & (m_capacity - 1); };
  size_t gap = size_t(slot - m_words.get());
  for (size_t i = after(gap); m_words[i] != 0; i = after(i)) {
    if (steps(homeOf(m_words[i]), i) >= steps(gap, i)) m_words[std::exchange(gap, i)] = m_words[i];
  }
  m_words[gap] = 0;
  --m_count;
}

}  // namespace tolvane
