// A file begins with a header, whose numbers are stored with the least significant byte first: its length (4 bytes,
// counted), 2 (2 bytes), 9A FE 00 00, the time of expiry in UTC (8), the length of the ETag (2), the ETag, 0. Then come
// the bytes of the item. Older files have 1 in place of the 2, and the time that local clocks showed.
#include "http/client/cls_cache.h"

#include <algorithm>
#include <cstring>

#include "core/log/refuse.h"
#include "core/string/cstring.h"
#include "core/string/text_view.h"
#include "crypto/hash/hash_registry.h"
#include "io/dir_walk.h"
#include "io/whole_file.h"
#include "text/cls_date_time.h"

namespace tolvane {
namespace {

using std::string_view;

// No header may be longer, in writing or in reading: saveItem refuses an ETag that would exceed
// it, and the loaders are given it as their limit.
constexpr uint32_t kMaxHeader = 8000;
// The sum of 4 for the length, 2, 4, 8 for the time, 2 for the ETag's length, and the closing 0.
// An ETag of 5 bytes thus gives a header of 26.
constexpr uint32_t kFixedHeader = 21;         // with the 0 at its end
constexpr int64_t kPositionBehindLength = 4;  // in the file
constexpr string_view kInUtc("\x02\x00", 2);

// A time whose year is 0 becomes 0, the mark for an item that never expires.
double oleDateOf(TolvaneSysTime time) { return time.year ? time.getAsOleDate(false) : 0; }

// What stands between the length and the ETag's.
void appendExpiry(const TolvaneSysTime* expires, DataBuffer& out) {
  // These 14 bytes have a fixed size and place. That lets updateExpiry write them over the old
  // ones without moving the ETag or the item. A change of their order or size must be made in
  // readHeader too.
  out.append(kInUtc);
  out.append(string_view("\x9A\xFE\x00\x00", 4));
  out.appendDouble(expires ? oleDateOf(*expires) : 0);
}

// Takes the header as DataBuffer loads it, without its length.
bool readHeader(const DataBuffer& header, ClsCache::Item& item) {
  // All offsets here are 4 less than in the file, since the length is gone: the time stands at 6,
  // the ETag's length at 14, the ETag at 16.
  const auto* bytes = reinterpret_cast<const char*>(header.getData());
  if (header.getSize() < kFixedHeader - 4) return false;
  const string_view markers(bytes + 2, 2);
  // Both orders of the two bytes are accepted. The two zeros behind them are not looked at.
  if (markers != "\x9A\xFE" && markers != "\xFE\x9A") return false;
  uint16_t length = 0;
  // Copied, not read through a pointer, because nothing aligns a double at offset 6.
  std::memcpy(&item.expires, bytes + 6, sizeof item.expires);
  TolvaneSysTime time;
  // Only files with the older mark hold local time, and only a time other than 0 is converted, so
  // that "never" stays "never". If the conversion fails, the number is kept as it was read.
  if (string_view(bytes, 2) != kInUtc && item.expires != 0 && time.setFromOleDate(true, item.expires))
    item.expires = oleDateOf(time);
  std::memcpy(&length, bytes + 14, sizeof length);
  // The length comes from the file, so it is checked before the ETag is copied. With an ETag of 5
  // bytes, at least 17 + 5 = 22 must be there.
  if (header.getSize() < kFixedHeader - 4 + length) return false;
  item.etag.assign(bytes + 16, length);
  return true;
}

// Logs the path and the bytes of the header, so that a file of another kind can be recognised, and
// hands on the result of the refusal for the caller to return.
bool isInvalid(const char* message, const std::string& path, const DataBuffer& header, LogBase& log) {
  log.LogData("cacheFilePath", path.c_str());
  log.LogDataHexDb("header", header);
  return refuse(message, log);
}

// Reads the header alone, so asking for the ETag or the time of a large item doesn't load its
// bytes. The message differs between callers and shows in the log which of them failed.
bool loadHeader(const std::string& path, const char* message, ClsCache::Item& item, LogBase& log) {
  DataBuffer header;
  if (!header.loadFileHeader(path.c_str(), kMaxHeader, &log))
    return refuse("Failed to load cache file header", "filename", path.c_str(), log);
  return readHeader(header, item) || isInvalid(message, path, header, log);
}

// Read before the cache is locked: only one object at a time.
TolvaneSysTime timeOf(ClsDateTime* argument) {
  // A bad argument gives a time with the year 0, which saveItem would store as "never". Callers
  // must therefore run checkObjectArg before they use the result.
  if (!ClsBase::checkMagic(argument)) return {};
  const CritSecExitor lock(argument);
  return argument->getSysTime();
}

// Turns a stored UTC date into local time for showing. A number that is no valid date gives the
// current time instead.
TolvaneSysTime timeOf(double expires) {
  TolvaneSysTime time;
  if (!time.setFromOleDate(false, expires)) time.getCurrentGmt();
  time.toLocalTime();
  return time;
}

}  // namespace

bool ClsCache::Item::isExpired() const {
  TolvaneSysTime now;
  now.getCurrentGmt();
  // The moment of expiry itself counts as expired: an item with 45000.5 is out of date once the
  // clock reaches 45000.5. Both sides are OLE dates in UTC, counted in days.
  return expires != 0 && oleDateOf(now) >= expires;
}

// ---- Directories ----

int32_t ClsCache::get_Level() {
  CritSecExitor lock(this);
  return m_level;
}

void ClsCache::put_Level(int32_t level) {
  CritSecExitor lock(this);
  // A value outside is moved to the nearest limit: -1 becomes 0 and 5 becomes 2. The level is part
  // of each path, so items saved under another level are no longer found, and deleteItems passes
  // them by as well.
  m_level = std::clamp(level, 0, 2);
}

int32_t ClsCache::get_NumRoots() {
  CritSecExitor lock(this);
  return int32_t(m_roots.size());
}

// Brings the directory into one form before comparing, so "C:\cache" and "C:/cache/" count as one
// root. The number of roots takes part in the choice made by pathOf: adding one later sends many
// keys to another root, where their items are not found.
void ClsCache::AddRoot(const XString& directory) {
  MethodFrame frame(*this, "AddRoot");
  frame.quiet();
  std::string root(directory.view());
  if (root.empty()) return;
  std::ranges::replace(root, '\\', '/');
  if (!root.ends_with('/')) root += '/';
  if (std::ranges::find(m_roots, root) == m_roots.end()) m_roots.push_back(root);
}

bool ClsCache::GetRoot(int32_t index, XString& out) {
  MethodFrame frame(*this, "GetRoot");
  // A negative index becomes a huge number through the cast and fails the same test as one that is
  // too large.
  if (size_t(index) < m_roots.size()) return frame.done(out.setFromUtf8(m_roots[size_t(index)].c_str()));
  frame.log.LogDataLong("index", index);
  return refuse("Failed to get root at index", frame.log);
}

void ClsCache::clearRoots() {
  CritSecExitor lock(this);
  m_roots.clear();
}

// The path follows from the MD5 of the key, the roots in their order, and the level. Take three
// roots, level 2, and a digest that starts with the bytes 10, 7, 200: 10 % 3 = 1 chooses the
// second root, below it come "7/200/", then the 32 hex digits and ".dat". The method touches no
// file and takes no lock of its own.
bool ClsCache::pathOf(string_view key, std::string& path, LogBase& log) const {
  if (m_roots.empty()) return refuse("No cache roots have been set.  Need to call AddRoot at least once.", log);
  uint8_t digest[16];
  hashBytes(key.data(), key.size(), kHashMd5, digest);
  path = m_roots[digest[0] % m_roots.size()];
  // The folders are named in decimal, 0 to 255. The level is at most 2, so only bytes 1 and 2 of
  // the digest are used here.
  for (int32_t i = 1; i <= m_level; ++i) path += std::to_string(digest[i]) + "/";
  StringBuffer name;
  DataBuffer::hexEncodeToSb(digest, sizeof digest, false, name);
  path.append(name.view()).append(".dat");
  return true;
}

// ---- Reading ----

bool ClsCache::fetchItem(string_view key, Item& out, LogBase& log) {
  CritSecExitor lock(this);
  // Cleared before anything can fail, so that after a failed fetch the properties don't describe
  // an earlier item.
  m_lastKey.clear();
  m_lastItem.etag.clear();
  m_lastItem.expires = 0;
  std::string path;
  DataBuffer header;
  // A key without a file is an ordinary miss and adds no message of its own to the log.
  if (!pathOf(key, path, log) || !FileSys::fileExistsUtf8(path.c_str())) return false;
  if (!out.bytes.loadFileWithHeader(path.c_str(), header, kMaxHeader, &log))
    return refuse("Failed to load cache file", log);
  // The bytes are already in the result at this point, so a caller must not use it after a
  // failure.
  if (!readHeader(header, out)) return isInvalid("Not a valid cache file. (1)", path, header, log);
  m_lastKey = key;
  m_lastItem.etag = out.etag;
  m_lastItem.expires = out.expires;
  return true;
}

void ClsCache::get_LastKeyFetched(XString& out) {
  CritSecExitor lock(this);
  out.setFromUtf8(m_lastKey.c_str());
}

void ClsCache::get_LastEtagFetched(XString& out) {
  CritSecExitor lock(this);
  out.setFromUtf8(m_lastItem.etag.c_str());
}

// "Never" is handled apart, because 0 as an OLE date would be shown as a day in 1899.
void ClsCache::get_LastExpirationFetchedStr(XString& out) {
  CritSecExitor lock(this);
  out.clear();
  (m_lastItem.expires == 0 ? TolvaneSysTime() : timeOf(m_lastItem.expires)).getRfc822String(out);
}

// Compared with the clock at each call, so the answer can turn from false to true without another
// fetch. After a failed fetch the time is 0 and the answer false.
bool ClsCache::get_LastHitExpired() {
  CritSecExitor lock(this);
  return m_lastItem.isExpired();
}

bool ClsCache::FetchFromCache(const XString& key, DataBuffer& out) {
  MethodFrame frame(*this, "FetchFromCache");
  Item item;
  return frame.done(fetchItem(key.view(), item, frame.log) && out.takeData(item.bytes));
}

bool ClsCache::FetchText(const XString& key, XString& out) {
  MethodFrame frame(*this, "FetchText");
  Item item;
  if (!fetchItem(key.view(), item, frame.log)) return false;
  // A UTF-8 mark at the start is dropped, and the text ends before the first zero byte. Without
  // such a byte, find gives the largest size_t, and min falls back on the whole length.
  const string_view text = withoutUtf8Mark(item.bytes.view());
  return frame.done(out.setFromUtf8N(text.data(), std::min(text.find('\0'), text.size())));
}

bool ClsCache::GetFilename(const XString& key, XString& out) {
  MethodFrame frame(*this, "GetFilename");
  std::string path;
  return frame.done(pathOf(key.view(), path, frame.log) && out.setFromUtf8(path.c_str()));
}

// Tells only that the file exists: it may be out of date, and its header isn't checked. Without
// roots the answer is false, with nothing logged. The properties of the last fetch stay as they
// are.
bool ClsCache::IsCached(const XString& key) {
  CritSecExitor lock(this);
  LogNull quiet;
  std::string path;
  return pathOf(key.view(), path, quiet) && FileSys::fileExistsUtf8(path.c_str());
}

// Doesn't count as a fetch: the properties of the last one keep their values.
bool ClsCache::GetEtag(const XString& key, XString& out) {
  MethodFrame frame(*this, "GetEtag");
  std::string path;
  Item item;
  return frame.done(pathOf(key.view(), path, frame.log) &&
                    loadHeader(path, "Not a valid cache file. (2)", item, frame.log) &&
                    out.setFromUtf8(item.etag.c_str()));
}

ClsDateTime* ClsCache::GetExpirationDt(const XString& key) {
  MethodFrame frame(*this, "GetExpirationDt");
  std::string path;
  Item item;
  if (!pathOf(key.view(), path, frame.log) || !loadHeader(path, "Not a valid cache file. (3)", item, frame.log))
    return nullptr;
  return frame.done(ClsDateTime::createFrom(timeOf(item.expires)));
}

bool ClsCache::GetExpirationStr(const XString& key, XString& out) {
  MethodFrame frame(*this, "GetExpirationStr");
  std::string path;
  Item item;
  if (!pathOf(key.view(), path, frame.log) || !loadHeader(path, "Not a valid cache file. (3)", item, frame.log))
    return false;
  out.clear();
  timeOf(item.expires).getRfc822String(out);
  return frame.done(true);
}

// ---- Writing ----

bool ClsCache::saveItem(string_view key, const TolvaneSysTime* expires, string_view etag, string_view bytes,
                        LogBase& log) {
  CritSecExitor lock(this);
  const LogContextExitor context(log, "saveToCache");
  std::string path;
  if (!pathOf(key, path, log)) return false;
  // At most 8000 - 21 = 7979 bytes, which also fits the two bytes that hold the length.
  if (etag.size() > kMaxHeader - kFixedHeader) return refuse("The ETag is too long.", log);
  DataBuffer header;
  header.appendUint32_le(uint32_t(kFixedHeader + etag.size()));
  appendExpiry(expires, header);
  header.appendUint16_le(uint16_t(etag.size()));
  header.append(etag);
  header.appendChar(0);
  // The file is replaced as a whole and not written in place, because other objects or processes
  // may be reading it without knowing of this lock.
  return FileSys::ensureFileUtf8(path.c_str(), log) && replaceWholeFile(path, header.view(), bytes, {}, log);
}

// Writes 14 bytes into the existing file, from offset 4 on, and leaves the ETag and the item
// alone. The format mark is among them, so an older file is marked as holding UTC at the same
// moment as it gets a UTC time. DeleteOlder goes by the file's time of change, so an updated item
// counts as new there.
bool ClsCache::updateExpiry(string_view key, const TolvaneSysTime& expires, LogBase& log) {
  CritSecExitor lock(this);
  std::string path;
  if (!pathOf(key, path, log)) return false;
  TolvaneHandle file;
  uint32_t error = kOpenOk;
  DataBuffer header;
  appendExpiry(&expires, header);
  // The steps run in this order and stop at the first that fails. Its message is kept, and a null
  // pointer means that all went well.
  const char* const failure =
      !FileSys::open(file, path.c_str(), {.read = true, .write = true}, error, log) ? "Failed to open file"
      : !file.setFilePointerAbsolute(kPositionBehindLength, log)  ? "Failed to seek to position in cache file."
      : !file.writeBytes(header.getData(), header.getSize(), log) ? "Failed to update cache file."
                                                                  : nullptr;
  if (!failure) return true;
  return refuse(failure, "filename", path.c_str(), log);
}

bool ClsCache::SaveToCacheDt(const XString& key, ClsDateTime* expires, const XString& etag, const DataBuffer& bytes) {
  const TolvaneSysTime time = timeOf(expires);
  MethodFrame frame(*this, "SaveToCache");
  // The check must stay in front: for a bad argument the time has the year 0, and the item would
  // be stored as one that never expires.
  return frame.done(checkObjectArg(expires, frame.log) &&
                    saveItem(key.view(), &time, etag.view(), bytes.view(), frame.log));
}

bool ClsCache::SaveToCacheStr(const XString& key, const XString& expires, const XString& etag,
                              const DataBuffer& bytes) {
  MethodFrame frame(*this, "SaveToCacheStr");
  TolvaneSysTime time;
  // A date that can't be read stops the call before anything is written.
  return frame.done(time.setFromRfc822(expires.getUtf8(), frame.log) &&
                    saveItem(key.view(), &time, etag.view(), bytes.view(), frame.log));
}

bool ClsCache::SaveToCacheNoExpire(const XString& key, const XString& etag, const DataBuffer& bytes) {
  MethodFrame frame(*this, "SaveToCacheNoExpire");
  return frame.done(saveItem(key.view(), nullptr, etag.view(), bytes.view(), frame.log));
}

bool ClsCache::SaveTextDt(const XString& key, ClsDateTime* expires, const XString& etag, const XString& text) {
  const TolvaneSysTime time = timeOf(expires);
  MethodFrame frame(*this, "SaveText");
  return frame.done(checkObjectArg(expires, frame.log) &&
                    saveItem(key.view(), &time, etag.view(), text.view(), frame.log));
}

bool ClsCache::SaveTextStr(const XString& key, const XString& expires, const XString& etag, const XString& text) {
  MethodFrame frame(*this, "SaveTextStr");
  TolvaneSysTime time;
  return frame.done(time.setFromRfc822(expires.getUtf8(), frame.log) &&
                    saveItem(key.view(), &time, etag.view(), text.view(), frame.log));
}

bool ClsCache::SaveTextNoExpire(const XString& key, const XString& etag, const XString& text) {
  MethodFrame frame(*this, "SaveTextNoExpire");
  return frame.done(saveItem(key.view(), nullptr, etag.view(), text.view(), frame.log));
}

bool ClsCache::UpdateExpirationDt(const XString& key, ClsDateTime* expires) {
  const TolvaneSysTime time = timeOf(expires);
  MethodFrame frame(*this, "UpdateExpiration");
  return frame.done(checkObjectArg(expires, frame.log) && updateExpiry(key.view(), time, frame.log));
}

bool ClsCache::UpdateExpirationStr(const XString& key, const XString& expires) {
  MethodFrame frame(*this, "UpdateExpirationStr");
  TolvaneSysTime time;
  return frame.done(time.setFromRfc822(expires.getUtf8(), frame.log) && updateExpiry(key.view(), time, frame.log));
}

// ---- Deleting ----

bool ClsCache::DeleteFromCache(const XString& key) {
  MethodFrame frame(*this, "DeleteFromCache");
  frame.log.LogDataX("key", key);
  std::string path;
  if (!pathOf(key.view(), path, frame.log)) return false;
  frame.log.LogData("filename", path.c_str());
  // A file that isn't there counts as success, since the key has no item afterwards either way.
  return frame.done(!FileSys::fileExistsUtf8(path.c_str()) || FileSys::deleteFileUtf8(path.c_str(), &frame.log) ||
                    refuse("Failed to delete file", frame.log));
}

// As DeleteFromCache, but without log or result: a file that can't be deleted simply stays.
void ClsCache::dropItem(string_view key) {
  CritSecExitor lock(this);
  LogNull quiet;
  std::string path;
  if (pathOf(key, path, quiet) && FileSys::fileExistsUtf8(path.c_str())) FileSys::deleteFileUtf8(path.c_str(), &quiet);
}

// As pathOf makes them. Somebody may keep files of his own beside them.
static bool isNameOfItem(string_view name) {
  constexpr size_t kDigits = 32;
  // The length is tested first, so that the 32 characters in front of ".dat" are the entire rest
  // of the name.
  return name.size() == kDigits + 4 && name.ends_with(".dat") &&
         std::ranges::all_of(name.substr(0, kDigits), [](char c) { return hexDigitValue(c) >= 0; });
}

// Looks at the files where items lie now, and at no others.
template <class Delete>
int32_t ClsCache::deleteItems(Delete shouldGo, LogBase& log) {
  // Goes down one level per round. With level 1, the first round only collects the folders below
  // the roots, and the second deletes in them. No folders are collected at the last level, which
  // ends the loop.
  int32_t count = 0;
  std::vector<std::string> folders = m_roots;
  for (int32_t level = 0; !folders.empty(); ++level) {
    std::vector<std::string> below;
    for (const std::string& folder : folders) {
      DirectoryWalk walk(folder.c_str());
      // A folder that can't be opened is passed over, and the others still get their turn.
      if (!walk.nextDirectory()) continue;
      while (const DirectoryWalk::Entry* entry = walk.nextEntry()) {
        const std::string path = walk.fullPath(*entry);
        if (entry->isDirectory()) {
          // The name is tested before shouldGo is asked, so the callers' tests never see a file
          // that isn't named like an item.
          if (level < m_level) below.push_back(path);
        } else if (level == m_level && isNameOfItem(entry->name) && shouldGo(path, entry->status) &&
                   FileSys::deleteFileUtf8(path.c_str(), &log)) {
          // Counts only files that were really deleted.
          ++count;
        }
      }
    }
    folders = std::move(below);
  }
  return count;
}

int32_t ClsCache::DeleteAll() {
  MethodFrame frame(*this, "DeleteAll");
  const int32_t count = deleteItems([](const std::string&, const FileStatus&) { return true; }, frame.log);
  frame.log.LogDataLong("numFilesDeleted", count);
  frame.done(true);
  return count;
}

int32_t ClsCache::DeleteAllExpired() {
  MethodFrame frame(*this, "DeleteAllExpired");
  const auto isExpired = [](const std::string& path, const FileStatus&) {
    DataBuffer header;
    Item item;
    // A file whose header can't be loaded or read is kept, as nothing shows that it has expired.
    // An item with the time 0 stays too.
    return header.loadFileHeader(path.c_str(), kMaxHeader, nullptr) && readHeader(header, item) && item.isExpired();
  };
  const int32_t count = deleteItems(isExpired, frame.log);
  frame.log.LogDataLong("NumFilesDeleted", count);
  frame.done(true);
  return count;
}

int32_t ClsCache::deleteOlder(const TolvaneSysTime& time, LogBase& log) {
  const LogContextExitor context(log, "deleteOlder");
  const int64_t limit = time.toUnixTime64();
  // Goes by when the file was last changed, not by when the item expires. A file changed exactly
  // at the limit stays.
  const int32_t count = deleteItems([=](const std::string&, const FileStatus& s) { return s.modified < limit; }, log);
  log.LogDataLong("NumFilesDeleted", count);
  return count;
}

int32_t ClsCache::DeleteOlderDt(ClsDateTime* time) {
  const TolvaneSysTime limit = timeOf(time);
  MethodFrame frame(*this, "DeleteOlder");
  // -1 tells a refused argument apart from 0, which means that nothing was old enough.
  return frame.done(checkObjectArg(time, frame.log)) ? deleteOlder(limit, frame.log) : -1;
}

int32_t ClsCache::DeleteOlderStr(const XString& time) {
  MethodFrame frame(*this, "DeleteOlderStr");
  TolvaneSysTime limit;
  return frame.done(limit.setFromRfc822(time.getUtf8(), frame.log)) ? deleteOlder(limit, frame.log) : -1;
}

}  // namespace tolvane
