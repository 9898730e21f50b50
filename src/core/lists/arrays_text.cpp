// What the lists of texts do, and integers as a delimited text.
#include <cstring>
#include <memory>
#include <string>

#include "core/lists/arrays.h"
#include "core/string/cstring.h"
#include "core/string/finder.h"
#include "core/string/number_text.h"
#include "core/string/string_buffer.h"

namespace tolvane {

bool ExtPtrArraySb::appendSb(StringBuffer* sb) { return (!sb || sb->isValidObject()) && appendObject(sb); }

bool ExtPtrArraySb::appendString(const char* text) {
  std::unique_ptr<StringBuffer> sb(StringBuffer::newSbFromStr(text));
  return sb && appendSb(sb.get()) && sb.release();
}

StringBuffer* ExtPtrArraySb::sbAt(int index) const {
  auto* sb = static_cast<StringBuffer*>(elementAt(index));
  return sb && sb->isValidObject() ? sb : nullptr;
}

const char* ExtPtrArraySb::getStringPtr(int index) const {
  StringBuffer* sb = sbAt(index);
  return sb ? sb->getString() : nullptr;
}

static bool anyText(const ExtPtrArraySb& list, auto matches) {
  for (int i = 0; i < list.getSize(); ++i)
    if (StringBuffer* sb = list.sbAt(i); sb && matches(*sb)) return true;
  return false;
}

bool ExtPtrArraySb::containsString(const char* text) const { return containsStr(text, false); }

bool ExtPtrArraySb::containsStr(const char* text, bool noCase) const {
  if (!text) return false;
  return anyText(*this, [&](StringBuffer& sb) { return noCase ? sb.equalsIgnoreCase(text) : sb.equals(text); });
}

bool ExtPtrArraySb::splitAndAppend(const char* text, const char* delimiter) {
  if (!text) return true;
  const std::string_view all(text), mark(delimiter ? delimiter : "");
  for (size_t from = 0; from < all.size();) {
    size_t end = mark.empty() ? all.npos : findText(all, mark, from);
    std::string_view part = all.substr(from, end == all.npos ? end : end - from);
    if (!part.empty()) {
      std::unique_ptr<StringBuffer> sb(StringBuffer::newSbFromBytes(part.data(), part.size()));
      if (!sb || !appendSb(sb.get())) return false;
      sb.release();
    }
    if (end == all.npos) break;
    from = end + mark.size();
  }
  return true;
}

bool ExtIntArray::appendFromDelimited(const char* text, char delimiter) {
  while (text && *text) {
    const char* end = strchrnul(text, delimiter);
    if (!append(parseDecimalInt(std::string(text, end).c_str()))) return false;
    text = *end ? end + 1 : end;
  }
  return true;
}

void ExtIntArray::toDelimitedText(StringBuffer& out, char delimiter) const {
  for (int i = 0; i < getSize(); ++i) {
    if (i > 0) out.appendChar(delimiter);
    out.appendInt(elementAt(i));
  }
}

}  // namespace tolvane
