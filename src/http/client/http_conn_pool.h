// The kept connections of one HTTP client: a later request to the same server goes over the same one. The pool hands
// out connection objects; whether a socket is still alive, and opening it anew, is the connection's work.
//
// The lock of the public object that owns the pool guards it. A connection lives as long as somebody holds it, so that
// a request goes on with its own whatever the pool drops meanwhile.
#pragma once
#include <cstdint>
#include <deque>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "core/string/xstring.h"
#include "net/connection/connection_settings.h"

namespace tolvane {

class HttpConnection;
class LogBase;
class ProgressMonitor;
class TlsSessionInfo;
class _clsTls;

class HttpConnPool {
 public:
  HttpConnPool();
  HttpConnPool(const HttpConnPool&) = delete;
  HttpConnPool& operator=(const HttpConnPool&) = delete;
  ~HttpConnPool();  // ends the connections without a word to the servers

  struct Wanted {
    std::string_view host;
    uint32_t port = 0;
    bool tls = false;
    uint64_t login = 0;     // a connection that is logged in serves only this login; 0: none
    bool forceNew = false;  // the kept one is dropped
  };
  // The kept connection to the server, or a new one that connects with its first request. After a change of the
  // settings (proxies, TLS, local address) no older one fits any more.
  std::shared_ptr<HttpConnection> findAddHttpConn(const Wanted& wanted, _clsTls& settings, LogBase& log);
  void closeConnectionForDomain(std::string_view domain, LogBase& log);  // whatever its port
  void removeAllHttpConnections(bool quick, ProgressMonitor* monitor, LogBase& log);
  void removeNonConnected(LogBase& log);
  void clearTlsSessions();  // they let the next connection to a server begin faster

  int32_t getMaxConnections() const { return m_maxConnections; }
  void setMaxConnections(int32_t n) { m_maxConnections = n; }  // 0: no limit
  void setBandwidthThrottleDown(uint32_t bytesPerSecond);
  void setBandwidthThrottleUp(uint32_t bytesPerSecond);

  XString m_sessionLogPath;  // where the traffic of all connections is written; empty: nowhere

 private:
  struct Server {
    std::string host;  // in small letters
    uint32_t port = 0;
    bool tls = false;
    ConnectionSettings settings;
    bool operator==(const Server& other) const;
  };
  struct Kept {
    Server server;
    std::shared_ptr<HttpConnection> connection;
    int64_t lastUsed = 0;  // monotonicMs
  };
  struct RecentTlsSession {
    Server server;
    std::unique_ptr<TlsSessionInfo> session;
  };

  static bool isIdleTooLong(const Kept& kept, int64_t now);
  void saveTlsSession(const Kept& kept);
  std::unique_ptr<TlsSessionInfo> takeTlsSession(const Server& server);

  int32_t m_maxConnections = 10;
  std::vector<Kept> m_kept;  // the one used last stands last
  std::deque<RecentTlsSession> m_tlsSessions;
};

}  // namespace tolvane
