// What nodes have to do with texts: strings, times, and the names of their types.
#include <algorithm>
#include <cstdio>
#include <cstring>
#include <iterator>

#include "core/bytes/data_buffer.h"
#include "core/log/log_base.h"
#include "core/log/refuse.h"
#include "core/string/cstring.h"
#include "core/string/xstring.h"
#include "pki/asn1/asn1.h"
#include "text/encoding_convert.h"
#include "text/sys_time.h"

namespace tolvane {

namespace {

constexpr char kT61[] = "x-cp20261";

// Null for the types that hold UTF-8, or a part of it.
const char* charsetOf(AsnTag tag) {
  // textToContent and getContentText both choose the charset here, so what one writes the other
  // can read. The letter A becomes 00 41 in a BmpString and 00 00 00 41 in a UniversalString.
  return tag == AsnTag::T61String         ? kT61
         : tag == AsnTag::BmpString       ? "utf-16be"
         : tag == AsnTag::UniversalString ? "utf-32be"
                                          : nullptr;
}

bool consistsOf(std::string_view text, bool (*isAllowed)(char)) { return std::ranges::all_of(text, isAllowed); }

}  // namespace

// A letter that got lost would make another name or address of it.
bool Asn1::textToContent(AsnTag tag, const char* utf8, DataBuffer& out, LogBase& log) {
  const std::string_view text = utf8 ? utf8 : "";
  // An empty text succeeds for every type, before any check or conversion, and appends nothing.
  if (text.empty()) return true;
  bool held = true;
  switch (tag) {
    case AsnTag::Ia5String:
    case AsnTag::PrintableString:
    case AsnTag::VisibleString:
      // The test sees octets, not letters: é arrives as C3 A9 and fails. The cast matters where
      // char is signed, since there C3 would be negative and pass as less than 0x80.
      held = consistsOf(text, [](char c) { return uint8_t(c) < 0x80; });
      break;
    case AsnTag::NumericString:
      held = consistsOf(text, [](char c) { return isAsciiDigit(c) || c == ' '; });
      break;
    case AsnTag::T61String:
    case AsnTag::BmpString:
    case AsnTag::UniversalString: {
      DataBuffer content;
      // The conversion goes to a buffer of its own, so that a text which fails halfway leaves
      // nothing behind in `out`.
      held = EncodingConvert().convertToCharset(CodePage::utf8, charsetOf(tag), text.data(), text.size(), content, log);
      if (held) return out.appendDb(content);
      break;
    }
    default:
      break;
  }
  // The types that get here take the UTF-8 octets unchanged; for the ASCII types that is right
  // because the check above let only ASCII through.
  if (held) return out.append(text);
  return refuse("This type of string cannot hold the text.", "stringType", asnTagName(uint32_t(tag)), log);
}

bool Asn1::getContentText(XString& out) {
  const CritSecExitor lock(this);
  if (m_size == 0) return true;
  if (const char* const charset = charsetOf(AsnTag(m_tag)))
    return out.appendFromCharsetN(content().data(), m_size, charset);
  // Types with a charset have returned by now. An Ia5String is read as ANSI and not as UTF-8; the
  // remaining types are read as UTF-8, whatever their tag.
  return AsnTag(m_tag) == AsnTag::Ia5String ? out.appendAnsiN(content().data(), m_size)
                                            : out.appendUtf8N(content().data(), m_size);
}

Asn1* Asn1::newText(AsnTag tag, const char* utf8, LogBase& log) {
  DataBuffer content;
  // Null stands for a text that the type cannot hold, which is logged, as well as for a lack of
  // memory.
  return textToContent(tag, utf8, content, log) ? newPrimitive(tag, content.getData(), content.getSize()) : nullptr;
}

Asn1* Asn1::newUtcTime(const char* text) {
  return text && strlen(text) > 4 ? newPrimitive(AsnTag::UtcTime, text, strlen(text)) : newUtcTimeNow();
}

Asn1* Asn1::newUtcTimeNow() {
  TolvaneSysTime now;
  now.getCurrentGmt();
  char text[32];
  // UTCTime has two digits for the year, and the Z promises GMT, hence getCurrentGmt above. 7
  // March 2031, 09:05:02 gives "310307090502Z"; the zero padding keeps each field at its fixed
  // place.
  snprintf(text, sizeof text, "%02d%02d%02d%02d%02d%02dZ", now.year % 100, now.month, now.day, now.hour, now.minute,
           now.second);
  return newPrimitive(AsnTag::UtcTime, text, strlen(text));
}

// The tag number is the index into the table, so entries must keep their places, the "unknown"
// ones at 0, 14 and 15 too. The last index is 30, and larger tags get the name at 0. The class
// plays no part: a context-specific 2 is called "integer" as well.
const char* asnTagName(uint32_t tag) {
  // clang-format off
  static constexpr const char* kNames[] = {
      "unknown",       "boolean",        "integer",          "bitString",       "octets",           // 0
      "null",          "oid",            "objectDescriptor", "instanceOf",      "real",             // 5
      "enumerated",    "embeddedPdv",    "utf8String",       "relativeOid",     "unknown",          // 10
      "unknown",       "sequence",       "set",              "numericString",   "printableString",  // 15
      "t61String",     "videotexString", "ia5String",        "utcTime",         "generalizedTime",  // 20
      "graphicString", "visibleString",  "generalString",    "universalString", "characterString",  // 25
      "bmpString"};
  // clang-format on
  return tag < std::size(kNames) ? kNames[tag] : kNames[0];
}

}  // namespace tolvane
