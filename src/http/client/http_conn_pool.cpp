#include "http/client/http_conn_pool.h"

#include <algorithm>

#include "core/string/text_view.h"
#include "http/client/http_connection.h"
#include "net/connection/cls_tls.h"
#include "net/tls/tls_session_info.h"
#include "platform/system.h"

namespace tolvane {
namespace {

constexpr int64_t kLongestIdleMs = 90000, kLongestIdleMsAmazon = 20000;
constexpr size_t kMaxTlsSessions = 16;

}  // namespace

HttpConnPool::HttpConnPool() = default;
HttpConnPool::~HttpConnPool() = default;

bool HttpConnPool::Server::operator==(const Server& other) const {
  return port == other.port && tls == other.tls && settings == other.settings && host == other.host;
}

// Amazon's servers close sooner than others, and a request that meets the end of its connection may be lost.
bool HttpConnPool::isIdleTooLong(const Kept& kept, int64_t now) {
  const bool isAmazon = kept.server.host.find("amazonaws") != std::string::npos;
  return now - kept.lastUsed > (isAmazon ? kLongestIdleMsAmazon : kLongestIdleMs);
}

std::shared_ptr<HttpConnection> HttpConnPool::findAddHttpConn(const Wanted& wanted, _clsTls& settings, LogBase& log) {
  const LogContextExitor context(log, "findAddHttpConn");
  Server server{std::string(wanted.host), wanted.port, wanted.tls, settings.connectionSettings()};
  std::ranges::transform(server.host, server.host.begin(), asciiLower);
  const int64_t now = monotonicMs();
  // A connection that somebody else holds is busy with another request.
  std::erase_if(m_kept, [&](const Kept& kept) { return kept.connection.use_count() == 1 && isIdleTooLong(kept, now); });
  const auto found = std::ranges::find_if(m_kept, [&](const Kept& kept) {
    return kept.connection.use_count() == 1 && kept.server == server && kept.connection->mayServe(wanted.login);
  });
  if (found != m_kept.end()) {
    Kept kept = std::move(*found);
    m_kept.erase(found);
    if (!wanted.forceNew) {
      kept.lastUsed = now;
      return m_kept.emplace_back(std::move(kept)).connection;
    }
    saveTlsSession(kept);
  }
  while (m_maxConnections > 0 && m_kept.size() >= size_t(m_maxConnections)) m_kept.erase(m_kept.begin());
  const auto connection = std::make_shared<HttpConnection>();
  if (wanted.tls) connection->m_tlsSession = takeTlsSession(server);
  m_kept.push_back({std::move(server), connection, now});
  return connection;
}

// ---- TLS sessions ----

void HttpConnPool::clearTlsSessions() { m_tlsSessions.clear(); }

void HttpConnPool::saveTlsSession(const Kept& kept) {
  if (!kept.connection->m_tlsSession) return;
  m_tlsSessions.push_back({kept.server, std::move(kept.connection->m_tlsSession)});
  if (m_tlsSessions.size() > kMaxTlsSessions) m_tlsSessions.pop_front();
}

std::unique_ptr<TlsSessionInfo> HttpConnPool::takeTlsSession(const Server& server) {
  const auto found = std::ranges::find(m_tlsSessions, server, &RecentTlsSession::server);
  if (found == m_tlsSessions.end()) return nullptr;
  std::unique_ptr<TlsSessionInfo> session = std::move(found->session);
  m_tlsSessions.erase(found);
  return session;
}

// ---- closing ----

void HttpConnPool::closeConnectionForDomain(std::string_view domain, LogBase& log) {
  const LogContextExitor context(log, "closeConnectionForDomain");
  log.LogData("domain", std::string(domain).c_str());
  std::erase_if(m_kept, [=](const Kept& kept) { return sameNoCase(kept.server.host, domain); });
}

void HttpConnPool::removeAllHttpConnections(bool quick, ProgressMonitor* monitor, LogBase& log) {
  const LogContextExitor context(log, "removeAllHttpConnections");
  if (log.m_verboseLogging) {
    log.LogDataBool("quickDisconnect", quick);
    log.LogDataInt64("numExistingConnections", int64_t(m_kept.size()));
  }
  const uint32_t start = getTickCount();
  for (const Kept& kept : std::exchange(m_kept, {})) {  // closing may wait, and others may use the pool meanwhile
    if (kept.connection.use_count() > 1) continue;      // it ends with its request
    const LogContextExitor connection(log, "connection");
    if (log.m_verboseLogging) {
      log.LogData("hostname", kept.server.host.c_str());
      log.LogDataUint32("port", kept.server.port);
    }
    saveTlsSession(kept);
    kept.connection->quickCloseHttpConnection(quick, monitor, log);
  }
  if (log.m_verboseLogging) log.LogElapsedMs("timeToCloseAllConnections", start);
}

void HttpConnPool::removeNonConnected(LogBase& log) {
  const LogContextExitor context(log, "removeNonConnected");
  std::erase_if(m_kept, [this](const Kept& kept) {
    if (kept.connection.use_count() > 1 || !kept.connection->isNotConnected()) return false;
    saveTlsSession(kept);
    return true;
  });
}

// ---- limits ----

void HttpConnPool::setBandwidthThrottleDown(uint32_t bytesPerSecond) {
  for (const Kept& kept : m_kept) kept.connection->m_socket.setBandwidthThrottleDown(bytesPerSecond);
}

void HttpConnPool::setBandwidthThrottleUp(uint32_t bytesPerSecond) {
  for (const Kept& kept : m_kept) kept.connection->m_socket.setBandwidthThrottleUp(bytesPerSecond);
}

}  // namespace tolvane
