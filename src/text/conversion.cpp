/*
 * Converts text from one code page to another by way of UTF-16LE units: a reader turns source
 * bytes into units, and a writer turns units into the target form. run() settles the byte order
 * and the tables, then picks the route: a plain copy, the input's own units, decoding straight
 * into the output, a direct table route, or a small block on the stack. What the readers cannot
 * decode goes to readOdd(), what a table lacks to unencodable(), and both act on the error action
 * in m_settings. They write to the same m_out, so the text before such a spot must be booked with
 * wroteUpTo() first. False from the bool steps means that memory ran out; a loss of text is noted
 * apart from that, in m_kept and m_unconvertible.
 */
#include "text/conversion.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <string_view>

#include "core/log/log_base.h"
#include "core/string/cstring.h"
#include "text/gb18030.h"
#include "text/table_conversion.h"
#include "text/utf.h"
#include "text/utf_vector.h"
#include "text/wide_vector.h"

namespace tolvane {

namespace {

using Form = Conversion::Form;

constexpr bool isUtf16(Form form) { return form == Form::utf16le || form == Form::utf16be; }
constexpr bool isUtf32(Form form) { return form == Form::utf32le || form == Form::utf32be; }

// The readers below turn bytes into UTF-16 units. They stop at the end of the bytes, when `out` has no room for another
// pair of units, or at bytes that cannot be decoded, of which `bad` then is the number.

uint8_t* readUtf8(const uint8_t*& p, const uint8_t* end, uint8_t* out, const uint8_t* outEnd, int& bad) {
  constexpr ptrdiff_t kNearlyFull = 128;  // too little for a vector, so that the caller better empties it
  // Four bytes hold a surrogate pair, so storeUtf16 stays within outEnd whatever character comes
  // next.
  while (p < end && outEnd - out >= 4) {
    const uint8_t* const before = out;
    out = utf::utf8ToUnits(p, end, out, outEnd);
    if (out != before && outEnd - out < kNearlyFull) break;
    // Up to the next full vector, or to what stopped the last one
    for (int i = 0; i < 16 && p < end && outEnd - out >= 4; i++) {
      uint32_t c;
      const int length = utf::readUtf8(p, end, c);
      // p stays on the offending byte, and the units before it are in out already. The caller
      // hands the byte to readOdd(), which says how far to move on.
      if (length == 0) {
        bad = 1;
        return out;
      }
      p += length;
      out = utf::storeUtf16(out, c);
    }
  }
  return out;
}

uint8_t* readUtf16be(const uint8_t*& p, const uint8_t* end, uint8_t* out, const uint8_t* outEnd) {
  const size_t count = std::min(size_t(end - p), size_t(outEnd - out)) / 2;
  for (size_t i = 0; i < count; i++) utf::store16(out + 2 * i, __builtin_bswap16(utf::load16(p + 2 * i)));
  // A single byte left over yields no unit, yet p must reach the end or the callers' loops would
  // not finish: of 3 bytes the first call takes 2, and the next one drops the third.
  p = end - p == 1 ? end : p + 2 * count;
  return out + 2 * count;
}

uint8_t* readUtf32(const uint8_t*& p, const uint8_t* end, uint8_t* out, const uint8_t* outEnd, bool bigEndian,
                   int& bad) {
  // A value cut off at the end is dropped without setting bad. In front of one above 0x10FFFF p
  // stays where it is and bad is 4, so that the caller steps over the whole value and stays
  // aligned.
  for (; p < end && outEnd - out >= 4; p += 4) {
    if (end - p < 4) {
      p = end;
      break;
    }
    uint32_t c;
    std::memcpy(&c, p, 4);
    if (bigEndian) c = __builtin_bswap32(c);
    if (c > 0x10FFFF) {
      bad = 4;
      break;
    }
    out = utf::storeUtf16(out, c);
  }
  return out;
}

}  // namespace

uint32_t Conversion::readByteOrderMark(uint32_t codePage, const uint8_t*& p, const uint8_t* end) {
  const auto startsWith = [&](std::string_view mark) {
    if (size_t(end - p) < mark.size() || std::memcmp(p, mark.data(), mark.size()) != 0) return false;
    p += mark.size();
    return true;
  };
  const Form form = formOf(codePage);
  // In UTF-8 the mark is merely skipped. In UTF-16 and UTF-32 it overrules the page asked for: FF
  // FE before text announced as UTF-16BE gives UTF-16LE.
  if (form == Form::utf8) startsWith("\xEF\xBB\xBF");
  if (isUtf16(form)) {
    if (startsWith("\xFE\xFF")) return CodePage::utf16be;
    if (startsWith("\xFF\xFE")) return CodePage::utf16le;
  }
  if (isUtf32(form)) {
    // The length is spelled out because these marks contain zero bytes, where a view of a plain
    // literal would end.
    if (startsWith({"\0\0\xFE\xFF", 4})) return CodePage::utf32be;
    if (startsWith({"\xFF\xFE\0\0", 4})) return CodePage::utf32le;
    // Without a mark, an alias comes back as the main page of its byte order.
    return form == Form::utf32be ? CodePage::utf32be : CodePage::utf32le;
  }
  return codePage;
}

Kept Conversion::run(const uint8_t* p, size_t size, const CodePageTable* targetTable) {
  const uint8_t* const end = p + size;
  // A later piece of a longer text has no mark at its start, so its first bytes are text and the
  // form found by the constructor stands. The mark changes m_from alone; m_fromPage keeps the page
  // asked for.
  if (!m_settings.m_isLaterPiece) m_from = formOf(readByteOrderMark(m_fromPage, p, end));
  // No text, or a mark alone, succeeds even for a page that has no table.
  if (p == end) return true;
  // Equal Unicode forms are copied unchecked. Two table pages can be different ones, so they take
  // the long way.
  if (m_from == m_to && m_from != Form::table) return m_out.write(p, size_t(end - p));
  if (m_from == Form::table && !(m_source = codePageTable(m_fromPage))) return false;
  if (m_to == Form::table && !(m_target = targetTable ? targetTable : codePageTable(m_toPage))) return false;
  // Both allocations are only a start: the output grows where that isn't enough.
  m_out.room(m_to == Form::utf16le ? 2 * size_t(end - p) + 4 : size_t(end - p) / (isUtf16(m_from) ? 2 : 1) + 4);

  if (m_from == Form::utf16le) {
    // Half a unit at the end is left out; only a code page or UTF-16 takes no offence.
    const uint8_t* const last = end - ((end - p) & 1);
    // Three bytes into UTF-8 write one unit and make the result false. Into a code page they pass,
    // but a single byte fails there too.
    if (last != end && (p == last || m_to != Form::table) && m_to != Form::utf16be) m_kept = false;
    while (p < last) {
      const uint8_t* stop = size_t(last - p) > kBlock ? p + kBlock : last;
      // A pair split over two calls of write() would reach the target as two lone halves, so the
      // block ends one unit earlier.
      if (stop != last && utf::isHighSurrogate(utf::load16(stop - 2))) stop -= 2;
      if (!write(p, stop)) return false;
      p = stop;
    }
    return m_kept;
  }
  // With wide vectors, two steps are quicker than one that goes byte by byte.
  const bool atOnce = m_to == Form::utf8 && m_source && !m_source->latin1 && !wide::available();
  // UTF-16LE as the target is dealt with here, which is why write() has no case for it.
  const bool done = m_to == Form::utf16le ? decodeInto(p, end) : atOnce ? tableToUtf8(p, end) : throughBlocks(p, end);
  return done ? m_kept : Kept(false);
}

Conversion::Form Conversion::formOf(uint32_t codePage) {
  switch (codePage) {
    case CodePage::utf8:
      return Form::utf8;
    case CodePage::utf16le:
      return Form::utf16le;
    case CodePage::utf16be:
      return Form::utf16be;
    case CodePage::utf32le:
    case CodePage::utf32leAlias:
      return Form::utf32le;
    case CodePage::utf32be:
    case CodePage::utf32beAlias:
      return Form::utf32be;
    // Any other number is taken for a table; run() finds out whether there is one.
    default:
      return Form::table;
  }
}

// UTF-16LE does not get here, as run() passes its units on unread. The default is therefore a
// table, and run() has set m_source for it.
uint8_t* Conversion::read(const uint8_t*& p, const uint8_t* end, uint8_t* out, const uint8_t* outEnd, int& bad) {
  switch (m_from) {
    case Form::utf8:
      return readUtf8(p, end, out, outEnd, bad);
    case Form::utf16be:
      return readUtf16be(p, end, out, outEnd);
    case Form::utf32le:
    case Form::utf32be:
      return readUtf32(p, end, out, outEnd, m_from == Form::utf32be, bad);
    default:
      return m_source->multiByte ? readPairs(*m_source, p, end, out, outEnd, bad)
                                 : readSingleBytes(*m_source, p, end, out, outEnd, bad);
  }
}

// Into UTF-16: straight into the output.
bool Conversion::decodeInto(const uint8_t* p, const uint8_t* end) {
  while (p < end) {
    // UTF-8 needs at most two output bytes for a source byte, and the 4 extra let even a last
    // single byte pass the reader's test for room. The 16 MB limit one round, not the text: the
    // loop asks for room again and reads on.
    const size_t room = std::min<size_t>(2 * size_t(end - p) + 4, 16 << 20);
    uint8_t* to = m_out.room(room);
    if (!to) return false;
    int bad = 0;
    m_out.wroteUpTo(read(p, end, to, to + room, bad));
    if (bad) {
      const int skip = readOdd(p, end, bad);
      if (skip < 0) return false;
      p += skip;
    }
  }
  return true;
}

// The same for the most frequent conversion of all.
bool Conversion::tableToUtf8(const uint8_t* p, const uint8_t* end) {
  while (p < end) {
    const uint8_t* const stop = p + std::min<size_t>(size_t(end - p), 1 << 20);
    // Three bytes are the most that one UTF-16 unit takes in UTF-8. A full piece of 1,048,576
    // bytes thus asks for 3,145,744.
    uint8_t* to = m_out.room(3 * size_t(stop - p) + 16);
    if (!to) return false;
    int bad = 0;
    m_out.wroteUpTo(bytesToUtf8(*m_source, p, stop, end, to, bad));
    if (bad) {
      const int skip = readOdd(p, end, bad);
      if (skip < 0) return false;
      p += skip;
    }
  }
  return true;
}

// Into anything else: by way of a block of UTF-16 that stays in the processor's cache.
bool Conversion::throughBlocks(const uint8_t* p, const uint8_t* end) {
  const bool asciiToAscii =
      (m_from == Form::utf8 || (m_source && m_source->ascii)) && (m_to == Form::utf8 || (m_target && m_target->ascii));
  const auto direct = m_from == Form::utf8 && m_target && m_target->latin1 ? utf::utf8ToLatin1
                      : m_to == Form::utf8 && m_source && m_source->latin1 ? utf::latin1ToUtf8
                                                                           : nullptr;
  uint8_t block[kBlock];
  size_t held = 0;
  while (p < end) {
    // This shortcut and the next one write to the output at once. While half a pair waits in the
    // block they would overtake it, hence the test of held.
    if (direct && held == 0) {
      uint8_t* const to = m_out.room(size_t(end - p) * (m_to == Form::utf8 ? 2 : 1) + 16);
      if (!to) return false;
      m_out.wroteUpTo(direct(p, end, to));
    }
    if (asciiToAscii && held == 0) {
      const size_t run = utf::asciiRun(p, std::min(size_t(end - p), kBlock));
      if (run && !m_out.write(p, run)) return false;
      p += run;
      // A full run may go on, so the next round looks for more ASCII before anything is decoded.
      if (run == kBlock) continue;
    }
    int bad = 0;
    // Beside a direct routine the block shrinks to 256 bytes, so that the slow way soon hands back
    // to the quick one.
    const uint8_t* stop = read(p, end, block + held, block + (direct ? kBlock / 32 : kBlock), bad);
    // A replacement would come between the two halves, so the first one must go out ahead of it.
    // With action 0 the bad bytes are just skipped, and the half may still find its partner.
    const bool replaced = bad && action() != 0;
    // The first half of a surrogate pair waits for the second one.
    held = !replaced && p < end && stop != block && utf::isHighSurrogate(utf::load16(stop - 2)) ? 2 : 0;
    if (!write(block, stop - held)) return false;
    // Say a full block of UTF-16BE text ends in D83D: 8190 bytes are written, D83D moves to the
    // front, and the next read puts DE00 behind it, so that the writer sees the pair.
    if (held) std::memcpy(block, stop - held, held);
    if (bad) {
      const int skip = readOdd(p, end, bad);
      if (skip < 0) return false;
      p += skip;
    }
  }
  // A half is held only while bytes remain, so one left over here was followed by nothing but
  // skipped bad bytes. It goes out unpaired.
  return held == 0 || write(block, block + held);
}

// Expects little-endian units with pairs kept whole, which the callers see to. The default is a
// table.
bool Conversion::write(const uint8_t* units, const uint8_t* end) {
  switch (m_to) {
    case Form::utf8:
      return writeUtf8(units, end);
    case Form::utf16be:
      return writeUtf16be(units, end);
    case Form::utf32le:
    case Form::utf32be:
      return writeUtf32(units, end);
    default:
      return writeCodes(units, end);
  }
}

// Odd characters also come from decodeInto(), where the target is UTF-16LE and write() would look
// for a table that is not set.
bool Conversion::writeUnits(const uint8_t* units, const uint8_t* end) {
  return m_to == Form::utf16le ? m_out.write(units, size_t(end - units)) : write(units, end);
}

bool Conversion::writeUtf8(const uint8_t* units, const uint8_t* end) {
  // A unit takes at most three bytes, and a pair takes four for its two units, so this covers any
  // mixture.
  uint8_t* to = m_out.room(size_t(end - units) / 2 * 3 + 16);
  if (!to) return false;
  while (units < end) {
    to = utf::unitsToUtf8(units, end, to);
    for (int i = 0; i < 8 && units < end; i++) {
      uint32_t c = utf::load16(units);
      units += 2;
      // D83D and DE00 join to 0x1F600. A half without its partner goes to storeUtf8 under its own
      // number and is not noted as a loss.
      if (utf::isHighSurrogate(c) && units < end && utf::isLowSurrogate(utf::load16(units))) {
        c = utf::joinSurrogates(c, utf::load16(units));
        units += 2;
      }
      to = utf::storeUtf8(to, c);
    }
  }
  m_out.wroteUpTo(to);
  return true;
}

bool Conversion::writeUtf16be(const uint8_t* units, const uint8_t* end) {
  uint8_t* to = m_out.room(size_t(end - units));
  if (!to) return false;
  // A pair keeps its order in both forms, so swapping the bytes within the units is enough.
  for (; units < end; units += 2) to = utf::store16(to, __builtin_bswap16(utf::load16(units)));
  m_out.wroteUpTo(to);
  return true;
}

bool Conversion::writeUtf32(const uint8_t* units, const uint8_t* end) {
  // Two bytes of a lone unit become four, while a pair has that size already; doubling covers
  // both.
  uint8_t* to = m_out.room(size_t(end - units) * 2);
  if (!to) return false;
  while (units < end) {
    uint32_t c = utf::load16(units);
    units += 2;
    if (utf::isHighSurrogate(c) && units < end && utf::isLowSurrogate(utf::load16(units))) {
      c = utf::joinSurrogates(c, utf::load16(units));
      units += 2;
    }
    if (m_to == Form::utf32be) c = __builtin_bswap32(c);
    std::memcpy(to, &c, 4);
    to += 4;
  }
  m_out.wroteUpTo(to);
  return true;
}

bool Conversion::writeCodes(const uint8_t* units, const uint8_t* end) {
  while (units < end) {
    // encodeUnits() moves units on and stops at a character the table lacks. unencodable() handles
    // that one, and the loop resumes behind it with fresh room, since a replacement may have gone
    // into m_out in between.
    uint8_t* to = m_out.room(size_t(end - units) + 2);
    if (!to) return false;
    m_out.wroteUpTo(encodeUnits(*m_target, units, end, to));
    if (units == end) break;
    const bool pair =
        end - units >= 4 && utf::isHighSurrogate(utf::load16(units)) && utf::isLowSurrogate(utf::load16(units + 2));
    if (!unencodable(units, pair ? 4 : 2)) return false;
    units += pair ? 4 : 2;
  }
  return true;
}

int Conversion::readOdd(const uint8_t* p, const uint8_t* end, int bad) {
  size_t size = kFourByteCode;
  // Two pages have four-byte codes beside their table. Such a character is written without
  // counting as a loss; 0 means there was none, and the bytes go to undecodable().
  const uint32_t c = m_fromPage == 936        ? readFourByteCode(p, end)
                     : m_fromPage == kGb18030 ? readGb18030Code(p, end, size)
                                              : 0;
  if (c == 0) return undecodable(p, bad);
  uint8_t units[4];
  const uint8_t* const stop = utf::storeUtf16(units, c);
  return writeUnits(units, stop) ? int(size) : -1;
}

int Conversion::undecodable(const uint8_t* p, int bad) {
  m_settings.m_unconvertible = true;
  // Undecodable bytes are noted in m_unconvertible, but they turn the result false just on the way
  // from UTF-8 to UTF-32.
  if (isUtf32(m_to) && m_from == Form::utf8) m_kept = false;
  // Action 0 writes nothing. It skips a whole UTF-32 value but a single byte of anything else, so
  // the second byte of a bad pair is read again as a possible start.
  if (action() == 0) return bad == 4 ? 4 : 1;
  // These three take one byte at a time; the others drop the pair.
  if (bad == 2 && (m_fromPage == 1361 || m_fromPage == 10001 || m_fromPage == 52936)) bad = 1;
  bool done = true;
  switch (action()) {
    case EncodingConvert::kUsual:
    case EncodingConvert::kReferences: {
      static constexpr uint8_t kReplacement[] = {0xFD, 0xFF};
      // For a bad pair 81 41 this returns 1, and the "A" is read next instead of being lost.
      if (bad == 2 && p[1] < 0x80) bad = 1;  // an ASCII character behind a stray byte is one
      // The bytes are U+FFFD in little-endian order. A code page gets nothing in its place.
      done = m_to == Form::table || writeUnits(kReplacement, std::end(kReplacement));
      break;
    }
    case 1:
      done = writeReplacement(m_settings.m_errorBytes, m_settings.m_errorLength, false);
      break;
    case 2:
      done = writeReference(0xFFFD);
      break;
    case 7:
      done = writeReplacement(p, size_t(bad), true);
      break;
    case 8:
      // 0x81 becomes U+0081 and passes through the target's encoder, unlike action 7, which writes
      // the source bytes as replacements. Bad pairs, UTF-32 values and bytes of UTF-8 are dropped.
      if (bad == 1 && m_from != Form::utf8) {
        const uint8_t unit[] = {*p, 0};
        done = writeUnits(unit, unit + 2);
      }
      break;
  }
  return done ? bad : -1;
}

bool Conversion::unencodable(const uint8_t* units, int bytes) {
  const uint32_t first = utf::load16(units);
  const uint32_t c = bytes == 4 ? utf::joinSurrogates(first, utf::load16(units + 2)) : first;
  uint8_t code[kFourByteCode];
  // A four-byte GB18030 code loses nothing, so it returns before the loss is noted.
  if (const size_t size = m_toPage == kGb18030 ? writeGb18030Code(c, code) : 0) return m_out.write(code, size);
  m_settings.m_unconvertible = true;
  // U+20AC becomes &#8364; here, in decimal. The early return leaves m_kept alone, so text whose
  // gaps were filled this way still counts as kept; action 2 writes &#x20AC; and does not.
  if (action() == EncodingConvert::kReferences) {
    const std::string reference = "&#" + std::to_string(c) + ';';
    return writeReplacement(reinterpret_cast<const uint8_t*>(reference.data()), reference.size(), true);
  }
  // Set while m_kept is still true, so that later losses do not replace the first one.
  if (m_kept) m_kept = Kept::allBut(c);
  switch (action()) {
    case 1:
      return writeReplacement(m_settings.m_errorBytes, m_settings.m_errorLength, false);
    case 2:
      return writeReference(c);
    case 7: {
      // The character as it stood in the source, which has it.
      LogNull log;
      DataBuffer source;
      if (isUtf16(m_from)) {
        source.append(units, size_t(bytes));
      } else {
        EncodingConvert().EncConvert(CodePage::utf16le, m_fromPage, units, size_t(bytes), source, log).anyway();
      }
      return writeReplacement(source.getData(), source.getSize(), true);
    }
    case 6: {
      LogNull log;
      DataBuffer other;  // without what that page lacks, too: the loss is noted already
      const uint32_t page = m_settings.m_altToCodePage ? m_settings.m_altToCodePage : m_toPage;
      // A fresh EncodingConvert does the work, so neither the error action nor the marks in
      // m_settings take part in the inner conversion.
      EncodingConvert().EncConvert(CodePage::utf16le, page, units, size_t(bytes), other, log).anyway();
      return writeReplacement(other.getData(), other.getSize(), false);
    }
    default:
      return true;
  }
}

// Replacements reach the output as they are. In UTF-16 and UTF-32, where that would shift all that follows, each byte
// becomes a character instead, unless the caller gave whole units.
bool Conversion::writeReplacement(const uint8_t* bytes, size_t size, bool asText) {
  const size_t unit = isUtf16(m_to) ? 2 : isUtf32(m_to) ? 4 : 1;
  if (unit == 1 || (!asText && size % unit == 0)) return m_out.write(bytes, size);
  for (size_t i = 0; i < size; i++) {
    // One array serves four layouts. For 0x41, wide + 3 begins with 41 00 or 41 00 00 00, wide + 2
    // reads 00 41, and wide + 0 reads 00 00 00 41.
    const uint8_t wide[] = {0, 0, 0, bytes[i], 0, 0, 0};
    const bool littleEndian = m_to == Form::utf16le || m_to == Form::utf32le;
    if (!m_out.write(littleEndian ? wide + 3 : wide + 4 - unit, unit)) return false;
  }
  return true;
}

bool Conversion::writeReference(uint32_t c) {
  // The longest reference, &#x10FFFF;, has ten characters and fits with its end mark.
  char text[16];
  const int length = snprintf(text, sizeof text, "&#x%X;", c);
  return writeReplacement(reinterpret_cast<const uint8_t*>(text), size_t(length), true);
}

}  // namespace tolvane
