// Hash maps as XML.
#include "core/lists/hash_map.h"
#include "core/string/string_buffer.h"
#include "core/string/xstring.h"

namespace tolvane {

static bool appendEscaped(std::string_view text, XString& out) {
  StringBuffer escaped(text);
  escaped.escapeXmlChars();
  escaped.replaceAllOccurrences("\r", "&#13;");  // which readers of XML take for a part of a line end
  return out.appendSbUtf8(escaped);
}

bool _qxHashMap::toXml(XString& out) const {
  std::vector<Listed> items;
  if (!list(items)) return false;
  bool ok = out.appendUtf8("<?xml version=\"1.0\" encoding=\"utf-8\"?>\r\n<hashtable>\r\n");
  for (auto& [key, value] : items) {
    ok = ok && out.appendUtf8("<e><k>") && appendEscaped(key, out) && out.appendUtf8("</k><v>") &&
         (!value || appendEscaped(value->view(), out)) && out.appendUtf8("</v></e>\r\n");
  }
  return ok && out.appendUtf8("</hashtable>\r\n");
}

}  // namespace tolvane
