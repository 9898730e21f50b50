// Sorts the rows of a grid by one column. Rows with equal keys come out in the order that this very quicksort gives
// them, which stored files rely on.
#include <algorithm>
#include <bit>

#include "core/string/cstring.h"
#include "docs/csv/csv_grid.h"

namespace tolvane {

namespace {

struct Key {
  uint64_t head;  // the first bytes as a number, which decide most comparisons
  uint32_t begin, size;
  uint32_t row;
};

class KeySorter {
 public:
  KeySorter(size_t count, bool ascending) : m_ascending(ascending) { m_keys.reserve(count); }

  void add(std::string_view text) {
    if (text.size() > UINT32_MAX - m_texts.size()) throw std::bad_alloc();
    uint64_t head = 0;
    text.copy(reinterpret_cast<char*>(&head), sizeof head);
    m_keys.push_back(
        {__builtin_bswap64(head), uint32_t(m_texts.size()), uint32_t(text.size()), uint32_t(m_keys.size())});
    m_texts += text;
  }

  const std::vector<Key>& sort() {
    constexpr int kRoundsPerBit = 4, kSpareRounds = 16;  // more than keys in random order ever need
    sortRange(0, std::ssize(m_keys) - 1, kRoundsPerBit * int(std::bit_width(m_keys.size())) + kSpareRounds);
    return m_keys;
  }

 private:
  std::string_view textOf(const Key& key) const { return {m_texts.data() + key.begin, key.size}; }
  bool isLess(const Key& a, const Key& b) const { return a.head != b.head ? a.head < b.head : textOf(a) < textOf(b); }
  bool isBefore(const Key& a, const Key& b) const { return m_ascending ? isLess(a, b) : isLess(b, a); }

  // Keys that would make it quadratic, such as a column that rises and then falls, run out of rounds and are left to
  // the library.
  void sortRange(ptrdiff_t low, ptrdiff_t high, int rounds) {
    while (low < high && rounds-- > 0) {
      const Key pivot = m_keys[(low + high) / 2];
      ptrdiff_t i = low, j = high;
      while (i <= j) {
        while (isBefore(m_keys[i], pivot)) ++i;
        while (isBefore(pivot, m_keys[j])) --j;
        if (i <= j) std::swap(m_keys[i++], m_keys[j--]);
      }
      if (low < j) sortRange(low, j, rounds);
      low = i;
    }
    if (low >= high) return;
    std::sort(m_keys.begin() + low, m_keys.begin() + high + 1,
              [&](const Key& a, const Key& b) { return isBefore(a, b); });
  }

  const bool m_ascending;
  std::string m_texts;
  std::vector<Key> m_keys;
};

}  // namespace

bool _qxGrid::sortByColumn(int32_t column, bool ascending, bool caseSensitive) {
  if (!isWritable(column)) return false;
  KeySorter sorter(m_rows.size(), ascending);
  std::string key;
  for (int32_t row = 0; row < numRows(); ++row) {
    key = *getCell(row, column);
    if (!caseSensitive) std::ranges::transform(key, key.begin(), asciiLower);
    sorter.add(key);
  }
  CsvRows sorted;
  sorted.growTo(m_rows.size());
  for (size_t row = 0; const Key& next : sorter.sort()) sorted[row++] = std::move(m_rows[next.row]);
  forgetCells();
  m_rows = std::move(sorted);
  return true;
}

}  // namespace tolvane
