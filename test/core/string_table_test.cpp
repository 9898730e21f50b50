/*
 * Checks a string table in memory: how texts and lines are split into entries, how an entry is
 * fetched by its index, and how a search goes through them. Entries are added behind those already
 * there, so several calls build one table and clear starts it again.
 */
#include "core/lists/string_table.h"

#include <gtest/gtest.h>

#include "core/string/string_buffer.h"

using namespace tolvane;

namespace {

std::string entries(_qxStringTable& table) {
  std::string all;
  StringBuffer text;
  for (int i = 0; table.getStringAt(i, text); ++i, text.clear()) all += std::string(text.getString()) + "/";
  return all;
}

TEST(StringTable, SplitsTexts) {
  // Quotes and backslashes only decide where a text is cut and remain in the entries. An escaped
  // quote does not end the quoted part, so the comma behind it in the last row separates nothing.
  // An empty text gives one empty entry, unlike in StringBuffer::split.
  const struct {
    const char* text;
    bool quotes, escapes;
    const char* result;
  } cases[] = {
      {"a,\"b,c\",d", true, false, "a/\"b,c\"/d/"},
      {"a,\"b,c\",d", false, false, "a/\"b/c\"/d/"},
      {"a\\,b", false, true, "a\\,b/"},
      {"a\\,b", false, false, "a\\/b/"},
      {"", true, true, "/"},
      {"a,,b,", true, true, "a//b//"},
      {"\\", true, true, "\\/"},
      {"\"\\\",\",b", true, true, "\"\\\",\"/b/"},
  };
  for (auto& c : cases) {
    _qxStringTable table;
    EXPECT_TRUE(table.splitAndAppend(c.text, ",", c.quotes, c.escapes));
    EXPECT_EQ(entries(table), c.result);
  }
}

TEST(StringTable, AppendsLines) {
  _qxStringTable table;
  table.appendLines("x\r\ny\r\n");
  // An empty line in the middle is an entry, but a line break at the end starts no new one, and an
  // empty text adds nothing.
  table.appendLines("x\n\ny");
  table.appendLines("");
  EXPECT_EQ(entries(table), "x/y/x//y/");
  StringBuffer out("kept");
  // The count is one past the last index; the call fails and leaves the target alone.
  EXPECT_FALSE(table.getStringAt(table.getCount(), out));
  EXPECT_FALSE(table.appendToTable(false, StringBuffer()));
  EXPECT_STREQ(out.getString(), "kept");
  table.clear();
  EXPECT_EQ(table.getCount(), 0);
}

TEST(StringTable, FindsTextsInsideOneEntry) {
  _qxStringTable table;
  table.splitAndAppend("ab,cd,aBc", ",", false, false);
  // A negative start counts as 0, and a match cannot run from one entry into the next, so "abcd"
  // is not found. An empty text matches the entry at the start if case matters, and nothing if it
  // does not.
  const struct {
    int start;
    const char* text;
    bool caseSensitive;
    int index;
  } cases[] = {{0, "bc", true, -1}, {-5, "bc", false, 2}, {0, "abcd", false, -1}, {1, "c", true, 1}, {2, "c", true, 2},
               {1, "", true, 1},    {1, "", false, -1},   {0, nullptr, true, -1}, {9, "", true, -1}};
  for (auto& c : cases) EXPECT_EQ(table.findSubstring(c.start, c.text, c.caseSensitive), c.index) << c.start;
}

}  // namespace
