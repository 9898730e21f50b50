/*
 * Keeps a CSV table as lines of text and edits it by rewriting only the part of a line that
 * changes. A load picks the delimiter, splits the text, closes a cell that is left open and takes
 * off the header; a save joins the lines again. Cells are found through cellsOf, which remembers
 * those of the header and of one row, recognised by the line's address and the syntax. The index
 * of names is built when one is asked for and dropped when the header changes.
 */
#include "docs/csv/csv_grid.h"

#include <algorithm>

#include "core/log/log_base.h"
#include "core/string/cstring.h"
#include "core/string/text_view.h"

namespace tolvane {

// ---- Text ----

void _qxGrid::clear() {
  forgetCells();
  m_rows = {};
  m_header = {};
  m_columns.reset();
  m_loaded.clear();
}

void _qxGrid::loadCsvSb(StringBuffer& text, LogBase& log) {
  const LogContextExitor context(log, "loadCsvSb");
  clear();
  if (!explicitDelimiter) {
    syntax.delimiter = usualDelimiter(text.view());
    log.LogInfo(syntax.delimiter == ',' ? "Auto-choosing comma for delimiter."
                                        : "Auto-choosing semicolon for delimiter.");
  }
  log.LogDataSb("delimiter", StringBuffer(std::string_view(&syntax.delimiter, 1)));
  log.LogDataLong("explicitDelimiter", explicitDelimiter);
  m_loaded.takeSb(text);
  syntax.splitLines(m_loaded.pointerAt(0), m_loaded.getSize(), m_rows);
  // This comes before the header is taken off, since the only line of a text is both its last line
  // and the header.
  if (!m_rows.empty()) closeLastCell(m_rows[m_rows.size() - 1]);
  log.LogDataLong("lineCount", numRows());

  if (hasColumnNames && !m_rows.empty()) {
    m_header = std::move(m_rows[0]);
    m_rows.erase(0);
  }
  // A text that closes with a line end was split into one more, empty line, which goes here.
  dropBlankRowsAtEnd(log);
  log.LogDataLong("numRows", numRows());
}

// By the first line. Where the comma is that of decimals, the semicolon parts the cells.
char _qxGrid::usualDelimiter(std::string_view text) const {
  const auto isDigitAt = [&](size_t at) { return at < text.size() && isAsciiDigit(text[at]); };
  size_t commas = 0, decimals = 0, semicolons = 0;
  bool quoted = false, isStart = true;  // of a cell, whichever parts them
  for (size_t at = 0; at < text.size(); ++at) {
    const char c = text[at];
    if (c == '\\' && syntax.escapeBackslash) {
      ++at;
      isStart = false;
    } else if (c == '"' && syntax.enableQuotes && (quoted || isStart)) {
      quoted = !quoted;
      isStart = true;  // the second of a pair opens again
    } else if (!quoted) {
      if (c == '\n' || c == '\r') break;
      commas += c == ',';
      decimals += c == ',' && isDigitAt(at - 1) && isDigitAt(at + 1);
      semicolons += c == ';';
      isStart = c == ',' || c == ';' || (isStart && c == ' ');
    }
  }
  // `1,5;2,5` has two commas, both decimal, and one semicolon: 2 - 2 > 1 fails, so the semicolon
  // wins. `a,b,c;d` gives 2 - 0 > 1, the comma. A tie goes to the semicolon.
  return semicolons == 0 || commas - decimals > semicolons ? ',' : ';';
}

// Where a text broke off inside quotes, whatever is written behind them would belong to that cell.
void _qxGrid::closeLastCell(CsvLine& line) {
  const std::vector<CsvCell>& cells = cellsOf(line, INT32_MAX);
  if (cells.empty() || cells.back().marks == 0) return;
  // With a delimiter added, a closed cell is followed by a second, empty one, while an open cell
  // swallows the delimiter. For `"b` the text `"b,` gives one cell, so its value `b` is written
  // anew without the open quote.
  const std::string continued = std::string(line.view().substr(cells.back().begin)) + syntax.delimiter;
  std::vector<CsvCell> found;
  syntax.findCells(continued, 2, found);
  if (found.size() == 1) replaceCell(line, cells.size() - 1, valueOf(line, cells.size() - 1));
  forgetCells();
}

bool _qxGrid::isBlank(std::string_view line) const {  // tabs may stand between cells
  return trimmedView(line).empty() && line.find(syntax.delimiter) == line.npos;
}

void _qxGrid::dropBlankRowsAtEnd(LogBase& log) {
  const int32_t before = numRows();
  for (size_t row = m_rows.size(); row-- > 0 && isBlank(m_rows[row].view());) m_rows.erase(row);
  if (numRows() < before) log.LogDataLong("numTrailingEmptyRows", before - numRows());
}

// Who reads the table may choose the delimiter by the first line. Its texts go between quotes where they would mislead.
std::string_view _qxGrid::withClearDelimiter(std::string_view line, StringBuffer& quoted) const {
  // With the comma as delimiter, `a;b,c;d` has two semicolons against one comma and would be read
  // by semicolons, so it becomes `"a;b","c;d"`. The result may point into `quoted`, which must
  // outlive it.
  const char other = syntax.delimiter == ',' ? ';' : syntax.delimiter == ';' ? ',' : 0;
  if (!syntax.enableQuotes || line.find(other) == line.npos || usualDelimiter(line) != other) return line;
  std::vector<CsvCell> cells;
  syntax.findCells(line, SIZE_MAX, cells);
  std::string scratch;
  for (const CsvCell& cell : cells) {
    if (&cell != &cells.front()) quoted.appendChar(syntax.delimiter);
    syntax.quote(syntax.valueOf(line, cell, scratch), quoted, other);
  }
  return quoted.view();
}

void _qxGrid::saveCsvSb(StringBuffer& out) const {
  const std::string_view lineEnd = crlf ? "\r\n" : "\n";
  // With names switched on even an empty header is written as a line, or the first row would be
  // read as the names.
  if (!hasColumnNames && m_rows.empty()) return;
  StringBuffer quoted;
  const size_t firstRow = hasColumnNames ? 0 : 1;
  const std::string_view first = withClearDelimiter((hasColumnNames ? m_header : m_rows[0]).view(), quoted);
  size_t size = first.size() + lineEnd.size();
  for (size_t row = firstRow; row < m_rows.size(); ++row) size += m_rows[row].view().size() + lineEnd.size();
  char* to = out.getAppendPtr(size);
  if (!to) throw std::bad_alloc();
  const auto write = [&](std::string_view line) {
    to = std::ranges::copy(lineEnd, std::ranges::copy(line, to).out).out;
  };
  write(first);
  for (size_t row = firstRow; row < m_rows.size(); ++row) write(m_rows[row].view());
  out.addToSize(uint32_t(size));
}

// ---- The cells of a line ----

// Up to that column at least, or all that the line has.
inline std::vector<CsvCell>& _qxGrid::cellsOf(const CsvLine& line, size_t column) {
  // Asking for column 0 finds up to 8 cells, so columns 1 to 7 need no scan; column 8 goes on
  // behind the last known cell, up to 16 cells.
  constexpr size_t kLookAhead = 8;
  KnownCells& known = &line == &m_header ? m_knownInHeader : m_knownInRow;
  if (known.line != &line || known.syntax != syntax) {
    known.cells.clear();
    known.line = &line;
    known.row = -1;
    known.syntax = syntax;
  }
  if (column >= known.cells.size()) syntax.findCells(line.view(), column + kLookAhead, known.cells);
  return known.cells;
}

int32_t _qxGrid::countCells(const CsvLine& line) { return int32_t(cellsOf(line, INT32_MAX).size()); }

inline std::string_view _qxGrid::valueOf(const CsvLine& line, size_t column) {
  const std::vector<CsvCell>& cells = cellsOf(line, column);
  return column < cells.size() ? syntax.valueOf(line.view(), cells[column], m_unquoted) : "";
}

void _qxGrid::replaceCell(CsvLine& line, size_t column, std::string_view value) {
  std::vector<CsvCell>& cells = cellsOf(line, column);
  // In `a,b` column 4 is missing: `changed` is 1, so 4 - 1 = 3 delimiters and the value go to the
  // end, as in `a,b,,,x`. In an empty line column 2 becomes `,,x`.
  const size_t changed = std::min(column, std::max<size_t>(cells.size(), 1) - 1);  // that cell, or the last one
  const auto size = uint32_t(line.view().size());
  const CsvCell old = column < cells.size() ? cells[column] : CsvCell{size, size, 0};
  StringBuffer text;
  if (!text.appendCharN(syntax.delimiter, uint32_t(column - changed))) throw std::bad_alloc();
  syntax.quote(value, text);
  // The cells before the changed one keep their places and stay known. `text` is complete by now,
  // so the value may even point into this line.
  cells.resize(changed);
  line.replace(old.begin, old.end, text.view());
  showOnlyCell(line);
}

// An empty line has no cell at all, and blank ones at the end are no rows.
void _qxGrid::showOnlyCell(CsvLine& line) {
  // Quotes turn an empty line into `""`, which has one empty cell. Without them a delimiter must
  // do, at the price of a second cell.
  if (!isBlank(line.view())) return;
  const std::string value(line.view());
  line.replace(0, value.size(), syntax.enableQuotes ? '"' + value + '"' : value + syntax.delimiter);
}

void _qxGrid::removeCell(CsvLine& line, size_t column) {
  const std::vector<CsvCell>& cells = cellsOf(line, column);
  if (column >= cells.size()) return;
  const CsvCell cell = cells[column];
  const bool isOnly = cells.size() == 1;
  forgetCells();
  // One delimiter goes with the cell, the one before it or, for the first cell, the one behind:
  // `a,b,c` without column 1 is `a,c`, without column 0 `b,c`.
  if (column > 0) {
    line.replace(cell.begin - 1, cell.end, {});
  } else {
    line.replace(0, std::min<size_t>(cell.end + 1, line.view().size()), {});
  }
  if (!isOnly) showOnlyCell(line);
}

// ---- Rows and columns ----

std::optional<std::string_view> _qxGrid::getCell(int32_t row, int32_t column) {
  std::string_view value;
  const KnownCells& known = m_knownInRow;
  // A negative column becomes a huge size_t and fails here; row -1 must not match the -1 that
  // stands for an unknown row.
  if (row == known.row && size_t(column) < known.cells.size() && known.syntax == syntax && row >= 0) {
    value = syntax.valueOf(known.line->view(), known.cells[column], m_unquoted);
  } else {
    if (!hasRow(row) || column < 0) return {};
    value = valueOf(m_rows[row], column);
    // Set after valueOf, since cellsOf puts -1 here when it turns to another line.
    m_knownInRow.row = row;
  }
  return autoTrim ? trimmedView(value) : value;
}

bool _qxGrid::setCell(int32_t row, int32_t column, std::string_view value) {
  if (row < 0 || row > kMaxRow || !isWritable(column) || !syntax.canHold(value)) return false;
  if (!hasRow(row)) m_rows.growTo(row + size_t{1});
  replaceCell(m_rows[row], column, value);
  return true;
}

bool _qxGrid::deleteRow(int32_t row) {
  if (!hasRow(row)) return false;
  // Another row may take the address of the erased one, by which known cells are recognised.
  forgetCells();
  m_rows.erase(row);
  return true;
}

bool _qxGrid::deleteColumn(int32_t column) {
  if (column < 0) return false;
  if (hasColumnNames) {
    removeCell(m_header, column);
    // The indexes of the columns behind this one have shifted.
    m_columns.reset();
  }
  for (size_t row = 0; row < m_rows.size(); ++row) removeCell(m_rows[row], column);
  return true;
}

bool _qxGrid::rowMatches(int32_t row, const char* pattern, bool caseSensitive) const {
  return hasRow(row) && wildcardMatch(std::string(m_rows[row].view()).c_str(), pattern, caseSensitive);
}

// ---- Names of columns ----

std::string_view _qxGrid::getColumnName(int32_t column) { return column >= 0 ? valueOf(m_header, column) : ""; }

bool _qxGrid::setColumnName(int32_t column, std::string_view name) {
  if (!isWritable(column) || !syntax.canHold(name)) return false;
  replaceCell(m_header, column, name);
  m_columns.reset();
  // Without this a save would leave the new name out.
  hasColumnNames = true;
  return true;
}

int32_t _qxGrid::columnIndex(std::string_view name) {
  if (!m_columns || m_columnsSyntax != syntax) {
    m_columns.emplace();
    m_columnsSyntax = syntax;
    // Later columns overwrite earlier ones of the same name: `a,b,a` gives 2 for `a`.
    for (int32_t column = 0, count = numColumnsInHeader(); column < count; ++column)
      (*m_columns)[std::string(trimmedView(getColumnName(column)))] = column;
  }
  const auto found = m_columns->find(trimmedView(name));
  return found == m_columns->end() ? -1 : found->second;
}

}  // namespace tolvane
