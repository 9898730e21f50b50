#include "http/client/http_connection.h"

#include <algorithm>

#include "core/log/mask.h"
#include "core/log/refuse.h"
#include "http/client/http_control.h"
#include "http/client/request_head.h"
#include "http/message/header_line.h"
#include "http/message/http_request_data.h"
#include "http/message/response_header.h"
#include "net/connection/cls_tls.h"
#include "net/connection/system_proxy.h"
#include "net/socket/socket_wait.h"
#include "net/tls/tls_session_info.h"

namespace tolvane {

HttpConnection::HttpConnection() = default;
HttpConnection::~HttpConnection() {
  LogNull quiet;
  quickCloseHttpConnection(true, nullptr, quiet);
}

// ---- opening and closing ----

// What is left of an earlier answer, or the server's farewell, waits on a connection that has anything to read.
bool HttpConnection::isFitForRequest(LogBase& log) {
  return m_inStep && !m_reader.hasUnread() && !m_socket.hasNoConnection() && m_socket.getConnection()->isAtRest(log);
}

// The proxy for a request. That of the user's system depends on the scheme, so the settings have it only meanwhile.
class HttpConnection::ProxyInUse {
 public:
  ProxyInUse(_clsTls& settings, RequestTarget& target, LogBase& log)
      : m_settings(settings),
        m_isOfSystem(settings.m_useIEProxy && settings.m_httpProxyHostname.isEmpty()),
        m_hasLogin(!settings.m_httpProxyUsername.isEmpty() || !settings.m_httpProxyPassword.isEmpty()),
        m_portBefore(settings.m_httpProxyPort) {
    if (m_isOfSystem && isOutsideSystemProxy(target.host, target.port)) return;
    settings.getProxyHostPort(target.tls, host, port, log);
    login.setSecureFlag(true);
    if (m_isOfSystem && !m_hasLogin && !host.isEmpty() &&
        readSystemProxyLogin(target.tls ? "https" : "http", settings.m_httpProxyUsername, settings.m_httpProxyPassword))
      getBasicLogin(settings.m_httpProxyUsername.view(), settings.m_httpProxyPassword.view(), login);
    target.viaProxy = settings.hasHttpProxy() && !target.tls && settings.m_httpProxyForHttp &&
                      !settings.isProxyAuthNtlmDigestNegotiate();
  }
  ProxyInUse(const ProxyInUse&) = delete;
  ProxyInUse& operator=(const ProxyInUse&) = delete;
  ~ProxyInUse() {
    if (!m_isOfSystem) return;
    m_settings.m_httpProxyHostname.clear();
    m_settings.m_httpProxyPort = m_portBefore;
    if (m_hasLogin) return;
    m_settings.m_httpProxyUsername.clear();
    m_settings.m_httpProxyPassword.clearOrWipe();
  }

  StringBuffer host;
  int32_t port = 0;
  StringBuffer login;  // what the system knows of one

