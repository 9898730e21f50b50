// A list of many texts in little memory. It has a lock of its own: any thread may call everything here.
#pragma once
#include <atomic>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "core/object/object.h"

namespace tolvane {

class LogBase;
class StringBuffer;
class XString;

class _qxStringTable : public TolvaneObject, public TolvaneCritSec {
 public:
  int getCount();
  bool getStringAt(int index, StringBuffer& out);  // appends
  // The first entry from start on that contains the text, or -1. An empty text is in every entry, but only with case.
  int findSubstring(int start, const char* text, bool caseSensitive);

  bool appendToTable(bool allowEmpty, const StringBuffer& s);
  bool appendLines(std::string_view text);  // a line end at the end adds no empty entry
  // Empty parts count, also in an empty text. A delimiter between double quotes or after a backslash does not split
  // when the flags say so; quotes and backslashes stay.
  bool splitAndAppend(const char* text, std::string_view delimiter, bool quoteAware, bool escapeAware);
  void clear();

  // Lines of a text file in the named charset. Longer lines than maxLineLen - 1 bytes become several entries.
  bool loadFromFile(int maxLineLen, const char* charset, const XString& path, LogBase& log);
  bool saveToFile(const char* charset, bool crlf, const XString& path, LogBase& log);
  void toCrlfText(StringBuffer& out);                // appends
  int64_t heapBytes() const { return m_heapBytes; }  // at any time, without the lock

 private:
  bool append(std::string_view entry);
  std::string_view entry(size_t index) const;

  std::string m_text;          // all entries, one after the other
  std::vector<size_t> m_ends;  // where each of them ends
  std::atomic<int64_t> m_heapBytes{0};
};

}  // namespace tolvane
