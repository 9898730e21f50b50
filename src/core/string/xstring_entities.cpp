// The one operation of the string that needs the entities of HTML.
#include "core/string/xstring.h"
#include "docs/html/html_entities.h"

namespace tolvane {

// First those of Western Europe, by the rules of the byte string; then the other names, and the larger numbers.
void XString::entityDecode() {
  StringBuffer& text = getUtf8Sb_rw();
  text.decodeHtmlEntitiesUtf8();
  if (!text.containsChar('&')) return;
  std::string withSymbols, decoded;
  appendDecodedSymbols(text.view(), withSymbols);
  appendDecodedNumbers(withSymbols, decoded);
  text.setString(decoded);
}

}  // namespace tolvane
