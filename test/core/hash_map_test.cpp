/*
 * Runs _qxHashMap and StringSeen next to standard containers, and checks ownership, null values,
 * key order and the XML dump. The map owns the objects put into it and deletes them when they are
 * replaced or removed, or when it ends itself. StringSeen counts how often a text was added.
 */
#include "core/lists/hash_map.h"

#include <gtest/gtest.h>

#include <map>
#include <random>
#include <set>

#include "core/lists/pairs.h"
#include "core/lists/string_seen.h"
#include "core/lists/string_table.h"
#include "core/string/string_buffer.h"
#include "core/string/xstring.h"

using namespace tolvane;

namespace {

TEST(HashMap, OwnsItsValues) {
  int alive = 0;
  struct Watched : TolvaneObject {
    explicit Watched(int& alive) : m_alive(alive) { ++m_alive; }
    ~Watched() override { --m_alive; }
    int& m_alive;
  };
  {
    _qxHashMap map;
    auto* value = new Watched(alive);
    EXPECT_TRUE(map.insert("a", value));
    // Deleting the old value here would destroy the very object being stored.
    EXPECT_TRUE(map.insert("a", value));  // the same object again stays
    EXPECT_EQ(map.lookup("a"), value);
    EXPECT_TRUE(map.insert("a", new Watched(alive)));
    // The second object replaced the first, which had to be deleted.
    EXPECT_EQ(alive, 1);
    map.insert("b", new Watched(alive));
    EXPECT_TRUE(map.remove("a"));
    EXPECT_FALSE(map.remove("a"));
    EXPECT_EQ(alive, 1);
  }
  EXPECT_EQ(alive, 0);
}

TEST(HashMap, TellsAnAbsentKeyFromANullValue) {
  _qxHashMap map;
  StringBuffer out("old");
  EXPECT_TRUE(map.addKey("seen"));
  EXPECT_FALSE(map.addKey(nullptr));
  EXPECT_TRUE(map.contains("seen"));
  EXPECT_FALSE(map.contains("Seen"));
  // A null result fits both an absent key and a key without a value; contains tells them apart.
  EXPECT_EQ(map.lookup("seen"), nullptr);
  EXPECT_FALSE(map.lookupString("seen", out));
  // A failed lookup empties the output, so "old" is gone.
  EXPECT_STREQ(out.getString(), "");
  map.insertString("seen", "twice");
  EXPECT_TRUE(map.lookupString("seen", out));
  EXPECT_STREQ(out.getString(), "twice");
}

std::string keysOf(const _qxHashMap& map) {
  _qxStringTable table;
  EXPECT_TRUE(map.exportKeysToStringTable(table));
  StringBuffer text;
  table.toCrlfText(text);
  text.replaceAllOccurrences("\r\n", " ");
  return text.getString();
}

// The hashes are 177670 ("a"), 177671 ("b"), 177550 ("\xE9") and 5857809 ("\xC3\xA9"): buckets 11, 12, 93 and 11 of
// 101.
// Few keys in many turns, so that removals leave gaps everywhere, also where the table wraps around.
TEST(HashMap, AgreesWithTheStandardContainers) {
  std::mt19937 random(1);
  for (const uint32_t keyCount : {7, 60, 2000}) {
    _qxHashMap map;
    StringSeen seen;
    std::map<std::string, std::string> expected;
    std::multiset<std::string> counted;
    for (int turn = 0; turn < 20000; turn++) {
      const uint32_t number = random() % keyCount;
      // Up to 39 letters k before the number vary the length, and the number keeps the keys
      // distinct.
      const std::string key = std::string(number % 40, 'k') + std::to_string(number), value = std::to_string(turn);
      StringBuffer found;
      ASSERT_EQ(map.lookupString(key.c_str(), found), expected.contains(key));
      ASSERT_EQ(found.view(), expected.contains(key) ? expected[key] : "");
      ASSERT_EQ(seen.has(key), counted.contains(key));
      // Two turns in five add and three remove, so many removals meet a key that isn't there,
      // which must do no harm.
      if (random() % 5 < 2) {
        ASSERT_TRUE(map.insertString(key.c_str(), value.c_str()) && seen.addOnceMore(key));
        expected[key] = value;
        counted.insert(key);
      } else {
        ASSERT_EQ(map.remove(key.c_str()), expected.erase(key) == 1);
        seen.removeOnce(key);
        // Takes out one copy, as removeOnce does; erase with a key would take out all of them.
        counted.extract(key);
      }
      ASSERT_EQ(map.getCount(), expected.size());
    }
  }
}

TEST(HashMap, ListsKeysInAFixedOrder) {
  _qxHashMap map(50);
  for (const char* key : {"\xE9", "b", "a", "\xC3\xA9"}) map.insertString(key, "");
  // Bucket 11 comes first and lists its later key before "a"; buckets 12 and 93 follow.
  EXPECT_EQ(keysOf(map), "\xC3\xA9 a b \xE9 ");

  // With 177670 - 177550 = 120 buckets those two share one, and the latest comes first, wherever it was replaced.
  for (auto order : {std::pair("a", "\xE9"), std::pair("\xE9", "a")}) {
    // Both hashes leave 70 when divided by 120.
    _qxHashMap shared(120);
    shared.insertString(order.first, "1");
    shared.insertString(order.second, "2");
    shared.insertString(order.first, "3");
    EXPECT_EQ(keysOf(shared), std::string(order.second) + " " + order.first + " ");
  }
}

TEST(HashMap, DumpsAsXml) {
  _qxHashMap map;
  map.insertString("<k>", "a&\xC3\xA9");
  XString xml;
  EXPECT_TRUE(map.toXml(xml));
  EXPECT_STREQ(xml.getUtf8(),
               "<?xml version=\"1.0\" encoding=\"utf-8\"?>\r\n<hashtable>\r\n"
               "<e><k>&lt;k&gt;</k><v>a&amp;\xC3\xA9</v></e>\r\n</hashtable>\r\n");
}

TEST(StringSeen, RemembersTexts) {
  std::unique_ptr<StringSeen> seen(StringSeen::createNewObject(10));
  StringBuffer text("abc");
  EXPECT_TRUE(seen->addString(text));
  // The second call reports a known text and does not count it again: a single removeOnce below is
  // enough to forget it, unlike after addOnceMore.
  EXPECT_FALSE(seen->addString(text));
  EXPECT_TRUE(seen->contains("abc"));
  EXPECT_FALSE(seen->contains("abd"));
  seen->removeOnce(text.view());
  EXPECT_FALSE(seen->containsSb(text));
}

}  // namespace
