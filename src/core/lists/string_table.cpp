#include "core/lists/string_table.h"

#include <algorithm>
#include <cstring>

#include "core/bytes/grow.h"
#include "core/string/cstring.h"
#include "core/string/finder.h"
#include "core/string/lines.h"
#include "core/string/string_buffer.h"
#include "text/letters.h"

namespace tolvane {

bool _qxStringTable::append(std::string_view entry) {
  size_t before = m_text.size();
  if (m_ends.size() < INT32_MAX && tryToGrow([&] {
        m_text.append(entry);
        m_ends.push_back(m_text.size());
      })) {
    m_heapBytes.store(int64_t(m_text.capacity() + m_ends.capacity() * sizeof(size_t)), std::memory_order_relaxed);
    return true;
  }
  m_text.resize(before);
  return false;
}

std::string_view _qxStringTable::entry(size_t index) const {
  size_t start = index == 0 ? 0 : m_ends[index - 1];
  return std::string_view(m_text).substr(start, m_ends[index] - start);
}

int _qxStringTable::getCount() {
  CritSecExitor lock(this);
  return int(m_ends.size());
}

bool _qxStringTable::getStringAt(int index, StringBuffer& out) {
  CritSecExitor lock(this);
  return index >= 0 && size_t(index) < m_ends.size() && out.append(entry(size_t(index)));
}

int _qxStringTable::findSubstring(int start, const char* text, bool caseSensitive) {
  CritSecExitor lock(this);
  size_t n = safeStrlen(text);
  if (!text || (n == 0 && !caseSensitive)) return -1;
  StringBuffer part, folded;
  const bool folds = !caseSensitive && !is7bit(text, n);
  if (folds && !appendFolded({text, n}, part)) return -1;
  for (size_t i = size_t(std::max(start, 0)); i < m_ends.size(); ++i) {
    std::string_view e = entry(i);
    if (folds) {
      folded.clearKeepCapacity();
      if (appendFolded(e, folded) && findText(folded.view(), part.view()) != e.npos) return int(i);
      continue;
    }
    if (caseSensitive ? findText(e, {text, n}) != e.npos : findNoCaseIn(e.data(), e.size(), text, n) != nullptr)
      return int(i);
  }
  return -1;
}

bool _qxStringTable::appendToTable(bool allowEmpty, const StringBuffer& s) {
  CritSecExitor lock(this);
  return (allowEmpty || !s.isEmpty()) && append(s.view());
}

bool _qxStringTable::appendLines(std::string_view text) {
  CritSecExitor lock(this);
  return forEachLine(text, [this](std::string_view line) { return append(line); });
}

bool _qxStringTable::splitAndAppend(const char* text, std::string_view delimiter, bool quoteAware, bool escapeAware) {
  CritSecExitor lock(this);
  if (!text) return true;
  bool quoted = false;
  const char first = delimiter.empty() ? '\0' : delimiter[0];
  const char* start = text;
  for (; *text; ++text) {
    if (escapeAware && *text == '\\') {
      if (text[1]) ++text;
    } else if (quoteAware && *text == '"') {
      quoted = !quoted;
    } else if (!quoted && *text == first && strncmp(text, delimiter.data(), delimiter.size()) == 0) {
      if (!append({start, size_t(text - start)})) return false;
      start = text + delimiter.size();
      text = start - 1;
    }
  }
  return append({start, size_t(text - start)});
}

void _qxStringTable::clear() {
  CritSecExitor lock(this);
  std::string().swap(m_text);  // gives the memory back
  decltype(m_ends)().swap(m_ends);
  m_heapBytes = 0;
}

void _qxStringTable::toCrlfText(StringBuffer& out) {
  CritSecExitor lock(this);
  for (size_t i = 0; i < m_ends.size(); ++i) {
    out.append(entry(i));
    out.appendCRLF();
  }
}

}  // namespace tolvane
