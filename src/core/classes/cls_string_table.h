// The public class StringTable: a long list of texts in little memory, to be read by index and searched. Any thread may
// call it.
#pragma once
#include "core/call/cls_base.h"
#include "core/lists/string_table.h"
#include "core/string/xstring.h"

namespace tolvane {

class ClsStringBuilder;
class _qxHashMap;

/// A list of many texts that needs little memory.
class ClsStringTable : public ClsBase {
 public:
  static ClsStringTable* createNew();  // null when memory runs out

  /// The number of texts.
  int32_t get_Count() { return m_table.getCount(); }

  /// Appends a text.
  bool Append(const XString& value);
  // Lines of a text. A longer line than maxLineLen - 1 bytes becomes several entries.
  /// Appends the lines of a file. Lines that are too long become several texts.
  bool AppendFromFile(int32_t maxLineLen, const XString& charset, const XString& path);
  /// Appends the lines of a `StringBuilder`.
  bool AppendFromSb(ClsStringBuilder* text);
  /// Splits a text at each delimiter and appends the parts. Delimiters between double quotes, or behind a backslash,
  /// don't count if you say so.
  bool SplitAndAppend(const XString& text, const XString& delimiter, bool exceptDoubleQuoted, bool exceptEscaped);
  /// Removes all texts.
  void Clear() { m_table.clear(); }

  /// The index of the first text that contains another one, from an index on; -1: none.
  int32_t FindSubstring(int32_t startIndex, const XString& text, bool caseSensitive);
  /// The number in a text; -1 when there is no such index.
  int64_t IntAt(int32_t index);
  /// A text by its index.
  bool StringAt(int32_t index, XString& out);
  /// Writes all texts to a file, one a line, with CR LF or LF behind each.
  bool SaveToFile(const XString& charset, bool crlf, const XString& path);

  bool appendKeys(const _qxHashMap& map);
  bool toXString(XString& out) override;
  int64_t heapBytes() const override { return m_table.heapBytes(); }

 private:
  _qxStringTable m_table;
};

}  // namespace tolvane
