#include "core/hash_map.h"

#include <algorithm>
#include <memory>
#include <new>
#include <utility>

#include "core/arrays.h"
#include "core/grow.h"
#include "core/pairs.h"
#include "core/string_buffer.h"
#include "core/string_table.h"

namespace tolvane {

_qxHashMap::_qxHashMap(uint32_t bucketCount) : m_bucketCount(bucketCount == 0 ? 521 : std::max(bucketCount, 101u)) {}

_qxHashMap::~_qxHashMap() { clearAll(); }

_qxHashMap* _qxHashMap::createNewObject(uint32_t bucketCount) { return new (std::nothrow) _qxHashMap(bucketCount); }

// ---- keys ----

bool _qxHashMap::insertKey(std::string_view key, TolvaneObject* value) {
  TolvaneObject* old = nullptr;
  bool ok = tryToGrow([&] {
    auto [item, isNew] = m_items.try_emplace(std::string(key), Value{value, m_nextAge});
    m_nextAge += isNew;
    old = std::exchange(item->second.object, value);
  });
  if (old != value) TolvaneObject::deleteObject(old);
  return ok;
}

bool _qxHashMap::insert(const char* key, TolvaneObject* value) { return key && insertKey(key, value); }
bool _qxHashMap::insertSb(const StringBuffer& key, TolvaneObject* value) { return insertKey(key.view(), value); }

bool _qxHashMap::insertString(const char* key, const char* value) {
  std::unique_ptr<StringBuffer> sb(StringBuffer::newSbFromStr(value));
  return sb && insert(key, sb.get()) && sb.release();
}

TolvaneObject* _qxHashMap::find(std::string_view key) const {
  auto found = m_items.find(key);
  return found == m_items.end() ? nullptr : found->second.object;
}

TolvaneObject* _qxHashMap::lookup(const char* key) const { return key ? find(key) : nullptr; }
TolvaneObject* _qxHashMap::lookupSb(const StringBuffer& key) const { return find(key.view()); }
bool _qxHashMap::contains(const char* key) const { return key && m_items.find(std::string_view(key)) != m_items.end(); }
bool _qxHashMap::containsSb(const StringBuffer& key) const { return m_items.find(key.view()) != m_items.end(); }

bool _qxHashMap::lookupString(const char* key, StringBuffer& out) const {
  auto* value = static_cast<StringBuffer*>(lookup(key));
  if (value) return out.setStringSb(*value);
  out.clearKeepCapacity();
  return false;
}

bool _qxHashMap::removeKey(std::string_view key) {
  auto found = m_items.find(key);
  if (found == m_items.end()) return false;
  TolvaneObject* value = found->second.object;
  m_items.erase(found);
  TolvaneObject::deleteObject(value);
  return true;
}

bool _qxHashMap::remove(const char* key) { return key && removeKey(key); }
bool _qxHashMap::removeSb(const StringBuffer& key) { return removeKey(key.view()); }

void _qxHashMap::clearAll() {
  Items items;
  items.swap(m_items);  // the destructor of a value may look into this map
  for (auto& item : items) TolvaneObject::deleteObject(item.second.object);
}

// ---- listings ----

// The hash that decides the order of listings. Bytes from 0x80 on count as negative numbers.
static uint32_t keyHash(std::string_view key) {
  uint32_t h = 5381;
  for (char c : key) h = h * 33 + uint32_t(int32_t(static_cast<signed char>(c)));
  return h;
}

bool _qxHashMap::list(std::vector<Listed>& items) const {
  struct Place {
    uint32_t bucket;
    const Items::value_type* item;
  };
  return tryToGrow([&] {
    std::vector<Place> places;
    places.reserve(m_items.size());
    items.reserve(m_items.size());
    for (auto& item : m_items) places.push_back({keyHash(item.first) % m_bucketCount, &item});
    std::sort(places.begin(), places.end(), [](const Place& a, const Place& b) {
      return a.bucket != b.bucket ? a.bucket < b.bucket : a.item->second.age > b.item->second.age;
    });
    for (const Place& place : places)
      items.push_back({place.item->first, static_cast<const StringBuffer*>(place.item->second.object)});
  });
}

bool _qxHashMap::exportKeysToStringTable(_qxStringTable& table) const {
  std::vector<Listed> items;
  if (!list(items)) return false;
  for (auto& [key, value] : items)
    if (!table.appendToTable(false, StringBuffer(key))) return false;
  return true;
}

bool _qxHashMap::exportKeysAndValues(ExtPtrArraySb& keys, ExtPtrArraySb& values) const {
  std::vector<Listed> items;
  if (!list(items)) return false;
  for (auto& [key, value] : items)
    if (!value || !keys.appendString(key.c_str()) || !values.appendString(value->getString())) return false;
  return true;
}

bool _qxHashMap::exportToPairArray(ExtPtrArray& pairs) const {
  std::vector<Listed> items;
  if (!list(items)) return false;
  for (auto& [key, value] : items) {
    if (!value) return false;
    std::unique_ptr<StringPair> pair(StringPair::createNewObject(key.c_str(), value->getString()));
    if (!pair || !pairs.appendObject(pair.get())) return false;
    pair.release();
  }
  return true;
}

// ---- fingerprints ----

static uint64_t fingerprint(std::string_view text) { return std::hash<std::string_view>()(text); }

StringSeen* StringSeen::createNewObject(int expectedCount) {
  std::unique_ptr<StringSeen> seen(new (std::nothrow) StringSeen);
  bool ok = seen && tryToGrow([&] { seen->m_seen.reserve(size_t(std::max(expectedCount, 0))); });
  return ok ? seen.release() : nullptr;
}

bool StringSeen::addString(const StringBuffer& s) {
  bool added = false;
  return tryToGrow([&] { added = m_seen.insert(fingerprint(s.view())).second; }) && added;
}

bool StringSeen::containsSb(const StringBuffer& s) const { return m_seen.count(fingerprint(s.view())) > 0; }
bool StringSeen::contains(const char* s) const { return s && m_seen.count(fingerprint(s)) > 0; }
void StringSeen::removeString(const StringBuffer& s) { m_seen.erase(fingerprint(s.view())); }

}  // namespace tolvane
