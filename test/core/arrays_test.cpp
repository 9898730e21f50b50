#include "core/lists/arrays.h"

#include <gtest/gtest.h>

#include <thread>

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
  TolvaneInt a(1), b(2), c(3);
  EXPECT_TRUE(list.insertAt(-3, &b));
  EXPECT_TRUE(list.insertAt(0, &a));
  EXPECT_TRUE(list.insertAt(99, &c));
  EXPECT_TRUE(list.setAt(5, &a));
  EXPECT_EQ(list.getSize(), 6);
  EXPECT_EQ(list.elementAt(1), &b);
  EXPECT_EQ(list.elementAt(4), nullptr);
  EXPECT_EQ(list.pop(), &a);
  list.trimTrailingNulls();
  EXPECT_EQ(list.getSize(), 3);
  EXPECT_TRUE(list.swap(0, 2));
  EXPECT_FALSE(list.swap(0, 3));
  EXPECT_TRUE(list.swap(7, 7));
  EXPECT_EQ(list.removeAt(0), &c);
  list.removeFirstN(1);
  EXPECT_EQ(list.lastElement(), &a);
  EXPECT_FALSE(list.setAt(-1, &a));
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
    ExtPtrArray all;
    all.ownsObjects = true;
    EXPECT_TRUE(all.moveAllFrom(owner));
    EXPECT_EQ(owner.getSize(), 0);
    EXPECT_EQ(all.getSize(), 1);
    borrower.ownsObjects = borrower.borrowed = true;
    borrower.appendObject(&lent);
    borrower.deleteAll();
    EXPECT_EQ(borrower.getSize(), 0);
    EXPECT_EQ(alive, 2);
  }
  EXPECT_EQ(alive, 1);
}

std::string joined(const ExtPtrArraySb& list) {
  XString text;
  list.joinToXString(",", text);
  return text.getUtf8();
}

TEST(ExtPtrArraySb, SplitsSortsAndFinds) {
  ExtPtrArraySb list;
  list.ownsObjects = true;
  EXPECT_TRUE(list.splitAndAppend("ab--B----a--abc", "--"));
  EXPECT_EQ(joined(list), "ab,B,a,abc");
  list.sortStrings(true);
  EXPECT_EQ(joined(list), "B,a,ab,abc");
  list.sortStrings(false);
  EXPECT_EQ(joined(list), "abc,ab,a,B");
  EXPECT_TRUE(list.containsStr("AB", true));
  EXPECT_FALSE(list.containsStr("AB", false));
  EXPECT_TRUE(list.containsSubstring("bc", false));
  EXPECT_FALSE(list.containsSubstring("bd", true));
  XString last;
  EXPECT_TRUE(list.popToXString(last));
  EXPECT_STREQ(last.getUtf8(), "B");
  EXPECT_EQ(list.getSize(), 3);
}

TEST(Sort, KeepsTheOrderOfEqualElements) {
  struct : TolvaneQSorter {
    int qsortCompare(int mode, const void* a, const void* b) override {
      return (*static_cast<const int*>(a) / 100 - *static_cast<const int*>(b) / 100) * mode;
    }
  } byHundreds;
  std::vector<int> values;
  for (int i = 0; i < 1000; ++i) values.push_back(i * 7919 % 1000 / 100 * 100 + i / 10);
  auto expected = values;
  std::stable_sort(expected.begin(), expected.end(), [](int a, int b) { return a / 100 < b / 100; });
  qsortWithSorter(values.data(), 1000, 4, 1, &byHundreds);
  EXPECT_EQ(values, expected);
  qsortWithSorter(values.data(), 1000, 4, 0, &byHundreds);
  EXPECT_EQ(values, expected);
}

struct Shared : RefCountedObject {
  explicit Shared(std::atomic<int>& alive) : m_alive(alive) { ++m_alive; }
  ~Shared() override { --m_alive; }
  std::atomic<int>& m_alive;
};

TEST(ExtPtrArrayRc, HoldsOneReferenceForEachElement) {
  std::atomic<int> alive{0};
  auto make = [&] {
    auto* object = new Shared(alive);
    object->incRefCount();
    return object;
  };
  {
    ExtPtrArrayRc list, other;
    list.appendRefCounted(make());
    EXPECT_FALSE(list.appendRefCounted(nullptr));
    EXPECT_EQ(list.replaceAt(3, make()), nullptr);
    EXPECT_EQ(list.getSize(), 4);
    RefCountedObject* first = list.replaceAt(0, make());
    EXPECT_EQ(first->decRefCount(), 0);
    EXPECT_EQ(alive, 2);
    RefCountedObject* last = list.removeAtKeepRef(3);
    EXPECT_EQ(last->getRefCount(), 1);
    last->decRefCount();
    EXPECT_TRUE(list.transferTo(other));
    EXPECT_EQ(list.getSize(), 0);
    EXPECT_EQ(alive, 1);
  }
  EXPECT_EQ(alive, 0);
}

TEST(ExtPtrArrayRc, IsSharedBetweenThreads) {
  std::atomic<int> alive{0};
  ExtPtrArrayRc list;
  list.enableLock();
  std::vector<std::thread> threads;
  for (int t = 0; t < 4; ++t) {
    threads.emplace_back([&] {
      for (int i = 0; i < 300; ++i) {
        auto* object = new Shared(alive);
        object->incRefCount();
        list.appendRefCounted(object);
        if (i % 10 == 0) list.releaseAll();
      }
    });
  }
  for (auto& thread : threads) thread.join();
  list.releaseAll();
  EXPECT_EQ(alive, 0);
}

TEST(ExtIntArray, FillsGapsAndFinds) {
  ExtIntArray list;
  EXPECT_TRUE(list.setAt(2, 7));
  EXPECT_TRUE(list.addAt(3, 5));
  EXPECT_TRUE(list.addAt(2, 1));
  EXPECT_FALSE(list.setAt(-1, 1));
  StringBuffer text;
  list.toDelimitedText(text, ' ');
  EXPECT_STREQ(text.getString(), "0 0 8 5");
  EXPECT_EQ(list.firstIndexOf(8), 2);
  EXPECT_EQ(list.indexOfFrom(8, 3), -1);
  list.removeAllOf(0);
  EXPECT_EQ(list.pop(), 5);
  EXPECT_EQ(list.getSize(), 1);
  EXPECT_EQ(list.elementAt(-1) + list.elementAt(1), 0);
  EXPECT_TRUE(list.appendAll(list));
  EXPECT_EQ(list.getSize(), 2);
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
