// Where the bytes of each position stood last, for several numbers of bytes: so the nearest place of a match of three
// bytes, of five and so on. All positions of a stretch are looked up at once, since nothing is a question there. One
// thread at a time.
#pragma once
#include <algorithm>
#include <bit>
#include <cstdint>

#include "compress/deflate/deflate_search.h"

namespace tolvane::deflate {

// Positions count from the start of the caller's buffer, which moves its bytes by multiples of 65536, and which can be
// read up to a window and 64 bytes more on both sides of the input. An object begins as zeroed memory. The numbers of
// bytes are the template's parameters; when one changes, its table has to be filled again.
class LastPlaces {
 public:
  static constexpr uint32_t kStretch = 2048, kMaxTables = 5;
  static constexpr int16_t kCompared = 16;  // bytes, in the last table if it is for long matches; else 7

  struct Found {
    int16_t offsets[kStretch + kLanes];  // one less than the distance
    int16_t lengths[kStretch + kLanes];  // as far as they were compared; 0: no match
  };

  void begin() { m_hashBits = 0; }  // with no memory of earlier input
  void bytesMovedDown(uint32_t distance) { m_entered -= std::min(m_entered, distance); }
  // Whether the bytes before a position are in the tables, but for a match that went beyond its stretch.
  bool isUpTo(uint32_t position) const { return m_hashBits && position - m_entered < kMaxMatch; }
  // The index of a position in what was found, or a stretch if it has not been looked up yet.
  uint32_t indexOf(uint32_t position) const {
    return m_hashBits && position < m_entered ? m_numFound - (m_entered - position) : kStretch;
  }
  uint32_t numFound() const { return m_numFound; }

  // Looks up n positions, up to a stretch. The input goes on to end.
  template <bool kHasLong, uint32_t... kNumBytes>
  [[gnu::always_inline]] void lookUp(const uint8_t* data, uint32_t position, uint32_t n, uint32_t end) {
    constexpr uint32_t kTables = sizeof...(kNumBytes), kLong = kHasLong ? kTables - 1 : kTables;
    enterWindow<kNumBytes...>(data, position, end);
    hash<kNumBytes...>(data + position, n);
    for (size_t i = 0; i < n; i++) {
      const uint8_t* const here = data + position + i;
      const auto bytes = load<uint64_t>(here);
#pragma GCC unroll 8
      for (uint32_t t = 0; t < kTables; t++) {
        const size_t hash = uint16_t(found[t].offsets[i]);
        const auto back = int16_t(m_tables[t][hash] - position - i);
        m_tables[t][hash] = uint16_t(position + i);
        found[t].offsets[i] = back;
        found[t].lengths[i] = t == kLong ? int16_t(std::countr_zero(~equalBytes(here, here + back)))
                                         : int16_t(std::countr_zero((bytes ^ load<uint64_t>(here + back)) | kLastBit));
      }
    }
#pragma GCC unroll 8
    for (uint32_t t = 0; t < kTables; t++) {
      int16_t *const offsets = found[t].offsets, *const lengths = found[t].lengths;
      for (uint32_t i = 0; i < n; i += kLanes) {
        Lanes &offset = *lanes(offsets + i), &length = *lanes(lengths + i);
        if (t != kLong) length >>= 3;
        length &= (offset < 0) & (length >= int16_t(kMinMatch));  // what is too far back seems to lie ahead
        offset = ~offset & 0x7FFF;
      }
      for (uint32_t i = n - std::min<uint32_t>(n, kCompared); i < n; i++)
        if (const uint32_t rest = end - position - i; uint32_t(lengths[i]) > rest)
          lengths[i] = int16_t(rest < kMinMatch ? 0 : rest);
    }
    m_entered = position + n;
    m_numFound = n;
  }

  Found found[kMaxTables];

 private:
  static constexpr uint32_t kMinHashBits = 8, kMaxHashBits = 16;
  static constexpr uint64_t kLastBit = uint64_t{1} << 63;
  typedef uint16_t Hashes __attribute__((vector_size(32), aligned(1)));

  // Leaves the hashes of n positions where their offsets will be. Each number of bytes goes on from the one before.
  template <uint32_t... kNumBytes>
  [[gnu::always_inline]] void hash(const uint8_t* bytes, uint32_t n) {
    // No more than the eight zeros behind the input allow, and the three bytes of a match.
    constexpr uint16_t kFactors[] = {0x9E35, 0x6A2F, 0xB4D5, 0x58C9, 0xE717, 0x3D6B,
                                     0xCA93, 0x71ED, 0x4F1B, 0x92D7, 0xA8E5};
    typedef uint8_t Bytes __attribute__((vector_size(kLanes), aligned(1)));
    const auto wide = [&](size_t i) -> Hashes* { return reinterpret_cast<Hashes*>(m_wideBytes + i); };
    for (size_t i = 0; i < n + kLanes; i += kLanes)
      *wide(i) = __builtin_convertvector(*reinterpret_cast<const Bytes*>(bytes + i), Hashes);
    for (size_t i = 0; i < n; i += kLanes) {
      uint32_t t = 0, hashed = 0;
      Hashes hash{};
      const auto goOnTo = [&](uint32_t numBytes) __attribute__((always_inline)) {
#pragma GCC unroll 16
        for (; hashed < numBytes; hashed++) hash ^= *wide(i + hashed) * kFactors[hashed];
        *reinterpret_cast<Hashes*>(found[t++].offsets + i) = hash >> (kMaxHashBits - m_hashBits);
      };
      (goOnTo(kNumBytes), ...);
    }
  }

  // The tables grow with the input, since clearing large ones would take longer than a short message does.
  template <uint32_t... kNumBytes>
  [[gnu::always_inline]] void enterWindow(const uint8_t* data, uint32_t position, uint32_t end) {
    if (const uint32_t bits = std::clamp(uint32_t(std::bit_width(end)), kMinHashBits, kMaxHashBits);
        bits > m_hashBits) {
      m_hashBits = bits;
      m_entered = 0;
      for (uint16_t* const places : m_tables) std::fill_n(places, 1 << bits, 0);
    }
    for (uint32_t p = std::max(m_entered, position - std::min(position, kWindowSize)), n; p < position; p += n) {
      n = std::min(position - p, kStretch);
      hash<kNumBytes...>(data + p, n);
      for (uint32_t t = 0; t < sizeof...(kNumBytes); t++)
        for (size_t i = 0; i < n; i++) m_tables[t][uint16_t(found[t].offsets[i])] = uint16_t(p + i);
    }
  }

  uint32_t m_hashBits;
  uint32_t m_entered;   // positions below are in the tables
  uint32_t m_numFound;  // the last of them
  uint16_t m_wideBytes[kStretch + 2 * kLanes];
  uint16_t m_tables[kMaxTables][1 << kMaxHashBits];  // the low bits of positions
};

}  // namespace tolvane::deflate
