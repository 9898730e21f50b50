/*
 * Converts between UTF-8, UTF-16 and Latin-1 and checks the structure of UTF-8, many bytes at a
 * time. The public functions at the end choose at each call between the code of wide, that of avx2
 * and what is left for older processors. A converter moves its input pointer as far as it got and
 * returns the end of its output, so the caller can go on by single characters from there. The SSE
 * loops turn a block into a bit mask and look up in a table how its bytes are to be moved.
 * convertRest deals with ends too short for the larger vectors.
 */
#include "text/utf_vector.h"

#include <algorithm>
#include <array>
#include <cstring>

#include "core/bytes/cpu.h"
#include "core/bytes/simd.h"
#include "text/avx2_vector.h"
#include "text/utf.h"
#include "text/wide_vector.h"

// Lets single functions use these instructions whatever the rest of the file is compiled for. They
// may run only after cpuHas has confirmed both.
#define TARGET __attribute__((target("ssse3,sse4.1")))

namespace tolvane::utf {

namespace {

using Shuffle = std::array<uint8_t, 16>;
constexpr uint8_t kZero = 0x80;  // a byte that becomes 0

__m128i load(const void* p) { return _mm_loadu_si128(static_cast<const __m128i*>(p)); }
void store(void* p, __m128i v) { _mm_storeu_si128(static_cast<__m128i*>(p), v); }

// Where characters end among 12 bytes of UTF-8 decides how they are laid out for decoding: six characters of up to two
// bytes in 16 bits each, or four of up to three bytes in 32 bits each, with the last byte of a character lowest. The
// layouts are few, so that they stay in the processor's first cache.
struct Layouts {
  struct Choice {
    uint8_t layout = 0, bytes = 0;  // no bytes: one of the characters is longer
  };
  // The index has bit i set when a character ends at byte i. "aé" followed by ASCII begins with
  // the bits 1, 0, 1.
  std::array<Choice, 4096> byEnds{};
  // Six characters of one or two bytes have 2^6 = 64 layouts, and four of one to three bytes have
  // at most 3^4 = 81. All indices fit in a byte.
  std::array<Shuffle, 64 + 81> shuffles{};  // first those of six characters
  static constexpr uint8_t kFirstOfFour = 64;

  Layouts() {
    uint8_t sixes = 0, fours = kFirstOfFour;
    for (unsigned ends = 0; ends < byEnds.size(); ends++) {
      // Six are tried first, as they bring the decoder further in one step. If four do not fit
      // either, the entry keeps its 0 bytes.
      if (!add(ends, 6, sixes)) add(ends, 4, fours);
    }
  }

