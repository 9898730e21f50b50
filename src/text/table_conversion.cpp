/*
 * Converts between the bytes of a code page and UTF-16 units or UTF-8 by looking characters up in
 * a CodePageTable. Runs are handled in blocks where possible, and a plain loop deals with what the
 * blocks refuse before they are tried again. A 0 in a table means that there is no character, so a
 * real zero needs a test of its own in the single-byte reader and in encodeUnits. Each function
 * moves the caller's input pointer to where it stopped; the readers also set bad to the length of
 * the faulty input.
 */
#include "text/table_conversion.h"

#include <algorithm>
#include <cstring>

#include "text/utf.h"
#include "text/utf_vector.h"
#include "text/wide_vector.h"

namespace tolvane {

uint8_t* readSingleBytes(const CodePageTable& table, const uint8_t*& p, const uint8_t* end, uint8_t* out,
                         const uint8_t* outEnd, int& bad) {
  // Each byte becomes one unit of two bytes, so limiting the input here replaces checks of the
  // output room in the loops below.
  end = std::min(end, p + (outEnd - out) / 2);
  if (table.latin1) out = utf::latin1ToUnits(p, end, out);
  while (p < end) {
    if (table.ascii) {
      const size_t run = utf::asciiToUnits(p, size_t(end - p), out);
      p += run;
      out += 2 * run;
    }
    if (wide::available()) out = wide::bytesToUnits(table.decode, p, end, out);
    for (; end - p >= 16; p += 16, out += 32) {
      int gap = 0;  // negative once a byte is no character
      for (int i = 0; i < 16; i++) {
        const uint16_t unit = table.decode[p[i]];
        utf::store16(out + 2 * i, unit);
        // unit - 1 is negative only for 0, and the OR keeps that sign for the whole block. Such a
        // block is not counted as read: the loop below goes through it again and tells a real zero
        // byte from a gap.
        gap |= unit - 1;
      }
      if (gap < 0) break;
    }
    for (int i = 0; i < 16 && p < end; i++, p++) {
      const uint16_t unit = table.decode[*p];
      if (unit == 0 && *p != 0) {
        bad = 1;
        return out;
      }
      out = utf::store16(out, unit);
    }
  }
  return out;
}

static uint8_t* readPairsOneByOne(const CodePageTable& table, const uint8_t*& p, const uint8_t* end, uint8_t* out,
                                  const uint8_t* outEnd, int& bad) {
  while (p < end && outEnd - out >= 2) {
    const uint8_t lead = *p;
    if (lead < 0x80) {
      const size_t run = utf::asciiToUnits(p, std::min(size_t(end - p), size_t(outEnd - out) / 2), out);
      p += run;
      out += 2 * run;
      while (p < end && outEnd - out >= 2 && *p < 0x80) out = utf::store16(out, *p++);
      continue;
    }
    // A pair is looked up first, and the lead byte alone only if the pair has no entry. If neither
    // has one, both bytes count as bad, or just one at the end of the input.
    uint16_t unit = end - p > 1 ? table.decode[lead << 8 | p[1]] : 0;
    const int length = unit ? 2 : 1;
    if (unit == 0) unit = table.decode[lead];
    if (unit == 0) {
      bad = end - p > 1 ? 2 : 1;
      break;
    }
    out = utf::store16(out, unit);
    p += length;
  }
  return out;
}

uint8_t* readPairs(const CodePageTable& table, const uint8_t*& p, const uint8_t* end, uint8_t* out,
                   const uint8_t* outEnd, int& bad) {
  constexpr ptrdiff_t kPastTrouble = 128;  // bytes of output, before vectors are tried again
  if (!wide::available()) return readPairsOneByOne(table, p, end, out, outEnd, bad);
  while (p < end && outEnd - out >= 2 && !bad) {
    out = wide::pairsToUnits(table, p, end, out, outEnd);
    // Goes at least one character further or sets bad while input and room are left, so the loop
    // ends even if the vectors get nowhere.
    out = readPairsOneByOne(table, p, end, out, out + std::min(outEnd - out, kPastTrouble), bad);
  }
  return out;
}

uint8_t* bytesToUtf8(const CodePageTable& table, const uint8_t*& start, const uint8_t* stop, const uint8_t* end,
                     uint8_t* out, int& bad) {
  // Copies, since every write to the output might change the originals for all the compiler knows
  const uint32_t* const utf8 = table.utf8;
  const bool ascii = table.ascii, multiByte = table.multiByte;
  const uint8_t* p = start;
  // The low three bytes hold the UTF-8 and the top byte its length: 0x0200A9C3 writes C3 A9 and
  // moves on by 2. Four bytes are written each time, so the output needs room beyond the last
  // character.
  const auto put = [&out](uint32_t sequence) {
    std::memcpy(out, &sequence, 4);
    out += sequence >> 24;
  };
  while (p < stop && !bad) {
    if (ascii && *p < 0x80 && stop - p >= 16) {
      const __m128i bytes = _mm_loadu_si128(reinterpret_cast<const __m128i*>(p));
      // The comparison is signed, so it holds for bytes 1 to 127 only; a block with a zero byte
      // goes through the table.
      if (_mm_movemask_epi8(_mm_cmpgt_epi8(bytes, _mm_setzero_si128())) == 0xFFFF) {
        _mm_storeu_si128(reinterpret_cast<__m128i*>(out), bytes);
        p += 16;
        out += 16;
        continue;
      }
    }
    // Some characters one by one, before the next look for a run of ASCII
    const uint8_t* const next = p + std::min<ptrdiff_t>(stop - p, 16);
    if (!multiByte) {
      for (; p < next; p++) {
        const uint32_t sequence = utf8[*p];
        if (sequence == 0) {
          bad = 1;
          break;
        }
        put(sequence);
      }
      continue;
    }
    while (p < next) {
      const uint8_t lead = *p;
      // The second byte may lie at stop or behind it, as long as it is before end. start can
      // therefore finish one byte past stop.
      const uint32_t pair = lead >= 0x80 && end - p > 1 ? utf8[lead << 8 | p[1]] : 0;
      const uint32_t sequence = pair ? pair : utf8[lead];
      if (sequence == 0) {
        bad = end - p > 1 ? 2 : 1;
        break;
      }
      put(sequence);
      p += pair ? 2 : 1;
    }
  }
  start = p;
  return out;
}

// Writes the codes of the units up to the first that has none.
uint8_t* encodeUnits(const CodePageTable& table, const uint8_t*& units, const uint8_t* end, uint8_t* out) {
  const uint16_t* const encode = table.encode;
  while (units < end) {
    if (table.latin1) out = utf::unitsToLatin1(units, end, out);
    if (table.ascii) {
      const size_t run = utf::unitsToAscii(units, size_t(end - units) / 2, out);
      units += 2 * run;
      out += run;
    }
    if (!table.multiByte && wide::available()) out = wide::unitsToBytes(encode, units, end, out);
    if (table.multiByte && wide::available()) out = wide::unitsToPairs(encode, units, end, out);
    while (!table.multiByte && end - units >= 32) {
      int gap = 0;  // negative once a unit has no code
      for (int i = 0; i < 16; i++) {
        const uint16_t code = encode[utf::load16(units + 2 * i)];
        out[i] = uint8_t(code);
        gap |= code - 1;
      }
      if (gap < 0) break;
      units += 32;
      out += 16;
    }
    for (int i = 0; i < 64 && units < end; i++, units += 2) {
      const uint16_t unit = utf::load16(units), code = encode[unit];
      if (code == 0 && unit != 0) return out;
      const bool two = code > 0xFF;
      // Writes two bytes even for a code of one, and the next code overwrites the spare byte. out
      // is not checked here, so the caller must provide room for at least two bytes per unit.
      utf::store16(out, code);
      out += 1 + two;
    }
  }
  return out;
}

}  // namespace tolvane
