/*
 * Guesses whether bytes are UTF-8 by weighing well-formed multi-byte characters against stray
 * bytes, and trusts a vague charset name only if that guess says no.
 */
#include "text/old_ansi.h"

#include <algorithm>

#include "core/string/string_buffer.h"
#include "platform/system.h"
#include "text/charset.h"
#include "text/unicode.h"
#include "text/utf.h"

namespace tolvane {

bool isUtf8Text(std::string_view text) {
  // Plain ASCII has to be settled here: below, both counts would stay 0, and a tie means no.
  if (isValidUtf8(text.data(), text.size(), UINT32_MAX)) return true;
  size_t letters = 0, strays = 0;
  const auto* const end = reinterpret_cast<const uint8_t*>(text.data() + text.size());
  for (const uint8_t* p = end - text.size(); p < end;) {
    uint32_t c = 0;
    const int size = utf::readUtf8(p, end, c);
    letters += size > 1;
    strays += size == 0;
    p += std::max(size, 1);
  }
  return letters > strays;
}

bool isOldAnsi(const char* charset, std::string_view content) {
  const int32_t codePage = codePageFromName(charset);
  const bool saysUtf = StringBuffer(charset).containsSubstringNoCase("utf");
  // Code page 0 stands for a name that is not known.
  return (codePage == 0 || (codePage == getAnsiCodePage() && !saysUtf)) && !isUtf8Text(content);
}

}  // namespace tolvane
