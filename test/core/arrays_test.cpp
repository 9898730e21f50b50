/*
 * Drives the array containers and the sorter with awkward input, such as indexes outside the
 * array, null entries, gaps and ties. Ownership is seen from outside, through objects that count
 * themselves in a variable of the test. Several lists are turned into joined text, so that one
 * comparison covers their order, size and values.
 */
#include "core/lists/arrays.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

#include "core/string/string_buffer.h"
#include "core/string/xstring.h"

using namespace tolvane;

namespace {

struct Watched : TolvaneObject {
  explicit Watched(int& alive) : m_alive(alive) { ++m_alive; }
  ~Watched() override { --m_alive; }
  int& m_alive;
};

TEST(ExtPtrArray, InsertsAndRemoves) {
  ExtPtrArray list;
  TolvaneObject a, b, c;
  // Indexes outside the list are moved to its nearer end: b goes to the front, and c below to the
  // back.
  EXPECT_TRUE(list.insertAt(-3, &b));
  EXPECT_TRUE(list.insertAt(0, &a));
  EXPECT_TRUE(list.insertAt(99, &c));
  EXPECT_EQ(list.getSize(), 3);
  EXPECT_EQ(list.elementAt(1), &b);
  EXPECT_EQ(list.removeAt(0), &a);
  EXPECT_EQ(list.removeAt(0), &b);
  EXPECT_EQ(list.lastElement(), &c);
  for (int index : {-1, 1}) {
    EXPECT_EQ(list.elementAt(index), nullptr);
    EXPECT_EQ(list.removeAt(index), nullptr);
  }
}

TEST(ExtPtrArray, DeletesOnlyWhatItOwns) {
  int alive = 0;
  Watched lent(alive);
  {
    ExtPtrArray owner, borrower;
    owner.ownsObjects = true;
    owner.appendObject(new Watched(alive));
    owner.appendObject(nullptr);
    // borrowed outweighs ownsObjects: deleteAll empties the list but leaves lent alive.
    borrower.ownsObjects = borrower.borrowed = true;
    borrower.appendObject(&lent);
    borrower.deleteAll();
    EXPECT_EQ(borrower.getSize(), 0);
    EXPECT_EQ(alive, 2);
  }
  // Only lent is left: the end of the block deleted the object of owner and passed over the null
  // entry.
  EXPECT_EQ(alive, 1);
}

std::string joined(const ExtPtrArraySb& list) {
  XString text;
  list.joinToXString(",", text);
  return text.getUtf8();
}

TEST(ExtPtrArraySb, SplitsAndFinds) {
  ExtPtrArraySb list;
  list.ownsObjects = true;
  EXPECT_TRUE(list.splitAndAppend("ab--B----a--abc", "--"));
  EXPECT_EQ(joined(list), "ab,B,a,abc");
  EXPECT_TRUE(list.containsStr("AB", true));
  EXPECT_FALSE(list.containsStr("AB", false));
}

TEST(Sort, KeepsTheOrderOfEqualElements) {
  struct : TolvaneQSorter {
    int qsortCompare(int mode, const void* a, const void* b) override {
      return (*static_cast<const int*>(a) / 100 - *static_cast<const int*>(b) / 100) * mode;
    }
  } byHundreds;
  std::vector<int> values;
  // The hundreds are the key, and i / 10, which stays below 100, shows the original order: i = 25
  // gives 975, then 900 + 2 = 902.
  for (int i = 0; i < 1000; ++i) values.push_back(i * 7919 % 1000 / 100 * 100 + i / 10);
  auto expected = values;
  std::stable_sort(expected.begin(), expected.end(), [](int a, int b) { return a / 100 < b / 100; });
  qsortWithSorter(values.data(), 1000, 4, 1, &byHundreds);
  EXPECT_EQ(values, expected);
  // Mode 0 makes all comparisons equal, so nothing may move.
  qsortWithSorter(values.data(), 1000, 4, 0, &byHundreds);
  EXPECT_EQ(values, expected);
}

TEST(ExtIntArray, FillsGaps) {
  ExtIntArray list;
  EXPECT_TRUE(list.addAt(2, 7));
  EXPECT_TRUE(list.addAt(3, 5));
  // Adds to what is there, 7 + 1 = 8, instead of replacing it.
  EXPECT_TRUE(list.addAt(2, 1));
  EXPECT_FALSE(list.addAt(-1, 1));
  StringBuffer text;
  list.toDelimitedText(text, ' ');
  EXPECT_STREQ(text.getString(), "0 0 8 5");
  EXPECT_EQ(list.pop(), 5);
  EXPECT_EQ(list.getSize(), 3);
  EXPECT_EQ(list.elementAt(-1) + list.elementAt(3), 0);
}

TEST(ExtIntArray, ReadsDelimitedText) {
  const struct {
    const char* text;
    char delimiter;
    const char* result;
  } cases[] = {{"1,2,,x,5", ',', "1/2/0/0/5"}, {"7,", ',', "7"}, {"", ',', ""}, {"1  -2", ' ', "1/0/-2"}};
  for (auto& c : cases) {
    ExtIntArray list;
    EXPECT_TRUE(list.appendFromDelimited(c.text, c.delimiter));
    StringBuffer text;
    list.toDelimitedText(text, '/');
    EXPECT_STREQ(text.getString(), c.result);
  }
}

}  // namespace
