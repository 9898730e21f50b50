// The public class Csv: a table that scripts load, read and edit cell by cell, sort and save. Any thread may call it.
#pragma once
#include <atomic>

#include "core/call/light_frame.h"
#include "core/string/xstring.h"
#include "docs/csv/csv_grid.h"
#include "text/encoding_convert.h"

namespace tolvane {

/// A table in the form CSV. Rows and columns count from 0.
class ClsCsv : public ClsBase {
 public:
  static ClsCsv* createNew();  // null when memory runs out

  /// Cells are read without the blanks around them.
  bool get_AutoTrim() { return read(m_grid.autoTrim); }
  void put_AutoTrim(bool on) { write(m_grid.autoTrim, on); }
  /// Lines end with CR LF, as at first, or LF.
  bool get_Crlf() { return read(m_grid.crlf); }
  void put_Crlf(bool on) { write(m_grid.crlf, on); }
  /// Cells may stand between double quotes, as at first.
  bool get_EnableQuotes() { return read(m_grid.syntax.enableQuotes); }
  void put_EnableQuotes(bool on) { write(m_grid.syntax.enableQuotes, on); }
  /// A backslash takes its meaning from the next character.
  bool get_EscapeBackslash() { return read(m_grid.syntax.escapeBackslash); }
  void put_EscapeBackslash(bool on) { write(m_grid.syntax.escapeBackslash, on); }
  /// The first line has the names of columns. Set it before loading.
  bool get_HasColumnNames() { return read(m_grid.hasColumnNames); }
  void put_HasColumnNames(bool on) { write(m_grid.hasColumnNames, on); }
  /// What stands between cells. Unless you set it, loading chooses between `,` and `;`, and takes no other, such as a
  /// tab. Rows that are there are read anew with it, not changed.
  void get_Delimiter(XString& out);
  void put_Delimiter(const XString& delimiter);  // one ASCII character; from then on loads no longer choose one
  /// The number of columns.
  int32_t get_NumColumns();
  /// The number of rows, without the names of columns.
  int32_t get_NumRows();

  // A load that fails leaves the table empty. A byte-order mark in a file holds over the charset.
  /// Reads a file in UTF-8, or an older one in Windows-1252. After a failure the table is empty.
  bool LoadFile(const XString& path);
  /// Reads a file in the given charset.
  bool LoadFile2(const XString& path, const XString& charset);
  /// Reads a text.
  bool LoadFromString(XString&& text);
  /// Writes the table to a file: in the charset of the file that it was read from, if any, else in UTF-8.
  bool SaveFile(const XString& path);
  /// Writes the table to a file in the given charset.
  bool SaveFile2(const XString& path, const XString& charset);
  /// The table as text.
  bool SaveToString(XString& out);

  // Called for every cell of a table, so the value is not copied: it is lent to take(std::string_view).
  /// The content of a cell.
  bool GetCell(int32_t row, int32_t column, auto take) {
    const LightFrame frame(*this, "GetCell");
    const std::optional<std::string_view> value = m_grid.getCell(row, column);
    if (value) take(*value);
    return value.has_value();
  }
  /// The content of a cell, in the column of this name.
  bool GetCellByName(int32_t row, const XString& columnName, XString& out);
  /// The name of a column.
  bool GetColumnName(int32_t column, XString& out);
  /// The index of a column by its name; -1 when there is none.
  int32_t GetIndex(const XString& columnName);
  /// The number of cells in a row.
  int32_t GetNumCols(int32_t row);
  /// Whether the row, as a line of text, fits a pattern, in which `*` stands for any characters.
  bool RowMatches(int32_t row, const XString& pattern, bool caseSensitive);

  /// Sets the content of a cell, and makes it if it is missing.
  bool SetCell(int32_t row, int32_t column, const XString& content);
  /// Sets the content of a cell, in the column of this name.
  bool SetCellByName(int32_t row, const XString& columnName, const XString& content);
  /// Names a column.
  bool SetColumnName(int32_t column, const XString& columnName);
  /// Removes a column.
  bool DeleteColumn(int32_t column);
  /// Removes a column by its name.
  bool DeleteColumnByName(const XString& columnName);
  /// Removes a row.
  bool DeleteRow(int32_t row);
  /// Sorts the rows by a column.
  bool SortByColumn(const XString& columnName, bool ascending, bool caseSensitive);

  bool toXString(XString& out) override;
  int64_t heapBytes() const override { return m_loadedBytes; }

 private:
  bool read(const bool& setting);
  void write(bool& setting, bool value);
  void load(StringBuffer& text, LogBase& log);
  bool loadFile(const XString& path, const XString& charset, LogBase& log);
  bool encode(uint32_t codePage, bool withMark, DataBuffer& out, LogBase& log);
  bool saveFile(const XString& path, const XString& charset, LogBase& log);
  bool setCell(int32_t row, int32_t column, std::string_view content);
  int32_t findColumn(const XString& name, LogBase& log);  // -1 is logged

  void forgetFile() {
    m_fileCodePage = CodePage::utf8;
    m_fileHasMark = false;
  }

  _qxGrid m_grid;
  uint32_t m_fileCodePage = CodePage::utf8;  // of the file that was read
  bool m_fileHasMark = false;
  std::atomic<int64_t> m_loadedBytes{0};
};

}  // namespace tolvane
