#include "http/client/http_client.h"

#include <cinttypes>
#include <cstdio>

#include "core/call/percent_paused.h"
#include "core/log/mask.h"
#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "http/client/cls_http_base.h"
#include "http/client/http_body_text.h"
#include "http/client/http_connection.h"
#include "http/client/http_job.h"
#include "http/client/request_head.h"
#include "http/message/cookie_store.h"

namespace tolvane {

using std::string_view;

namespace {

constexpr int kMaxTries = 20;  // of one call, with all redirects and logins

// Whether a part of a file begins where ours ends. isWhole: nothing is missing behind it.
bool continuesAt(const HttpResponseHeader& answer, int64_t offset, bool& isWhole, LogBase& log) {
  StringBuffer range;
  answer.getFieldValue("Content-Range", range);
  int64_t first = -1, last = -1, total = 0;
  if (sscanf(range.getString(), "bytes %" SCNd64 "-%" SCNd64 "/%" SCNd64, &first, &last, &total) >= 2 &&
      first == offset) {
    isWhole = total == 0 || uint64_t(last) + 1 == uint64_t(total);
    return true;
  }
  log.LogDataSb("contentRange", range);
  return refuse("The server does not go on where the download has ended.", "resumePoint", offset, log);
}

// Whether the server refuses to go on at the offset since its file has another length.
bool endsBefore(const HttpResponseHeader& answer, int64_t offset) {
  constexpr int32_t kNotSatisfiable = 416;
  if (offset == 0 || answer.getStatusCode() != kNotSatisfiable) return false;
  StringBuffer range;
  int64_t total = -1;
  answer.getFieldValue("Content-Range", range);
  return sscanf(range.getString(), "bytes */%" SCNd64, &total) == 1 && total != offset;
}

}  // namespace

bool isGetOrHead(string_view verb) { return sameNoCase(verb, "GET") || sameNoCase(verb, "HEAD"); }

// ---- The public side ----

HttpClient::HttpClient(HttpControl& options, HttpConnPool& pool, _clsTls& settings, HttpResult& result,
                       SocketParams& sp, LogBase& log)
    : m_options(options), m_pool(pool), m_settings(settings), m_result(result), m_sp(sp), m_log(log) {}
HttpClient::HttpClient(_clsHttp& http, HttpResult& result, SocketParams& sp, LogBase& log)
    : HttpClient(http.m_control, http.m_pool, http, result, sp, log) {}
HttpClient::~HttpClient() = default;

bool HttpClient::quickRequest(string_view verb, UrlObject& url, DataBuffer& out) {
  const LogContextExitor context(m_log, "quickHttpRequest");
  logMasked(m_log, "url", url.m_url.view());
  if (const string_view text = url.m_url.view(); text.substr(0, text.find('?')).ends_with("about:blank")) {
    m_log.LogInfo("Skipping about:blank");
    m_result.clear();
    out.clear();
    return true;
  }
  Job job(verb, url, out, m_home);
  job.maxRedirects = 16;
  return run(job) && checkUngzipResponse(m_result.m_responseHeader, uint64_t(m_options.m_maxResponseSize), out,
                                         m_sp.m_monitor, m_log);
}

bool HttpClient::renderQuickRequest(string_view verb, UrlObject& url, StringBuffer& head) {
  DataBuffer none;
  Job job(verb, url, none, m_home);
  HttpAccount account;
  getAccount(job, account);
  RequestTarget target = targetOf(job, account);
  HttpConnection::chooseRoad(target, m_settings, m_log);
  RequestHead parts;
  const bool ok = buildHead(job, target, parts);
  head.setStringSb(parts.startLine);
  head.appendSb(parts.fields);
  return ok;
}

bool HttpClient::synchronousRequest(const UrlObject& server, const _qxHttpRequest& request, DataBuffer& out) {
  const LogContextExitor context(m_log, "fullHttpRequest");
  if (trimmedView(server.m_host.view()).empty()) return refuse("No domain", m_log);
  StringBuffer text(server.m_ssl ? "https://" : "http://");
  UrlObject::appendHost(server.m_host.view(), server.m_port, server.m_ssl ? 443 : 80, text);
  text.append(request.getPath());
  UrlObject url;
  if (!url.loadUrl(text.view(), m_log)) return false;
  if (!server.m_url.isEmpty()) url.m_url.setStringSb(server.m_url);  // as the script writes it
  url.m_login.setStringSb(server.m_login);
  url.m_password.setStringSb(server.m_password);
  Job job(request.getVerb(), url, out, m_home);
  job.request = std::make_unique<_qxHttpRequest>(request);
  job.maxRedirects = 9;
  std::unique_ptr<HttpFile> file;
  if (!m_options.m_streamResponseBodyPath.isEmpty()) {
    file = std::make_unique<HttpFile>(m_options.m_streamResponseBodyPath, HttpFile::Mode::Replace);
    job.file = file.get();
  }
  if (!run(job) || !checkUngzipResponse(m_result.m_responseHeader, uint64_t(m_options.m_maxResponseSize), out,
                                        m_sp.m_monitor, m_log))
    return false;
  logErrorPage(out);
  return true;
}

// ---- One call ----

bool HttpClient::run(Job& job) {
  m_result.clear();
  m_connection.reset();
  m_login.startAgain();
  warnOfDomainInLogin();
  for (int tries = 1;; ++tries) {
    if (answerFromCache(job)) return true;
    if (!exchangeOrBeginAnew(job)) return false;
    keepInCache(job);
    if (tries == kMaxTries) return true;
    if (m_result.m_responseHeader.getStatusCode() == 401 && answerChallenge(job)) continue;
    const Next next = followRedirect(job);
    if (next != Next::Follow) return next == Next::Stop;
    m_login.startAgain();
  }
}

// What there is of a download may turn out to be the beginning of something else.
bool HttpClient::exchangeOrBeginAnew(Job& job) {
  const bool ok = exchange(job);
  if (ok && endsBefore(m_result.m_responseHeader, m_resumedFrom)) {
    m_log.LogInfo("The file on the server is shorter: beginning anew.");
  } else if (!std::exchange(m_beginsAnew, false)) {
    return ok;
  }
  m_resumedFrom = 0;
  m_begun = nullptr;
  if (m_sp.m_monitor) m_sp.m_monitor->m_preConsumedAmount = 0;
  return exchange(job);
}

// One request with its answer, over a kept connection if there is one.
bool HttpClient::exchange(Job& job) {
  if (!job.request && job.url.m_url.getSize() > uint32_t(std::max(m_options.m_maxUrlLen, 0)))
    return refuse("URL is longer than the maximum allowed length.", "maxUrlLen", m_options.m_maxUrlLen, m_log);
  for (int proxyTries = 0;;) {
    if (!m_connection) {
      m_connection = m_pool.findAddHttpConn(
          {job.url.m_host.view(), uint32_t(job.url.m_port), job.url.m_ssl, accountNumber(job), job.redirects > 0},
          m_settings, m_log);
      m_connection->m_socket.logToFile(m_pool.m_sessionLogPath);
    }
    bool ok = tryOnce(job);
    if (!ok && job.redirects == 0 && m_connection->mayRepeat(isGetOrHead(job.verb))) {
      const LogContextExitor context(m_log, "retryAfterLostConnectionDiscovered");
      ok = tryOnce(job);
    }
    if (m_result.m_responseHeader.getStatusCode() != 407 || !m_talksToProxy || ++proxyTries > 2 || !useProxyMethod())
      return ok;
  }
}

// The proxy says how it wants to be asked. A server behind it could get its password sent in the clear that way.
bool HttpClient::useProxyMethod() {
  StringBuffer method;
  if (m_settings.m_httpProxyUsername.isEmpty() || !m_result.m_responseHeader.getProxyAuthMethod(method)) return false;
  method.trimWhitespace();
  method.toLowerCase();
  m_log.LogDataSb("proxyAuthMethodRequired", method);
  const string_view name = method.view().substr(0, method.view().find(' '));
  if (m_settings.m_httpProxyAuthMethod.equalsIgnoreCaseUtf8(std::string(name).c_str()))
    return refuse("Proxy authentication failed or not satisfied.", m_log);
  if (m_settings.isProxyAuthNtlmDigestNegotiate() && name == "basic")
    return refuse("The proxy wants the password itself, which it does not get with the chosen login method.", m_log);
  m_settings.m_httpProxyAuthMethod.setFromUtf8N(name.data(), name.size());
  m_log.LogInfo("Retrying the HTTP request with the indicated proxy authentication method.");
  m_connection->quickCloseHttpConnection(true, m_sp.m_monitor, m_log);
  m_connection.reset();
  return true;
}

bool HttpClient::tryOnce(Job& job) {
  ProgressMonitor* const monitor = m_sp.m_monitor;
  m_result.clearResponse();
  job.out.clear();
  m_sp.m_proxyResponseHeader.clear();
  if (monitor) monitor->progressInfo("HttpRequestBegin", (job.verb + "," + job.url.m_url.getString()).c_str());
  HttpAccount account;
  getAccount(job, account);
  RequestTarget target = targetOf(job, account);
  m_talksToProxy = true;
  if (!m_connection->openHttpConnection(target, m_options, m_settings, m_sp, m_log)) {
    if (!m_sp.m_proxyResponseHeader.isEmpty())
      m_result.m_responseHeader.parseHeader(m_sp.m_proxyResponseHeader.view(), m_log);
    return false;
  }
  m_talksToProxy = target.viaProxy;
  if (m_sp.abortCheck(m_log)) return refuse("Aborted by the application.", m_log);
  // The proof belongs to the connection on which the server has asked for it.
  if (m_login.isLastStep() && !m_connection->wasReused()) m_login.startAgain();
  RequestHead head;
  if (!buildHead(job, target, head)) return refuse("Failed to build request header.", m_log);
  job.sentPath = head.path;
  const bool ok = sendAndRead(job, head);
  // A connection on which a login was refused may refuse the right one as well.
  const bool isRefused = m_login.isLastStep() && m_result.m_responseHeader.getStatusCode() == 401;
  if (ok && m_login.isLastStep() && !isRefused) m_connection->setLogin(accountNumber(job));
  m_connection->endRequest(ok && !isRefused && m_result.m_responseHeader.keepsConnection(), m_sp, m_log);
  return ok;
}

bool HttpClient::buildHead(Job& job, const RequestTarget& target, RequestHead& head) {
  if (job.request) {
    if (m_signer && !m_signer->sign(job.verb, job.url, job.request->fieldsToSign(), m_log)) return false;
    const bool ok = generateRequestHeader(*job.request, target, m_login.isMidway(), m_login.value(), m_options,
                                          m_settings, head, m_sp.m_monitor, m_log);
    job.hasItemsInUrl =
        head.bodyKind == BodyKind::kNone || head.bodyKind == BodyKind::kBytes || head.bodyKind == BodyKind::kFile;
    return ok;
  }
  MimeHeader signedFields;
  if (m_signer) {
    signedFields.copyFrom(m_options.m_defaultHeaders);
    if (!m_signer->sign(job.verb, job.url, signedFields, m_log)) return false;
  }
  StringBuffer path;
  job.url.getPathWithQuery(path);
  QuickRequest request{.verb = job.verb,
                       .path = path.view(),
                       .fields = m_signer ? signedFields : m_options.m_defaultHeaders,
                       .from = m_resumedFrom};
  if (m_begun && m_resumedFrom != 0) {
    request.version = m_begun->version;
    request.isPacked = m_begun->isPacked;
  }
  if (job.cached) {
    request.etag = job.cached->etag;
    if (job.cached->hasDate) request.lastModified = &job.cached->date;
  }
  return buildQuickRequest(request, target, m_login.value(), m_options, m_settings, head, m_sp.m_monitor, m_log);
}

// ---- Sending and reading ----

bool HttpClient::sendAndRead(Job& job, const RequestHead& head) {
  ProgressMonitor* const monitor = m_sp.m_monitor;
  ProgressEvent* const events = monitor ? monitor->getProgressEvent() : nullptr;
  LoggedSocket2& socket = m_connection->m_socket;
  bool isAnswered = false;
  if (events) events->HttpBeginSend();
  if (events) socket.beginTransferRateChunk(false);
  const bool sent = sendRequest(job, head, isAnswered);
  if (events) socket.endTransferRateChunk(false, monitor);
  if (events) events->HttpEndSend(sent);
  if (!sent) return refuse("Failed to send HTTP request.", m_log);

  if (events) monitor->progressInfo("HttpInfo", "Begin reading response");
  if (events) events->HttpBeginReceive();
  if (events) socket.beginTransferRateChunk(true);
  const bool received = (isAnswered || readHeader()) && takeHeader(job) && readBody(job);
  if (events) socket.endTransferRateChunk(true, monitor);
  if (events) events->HttpEndReceive(received);
  return received;
}

// isAnswered: the server has refused the head alone, and its header was read.
bool HttpClient::sendRequest(Job& job, const RequestHead& head, bool& isAnswered) {
  ProgressMonitor* const monitor = m_sp.m_monitor;
  StringBuffer text(head.startLine.view());
  text.setSecureFlag(true);
  text.appendSb(head.fields);
  m_result.setRequestHeader(text.view());
  if (m_log.m_verboseLogging) logMasked(m_log, "requestHeader", text.view());
  if (monitor) {
    monitor->progressInfo("RequestHeader", text.getString());
    monitor->progressInfoInt64("StartSendingRequest", int64_t{text.getSize()} + head.bodySize);
    if (!m_options.m_progressOnResponse) monitor->progressReset(text.getSize() + head.bodySize + 512, m_log);
  }
  const PercentPaused paused(m_options.m_progressOnResponse ? monitor : nullptr);
  const HttpRequestData* const body = head.bodyKind == BodyKind::kNone ? nullptr : &job.request->m_data;
  if (!body || findNoCase(head.fields.view(), "\nExpect: 100-continue") == string_view::npos)
    return m_connection->sendRequest(text.view(), body, m_settings, m_sp, m_log);
  return m_connection->sendRequest(text.view(), nullptr, m_settings, m_sp, m_log) && awaitContinue(isAnswered) &&
         (isAnswered || m_connection->sendRequest({}, body, m_settings, m_sp, m_log));
}

// The header of the answer. Others may come before it: early hints, or "100 Continue" that nobody has asked for.
bool HttpClient::readHeader() {
  const PercentPaused paused(m_sp.m_monitor);
  const HttpResponseHeader& answer = m_result.m_responseHeader;
  StringBuffer text;
  do {
    if (!m_connection->readResponseHeader(m_result.m_responseHeader, text, m_sp, m_log)) return false;
  } while (answer.getStatusCode() < 200 && answer.getStatusCode() != 101);
  return true;
}

bool HttpClient::takeHeader(Job& job) {
  const int32_t status = m_result.m_responseHeader.getStatusCode();
  StringBuffer reason;
  m_result.m_responseHeader.getStatusText(reason);
  if (m_sp.m_monitor) m_sp.m_monitor->progressInfoInt("HttpStatusCode", status);
  m_log.LogDataLong("statusCode", status);
  m_log.LogDataSb("statusText", reason);
  if (status == 401 && !m_options.m_accessToken.isEmpty()) {
    m_log.LogInfo(
        "Hint: If using an access token and it previously succeeded, it may be that the token expired and needs to be "
        "refreshed.");
    m_log.LogInfo(
        "Hint: In this case, your application can check for a 401 response and try to auto-recover by refreshing the "
        "access token (no user interaction required), and then re-try the request.");
  }
  job.savedCookies = saveCookies(job);
  return status >= 300 || hasRequiredContentType(m_result.m_responseHeader);
}

bool HttpClient::readBody(Job& job) {
  const HttpResponseHeader& answer = m_result.m_responseHeader;
  const int32_t status = answer.getStatusCode();
  const bool isLast = status < 300 || (status >= 400 && status != 401 && status != 407);  // no other request follows
  const bool goesToFile = job.file && status < 300;  // an error page would cost somebody his old file
  bool isWhole = true;
  if (m_resumedFrom != 0 && status == 206) {
    m_beginsAnew = !isSameEntity(job);
    if (m_beginsAnew || !continuesAt(answer, m_resumedFrom, isWhole, m_log)) return false;
  }
  if (goesToFile) {
    const int64_t limit = m_options.m_maxResponseSize;
    if (limit != 0 && answer.getContentLength() > limit)  // before the old file goes
      return refuse("The response body is larger than the MaxResponseSize property allows.", "contentLength",
                    answer.getContentLength(), m_log);
    if (!openFile(job)) return false;
  }

  HttpBodyTarget target{.limit = uint64_t(m_options.m_maxResponseSize)};
  if (goesToFile) {
    target.output = job.file;
  } else {
    target.memory = &job.out;
  }
  ProgressMonitor* const monitor = m_sp.m_monitor;
  const bool isCounted = isLast && m_options.m_progressOnResponse && answer.hasContentLength();
  if (monitor && isCounted) {
    const int64_t before = monitor->m_preConsumedAmount;
    monitor->progressReset(before + std::min(answer.getContentLength(), INT64_MAX - before), m_log);
  }
  const PercentPaused paused(isCounted ? nullptr : monitor);
  bool read = m_connection->readResponseBody(answer, sameNoCase(job.verb, "HEAD"), target, m_sp, m_log);
  if (goesToFile && !job.file->finish(read, m_sp, m_log)) read = false;
  if (read && !isWhole) read = refuse("The server has sent only a part of what was missing.", m_log);
  return read || refuse("Failed to read response body.", m_log);
}

// The server wants to see the head before it takes the body.
bool HttpClient::awaitContinue(bool& isAnswered) {
  const LogContextExitor context(m_log, "expect100Continue");
  if (!m_connection->waitForContinue(m_sp, m_log)) {
    if (m_sp.m_aborted) return refuse("Aborted by the application.", m_log);
    m_log.LogInfo("The server says nothing, so it gets the body.");
    m_sp.clearResults();
    return true;
  }
  StringBuffer text;
  HttpResponseHeader& answer = m_result.m_responseHeader;
  do {
    if (!m_connection->readResponseHeader(answer, text, m_sp, m_log)) return false;
    m_log.LogDataLong("statusCode", answer.getStatusCode());
    if (answer.getStatusCode() == 100) return true;
  } while (answer.getStatusCode() < 200 && answer.getStatusCode() != 101);
  isAnswered = true;
  m_connection->leaveRestUnsent();
  return true;
}

// Servers often say there what they did not like.
void HttpClient::logErrorPage(const DataBuffer& body) {
  constexpr uint32_t kMaxLogged = 8192;
  if (m_result.m_responseHeader.getStatusCode() >= 400 && !body.isEmpty() && body.getSize() <= kMaxLogged)
    logMasked(m_log, "errResponseBody", body.view());
}

bool HttpClient::hasRequiredContentType(const HttpResponseHeader& answer) {
  if (m_options.m_requiredContentType.isEmpty()) return true;
  const auto typeOf = [](string_view value) { return trimmedView(value.substr(0, value.find(';'))); };
  StringBuffer received;
  answer.getFieldValue("Content-Type", received);
  if (sameNoCase(typeOf(received.view()), typeOf(m_options.m_requiredContentType.view()))) return true;
  m_log.LogDataX("requiredContentType", m_options.m_requiredContentType);
  return refuse("Content-Type does not match the required content type", "receivedContentType", received, m_log);
}

bool HttpClient::saveCookies(const Job& job) {
  if (m_options.m_cookieDir.isEmpty() || !m_options.m_saveCookies || !m_result.m_responseHeader.hasField("Set-Cookie"))
    return false;
  const LogContextExitor context(m_log, "checkSaveCookies");
  _qxCookieJar cookies;
  m_result.m_responseHeader.getCookies(cookies, job.url.m_host.view(), m_log);
  CookieMgr(m_options.m_cookieDir.view(), &m_options.m_memoryCookies)
      .saveCookies(job.url.m_host.view(), job.url.m_ssl, cookies, m_sp.m_monitor, m_log);
  return true;
}

}  // namespace tolvane
