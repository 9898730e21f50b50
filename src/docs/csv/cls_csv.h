// The public class Csv: a table that scripts load, read and edit cell by cell, sort and save. Any thread may call it.
#pragma once
#include <atomic>

#include "core/call/light_frame.h"
#include "core/string/xstring.h"
#include "docs/csv/csv_grid.h"

namespace tolvane {

class ClsCsv : public ClsBase {
 public:
  static ClsCsv* createNew();  // null when memory runs out

  bool get_AutoTrim() { return read(m_grid.autoTrim); }  // cells are read without the blanks around them
  void put_AutoTrim(bool on) { write(m_grid.autoTrim, on); }
  bool get_Crlf() { return read(m_grid.crlf); }
  void put_Crlf(bool on) { write(m_grid.crlf, on); }
  bool get_EnableQuotes() { return read(m_grid.syntax.enableQuotes); }
  void put_EnableQuotes(bool on) { write(m_grid.syntax.enableQuotes, on); }
  bool get_EscapeBackslash() { return read(m_grid.syntax.escapeBackslash); }
  void put_EscapeBackslash(bool on) { write(m_grid.syntax.escapeBackslash, on); }
  bool get_HasColumnNames() { return read(m_grid.hasColumnNames); }  // set before loading; rows count from below it
  void put_HasColumnNames(bool on) { write(m_grid.hasColumnNames, on); }
  void get_Delimiter(XString& out);
  void put_Delimiter(const XString& delimiter);  // one ASCII character; from then on loads no longer choose one
  int32_t get_NumColumns();
  int32_t get_NumRows();

  // A load that fails leaves the table empty. A byte-order mark in a file holds over the charset.
  bool LoadFile(const XString& path);
  bool LoadFile2(const XString& path, const XString& charset);
  bool LoadFromString(XString&& text);
  bool SaveFile(const XString& path);
  bool SaveFile2(const XString& path, const XString& charset);
  bool SaveToString(XString& out);

  // Called for every cell of a table, so the value is not copied: it is lent to take(std::string_view).
  bool GetCell(int32_t row, int32_t column, auto take) {
    const LightFrame frame(*this, "GetCell");
    const std::optional<std::string_view> value = m_grid.getCell(row, column);
    if (value) take(*value);
    return value.has_value();
  }
  bool GetCellByName(int32_t row, const XString& columnName, XString& out);
  bool GetColumnName(int32_t column, XString& out);
  int32_t GetIndex(const XString& columnName);
  int32_t GetNumCols(int32_t row);
  bool RowMatches(int32_t row, const XString& pattern, bool caseSensitive);

  bool SetCell(int32_t row, int32_t column, const XString& content);
  bool SetCellByName(int32_t row, const XString& columnName, const XString& content);
  bool SetColumnName(int32_t column, const XString& columnName);
  bool DeleteColumn(int32_t column);
  bool DeleteColumnByName(const XString& columnName);
  bool DeleteRow(int32_t row);
  bool SortByColumn(const XString& columnName, bool ascending, bool caseSensitive);

  bool toXString(XString& out) override;
  int64_t heapBytes() const override { return m_loadedBytes; }

 private:
  bool read(const bool& setting);
  void write(bool& setting, bool value);
  void load(StringBuffer& text, LogBase& log);
  bool loadFile(const XString& path, const XString& charset, LogBase& log);
  bool saveFile(const XString& path, const XString& charset, LogBase& log);
  int32_t findColumn(const XString& name, LogBase& log) const;  // -1 is logged

  _qxGrid m_grid;
  std::atomic<int64_t> m_loadedBytes{0};
};

}  // namespace tolvane
