#include "text/xml_charset.h"

#include <algorithm>

#include "core/bytes/data_buffer.h"
#include "core/log/log_base.h"
#include "core/string/text_view.h"
#include "text/charset.h"
#include "text/encoding_convert.h"

namespace tolvane {

uint32_t declaredXmlCodePage(std::string_view xml) {
  constexpr size_t kHead = 1024;  // what comes later is a document quoted within this one
  const size_t start = findNoCase(xml.substr(0, kHead), "<?xml"), end = xml.find('>', start);
  if (end == xml.npos) return 0;
  StringBuffer declaration(xml.substr(start, end - start)), name;
  declaration.removeChar(' ');
  declaration.toLowerCase();
  if (!declaration.getBetween("encoding=\"", "\"", name)) declaration.getBetween("encoding='", "'", name);
  return !name.isEmpty() && isKnownCharsetName(name.getString()) ? uint32_t(codePageFromName(name.getString())) : 0;
}

bool encodeXml(std::string_view utf8, const char* charset, bool withMark, DataBuffer& out, LogBase& log) {
  out.clear();
  EncodingConvert converter;
  const Kept kept =
      withMark ? converter.convertToCharsetWithPreamble(CodePage::utf8, charset, utf8.data(), utf8.size(), out, log)
               : converter.convertToCharset(CodePage::utf8, charset, utf8.data(), utf8.size(), out, log);
  const int32_t codePage = codePageFromName(charset);
  const bool isIso8859 = codePage >= 28591 && codePage <= 28605;
  return kept && !(isIso8859 && std::ranges::any_of(out.view(), [](char c) { return (uint8_t(c) & 0xE0) == 0x80; }));
}

}  // namespace tolvane
