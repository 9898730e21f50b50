// What the writer and the reader of LZMA share: the adaptive probabilities of all decisions, and the state that chooses
// among them. Data is a row of literals, matches, and repeats of one of the last four distances.
#pragma once
#include <algorithm>
#include <array>
#include <cstdint>
#include <vector>

namespace tolvane::lzma {

constexpr uint32_t kProbabilityBits = 11, kCertain = 1 << kProbabilityBits, kAdaptShift = 5;
constexpr uint32_t kMinRange = 1 << 24;
constexpr uint32_t kMinLength = 2, kMaxLength = 273;
constexpr uint32_t kMaxPhases = 16;  // the low bits of the position

// A distance less one is coded as a slot (its size and second bit), then its lower bits.
constexpr uint32_t kSlotBits = 6, kFirstLongSlot = 14, kShortDistances = 128, kAlignBits = 4;
constexpr uint32_t lengthClass(uint32_t length) { return std::min(length - kMinLength, 3u); }
constexpr uint32_t lowBitsOfSlot(uint32_t slot) { return slot / 2 - 1; }
constexpr uint32_t baseOfSlot(uint32_t slot) { return (2 | slot % 2) << lowBitsOfSlot(slot); }

struct Probability {  // that the next bit is 0
  uint16_t value = kCertain / 2;
};

// What the last few items were.
struct State {
  static constexpr uint32_t kCount = 12;
  uint8_t value = 0;

  bool wasLiteral() const { return value < 7; }
  State afterLiteral() const { return {uint8_t("\0\0\0\0\1\2\3\4\5\6\4\5"[value])}; }
  State afterMatch() const { return {uint8_t(wasLiteral() ? 7 : 10)}; }
  State afterRepeat() const { return {uint8_t(wasLiteral() ? 8 : 11)}; }
  State afterShortRepeat() const { return {uint8_t(wasLiteral() ? 9 : 11)}; }
};

struct LengthModel {
  Probability notLow, notMiddle;
  Probability low[kMaxPhases][8], middle[kMaxPhases][8], high[256];
};

struct Model {
  Model(uint32_t previousBits, uint32_t positionBits, uint32_t phaseBits)
      : phaseMask((1 << phaseBits) - 1),
        m_previousBits(previousBits),
        m_positionMask((1 << positionBits) - 1),
        m_literals(kLiteralTable << (previousBits + positionBits)) {}

  // 256 for a plain literal, and twice as many for one that is coded against the byte at the last distance.
  Probability* literalsAt(uint64_t position, uint8_t previous) {
    return &m_literals[kLiteralTable *
                       (((position & m_positionMask) << m_previousBits) + (previous >> (8 - m_previousBits)))];
  }
  Probability* lowBitsOf(uint32_t slot) { return shortDistances + baseOfSlot(slot) - slot; }

  const uint32_t phaseMask;
  Probability isMatch[State::kCount][kMaxPhases], isLongRepeat[State::kCount][kMaxPhases];
  Probability isRepeat[State::kCount], notRepeat0[State::kCount], notRepeat1[State::kCount], notRepeat2[State::kCount];
  Probability slots[4][1 << kSlotBits], shortDistances[kShortDistances], align[1 << kAlignBits];
  LengthModel matchLengths, repeatLengths;

 private:
  static constexpr size_t kLiteralTable = 0x300;
  const uint32_t m_previousBits, m_positionMask;
  std::vector<Probability> m_literals;
};

}  // namespace tolvane::lzma
