#include <gtest/gtest.h>

#include <functional>
#include <string>

#include "core/lists/arrays.h"
#include "core/string/string_buffer.h"

using namespace tolvane;

TEST(StringSplit, GivesParts) {
  using Sb = StringBuffer;
  using Array = ExtPtrArraySb;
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
      {__LINE__, "a;b,c", [](const Sb& s, Array& a) { s.splitOnAnyOf(a, ",;", false, false); }, "[a][b][c]"},
      {__LINE__, "a\r\nb\n\nc", [](const Sb& s, Array& a) { s.splitLines(a, false, false); }, "[a][b][][c]"},
      {__LINE__, "a\r\n", [](const Sb& s, Array& a) { s.splitToLines(a); }, "[a][]"},
      {__LINE__, "--a----b--", [](const Sb& s, Array& a) { s.splitBySubstr(Sb("--"), a, 0); }, "[a][b]"},
      {__LINE__, "--a----b--", [](const Sb& s, Array& a) { s.splitBySubstr(Sb("--"), a, 1); }, "[a]"},
      {__LINE__, "f(a, b) ", [](const Sb& s, Array& a) { s.tokenize(a, "(),"); }, "[f][(][a][,][b][)][]"},
      {__LINE__, "a \"b c\" d", [](const Sb& s, Array& a) { s.tokenize(a, nullptr); }, "[a][\"b c\"][d]"},
  };
  for (auto& c : kCases) {
    Array array;
    array.ownsObjects = true;
    c.split(Sb(c.text), array);
    std::string parts;
    for (int i = 0; i < array.getSize(); ++i) parts += "[" + std::string(array.sbAt(i)->view()) + "]";
    EXPECT_EQ(parts, c.parts) << "line " << c.line;
  }
}

TEST(StringSplit, ReadsAndChangesFields) {
  const StringBuffer record("a,\"b\"\"c\",d\\,e");
  StringBuffer out;
  EXPECT_TRUE(record.getNthField(1, ',', true, true, out));
  EXPECT_STREQ(out.getString(), "b\"c");
  EXPECT_TRUE(record.getNthField(2, ',', true, true, out));
  EXPECT_STREQ(out.getString(), "d,e");
  EXPECT_FALSE(record.getNthField(3, ',', true, true, out));
  EXPECT_STREQ(out.getString(), "");
  EXPECT_TRUE(StringBuffer("a,").getNthField(1, ',', false, false, out));
  EXPECT_EQ(record.countFields(',', true, true), 3u);
  EXPECT_EQ(StringBuffer().countFields(',', false, false), 0u);
  EXPECT_EQ(StringBuffer(" a \"b c\";d\\ e ").countTokens(";"), 3u);

  const struct {
    const char* text;
    int index;
    const char* value;  // null: the field is removed
    const char* after;
    bool result;
  } kCases[] = {
      {"a", 3, "x", "a,,,x", true},       {"a,b", 0, "z", "z,b", true},       {"", 0, "", ",", true},
      {"", 2, "x", ",,x", true},          {"a,\"b,c\"", 1, "x", "a,x", true}, {"a", 1000001, "x", "a", false},
      {"a,b,c", 0, nullptr, "b,c", true}, {"a,b,c", 1, nullptr, "a,c", true}, {"a,b,c", 2, nullptr, "a,b", true},
      {"a", 0, nullptr, "", true},        {"a", 3, nullptr, "a", false},
  };
  for (auto& c : kCases) {
    StringBuffer sb(c.text);
    const bool ok = c.value ? sb.setNthField(uint32_t(c.index), ',', true, false, StringBuffer(c.value))
                            : sb.removeNthField(uint32_t(c.index), ',', true, false);
    EXPECT_EQ(ok, c.result) << c.text << " " << c.index;
    EXPECT_STREQ(sb.getString(), c.after) << c.text << " " << c.index;
  }
}

TEST(StringSplit, TakesPartsOut) {
  StringBuffer a, b, path("a/b/c");
  StringBuffer("  name = \"v\" ").splitAtEquals(a, b, true);
  EXPECT_EQ(std::string(a.getString()) + "|" + b.getString(), "name|v");
  StringBuffer("flag").splitAtEquals(a, b, true);
  EXPECT_EQ(std::string(a.getString()) + "|" + b.getString(), "flag|");

  a.clear();
  EXPECT_TRUE(path.splitAtLastSubstr("/", true, a));
  EXPECT_EQ(std::string(path.getString()) + "|" + a.getString(), "a/b|c");
  EXPECT_TRUE(path.splitAtFirstSubstr("/", true, a));
  EXPECT_EQ(std::string(path.getString()) + "|" + a.getString(), "b|ca");
  EXPECT_FALSE(path.splitAtFirstSubstr("/", true, a));
  EXPECT_EQ(std::string(path.getString()) + "|" + a.getString(), "|cab");

  EXPECT_TRUE(StringBuffer("text/plain; charset=utf-8; x=y").getParamValue(" charset ", a));
  EXPECT_STREQ(a.getString(), "utf-8");
  a.clear();
  EXPECT_TRUE(StringBuffer("x<<y>>z").getBetween("<<", ">>", a));
  StringBuffer("x<<y>>z").getBetweenEx("<<", ">>", true, a);
  EXPECT_STREQ(a.getString(), "y<<y>>");
  EXPECT_EQ(a.setFromLine("Abc Def\r\nmore", false, true), 7u);
  EXPECT_STREQ(a.getString(), "abc def");
}
