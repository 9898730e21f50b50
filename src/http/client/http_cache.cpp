#include "http/client/http_cache.h"

#include <algorithm>
#include <charconv>

#include "core/bytes/byte_order.h"
#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "crypto/hash/hash_registry.h"
#include "http/client/cls_cache.h"
#include "http/client/http_control.h"
#include "http/message/response_header.h"

namespace tolvane {
namespace {

using std::string_view;

// An item: the offset of the body in 4 bytes, the header, the body.
constexpr uint32_t kOffsetSize = 4, kSmallestItem = 21;

// Calls take(directive) for each part of the Cache-Control fields, without blanks, until it answers true.
template <class Take>
bool anyDirective(const HttpResponseHeader& header, Take take) {
  const std::string list = header.getFieldList("Cache-Control");
  for (string_view rest = list; !rest.empty();) {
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

// What the server itself says. Where it names both, the age goes before the date, which is for older programs.
bool getExpiration(const CacheControl& rules, const HttpResponseHeader& header, TolvaneSysTime& out, LogBase& log) {
  int64_t seconds = 0;
  anyDirective(header, [&](string_view directive) {
    if (directive.starts_with("max-age="))
      std::from_chars(directive.data() + 8, directive.data() + directive.size(), seconds);
    return seconds != 0;
  });
  TolvaneSysTime now, date;
  now.getCurrentGmt();
  if (seconds > 0) {
    // Caches on the way may have kept it for a while already.
    StringBuffer age;
    header.getFieldValue("Age", age);
    out = now;
    out.addSeconds(std::clamp<int64_t>(seconds - std::max(age.intValue(), 0), 0, INT32_MAX));
    return true;
  }
  constexpr int64_t kFar = 366 * 86400;
  if (!getDate(header, "Expires", date, log)) {
    out = now;  // "never" and its like don't mean forever
    return header.hasField("Expires") && !rules.m_ignoreNoCache;
  }
  if (rules.m_ignoreStaleExpires && date.toUnixTime64() - now.toUnixTime64() >= kFar) return false;
  out = date;
  return true;
}

void computeCacheExpiration(const CacheControl& rules, const HttpResponseHeader& header, TolvaneSysTime& out,
                            LogBase& log) {
  if (getExpiration(rules, header, out, log)) return;
  int64_t seconds = std::max<int64_t>(int64_t{rules.m_defaultFreshPeriod} * 60, 600);
  TolvaneSysTime date;
  out.getCurrentGmt();
  if (rules.m_freshnessAlgorithm == 1 && getDate(header, "Last-Modified", date, log)) {
    const int64_t age = out.toUnixTime64() - date.toUnixTime64();
    if (age > 0) seconds = int64_t(double(age) * rules.m_lmFactor / 100);
  }
  out.addSeconds(seconds);
}

// Answers may differ by fields of the request, which they name in Vary. Their values stand for the answer in a line of
// its own behind its header; "*": no other request gets it.
constexpr string_view kVariedBy = "X-Varied-By: ";

std::string variedBy(const HttpResponseHeader& header, const HttpControl& options) {
  const std::string vary = header.getFieldList("Vary");
  std::string values;
  for (string_view rest = vary; !rest.empty();) {
    const size_t comma = std::min(rest.find(','), rest.size());
    const string_view name = trimmedView(rest.substr(0, comma));
    rest.remove_prefix(std::min(comma + 1, rest.size()));
    if (name == "*") return "*";
    // How it is packed is no matter, and who logs in gets nothing from the cache.
    if (!name.empty() && !sameNoCase(name, "Accept-Encoding") && !sameNoCase(name, "Cookie"))
      values.append(options.m_defaultHeaders.valueOf(name)).append("\n");
  }
  if (values.empty()) return values;
  uint8_t digest[16];
  StringBuffer text;
  hashBytes(values.data(), values.size(), kHashMd5, digest);
  DataBuffer::hexEncodeToSb(digest, sizeof digest, false, text);
  return std::string(text.view());
}

// Takes the line out of a header.
std::string takeVariedBy(StringBuffer& header) {
  std::string text(header.view());
  const size_t at = text.rfind(kVariedBy);
  if (at == text.npos) return {};
  const std::string value(trimmedView(string_view(text).substr(at + kVariedBy.size())));
  header.setString(string_view(text).substr(0, at));
  return value;
}

// A session belongs to the one for whom it was begun, and not to all who read the cache.
void removeCookies(StringBuffer& header) {
  std::string kept;
  for (string_view rest = header.view(); !rest.empty();) {
    const string_view line = rest.substr(0, std::min(rest.find('\n'), rest.size() - 1) + 1);
    if (!beginsNoCase(line, "Set-Cookie")) kept.append(line);
    rest.remove_prefix(line.size());
  }
  header.setString(kept);
}

}  // namespace

std::string cacheKey(string_view url, const HttpControl& options) {
  static constexpr string_view kOfBrowsers[] = {
      "Accept",        "Accept-Charset", "Accept-Encoding", "Accept-Language",
      "Cache-Control", "Connection",     "Content-Type",    "DNT",
      "Host",          "Pragma",         "Referer",         "Upgrade-Insecure-Requests",
      "User-Agent"};
  std::string key(url);
  const MimeHeader& fields = options.m_defaultHeaders;
  for (int i = 0; i < fields.getNumFields(); ++i) {
    const MimeField& field = *fields.fieldAt(i);
    if (std::ranges::any_of(kOfBrowsers, [&](string_view name) { return field.nameEquals(name); })) continue;
    key.append("\n").append(field.name().view()).append(": ").append(field.value().view());
  }
  return key;
}

void dropFromCache(string_view url, HttpControl& options) {
  if (options.m_cache->get_NumRoots() > 0) options.m_cache->dropItem(cacheKey(url, options));
}

bool checkHttpCache(string_view url, HttpControl& options, CachedResponse& out, LogBase& log) {
  if (options.m_cache->get_NumRoots() == 0) return false;
  const LogContextExitor context(log, "checkHttpCache");
  ClsCache::Item item;
  if (!options.m_cache->fetchItem(cacheKey(url, options), item, log) || item.bytes.getSize() < kSmallestItem)
    return false;
  const uint32_t offset = readUint32(true, item.bytes.getData());
  if (offset < kOffsetSize || offset > item.bytes.getSize()) {
    log.LogDataUint32("cacheEntryOffset", offset);
    return refuse("Bad offset in cache file", "cacheEntrySize", item.bytes.getSize(), log);
  }
  out.header.setString(item.bytes.view().substr(kOffsetSize, offset - kOffsetSize));
  const std::string variant = takeVariedBy(out.header);
  HttpResponseHeader header;
  if (!header.setFromHeaderFields(out.header.view(), log)) return false;
  if (variedBy(header, options) != variant) {
    log.LogInfo("What is in the cache was for another kind of request.");
    return false;
  }
  out.isExpired = item.isExpired();
  if (out.isExpired) {
    log.LogInfo("cache entry expired.");
    out.etag = item.etag;
    out.hasDate = (getDate(header, "Last-Modified", out.date, log) || getDate(header, "Date", out.date, log));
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
  const std::string variant = variedBy(header, options);
  if (variant == "*") return;
  TolvaneSysTime expires;
  computeCacheExpiration(options.m_cacheControl, header, expires, log);
  expires.logTime(log, "NewExpireTime");
  StringBuffer etag, text;
  header.getFieldValue("ETag", etag);
  header.getHeaderText(text);
  removeCookies(text);
  if (!variant.empty()) text.append(std::string(kVariedBy) + variant + "\r\n");
  DataBuffer item;
  if (!item.ensureBuffer(size_t{kOffsetSize} + text.getSize() + body.getSize())) return;
  item.appendUint32_le(kOffsetSize + text.getSize());
  item.appendSb(text);
  item.appendDb(body);
  if (options.m_cache->saveItem(cacheKey(url, options), &expires, etag.view(), item.view(), log)) {
    log.LogInfo("Cache updated.");
  } else {
    log.LogError("Cache not updated.");
  }
}

void renewCache(string_view url, HttpControl& options, const HttpResponseHeader& answer, const HttpResponseHeader& kept,
                LogBase& log) {
  log.LogInfo("Updating cache entry with new expiration.");
  TolvaneSysTime expires;
  if (!getExpiration(options.m_cacheControl, answer, expires, log))
    computeCacheExpiration(options.m_cacheControl, kept, expires, log);
  expires.logTime(log, "newExpiration");
  options.m_cache->updateExpiry(cacheKey(url, options), expires, log);
}

}  // namespace tolvane
