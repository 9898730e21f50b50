// The public class Hashtable: texts under case-sensitive keys. Any thread may call it.
#pragma once
#include <memory>

#include "core/call/cls_base.h"
#include "core/lists/hash_map.h"
#include "core/string/xstring.h"

namespace tolvane {

class ClsStringBuilder;
class ClsStringTable;

/// Texts or numbers under keys.
class ClsHashtable : public ClsBase {
 public:
  static ClsHashtable* createNew();  // null when memory runs out

  /// Stores a number under a key.
  bool AddInt(const XString& key, int64_t value);
  /// Adds keys and values from a text such as `a=1&b=x%20y`.
  bool AddQueryParams(const XString& queryParams);
  /// Stores a text under a key.
  bool AddStr(const XString& key, const XString& value);
  /// Whether there is such a key.
  bool Contains(const XString& key);
  /// Whether there is this number as a key.
  bool ContainsIntKey(int64_t key);
  /// The number under a key.
  int64_t LookupInt(const XString& key);
  /// The text under a key.
  bool LookupStr(const XString& key, XString& out);
  /// Removes a key.
  bool Remove(const XString& key);
  /// Removes all keys.
  bool Clear();
  /// Removes all keys and makes room for so many.
  bool ClearWithNewCapacity(int32_t capacity);

  /// Appends all keys to a list, in no order.
  bool GetKeys(ClsStringTable* out);
  /// Appends all of it to a `StringBuilder`, as XML.
  bool ToXmlSb(ClsStringBuilder* out);
  /// Adds what `ToXmlSb` has written.
  bool AddFromXmlSb(ClsStringBuilder* xml);

  int64_t heapBytes() const override { return m_heapBytes; }

  // Calls the function with the map, which may be null, under the lock. For other classes that look up many names.
  template <class Use>
  auto withMap(Use use) {
    const CritSecExitor lock(this);
    return use(static_cast<const _qxHashMap*>(m_map.get()));
  }

 private:
  _qxHashMap& map();
  bool add(const char* key, const char* value);
  void countBytes(int64_t change) { m_heapBytes.store(m_heapBytes + change, std::memory_order_relaxed); }
  uint32_t m_bucketCount = 521;
  std::unique_ptr<_qxHashMap> m_map;
  std::atomic<int64_t> m_heapBytes{0};
};

}  // namespace tolvane
