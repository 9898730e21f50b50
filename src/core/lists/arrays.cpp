#include "core/lists/arrays.h"

#include <stdlib.h>

#include <algorithm>
#include <new>

#include "core/bytes/grow.h"

namespace tolvane {

// ---- sorting ----

void qsortWithSorter(void* base, uint32_t count, uint32_t width, int mode, TolvaneQSorter* sorter) {
  if (!base || !sorter || count < 2) return;
  struct Order {
    TolvaneQSorter* sorter;
    int mode;
  } order{sorter, mode};
  // Some sorters do not give a consistent order, which std::sort does not survive.
  qsort_r(
      base, count, width,
      [](const void* a, const void* b, void* context) {
        auto* order = static_cast<Order*>(context);
        return order->sorter->qsortCompare(order->mode, a, b);
      },
      &order);
}

// ---- pointers to objects ----

static bool isNullOrValid(const TolvaneObject* obj) { return !obj || obj->isValidObject(); }

ExtPtrArray::~ExtPtrArray() {
  if (ownsObjects && !borrowed) deleteAll();
}

ExtPtrArray* ExtPtrArray::createNewObject() { return new (std::nothrow) ExtPtrArray; }

TolvaneObject* ExtPtrArray::elementAt(int index) const {
  TolvaneObject* obj = index >= 0 && index < getSize() ? m_items[size_t(index)] : nullptr;
  return isNullOrValid(obj) ? obj : nullptr;
}

bool ExtPtrArray::appendObject(TolvaneObject* obj) {
  return isNullOrValid(obj) && tryToGrow([&] { m_items.push_back(obj); });
}

bool ExtPtrArray::insertAt(int index, TolvaneObject* obj) {
  index = std::clamp(index, 0, getSize());
  return isNullOrValid(obj) && tryToGrow([&] { m_items.insert(m_items.begin() + index, obj); });
}

bool ExtPtrArray::setAt(int index, TolvaneObject* obj) {
  if (index < 0 || !isNullOrValid(obj)) return false;
  if (index >= getSize() && !tryToGrow([&] { m_items.resize(size_t(index) + 1); })) return false;
  m_items[size_t(index)] = obj;
  return true;
}

TolvaneObject* ExtPtrArray::removeAt(int index) {
  if (index < 0 || index >= getSize()) return nullptr;
  TolvaneObject*& slot = m_items[size_t(index)];
  if (!isNullOrValid(slot)) {
    badObjectHook(0);
    slot = nullptr;
    return nullptr;
  }
  TolvaneObject* obj = slot;
  m_items.erase(m_items.begin() + index);
  return obj;
}

void ExtPtrArray::removeFirstN(int n) {
  if (n > 0) m_items.erase(m_items.begin(), m_items.begin() + std::min(n, getSize()));
}

void ExtPtrArray::setNullAt(int index) {
  if (index >= 0 && index < getSize()) m_items[size_t(index)] = nullptr;
}

void ExtPtrArray::deleteAll() {
  if (!borrowed) {
    for (TolvaneObject*& slot : m_items) {
      TolvaneObject* obj = slot;
      slot = nullptr;  // the element's destructor may look into this list
      TolvaneObject::deleteObject(obj);
    }
  }
  m_items.clear();
}

bool ExtPtrArray::swap(int i, int j) {
  if (i == j && i >= 0) return true;
  if (i < 0 || j < 0 || i >= getSize() || j >= getSize()) return false;
  std::swap(m_items[size_t(i)], m_items[size_t(j)]);
  return true;
}

void ExtPtrArray::trimTrailingNulls() {
  while (!m_items.empty() && !m_items.back()) m_items.pop_back();
}

bool ExtPtrArray::moveAllFrom(ExtPtrArray& src) {
  if (this == &src) return true;
  std::erase_if(src.m_items, [](TolvaneObject* obj) { return !obj || !obj->isValidObject(); });
  if (!tryToGrow([&] { m_items.insert(m_items.end(), src.m_items.begin(), src.m_items.end()); })) return false;
  src.m_items.clear();
  borrowed = src.borrowed;
  return true;
}

void ExtPtrArray::sortWith(int mode, TolvaneQSorter* sorter) {
  qsortWithSorter(m_items.data(), uint32_t(m_items.size()), sizeof(TolvaneObject*), mode, sorter);
}

// ---- references to shared objects ----

ExtPtrArrayRc::~ExtPtrArrayRc() { releaseAll(); }

bool ExtPtrArrayRc::appendRefCounted(RefCountedObject* obj) {
  CritSecExitor lock(optLock());
  return obj && tryToGrow([&] { m_items.push_back(obj); });
}

int ExtPtrArrayRc::getSize() const {
  CritSecExitor lock(optLock());
  return int(m_items.size());
}

RefCountedObject* ExtPtrArrayRc::elementAt(int index) const {
  CritSecExitor lock(optLock());
  return index >= 0 && size_t(index) < m_items.size() ? m_items[size_t(index)] : nullptr;
}

RefCountedObject* ExtPtrArrayRc::removeAtKeepRef(int index) {
  CritSecExitor lock(optLock());
  if (index < 0 || size_t(index) >= m_items.size()) return nullptr;
  RefCountedObject* obj = m_items[size_t(index)];
  m_items.erase(m_items.begin() + index);
  return obj;
}

RefCountedObject* ExtPtrArrayRc::replaceAt(int index, RefCountedObject* obj) {
  CritSecExitor lock(optLock());
  if (index < 0) return nullptr;
  if (size_t(index) >= m_items.size() && !tryToGrow([&] { m_items.resize(size_t(index) + 1); })) return nullptr;
  std::swap(m_items[size_t(index)], obj);
  return obj;
}

void ExtPtrArrayRc::releaseAll() {
  std::vector<RefCountedObject*> items;
  {
    CritSecExitor lock(optLock());
    items.swap(m_items);
  }
  for (RefCountedObject* obj : items)  // without the lock: a last reference runs a destructor
    if (obj) obj->decRefCount();
}

bool ExtPtrArrayRc::transferTo(ExtPtrArrayRc& dest) {
  CritSecExitor lock(optLock());
  if (this == &dest) return true;
  if (!tryToGrow([&] { dest.m_items.insert(dest.m_items.end(), m_items.begin(), m_items.end()); })) return false;
  m_items.clear();
  return true;
}

void ExtPtrArrayRc::trimTrailingNulls() {
  while (!m_items.empty() && !m_items.back()) m_items.pop_back();
}

// ---- integers ----

ExtIntArray* ExtIntArray::createNewObject() { return new (std::nothrow) ExtIntArray; }

bool ExtIntArray::initCapacity(int capacity, int) {
  return tryToGrow([&] { m_values.reserve(size_t(std::max(capacity, 2))); });
}

int ExtIntArray::indexOfFrom(int v, int start) const {
  for (int i = std::max(start, 0); i < getSize(); ++i)
    if (m_values[size_t(i)] == v) return i;
  return -1;
}

bool ExtIntArray::append(int v) {
  return tryToGrow([&] { m_values.push_back(v); });
}

bool ExtIntArray::appendAll(const ExtIntArray& other) {
  const size_t n = other.m_values.size();  // other may be this list
  if (!tryToGrow([&] { m_values.resize(m_values.size() + n); })) return false;
  std::copy_n(other.m_values.begin(), n, m_values.end() - ptrdiff_t(n));
  return true;
}

bool ExtIntArray::copyFrom(const ExtIntArray& other) {
  return tryToGrow([&] { m_values = other.m_values; });
}

bool ExtIntArray::padTo(int index) {
  return index >= 0 && (index < getSize() || tryToGrow([&] { m_values.resize(size_t(index) + 1); }));
}

bool ExtIntArray::setAt(int index, int v) {
  if (!padTo(index)) return false;
  m_values[size_t(index)] = v;
  return true;
}

bool ExtIntArray::addAt(int index, int delta) {
  if (!padTo(index)) return false;
  int32_t& value = m_values[size_t(index)];
  value = int32_t(uint32_t(value) + uint32_t(delta));
  return true;
}

int ExtIntArray::pop() {
  if (m_values.empty()) return 0;
  int v = m_values.back();
  m_values.pop_back();
  return v;
}

void ExtIntArray::removeAt(int index) {
  if (index >= 0 && index < getSize()) m_values.erase(m_values.begin() + index);
}

void ExtIntArray::removeAllOf(int v) { std::erase(m_values, v); }

}  // namespace tolvane
