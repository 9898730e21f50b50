// Parameters from the query of a URL.
#include "core/lists/pairs.h"
#include "text/content_coding.h"

namespace tolvane {

bool _qxParamSet::loadUrlEncodedPairs(const StringBuffer& query, bool lowerCaseNames) {
  ExtPtrArraySb parts;
  parts.ownsObjects = true;
  if (!query.split(parts, '&', true, true)) return false;
  for (int i = 0; i < parts.getSize(); ++i) {
    const StringBuffer& part = *parts.sbAt(i);
    if (part.isEmpty() || part.charAt(0) == '=') continue;
    StringBuffer name, value;
    if (!part.splitAtChar('=', name, value)) name.setStringSb(part);
    ContentCoding::urlDecodeSb(name);
    ContentCoding::urlDecodeSb(value);
    if (lowerCaseNames) name.toLowerCase();
    if (!addParam(name.getString(), value.getString(), true)) return false;
  }
  return true;
}

}  // namespace tolvane
