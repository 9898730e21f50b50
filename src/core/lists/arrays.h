// The lists of the module: pointers to objects, to texts, and integers. An index out of range gives null, 0 or false.
// One thread at a time may use a list.
#pragma once
#include <cstdint>
#include <vector>

#include "core/object/object.h"

namespace tolvane {

class StringBuffer;
class XString;

// Sorts count elements of width bytes; the sorter gets pointers to two elements.
void qsortWithSorter(void* base, uint32_t count, uint32_t width, int mode, TolvaneQSorter* sorter);

class ExtPtrArray : public NonRefCountedObj {
 public:
  ExtPtrArray() = default;
  ~ExtPtrArray() override;

  bool ownsObjects = false;  // the destructor deletes the elements
  bool borrowed = false;     // the elements belong to somebody else: neither the destructor nor deleteAll deletes them

  int getSize() const { return int(m_items.size()); }
  TolvaneObject* elementAt(int index) const;
  TolvaneObject* lastElement() const { return elementAt(getSize() - 1); }

  // Null is a legal element. When these fail, the object stays the caller's.
  bool appendObject(TolvaneObject* obj);
  bool insertAt(int index, TolvaneObject* obj);  // the index is clamped

  // What these take out is the caller's, whatever the flags say.
  TolvaneObject* removeAt(int index);

  void deleteAll();
  void sortWith(int mode, TolvaneQSorter* sorter);

 protected:
  std::vector<TolvaneObject*> m_items;
};

class ExtPtrArraySb : public ExtPtrArray {
 public:
  bool appendSb(StringBuffer* sb);
  bool appendString(const char* text);  // a copy
  StringBuffer* sbAt(int index) const;
  const char* getStringPtr(int index) const;

  bool containsString(const char* text) const;
  bool containsStr(const char* text, bool noCase) const;

  void deleteAllSbs() { deleteAll(); }
  bool splitAndAppend(const char* text, const char* delimiter);  // empty parts are left out
  void joinToXString(const char* separator, XString& out) const;
};

class ExtIntArray {
 public:
  ExtIntArray() = default;
  ExtIntArray(const ExtIntArray&) = delete;
  ExtIntArray& operator=(const ExtIntArray&) = delete;
  virtual ~ExtIntArray() = default;
  bool initCapacity(int capacity);  // room for so many values; the list grows by itself after that

  int getSize() const { return int(m_values.size()); }
  int elementAt(int index) const { return uint32_t(index) < m_values.size() ? m_values[uint32_t(index)] : 0; }
  int lastElement() const { return m_values.empty() ? 0 : m_values.back(); }

  bool append(int v);
  bool addAt(int index, int delta);

  int pop();
  void clear() { m_values.clear(); }

  bool appendFromDelimited(const char* text, char delimiter);
  void toDelimitedText(StringBuffer& out, char delimiter) const;

 private:
  bool padTo(int index);
  std::vector<int32_t> m_values;
};

}  // namespace tolvane
