// Makes the requests of a public class that speaks HTTP, each with all that comes of it: logins, proxies that want one,
// redirects, cookies, the cache, and a second try when a kept connection turns out to be closed. An object serves one
// public call, in the thread and under the lock of its object, which is free while the call waits for a server:
// the options are those of its beginning. The calls of an object share its result, so they come one after the other, in
// a CommandFrame:
//
//   HttpClient http(*this, m_lastResult, frame.sp, frame.log);  // in a class with _clsHttp as its base
//   UrlObject url;
//   DataBuffer body;
//   if (!url.loadUrl(text, frame.log) || !http.quickRequest("GET", url, body)) return false;
//   const int32_t status = m_lastResult.m_responseHeader.getStatusCode();
//
// True: there is a whole answer, whatever its status. After a failure the result may have a status, too, as when the
// answer broke off, or a proxy refused to connect.
//
// Whoever answers may be hostile. A redirect to another host or port, or from https to http, takes no login, token or
// cookie of the script along. A login in a URL is for its server and this call alone.
#pragma once
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "core/bytes/data_buffer.h"
#include "http/client/http_control.h"
#include "http/client/http_login.h"
#include "http/message/url_object.h"

namespace tolvane {

class HttpConnPool;
class HttpConnection;
class HttpResult;
class SocketParams;
class _clsHttp;
class _clsTls;
class _qxHttpRequest;
class MimeHeader;
struct BegunDownload;
struct RequestHead;
struct RequestTarget;

// Signs the requests of one call, each for where it goes: also what follows redirects.
class HttpSigner {
 public:
  virtual ~HttpSigner() = default;
  virtual bool mayFollowTo(const UrlObject& url) const = 0;  // where a redirect leads
  // The path stands in the URL as it is sent.
  virtual bool sign(std::string_view verb, const UrlObject& url, MimeHeader& fields, LogBase& log) = 0;
};

class HttpClient {
 public:
  HttpClient(_clsHttp& http, HttpResult& result, SocketParams& sp, LogBase& log);
  HttpClient(HttpControl& options, HttpConnPool& pool, _clsTls& settings, HttpResult& result, SocketParams& sp,
             LogBase& log);
  ~HttpClient();

  // For requests to addresses that somebody else has chosen: what the options hold of logins, tokens and cookies is for
  // this server only. Without a call, it is for the server of each request.
  void keepLoginsFor(const Origin& home) { m_home = home; }
  // The signature takes the place of other logins.
  void signWith(HttpSigner& signer) { m_signer = &signer; }
  // For a body in memory, of which there are so many bytes: asks for what is missing. What is known of them may be
  // null. goesOn: the body of the answer belongs behind them, and not in their place.
  static BegunDownload begunBy(const HttpResponseHeader& answer, bool staysPacked);
  bool resumeRequest(UrlObject& url, int64_t size, const BegunDownload* begun, DataBuffer& out, bool& goesOn);

  // A request that is a verb and a URL. The body of the answer, unpacked, replaces what out holds. Redirects change the
  // URL.
  bool quickRequest(std::string_view verb, UrlObject& url, DataBuffer& out);
  // Its head alone, as it would be sent, without a server.
  bool renderQuickRequest(std::string_view verb, UrlObject& url, StringBuffer& head);
  // The body of the answer goes into a file, as long as the status is below 300. With Resume only what the file lacks
  // is asked for, and a server that sends all of it again replaces it. With Whole the old file stays until the new one
  // is there. The body of another status goes into errorPage.
  enum class FileMode : uint8_t { Replace, Append, Resume, Whole };
  bool httpDownload(UrlObject& url, const XString& path, FileMode mode, DataBuffer& errorPage);
  // A whole request. The body may go to the file that the options name.
  // Of the server's URL, host, port, TLS and login count.
  bool synchronousRequest(const UrlObject& server, const _qxHttpRequest& request, DataBuffer& out);

 private:
  struct Job;  // one public call

  bool run(Job& job);
  bool exchangeOrBeginAnew(Job& job);
  bool isSameEntity(const Job& job) const;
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
  bool hasRequiredContentType(const HttpResponseHeader& answer);
  bool readBody(Job& job);
  bool openFile(Job& job);
  bool saveCookies(const Job& job);
  void logErrorPage(const DataBuffer& body);
  bool useProxyMethod();

  void warnOfDomainInLogin();
  static RequestTarget targetOf(const Job& job, const HttpAccount& account);
  void getAccount(const Job& job, HttpAccount& account) const;  // that may be shown to the server
  uint64_t accountNumber(const Job& job) const;                 // 0: there is none
  bool hasLogin(const Job& job) const;                          // of any kind
  bool answerChallenge(Job& job);
  enum class Next : uint8_t { Follow, Stop, Fail };
  Next followRedirect(Job& job);

  HttpControl m_options;  // as the call has found them
  HttpConnPool& m_pool;
  _clsTls& m_settings;
  HttpResult& m_result;
  SocketParams& m_sp;
  LogBase& m_log;
  std::shared_ptr<HttpConnection> m_connection;
  bool m_talksToProxy = false;  // the last answer is its own, and not one that came through it
  HttpLogin m_login;
  std::optional<Origin> m_home;  // the server that the logins are for
  HttpSigner* m_signer = nullptr;

  // Of a download that goes on where an earlier one has ended.
  int64_t m_resumedFrom = 0;               // 0: it begins
  const BegunDownload* m_begun = nullptr;  // what is known of the beginning
  int64_t m_beginningIsOf = 0;             // the time at which it was written, if that is known
  bool m_beginsAnew = false;               // it is from something else
};

}  // namespace tolvane
