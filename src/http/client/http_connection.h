// One connection to an HTTP server, which is kept for later requests, and what goes out and comes in on it for one of
// them. HttpClient makes the requests. One thread at a time may use an object.
//
//   if (!connection.openHttpConnection(target, options, settings, sp, log)) return false;
//   connection.sendRequest(head, &body, settings, sp, log) && connection.readResponseHeader(header, text, sp, log) &&
//   ... connection.endRequest(true, sp, log);
//
// Only a request that was sent completely, with its answer read to the end, leaves a connection that is used again: who
// doesn't get as far as endRequest(true) leaves one that the next request closes.
#pragma once
#include <cstdint>
#include <memory>
#include <string_view>

#include "http/client/http_reader.h"
#include "net/connection/logged_socket2.h"

namespace tolvane {

class HttpControl;
class HttpRequestData;
class HttpResponseHeader;
class TlsSessionInfo;
struct RequestTarget;

class HttpConnection {
 public:
  HttpConnection();
  ~HttpConnection();

  // Takes the open connection if it is still fit for a request, or connects. A tunnel leads to the server itself, and
  // without one viaProxy tells whether the request goes to a proxy that forwards it.
  bool openHttpConnection(RequestTarget& target, HttpControl& options, _clsTls& settings, SocketParams& sp,
                          LogBase& log);
  static void chooseRoad(RequestTarget& target, _clsTls& settings, LogBase& log);  // sets viaProxy
  bool wasReused() const { return m_reused; }

  // Head and small body leave in one call. When the server refuses the request before it has all of the body, the rest
  // stays unsent, and the answer can be read.
  bool sendRequest(std::string_view head, const HttpRequestData* body, _clsTls& settings, SocketParams& sp,
                   LogBase& log);
  bool waitForContinue(SocketParams& sp, LogBase& log);  // false when no answer has begun in time
  // Interim answers count, too: "100 Continue", early hints. All headers of one request share a limit.
  bool readResponseHeader(HttpResponseHeader& header, StringBuffer& text, SocketParams& sp, LogBase& log);
  bool readResponseBody(const HttpResponseHeader& header, bool toHead, const HttpBodyTarget& target, SocketParams& sp,
                        LogBase& log);
  void leaveRestUnsent() { m_cutShort = true; }  // the server has answered the head alone
  // After a failure: whether the server had closed the kept connection before the request came. A request that it may
  // have carried out is only repeated when that does no harm.
  bool mayRepeat(bool harmless) const { return m_reused && m_lost && !m_answered && (harmless || !m_sent); }

  void endRequest(bool keep, SocketParams& sp, LogBase& log);
  void quickCloseHttpConnection(bool quick, ProgressMonitor* monitor, LogBase& log);
  bool isNotConnected() const { return m_socket.hasNoConnection(); }

  // A login that belongs to the connection, as those with NTLM do.
  void setLogin(uint64_t login) { m_login = login; }
  bool mayServe(uint64_t login) const { return m_login == 0 || m_login == login; }

  LoggedSocket2 m_socket;
  std::unique_ptr<TlsSessionInfo> m_tlsSession;  // to resume; may be null

 private:
  class ProxyInUse;
  class Sender;

  bool isFitForRequest(LogBase& log);

  HttpReader m_reader{m_socket};
  uint64_t m_login = 0;
  MaxWait m_maxWait = MaxWait::ms(60000);
  uint32_t m_pieceSize = 65535;
  bool m_inStep = false;  // no request is under way
  bool m_viaProxy = false;
  StringBuffer m_proxyLogin;  // for that one, when the user's system has it and not the script
  // Of the request that is under way, or was the last one.
  bool m_reused = false, m_sent = false, m_answered = false;
  bool m_cutShort = false;  // the connection ends with it: a part of it or of its answer stayed behind
  bool m_lost = false;      // closed or reset by the server
};

}  // namespace tolvane
