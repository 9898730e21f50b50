// A table of CSV text: an optional header line and rows, all in UTF-8. Rows stay lines of text, so that they are
// written back byte for byte, and cells are found when they are asked for. One thread at a time may use an object. When
// memory runs out, std::bad_alloc is thrown.
#pragma once
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "core/string/string_buffer.h"
#include "docs/csv/csv_rows.h"

namespace tolvane {

class _qxGrid {
 public:
  CsvSyntax syntax;
  bool explicitDelimiter = false;  // else a load chooses between comma and semicolon
  bool autoTrim = false;           // values are read without white space at their ends
  bool crlf = true;                // written lines end in CR LF, else in LF
  bool hasColumnNames = false;

  void clear();                                      // the settings stay
  void loadCsvSb(StringBuffer& text, LogBase& log);  // takes the memory of the text; any text will do
  void saveCsvSb(StringBuffer& out) const;           // appends

  int32_t numRows() const { return int32_t(m_rows.size()); }
  int32_t numColumnsInRow(int32_t row) { return hasRow(row) ? countCells(m_rows[row]) : 0; }
  int32_t numColumnsInHeader() { return countCells(m_header); }

  // Values and names that are read last until the next call.
  std::optional<std::string_view> getCell(int32_t row, int32_t column);  // empty behind the row's last cell
  bool setCell(int32_t row, int32_t column, std::string_view value);     // makes the rows and cells before it
  bool deleteRow(int32_t row);
  bool deleteColumn(int32_t column);
  bool rowMatches(int32_t row, const char* pattern, bool caseSensitive) const;  // the line as it is written
  bool sortByColumn(int32_t column, bool ascending, bool caseSensitive);

  std::string_view getColumnName(int32_t column);  // empty when there is none
  bool setColumnName(int32_t column, std::string_view name);
  // White space around names doesn't count. Of several the last; -1 when there is none.
  int32_t columnIndex(std::string_view name);

 private:
  static constexpr int32_t kMaxColumn = 1'000'000;  // for what is written
  static constexpr int32_t kMaxRow = 100'000'000;
  static bool isWritable(int32_t column) { return column >= 0 && column <= kMaxColumn; }

  // The first cells of a line. Scripts go along a row, and need not scan it again.
  struct KnownCells {
    const CsvLine* line = nullptr;
    int32_t row = -1;  // its number, if getCell has asked for it
    CsvSyntax syntax;
    std::vector<CsvCell> cells;
  };

  bool hasRow(int32_t row) const { return row >= 0 && row < numRows(); }
  std::vector<CsvCell>& cellsOf(const CsvLine& line, size_t column);
  int32_t countCells(const CsvLine& line);
  std::string_view valueOf(const CsvLine& line, size_t column);
  void replaceCell(CsvLine& line, size_t column, std::string_view value);
  void removeCell(CsvLine& line, size_t column);
  void forgetCells() {
    m_knownInHeader.line = m_knownInRow.line = nullptr;
    m_knownInRow.row = -1;
  }

  char usualDelimiter(std::string_view text) const;
  std::string_view withClearDelimiter(std::string_view line, StringBuffer& quoted) const;
  void closeLastCell(CsvLine& line);
  bool isBlank(std::string_view line) const;
  void showOnlyCell(CsvLine& line);
  void dropBlankRowsAtEnd(LogBase& log);

  StringBuffer m_loaded;
  CsvLine m_header;
  CsvRows m_rows;
  std::optional<std::map<std::string, int32_t, std::less<>>> m_columns;  // by name, since somebody asked for one
  CsvSyntax m_columnsSyntax;                                             // by which the names were read
  KnownCells m_knownInHeader, m_knownInRow;  // apart, since loops ask for names and values in turn
  std::string m_unquoted;
};

}  // namespace tolvane
