/*
 * Runs the text searches and the wildcard matcher against std::string::find and fnmatch on random
 * input, and checks comparisons, UTF-8 and pattern lists with fixed cases. The generators have
 * fixed seeds, so a failure comes back on the next run. The fixed cases hold what random text
 * seldom or never reaches: null, empty needles, malformed bytes.
 */
#include "core/string/cstring.h"

#include <fnmatch.h>
#include <gtest/gtest.h>

#include <random>
#include <string>

#include "core/lists/arrays.h"
#include "core/string/string_buffer.h"

using namespace tolvane;

// Two letters, so that needles nearly fit everywhere; short and long ones are found in different ways.
TEST(CString, SearchesAgreeWithTheStandardLibrary) {
  std::mt19937 random(1);
  for (int round = 0; round < 3000; round++) {
    std::string text, mixed;
    for (size_t n = 1 + random() % 300; n > 0; n--) text += random() % 20 ? 'a' : 'b';
    for (const char c : text) mixed += random() % 2 ? asciiUpper(c) : c;
    // A piece of the text plus one more letter: it is never empty, and often everything but its
    // last letter fits.
    const std::string needle = text.substr(random() % text.size(), random() % 100) + "ab"[random() % 2];
    const size_t at = text.find(needle);
    ASSERT_EQ(stristr(mixed.c_str(), needle.c_str()), at == text.npos ? nullptr : &mixed[at]);

    StringBuffer replaced(text);
    replaced.replaceAllOccurrences(needle.c_str(), "xyz");
    // The search goes on behind the three letters just put in, so matches are taken from left to
    // right and never overlap.
    for (size_t i = at; i != text.npos; i = text.find(needle, i + 3)) text.replace(i, needle.size(), "xyz");
    ASSERT_EQ(replaced.view(), text);
  }
}

TEST(CString, MatchesWildcardsLikeFnmatch) {
  std::mt19937 random(1);
  auto make = [&](size_t n, const char* letters, size_t count) {
    std::string s;
    while (s.size() < n) s += letters[random() % count];
    return s;
  };
  for (int i = 0; i < 20000; ++i) {
    // The patterns contain no ? or [, which are special to fnmatch; wildcardMatch takes ? as a
    // plain character, as "a?c" below shows.
    std::string text = make(random() % 9, "abA", 3), pattern = make(random() % 7, "*ab*A", 5);
    ASSERT_EQ(wildcardMatch(text.c_str(), pattern.c_str(), true), fnmatch(pattern.c_str(), text.c_str(), 0) == 0)
        << text << " " << pattern;
  }
  EXPECT_TRUE(wildcardMatch("report.TXT", "*.txt", false));
  EXPECT_FALSE(wildcardMatch("report.TXT", "*.txt", true));
  EXPECT_FALSE(wildcardMatch("abc", "a?c", true));
  EXPECT_FALSE(wildcardMatch(nullptr, "*", true));
}

TEST(CString, FindsTexts) {
  EXPECT_STREQ(stristr("one TWO three", "two"), "TWO three");
  // XA at index 4 is followed by x, so the search has to go on from there to the match at index 6.
  EXPECT_STREQ(stristr("xx1aXAxab", "xAb"), "xab");
  EXPECT_EQ(stristr("text", ""), nullptr);
  EXPECT_EQ(stristr(nullptr, "a"), nullptr);
  // With length 3 just "xxA" counts, and the match would end one byte too late.
  EXPECT_EQ(memFindNoCase("xxAB", "ab", 3), nullptr);
  EXPECT_STREQ(memFindNoCase("xxAB", "ab", 4), "AB");
}

TEST(CString, FindsWhatStdStringFinds) {
  std::mt19937 random(2);
  for (int i = 0; i < 30000; ++i) {
    std::string hay, needle, small, smallNeedle;
    // In ASCII @ and ` differ by 0x20, just as A and a do, but they are no letters. Folding case
    // by that bit alone would make them equal.
    for (size_t n = random() % 60; n--;) hay += "abAB@`"[random() % 6];
    for (size_t n = random() % 4; n--;) needle += "abAB@`"[random() % 6];
    // Now and then a needle of 70 bytes, longer than the random part of the text, that is sure to
    // occur.
    if (i % 100 == 0) needle = std::string(70, 'a'), hay += needle;
    for (char c : hay) small += asciiLower(c);
    for (char c : needle) smallNeedle += asciiLower(c);
    const std::string exact(hay);  // no spare byte behind it
    auto at = static_cast<const char*>(findBytesIn(exact.data(), exact.size(), needle.data(), needle.size()));
    ASSERT_EQ(at ? size_t(at - exact.data()) : std::string::npos, hay.find(needle)) << hay << " " << needle;
    at = findNoCaseIn(exact.data(), exact.size(), needle.data(), needle.size());
    ASSERT_EQ(at ? size_t(at - exact.data()) : std::string::npos, small.find(smallNeedle)) << hay << " " << needle;
  }
}

TEST(CString, Compares) {
  EXPECT_FALSE(equalsNoCase(nullptr, nullptr));
  // Bytes compare as unsigned: 0x80 is 128 and comes after a, which is 97. As a signed char it
  // would be -128 and come first.
  EXPECT_GT(safeStrcmp("\x80", "a"), 0);
  EXPECT_TRUE(constantTimeEquals("abc", 3, "abc", 3));
  EXPECT_FALSE(constantTimeEquals("abc", 3, "abd", 3));
  EXPECT_FALSE(constantTimeEquals("abc", 3, "ab", 2));
}

TEST(CString, KnowsWellFormedUtf8) {
  // Length 0 means no well-formed sequence of several bytes, so plain "a" gives 0 too. C0 80 and
  // E0 80 80 are overlong, ED A0 80 is a surrogate, and F4 90 80 80 lies above U+10FFFF.
  const struct {
    const char* text;
    int length;
  } kCases[] = {
      {"\xC3\xA9", 2},     {"\xE2\x82\xAC", 3}, {"\xF0\x9F\x98\x80", 4}, {"a", 0},        {"\xC3", 0}, {"\xC0\x80", 0},
      {"\xE0\x80\x80", 0}, {"\xED\xA0\x80", 0}, {"\xF4\x90\x80\x80", 0}, {"\xE9t\xE9", 0}};
  for (auto& c : kCases) EXPECT_EQ(wellFormedUtf8At(c.text, strlen(c.text)), c.length) << c.text;
}

TEST(CString, TriesEveryPattern) {
  ExtPtrArraySb patterns;
  patterns.ownsObjects = true;
  EXPECT_FALSE(matchesAnyPattern(StringBuffer(""), patterns, true));
  patterns.appendString("");
  patterns.appendString("*.txt");
  // An empty pattern does not match even an empty text.
  EXPECT_FALSE(matchesAnyPattern(StringBuffer(""), patterns, true));
  EXPECT_TRUE(matchesAnyPattern(StringBuffer("a.TXT"), patterns, false));
}
