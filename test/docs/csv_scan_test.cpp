// Lines and cells are found in blocks, in a way for each kind of processor. All must agree with a reader that goes byte
// by byte.
#include <gtest/gtest.h>

#include <random>

#include "core/bytes/cpu.h"
#include "core/log/log_base.h"
#include "docs/csv/csv_grid.h"

using namespace tolvane;

namespace {

using Table = std::vector<std::vector<std::string>>;

// The reference reader, which keeps its whole state in three flags. isStart says that a quote may
// still open the cell, and lineIsEmpty tells a line without cells from one with a single empty
// cell.
Table readByteByByte(const std::string& text, CsvSyntax syntax) {
  Table rows(1);
  std::string cell;
  bool quoted = false, isStart = true, lineIsEmpty = true;
  const auto endCell = [&] { rows.back().push_back(std::exchange(cell, "")); };
  for (size_t i = 0; i < text.size(); ++i) {
    const char c = text[i];
    if (!quoted && (c == '\r' || c == '\n')) {
      // An empty line adds a row without cells, while "a," before a line end gives two cells, the
      // second one empty.
      if (!lineIsEmpty) endCell();
      if (text.substr(i, 2) == "\r\n") ++i;
      rows.emplace_back();
      isStart = lineIsEmpty = true;
      continue;
    }
    lineIsEmpty = false;
    // This comes before the test for quotes, so an escaped quote neither opens nor closes
    // anything. A backslash at the very end is dropped.
    if (c == '\\' && syntax.escapeBackslash) {
      if (++i < text.size()) cell += text[i];
      isStart = false;
    } else if (c == '"' && syntax.enableQuotes && (quoted || isStart)) {
      // Inside quotes, two quotes stand for one: "a""b" gives a"b. A single one ends the quoted
      // part.
      const bool isDoubled = quoted && text.substr(i, 2) == "\"\"";
      isDoubled ? void(cell += text[++i]) : void(quoted = !quoted);
      isStart = false;
    } else if (c == syntax.delimiter && !quoted) {
      endCell();
      isStart = true;
    } else {
      cell += c;
      // Spaces before a quote stay in the cell but don't keep the quote from opening it.
      isStart = isStart && c == ' ';
    }
  }
  if (!lineIsEmpty) endCell();
  return rows;
}

// Reads the same text through the grid. The rows may differ in length, so each is asked for its
// own number of columns.
Table readGrid(const std::string& text, CsvSyntax syntax) {
  LogNull log;
  _qxGrid grid;
  grid.syntax = syntax;
  grid.explicitDelimiter = true;
  StringBuffer copy(text);
  grid.loadCsvSb(copy, log);
  Table rows(size_t(grid.numRows()));
  for (int32_t row = 0; row < grid.numRows(); ++row) {
    for (int32_t i = 0; i < grid.numColumnsInRow(row); ++i) rows[row].emplace_back(*grid.getCell(row, i));
  }
  return rows;
}

TEST(CsvScan, EveryProcessorFindsTheSameCells) {
  static constexpr std::string_view kPieces[] = {",",  ",",    "word",          "\"", "\"\"", "\\",
                                                 "\n", "\r\n", "a longer text", "é",  " ",    ";"};
  // The fixed seed gives the same texts in each run, so a failure can be repeated.
  std::mt19937 random(1);
  for (int i = 0; i < 2000; ++i) {
    std::string text;
    for (int pieces = int(random() % 120); pieces > 0; --pieces) text += kPieces[random() % std::size(kPieces)];
    text += "\"\n";  // whatever is open by then
    text += "end";
    // As 5, 3 and 2 have no common factor, each combination of the three settings occurs within 30
    // rounds.
    const CsvSyntax syntax{i % 5 ? ',' : ';', i % 3 > 0, i % 2 > 0};
    const Table expected = readByteByByte(text, syntax);
    for (const uint32_t allowed : {~0u, ~uint32_t{kCpuAvx512}, 0u}) {
      const CpuMask mask(allowed);
      ASSERT_EQ(readGrid(text, syntax), expected) << "features " << allowed << ": " << text;
    }
  }
}

}  // namespace
