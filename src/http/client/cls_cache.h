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

/// Files with expiry dates, under keys such as URLs, in one or more folders.
class ClsCache : public ClsBase {
 public:
  static ClsCache* createNew() { return new ClsCache; }

  /// How deep the numbered folders below a root go: 0 to 2 levels.
  int32_t get_Level();
  void put_Level(int32_t level);
  /// The number of folders that `AddRoot` has added.
  int32_t get_NumRoots();
  /// Adds a folder. With several, the files are spread over them.
  void AddRoot(const XString& directory);
  /// The path of a root folder by its index.
  bool GetRoot(int32_t index, XString& out);

  /// The key of the item that was fetched last; empty when the fetch failed.
  void get_LastKeyFetched(XString& out);
  /// The ETag of the item that was fetched last.
  void get_LastEtagFetched(XString& out);
  /// When the item that was fetched last expires. The year 0 stands for never.
  void get_LastExpirationFetchedStr(XString& out);
  /// Whether the item that was fetched last is out of date.
  bool get_LastHitExpired();

  /// The path of the file for a key, whether there is one or not.
  bool GetFilename(const XString& key, XString& out);
  /// Whether there is an item for the key.
  bool IsCached(const XString& key);
  /// The bytes of an item, also when it is out of date: `LastHitExpired` tells.
  bool FetchFromCache(const XString& key, DataBuffer& out);
  /// The text of an item, also when it is out of date: `LastHitExpired` tells.
  bool FetchText(const XString& key, XString& out);
  /// The ETag of an item.
  bool GetEtag(const XString& key, XString& out);
  /// When an item expires.
  ClsDateTime* GetExpirationDt(const XString& key);
  /// When an item expires, as text. The year 1899 stands for never.
  bool GetExpirationStr(const XString& key, XString& out);

  /// Stores bytes that expire at a time.
  bool SaveToCacheDt(const XString& key, ClsDateTime* expires, const XString& etag, const DataBuffer& bytes);
  /// Stores bytes that expire at a time such as `Tue, 20 Jan 2026 10:00:00 GMT`.
  bool SaveToCacheStr(const XString& key, const XString& expires, const XString& etag, const DataBuffer& bytes);
  /// Stores bytes that never expire.
  bool SaveToCacheNoExpire(const XString& key, const XString& etag, const DataBuffer& bytes);
  /// Stores a text that expires at a time.
  bool SaveTextDt(const XString& key, ClsDateTime* expires, const XString& etag, const XString& text);
  /// Stores a text that expires at a time such as `Tue, 20 Jan 2026 10:00:00 GMT`.
  bool SaveTextStr(const XString& key, const XString& expires, const XString& etag, const XString& text);
  /// Stores a text that never expires.
  bool SaveTextNoExpire(const XString& key, const XString& etag, const XString& text);
  /// Changes when an item expires.
  bool UpdateExpirationDt(const XString& key, ClsDateTime* expires);
  /// Changes when an item expires, with a time as text.
  bool UpdateExpirationStr(const XString& key, const XString& expires);

  /// Deletes an item.
  bool DeleteFromCache(const XString& key);
  /// Deletes all items and gives their number.
  int32_t DeleteAll();
  /// Deletes the items that are out of date and gives their number.
  int32_t DeleteAllExpired();
  /// Deletes the items that were last changed before a time, and gives their number.
  int32_t DeleteOlderDt(ClsDateTime* time);
  /// The same as `DeleteOlderDt`, with a time such as `Tue, 20 Jan 2026 10:00:00 GMT`.
  int32_t DeleteOlderStr(const XString& time);

  // ---- for HTTP clients. They take the lock ----
  struct Item {
    DataBuffer bytes;
    std::string etag;
    double expires = 0;  // an OLE date in UTC; 0: never
    bool isExpired() const;
  };
  bool fetchItem(std::string_view key, Item& out, LogBase& log);
  bool saveItem(std::string_view key, const TolvaneSysTime* expires, std::string_view etag, std::string_view bytes,
                LogBase& log);
  bool updateExpiry(std::string_view key, const TolvaneSysTime& expires, LogBase& log);
  void dropItem(std::string_view key);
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
