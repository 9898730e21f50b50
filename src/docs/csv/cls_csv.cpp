/*
 * Holds a CSV table in one grid and moves it between files, strings and callers. Loading finds the
 * encoding of the bytes, converts them to UTF-8 and lets the grid parse the text. It also
 * remembers the file's code page and byte order mark, with which SaveFile later writes the table
 * back. Methods that take a column's name first turn it into an index and then work as those that
 * take the index. A running estimate of the table's size is set on loading and adjusted when cells
 * are set or rows deleted.
 */
#include "docs/csv/cls_csv.h"

#include "core/log/refuse.h"
#include "io/staged_file.h"
#include "text/charset.h"
#include "text/encoding_convert.h"
#include "text/old_ansi.h"
#include "text/unicode.h"

namespace tolvane {

// From a charset without Unicode, or back. Bytes that mean nothing in it stand in the text as they are, and so return to
// the file, which may be in another charset than anybody has said.
static bool convertKeeping(uint32_t from, uint32_t to, std::string_view text, DataBuffer& out, LogBase& log) {
  constexpr uint32_t kBytesStay = 7;
  EncodingConvert converter;
  converter.setErrorAction(kBytesStay);
  return converter.EncConvert(from, to, text.data(), text.size(), out, log);
}

// When memory runs out the result is null instead of an exception, so callers must check it.
ClsCsv* ClsCsv::createNew() { return new (std::nothrow) ClsCsv; }

// ---- Properties ----

bool ClsCsv::read(const bool& setting) {
  // The setting comes by reference so that it is read under the lock; passed by value, it would be
  // read before.
  const CritSecExitor lock(this);
  return setting;
}

void ClsCsv::write(bool& setting, bool value) {
  const CritSecExitor lock(this);
  setting = value;
}

void ClsCsv::get_Delimiter(XString& out) {
  const CritSecExitor lock(this);
  out.setFromUtf8N(&m_grid.syntax.delimiter, 1);
}

// A delimiter that cannot be used is ignored without an error and the old one stays. Of a longer
// text only the first character counts, so ";x" sets a semicolon.
void ClsCsv::put_Delimiter(const XString& delimiter) {
  const StringBuffer& text = delimiter.getUtf8Sb();
  if (text.isEmpty() || !text.is7bit(1)) return;  // another byte would cut characters apart
  const char first = text.charAt(0);
  const CritSecExitor lock(this);
  if (first == '\r' || first == '\n' || (first == '"' && m_grid.syntax.enableQuotes)) return;  // which mean others
  m_grid.syntax.delimiter = first;
  m_grid.explicitDelimiter = true;
}

int32_t ClsCsv::get_NumColumns() {
  const CritSecExitor lock(this);
  // A header without any names counts as none, and the first row decides instead.
  const int32_t named = m_grid.hasColumnNames ? m_grid.numColumnsInHeader() : 0;
  return named ? named : m_grid.numColumnsInRow(0);
}

int32_t ClsCsv::get_NumRows() {
  const CritSecExitor lock(this);
  return m_grid.numRows();
}

// ---- Loading and saving ----

void ClsCsv::load(StringBuffer& text, LogBase& log) {
  // The size is taken first, because the grid receives the text as a buffer that it may change.
  // The estimate is the text plus one CsvLine for each row.
  const int64_t size = text.getSize();
  m_grid.loadCsvSb(text, log);
  m_loadedBytes = size + m_grid.numRows() * int64_t{sizeof(CsvLine)};
}

bool ClsCsv::loadFile(const XString& path, const XString& charset, LogBase& log) {
  // The old table goes before the file is read, so a failed load leaves an empty table and not the
  // previous one.
  m_grid.clear();
  forgetFile();
  m_loadedBytes = 0;
  DataBuffer bytes;
  if (!bytes.loadFileX(path, log)) return false;
  // An encoding evident from the bytes takes precedence over the charset that the caller names.
  const int detected = bytes.detectObviousCodePage();
  uint32_t codePage = readingCodePage(uint32_t(detected > 0 ? detected : codePageFromName(charset.getUtf8())));
  if (detected <= 0 && codePage && isOldAnsi(charset.getUtf8(), bytes.view())) codePage = 1252;
  // Bytes above 127 contradict ASCII. If they form valid UTF-8, as C3 A9 does, they are read so; a
  // lone E9 is not valid and is read as Windows-1252.
  if (codePage == CodePage::ascii && !bytes.is7bit()) codePage = isUtf8Text(bytes.view()) ? CodePage::utf8 : 1252;
  const std::string_view mark = byteOrderMarkOf(codePage);
  const bool hasMark = !mark.empty() && bytes.view().starts_with(mark);
  XString text;
  DataBuffer utf8;
  bool ok = false;
  // Code pages that have a byte order mark are converted directly. The others go through
  // convertKeeping, so that bytes without meaning survive. A code page of 0 takes neither way and
  // is refused below.
  if (!mark.empty()) {
    ok = text.setFromDb_cp(int(codePage), bytes, &log);
  } else if (codePage) {
    ok = convertKeeping(codePage, CodePage::utf8, bytes.view(), utf8, log) && text.takeUtf8Db(utf8);
  }
  if (!ok) return refuse("Failed to convert from charset.", "charset", charset, log);
  // These are set only after the conversion succeeded, as SaveFile relies on them to write the
  // same encoding again.
  m_fileCodePage = codePage;
  m_fileHasMark = hasMark;
  load(text.getUtf8Sb_rw(), log);
  return true;
}

bool ClsCsv::LoadFile(const XString& path) {
  MethodFrame frame(*this, "LoadFile");
  return frame.done(loadFile(path, XString("ANSI"), frame.log));
}

bool ClsCsv::LoadFile2(const XString& path, const XString& charset) {
  MethodFrame frame(*this, "LoadFile2");
  return frame.done(loadFile(path, charset, frame.log));
}

bool ClsCsv::LoadFromString(XString&& text) {
  MethodFrame frame(*this, "LoadFromString");
  if (frame.log.m_verboseLogging) frame.log.LogDataBracketed("csvIn", text.getUtf8());
  // The new text has no file behind it, so what was known of an earlier one must not decide how it
  // is saved.
  forgetFile();
  load(text.getUtf8Sb_rw(), frame.log);
  return frame.done(true);
}

bool ClsCsv::encode(uint32_t codePage, bool withMark, DataBuffer& out, LogBase& log) {
  XString text;
  toXString(text);
  out.clear();
  // Writing back to the charset of the file must return stray bytes unchanged, which only
  // convertKeeping does. For any other charset those bytes would have no meaning, so text that is
  // not valid UTF-8 is first repaired by way of UTF-16.
  if (codePage == m_fileCodePage) {
    if (byteOrderMarkOf(codePage).empty()) return convertKeeping(CodePage::utf8, codePage, text.view(), out, log);
  } else if (!text.getUtf8Sb().isValidUtf8()) {
    DataBuffer utf16;  // in which stray bytes become U+FFFD
    if (!text.getConverted_cp(CodePage::utf16le, utf16) || !text.setFromDb_cp(CodePage::utf16le, utf16, &log))
      return false;
  }
  return withMark ? text.getConvertedWithPreamble_cp(int(codePage), out) : text.getConverted_cp(int(codePage), out);
}

bool ClsCsv::SaveFile(const XString& path) {
  MethodFrame frame(*this, "SaveFile");
  DataBuffer bytes;
  // With a letter that the old charset lacks, the file goes on in UTF-8, and says so.
  const bool ok = encode(m_fileCodePage, m_fileHasMark, bytes, frame.log) ||
                  encode(CodePage::utf8, true, bytes, frame.log);
  // Nothing is written unless one of the conversions has produced all the bytes.
  return frame.done(ok && StagedFile::saveEdited(path.getUtf8(), bytes.view(), frame.log));
}

// Here the caller's charset is binding: unlike SaveFile, this does not fall back to UTF-8, and it
// writes no byte order mark.
bool ClsCsv::saveFile(const XString& path, const XString& charset, LogBase& log) {
  DataBuffer bytes;
  const int32_t codePage = codePageFromName(charset.getUtf8());
  if (!codePage || !encode(uint32_t(codePage), false, bytes, log))
    return refuse("The table cannot be written in this charset.", "charset", charset, log);
  return StagedFile::saveEdited(path.getUtf8(), bytes.view(), log);
}

bool ClsCsv::SaveFile2(const XString& path, const XString& charset) {
  MethodFrame frame(*this, "SaveFile2");
  return frame.done(saveFile(path, charset, frame.log));
}

bool ClsCsv::SaveToString(XString& out) {
  MethodFrame frame(*this, "SaveToString");
  return frame.done(toXString(out));
}

bool ClsCsv::toXString(XString& out) {
  const CritSecExitor lock(this);
  out.weakClear();
  m_grid.saveCsvSb(out.getUtf8Sb_rw());
  return true;
}

// ---- Reading ----

int32_t ClsCsv::findColumn(const XString& name, LogBase& log) {
  // An unknown name is logged here, and the negative index goes back to the caller, which passes
  // it on to the grid.
  const int32_t column = m_grid.columnIndex(name.view());
  if (column < 0) {
    log.LogError("Column not found.");
    log.LogDataX("unknownColumn", name);
  }
  return column;
}

bool ClsCsv::GetCellByName(int32_t row, const XString& columnName, XString& out) {
  const LightFrame frame(*this, "GetCellByName");
  // The optional keeps a missing cell apart from an empty one: an empty cell is a success, while a
  // missing one fails and leaves out untouched.
  const std::optional<std::string_view> value = m_grid.getCell(row, findColumn(columnName, frame.log));
  const bool ok = value && out.getUtf8Sb_rw().setString(*value);
  logSuccessFailed(ok);
  return ok;
}

bool ClsCsv::GetColumnName(int32_t column, XString& out) {
  const LightFrame frame(*this, "GetColumnName");
  return out.getUtf8Sb_rw().setString(m_grid.getColumnName(column));
}

// Asking for an unknown name is no error here, so this goes past findColumn and logs nothing.
int32_t ClsCsv::GetIndex(const XString& columnName) {
  const LightFrame frame(*this, "GetIndex");
  return m_grid.columnIndex(columnName.view());
}

int32_t ClsCsv::GetNumCols(int32_t row) {
  const LightFrame frame(*this, "GetNumCols");
  return m_grid.numColumnsInRow(row);
}

bool ClsCsv::RowMatches(int32_t row, const XString& pattern, bool caseSensitive) {
  const LightFrame frame(*this, "RowMatches");
  return m_grid.rowMatches(row, pattern.getUtf8(), caseSensitive);
}

// ---- Editing ----

bool ClsCsv::setCell(int32_t row, int32_t column, std::string_view content) {
  const auto old = m_grid.getCell(row, column);
  // The old size is read before the change, since the view points to content that the grid is
  // about to replace.
  const int64_t oldSize = old ? int64_t(old->size()) : 0;
  const int32_t oldRows = m_grid.numRows();
  if (!m_grid.setCell(row, column, content)) return false;
  // Replacing "abc" with "abcde" adds 2. If the grid grows from 3 rows to 6 for the cell, three
  // times the size of a CsvLine is added as well.
  m_loadedBytes += int64_t(content.size()) - oldSize + (m_grid.numRows() - oldRows) * int64_t{sizeof(CsvLine)};
  return true;
}

bool ClsCsv::SetCell(int32_t row, int32_t column, const XString& content) {
  const LightFrame frame(*this, "SetCell");
  return setCell(row, column, content.view());
}

bool ClsCsv::SetCellByName(int32_t row, const XString& columnName, const XString& content) {
  const LightFrame frame(*this, "SetCellByName");
  return setCell(row, findColumn(columnName, frame.log), content.view());
}

bool ClsCsv::SetColumnName(int32_t column, const XString& columnName) {
  const LightFrame frame(*this, "SetColumnName");
  return m_grid.setColumnName(column, columnName.view());
}

bool ClsCsv::DeleteColumn(int32_t column) {
  const LightFrame frame(*this, "DeleteColumn");
  return m_grid.deleteColumn(column);
}

bool ClsCsv::DeleteColumnByName(const XString& columnName) {
  const LightFrame frame(*this, "DeleteColumnByName");
  frame.log.LogDataX("columnName", columnName);
  const int32_t column = findColumn(columnName, frame.log);
  if (column >= 0) frame.log.LogDataLong("columnIndex", column);
  const bool ok = m_grid.deleteColumn(column);
  logSuccessFailed(ok);
  return ok;
}

bool ClsCsv::DeleteRow(int32_t row) {
  const LightFrame frame(*this, "DeleteRow");
  // The count is taken before the deletion. As a row could be deleted it was at least 1, so the
  // division below is sound. With 1000 bytes in 4 rows, 250 are subtracted; with the last row
  // everything goes.
  const int32_t rows = m_grid.numRows();
  if (!m_grid.deleteRow(row)) return false;
  m_loadedBytes -= m_loadedBytes / rows;  // a fair share
  return true;
}

bool ClsCsv::SortByColumn(const XString& columnName, bool ascending, bool caseSensitive) {
  MethodFrame frame(*this, "SortByColumn");
  frame.log.LogDataX("columnName", columnName);
  frame.log.LogDataLong("bAscending", ascending);
  frame.log.LogDataLong("bCaseSensitive", caseSensitive);
  // The sort is requested even for an unknown name, so the grid's answer to the negative index
  // becomes the result.
  const int32_t column = findColumn(columnName, frame.log);
  if (column >= 0) frame.log.LogDataLong("columnIndex", column);
  return frame.done(m_grid.sortByColumn(column, ascending, caseSensitive));
}

}  // namespace tolvane
