#include "http/client/http_cache.h"

#include <algorithm>
#include <charconv>

#include "core/bytes/byte_order.h"
#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "http/client/cls_cache.h"
#include "http/client/http_control.h"
#include "http/message/response_header.h"
#include "text/encoding_convert.h"

namespace tolvane {
namespace {

using std::string_view;

// An item: the offset of the body in 4 bytes, the header, the body.
constexpr uint32_t kOffsetSize = 4, kSmallestItem = 21;

// Calls take(directive) for each part of the Cache-Control fields, without blanks, until it answers true.
template <class Take>
bool anyDirective(const HttpResponseHeader& header, Take take) {
  StringBuffer list;
  for (int i = 0; i < header.getNumFields(); ++i) {
    StringBuffer name;
    header.getFieldNameAt(i, name);
    if (!name.equalsIgnoreCase("Cache-Control")) continue;
    if (!list.isEmpty()) list.appendChar(',');
    header.getFieldValueAt(i, list);
  }
  for (string_view rest = list.view(); !rest.empty();) {
    const size_t comma = std::min(rest.find(','), rest.size());
    std::string directive(rest.substr(0, comma));
    std::erase_if(directive, isTextSpace);
    std::ranges::transform(directive, directive.begin(), asciiLower);
    if (take(string_view(directive))) return true;
    rest.remove_prefix(std::min(comma + 1, rest.size()));
  }
  return false;
}

bool mayBeKept(const HttpResponseHeader& header, LogBase& log) {
  const bool isForbidden = anyDirective(header, [](string_view directive) {
    for (const string_view word : {"no-cache", "no-store", "max-age=0", "s-maxage=0"})
      if (directive == word) return true;
    return false;
  });
  const char* const why = isForbidden ? "Not updating cache because of cache-control directive"
                          : header.hasFieldWithValue("Pragma", "no-cache")
                              ? "Not updating cache because of no-cache pragma"
                          : header.hasFieldWithValue("Expires", "0") || header.hasFieldWithValue("Expires", "-1")
                              ? "Not updating cache because of Expires=0 header"
                              : nullptr;
  if (why) log.LogInfo(why);
  return !why;
}

bool getDate(const HttpResponseHeader& header, const char* name, TolvaneSysTime& out, LogBase& log) {
  StringBuffer value;
  return header.getFieldValue(name, value) && out.setFromRfc822(value.getString(), log);
}

void computeCacheExpiration(const CacheControl& rules, const HttpResponseHeader& header, TolvaneSysTime& out,
                            LogBase& log) {
  TolvaneSysTime now, date;
  now.getCurrentGmt();
  const auto in = [&](int64_t seconds) {
    out = now;
    out.addSeconds(seconds);
  };
  if (getDate(header, "Expires", date, log)) {
    constexpr int64_t kFar = 366 * 86400;
    if (!rules.m_ignoreStaleExpires || date.toUnixTime64() - now.toUnixTime64() < kFar) {
      out = date;
      return;
    }
  }
  int64_t seconds = 0;
  anyDirective(header, [&](string_view directive) {
    if (directive.starts_with("max-age="))
      std::from_chars(directive.data() + 8, directive.data() + directive.size(), seconds);
    return seconds != 0;
  });
  if (seconds > 0) return in(std::min<int64_t>(seconds, INT32_MAX));
  if (rules.m_freshnessAlgorithm == 1 && getDate(header, "Last-Modified", date, log)) {
    const int64_t age = now.toUnixTime64() - date.toUnixTime64();
    if (age > 0) return in(int64_t(double(age) * rules.m_lmFactor / 100));
  }
  in(std::max<int64_t>(int64_t{rules.m_defaultFreshPeriod} * 60, 600));
}

}  // namespace

bool checkHttpCache(string_view url, HttpControl& options, CachedResponse& out, LogBase& log) {
  if (options.m_cache->get_NumRoots() == 0) return false;
  const LogContextExitor context(log, "checkHttpCache");
  ClsCache::Item item;
  if (!options.m_cache->fetchItem(url, item, log) || item.bytes.getSize() < kSmallestItem) return false;
  const uint32_t offset = readUint32(true, item.bytes.getData());
  if (offset < kOffsetSize || offset > item.bytes.getSize()) {
    log.LogDataUint32("cacheEntryOffset", offset);
    return refuse("Bad offset in cache file", "cacheEntrySize", item.bytes.getSize(), log);
  }
  out.header.setString(item.bytes.view().substr(kOffsetSize, offset - kOffsetSize));
  out.isExpired = item.isExpired();
  if (out.isExpired) {
    log.LogInfo("cache entry expired.");
    HttpResponseHeader header;
    out.etag = item.etag;
    out.hasDate = header.setFromHeaderFields(out.header.view(), log) &&
                  (getDate(header, "Last-Modified", out.date, log) || getDate(header, "Date", out.date, log));
  }
  item.bytes.removeHead(offset);
  log.LogInfo("cache hit.");
  return out.body.takeData(item.bytes);
}

void updateCache(string_view url, HttpControl& options, const HttpResponseHeader& header, const DataBuffer& body,
                 LogBase& log) {
  if (options.m_cache->get_NumRoots() == 0) return;
  const LogContextExitor context(log, "updateCache");
  if (header.getStatusCode() != 200) {
    log.LogInfo("Not updating cache because status code != 200");
    return;
  }
  if (!options.m_cacheControl.m_ignoreNoCache && !mayBeKept(header, log)) return;
  TolvaneSysTime expires;
  computeCacheExpiration(options.m_cacheControl, header, expires, log);
  expires.logTime(log, "NewExpireTime");
  StringBuffer etag, text;
  header.getFieldValue("ETag", etag);
  header.getHeaderText(text, CodePage::utf8, log);
  DataBuffer item;
  if (!item.ensureBuffer(size_t{kOffsetSize} + text.getSize() + body.getSize())) return;
  item.appendUint32_le(kOffsetSize + text.getSize());
  item.appendSb(text);
  item.appendDb(body);
  if (options.m_cache->saveItem(url, &expires, etag.view(), item.view(), log)) {
    log.LogInfo("Cache updated.");
  } else {
    log.LogError("Cache not updated.");
  }
}

void renewCache(string_view url, HttpControl& options, const HttpResponseHeader& header, LogBase& log) {
  log.LogInfo("Updating cache entry with new expiration.");
  TolvaneSysTime expires;
  computeCacheExpiration(options.m_cacheControl, header, expires, log);
  expires.logTime(log, "newExpiration");
  options.m_cache->updateExpiry(url, expires, log);
}

}  // namespace tolvane
