#include "core/lists/hash_map.h"

#include <algorithm>
#include <memory>
#include <utility>

#include "core/bytes/grow.h"
#include "core/lists/arrays.h"
#include "core/lists/pairs.h"
#include "core/lists/string_table.h"
#include "core/string/string_buffer.h"

namespace tolvane {

_qxHashMap::_qxHashMap(uint32_t bucketCount) : m_bucketCount(bucketCount == 0 ? 521 : std::max(bucketCount, 101u)) {}

_qxHashMap::~_qxHashMap() { clearAll(); }

// ---- keys ----

static uint64_t slotWord(uint64_t hash, size_t index) { return hash >> 32 << 32 | (index + 1); }
static size_t indexIn(uint64_t word) { return uint32_t(word) - 1; }

uint64_t* _qxHashMap::findSlot(std::string_view key, uint64_t hash) const {
  return m_slots.find(hash,
                      [&](uint64_t word) { return word >> 32 == hash >> 32 && m_items[indexIn(word)].key == key; });
}

bool _qxHashMap::insertKey(std::string_view key, TolvaneObject* value) {
  const uint64_t hash = hashText(key);
  if (const uint64_t* slot = findSlot(key, hash)) {
    TolvaneObject* old = std::exchange(m_items[indexIn(*slot)].value, value);
    if (old != value) TolvaneObject::deleteObject(old);
    return true;
  }
  const size_t index = m_items.size();
  if (!m_slots.reserve(index + 1)) return false;  // first, so that no item stays without a slot
  if (!tryToGrow([&] { m_items.push_back({std::string(key), value, m_nextAge++}); })) return false;
  return m_slots.insert(slotWord(hash, index));
}

bool _qxHashMap::insert(const char* key, TolvaneObject* value) { return key && insertKey(key, value); }

bool _qxHashMap::insertString(const char* key, const char* value) {
  std::unique_ptr<StringBuffer> sb(StringBuffer::newSbFromStr(value));
  return sb && insert(key, sb.get()) && sb.release();
}

TolvaneObject* _qxHashMap::find(std::string_view key) const {
  const uint64_t* slot = findSlot(key);
  return slot ? m_items[indexIn(*slot)].value : nullptr;
}

TolvaneObject* _qxHashMap::lookup(const char* key) const { return key ? find(key) : nullptr; }
bool _qxHashMap::contains(const char* key) const { return key && findSlot(key); }

bool _qxHashMap::lookupString(const char* key, StringBuffer& out) const {
  auto* value = static_cast<StringBuffer*>(lookup(key));
  if (value) return out.setStringSb(*value);
  out.clearKeepCapacity();
  return false;
}

bool _qxHashMap::removeKey(std::string_view key) {
  uint64_t* slot = findSlot(key);
  if (!slot) return false;
  const size_t index = indexIn(*slot);
  TolvaneObject* value = m_items[index].value;
  m_slots.erase(slot);
  if (index + 1 < m_items.size()) {  // the last item fills the gap
    uint64_t* lastSlot = findSlot(m_items.back().key);
    *lastSlot = slotWord(*lastSlot, index);
    m_items[index] = std::move(m_items.back());
  }
  m_items.pop_back();
  TolvaneObject::deleteObject(value);
  return true;
}

bool _qxHashMap::remove(const char* key) { return key && removeKey(key); }

void _qxHashMap::clearAll() {
  m_slots = {};  // first: the destructor of a value may look into this map
  while (!m_items.empty()) {
    TolvaneObject* value = m_items.back().value;
    m_items.pop_back();
    TolvaneObject::deleteObject(value);
  }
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
    const Item* item;
  };
  return tryToGrow([&] {
    std::vector<Place> places;
    places.reserve(m_items.size());
    items.reserve(m_items.size());
    for (auto& item : m_items) places.push_back({keyHash(item.key) % m_bucketCount, &item});
    std::sort(places.begin(), places.end(), [](const Place& a, const Place& b) {
      return a.bucket != b.bucket ? a.bucket < b.bucket : a.item->age > b.item->age;
    });
    for (const Place& place : places)
      items.push_back({place.item->key, static_cast<const StringBuffer*>(place.item->value)});
  });
}

bool _qxHashMap::exportKeysToStringTable(_qxStringTable& table) const {
  std::vector<Listed> items;
  if (!list(items)) return false;
  for (auto& [key, value] : items)
    if (!table.appendToTable(true, StringBuffer(key))) return false;
  return true;
}

}  // namespace tolvane
