#include "core/object/object.h"

#include <cstdlib>
#include <new>

namespace tolvane {

void TolvaneObject::deleteObject(TolvaneObject* obj) {
  if (!obj) return;
  if (!obj->isValidObject()) return badObjectHook(0);
  delete obj;
}

NonRefCountedObj* NonRefCountedObj::createNewObject() { return new (std::nothrow) NonRefCountedObj; }

static std::atomic<uint64_t> nextObjectId{100};

TolvaneObjectWithId::TolvaneObjectWithId() : m_objectId(nextObjectId.fetch_add(1, std::memory_order_relaxed)) {
  if (m_objectId == 0) m_objectId = 1;
}

TolvaneObjectWithId::~TolvaneObjectWithId() { m_objectId = 0; }

TolvaneInt* TolvaneInt::createNewObject(uint32_t value) { return new (std::nothrow) TolvaneInt(value); }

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

RefCountedObjectOwner::RefCountedObjectOwner(RefCountedObject* obj) : m_obj(obj) {
  if (m_obj) m_obj->incRefCount();
}

RefCountedObjectOwner::~RefCountedObjectOwner() {
  if (m_obj) m_obj->decRefCount();
  m_obj = nullptr;
}

RefCountedObjectOwner* RefCountedObjectOwner::createNewObject(RefCountedObject* obj) {
  auto* owner = new (std::nothrow) RefCountedObjectOwner;
  if (owner) owner->m_obj = obj;
  return owner;
}

_qxWeakPtr* _qxWeakPtr::createNewObject(void* target) {
  auto* weak = new (std::nothrow) _qxWeakPtr(target);
  if (weak) weak->incRefCount();
  return weak;
}

_qxWeakPtr::~_qxWeakPtr() { setPointer(nullptr); }

void* _qxWeakPtr::lockPointer() {
  if (!enterCriticalSection()) return nullptr;
  void* target = m_target;
  if (!target) leaveCriticalSection();
  return target;
}

void _qxWeakPtr::setPointer(void* target) {
  CritSecExitor lock(this);
  m_target = target;
}

ObjectOwner::~ObjectOwner() {
  TolvaneObject::deleteObject(m_obj);
  m_obj = nullptr;
}

Utf8StringOwner::~Utf8StringOwner() {
  free(m_str);
  m_str = nullptr;
}

ByteArrayOwner::~ByteArrayOwner() {
  free(m_bytes);
  m_bytes = nullptr;
}

}  // namespace tolvane
