// CSV text under every setting, read and edited.
#include <algorithm>

#include "core/log/log_base.h"
#include "docs/csv/csv_grid.h"
#include "fuzz.h"

using namespace tolvane;

// The bits of the first byte are the settings, and the second is the delimiter.
FUZZ(csv, const uint8_t* data, size_t size) {
  if (size < 2) return;
  _qxGrid grid;
  grid.syntax = {char(data[1]), bool(data[0] & 1), bool(data[0] & 2)};
  grid.explicitDelimiter = data[0] & 4;
  grid.hasColumnNames = data[0] & 8;
  grid.autoTrim = data[0] & 16;
  const int32_t column = data[0] >> 5;
  LogNull log;
  StringBuffer text;
  std::string cell;
  text.appendN(data + 2, size - 2);
  grid.loadCsvSb(text, log);
  for (int32_t row = 0; row < grid.numRows(); ++row) {
    for (int32_t i = 0, count = std::min(grid.numColumnsInRow(row), 8); i < count; ++i) {
      cell = grid.getCell(row, i)->substr(0, 100);
      grid.setCell(row, (i + column) % 8, cell);
    }
  }
  grid.sortByColumn(column, true, false);
  grid.setColumnName(column, cell);
  grid.deleteColumn(column);
  grid.deleteRow(column);
  grid.saveCsvSb(text);
}
