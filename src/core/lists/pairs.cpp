#include "core/lists/pairs.h"

#include <cstring>
#include <new>

#include "core/string/cstring.h"

namespace tolvane {

// ---- one pair ----

static StringBuffer* newUnlessEmpty(const char* text) { return text && *text ? new StringBuffer(text) : nullptr; }

StringPair::StringPair(const char* key, const char* value)
    : m_key(newUnlessEmpty(key)), m_value(newUnlessEmpty(value)) {}

StringPair* StringPair::createNewObject(const char* key, const char* value) {
  try {
    return new StringPair(key, value);
  } catch (const std::bad_alloc&) {
    return nullptr;
  }
}

static int indexOfKey(const ExtPtrArray& pairs, const char* key) {
  for (int i = 0; key && i < pairs.getSize(); ++i) {
    auto* pair = static_cast<StringPair*>(pairs.elementAt(i));
    if (pair && std::strcmp(pair->getKey(), key) == 0) return i;
  }
  return -1;
}

// ---- parameters ----

int _qxParamSet::indexOfName(const char* name) const { return indexOfKey(m_pairs, name); }

bool _qxParamSet::getParamByIndex(int index, StringBuffer& name, StringBuffer& value) const {
  StringPair* pair = pairAt(index);
  return pair && name.append(pair->getKey()) && value.append(pair->getValue());
}

bool _qxParamSet::getParamValue(const char* name, StringBuffer& value) const {
  StringPair* pair = pairAt(indexOfName(name));
  return pair && value.append(pair->getValue());
}

bool _qxParamSet::addParam(const char* name, const char* value, bool allowDuplicates) {
  if (!name) return false;
  std::unique_ptr<StringPair> pair(StringPair::createNewObject(name, value));  // name may lie in a pair that goes
  if (!pair) return false;
  if (!allowDuplicates) removeParam(pair->getKey(), true);
  return m_pairs.appendObject(pair.get()) && pair.release();
}

bool _qxParamSet::removeParam(const char* name, bool all) {
  if (!name) return false;
  for (int i = 0; i < m_pairs.getSize();) {
    StringPair* pair = pairAt(i);
    if (!pair || std::strcmp(pair->getKey(), name) != 0) {
      ++i;
      continue;
    }
    TolvaneObject::deleteObject(m_pairs.removeAt(i));
    if (!all) break;
  }
  return true;
}

bool _qxParamSet::copyFrom(const _qxParamSet& other) {
  if (this == &other) return true;
  clearAllParams();
  for (int i = 0; i < other.getNumParams(); ++i) {
    StringPair* pair = other.pairAt(i);
    if (pair && !addParam(pair->getKey(), pair->getValue(), true)) return false;
  }
  return true;
}

enum { kNamesAscending = 10, kNamesDescending = 11 };

void _qxParamSet::sortByName(bool ascending) { m_pairs.sortWith(ascending ? kNamesAscending : kNamesDescending, this); }

int _qxParamSet::qsortCompare(int mode, const void* a, const void* b) {
  if (!a || !b || (mode != kNamesAscending && mode != kNamesDescending)) return 0;
  auto* first = static_cast<const StringPair*>(*static_cast<TolvaneObject* const*>(a));
  auto* second = static_cast<const StringPair*>(*static_cast<TolvaneObject* const*>(b));
  if (!first || !second) return 0;
  int order = safeStrcmp(first->getKey(), second->getKey());
  return mode == kNamesAscending ? order : -order;
}

}  // namespace tolvane
