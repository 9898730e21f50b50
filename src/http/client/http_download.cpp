// Downloads into files, and the cache.
#include "core/log/refuse.h"
#include "http/client/cls_cache.h"
#include "http/client/http_body_text.h"
#include "http/client/http_client.h"
#include "http/client/http_control.h"
#include "http/client/http_job.h"
#include "http/message/body_unpacker.h"
#include "http/message/http_result.h"
#include "io/file_sys.h"
#include "text/sys_time.h"

namespace tolvane {

// ---- Downloads ----

static bool isPacked(const HttpResponseHeader& answer) { return bodyCodingOf(answer) != BodyCoding::None; }

// By what the server knows a version of a file. A tag may stand for its compressed form alone.
static std::string versionOf(const HttpResponseHeader& answer, bool staysPacked) {
  StringBuffer tag, date;
  answer.getFieldValue("ETag", tag);
  answer.getFieldValue("Last-Modified", date);
  const bool hasTag = tag.beginsWith("\"") && (staysPacked || !isPacked(answer));
  return std::string(hasTag ? tag.view() : date.view());
}

BegunDownload HttpClient::begunBy(const HttpResponseHeader& answer, bool staysPacked) {
  return {.version = versionOf(answer, staysPacked), .isPacked = staysPacked && isPacked(answer)};
}

// Whether the part that the server sends belongs to what is there. When another object has begun the download, only the
// date of the file tells.
bool HttpClient::isSameEntity(const Job& job) const {
  const HttpResponseHeader& answer = m_result.m_responseHeader;
  const bool staysPacked = job.file && job.file->staysPacked();
  if (isPacked(answer) && !staysPacked)
    return refuse("The server goes on with compressed data: beginning anew.", m_log);
  if (m_begun) {
    const bool isSame = isPacked(answer) == m_begun->isPacked && !m_begun->version.empty() &&
                        versionOf(answer, staysPacked) == m_begun->version;
    return isSame || refuse("The server has another version now: beginning anew.", m_log);
  }
  StringBuffer date;
  TolvaneSysTime changed;
  const bool isNewer = m_beginningIsOf != 0 && answer.getFieldValue("Last-Modified", date) &&
                       changed.setFromRfc822(date.getString(), m_log) && changed.toUnixTime64() > m_beginningIsOf;
  return !isNewer || refuse("The file on the server is newer: beginning anew.", m_log);
}

bool HttpClient::httpDownload(UrlObject& url, const XString& path, FileMode mode, DataBuffer& errorPage) {
  const LogContextExitor context(m_log, "httpDownload");
  XString wholePath;
  FileSys::getFullPath(path, wholePath);  // "a" and "./a" are one file
  const std::string name(wholePath.getUtf8());
  FileStatus before;
  const bool exists = FileSys::status(name.c_str(), before);
  m_log.LogDataX("localFilePath", path);
  m_log.LogDataBool("localFileAlreadyExists", exists);
  BegunDownload begun;
  if (const auto known = m_options.m_begun.find(name); known != m_options.m_begun.end()) {
    begun = known->second;
    m_begun = &begun;
  }
  if (mode == FileMode::Resume && exists && !begun.isOther && !(m_begun && begun.version.empty())) {
    m_resumedFrom = int64_t(before.size);
    m_beginningIsOf = before.modified;
    m_log.LogDataInt64("resumePoint", m_resumedFrom);
  }
  if (m_sp.m_monitor) m_sp.m_monitor->m_preConsumedAmount = m_resumedFrom;

  HttpFile file(path, mode == FileMode::Append  ? HttpFile::Mode::Append
                      : mode == FileMode::Whole ? HttpFile::Mode::Whole
                                                : HttpFile::Mode::Replace);
  Job job("GET", url, errorPage, m_home);
  job.file = &file;
  job.isDownload = true;
  job.maxRedirects = 9;
  const bool ok = run(job);
  if (mode == FileMode::Append) {
    if (job.fileWasOpened) m_options.m_begun.erase(name);
  } else if (job.fileWasOpened && (ok || mode != FileMode::Whole)) {
    m_options.rememberDownload(name, begunBy(m_result.m_responseHeader, file.staysPacked()));
  } else if (exists && mode != FileMode::Resume) {
    m_options.rememberDownload(name, {.version = {}, .isOther = true});
  }
  m_log.LogDataInt64("numOutputBytesWritten", file.bytesAdded());
  unpackBeginning(m_result.m_responseHeader, errorPage, m_log);
  logErrorPage(errorPage);
  return ok || refuse("httpDownload failed.", m_log);
}

bool HttpClient::resumeRequest(UrlObject& url, int64_t size, const BegunDownload* begun, DataBuffer& out,
                               bool& goesOn) {
  m_begun = begun;
  m_resumedFrom = size;
  if (size != 0) m_log.LogDataInt64("resumePoint", size);
  const bool ok = quickRequest("GET", url, out);
  goesOn = m_resumedFrom != 0 && m_result.m_responseHeader.getStatusCode() == 206;
  return ok;
}

// Called once there is something to write into it.
bool HttpClient::openFile(Job& job) {
  if (m_resumedFrom != 0) {
    const bool goesOn = m_result.m_responseHeader.getStatusCode() == 206;
    job.file->setMode(goesOn ? HttpFile::Mode::Append : HttpFile::Mode::Replace);
    if (!goesOn) m_log.LogInfo("The server sends the whole file again.");
  }
  job.file->setLimit(uint64_t(m_options.m_maxResponseSize));
  job.fileWasOpened = job.file->open(m_result.m_responseHeader, m_log);
  return job.fileWasOpened;
}

// ---- The cache ----

bool HttpClient::answerFromCache(Job& job) {
  job.cached.reset();
  const CacheControl& rules = m_options.m_cacheControl;
  if (job.request || job.file || job.verb != "GET" || !rules.m_fetchFromCache || m_resumedFrom != 0 ||
      m_options.m_cache->get_NumRoots() == 0 || hasLogin(job))
    return false;
  auto cached = std::make_unique<CachedResponse>();
  HttpResponseHeader header;
  if (!checkHttpCache(job.url.m_url.view(), m_options, *cached, m_log) ||
      !header.setFromHeaderFields(cached->header.view(), m_log))
    return false;
  // What the script would not take from the server, it doesn't get from the cache.
  const int64_t limit = m_options.m_maxResponseSize;
  if (!hasRequiredContentType(header) || (limit != 0 && cached->body.getSize() > limit)) return false;
  if (cached->isExpired) {
    job.cached = std::move(cached);
    return false;
  }
  if (m_sp.m_monitor) m_sp.m_monitor->progressInfo("HttpCacheHit", "Returning page from cache.");
  m_result.setRequestHeader(cached->header.view());
  m_result.setFromCache(true);
  m_result.m_responseHeader.copyFrom(header);
  return job.out.takeData(cached->body);
}

void HttpClient::keepInCache(Job& job) {
  if (!isGetOrHead(job.verb)) dropFromCache(job.url.m_url.view(), m_options);
  if (job.request || job.file || job.verb != "GET") return;
  HttpResponseHeader& answer = m_result.m_responseHeader;
  const std::string_view url = job.url.m_url.view();
  if (answer.getStatusCode() == 304 && job.cached) {
    const LogContextExitor context(m_log, "bodyFromCache");
    HttpResponseHeader kept;
    kept.setFromHeaderFields(job.cached->header.view(), m_log);
    renewCache(url, m_options, answer, kept, m_log);
    answer.copyFrom(kept);
    job.out.takeData(job.cached->body);
    m_result.setFromCache(true);
  } else if (m_options.m_cacheControl.m_updateCache && answer.getStatusCode() == 200 && isForAll(job)) {
    updateCache(url, m_options, answer, job.out, m_log);
  }
}

// Or everybody who uses the same cache would get what the server has shown to one of them.
bool HttpClient::isForAll(const Job& job) const { return !hasLogin(job) && !job.savedCookies; }

}  // namespace tolvane
