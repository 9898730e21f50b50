#include "core/object/object.h"

#include <cstdlib>

namespace tolvane {

void TolvaneObject::deleteObject(TolvaneObject* obj) {
  if (!obj) return;
  if (!obj->isValidObject()) return badObjectHook(0);
  delete obj;
}

static std::atomic<uint64_t> nextObjectId{100};

TolvaneObjectWithId::TolvaneObjectWithId() : m_objectId(nextObjectId.fetch_add(1, std::memory_order_relaxed)) {
  if (m_objectId == 0) m_objectId = 1;
}

TolvaneObjectWithId::~TolvaneObjectWithId() { m_objectId = 0; }

RefCountedObject::~RefCountedObject() {
  if (m_refTag == kAlive && m_refCount == 0)
    m_refTag = 0;
  else
    badObjectHook(0);
}

void RefCountedObject::incRefCount() {
  if (m_refTag != kAlive) return badObjectHook(0);
  m_refCount.fetch_add(1, std::memory_order_relaxed);
}

int RefCountedObject::decRefCount() {
  if (m_refTag != kAlive) {
    badObjectHook(0);
    return 0;
  }
  int32_t count = m_refCount.load(std::memory_order_relaxed);
  do {
    if (count < 1) {
      badObjectHook(0);
      return 0;
    }
  } while (!m_refCount.compare_exchange_weak(count, count - 1, std::memory_order_acq_rel, std::memory_order_relaxed));
  if (count == 1) delete this;
  return count - 1;
}

int RefCountedObject::getRefCount() const {
  if (m_refTag != kAlive) {
    badObjectHook(0);
    return 0;
  }
  return m_refCount.load(std::memory_order_relaxed);
}

}  // namespace tolvane
