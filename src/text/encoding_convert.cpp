/*
 * Converts text from one code page to another. The methods that take a charset name, the process
 * code page or a byte-order mark settle the numbers and then call EncConvert. It tries a quick way
 * for short texts, copies what needs no conversion, and turns sources with shift sequences into a
 * plain code page before it starts again with that. convertPlain then treats ASCII sources and
 * seven-bit targets itself and leaves other pairs to Conversion::convert, which is handed this
 * object and with it the error settings. Each EncConvert clears m_unconvertible, so the flag tells
 * of the last conversion.
 */
#include "text/encoding_convert.h"

#include <algorithm>
#include <cstring>
#include <string_view>

#include "core/bytes/appender.h"
#include "core/bytes/data_buffer.h"
#include "core/log/log_base.h"
#include "core/string/string_buffer.h"
#include "platform/system.h"
#include "text/charset.h"
#include "text/code_pages.h"
#include "text/conversion.h"
#include "text/iso2022.h"
#include "text/unicode.h"
#include "text/utf.h"
#include "text/utf7.h"
#include "text/utf_vector.h"

namespace tolvane {

namespace {

constexpr bool isIso2022Jp(uint32_t codePage) { return codePage >= 50220 && codePage <= 50222; }
constexpr uint32_t kIso2022Kr = 50225, kHz = 52936, kMacArabic = 10004;

// Text of Mac Arabic is stored in the order of the page: runs of its right-to-left digits and signs are turned round,
// and become ASCII.
void normaliseMacArabic(uint8_t* p, size_t size) {
  const auto within = [](uint8_t c, std::initializer_list<std::pair<uint8_t, uint8_t>> ranges) {
    return std::any_of(ranges.begin(), ranges.end(), [c](auto range) { return c >= range.first && c <= range.second; });
  };
  uint8_t* const end = p + size;
  uint8_t* run = p;
  for (; p < end; p++) {
    const uint8_t c = *p;
    // These bytes lie 0x80 above their ASCII forms: 0xB1 becomes 0x31, the digit 1. The six single
    // bytes tested next belong to a run too, but keep their value.
    const bool sign = within(c, {{0xA0, 0xA4}, {0xA6, 0xAB}, {0xAD, 0xBA}, {0xBC, 0xBE}, {0xDB, 0xDF}, {0xFB, 0xFD}});
    if (!sign && !within(c, {{0x81, 0x81}, {0x8C, 0x8C}, {0x93, 0x93}, {0x98, 0x98}, {0x9B, 0x9B}, {0xC0, 0xC0}})) {
      // The run ends before p, so the byte that breaks it keeps its place: 0xB1 0xB2 0x20 becomes
      // "21" and a blank.
      std::reverse(run, p);
      run = p + 1;
    }
    if (sign) *p = uint8_t(c - 0x80);
  }
  // A run that reaches the end of the text meets no byte that would close it.
  std::reverse(run, end);
}

// Between the forms that most texts have, finding the way would take longer than the way itself. False, and nothing
// written, when there is anything unusual in the text.
bool convertShort(uint32_t from, uint32_t to, const uint8_t* p, size_t size, DataBuffer& out) {
  // The text must not be empty, since its first byte is read at once; EncConvert has returned
  // before that.
  constexpr auto isLatin1 = [](uint32_t codePage) { return codePage == 1252 || codePage == 28591; };
  constexpr size_t kSpare = 128;                            // vectors are written whole
  if (*p == '%' || *p == 0xEF || *p >= 0xFE) return false;  // may begin a PDF file or a byte-order mark
  const uint8_t* const end = p + size;
  uint8_t* at = nullptr;
  const auto hasRoom = [&](size_t n) { return (at = out.getAppendPtr(n + kSpare)) != nullptr; };
  const uint8_t* made = nullptr;
  if (from == CodePage::utf8) {
    // The room asked for is the worst case: a UTF-8 byte gives at most one unit of two bytes, and
    // further down a UTF-16 unit gives at most three bytes of UTF-8.
    if (to == CodePage::utf16le && hasRoom(2 * size)) made = utf::utf8ToUnits(p, end, at, at + 2 * size + kSpare);
    if (isLatin1(to) && hasRoom(size)) made = utf::utf8ToLatin1(p, end, at);
  } else if (from == CodePage::utf16le && size % 2 == 0) {
    if (to == CodePage::utf8 && hasRoom(size / 2 * 3)) made = utf::unitsToUtf8(p, end, at);
    if (isLatin1(to) && hasRoom(size / 2)) made = utf::unitsToLatin1(p, end, at);
  } else if (isLatin1(from)) {
    if (to == CodePage::utf8 && hasRoom(2 * size)) made = utf::latin1ToUtf8(p, end, at);
    if (to == CodePage::utf16le && hasRoom(2 * size)) made = utf::latin1ToUnits(p, end, at);
  }
  // What was made counts only once the size is raised, and that happens only if the whole text was
  // taken. If a converter stopped early, the size of `out` is as before and the caller can begin
  // afresh.
  return made && p == end && out.addToSize(uint32_t(made - at));
}

}  // namespace

bool EncodingConvert::isPdf(const uint8_t* data, size_t size) {
  return size > 6 && std::memcmp(data, "%PDF-1", 6) == 0;
}

Kept EncodingConvert::EncConvert(uint32_t from, uint32_t to, const void* data, size_t size, DataBuffer& out,
                                 LogBase& log) {
  m_unconvertible = false;
  if (!data || size == 0) return true;
  const uint8_t* const bytes = static_cast<const uint8_t*>(data);
  constexpr size_t kShort = 4096;
  // False is no error here: the same text then takes the long way, which knows about error
  // actions.
  if (size <= kShort && convertShort(from, to, bytes, size, out)) return true;
  if (isPdf(bytes, size) && !m_isLaterPiece) return out.append(data, size);
  // A missing target becomes the source, so the next line copies the data for either number being
  // 0.
  if (to == 0) to = from;
  if (from == 0 || from == to) return out.append(data, size);
  // Numbers below 100 are refused before anything is appended, except 37, which is an EBCDIC code
  // page.
  if ((from < 100 && from != 37) || (to < 100 && to != 37)) return false;

  // Sources that are not characters in a row
  if (isIso2022Jp(from) || from == kIso2022Kr || from == kHz || from == CodePage::utf7 || from == kMacArabic) {
    // Each branch fills this buffer and sets `from` to the code page its bytes are now in, as
    // 50220 becomes 932.
    DataBuffer plain;
    if (isIso2022Jp(from)) {
      Japanese::iso2022JpToShiftJis(data, size, plain);
      from = 932;
    } else if (from == kIso2022Kr) {
      Korean::iso2022KrToEucKr(data, size, plain);
      from = 949;
    } else if (from == kHz) {
      Chinese::hzToGb2312(data, size, plain);
      from = 936;
    } else if (from == CodePage::utf7) {
      utf7ToUtf16(data, size, plain);
      from = CodePage::utf16le;
    } else {
      if (!plain.append(data, size)) return false;
      normaliseMacArabic(plain.getData(), size);
      // Not through EncConvert: `from` is still Mac Arabic, so it would come back to this branch
      // without end.
      return convertPlain(from, to, plain.getData(), size, out);
    }
    // Starting again lets the new source use the shortcuts: from 50220 to 932 nothing is left but
    // a copy.
    return EncConvert(from, to, plain.getData(), plain.getSize(), out, log);
  }
  return convertPlain(from, to, bytes, size, out);
}

Kept EncodingConvert::convertPlain(uint32_t from, uint32_t to, const uint8_t* data, size_t size, DataBuffer& out) {
  // These targets have ASCII at the same places, so no table is needed.
  if (from == CodePage::ascii && (to == CodePage::utf8 || (to >= 1250 && to <= 1258) || (to >= 28591 && to <= 28605))) {
    if (to != CodePage::utf8) return out.append(data, size);
    Appender ascii(out);
    // The result says whether to go on, not whether the byte was good; that is told by the flag.
    // U+FFFD takes three bytes in UTF-8.
    const auto undecodable = [&] {
      m_unconvertible = true;
      return m_errorAction != kUsual || ascii.write("\uFFFD", 3);
    };
    for (const uint8_t *p = data, *const end = data + size; p < end;) {
      const size_t run = utf::asciiRun(p, size_t(end - p));
      if (!ascii.write(p, run)) return false;
      p += run;
      // After a run of ASCII up to 16 bytes go one by one, so that text with many other bytes does
      // not look for a run at each of them. This loop also guarantees progress where the run is
      // empty.
      for (int i = 0; i < 16 && p < end; i++, p++) {
        if (*p < 0x80 ? ascii.write(*p) : undecodable()) continue;
        return false;
      }
    }
    return true;
  }
  // The writer of UTF-7 takes UTF-16, hence two steps for any source.
  if (to == CodePage::utf7) {
    DataBuffer utf16;
    return Conversion::convert(*this, from, CodePage::utf16le, data, size, utf16) &&
           utf16ToUtf7(utf16.getData(), utf16.getSize(), out);
  }
  if (!isIso2022Jp(to) && to != kIso2022Kr && to != kHz) return Conversion::convert(*this, from, to, data, size, out);

  // The seven-bit encodings: first into a code page, but only what they can hold
  const uint32_t page = to == kIso2022Kr ? 949 : to == kHz ? 936 : 932;
  DataBuffer codes;
  // Characters that the code page has but the seven-bit form lacks must be caught in this step,
  // which is what the table is for; HZ goes without one. A source already in the page is only
  // copied.
  const Kept kept =
      from == page ? Kept(codes.append(data, size))
                   : Conversion::convert(*this, from, page, data, size, codes, to == kHz ? nullptr : sevenBitTable(to));
  const auto encode = to == kIso2022Kr ? Korean::eucKrToIso2022Kr
                      : to == kHz      ? Chinese::gb2312ToHz
                                       : Japanese::shiftJisToIso2022Jp;
  const bool written = encode(codes.getData(), codes.getSize(), out);
  if (!written) m_unconvertible = true;
  // When the second step succeeds, the result of the first still counts, since it may name a
  // character that was left out.
  return written ? kept : Kept(false);
}

Kept EncodingConvert::EncConvertFromAnsi(uint32_t to, const void* data, size_t size, DataBuffer& out, LogBase& log) {
  uint32_t ansi = uint32_t(getAnsiCodePage());
  if (ansi == CodePage::utf8 && !isValidUtf8(data, size, UINT32_MAX)) ansi = 1252;
  return EncConvert(ansi, to, data, size, out, log);
}

Kept EncodingConvert::convertFromCharset(const char* name, uint32_t to, const void* data, size_t size, DataBuffer& out,
                                         LogBase& log) {
  uint32_t from = uint32_t(codePageFromName(name));
  if (from == 0) {
    log.LogError("Unrecognized fromCharset");
    log.LogData("charsetName", name ? name : "");
    from = CodePage::utf8;
  }
  return EncConvert(readingCodePage(from), to, data, size, out, log);
}

Kept EncodingConvert::convertFromCharset(const StringBuffer& name, uint32_t to, const void* data, size_t size,
                                         DataBuffer& out, LogBase& log) {
  return convertFromCharset(name.getString(), to, data, size, out, log);
}

static uint32_t targetFromName(const char* name) {
  const int32_t codePage = codePageFromName(name);
  // Nothing is logged here about an unknown name, unlike for a source.
  return codePage ? uint32_t(codePage) : CodePage::utf8;
}

Kept EncodingConvert::convertToCharset(uint32_t from, const char* name, const void* data, size_t size, DataBuffer& out,
                                       LogBase& log) {
  return EncConvert(from, targetFromName(name), data, size, out, log);
}

Kept EncodingConvert::convertToCharset(uint32_t from, const StringBuffer& name, const void* data, size_t size,
                                       DataBuffer& out, LogBase& log) {
  return convertToCharset(from, name.getString(), data, size, out, log);
}

Kept EncodingConvert::EncConvertWithPreamble(uint32_t from, uint32_t to, const void* data, size_t size, DataBuffer& out,
                                             LogBase& log) {
  // Must come before the mark is looked up, so that a target of 0 gets the mark of the source.
  if (to == 0) to = from;
  const std::string_view mark = byteOrderMarkOf(to);
  const bool isUtf32 = mark.size() == 4;
  // A mark of four bytes, that of UTF-32, is not written here. Other marks go out before the
  // conversion and stay in `out` even if it fails or the text is empty.
  return isUtf32 || out.append(mark) ? EncConvert(from, to, data, size, out, log) : Kept(false);
}

Kept EncodingConvert::convertToCharsetWithPreamble(uint32_t from, const char* name, const void* data, size_t size,
                                                   DataBuffer& out, LogBase& log) {
  return EncConvertWithPreamble(from, targetFromName(name), data, size, out, log);
}

Kept EncodingConvert::convertToCharsetWithPreamble(uint32_t from, const StringBuffer& name, const void* data,
                                                   size_t size, DataBuffer& out, LogBase& log) {
  return convertToCharsetWithPreamble(from, name.getString(), data, size, out, log);
}

bool EncodingConvert::holds(uint32_t codePage, std::string_view utf8) {
  LogNull log;
  DataBuffer converted;
  // Relies on the usual error action of a new object, under which a character without a form makes
  // the result false. Code page 0 is tested first, because EncConvert would copy the text and
  // report success.
  return codePage && EncodingConvert().EncConvert(CodePage::utf8, codePage, utf8.data(), utf8.size(), converted, log);
}

void EncodingConvert::setErrorBytes(const void* bytes, int length) {
  m_errorLength = bytes && length > 0 ? uint32_t(std::min<size_t>(size_t(length), sizeof m_errorBytes)) : 0;
  // memcpy may not be given a null pointer even for no bytes, hence the "". A length of 250 is cut
  // to 100, and a null or a negative length gives 0.
  std::memcpy(m_errorBytes, bytes ? bytes : "", m_errorLength);
}

}  // namespace tolvane
