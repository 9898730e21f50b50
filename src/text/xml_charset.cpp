#include "text/xml_charset.h"

#include "core/string/text_view.h"
#include "text/charset.h"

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

}  // namespace tolvane
