#include "core/classes/cls_string_table.h"

#include <new>

#include "core/call/light_frame.h"
#include "core/classes/cls_string_builder.h"
#include "core/lists/hash_map.h"
#include "core/string/number_text.h"
#include "core/string/string_buffer.h"
#include "text/letters.h"

namespace tolvane {

ClsStringTable* ClsStringTable::createNew() { return new (std::nothrow) ClsStringTable; }

bool ClsStringTable::Append(const XString& value) { return m_table.appendToTable(true, value.getUtf8Sb()); }

bool ClsStringTable::AppendFromFile(int32_t maxLineLen, const XString& charset, const XString& path) {
  const LightFrame frame(*this, "AppendFromFile");
  return m_table.loadFromFile(maxLineLen, charset.getUtf8(), path, frame.log);
}

bool ClsStringTable::AppendFromSb(ClsStringBuilder* text) {
  XString copy;
  if (!text->GetAsString(copy)) return false;
  const LightFrame frame(*this, "AppendFromSb");
  return m_table.appendLines(copy.view());
}

bool ClsStringTable::SplitAndAppend(const XString& text, const XString& delimiter, bool exceptDoubleQuoted,
                                    bool exceptEscaped) {
  const LightFrame frame(*this, "SplitAndAppend");
  return m_table.splitAndAppend(text.getUtf8(), firstCharacter(delimiter.view()), exceptDoubleQuoted, exceptEscaped);
}

int32_t ClsStringTable::FindSubstring(int32_t startIndex, const XString& text, bool caseSensitive) {
  return m_table.findSubstring(startIndex, text.getUtf8(), caseSensitive);
}

int64_t ClsStringTable::IntAt(int32_t index) {
  StringBuffer entry;
  return m_table.getStringAt(index, entry) ? wholePartOf(entry.getString()) : -1;
}

bool ClsStringTable::StringAt(int32_t index, XString& out) { return m_table.getStringAt(index, out.getUtf8Sb_rw()); }

bool ClsStringTable::SaveToFile(const XString& charset, bool crlf, const XString& path) {
  const LightFrame frame(*this, "SaveToFile");
  return m_table.saveToFile(charset.getUtf8(), crlf, path, frame.log);
}

bool ClsStringTable::appendKeys(const _qxHashMap& map) { return map.exportKeysToStringTable(m_table); }

bool ClsStringTable::toXString(XString& out) {
  out.clear();
  m_table.toCrlfText(out.getUtf8Sb_rw());
  return true;
}

}  // namespace tolvane
