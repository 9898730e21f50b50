// The inner steps of the conversions between UTF-8 and UTF-16, for the files of this folder. UTF-16 is little-endian
// and lies anywhere in memory, so it is read and written as bytes.
#pragma once
#include <cstddef>
#include <cstdint>
#include <cstring>

#include "core/bytes/simd.h"

namespace tolvane::utf {

inline uint16_t load16(const uint8_t* p) {
  uint16_t unit;
  std::memcpy(&unit, p, 2);
  return unit;
}
inline uint8_t* store16(uint8_t* p, uint16_t unit) {
  std::memcpy(p, &unit, 2);
  return p + 2;
}

constexpr bool isHighSurrogate(uint32_t unit) { return (unit & 0xFFFFFC00) == 0xD800; }
constexpr bool isLowSurrogate(uint32_t unit) { return (unit & 0xFFFFFC00) == 0xDC00; }
constexpr uint32_t joinSurrogates(uint32_t high, uint32_t low) { return (high << 10) + low - 0x35FDC00; }

// One character as UTF-8: 1 to 4 bytes. Surrogates get their three-byte form.
inline uint8_t* storeUtf8(uint8_t* out, uint32_t c) {
  if (c < 0x80) {
    *out++ = uint8_t(c);
  } else if (c < 0x800) {
    *out++ = uint8_t(0xC0 | c >> 6);
    *out++ = uint8_t(0x80 | (c & 0x3F));
  } else if (c < 0x10000) {
    *out++ = uint8_t(0xE0 | c >> 12);
    *out++ = uint8_t(0x80 | (c >> 6 & 0x3F));
    *out++ = uint8_t(0x80 | (c & 0x3F));
  } else {
    *out++ = uint8_t(0xF0 | c >> 18);
    *out++ = uint8_t(0x80 | (c >> 12 & 0x3F));
    *out++ = uint8_t(0x80 | (c >> 6 & 0x3F));
    *out++ = uint8_t(0x80 | (c & 0x3F));
  }
  return out;
}

// One character as UTF-16.
inline uint8_t* storeUtf16(uint8_t* out, uint32_t c) {
  if (c < 0x10000) return store16(out, uint16_t(c));
  out = store16(out, uint16_t(0xD7C0 + (c >> 10)));
  return store16(out, uint16_t(0xDC00 | (c & 0x3FF)));
}

// The well-formed sequence at p (encoded surrogates count as such): its length, and its character; 0 for none.
inline int readUtf8(const uint8_t* p, const uint8_t* end, uint32_t& c) {
  const auto next = [p](int i) { return uint32_t(p[i] ^ 0x80); };  // below 0x40 for a continuation byte
  const size_t left = size_t(end - p);
  if (left == 0) return 0;
  const uint32_t lead = p[0];
  if (lead < 0x80) {
    c = lead;
    return 1;
  }
  if (lead < 0xC2 || left < 2 || next(1) >= 0x40) return 0;
  if (lead < 0xE0) {
    c = (lead & 0x1F) << 6 | next(1);
    return 2;
  }
  if (left < 3 || next(2) >= 0x40) return 0;
  if (lead < 0xF0) {
    c = (lead & 0xF) << 12 | next(1) << 6 | next(2);
    return c < 0x800 ? 0 : 3;
  }
  if (lead > 0xF4 || left < 4 || next(3) >= 0x40) return 0;
  c = (lead & 7) << 18 | next(1) << 12 | next(2) << 6 | next(3);
  return c < 0x10000 || c > 0x10FFFF ? 0 : 4;
}

// The units that begin before `stop`, of which a pair may end behind it. A surrogate alone gets its three-byte form.
inline uint8_t* storeUnits(const uint8_t*& units, const uint8_t* stop, const uint8_t* end, uint8_t* out) {
  while (units < stop) {
    uint32_t c = load16(units);
    units += 2;
    if (isHighSurrogate(c) && units < end && isLowSurrogate(load16(units))) {
      c = joinSurrogates(c, load16(units));
      units += 2;
    }
    out = storeUtf8(out, c);
  }
  return out;
}

// Takes back the units of a character that begins ahead of p and ends behind it. Returns its place, or else p.
inline const uint8_t* withoutCutCharacter(const uint8_t* start, const uint8_t* p, uint8_t*& out) {
  for (int back = 1; back <= 3 && back <= p - start; back++) {
    const uint8_t byte = p[-back];
    if (byte < 0x80) break;
    if (byte < 0xC0) continue;
    if (back >= (byte < 0xE0 ? 2 : byte < 0xF0 ? 3 : 4)) break;
    out -= byte >= 0xF0 && back > 1 ? 4 : 2;
    return p - back;
  }
  return p;
}

// The start of a text as far as it is ASCII without NUL, in steps of 16 characters: its length, and its way between
// bytes and units. The caller takes the next characters one by one before it tries again.
inline size_t asciiRun(const uint8_t* p, size_t n) {
  size_t i = 0;
  for (; i + 16 <= n; i += 16) {
    const __m128i bytes = _mm_loadu_si128(reinterpret_cast<const __m128i*>(p + i));
    const int fits = _mm_movemask_epi8(_mm_cmpgt_epi8(bytes, _mm_setzero_si128()));
    if (fits != 0xFFFF) return i + size_t(__builtin_ctz(~unsigned(fits)));
  }
  return i;
}

inline size_t asciiToUnits(const uint8_t* p, size_t n, uint8_t* out) {
  const __m128i zero = _mm_setzero_si128();
  size_t i = 0;
  for (; i + 16 <= n; i += 16) {
    const __m128i bytes = _mm_loadu_si128(reinterpret_cast<const __m128i*>(p + i));
    if (_mm_movemask_epi8(_mm_cmpgt_epi8(bytes, zero)) != 0xFFFF) break;
    _mm_storeu_si128(reinterpret_cast<__m128i*>(out + 2 * i), _mm_unpacklo_epi8(bytes, zero));
    _mm_storeu_si128(reinterpret_cast<__m128i*>(out + 2 * i + 16), _mm_unpackhi_epi8(bytes, zero));
  }
  return i;
}

inline size_t unitsToAscii(const uint8_t* units, size_t count, uint8_t* out) {
  size_t i = 0;
  for (; i + 16 <= count; i += 16) {
    const __m128i low = _mm_loadu_si128(reinterpret_cast<const __m128i*>(units + 2 * i));
    const __m128i high = _mm_loadu_si128(reinterpret_cast<const __m128i*>(units + 2 * i + 16));
    const __m128i bytes = _mm_packus_epi16(low, high);  // units above 0xFF become 0 or 0xFF
    if (_mm_movemask_epi8(_mm_cmpgt_epi8(bytes, _mm_setzero_si128())) != 0xFFFF) break;
    _mm_storeu_si128(reinterpret_cast<__m128i*>(out + i), bytes);
  }
  return i;
}

}  // namespace tolvane::utf
