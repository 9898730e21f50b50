// One line of CSV text, kept as it was read or built, and the rules by which it falls into cells. One thread at a time
// may use an object.
#pragma once
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace tolvane {

class CsvRows;
class StringBuffer;

struct CsvCell {
  uint32_t begin, end;  // in its line
  uint32_t marks;       // how many quotes and backslashes it holds; 3 or more means many
};

// In a cell that begins with a double quote, delimiters and line breaks are text up to the next one. A quote elsewhere is
// a character, such as the inches in 3/4". A backslash makes a text of one character.
struct CsvSyntax {
  char delimiter = ',';
  bool enableQuotes = true;
  bool escapeBackslash = false;

  bool operator==(const CsvSyntax&) const = default;

  bool separates(char c) const { return c == delimiter || c == '\r' || c == '\n'; }
  void splitLines(char* text, size_t size, CsvRows& rows) const;  // an empty text has no line
  // Goes on behind the cells that are known, until there are so many or the line ends.
  void findCells(std::string_view line, size_t count, std::vector<CsvCell>& cells) const;

  // From a cell as it is written to its value, which lies in the line where it can, and back.
  std::string_view valueOf(std::string_view line, const CsvCell& cell, std::string& scratch) const {
    const std::string_view text(line.data() + cell.begin, line.data() + cell.end);
    return cell.marks == 0 ? text : withoutMarks(text, cell.marks, scratch);
  }
  bool canHold(std::string_view value) const;  // false for what would fall into several cells
  // Appends. The other character needs quotes, too.
  void quote(std::string_view value, StringBuffer& out, char other = '"') const;

 private:
  std::string_view withoutMarks(std::string_view text, uint32_t marks, std::string& scratch) const;
};

// A line lies in the text that was loaded, and moves to memory of its own when it grows.
class CsvLine {
 public:
  CsvLine() = default;
  CsvLine(char* loaded, size_t size) : m_text(loaded), m_size(uint32_t(size)) {}
  CsvLine(CsvLine&& other) noexcept { swap(other); }
  CsvLine& operator=(CsvLine&& other) noexcept {
    swap(other);
    return *this;
  }
  ~CsvLine() {
    if (m_capacity) delete[] m_text;
  }

  std::string_view view() const { return {m_text, m_size}; }
  void replace(size_t from, size_t to, std::string_view text);  // throws std::bad_alloc

 private:
  void swap(CsvLine& other) noexcept;

  char* m_text = nullptr;
  uint32_t m_size = 0;
  uint32_t m_capacity = 0;  // 0 while the memory is not its own
};

}  // namespace tolvane
