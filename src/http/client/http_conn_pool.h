// The kept connections of one HTTP client: a later request to the same server goes over the same one. The pool hands
// out connection objects; whether a socket is still alive, and opening it anew, is the connection's work.
//
// Any thread may call everything here. A connection lives as long as somebody holds it, so that a driver goes on with
// its own whatever the pool drops meanwhile. One thread at a time may use a connection.
#pragma once
#include <cstdint>
#include <deque>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "core/string/xstring.h"

namespace tolvane {

class HttpConnection;
class HttpControl;
class LogBase;
class ProgressMonitor;
class TlsSessionInfo;
class _clsHttp;

class HttpConnPool {
 public:
  HttpConnPool();
  HttpConnPool(const HttpConnPool&) = delete;
  HttpConnPool& operator=(const HttpConnPool&) = delete;
  ~HttpConnPool();  // ends the connections without a word to the servers

  // A connection serves requests that equal in all of this. The settings are those of proxies, TLS and logins, as one
  // number: after a change no older connection fits any more.
  struct Server {
    std::string host;  // in small letters
    uint32_t port = 0;
    bool tls = false;
    uint64_t settings = 0;
    bool operator==(const Server&) const = default;
  };

  // The kept connection to the server, or a new one that connects with its first request. forceNew: the kept one is
  // dropped. Null when there is no memory.
  std::shared_ptr<HttpConnection> findAddHttpConn(std::string_view host, uint32_t port, bool tls, bool forceNew,
                                                  HttpControl& options, _clsHttp& settings, LogBase& log);
  void closeConnectionForDomain(std::string_view domain, LogBase& log);  // whatever its port
  void removeAllHttpConnections(bool quick, ProgressMonitor* monitor, LogBase& log);
  void removeNonConnected(LogBase& log);
  void clearTlsSessions();  // they let the next connection to a server begin faster

  int32_t getMaxConnections() const;
  void setMaxConnections(int32_t n);  // 0: no limit
  void setBandwidthThrottleDown(uint32_t bytesPerSecond);
  void setBandwidthThrottleUp(uint32_t bytesPerSecond);
  void getSessionLogPath(XString& out) const;  // where the traffic of all connections is written; empty: nowhere
  void setSessionLogPath(const XString& path);

 private:
  struct Kept {
    Server server;
    std::shared_ptr<HttpConnection> connection;
    uint32_t lastUsed = 0;  // monotonicMs
  };
  struct RecentTlsSession {
    std::string host;
    std::unique_ptr<TlsSessionInfo> session;
  };

  mutable std::mutex m_lock;
  int32_t m_maxConnections = 10;
  std::vector<Kept> m_kept;  // the one used last stands last
  std::deque<RecentTlsSession> m_tlsSessions;
  XString m_sessionLogPath;
};

}  // namespace tolvane
