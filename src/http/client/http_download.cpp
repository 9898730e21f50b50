// Downloads into files, and the cache.
#include "core/call/set_for_now.h"
#include "core/log/refuse.h"
#include "http/client/http_client.h"
#include "http/client/http_control.h"
#include "http/client/http_job.h"
#include "http/message/http_result.h"
#include "io/file_sys.h"

namespace tolvane {

// ---- Downloads ----

// By what the server knows a version of a file. A tag may stand for its compressed form alone.
static std::string versionOf(const HttpResponseHeader& answer) {
  StringBuffer tag, date;
  answer.getFieldValue("ETag", tag);
  answer.getFieldValue("Last-Modified", date);
  const bool hasTag = tag.beginsWith("\"") && !answer.hasField("Content-Encoding");
  return std::string(hasTag ? tag.view() : date.view());
}

// What is left of a file that has changed since must not be put behind its old beginning.
static void keepVersion(const std::string& name, const HttpResponseHeader& answer, HttpControl& options) {
  const std::string version = versionOf(answer);
  if (!version.empty() || answer.getStatusCode() != 206) options.m_fileVersions[name] = version;
}

bool HttpClient::httpDownload(UrlObject& url, const XString& path, FileMode mode, int64_t& bytesAdded) {
  const LogContextExitor context(m_log, "httpDownload");
  const std::string name(path.getUtf8());
  const bool exists = FileSys::fileExistsUtf8(name.c_str());
  bytesAdded = 0;
  m_log.LogDataX("localFilePath", path);
  m_log.LogDataBool("localFileAlreadyExists", exists);
  int64_t offset = 0;
  if (mode == FileMode::Resume && exists && !m_options.m_oldFiles.contains(name)) {
    bool ok = false;
    offset = FileSys::fileSizeUtf8_64(name.c_str(), &m_log, ok);
    if (!ok || offset < 0) return refuse("Cannot resume because unable to get size of existing local file.", m_log);
    m_log.LogDataInt64("resumePoint", offset);
  }
  const SetForNow resumed(m_options.m_resumePoint, offset);
  const SetForNow fromVersion(m_options.m_resumedVersion, offset == 0 ? "" : m_options.m_fileVersions[name]);
  if (m_sp.m_monitor) m_sp.m_monitor->m_preConsumedAmount = offset;

  HttpFile file(path, mode == FileMode::Append  ? HttpFile::Mode::Append
                      : mode == FileMode::Whole ? HttpFile::Mode::Whole
                                                : HttpFile::Mode::Replace);
  DataBuffer errorPage;
  Job job("GET", url, errorPage);
  job.file = &file;
  job.isDownload = true;
  job.maxRedirects = 9;
  const bool ok = run(job);
  bytesAdded = file.bytesAdded();
  if (job.fileWasOpened && (ok || mode != FileMode::Whole)) {
    m_options.m_oldFiles.erase(name);
    if (ok || mode == FileMode::Append) {
      m_options.m_fileVersions.erase(name);
    } else {
      keepVersion(name, m_result.m_responseHeader, m_options);
    }
  } else if (exists && (mode == FileMode::Replace || mode == FileMode::Whole)) {
    m_options.m_oldFiles.insert(name);
  }
  m_log.LogDataInt64("numOutputBytesWritten", bytesAdded);
  logErrorPage(errorPage);
  return ok || refuse("httpDownload failed.", m_log);
}

// Called once there is something to write into it.
bool HttpClient::openFile(Job& job) {
  if (m_options.m_resumePoint != 0) {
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
  if (job.request || job.file || job.verb != "GET" || !rules.m_fetchFromCache || m_options.m_resumePoint != 0 ||
      hasLogin(job))
    return false;
  auto cached = std::make_unique<CachedResponse>();
  if (!checkHttpCache(job.url.m_url.view(), m_options, *cached, m_log)) return false;
  if (cached->isExpired) {
    job.cached = std::move(cached);
    return false;
  }
  if (m_sp.m_monitor) m_sp.m_monitor->progressInfo("HttpCacheHit", "Returning page from cache.");
  m_result.setRequestHeader(cached->header.view());
  m_result.setFromCache(true);
  return m_result.m_responseHeader.setFromHeaderFields(cached->header.view(), m_log) && job.out.takeData(cached->body);
}

void HttpClient::keepInCache(Job& job) {
  if (job.request || job.file || job.verb != "GET") return;
  HttpResponseHeader& answer = m_result.m_responseHeader;
  const std::string_view url = job.url.m_url.view();
  if (answer.getStatusCode() == 304 && job.cached) {
    const LogContextExitor context(m_log, "bodyFromCache");
    answer.setFromHeaderFields(job.cached->header.view(), m_log);
    job.out.takeData(job.cached->body);
    m_result.setFromCache(true);
    renewCache(url, m_options, answer, m_log);
  } else if (m_options.m_cacheControl.m_updateCache && answer.getStatusCode() == 200 && isForAll(job)) {
    updateCache(url, m_options, answer, job.out, m_log);
  }
}

// Or everybody who uses the same cache would get what the server has shown to one of them.
bool HttpClient::isForAll(const Job& job) const {
  if (hasLogin(job)) return false;
  if (m_options.m_allowCookieResponseCaching) return true;
  StringBuffer request;
  m_result.getRequestHeader(request);
  const bool hasCookies = findNoCase(request.view(), "\nCookie:") != std::string_view::npos;
  return !job.savedCookies && !(hasCookies && m_result.m_responseHeader.hasFieldMatching("Cache-Control", "*private*"));
}

}  // namespace tolvane
