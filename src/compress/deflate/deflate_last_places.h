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
// read up to a window and 64 bytes more on both sides of the input. An object begins as zeroed memory, and always works
// with the same numbers of bytes, which are the template's parameters, until it begins again.
class LastPlaces {
 public:
  static constexpr uint32_t kStretch = 2048, kMaxTables = 5, kLanes = 16;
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

  // Looks up n positions, up to a stretch. The input goes on to end.
  template <bool kHasLong, uint32_t... kNumBytes>
  [[gnu::always_inline]] void lookUp(const uint8_t* data, uint32_t position, uint32_t n, uint32_t end) {
    constexpr uint32_t kTables = sizeof...(kNumBytes), kLong = kHasLong ? kTables - 1 : kTables;
    enterWindow<kNumBytes...>(data, position, end);
    for (size_t i = 0; i < n; i++) {
      const uint8_t* const here = data + position + i;
      const auto bytes = load<uint64_t>(here);
      uint32_t t = 0;
      const auto look = [&](uint32_t numBytes) __attribute__((always_inline)) {
        uint16_t& last = place(t, numBytes, bytes);
        const auto back = int16_t(last - position - i);
        last = uint16_t(position + i);
        found[t].offsets[i] = int16_t(~back);
        found[t].lengths[i] = t == kLong ? int16_t(std::countr_zero(~equalBytes(here, here + back)))
                                         : int16_t(std::countr_zero((bytes ^ load<uint64_t>(here + back)) | kLastBit));
        t++;
      };
      (look(kNumBytes), ...);
    }
    for (uint32_t t = 0; t < kTables; t++) {
      int16_t *const offsets = found[t].offsets, *const lengths = found[t].lengths;
      for (uint32_t i = 0; i < n; i += kLanes) {
        Lanes &offset = *lanes(offsets + i), &length = *lanes(lengths + i);
        if (t != kLong) length >>= 3;
        length &= (offset >= 0) & (length >= int16_t(kMinMatch));  // what is too far back seems to lie ahead
        offset &= 0x7FFF;
      }
      for (uint32_t i = n - std::min<uint32_t>(n, kCompared); i < n; i++)
        lengths[i] = int16_t(std::min<uint32_t>(lengths[i], end - position - i));
    }
    m_entered = position + n;
    m_numFound = n;
  }

  Found found[kMaxTables];

 private:
  static constexpr uint32_t kMinHashBits = 8, kMaxHashBits = 16;
  static constexpr uint32_t kRemembered = 8192;  // of what others have searched
  static constexpr uint64_t kLastBit = uint64_t{1} << 63;
  typedef int16_t Lanes __attribute__((vector_size(32), aligned(1)));
  static Lanes* lanes(int16_t* p) { return reinterpret_cast<Lanes*>(p); }

  [[gnu::always_inline]] uint16_t& place(uint32_t table, uint32_t numBytes, uint64_t bytes) {
    return m_tables[table][bytes * (0x9E3779B97F4A7C15 << (64 - 8 * numBytes)) >> (64 - m_hashBits)];
  }

  // The tables grow with the input, since clearing large ones would take longer than a short message does.
  template <uint32_t... kNumBytes>
  [[gnu::always_inline]] void enterWindow(const uint8_t* data, uint32_t position, uint32_t end) {
    if (const uint32_t bits = std::clamp(uint32_t(std::bit_width(end)), kMinHashBits, kMaxHashBits);
        bits > m_hashBits) {
      m_hashBits = bits;
      m_entered = 0;
      for (uint32_t t = 0; t < sizeof...(kNumBytes); t++) std::fill_n(m_tables[t], 1 << bits, 0);
    }
    for (size_t p = std::max(m_entered, position - std::min(position, kRemembered)); p < position; p++) {
      uint32_t t = 0;
      ((place(t++, kNumBytes, load<uint64_t>(data + p)) = uint16_t(p)), ...);
    }
  }

  uint32_t m_hashBits;
  uint32_t m_entered;                                // positions below are in the tables
  uint32_t m_numFound;                               // the last of them
  uint16_t m_tables[kMaxTables][1 << kMaxHashBits];  // the low bits of positions
};

}  // namespace tolvane::deflate