 private:
  bool add(unsigned ends, unsigned count, uint8_t& used) {
    Shuffle shuffle;
    shuffle.fill(kZero);
    const unsigned longest = count == 6 ? 2 : 3, lane = count == 6 ? 2 : 4;
    unsigned start = 0, done = 0;
    for (unsigned i = 0; i < 12 && done < count; i++) {
      if (!(ends >> i & 1)) continue;
      if (i + 1 - start > longest) return false;
      // The order of bytes turns round within a lane: for a first character C3 A9, shuffle[0] is 1
      // and shuffle[1] is 0, so the lane reads as 0xC3A9.
      for (unsigned byte = start; byte <= i; byte++) shuffle[done * lane + i - byte] = uint8_t(byte);
      start = i + 1;
      done++;
    }
    if (done < count) return false;
    uint8_t at = count == 6 ? 0 : kFirstOfFour;
    while (at < used && shuffles[at] != shuffle) at++;
    // Many values of `ends` differ only behind the last character taken, and these share one
    // layout.
    if (at == used) shuffles[used++] = shuffle;
    // `start` is now the number of bytes that the characters take up together.
    byEnds[ends] = {at, uint8_t(start)};
    return true;
  }
};

// The other way: eight units of up to two bytes in UTF-8, by which of them are ASCII; or four units of up to three
// bytes, by which of them have more than one byte, and which have three.
struct Packing {
  Shuffle shuffle{};
  uint8_t bytes = 0;
};

constexpr auto kPackPairs = [] {
  std::array<Packing, 256> all{};
  for (unsigned ascii = 0; ascii < 256; ascii++) {
    Packing& packing = all[ascii];
    for (unsigned i = 0; i < 8; i++) {
      // The encoder puts the lead byte in the low half of a unit and the trailing byte in the high
      // half, so the low one goes first. An ASCII unit gives only its low byte.
      packing.shuffle[packing.bytes++] = uint8_t(2 * i);
      if (!(ascii >> i & 1)) packing.shuffle[packing.bytes++] = uint8_t(2 * i + 1);
    }
  }
  return all;
}();

constexpr auto kPackTriples = [] {
  std::array<Packing, 256> all{};
  for (unsigned sizes = 0; sizes < 256; sizes++) {
    Packing& packing = all[sizes];
    for (unsigned i = 0; i < 4; i++) {
      const bool two = sizes >> i & 1, three = sizes >> (i + 4) & 1;
      // The first byte of a character lies highest in its lane, so the bytes are taken from the
      // top down. With all four units at three bytes this makes 12.
      if (three) packing.shuffle[packing.bytes++] = uint8_t(4 * i + 2);
      if (two) packing.shuffle[packing.bytes++] = uint8_t(4 * i + 1);
      packing.shuffle[packing.bytes++] = uint8_t(4 * i);
    }
  }
  return all;
}();

}  // namespace

// Six characters of up to two bytes. A lead byte has the form 110xxxxx and its character is no ASCII; a byte alone is.
TARGET static inline bool decodeSix(__m128i laid, uint8_t* out) {
  // Joins the payload bits: 0xC3A9 gives 0x29 from the low byte and 0x0300 >> 2 = 0xC0 from the
  // high one, together 0xE9.
  const __m128i units = _mm_or_si128(_mm_and_si128(laid, _mm_set1_epi16(0x7F)),
                                     _mm_srli_epi16(_mm_and_si128(laid, _mm_set1_epi16(0x1F00)), 2));
  const __m128i lead =
      _mm_cmpeq_epi16(_mm_and_si128(laid, _mm_set1_epi16(int16_t(0xE000))), _mm_set1_epi16(int16_t(0xC000)));
  // A value below 0x80 in two bytes is an overlong form and is refused: C1 81 would give 0x41.
  const __m128i two = _mm_andnot_si128(_mm_cmpgt_epi16(_mm_set1_epi16(0x80), units), lead);
  const __m128i one = _mm_cmpeq_epi16(_mm_and_si128(laid, _mm_set1_epi16(int16_t(0xFF80))), _mm_setzero_si128());
  // Writes 16 bytes of which 12 count, and does so before the result of the check is known. The
  // caller moves `out` only on success.
  store(out, units);
  return _mm_movemask_epi8(_mm_or_si128(one, two)) == 0xFFFF;
}

// Four characters of up to three bytes, in the same way.
TARGET static inline bool decodeFour(__m128i laid, uint8_t* out) {
  const __m128i low = _mm_and_si128(laid, _mm_set1_epi32(0x7F));
  const __m128i middle = _mm_srli_epi32(_mm_and_si128(laid, _mm_set1_epi32(0x3F00)), 2);
  const __m128i high = _mm_srli_epi32(_mm_and_si128(laid, _mm_set1_epi32(0x0F0000)), 4);
  // E2 82 AC lies here as 0xE282AC and gives 0x2C, 0x80 and 0x2000, together 0x20AC.
  const __m128i units = _mm_or_si128(_mm_or_si128(low, middle), high);
  const __m128i lead3 = _mm_cmpeq_epi32(_mm_and_si128(laid, _mm_set1_epi32(0xF00000)), _mm_set1_epi32(0xE00000));
  // Three bytes need a value of at least 0x800, or the form is overlong. Encoded surrogates are
  // not refused.
  const __m128i three = _mm_andnot_si128(_mm_cmpgt_epi32(_mm_set1_epi32(0x800), units), lead3);
  const __m128i lead2 = _mm_cmpeq_epi32(_mm_and_si128(laid, _mm_set1_epi32(0xFFE000)), _mm_set1_epi32(0xC000));
  const __m128i two = _mm_andnot_si128(_mm_cmpgt_epi32(_mm_set1_epi32(0x80), units), lead2);
  const __m128i one = _mm_cmpeq_epi32(_mm_and_si128(laid, _mm_set1_epi32(0xFFFF80)), _mm_setzero_si128());
  // No value is above 0xFFFF, so packing changes none. The lower 8 bytes are the result and the
  // upper ones repeat them.
  store(out, _mm_packus_epi32(units, units));
  return _mm_movemask_epi8(_mm_or_si128(_mm_or_si128(one, two), three)) == 0xFFFF;
}

TARGET static uint8_t* utf8ToUnitsSse(const uint8_t*& p, const uint8_t* end, uint8_t* out, const uint8_t* outEnd) {
  static const Layouts& layouts = *new Layouts;
  const __m128i zero = _mm_setzero_si128();
  for (;;) {
    // 64 bytes are worked on, and one more is needed to tell whether a character ends at the last
    // of them. They become at most 128 bytes of units. What is too short for this stays for the
    // caller.
    if (end - p < 65 || outEnd - out < 128 + 32) return out;
    // Where characters end in the next 64 bytes. Working through this costs less than asking again at every step.
    uint64_t ends = 0;
    for (int i = 0; i < 4; i++) {
      // A byte is the last of its character when the next one is no continuation byte, hence the
      // load from p + 1. As signed numbers, 0x80 to 0xBF are those below -64.
      const __m128i continuation = _mm_cmplt_epi8(load(p + 1 + 16 * i), _mm_set1_epi8(-64));
      ends |= uint64_t(~unsigned(_mm_movemask_epi8(continuation)) & 0xFFFF) << (16 * i);
    }
    // Beyond this point fewer than 16 bits of `ends` would be left. The outer loop then asks anew
    // from where p stands.
    for (const uint8_t* const stop = p + 64 - 16; p <= stop;) {
      const __m128i bytes = load(p);
      // Sixteen ends alone do not prove ASCII, since a lead byte without its continuation is an
      // end as well.
      if ((ends & 0xFFFF) == 0xFFFF && _mm_movemask_epi8(bytes) == 0) {
        store(out, _mm_unpacklo_epi8(bytes, zero));
        store(out + 16, _mm_unpackhi_epi8(bytes, zero));
        p += 16;
        out += 32;
        ends >>= 16;
        continue;
      }
      const Layouts::Choice choice = layouts.byEnds[ends & 0xFFF];
      const __m128i laid = _mm_shuffle_epi8(bytes, load(&layouts.shuffles[choice.layout]));
      if (choice.bytes == 0) {
        uint32_t c;
        // A character too long for the layouts is taken alone, and `ends` moves on by its length
        // to stay in step with p.
        const int length = readUtf8(p, end, c);
        if (length == 0) return out;
        out = storeUtf16(out, c);
        p += length;
        ends >>= length;
        continue;
      }
      const bool six = choice.layout < Layouts::kFirstOfFour;
      // If one character of the group is malformed, none of the group is counted. p and `out` stay
      // ahead of it, and the caller finds the place.
      if (!(six ? decodeSix(laid, out) : decodeFour(laid, out))) return out;
      out += six ? 12 : 8;
      p += choice.bytes;
      ends >>= choice.bytes;
    }
  }
}

TARGET static uint8_t* unitsToUtf8Sse(const uint8_t*& units, const uint8_t* end, uint8_t* out) {
  const __m128i zero = _mm_setzero_si128();
  for (; end - units >= 16; units += 16) {
    const __m128i eight = load(units);
    // A unit of 0 ends the loop, and the caller goes on from the start of these eight.
    if (_mm_movemask_epi8(_mm_cmpeq_epi16(eight, zero))) break;
    const __m128i ascii = _mm_cmpeq_epi16(_mm_and_si128(eight, _mm_set1_epi16(int16_t(0xFF80))), zero);
    if (_mm_movemask_epi8(ascii) == 0xFFFF) {
      _mm_storel_epi64(reinterpret_cast<__m128i*>(out), _mm_packus_epi16(eight, zero));
      out += 8;
      continue;
    }
    const __m128i wide = _mm_and_si128(eight, _mm_set1_epi16(int16_t(0xF800)));
    const __m128i atMostTwo = _mm_cmpeq_epi16(wide, zero);
    if (_mm_movemask_epi8(atMostTwo) == 0xFFFF) {
      // For U+00E9 the lead is 3 | 0xC0 = 0xC3 and the trail 0x29 | 0x80 = 0xA9 in the high byte.
      // The unit 0xA9C3 lies in memory as C3 A9.
      const __m128i lead = _mm_or_si128(_mm_srli_epi16(eight, 6), _mm_set1_epi16(0xC0));
      const __m128i trail =
          _mm_slli_epi16(_mm_or_si128(_mm_and_si128(eight, _mm_set1_epi16(0x3F)), _mm_set1_epi16(0x80)), 8);
      const __m128i both = _mm_blendv_epi8(_mm_or_si128(lead, trail), eight, ascii);
      // Packing shrinks the mask of each unit to one byte, so that movemask gives one bit per
      // unit, as the index needs.
      const Packing& packing = kPackPairs[unsigned(_mm_movemask_epi8(_mm_packs_epi16(ascii, zero)))];
      // Stores 16 bytes whatever the count, so the room has to reach beyond the text. The next
      // store overwrites the surplus.
      store(out, _mm_shuffle_epi8(both, load(&packing.shuffle)));
      out += packing.bytes;
      continue;
    }
    if (_mm_movemask_epi8(_mm_cmpeq_epi16(wide, _mm_set1_epi16(int16_t(0xD800))))) {  // surrogates
      out = storeUnits(units, units + 16, end, out);
      // storeUnits has already moved `units`, by 18 if a pair ends behind the eight. This makes up
      // for the step of the loop.
      units -= 16;
      continue;
    }
    // Both masks are turned round to fit kPackTriples: a set bit now means more than one byte, or
    // three.
    const unsigned more = ~unsigned(_mm_movemask_epi8(_mm_packs_epi16(ascii, zero))) & 0xFF;
    const unsigned three = ~unsigned(_mm_movemask_epi8(_mm_packs_epi16(atMostTwo, zero))) & 0xFF;
    for (const int half : {0, 4}) {
      const __m128i four = half ? _mm_unpackhi_epi16(eight, zero) : _mm_unpacklo_epi16(eight, zero);
      // The lower four bits say which units have more than one byte, the upper four which have
      // three. A unit of three bytes has both set.
      const unsigned sizes = (more >> half & 15) | (three >> half & 15) << 4;
      // Lowest the last byte, then the one before it, then the first
      const __m128i isAscii = _mm_cmpgt_epi32(_mm_set1_epi32(0x80), four);
      const __m128i isTwo = _mm_cmpgt_epi32(_mm_set1_epi32(0x800), four);
      const __m128i last = _mm_or_si128(_mm_and_si128(four, _mm_set1_epi32(0x3F)), _mm_set1_epi32(0x80));
      const __m128i middle = _mm_and_si128(_mm_slli_epi32(four, 2), _mm_set1_epi32(0x3F00));
      const __m128i first = _mm_and_si128(_mm_slli_epi32(four, 4), _mm_set1_epi32(0x0F0000));
      const __m128i marks = _mm_blendv_epi8(_mm_set1_epi32(0xE08000), _mm_set1_epi32(0xC000), isTwo);
      // 0x20AC gives 0xAC, 0x0200 and 0x020000, and with the marks 0xE08000 this is 0xE282AC.
      const __m128i bytes = _mm_or_si128(_mm_or_si128(last, middle), _mm_or_si128(first, marks));
      const Packing& packing = kPackTriples[sizes];
      store(out, _mm_shuffle_epi8(_mm_blendv_epi8(bytes, four, isAscii), load(&packing.shuffle)));
      out += packing.bytes;
    }
  }
  return out;
}

// The end of a text fills no vector. It goes through one with spaces behind it, and what they give is left out.
template <int kSpaceIn, int kSpaceOut, class Convert>
static uint8_t* convertRest(const uint8_t*& p, const uint8_t* end, uint8_t* out, Convert convert) {
  constexpr size_t kVector = 64, kAhead = 2;  // some read as many bytes more
  constexpr auto kSpaces = [] {
    std::array<uint8_t, 2 * kVector + kAhead> spaces{};
    // A step of kSpaceIn makes each space a whole character: for UTF-16 the byte behind it stays
    // 0.
    for (size_t i = 0; i < spaces.size(); i += kSpaceIn) spaces[i] = ' ';
    return spaces;
  }();
  const size_t size = size_t(end - p);
  // A rest of 66 bytes or more is not taken here. p and `out` stay as they are for the caller.
  if (size >= kVector + kAhead) return out;
  auto rest = kSpaces;
  uint8_t made[4 * kVector];
  made[0] = 0;
  std::memcpy(rest.data(), p, size);
  const uint8_t* at = rest.data();
  // A rest of up to 64 bytes gets one vector, and one of 65 gets two. With kAhead the second end
  // is 130, exactly the size of `rest`.
  const uint8_t* const madeEnd = convert(at, at + kAhead + (size <= kVector ? kVector : 2 * kVector), made);
  const ptrdiff_t behind = at - rest.data() - ptrdiff_t(size);
  // The conversion stopped inside the text itself. What it made is dropped, and the caller starts
  // from the old p.
  if (behind < 0) return out;
  // If 64 bytes were taken for a rest of 10 ASCII bytes, 54 were spaces. As UTF-16 they made 108
  // of the 128 bytes, and 20 remain.
  const size_t wanted = size_t(madeEnd - made - behind / kSpaceIn * kSpaceOut);
  std::memcpy(out, made, wanted);
  p = end;
  return out + wanted;
}

template <int kSpaceIn, int kSpaceOut, class Convert>
static uint8_t* convertAll(const uint8_t*& p, const uint8_t* end, uint8_t* out, Convert convert) {
  out = convert(p, end, out);
  return p == end ? out : convertRest<kSpaceIn, kSpaceOut>(p, end, out, convert);
}

uint8_t* utf8ToUnits(const uint8_t*& p, const uint8_t* end, uint8_t* out, const uint8_t* outEnd) {
  if (!avx2::available()) {
    if (cpuHas(kCpuSsse3 | kCpuSse41)) return utf8ToUnitsSse(p, end, out, outEnd);
    // Without these instructions only leading ASCII is converted. Each byte needs two of room, so
    // the shorter of input and room sets the limit.
    const size_t run = asciiToUnits(p, std::min(size_t(end - p), size_t(outEnd - out) / 2), out);
    p += run;
    return out + 2 * run;
  }
  const auto convert = wide::available() ? wide::utf8ToUnits : avx2::utf8ToUnits;
  out = convert(p, end, out, outEnd);
  // convertRest does not look at the room, so this has to. No byte of UTF-8 gives more than two
  // bytes of UTF-16.
  if (p == end || outEnd - out < 2 * (end - p)) return out;
  return convertRest<1, 2>(p, end, out, [convert](const uint8_t*& at, const uint8_t* stop, uint8_t* to) {
    // 256 is the size of `made` in convertRest, 4 * 64.
    return convert(at, stop, to, to + 256);
  });
}

uint8_t* unitsToUtf8(const uint8_t*& units, const uint8_t* end, uint8_t* out) {
  if (avx2::available()) {
    return convertAll<2, 1>(units, end, out, wide::available() ? wide::unitsToUtf8 : avx2::unitsToUtf8);
  }
  // ASCII goes first. The SSE loop, where the processor has it, carries on from the first block
  // that is not pure ASCII.
  const size_t run = unitsToAscii(units, size_t(end - units) / 2, out);
  units += 2 * run;
  out += run;
  return cpuHas(kCpuSsse3 | kCpuSse41) ? unitsToUtf8Sse(units, end, out) : out;
}

// Without AVX2 this and the next three convert nothing: p and `out` stay, and the caller has to do
// all the work.
uint8_t* latin1ToUtf8(const uint8_t*& p, const uint8_t* end, uint8_t* out) {
  if (wide::available()) return wide::latin1ToUtf8(p, end, out);
  return avx2::available() ? convertAll<1, 1>(p, end, out, avx2::latin1ToUtf8) : out;
}

uint8_t* utf8ToLatin1(const uint8_t*& p, const uint8_t* end, uint8_t* out) {
  if (wide::available()) return wide::utf8ToLatin1(p, end, out);
  return avx2::available() ? convertAll<1, 1>(p, end, out, avx2::utf8ToLatin1) : out;
}

uint8_t* latin1ToUnits(const uint8_t*& p, const uint8_t* end, uint8_t* out) {
  if (wide::available()) return wide::latin1ToUnits(p, end, out);
  // The template arguments are the bytes of a space before and after: one in Latin-1 and two in
  // UTF-16.
  return avx2::available() ? convertAll<1, 2>(p, end, out, avx2::latin1ToUnits) : out;
}

uint8_t* unitsToLatin1(const uint8_t*& units, const uint8_t* end, uint8_t* out) {
  if (wide::available()) return wide::unitsToLatin1(units, end, out);
  return avx2::available() ? convertAll<2, 1>(units, end, out, avx2::unitsToLatin1) : out;
}

// The vectors look at the three bytes ahead of each byte.
bool hasUtf8Structure(const uint8_t* p, size_t size) {
  constexpr size_t kBefore = 3, kVector = 64;
  const auto follows = [](uint8_t byte) { return (byte & 0xC0) == 0x80; };
  if (!avx2::available()) {
    for (const uint8_t* const end = p + size; p < end;) {
      // asciiRun also stops at a NUL or when fewer than 16 bytes are left, so the next byte can
      // still be ASCII.
      p += asciiRun(p, size_t(end - p));
      if (p == end) break;
      const uint8_t lead = *p++;
      if (lead < 0x80) continue;
      // A continuation byte without a lead, or a lead from 0xF8 on, gets length 0 and fails.
      const int length = lead < 0xC0 || lead >= 0xF8 ? 0 : lead < 0xE0 ? 1 : lead < 0xF0 ? 2 : 3;
      if (length == 0 || end - p < length) return false;
      for (int i = 0; i < length; i++) {
        if (!follows(*p++)) return false;
      }
    }
    return true;
  }
  if (wide::available()) {
    const uint8_t* const end = p + size;
    const uint8_t* const other = wide::skipAscii(p, end);
    if (other == end) return true;
    if (other != p) {
      // Steps back so that the first bytes to be checked have three bytes ahead of them.
      p = other - kBefore;
      size = size_t(end - p);
    }
  }
  if (size < kBefore + kVector) {
    // The zeros count as ASCII. Those in front stand for the three bytes ahead, and at least 30
    // behind the text reveal a character that is cut off at its end.
    uint8_t block[kBefore + kVector + 32] = {};
    std::memcpy(block + kBefore, p, size);
    return avx2::hasUtf8Structure(block + kBefore, block + sizeof block);
  }
  // The first three bytes lack the bytes ahead that the vectors need, so they are checked here.
  // For E2 82 AC, p[1] must follow because p[0] is at least 0xC0, and p[2] because p[0] is at
  // least 0xE0.
  if (follows(p[0]) || follows(p[1]) != (p[0] >= 0xC0) || follows(p[2]) != (p[0] >= 0xE0 || p[1] >= 0xC0)) return false;
  if (p[0] >= 0xF8 || p[1] >= 0xF8 || p[2] >= 0xF8) return false;
  const uint8_t* const end = p + size;
  // No character may reach beyond the end. A text that ends in E2 82 fails, as end[-2] begins
  // three bytes.
  if (end[-1] >= 0xC0 || end[-2] >= 0xE0 || end[-3] >= 0xF0) return false;
  // The vectors start behind the three bytes checked above, which they still read as the bytes
  // ahead.
  return (wide::available() ? wide::hasUtf8Structure : avx2::hasUtf8Structure)(p + kBefore, end);
}

}  // namespace tolvane::utf
