// What nodes have to do with texts: strings, times, and the names of their types.
#include <cstdio>
#include <cstring>
#include <iterator>

#include "core/bytes/data_buffer.h"
#include "core/log/log_base.h"
#include "core/string/xstring.h"
#include "pki/asn1/asn1.h"
#include "text/encoding_convert.h"
#include "text/sys_time.h"

namespace tolvane {

namespace {

constexpr char kT61[] = "x-cp20261";

// Null for the types that hold UTF-8, or a part of it.
const char* charsetOf(AsnTag tag) {
  return tag == AsnTag::T61String         ? kT61
         : tag == AsnTag::BmpString       ? "utf-16be"
         : tag == AsnTag::UniversalString ? "utf-32be"
                                          : nullptr;
}

void prepAsciiString(const char* utf8, StringBuffer& out) {
  out.setStringSb(XString(utf8).getAnsiSb());
  out.strip8bit();
}

void prepNumericString(const char* utf8, StringBuffer& out) {
  prepAsciiString(utf8, out);
  out.keepDigitsAndSpaces();
}

void prepT61String(const char* utf8, StringBuffer& out) {
  DataBuffer bytes;
  LogNull log;
  EncodingConvert().convertToCharset(CodePage::utf8, kT61, utf8, strlen(utf8), bytes, log).anyway();
  out.setString(bytes.view());
}

}  // namespace

bool Asn1::textToContent(AsnTag tag, const char* utf8, DataBuffer& out) {
  if (!utf8 || !*utf8) return true;
  StringBuffer text;
  switch (tag) {
    case AsnTag::Ia5String:
    case AsnTag::PrintableString:
    case AsnTag::VisibleString:
      prepAsciiString(utf8, text);
      return out.appendSb(text);
    case AsnTag::NumericString:
      prepNumericString(utf8, text);
      return out.appendSb(text);
    case AsnTag::T61String:
      prepT61String(utf8, text);
      return out.appendSb(text);
    case AsnTag::BmpString:
    case AsnTag::UniversalString:
      return XString(utf8).getConverted(charsetOf(tag), out);
    default:
      return out.appendStr(utf8);
  }
}

bool Asn1::getContentText(XString& out) {
  const CritSecExitor lock(this);
  if (m_size == 0) return true;
  if (const char* const charset = charsetOf(AsnTag(m_tag)))
    return out.appendFromCharsetN(content().data(), m_size, charset);
  return AsnTag(m_tag) == AsnTag::Ia5String ? out.appendAnsiN(content().data(), m_size)
                                            : out.appendUtf8N(content().data(), m_size);
}

Asn1* Asn1::newText(AsnTag tag, const char* utf8) {
  DataBuffer content;
  return textToContent(tag, utf8, content) ? newPrimitive(tag, content.getData(), content.getSize()) : nullptr;
}

Asn1* Asn1::newUtcTime(const char* text) {
  return text && strlen(text) > 4 ? newText(AsnTag::UtcTime, text) : newUtcTimeNow();
}

Asn1* Asn1::newUtcTimeNow() {
  TolvaneSysTime now;
  now.getCurrentGmt();
  char text[32];
  snprintf(text, sizeof text, "%02d%02d%02d%02d%02d%02dZ", now.year % 100, now.month, now.day, now.hour, now.minute,
           now.second);
  return newText(AsnTag::UtcTime, text);
}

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
