/*
 * Reads the code page that an XML declaration names, converts UTF-8 to a named charset, and finds
 * the letters that must be written as references there. A conversion counts as good when the
 * converter reports success and the bytes hold no additions of Windows to that charset. plainSize
 * puts single letters through the same conversion and remembers each verdict, so that a repeated
 * letter costs a map lookup.
 */
#include "text/xml_charset.h"

#include <algorithm>
#include <utility>

#include "core/bytes/data_buffer.h"
#include "core/log/log_base.h"
#include "core/string/text_view.h"
#include "text/charset.h"
#include "text/encoding_convert.h"
#include "text/utf.h"

namespace tolvane {

uint32_t declaredXmlCodePage(std::string_view xml) {
  constexpr size_t kHead = 1024;  // what comes later is a document quoted within this one
  const size_t start = findNoCase(xml.substr(0, kHead), "<?xml"), end = xml.find('>', start);
  if (end == xml.npos) return 0;
  StringBuffer declaration(xml.substr(start, end - start)), name;
  // With the spaces gone and the letters small, one search covers spellings such as ENCODING =
  // "UTF-8", which becomes encoding="utf-8".
  declaration.removeChar(' ');
  declaration.toLowerCase();
  if (!declaration.getBetween("encoding=\"", "\"", name)) declaration.getBetween("encoding='", "'", name);
  return !name.isEmpty() && isKnownCharsetName(name.getString()) ? uint32_t(codePageFromName(name.getString())) : 0;
}

// Whether a text has letters that Windows has added to the charset with this name. Other programs don't know them.
static bool hasAdditions(std::string_view text, const char* charset, int32_t codePage) {
  constexpr int32_t kJapanese = 932, kChinese = 936;
  const auto isAny = [text](auto&& test) { return std::ranges::any_of(text, [&](char c) { return test(uint8_t(c)); }); };
  // These are the bytes 0x80 to 0x9F, which ISO 8859 leaves to control characters.
  if (codePage >= 28591 && codePage <= 28605) return isAny([](uint8_t c) { return (c & 0xE0) == 0x80; });
  const StringBuffer name(charset);
  const bool isGb2312 = codePage == kChinese && name.containsSubstring("2312");
  const bool isShiftJis = codePage == kJapanese && name.containsSubstringNoCase("jis");
  if (!isGb2312 && !isShiftJis) return false;
  uint8_t lead = 0;
  return isAny([&](uint8_t c) {
    const uint8_t first = std::exchange(lead, 0);
    // A second byte is judged together with its lead, as it may have the value of a lead itself.
    // GB 2312 has both bytes from 0xA1 up, so the pair 0x81 0x40 counts as an addition.
    if (first) return isGb2312 && (first < 0xA1 || c < 0xA1);
    const bool isSingle = c < 0x81 || (isShiftJis && c >= 0xA0 && c < 0xE0);
    if (!isSingle) lead = c;
    return isShiftJis && (c == 0x87 || c == 0xED || c == 0xEE || c >= 0xFA);
  });
}

bool encodeXml(std::string_view utf8, const char* charset, bool withMark, DataBuffer& out, LogBase& log) {
  out.clear();
  EncodingConvert converter;
  const Kept kept =
      withMark ? converter.convertToCharsetWithPreamble(CodePage::utf8, charset, utf8.data(), utf8.size(), out, log)
               : converter.convertToCharset(CodePage::utf8, charset, utf8.data(), utf8.size(), out, log);
  return kept && !hasAdditions(out.view(), charset, codePageFromName(charset));
}

size_t XmlLetters::plainSize(std::string_view utf8) {
  const auto* const begin = reinterpret_cast<const uint8_t*>(utf8.data());
  const auto* const end = begin + utf8.size();
  for (const uint8_t* p = begin; p < end;) {
    uint32_t c = 0;
    const size_t size = *p < 0x80 ? 1 : size_t(utf::readUtf8(p, end, c)), at = size_t(p - begin);
    if (!size) return at;  // a stray byte
    if (c) {
      // A new letter enters as false until encodeXml settles it. ASCII leaves c at 0 and never
      // gets here.
      const auto [letter, isNew] = m_isPlain.try_emplace(c);
      DataBuffer bytes;
      LogNull quiet;
      // Behind another one, since U+FEFF in front would be a byte-order mark.
      if (isNew) letter->second = encodeXml(" " + std::string(p, p + size), m_charset, false, bytes, quiet);
      if (!letter->second) return at;
    }
    p += size;
  }
  return utf8.size();
}

}  // namespace tolvane
