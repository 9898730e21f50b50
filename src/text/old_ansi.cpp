#include "text/old_ansi.h"

#include "core/string/string_buffer.h"
#include "platform/system.h"
#include "text/charset.h"
#include "text/unicode.h"

namespace tolvane {

bool isOldAnsi(const char* charset, std::string_view content) {
  const int32_t codePage = codePageFromName(charset);
  const bool saysUtf = StringBuffer(charset).containsSubstringNoCase("utf");
  return (codePage == 0 || (codePage == getAnsiCodePage() && !saysUtf)) &&
         !isValidUtf8(content.data(), content.size(), UINT32_MAX);
}

}  // namespace tolvane