 private:
  _clsTls& m_settings;
  const bool m_isOfSystem, m_hasLogin;
  const int32_t m_portBefore;
};

void HttpConnection::chooseRoad(RequestTarget& target, _clsTls& settings, LogBase& log) {
  const ProxyInUse proxy(settings, target, log);
}

bool HttpConnection::openHttpConnection(RequestTarget& target, HttpControl& options, _clsTls& settings,
                                        SocketParams& sp, LogBase& log) {
  const LogContextExitor context(log, "openHttpConnection");
  m_maxWait = options.m_readTimeout;
  m_pieceSize = uint32_t(std::clamp(options.m_sendBufferSize, 300, 3000000));
  m_reader.setMaxSilence(m_maxWait);
  m_reader.beginAnswer();
  m_sent = m_cutShort = m_answered = m_lost = false;
  m_reused = isFitForRequest(log);
  m_inStep = false;
  sp.clearResults();
  if (m_reused) {
    log.LogInfo("Using existing connection.");
    target.viaProxy = m_viaProxy;
    target.proxyLogin = m_proxyLogin.view();
    settings.m_connectFailReason = 0;
    return true;
  }

  quickCloseHttpConnection(true, nullptr, log);
  if (target.tls ? target.port == 80 : target.port == 443) {
    log.LogError(target.tls ? "SSL on port 80 is probably incorrect!  Normally HTTP on port 80 is non-SSL and port 443 "
                              "is for SSL."
                            : "No SSL on port 443 is probably incorrect!  Normally HTTP on port 80 is non-SSL and port "
                              "443 is for SSL.");
  }
  const ProxyInUse proxy(settings, target, log);
  const std::string host(target.host);
  m_viaProxy = target.viaProxy;
  m_proxyLogin.setSecureFlag(true);
  m_proxyLogin.setStringSb(proxy.login);
  target.proxyLogin = m_proxyLogin.view();
  if (settings.hasHttpProxy()) {
    log.LogInfo("Opening connection through an HTTP proxy.");
    log.LogDataSb("proxyDomain", proxy.host);
    log.LogDataLong("proxyPort", proxy.port);
  } else {
    log.LogInfo("Opening connection directly to HTTP server.");
  }
  log.LogData("httpHostname", host.c_str());
  log.LogDataUint32("httpPort", target.port);
  log.LogDataBool("tls", target.tls);
  if (!settings.m_clientIpAddress.isEmpty()) log.LogDataSb("bindIp", settings.m_clientIpAddress);

  sp.m_tlsSession = target.tls ? m_tlsSession.get() : nullptr;
  const bool connected =
      m_viaProxy ? m_socket.connect(proxy.host.view(), uint32_t(proxy.port), false, settings, m_maxWait, sp, log)
                 : m_socket.connect(host, target.port, target.tls, settings, m_maxWait, sp, log);
  sp.m_tlsSession = nullptr;
  settings.m_connectFailReason = sp.m_failReason;
  if (!connected) {
    sp.logSocketResults("connect", log);
    return false;
  }
  if (target.tls) {
    auto session = std::make_unique<TlsSessionInfo>();
    if (m_socket.getTlsSessionInfo(*session)) m_tlsSession = std::move(session);
  }
  m_socket.setKeepAlive(true);
  m_socket.enableTransferRateMonitor(true);
  if (log.m_verboseLogging) m_socket.logSocketOptions(log);
  log.LogInfo(target.tls ? "HTTPS secure channel established." : "HTTP connection succeeded.");
  return true;
}

void HttpConnection::quickCloseHttpConnection(bool quick, ProgressMonitor* monitor, LogBase& log) {
  m_inStep = false;
  m_login = 0;
  m_reader.reset();
  if (m_socket.hasNoConnection()) return;
  const LogContextExitor context(log, "quickCloseHttpConnection");
  m_socket.close(true, !quick, MaxWait::ms(10), monitor, log, quick);
}

void HttpConnection::endRequest(bool keep, SocketParams& sp, LogBase& log) {
  m_inStep = keep && m_sent && !m_cutShort && !m_reader.hasUnread();
  if (!m_inStep) quickCloseHttpConnection(false, sp.m_monitor, log);
}

// ---- sending ----

// Takes the body in pieces of any size. The head leaves with the first one.
class HttpConnection::Sender : public _qxOutput {
 public:
  Sender(HttpConnection& connection, std::string_view head, _clsTls& settings)
      : m_http(connection), m_settings(settings), m_head(head) {}

  bool _writeBytes(const void* bytes, uint32_t n, _qxIoParams& io, LogBase& log) override {
    auto& sp = static_cast<SocketParams&>(io);
    std::string_view rest(static_cast<const char*>(bytes), n);
    if (!m_head.empty()) {
      const size_t room = m_http.m_pieceSize - std::min<size_t>(m_head.size(), m_http.m_pieceSize);
      std::string first(std::exchange(m_head, {}));
      first += rest.substr(0, room);
      rest.remove_prefix(std::min(rest.size(), room));
      if (!sendFirst(first, sp, log)) return false;
    }
    while (!rest.empty()) {
      const bool isLast = rest.size() < m_http.m_pieceSize + m_http.m_pieceSize / 4;  // no crumbs
      const std::string_view piece = isLast ? rest : rest.substr(0, m_http.m_pieceSize);
      if (!mayGoOn(sp, log) || !sendPiece(piece, sp, log)) return false;
      rest.remove_prefix(piece.size());
    }
    return true;
  }
  // Of a request without a body.
  bool flush(SocketParams& sp, LogBase& log) { return m_head.empty() || sendFirst(std::exchange(m_head, {}), sp, log); }

 private:
  bool sendFirst(std::string_view bytes, SocketParams& sp, LogBase& log) {
    return m_http.m_socket.sendBytesThrottled(bytes.data(), uint32_t(bytes.size()), m_http.m_pieceSize,
                                              m_http.m_maxWait, m_settings, sp, log);
  }

