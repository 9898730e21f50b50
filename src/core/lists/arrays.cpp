#include "core/lists/arrays.h"

#include <stdlib.h>

#include <algorithm>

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

void ExtPtrArray::sortWith(int mode, TolvaneQSorter* sorter) {
  qsortWithSorter(m_items.data(), uint32_t(m_items.size()), sizeof(TolvaneObject*), mode, sorter);
}

// ---- integers ----

bool ExtIntArray::initCapacity(int capacity) {
  return tryToGrow([&] { m_values.reserve(size_t(std::max(capacity, 2))); });
}

bool ExtIntArray::append(int v) {
  return tryToGrow([&] { m_values.push_back(v); });
}

bool ExtIntArray::padTo(int index) {
  return index >= 0 && (index < getSize() || tryToGrow([&] { m_values.resize(size_t(index) + 1); }));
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

}  // namespace tolvane
