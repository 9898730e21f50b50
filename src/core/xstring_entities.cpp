// The one operation of the string that needs the entities of HTML.
#include "core/xstring.h"
#include "docs/html/html_entities.h"

namespace tolvane {

// First those of Western Europe, by the rules of the byte string; then all others.
void XString::entityDecode() {
  StringBuffer& text = getUtf8Sb_rw();
  text.decodeHtmlEntitiesUtf8();
  if (!text.containsChar('&')) return;
  std::string decoded;
  appendDecodedHtml(text.view(), Nbsp::kSpace, decoded);
  text.setString(decoded);
}

}  // namespace tolvane
