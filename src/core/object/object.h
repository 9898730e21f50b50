// The two roots of all internal objects, and the small holders that release what they hold at the end of a scope.
// A TolvaneObject has one owner; a RefCountedObject is shared, and any thread may take or drop a reference to it.
#pragma once

#include <atomic>
#include <cstdint>

#include "core/object/locks.h"

namespace tolvane {

class ClsBase;
class StringBuffer;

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

class NonRefCountedObj : public TolvaneObject {
 public:
  // A bare object, for maps in which only the presence of a key matters.
  static NonRefCountedObj* createNewObject();
};

// An object with a number of its own in this process, from 100 on.
class TolvaneObjectWithId : public NonRefCountedObj {
 public:
  TolvaneObjectWithId();
  ~TolvaneObjectWithId() override;
  uint64_t getObjectId() const { return m_objectId; }

 private:
  volatile uint64_t m_objectId;
};

class TolvaneInt : public NonRefCountedObj {
 public:
  explicit TolvaneInt(uint32_t value) : m_value(value) {}
  static TolvaneInt* createNewObject(uint32_t value);

  uint32_t m_value;
};

// Starts with a count of 0: whoever creates the object takes the first reference. The count changes without the lock.
class RefCountedObject : public TolvaneCritSec {
 public:
  RefCountedObject() = default;
  ~RefCountedObject() override;

  void incRefCount();
  int decRefCount();  // the new count; at 0 the object is gone
  int getRefCount() const;
  bool isValidRefCounted() const { return m_refTag == kAlive; }

 private:
  static constexpr uint32_t kAlive = 0xC64D29EA;
  std::atomic<int32_t> m_refCount{0};
  volatile uint32_t m_refTag = kAlive;
};

// One counted reference in the form of a single-owner object, so that object lists can hold it.
class RefCountedObjectOwner : public NonRefCountedObj {
 public:
  RefCountedObjectOwner() = default;
  explicit RefCountedObjectOwner(RefCountedObject* obj);  // takes a reference of its own
  ~RefCountedObjectOwner() override;
  static RefCountedObjectOwner* createNewObject(RefCountedObject* obj);  // adopts the caller's reference

  RefCountedObject* m_obj = nullptr;
};

// A way to an object that may go away. The object's owner calls setPointer(nullptr) before that.
class _qxWeakPtr : public RefCountedObject {
 public:
  static _qxWeakPtr* createNewObject(void* target);  // with one reference, the caller's
  ~_qxWeakPtr() override;

  // Null, or the target with the lock held: use the target, then call leaveCriticalSection().
  void* lockPointer();
  void setPointer(void* target);  // waits while another thread uses the target

 private:
  explicit _qxWeakPtr(void* target) : m_target(target) {}
  void* m_target;
};

class ObjectOwner {
 public:
  ObjectOwner() = default;
  ObjectOwner(const ObjectOwner&) = delete;
  ObjectOwner& operator=(const ObjectOwner&) = delete;
  virtual ~ObjectOwner();

  TolvaneObject* m_obj = nullptr;
};

// Holds one reference to a public object. Include the object's own header where the holder is used.
template <class Public>
class PublicObjectOwner {
 public:
  PublicObjectOwner() = default;
  PublicObjectOwner(const PublicObjectOwner&) = delete;
  PublicObjectOwner& operator=(const PublicObjectOwner&) = delete;
  virtual ~PublicObjectOwner() {
    if (m_obj) m_obj->decRefCount();
    m_obj = nullptr;
  }

  Public* m_obj = nullptr;
};
using _clsOwner = PublicObjectOwner<ClsBase>;

// A text in a block of its own (malloc), ending in NUL.
class Utf8StringOwner {
 public:
  Utf8StringOwner() = default;
  Utf8StringOwner(const Utf8StringOwner&) = delete;
  Utf8StringOwner& operator=(const Utf8StringOwner&) = delete;
  virtual ~Utf8StringOwner();

  void setFromSb(const StringBuffer& text);
  void takeSb(StringBuffer& text);  // takes over the memory of the text, which is empty afterwards

  char* m_str = nullptr;
};

// A block of bytes from malloc.
class ByteArrayOwner : public TolvaneObject {
 public:
  ByteArrayOwner() = default;
  explicit ByteArrayOwner(uint8_t* bytes) : m_bytes(bytes) {}
  ~ByteArrayOwner() override;

  uint8_t* m_bytes = nullptr;
};

// A flag that is true for the length of a scope.
class ResetToFalse {
 public:
  explicit ResetToFalse(bool* flag) : m_flag(flag) {
    if (m_flag) *m_flag = true;
  }
  ResetToFalse(const ResetToFalse&) = delete;
  ResetToFalse& operator=(const ResetToFalse&) = delete;
  virtual ~ResetToFalse() {
    if (m_flag) *m_flag = false;
  }

 private:
  bool* m_flag;
};

// The order in which a list of objects is sorted; a and b point at slots that hold pointers to the elements.
class TolvaneQSorter {
 public:
  // Texts (StringBuffer*) byte by byte: mode 1 ascending, mode 2 descending, others leave the order.
  virtual int qsortCompare(int mode, const void* a, const void* b);
  virtual ~TolvaneQSorter() = default;
};

}  // namespace tolvane
