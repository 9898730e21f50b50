// A map from texts to objects. One thread at a time may use an object.
#pragma once
#include <cstdint>
#include <deque>
#include <string>
#include <string_view>
#include <vector>

#include "core/lists/hash_slots.h"
#include "core/object/object.h"

namespace tolvane {

class LogBase;
class StringBuffer;
class XString;
class _qxStringTable;

// Owns its values: replacing or removing a key deletes the old one. Keys are case-sensitive. A value may be null.
//
// Listings follow an order that scripts see: keys are spread over a fixed number of buckets by their hash, buckets come
// in turn, and within a bucket the latest key comes first.
class _qxHashMap : public NonRefCountedObj {
 public:
  explicit _qxHashMap(uint32_t bucketCount = 0);  // 0: 521; never fewer than 101
  ~_qxHashMap() override;

  // The map owns the value when these succeed.
  bool insert(const char* key, TolvaneObject* value);
  bool insertString(const char* key, const char* value);
  bool addKey(const char* key) { return insert(key, nullptr); }

  TolvaneObject* lookup(const char* key) const;
  bool lookupString(const char* key, StringBuffer& out) const;  // the value is a StringBuffer; replaces what out holds
  bool contains(const char* key) const;
  uint32_t getCount() const { return uint32_t(m_items.size()); }

  bool remove(const char* key);
  void clearAll();

  // All of these need values that are StringBuffers. They append.
  bool exportKeysToStringTable(_qxStringTable& table) const;
  bool toXml(XString& out) const;
  bool addFromXml(const StringBuffer& xmlText, LogBase& log);

 private:
  struct Item {
    std::string key;
    TolvaneObject* value;
    uint64_t age;  // counts up with each new key
  };
  struct Listed {
    const std::string& key;
    const StringBuffer* value;
  };

  uint64_t* findSlot(std::string_view key, uint64_t hash) const;
  uint64_t* findSlot(std::string_view key) const { return findSlot(key, hashText(key)); }
  bool insertKey(std::string_view key, TolvaneObject* value);
  TolvaneObject* find(std::string_view key) const;
  bool removeKey(std::string_view key);
  bool list(std::vector<Listed>& items) const;  // in the order of listings; false without memory

  uint32_t m_bucketCount;  // for that order alone
  uint64_t m_nextAge = 0;
  std::deque<Item> m_items;
  HashSlots m_slots;  // the lower half of a word is the number of its item, from 1
};

}  // namespace tolvane
