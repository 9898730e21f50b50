// Makes the requests of a public class that speaks HTTP, each with all that comes of it: logins, proxies that want one,
// redirects, cookies, the cache, and a second try when a kept connection turns out to be closed. An object serves one
// public call, in the thread and under the lock of its object, which is free while the call waits for a server. The
// calls of an object share its options and its result, so they come one after the other, in a CommandFrame:
//
//   HttpClient http(*this, m_lastResult, frame.sp, frame.log);  // in a class with _clsHttp as its base
//   UrlObject url;
//   DataBuffer body;
//   if (!http.loadUrl(text, url) || !http.quickRequest("GET", url, body)) return false;
//   const int32_t status = m_lastResult.m_responseHeader.getStatusCode();
//
// True: there is a whole answer, whatever its status. After a failure the result may have a status, too, as when the
// answer broke off, or a proxy refused to connect.
//
// Whoever answers may be hostile. A redirect to another host, or from https to http, takes no login, token or cookie of
// the script along.
#pragma once
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "core/bytes/data_buffer.h"
#include "http/client/http_login.h"
#include "http/message/url_object.h"

namespace tolvane {

class HttpConnPool;
class HttpConnection;
class HttpControl;
class HttpResult;
class SocketParams;
class _clsHttp;
class _clsTls;
class _qxHttpRequest;
struct RequestHead;
struct RequestTarget;

class HttpClient {
 public:
  HttpClient(_clsHttp& http, HttpResult& result, SocketParams& sp, LogBase& log);
  HttpClient(HttpControl& options, HttpConnPool& pool, _clsTls& settings, HttpResult& result, SocketParams& sp,
             LogBase& log);
  ~HttpClient();

  // The parts of a URL. A login in it becomes that of the options.
  bool loadUrl(std::string_view text, UrlObject& url);
  // For requests to addresses that somebody else has chosen: what the options hold of logins, tokens and cookies is for
  // this host only, and never leaves https. A login in such an address serves its request alone, so the address is
  // taken apart by UrlObject::loadUrl. Without a call, the host of each request is the right one.
  void keepLoginsFor(std::string_view host, bool tls);

  // A request that is a verb and a URL. The body of the answer, unpacked, replaces what out holds. Redirects change the
  // URL.
  bool quickRequest(std::string_view verb, UrlObject& url, DataBuffer& out);
  // Its head alone, as it would be sent, without a server.
  bool renderQuickRequest(std::string_view verb, const UrlObject& url, StringBuffer& head);
  // The body of the answer goes into a file, as long as the status is below 300. With Resume only what the file lacks
  // is asked for, and a server that sends all of it again replaces it. With Whole the old file stays until the new one
  // is there.
  enum class FileMode : uint8_t { Replace, Append, Resume, Whole };
  bool httpDownload(UrlObject& url, const XString& path, FileMode mode, int64_t& bytesAdded);
  // A whole request. The body may go to the file that the options name.
  bool synchronousRequest(std::string_view host, uint32_t port, bool tls, const _qxHttpRequest& request,
                          DataBuffer& out);

 private:
  struct Job;  // one public call

  bool run(Job& job);
  bool exchange(Job& job);
  bool answerFromCache(Job& job);
  void keepInCache(Job& job);
  bool isForAll(const Job& job) const;
  bool tryOnce(Job& job);
  bool sendAndRead(Job& job, const RequestHead& head);
  bool buildHead(Job& job, const RequestTarget& target, RequestHead& head);
  bool sendRequest(Job& job, const RequestHead& head, bool& isAnswered);
  bool awaitContinue(bool& isAnswered);
  bool readHeader();
  bool takeHeader(Job& job);
  bool hasRequiredContentType();
  bool readBody(Job& job);
  bool openFile(Job& job);
  bool saveCookies(const Job& job);
  void logErrorPage(const DataBuffer& body);
  bool useProxyMethod();

  void warnOfDomainInLogin();
  static RequestTarget targetOf(const Job& job);
  void getAccount(const Job& job, HttpAccount& account) const;  // that may be shown to the server
  uint64_t accountNumber(const Job& job) const;                 // 0: there is none
  bool hasLogin(const Job& job) const;                          // of any kind
  bool answerChallenge(Job& job);
  enum class Next : uint8_t { Follow, Stop, Fail };
  Next followRedirect(Job& job);

  HttpControl& m_options;
  HttpConnPool& m_pool;
  _clsTls& m_settings;
  HttpResult& m_result;
  SocketParams& m_sp;
  LogBase& m_log;
  std::shared_ptr<HttpConnection> m_connection;
  bool m_talksToProxy = false;  // the last answer is its own, and not one that came through it
  HttpLogin m_login;
  struct Home {
    std::string host;
    bool tls;
  };
  std::optional<Home> m_home;  // the host that the logins are for
};

}  // namespace tolvane
