/*
 * Checks how a string table reads lines from files in several charsets and writes them again. The
 * reading test puts raw bytes into a temporary file, loads it and compares the entries as UTF-8;
 * the writing test saves a table and loads the result into a second one. The last test covers bad
 * arguments, a missing file and a full device.
 */
#include <gtest/gtest.h>

#include <cstdlib>
#include <fstream>
#include <iterator>

#include "core/lists/string_table.h"
#include "core/log/log_base.h"
#include "core/string/string_buffer.h"
#include "core/string/xstring.h"

using namespace tolvane;
using namespace std::string_literals;

namespace {

struct TempFile {
  // mkstemp puts the real name in place of the X's and creates the file. The descriptor is closed
  // at once because the tests open the file by name.
  TempFile() { close(mkstemp(name)); }
  ~TempFile() { unlink(name); }
  char name[32] = "/tmp/tolvaneXXXXXX";
};

std::string entries(_qxStringTable& table) {
  // The slash after each entry makes empty ones visible, and view keeps entries with a NUL whole.
  std::string all;
  StringBuffer text;
  for (int i = 0; table.getStringAt(i, text); ++i, text.clear()) all += std::string(text.view()) + "/";
  return all;
}

TEST(StringTable, ReadsFiles) {
  // A limit of 10 gives parts of at most nine bytes, so 25 digits become 9, 9 and 7, and a line of
  // exactly nine leaves no empty part behind. In the UTF-16 row the character U+010A contains the
  // byte 0x0A, which must not be taken for a line end.
  const struct {
    const char* charset;
    int maxLineLen;
    std::string bytes, result;
  } cases[] = {
      {"utf-8", 100, "\xEF\xBB\xBFx\r\n\ny", "x//y/"},
      {"utf-8", 10, "1234567890123456789012345", "123456789/012345678/9012345/"},
      {"utf-8", 10, "123456789\n1", "123456789/1/"},
      {"utf-8", 4, "ab\xC3\xA9z\n", "ab/\xC3\xA9z/"},  // cut between characters
      {"shift_jis", 4, "\x93\xFA\x96\x7B", "日/本/"},
      {"iso-2022-jp", 6, "\x1B$BF|K\\\x1B(B", "日/本/"},  // the shift holds for both parts
      {"utf-8", 100, "ab\0cd\nx"s, "ab\0cd/x/"s},
      {"windows-1252", 100, "\xE9\r\n\x80\r\n", "\xC3\xA9/\xE2\x82\xAC/"},
      {"utf-16", 100, "\xFF\xFE\xE9\0\r\0\n\0\x0A\x01\n\0z\0"s, "\xC3\xA9/\xC4\x8A/z/"},
  };
  for (auto& c : cases) {
    TempFile file;
    // The temporary stream closes at the end of this statement, so the bytes are in the file
    // before it is loaded.
    std::ofstream(file.name) << c.bytes;
    _qxStringTable table;
    LogNull log;
    EXPECT_TRUE(table.loadFromFile(c.maxLineLen, c.charset, XString(file.name), log));
    EXPECT_EQ(entries(table), c.result) << c.charset;
  }
}

TEST(StringTable, WritesWhatItReads) {
  for (const char* charset : {"utf-8", "windows-1252", "utf-16", "utf-16be", "utf-32", "iso-2022-jp"}) {
    TempFile file;
    _qxStringTable table, copy;
    LogNull log;
    table.appendLines("a\n\nb c\n");
    EXPECT_TRUE(table.saveToFile(charset, true, XString(file.name), log));
    EXPECT_TRUE(copy.loadFromFile(100, charset, XString(file.name), log));
    EXPECT_EQ(entries(copy), "a//b c/") << charset;
    std::ifstream in(file.name);
    std::string bytes((std::istreambuf_iterator<char>(in)), {});
    // Lines are written with CRLF, whatever they ended with before. For the other charsets start
    // is empty, which matches any file.
    std::string start = charset == "utf-16be"s ? "\0a\0\r\0\n\0\r"s : charset == "utf-8"s ? "a\r\n\r\nb c\r\n" : "";
    EXPECT_EQ(bytes.substr(0, start.size()), start);
  }
}

TEST(StringTable, SaysWhyAFileFails) {
  // Collects what is logged as tag=value, so the test can tell which argument was refused.
  struct : LogBase {
    bool LogData(const char* tag, const char* value) override {
      all += tag + "="s + value + " ";
      return true;
    }
    std::string all;
  } log;
  _qxStringTable table;
  EXPECT_FALSE(table.loadFromFile(100, "no-such", XString("/dev/null"), log));
  EXPECT_FALSE(table.loadFromFile(1, "utf-8", XString("/dev/null"), log));
  // Compared before the missing file is tried, as that may log more.
  EXPECT_EQ(log.all, "invalidCharsetName=no-such maxLineLen=1 ");
  EXPECT_FALSE(table.loadFromFile(100, "utf-8", XString("/none"), log));
  table.appendLines("x");
  // This device can be opened but fails each write for lack of space, so the error appears only
  // while saving.
  EXPECT_FALSE(table.saveToFile("utf-8", true, XString("/dev/full"), log));
}

}  // namespace