  // False when the server has refused the request already, or says more than we can keep before it has all.
  bool mayGoOn(SocketParams& sp, LogBase& log) {
    const Ref<Socket2> connection = m_http.m_socket.getConnection();
    if (!connection || !connection->pollDataAvailable(sp, log)) return bool(connection);
    const bool received = m_http.m_reader.receiveEarly(sp, log);
    m_http.m_cutShort = m_http.m_reader.earlyStatus() >= 300;
    if (m_http.m_cutShort) log.LogInfo("The server has answered before it got the whole request.");
    return received && !m_http.m_cutShort;
  }

  bool sendPiece(std::string_view piece, SocketParams& sp, LogBase& log) {
    const Ref<Socket2> connection = m_http.m_socket.getConnection();
    const MaxWait maxWait = m_http.m_maxWait;
    if (connection->isSshTunnel()) return sendFirst(piece, sp, log);
    // While the socket is full, the server may wait for us to take its answer.
    for (;;) {
      uint32_t sent = 0;
      const bool ok = connection->sendBytes2(piece.data(), uint32_t(piece.size()), m_http.m_pieceSize, true, maxWait,
                                             sent, sp, log);
      m_http.m_socket.recordBytes(piece.data(), sent);
      piece.remove_prefix(sent);
      if (ok) return true;
      if (!sp.m_sendWouldBlock) return false;
      SocketWait wait{connection->getSocketHandle(), true, true};
      sp.clearResults();
      if (waitForSockets(&wait, 1, maxWait, sp, log) != WaitResult::Ready) return false;
      if (wait.canRead && !mayGoOn(sp, log)) return false;
    }
  }

  HttpConnection& m_http;
  _clsTls& m_settings;
  std::string_view m_head;
};

static bool wasLost(const SocketParams& sp) { return (sp.m_connectionClosed || sp.m_fatalError) && !sp.m_aborted; }

bool HttpConnection::sendRequest(std::string_view head, const HttpRequestData* body, _clsTls& settings,
                                 SocketParams& sp, LogBase& log) {
  Sender sender(*this, head, settings);
  m_sent = (!body || body->writeBody(sender, sp, log)) && sender.flush(sp, log);
  if (m_sent || m_cutShort) return true;
  m_lost = wasLost(sp);
  sp.logSocketResults("sendRequest", log);
  quickCloseHttpConnection(true, sp.m_monitor, log);
  return false;
}

// ---- receiving ----

bool HttpConnection::waitForContinue(SocketParams& sp, LogBase& log) {
  return m_reader.hasUnread() ||
         (!m_socket.hasNoConnection() && m_socket.getConnection()->waitReadable(kPatienceForContinue, sp, log));
}

bool HttpConnection::readResponseHeader(HttpResponseHeader& header, StringBuffer& text, SocketParams& sp,
                                        LogBase& log) {
  const LogContextExitor context(log, "readResponseHeader");
  if (!m_reader.readHeader(text, sp, log)) {
    m_answered = !text.isEmpty();
    m_lost = wasLost(sp);
    sp.logSocketResults("readResponseHeader", log);
    quickCloseHttpConnection(true, sp.m_monitor, log);
    return false;
  }
  m_answered = true;
  if (sp.m_monitor) sp.m_monitor->progressInfo("ResponseHeader", text.getString());
  if (log.m_verboseLogging) logMasked(log, "responseHeader", text.view());
  if (header.parseHeader(text.view(), log)) return true;
  logMasked(log, "responseHeader", text.view().substr(0, 2000));
  return refuse("Failed to set response header.", log);
}

bool HttpConnection::readResponseBody(const HttpResponseHeader& header, bool toHead, const HttpBodyTarget& target,
                                      SocketParams& sp, LogBase& log) {
  const LogContextExitor context(log, "readResponseBody");
  const int32_t status = header.getStatusCode();
  if (toHead || status < 200 || status == 204 || status == 304) return true;
  const bool isChunked = header.hasFieldMatching("Transfer-Encoding", "*chunked");
  const bool hasEnd = isChunked || header.hasContentLength();
  m_cutShort = m_cutShort || !hasEnd;
  if (!hasEnd && status >= 300 && header.keepsConnection()) {
    log.LogInfo("The body of this response has no length, and is not read.");
    return true;
  }
  const LogContextExitor reading(log, "readingUntilServerClosesConnection", !hasEnd);
  const bool read = isChunked ? m_reader.readChunked(target, sp, log)
                    : hasEnd  ? m_reader.readCounted(uint64_t(header.getContentLength()), target, sp, log)
                              : m_reader.readToEnd(target, sp, log);
  if (!read) sp.logSocketResults("readResponseBody", log);
  return read;
}

}  // namespace tolvane
