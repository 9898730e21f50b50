// The rows of a grid. Scripts filter a table by deleting as they go along it, so a deleted row leaves a gap, which
// moves to the next deletion instead of all later rows moving up. One thread at a time may use an object.
#pragma once
#include <deque>
#include <utility>

#include "docs/csv/csv_line.h"

namespace tolvane {

class CsvRows {
 public:
  size_t size() const { return m_lines.size() - m_gapSize; }
  bool empty() const { return size() == 0; }
  CsvLine& operator[](size_t row) { return m_lines[placeOf(row)]; }
  const CsvLine& operator[](size_t row) const { return m_lines[placeOf(row)]; }

  // These two leave the other rows at their addresses.
  void append(CsvLine line) { m_lines.push_back(std::move(line)); }
  void growTo(size_t rows) { m_lines.resize(rows + m_gapSize); }

  void erase(size_t row) {
    const size_t place = placeOf(row);
    if (place + 1 == m_lines.size()) return m_lines.pop_back();
    if (place == 0) {
      if (m_gapAt > 0) --m_gapAt;
      return m_lines.pop_front();
    }
    if (m_gapSize == 0) m_gapAt = row;
    for (; m_gapAt < row; ++m_gapAt) m_lines[m_gapAt] = std::move(m_lines[m_gapAt + m_gapSize]);
    for (; m_gapAt > row; --m_gapAt) m_lines[m_gapAt - 1 + m_gapSize] = std::move(m_lines[m_gapAt - 1]);
    m_lines[m_gapAt + m_gapSize++] = {};
  }

 private:
  size_t placeOf(size_t row) const { return row < m_gapAt ? row : row + m_gapSize; }

  std::deque<CsvLine> m_lines;
  size_t m_gapAt = 0, m_gapSize = 0;
};

}  // namespace tolvane
