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

bool ExtPtrArraySb::popToXString(XString& out) {
  out.clear();
  if (getSize() == 0) return false;
  StringBuffer* sb = sbAt(getSize() - 1);
  bool ok = sb && out.setFromSbUtf8(*sb);
  deleteObject(pop());
  return ok;
}

XString* ExtPtrArrayXs::xsAt(int index) const {
  auto* x = static_cast<XString*>(elementAt(index));
  return x && x->isValidObject() ? x : nullptr;
}

bool ExtPtrArrayXs::containsUtf8(const char* text, bool noCase) const {
  if (!text) return false;
  for (int i = 0; i < getSize(); ++i) {
    XString* x = xsAt(i);
    if (x && (noCase ? x->equalsIgnoreCaseUtf8(text) : x->equalsUtf8(text))) return true;
  }
  return false;
}

}  // namespace tolvane
