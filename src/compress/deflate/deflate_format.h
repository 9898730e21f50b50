// The alphabets and limits of deflate (RFC 1951), which the compressor and the decoder share.
#pragma once
#include <array>
#include <cstdint>
#include <cstring>

namespace tolvane::deflate {

constexpr uint32_t kWindowSize = 32768, kWindowSize64 = 65536;
constexpr uint32_t kMinMatch = 3, kMaxMatch = 258;
constexpr uint32_t kMaxStored = 65535;
constexpr uint32_t kMaxCodeLength = 15, kMaxHeaderCodeLength = 7;

constexpr uint32_t kEndOfBlock = 256, kFirstLength = 257, kLastLength = 285;
constexpr uint32_t kNumLitLen = 288, kNumDistances = 32, kNumHeaderSymbols = 19;  // with the reserved ones
constexpr uint32_t kUsedDistances = 30;

enum BlockType : uint32_t { kStored, kFixed, kDynamic };

// The symbols with which a block's header repeats code lengths.
enum Repeat : uint32_t { kRepeatLast = 16, kFewZeros, kManyZeros };
constexpr uint8_t kRepeatBits[] = {2, 3, 7}, kRepeatBase[] = {3, 3, 11};
constexpr uint8_t kHeaderOrder[kNumHeaderSymbols] = {16, 17, 18, 0, 8, 7, 9, 6, 10, 5, 11, 4, 12, 3, 13, 2, 14, 1, 15};

constexpr uint32_t lengthExtraBits(uint32_t symbol) {
  const uint32_t index = symbol - kFirstLength;
  return index < 8 || symbol == kLastLength ? 0 : index / 4 - 1;
}
constexpr uint32_t lengthBase(uint32_t symbol) {
  const uint32_t index = symbol - kFirstLength;
  if (symbol == kLastLength) return kMaxMatch;
  return kMinMatch + (index < 8 ? index : (4 + index % 4) << lengthExtraBits(symbol));
}
constexpr uint32_t lengthEnd(uint32_t symbol) {  // behind the last one
  return symbol == kLastLength ? kMaxMatch + 1 : lengthBase(symbol + 1);
}
inline constexpr auto kSymbolOfLength = [] {
  std::array<uint16_t, kMaxMatch + 1> symbols{};
  for (uint32_t s = kFirstLength; s <= kLastLength; s++)
    for (uint32_t length = lengthBase(s); length <= kMaxMatch; length++) symbols[length] = uint16_t(s);
  return symbols;
}();
constexpr uint32_t symbolOfLength(uint32_t length) { return kSymbolOfLength[length]; }
constexpr uint32_t distanceExtraBits(uint32_t symbol) { return symbol < 4 ? 0 : symbol / 2 - 1; }
constexpr uint32_t distanceBase(uint32_t symbol) {
  return 1 + (symbol < 4 ? symbol : (2 + symbol % 2) << distanceExtraBits(symbol));
}

// The code lengths of a fixed block: literals and lengths, then distances.
inline constexpr auto kFixedLengths = [] {
  std::array<uint8_t, kNumLitLen + kNumDistances> lengths{};
  for (uint32_t i = 0; i < lengths.size(); i++) lengths[i] = i < 144 ? 8 : i < 256 ? 9 : i < 280 ? 7 : i < 288 ? 8 : 5;
  return lengths;
}();

inline constexpr auto kReversedBytes = [] {
  std::array<uint8_t, 256> reversed{};
  for (uint32_t i = 1; i < 256; i++) reversed[i] = uint8_t(reversed[i / 2] / 2 | i << 7);
  return reversed;
}();

// Huffman codes are sent with their highest bit first, everything else with the lowest.
constexpr uint32_t reverseCode(uint32_t code, uint32_t length) {
  return uint32_t(kReversedBytes[code & 0xFF] << 8 | kReversedBytes[code >> 8 & 0xFF]) >> (16 - length);
}

template <class Word>
[[gnu::always_inline]] inline Word load(const uint8_t* p) {
  Word word;
  std::memcpy(&word, p, sizeof word);
  return word;
}
template <class Word>
[[gnu::always_inline]] inline void store(uint8_t* p, Word word) {
  std::memcpy(p, &word, sizeof word);
}

}  // namespace tolvane::deflate
