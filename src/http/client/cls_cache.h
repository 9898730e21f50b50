// The public class Cache: keeps bytes in files, each under a text such as a URL, with an ETag and the time at which
// they are out of date. Items are spread over the root directories, and over numbered directories below them. Any
// thread may call everything here. Several objects may share the directories, also those of several processes: who
// reads an item gets all of it or the one before.
#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "core/call/cls_base.h"
#include "core/string/xstring.h"
#include "text/sys_time.h"

namespace tolvane {

class ClsDateTime;

class ClsCache : public ClsBase {
 public:
  static ClsCache* createNew() { return new ClsCache; }

  int32_t get_Level();  // 0 to 2 numbered directories below a root
  void put_Level(int32_t level);
  int32_t get_NumRoots();
  void AddRoot(const XString& directory);
  bool GetRoot(int32_t index, XString& out);

  // The last fetch; empty when it failed.
  void get_LastKeyFetched(XString& out);
  void get_LastEtagFetched(XString& out);
  void get_LastExpirationFetchedStr(XString& out);
  bool get_LastHitExpired();

  bool GetFilename(const XString& key, XString& out);
  bool IsCached(const XString& key);
  bool FetchFromCache(const XString& key, DataBuffer& out);  // also when it is out of date
  bool FetchText(const XString& key, XString& out);
  bool GetEtag(const XString& key, XString& out);
  ClsDateTime* GetExpirationDt(const XString& key);
  bool GetExpirationStr(const XString& key, XString& out);

  bool SaveToCacheDt(const XString& key, ClsDateTime* expires, const XString& etag, const DataBuffer& bytes);
  bool SaveToCacheStr(const XString& key, const XString& expires, const XString& etag, const DataBuffer& bytes);
  bool SaveToCacheNoExpire(const XString& key, const XString& etag, const DataBuffer& bytes);
  bool SaveTextDt(const XString& key, ClsDateTime* expires, const XString& etag, const XString& text);
  bool SaveTextStr(const XString& key, const XString& expires, const XString& etag, const XString& text);
  bool SaveTextNoExpire(const XString& key, const XString& etag, const XString& text);
  bool UpdateExpirationDt(const XString& key, ClsDateTime* expires);
  bool UpdateExpirationStr(const XString& key, const XString& expires);

  bool DeleteFromCache(const XString& key);
  int32_t DeleteAll();  // these give the number of files
  int32_t DeleteAllExpired();
  int32_t DeleteOlderDt(ClsDateTime* time);  // by the time of their last change
  int32_t DeleteOlderStr(const XString& time);

  // ---- for HTTP clients. They take the lock ----
  struct Item {
    DataBuffer bytes;
    std::string etag;
    double expires = 0;  // an OLE date of local clocks; 0: never
    bool isExpired() const;
  };
  bool fetchItem(std::string_view key, Item& out, LogBase& log);
  bool saveItem(std::string_view key, const TolvaneSysTime* expires, std::string_view etag, std::string_view bytes,
                LogBase& log);
  bool updateExpiry(std::string_view key, const TolvaneSysTime& expires, LogBase& log);
  void clearRoots();

 private:
  bool pathOf(std::string_view key, std::string& path, LogBase& log) const;
  template <class Delete>
  int32_t deleteItems(Delete shouldGo, LogBase& log);
  int32_t deleteOlder(const TolvaneSysTime& time, LogBase& log);

  std::vector<std::string> m_roots;  // each ends in "/"
  int32_t m_level = 0;
  std::string m_lastKey;  // of the last fetch
  Item m_lastItem;        // without its bytes
};

}  // namespace tolvane
