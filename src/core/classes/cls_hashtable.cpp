/*
 * Keeps texts in a hash map that is made when first needed, and an estimate of the memory they
 * take. Public methods take the object's lock; writers then go through map(), which creates the
 * map, while lookups test m_map and treat null as an empty table. Numbers are stored as decimal
 * text, so AddInt and AddStr share one way in, add.
 */
#include "core/classes/cls_hashtable.h"

#include <algorithm>
#include <new>
#include <string>
#include <utility>
#include <vector>

#include "core/classes/cls_string_builder.h"
#include "core/classes/cls_string_table.h"
#include "core/lists/arrays.h"
#include "core/string/cstring.h"
#include "core/string/number_text.h"
#include "core/string/string_buffer.h"
#include "text/content_coding.h"

namespace tolvane {

ClsHashtable* ClsHashtable::createNew() { return new (std::nothrow) ClsHashtable; }

// Needs the lock, or two threads could each create a map. The bucket count is used only at this
// moment, so a later change to it needs a new map.
_qxHashMap& ClsHashtable::map() {
  if (!m_map) m_map = std::make_unique<_qxHashMap>(m_bucketCount);
  return *m_map;
}

// What an entry takes beside its texts.
static constexpr int64_t kBytesPerEntry = sizeof(StringBuffer) + 96;

bool ClsHashtable::add(const char* key, const char* value) {
  // A known key keeps its entry and only the difference in size is counted: 5 bytes replaced by 8
  // add 3. The size is read again after the append, so the count also holds if that fails and
  // leaves the value empty.
  if (auto* old = static_cast<StringBuffer*>(map().lookup(key))) {
    const int64_t oldSize = old->getSize();
    old->clear();
    const bool ok = old->append(value);
    countBytes(old->getSize() - oldSize);
    return ok;
  }
  if (!map().insertString(key, value)) return false;
  countBytes(kBytesPerEntry + int64_t(safeStrlen(key) + safeStrlen(value)));
  return true;
}

bool ClsHashtable::AddStr(const XString& key, const XString& value) {
  const CritSecExitor lock(this);
  return add(key.getUtf8(), value.getUtf8());
}

bool ClsHashtable::AddInt(const XString& key, int64_t value) {
  const CritSecExitor lock(this);
  return add(key.getUtf8(), std::to_string(value).c_str());
}

bool ClsHashtable::AddQueryParams(const XString& queryParams) {
  ExtPtrArraySb params;
  params.ownsObjects = true;
  if (!queryParams.getUtf8Sb().split(params, '&', true, true)) return false;
  // All pairs are decoded before the first is added, so a parameter refused below leaves the table
  // as it was.
  std::vector<std::pair<std::string, std::string>> pairs;
  for (int i = 0; i < params.getSize(); ++i) {
    const std::string_view param = params.sbAt(i)->view();
    // For `a=1` this is 1 and the value starts at 2. Without an equals sign, as in `flag`, it is
    // the length 4, so the key is the whole text and the value is empty. Decoding comes after the
    // cut, so an encoded `%3D` or `%26` stays inside its text.
    const size_t equals = std::min(param.find('='), param.size());
    StringBuffer key(param.substr(0, equals)), value(param.substr(std::min(equals + 1, param.size())));
    ContentCoding::urlDecodeSb(key);
    ContentCoding::urlDecodeSb(value);
    // No text of the table can hold it.
    if (key.containsChar('\0') || value.containsChar('\0')) return false;
    pairs.emplace_back(key.view(), value.view());
  }
  const CritSecExitor lock(this);
  return std::ranges::all_of(pairs, [this](const auto& pair) { return add(pair.first.c_str(), pair.second.c_str()); });
}

bool ClsHashtable::Contains(const XString& key) {
  const CritSecExitor lock(this);
  return m_map && m_map->contains(key.getUtf8());
}

bool ClsHashtable::ContainsIntKey(int64_t key) {
  const CritSecExitor lock(this);
  // The number 7 is looked up as the text `7`, so it finds that key from AddStr too, but not `07`.
  return m_map && m_map->contains(std::to_string(key).c_str());
}

int64_t ClsHashtable::LookupInt(const XString& key) {
  const CritSecExitor lock(this);
  StringBuffer value;
  // A missing key gives 0, just as a stored 0 does; Contains tells them apart.
  return m_map && m_map->lookupString(key.getUtf8(), value) ? wholePartOf(value.getString()) : 0;
}

bool ClsHashtable::LookupStr(const XString& key, XString& out) {
  const CritSecExitor lock(this);
  return m_map && m_map->lookupString(key.getUtf8(), out.getUtf8Sb_rw());
}

bool ClsHashtable::Remove(const XString& key) {
  const CritSecExitor lock(this);
  const auto* value = m_map ? static_cast<const StringBuffer*>(m_map->lookup(key.getUtf8())) : nullptr;
  if (!value) return false;
  // Takes off what add counted, and does so before the removal, while the value can still be
  // measured.
  countBytes(-(kBytesPerEntry + int64_t(key.getSizeUtf8()) + value->getSize()));
  return m_map->remove(key.getUtf8());
}

bool ClsHashtable::Clear() {
  const CritSecExitor lock(this);
  if (m_map) m_map->clearAll();
  m_heapBytes = 0;
  return true;
}

bool ClsHashtable::ClearWithNewCapacity(int32_t capacity) {
  const CritSecExitor lock(this);
  m_bucketCount = static_cast<uint32_t>(std::max(capacity, 0));
  m_map.reset();
  m_heapBytes = 0;
  map();
  return true;
}

bool ClsHashtable::GetKeys(ClsStringTable* out) {
  const CritSecExitor lock(this);
  return m_map && out->appendKeys(*m_map);
}

bool ClsHashtable::ToXmlSb(ClsStringBuilder* out) {
  XString xml;
  {
    const CritSecExitor lock(this);
    // The lock ends with this block, so it isn't held while the other object is called.
    if (!map().toXml(xml)) return false;
  }
  return out->Append(xml);
}

bool ClsHashtable::AddFromXmlSb(ClsStringBuilder* xml) {
  XString text;
  LogNull log;
  if (!xml->GetAsString(text)) return false;
  const CritSecExitor lock(this);
  const uint32_t before = map().getCount();
  const bool ok = map().addFromXml(text.getUtf8Sb(), log);
  // Estimates the texts of the new entries by the size of the whole XML. It counts even when the
  // call fails, since some entries may have been added by then.
  if (const int64_t added = map().getCount() - before) countBytes(added * kBytesPerEntry + text.getSizeUtf8());
  return ok;
}

}  // namespace tolvane
