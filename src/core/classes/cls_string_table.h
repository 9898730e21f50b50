// The public class StringTable: a long list of texts in little memory, to be read by index and searched. Any thread may
// call it.
#pragma once
#include "core/call/cls_base.h"
#include "core/lists/string_table.h"
#include "core/string/xstring.h"

namespace tolvane {

class ClsStringBuilder;
class _qxHashMap;

class ClsStringTable : public ClsBase {
 public:
  static ClsStringTable* createNew();  // null when memory runs out

  int32_t get_Count() { return m_table.getCount(); }

  bool Append(const XString& value);
  // Lines of a text. A longer line than maxLineLen - 1 bytes becomes several entries.
  bool AppendFromFile(int32_t maxLineLen, const XString& charset, const XString& path);
  bool AppendFromSb(ClsStringBuilder* text);
  // The delimiter is one byte. Between double quotes or after a backslash it does not split when the flags say so.
  bool SplitAndAppend(const XString& text, const XString& delimiter, bool exceptDoubleQuoted, bool exceptEscaped);
  void Clear() { m_table.clear(); }

  int32_t FindSubstring(int32_t startIndex, const XString& text, bool caseSensitive);  // -1 when absent
  int32_t IntAt(int32_t index);                                                        // -1 out of range
  bool StringAt(int32_t index, XString& out);
  bool SaveToFile(const XString& charset, bool crlf, const XString& path);  // lines end in CR LF in any case

  bool appendKeys(const _qxHashMap& map);
  bool toXString(XString& out) override;

 private:
  _qxStringTable m_table;
};

}  // namespace tolvane
