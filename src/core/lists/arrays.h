// The lists of the module: pointers to objects, to texts, to shared objects, and integers. An index out of range gives
// null, 0 or false. Only ExtPtrArrayRc may be shared between threads, after enableLock().
#pragma once
#include <cstdint>
#include <vector>

#include "core/object/object.h"

namespace tolvane {

class LogBase;
class StringBuffer;
class XString;

// Sorts count elements of width bytes; the sorter gets pointers to two elements.
void qsortWithSorter(void* base, uint32_t count, uint32_t width, int mode, TolvaneQSorter* sorter);

class ExtPtrArray : public NonRefCountedObj {
 public:
  ExtPtrArray() = default;
  ~ExtPtrArray() override;
  static ExtPtrArray* createNewObject();

  bool ownsObjects = false;  // the destructor deletes the elements
  bool borrowed = false;     // the elements belong to somebody else: neither the destructor nor deleteAll deletes them

  int getSize() const { return int(m_items.size()); }
  TolvaneObject* elementAt(int index) const;
  TolvaneObject* lastElement() const { return elementAt(getSize() - 1); }

  // Null is a legal element. When these fail, the object stays the caller's.
  bool appendObject(TolvaneObject* obj);
  bool insertAt(int index, TolvaneObject* obj);  // the index is clamped
  bool setAt(int index, TolvaneObject* obj);     // does not delete the old element; fills a gap with nulls

  // What these take out is the caller's, whatever the flags say.
  TolvaneObject* removeAt(int index);
  TolvaneObject* pop() { return removeAt(getSize() - 1); }
  void removeFirstN(int n);
  void setNullAt(int index);
  void forgetAll() { m_items.clear(); }

  void deleteAll();
  bool swap(int i, int j);
  void trimTrailingNulls();
  bool moveAllFrom(ExtPtrArray& src);  // leaves out nulls, takes over the borrowed flag
  void sortWith(int mode, TolvaneQSorter* sorter);

 protected:
  std::vector<TolvaneObject*> m_items;
};

class ExtPtrArraySb : public ExtPtrArray {
 public:
  static ExtPtrArraySb* createNewObject();

  bool appendSb(StringBuffer* sb);
  bool appendString(const char* text);  // a copy
  StringBuffer* sbAt(int index) const;
  const char* getStringPtr(int index) const;
  bool getStringCopy(int index, StringBuffer& out) const;  // replaces what out holds

  bool containsString(const char* text) const;
  bool containsStr(const char* text, bool noCase) const;
  bool containsSubstring(const char* text, bool noCase) const;

  void deleteAllSbs() { deleteAll(); }
  void sortStrings(bool ascending);                              // by bytes
  bool splitAndAppend(const char* text, const char* delimiter);  // empty parts are left out
  void joinToXString(const char* separator, XString& out) const;
  bool popToXString(XString& out);  // deletes the element
  void logAll(LogBase& log, const char* tag) const;
};

class ExtPtrArrayXs : public ExtPtrArray {
 public:
  XString* xsAt(int index) const;
  bool containsUtf8(const char* text, bool noCase) const;
};

// Holds one reference for each element and drops it in the end. Adding takes over a reference of the caller's: call
// incRefCount() first to keep one.
class ExtPtrArrayRc : public OptThreadSafe {
 public:
  ExtPtrArrayRc() = default;
  ~ExtPtrArrayRc() override;

  bool appendRefCounted(RefCountedObject* obj);
  int getSize() const;
  RefCountedObject* elementAt(int index) const;                   // adds no reference
  RefCountedObject* removeAtKeepRef(int index);                   // with its reference
  RefCountedObject* replaceAt(int index, RefCountedObject* obj);  // the old one with its reference
  void releaseAll();
  bool transferTo(ExtPtrArrayRc& dest);  // to the end of dest, whose lock is not taken
  void trimTrailingNulls();

 private:
  std::vector<RefCountedObject*> m_items;
};

class ExtIntArray {
 public:
  ExtIntArray() = default;
  ExtIntArray(const ExtIntArray&) = delete;
  ExtIntArray& operator=(const ExtIntArray&) = delete;
  virtual ~ExtIntArray() = default;
  static ExtIntArray* createNewObject();
  bool initCapacity(int capacity, int increment);  // room for so many values; the list grows by itself after that

  int getSize() const { return int(m_values.size()); }
  int elementAt(int index) const { return uint32_t(index) < m_values.size() ? m_values[uint32_t(index)] : 0; }
  int lastElement() const { return m_values.empty() ? 0 : m_values.back(); }
  int firstIndexOf(int v) const { return indexOfFrom(v, 0); }  // -1 when absent
  int indexOfFrom(int v, int start) const;

  bool append(int v);
  bool appendAll(const ExtIntArray& other);
  bool copyFrom(const ExtIntArray& other);
  bool setAt(int index, int v);  // these two fill a gap with zeros
  bool addAt(int index, int delta);

  int pop();
  void removeAt(int index);
  void removeAllOf(int v);
  void clear() { m_values.clear(); }

  bool appendFromDelimited(const char* text, char delimiter);
  void toDelimitedText(StringBuffer& out, char delimiter) const;

 private:
  bool padTo(int index);
  std::vector<int32_t> m_values;
};

}  // namespace tolvane
