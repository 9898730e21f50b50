// Lists together with XStrings.
#include "core/lists/arrays.h"
#include "core/string/string_buffer.h"
#include "core/string/xstring.h"

namespace tolvane {

void ExtPtrArraySb::joinToXString(const char* separator, XString& out) const {
  out.clear();
  for (int i = 0; i < getSize(); ++i) {
    StringBuffer* sb = sbAt(i);
    if (!sb) continue;
    if (i > 0) out.appendAnsi(separator);
    out.appendSbUtf8(*sb);
  }
}

}  // namespace tolvane
