/*
 * Checks the calls that edit a StringBuffer in place, then those that compare and search. The
 * edits are rows of a table that expectChanges runs, each on a new buffer, so no row depends on
 * another. A change without a number to return gives 0 through the comma operator. The second test
 * is mostly about null, empty and NUL arguments, where the calls follow different rules.
 */
#include <gtest/gtest.h>

#include <string>

#include "core/string/string_buffer.h"
#include "string_changes.h"

using namespace tolvane;

// Replacing goes from left to right and does not look again at what it wrote: "aaa" with "aa" to
// "b" gives "ba". A null replacement deletes the match in replaceAllNoCase, but
// replaceFirstOccurrence then leaves the text as it was and still returns true.
TEST(StringEdit, ChangesInPlace) {
  using Sb = StringBuffer;
  // removeRange does not shorten a range that passes the end: 2 and 10 leave six characters
  // untouched, while 2 and 4 end exactly at the end and are removed. toLF changes only whole CRLF
  // pairs, so a lone CR stays, whereas toCRLF completes a lone CR as well as a lone LF.
  const StringChange kCases[] = {
      {__LINE__, "a/b/c", [](Sb& s) { return s.truncateAtFirstChar('/'); }, "a", 1},
      {__LINE__, "abcdef", [](Sb& s) { return s.removeRange(2, 10), 0; }, "abcdef", 0},
      {__LINE__, "abcdef", [](Sb& s) { return s.removeRange(2, 4), 0; }, "ab", 0},
      {__LINE__, "a-b-c", [](Sb& s) { return s.removeChar('-'); }, "abc", 2},
      {__LINE__, "a\001\tb\033\n", [](Sb& s) { return s.removeControlChars(); }, "a\tb\n", 2},
      {__LINE__, "a/b\\c.txt", [](Sb& s) { return s.stripDirectory(), 0; }, "c.txt", 0},
      {__LINE__, "file", [](Sb& s) { return s.stripDirectory(), 0; }, "file", 0},
      {__LINE__, "\xC1\xE1\xB5-", [](Sb& s) { return s.forceAlnum(), 0; }, "Aa50", 0},
      {__LINE__, "aaaa", [](Sb& s) { return s.replaceAllOccurrences("aa", "b"); }, "bb", 2},
      {__LINE__, "aaa", [](Sb& s) { return s.replaceAllOccurrences("aa", "b"); }, "ba", 1},
      {__LINE__, "aaa", [](Sb& s) { return s.replaceAllOccurrences("", "b"); }, "aaa", 0},
      {__LINE__, "xAbXaB", [](Sb& s) { return s.replaceAllNoCase("ab", nullptr); }, "xX", 2},
      {__LINE__, "abab", [](Sb& s) { return s.replaceFirstOccurrence("b", nullptr); }, "abab", 1},
      {__LINE__, "a=1;b=2", [](Sb& s) { return s.replaceAfterLastSubstr("=", "new"); }, "a=1;b=new", 1},
      {__LINE__, "x<old>y", [](Sb& s) { return s.replaceBetween("<", ">", "n", false); }, "x<n>y", 1},
      {__LINE__, "x<old>y", [](Sb& s) { return s.replaceBetween("<", ">", "new", true); }, "xnewy", 1},
      {__LINE__, "x>old<y", [](Sb& s) { return s.replaceBetween("<", ">", "n", true); }, "x>old<y", 0},
      {__LINE__, "a<a>a<a", [](Sb& s) { return s.replaceInSections("<", ">", "a", "b"); }, "a<b>a<a", 1},
      {__LINE__, " a \t\r\n b ", [](Sb& s) { return s.collapseWhitespace(); }, " a b ", 4},
      {__LINE__, "a\nb\r\nc\r", [](Sb& s) { return s.toCRLF(); }, "a\r\nb\r\nc\r\n", 2},
      {__LINE__, "a\r\nb", [](Sb& s) { return s.toCRLF(); }, "a\r\nb", 0},
      {__LINE__, "a\r\nb\rc\r\n", [](Sb& s) { return s.toLF(); }, "a\nb\rc\n", 2},
      {__LINE__, "  \t ", [](Sb& s) { return s.trimWhitespace(); }, "", 4},
      {__LINE__, "\n a b\r\n", [](Sb& s) { return s.trimWhitespace(); }, "a b", 4},
      {__LINE__, "a \r\n\n", [](Sb& s) { return s.trimTrailingCRLFs(); }, "a ", 3},
      // Single bytes are letters of Latin-1; UTF-8 stays whole.
      {__LINE__, "A\xC9\xD7z", [](Sb& s) { return s.toLowerCase(), 0; }, "a\xE9\xF7z", 0},
      {__LINE__, "a\xFF\xE9", [](Sb& s) { return s.toUpperCase(), 0; }, "A\xDF\xC9", 0},
      {__LINE__, "J\xC3\x89 \xD0\x96 \xE6\xBC\xA2", [](Sb& s) { return s.toLowerCase(), 0; },
       "j\xC3\x89 \xD0\x96 \xE6\xBC\xA2", 0},
      {__LINE__, "\xC3\xA9 \xC3", [](Sb& s) { return s.toUpperCase(), 0; }, "\xC3\xA9 \xC3", 0},
  };
  expectChanges(kCases);
}

TEST(StringEdit, ComparesAndSearches) {
  const StringBuffer empty, text("Hello, World");
  // Null counts as equal to an empty text, but not to one with content.
  EXPECT_TRUE(empty.equals(nullptr));
  EXPECT_FALSE(text.equals(nullptr));
  EXPECT_TRUE(text.equalsIgnoreCase("hELLO, wORLD"));
  EXPECT_FALSE(text.equalsIgnoreCase("hELLO, wORLD!"));
  // An empty text begins and ends any text; null does neither.
  EXPECT_TRUE(text.beginsWith("") && text.endsWith("") && !text.beginsWith(nullptr) && !text.endsWith(nullptr));
  EXPECT_TRUE(text.beginsWithIgnoreCase("hello") && text.endsWithIgnoreCase("world") && !text.endsWith("world"));
  // The suffix is longer than the text, so a comparison counted back from the end would start
  // before the buffer.
  EXPECT_FALSE(StringBuffer("bc").endsWith("abc"));
  EXPECT_EQ(text.compareIgnoreCase("HELLO, WORLD"), 0);

  EXPECT_TRUE(empty.containsSubstring("") && empty.containsSubstringNoCase(""));
  EXPECT_TRUE(text.containsSubstringNoCase("O, w"));
  EXPECT_FALSE(text.containsSubstring("O, w"));
  // The NUL that ends the buffer is not part of the text and must not be found.
  EXPECT_FALSE(text.containsChar(0));
  EXPECT_TRUE(text.containsAnyOf("xyz,"));
  // Line breaks may stand between the base64 digits, but padding may not be followed by another
  // digit.
  EXPECT_TRUE(StringBuffer("QUJ\r\nD=").isBase64Text());
  EXPECT_FALSE(StringBuffer("QU=J").isBase64Text());

  StringBuffer same("a"), differs("a");
  // The sizes and the first two bytes agree; only the byte behind the NUL differs, so equalsSb
  // cannot stand in for a comparison of views.
  same.appendN("\0b", 2);
  differs.appendN("\0c", 2);
  EXPECT_TRUE(same.equalsSb(differs));  // equal up to the NUL

  uint32_t high, marked;
  StringBuffer("a\x80\x81\xA9\xBF\xE9").count8bit(high, marked);
  EXPECT_EQ(high, 5u);
  EXPECT_EQ(marked, 2u);
}
