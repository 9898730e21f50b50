// The two roots of all internal objects, and the small holders that release what they hold at the end of a scope.
// A TolvaneObject has one owner; a RefCountedObject is shared, and any thread may take or drop a reference to it.
#pragma once

#include <atomic>
#include <cstdint>

#include "core/object/locks.h"

namespace tolvane {

class TolvaneObject {
 public:
  TolvaneObject() = default;
  TolvaneObject(const TolvaneObject&) = delete;
  TolvaneObject& operator=(const TolvaneObject&) = delete;
  virtual ~TolvaneObject() { m_objectTag = 0; }

  virtual uint32_t getAllocatedSize() { return 0; }  // bytes that the object holds on the heap

  bool isValidObject() const { return m_objectTag == kAlive; }
  static void deleteObject(TolvaneObject* obj);  // null and invalid objects are left alone

 private:
  static constexpr uint32_t kAlive = 0x62CB09E3;
  volatile uint32_t m_objectTag = kAlive;
};

class NonRefCountedObj : public TolvaneObject {};

// An object with a number of its own in this process, from 100 on.
class TolvaneObjectWithId : public NonRefCountedObj {
 public:
  TolvaneObjectWithId();
  ~TolvaneObjectWithId() override;
  uint64_t getObjectId() const { return m_objectId; }

 private:
  volatile uint64_t m_objectId;
};

// Starts with a count of 0: whoever creates the object takes the first reference. The count changes without the lock.
class RefCountedObject : public TolvaneCritSec {
 public:
  RefCountedObject() = default;
  ~RefCountedObject() override;

  void incRefCount();
  int decRefCount();  // the new count; at 0 the object is gone
  int getRefCount() const;

 private:
  static constexpr uint32_t kAlive = 0xC64D29EA;
  std::atomic<int32_t> m_refCount{0};
  volatile uint32_t m_refTag = kAlive;
};

// The order in which a list of objects is sorted; a and b point at slots that hold pointers to the elements.
class TolvaneQSorter {
 public:
  // Texts (StringBuffer*) byte by byte: mode 1 ascending, mode 2 descending, others leave the order.
  virtual int qsortCompare(int mode, const void* a, const void* b);
  virtual ~TolvaneQSorter() = default;
};

}  // namespace tolvane
