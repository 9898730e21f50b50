/*
 * Turns multi-byte East Asian text into its seven-bit mail forms and back by arithmetic on the
 * bytes and two small tables, with no step through Unicode. The decoders are loops that keep the
 * current mode in local flags and write as they go. The encoders share encode(), which passes
 * ASCII on and hands other bytes to a callback, while a ModeWriter puts in the switching texts. A
 * character without a seven-bit form is skipped and makes the result false, but the rest is still
 * converted.
 */
#include "text/iso2022.h"

#include <iterator>

#include "core/bytes/appender.h"
#include "core/bytes/data_buffer.h"

namespace tolvane {

namespace {

constexpr uint8_t kEscape = 0x1B, kShiftOut = 0x0E, kShiftIn = 0x0F;

// Written to the output straight from memory, so the members must stay two bytes in this order.
struct Pair {
  uint8_t first, second;
};

constexpr Pair pairOf(int code) { return {uint8_t(code >> 8), uint8_t(code)}; }

// Row and column of the Japanese standard, and the Shift_JIS code for them.
constexpr Pair jisToShiftJis(uint8_t row, uint8_t column) {
  // Two rows share a lead byte, and leads jump from 9F to E0, over the half-width katakana. Row
  // 24, column 22: 25 >> 1 is 12, plus 70 is lead 82; the row is even, so the trail is 22 + 7E =
  // A0.
  const int lead = ((row + 1) >> 1) + (row < 0x5F ? 0x70 : 0xB0);
  // Odd rows fill the trails 40 to 9E, even ones 9F to FC. From column 60 on one more is added,
  // since 7F is no trail byte.
  const int trail = column + (row & 1 ? (column < 0x60 ? 0x1F : 0x20) : 0x7E);
  return {uint8_t(lead), uint8_t(trail)};
}
constexpr Pair shiftJisToJis(uint8_t lead, uint8_t trail) {
  // Gives the even row of the two that share this lead; a trail below 9F means the odd one before
  // it. 83 41 gives 26 - 1 = 25 and 41 - 1F = 22.
  const int row = (lead - (lead < 0xA0 ? 0x70 : 0xB0)) * 2;
  if (trail >= 0x9F) return {uint8_t(row), uint8_t(trail - 0x7E)};
  return {uint8_t(row - 1), uint8_t(trail - (trail < 0x80 ? 0x1F : 0x20))};
}

// The characters that IBM added to Shift_JIS at FA to FC travel in the rows 79 to 7C.
struct IbmRange {
  uint8_t lead, firstTrail, lastTrail, row;
  // Added to a trail to get the column, and taken off for the way back: FA 5C is 5C - 3B = 21 in
  // row 79.
  int toColumn;
};
// Ranges break where the trail 7F is passed over or a row is full. They must not overlap in either
// direction, since both searches take the first match.
constexpr IbmRange kIbmRanges[] = {
    {0xFA, 0x40, 0x49, 0x7C, 0x31},  {0xFA, 0x55, 0x57, 0x7C, 0x27},  {0xFA, 0x5C, 0x7E, 0x79, -0x3B},
    {0xFA, 0x80, 0xBA, 0x79, -0x3C}, {0xFA, 0xBB, 0xFC, 0x7A, -0x9A}, {0xFB, 0x40, 0x5B, 0x7A, 0x23},
    {0xFB, 0x5C, 0x7E, 0x7B, -0x3B}, {0xFB, 0x80, 0xBA, 0x7B, -0x3C}, {0xFB, 0xBB, 0xFC, 0x7C, -0x9A},
    {0xFC, 0x40, 0x4B, 0x7C, 0x23},
};

Pair ibmToJis(uint8_t lead, uint8_t trail) {
  for (const IbmRange& range : kIbmRanges) {
    if (lead == range.lead && trail >= range.firstTrail && trail <= range.lastTrail) {
      return {range.row, uint8_t(trail + range.toColumn)};
    }
  }
  // Row 0 tells the caller that this code has no place in the rows.
  return {0, 0};
}

Pair jisToIbm(uint8_t row, uint8_t column) {
  for (const IbmRange& range : kIbmRanges) {
    const int trail = column - range.toColumn;
    // The trail is compared as an int, before it is cut to a byte, so that a column outside the
    // range can't wrap into it.
    if (row == range.row && trail >= range.firstTrail && trail <= range.lastTrail) return {range.lead, uint8_t(trail)};
  }
  return pairOf(column == 0x7B ? 0x81CA : 0x8145);  // the three places that IBM left to standard characters
}

// What the half-width katakana A1 to DF are at full width.
constexpr uint16_t kFullWidth[] = {
    0x8142, 0x8175, 0x8176, 0x8141, 0x8145, 0x8392, 0x8340, 0x8342, 0x8344, 0x8346, 0x8348, 0x8383, 0x8385,
    0x8387, 0x8362, 0x815B, 0x8341, 0x8343, 0x8345, 0x8347, 0x8349, 0x834A, 0x834C, 0x834E, 0x8350, 0x8352,
    0x8354, 0x8356, 0x8358, 0x835A, 0x835C, 0x835E, 0x8360, 0x8363, 0x8365, 0x8367, 0x8369, 0x836A, 0x836B,
    0x836C, 0x836D, 0x836E, 0x8371, 0x8374, 0x8377, 0x837A, 0x837D, 0x837E, 0x8380, 0x8381, 0x8382, 0x8384,
    0x8386, 0x8388, 0x8389, 0x838A, 0x838B, 0x838C, 0x838D, 0x838F, 0x8393, 0x814A, 0x814B,
};
// halfWidthToFullWidth() indexes the table without a check, so each byte from A1 to DF needs its
// entry.
static_assert(std::size(kFullWidth) == 0xDF - 0xA1 + 1);

// An encoder's output: plain bytes, and pairs in the mode that the two texts switch on and off. One byte may have to come
// twice, since it begins those texts.
class ModeWriter {
 public:
  // The switching texts are kept as views and must outlive the writer. The default of -1 equals no
  // byte, so nothing is doubled.
  ModeWriter(DataBuffer& out, std::string_view on, std::string_view off, int doubled = -1)
      : m_to(out), m_on(on), m_off(off), m_doubled(doubled) {}
  void byte(uint8_t b) {
    setMode(false);
    m_to.write(b);
    if (b == m_doubled) m_to.write(b);
  }
  void pair(Pair pair) {
    setMode(true);
    m_to.write(&pair, 2);
  }
  // Writes only when the mode changes, so a run of pairs has one switch in front and one behind.
  void setMode(bool pairs) {
    if (pairs == m_pairs) return;
    const std::string_view change = pairs ? m_on : m_off;
    m_to.write(change.data(), change.size());
    m_pairs = pairs;
  }
  // Leaves the mode alone, as a header in front of the first character needs it.
  void raw(std::string_view text) { m_to.write(text.data(), text.size()); }

