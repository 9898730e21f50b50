/*
 * Checks how a StringBuffer is cut into parts, how single fields of a record are read and
 * replaced, and how a text is divided at a mark. Splitting leaves quotes and backslashes in the
 * parts, while FieldsBetween takes them off when it reads a field. Both have switches that decide
 * whether a separator inside quotes or behind a backslash counts.
 */
#include <gtest/gtest.h>

#include <functional>
#include <string>

#include "core/lists/arrays.h"
#include "core/string/fields.h"
#include "core/string/string_buffer.h"

using namespace tolvane;

TEST(StringSplit, GivesParts) {
  using Sb = StringBuffer;
  using Array = ExtPtrArraySb;
  // An empty text gives no part at all, but a single separator gives two empty ones, and a
  // separator at the end adds an empty last part.
  const struct {
    int line;
    const char* text;
    std::function<void(const Sb&, Array&)> split;
    const char* parts;  // each in brackets
  } kCases[] = {
      {__LINE__, "a,,b,", [](const Sb& s, Array& a) { s.split(a, ',', false, false); }, "[a][][b][]"},
      {__LINE__, "", [](const Sb& s, Array& a) { s.split(a, ',', false, false); }, ""},
      {__LINE__, ",", [](const Sb& s, Array& a) { s.split(a, ',', false, false); }, "[][]"},
      {__LINE__, "x,\"y,z\",w", [](const Sb& s, Array& a) { s.split(a, ',', true, false); }, "[x][\"y,z\"][w]"},
      {__LINE__, "x,\"y,z\",w", [](const Sb& s, Array& a) { s.split(a, ',', false, false); }, "[x][\"y][z\"][w]"},
      {__LINE__, "a\\,b", [](const Sb& s, Array& a) { s.split(a, ',', false, true); }, "[a\\,b]"},
      {__LINE__, "a\\", [](const Sb& s, Array& a) { s.split(a, ',', false, true); }, "[a\\]"},
      {__LINE__, " a ; b\t", [](const Sb& s, Array& a) { s.splitAndTrim(a, ';', false, false); }, "[a][b]"},
  };
  for (auto& c : kCases) {
    Array array;
    // Set before the split, so that the array frees the parts it receives when the row is done.
    array.ownsObjects = true;
    c.split(Sb(c.text), array);
    std::string parts;
    for (int i = 0; i < array.getSize(); ++i) parts += "[" + std::string(array.sbAt(i)->view()) + "]";
    EXPECT_EQ(parts, c.parts) << "line " << c.line;
  }
}

TEST(StringSplit, ReadsAndChangesFields) {
  // Inside quotes a doubled quote stands for one, so field 1 reads as b"c. The backslash keeps the
  // comma in field 2, which makes three fields, not four.
  const StringBuffer record("a,\"b\"\"c\",d\\,e");
  const FieldsBetween all{",", true, true}, quoted{",", true, false};
  StringBuffer out;
  EXPECT_TRUE(all.get(record, 1, out));
  EXPECT_STREQ(out.getString(), "b\"c");
  EXPECT_TRUE(all.get(record, 2, out));
  EXPECT_STREQ(out.getString(), "d,e");
  // A field that does not exist gives false and empties the target. An empty field that does
  // exist, as after the comma in "a,", gives true.
  EXPECT_FALSE(all.get(record, 3, out));
  EXPECT_STREQ(out.getString(), "");
  EXPECT_TRUE(all.get(StringBuffer("a,"), 1, out));

  // A field beyond the end is reached by adding separators: index 3 in "a" needs three, which
  // gives "a,,,x". An index over the limit is refused and the record stays as it was.
  const struct {
    const char* text;
    int index;
    const char* value;
    const char* after;
    bool result;
  } kCases[] = {
      {"a", 3, "x", "a,,,x", true}, {"a,b", 0, "z", "z,b", true},       {"", 0, "", ",", true},
      {"", 2, "x", ",,x", true},    {"a,\"b,c\"", 1, "x", "a,x", true}, {"a", 1000001, "x", "a", false},
  };
  for (auto& c : kCases) {
    StringBuffer sb(c.text);
    EXPECT_EQ(quoted.set(sb, uint32_t(c.index), StringBuffer(c.value)), c.result) << c.text << " " << c.index;
    EXPECT_STREQ(sb.getString(), c.after) << c.text << " " << c.index;
  }
}

TEST(StringSplit, TakesPartsOut) {
  StringBuffer a, b, path("a/b/c");
  StringBuffer("  name = \"v\" ").splitAtEquals(a, b, true);
  EXPECT_EQ(std::string(a.getString()) + "|" + b.getString(), "name|v");
  // Without an equals sign the whole text is the name, and the value left from the call before is
  // emptied.
  StringBuffer("flag").splitAtEquals(a, b, true);
  EXPECT_EQ(std::string(a.getString()) + "|" + b.getString(), "flag|");

  a.clear();
  // The call shortens path itself to what stands before the last slash and hands out the rest.
  EXPECT_TRUE(path.splitAtLastSubstr("/", true, a));
  EXPECT_EQ(std::string(path.getString()) + "|" + a.getString(), "a/b|c");

  a.clear();
  EXPECT_TRUE(StringBuffer("x<<y>>z").getBetween("<<", ">>", a));
  EXPECT_STREQ(a.getString(), "y");
}
