#include "core/lists/pairs.h"

#include <gtest/gtest.h>

using namespace tolvane;

namespace {

std::string textOf(const _qxParamSet& set) {
  std::string all;
  StringBuffer name, value;
  for (int i = 0; set.getParamByIndex(i, name, value); ++i, name.clear(), value.clear())
    all += std::string(name.getString()) + "=" + value.getString() + " ";
  return all;
}

TEST(ParamSet, AddsReplacesAndSorts) {
  _qxParamSet set, copy;
  set.addParam("a", "1", false);
  set.addParam("a", "2", false);
  EXPECT_EQ(textOf(set), "a=2 ");
  set.addParam("B", nullptr, true);
  set.addParam("a", "3", true);
  set.addParam("A", "4", true);
  EXPECT_TRUE(copy.copyFrom(set));
  copy.sortByName(true);
  EXPECT_EQ(textOf(copy), "A=4 B= a=2 a=3 ");
  copy.sortByName(false);
  EXPECT_EQ(textOf(copy), "a=2 a=3 B= A=4 ");
  EXPECT_TRUE(set.removeParam("a", false));
  EXPECT_EQ(textOf(set), "B= a=3 A=4 ");
  EXPECT_FALSE(set.addParam(nullptr, "x", true));
  StringBuffer value;
  EXPECT_FALSE(set.getParamValue("b", value));
}

TEST(ParamSet, ReadsQueries) {
  const struct {
    const char* query;
    bool lowerCase;
    const char* result;
  } cases[] = {
      {"a=1&&b=&c&d=x%3Dy", false, "a=1 b= c= d=x=y "},
      {"=dropped&K%41=v%26w=x", true, "ka=v&w=x "},
      {"", false, ""},
  };
  for (auto& c : cases) {
    _qxParamSet set;
    EXPECT_TRUE(set.loadUrlEncodedPairs(StringBuffer(c.query), c.lowerCase));
    EXPECT_EQ(textOf(set), c.result);
  }
}

TEST(FileMatchingSpec, SkipsByItsPatterns) {
  const struct {
    const char *must, *mustNot, *name;
    bool skipped;
  } cases[] = {
      {"*.txt; *.csv", "", "REPORT.TXT", false},
      {"*.txt; *.csv", "", "data.bin", true},
      {"", "temp*", "TempFile.dat", true},
      {"", "temp*", "file.dat", false},
      {" ; ", "", "data.bin", false},
      {"*.txt", "a*", "a.txt", true},
  };
  for (auto& c : cases) {
    FileMatchingSpec spec;
    for (XString* text : {&spec.m_mustMatchFiles, &spec.m_mustMatchDirs}) text->setFromUtf8(c.must);
    for (XString* text : {&spec.m_mustNotMatchFiles, &spec.m_mustNotMatchDirs}) text->setFromUtf8(c.mustNot);
    StringBuffer name(c.name);
    EXPECT_FALSE(spec.skipFile(name));
    spec.rebuildPatternLists();
    EXPECT_EQ(spec.skipFile(name), c.skipped) << c.name;
    EXPECT_EQ(spec.skipDirectory(name), c.skipped) << c.name;
  }
}

}  // namespace
