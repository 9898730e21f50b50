// A map from texts to objects, and a set that remembers texts by their fingerprints alone. One thread at a time may use
// an object.
#pragma once
#include <cstdint>
#include <string>
#include <string_view>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "core/object.h"

namespace tolvane {

class ExtPtrArray;
class ExtPtrArraySb;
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
  static _qxHashMap* createNewObject(uint32_t bucketCount = 0);

  // The map owns the value when these succeed.
  bool insert(const char* key, TolvaneObject* value);
  bool insertSb(const StringBuffer& key, TolvaneObject* value);
  bool insertString(const char* key, const char* value);
  bool addKey(const char* key) { return insert(key, nullptr); }

  TolvaneObject* lookup(const char* key) const;
  TolvaneObject* lookupSb(const StringBuffer& key) const;
  bool lookupString(const char* key, StringBuffer& out) const;  // the value is a StringBuffer; replaces what out holds
  bool contains(const char* key) const;
  bool containsSb(const StringBuffer& key) const;
  uint32_t getCount() const { return uint32_t(m_items.size()); }

  bool remove(const char* key);
  bool removeSb(const StringBuffer& key);
  void clearAll();

  // All of these need values that are StringBuffers. They append.
  bool exportKeysToStringTable(_qxStringTable& table) const;  // stops at an empty key
  bool exportKeysAndValues(ExtPtrArraySb& keys, ExtPtrArraySb& values) const;
  bool exportToPairArray(ExtPtrArray& pairs) const;
  bool toXml(XString& out) const;
  bool addFromXml(const StringBuffer& xmlText, LogBase& log);

 private:
  struct Hash : std::hash<std::string_view> {
    using is_transparent = void;
  };
  struct Value {
    TolvaneObject* object;
    uint64_t age;  // counts up with each new key
  };
  using Items = std::unordered_map<std::string, Value, Hash, std::equal_to<>>;

  bool insertKey(std::string_view key, TolvaneObject* value);
  TolvaneObject* find(std::string_view key) const;
  bool removeKey(std::string_view key);
  struct Listed {
    const std::string& key;
    const StringBuffer* value;
  };
  bool list(std::vector<Listed>& items) const;  // in the order of listings; false without memory

  uint32_t m_bucketCount;
  uint64_t m_nextAge = 0;
  Items m_items;
};

// Two texts with the same fingerprint count as the same text; at 64 bits that does not happen by chance.
class StringSeen : public NonRefCountedObj {
 public:
  static StringSeen* createNewObject(int expectedCount);

  bool addString(const StringBuffer& s);  // false when it was there already
  bool containsSb(const StringBuffer& s) const;
  bool contains(const char* s) const;
  void removeString(const StringBuffer& s);

 private:
  std::unordered_set<uint64_t> m_seen;
};

}  // namespace tolvane
