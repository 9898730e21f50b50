// The public class Hashtable: texts under case-sensitive keys. Any thread may call it.
#pragma once
#include <memory>

#include "core/call/cls_base.h"
#include "core/lists/hash_map.h"
#include "core/string/xstring.h"

namespace tolvane {

class ClsStringBuilder;
class ClsStringTable;

class ClsHashtable : public ClsBase {
 public:
  static ClsHashtable* createNew();  // null when memory runs out

  bool AddInt(const XString& key, int32_t value);
  bool AddQueryParams(const XString& queryParams);  // "a=1&b=x%20y"
  bool AddStr(const XString& key, const XString& value);
  bool Contains(const XString& key);
  bool ContainsIntKey(int32_t key);
  int32_t LookupInt(const XString& key);
  bool LookupStr(const XString& key, XString& out);
  bool Remove(const XString& key);
  bool Clear();
  bool ClearWithNewCapacity(int32_t capacity);

  // The order of the keys is that of the map's buckets. Before the first key was added there is no map, and no keys.
  bool GetKeys(ClsStringTable* out);
  bool ToXmlSb(ClsStringBuilder* out);  // appends
  bool AddFromXmlSb(ClsStringBuilder* xml);

  // Calls the function with the map, which may be null, under the lock. For other classes that look up many names.
  template <class Use>
  auto withMap(Use use) {
    const CritSecExitor lock(this);
    return use(static_cast<const _qxHashMap*>(m_map.get()));
  }

 private:
  _qxHashMap& map();
  uint32_t m_bucketCount = 521;
  std::unique_ptr<_qxHashMap> m_map;
};

}  // namespace tolvane