 private:
  Appender<DataBuffer> m_to;
  std::string_view m_on, m_off;
  const int m_doubled;
  bool m_pairs = false;
};

// ASCII goes as it is. The rest is up to take(first, next, end), which moves next behind what it has used, and is false
// for what it leaves out. So is the whole then.
template <class Take>
bool encode(const void* data, size_t size, ModeWriter& to, Take take) {
  const uint8_t* p = static_cast<const uint8_t*>(data);
  const uint8_t* const end = p + size;
  bool whole = true;
  while (p < end) {
    const uint8_t c = *p++;
    if (c < 0x80) {
      // Only bytes that begin a character get here. Trails of Shift_JIS can be ASCII values, so
      // take() has to move past them.
      to.byte(c);
    } else if (!take(c, p, end)) {
      whole = false;
    }
  }
  // Text that ends in a pair is switched back, so that whatever is appended next starts in ASCII.
  to.setMode(false);
  return whole;
}

// Of pairs whose bytes have their highest bit set, up to lastRow.
bool encodeEuc(const void* data, size_t size, uint8_t lastRow, ModeWriter& to) {
  return encode(data, size, to, [&](uint8_t c, const uint8_t*& p, const uint8_t* end) {
    if (p < end && c >= 0xA1 && c <= lastRow && *p >= 0xA1) {
      // Clearing the high bits is all it takes: B0 A1 becomes 30 21.
      to.pair({uint8_t(c - 0x80), uint8_t(*p++ - 0x80)});
      return true;
    }
    // A lead outside the table takes its second byte along, which could otherwise come out as a
    // letter: of 81 41 no "A" remains. 80 and FF stand alone.
    if (p < end && c > 0x80 && c < 0xFF) p++;
    return false;
  });
}

}  // namespace

void Japanese::iso2022JpToShiftJis(const void* data, size_t size, DataBuffer& out) {
  Appender to(out);
  const uint8_t* p = static_cast<const uint8_t*>(data);
  const uint8_t* const end = p + size;
  bool pairs = false, kana = false, shiftedOut = false;
  while (p < end) {
    const uint8_t c = *p++;
    // Shift-in counts only after a shift-out, and then ends whichever mode an escape has set
    // since.
    if (shiftedOut && c == kShiftIn) {
      pairs = kana = shiftedOut = false;
      continue;
    }
    if (c == kEscape) {
      while (p < end && *p == kEscape) p++;
      if (p == end) break;
      const uint8_t kind = *p++;
      // After an unknown kind, the escape and this byte are dropped and reading goes on in the
      // same mode. An unknown set is dropped likewise, with all three bytes.
      if (kind != '$' && kind != '(') continue;
      if (p == end) break;
      const uint8_t set = *p++;
      if (kind == '$' ? set == '@' || set == 'B' : set == 'B' || set == 'J' || set == 'I') {
        pairs = kind == '$';
        kana = set == 'I';
      }
      continue;
    }
    if (c == '\r' || c == '\n') {
      // A line end closes the mode of pairs even without an escape, so a lost one spoils no more
      // than its line. Katakana mode goes on.
      if (pairs) pairs = kana = false;
      to.write(c);
    } else if (pairs) {
      if (p == end) break;
      const uint8_t column = *p++;
      // Outside these columns jisToIbm() would find no range and give its substitute character.
      const bool ibm = c >= 0x79 && c <= 0x7C && column >= 0x21 && column <= 0x7E;
      const Pair pair = ibm ? jisToIbm(c, column) : jisToShiftJis(c, column);
      to.write(&pair, 2);
    } else if (kana) {
      // The seven-bit katakana 31 is B1 in Shift_JIS.
      to.write(uint8_t(c + 0x80));
    } else if (c == kShiftOut) {
      kana = shiftedOut = true;
    } else {
      to.write(c);
    }
  }
}

bool Japanese::shiftJisToIso2022Jp(const void* data, size_t size, DataBuffer& out) {
  ModeWriter to(out, "\x1B$B", "\x1B(B");
  return encode(data, size, to, [&](uint8_t c, const uint8_t*& p, const uint8_t* end) {
    if (c >= 0xA1 && c <= 0xDF) {
      int absorbed;
      // Only the two-byte set is ever switched on, so half-width katakana must become full-width.
      // B6 DE is 834B, which goes out as 25 2C, and the mark is skipped.
      const Pair full = pairOf(halfWidthToFullWidth(p - 1, end, absorbed));
      p += absorbed;
      to.pair(shiftJisToJis(full.first, full.second));
      return true;
    }
    if (c >= 0xFA && c <= 0xFC) {
      // A lead at the very end gives an empty pair, and so false like a code in no range.
      const Pair jis = p == end ? Pair{} : ibmToJis(c, *p++);
      if (jis.first) to.pair(jis);
      return jis.first != 0;
    }
    if ((c >= 0x81 && c <= 0x9F) || (c >= 0xE0 && c <= 0xEF)) {
      if (p == end) return false;
      const uint8_t trail = *p++;
      if (trail >= 0x40 && trail <= 0xFC) {
        to.pair(shiftJisToJis(c, trail));
      } else {
        const uint8_t both[] = {c, trail};
        to.raw({reinterpret_cast<const char*>(both), 2});
      }
      return true;
    }
    // Its trail must go too, or it could come out as a letter. A byte below 40, such as a line
    // end, stays.
    if (c >= 0xF0 && c <= 0xF9 && p < end && *p >= 0x40) p++;  // a user-defined character
    return false;
  });
}

// The byte at p must be A1 to DF; the mark is looked at only if it lies before end.
uint16_t Japanese::halfWidthToFullWidth(const uint8_t* p, const uint8_t* end, int& absorbed) {
  const uint8_t kana = *p, mark = end - p > 1 ? p[1] : 0;
  const bool ha = kana >= 0xCA && kana <= 0xCE;
  const uint16_t full = kFullWidth[kana - 0xA1];
  absorbed = 1;
  if (mark == 0xDE && kana == 0xB3) return 0x8394;
  // Voiced forms directly follow the plain ones: B6 is 834A and with its mark 834B. B3 has its own
  // line above because its voiced form lies elsewhere.
  if (mark == 0xDE && ((kana >= 0xB6 && kana <= 0xC4) || ha)) return uint16_t(full + 1);
  if (mark == 0xDF && ha) return uint16_t(full + 2);
  absorbed = 0;
  return full;
}

void Korean::iso2022KrToEucKr(const void* data, size_t size, DataBuffer& out) {
  Appender to(out);
  const uint8_t* p = static_cast<const uint8_t*>(data);
  const uint8_t* const end = p + size;
  bool shifted = false;
  while (p < end) {
    const uint8_t c = *p++;
    if (c == kEscape) {
      // The header is skipped wherever it stands and ends a shift. Any other escape is dropped
      // alone, and what follows it is read as text.
      if (end - p >= 3 && std::memcmp(p, "$)C", 3) == 0) {
        p += 3;
        shifted = false;
      }
    } else if (c == kShiftOut || c == kShiftIn) {
      shifted = c == kShiftOut;
    } else if (!shifted) {
      to.write(c);
    } else {
      if (p == end) break;
      const Pair pair{uint8_t(c + 0x80), uint8_t(*p++ + 0x80)};
      to.write(&pair, 2);
    }
  }
}

bool Korean::eucKrToIso2022Kr(const void* data, size_t size, DataBuffer& out) {
  // Empty input gives no output at all, not even the header.
  if (!data || size == 0) return true;
  ModeWriter to(out, "\x0E", "\x0F");
  to.raw("\x1B$)C");
  return encodeEuc(data, size, 0xFE, to);
}

void Chinese::hzToGb2312(const void* data, size_t size, DataBuffer& out) {
  Appender to(out);
  const uint8_t* p = static_cast<const uint8_t*>(data);
  const uint8_t* const end = p + size;
  bool shifted = false;
  while (p < end) {
    const uint8_t c = *p++, next = p < end ? *p : 0;
    if (c == '~' && (next == '{' || next == '}' || next == '~' || next == '\n')) {
      ++p;
      if (next == '~') to.write(c);
      // "~{" switches on, "~}" and a joined line switch off, and "~~" keeps the mode.
      shifted = next == '{' || (shifted && next == '~');  // "~" at the end of a line joins it with the next one
    } else if (shifted && c > ' ' && next > ' ') {
      // Between "~{" and "~}", "VP" is 56 50 and becomes D6 D0.
      const Pair pair{uint8_t(c | 0x80), uint8_t(*p++ | 0x80)};
      to.write(&pair, 2);
    } else {
      // A bare line end closes the mode; a space or control character is copied and leaves it on.
      shifted = shifted && c != '\n';
      to.write(c);
    }
  }
}

bool Chinese::gb2312ToHz(const void* data, size_t size, DataBuffer& out) {
  ModeWriter to(out, "~{", "~}", '~');
  // Rows end at F7, so no pair begins with 7E, the "~" that hzToGb2312() would take for a switch.
  return encodeEuc(data, size, 0xF7, to);
}

}  // namespace tolvane
