// What the public classes that speak HTTP have in common: Http, Atom, Rss and Spider. They hold the options, the kept
// connections and the outcome of the last request, and show them to scripts. Any thread may call the public methods;
// the lock is the object's, which a call lends while it waits for a server.
#pragma once
#include <atomic>
#include <memory>
#include <string_view>

#include "core/lists/hash_map.h"
#include "http/client/http_conn_pool.h"
#include "http/client/http_control.h"
#include "http/message/http_result.h"
#include "net/connection/cls_tls.h"

namespace tolvane {

class ClsSecureString;
class SocketParams;
class UrlObject;

class _clsHttp : public _clsTls {
 public:
  /// A token that goes along as `Authorization: Bearer ...`.
  void get_AuthToken(XString& out) { read(m_control.m_accessToken, out); }
  void put_AuthToken(const XString& token) { write(m_control.m_accessToken, token); }
  /// The login for the server.
  void get_Login(XString& out) { read(m_control.m_login, out); }
  void put_Login(const XString& login) { write(m_control.m_login, login); }
  /// The Windows domain of the login, for NTLM.
  void get_LoginDomain(XString& out) { read(m_control.m_loginDomain, out); }
  void put_LoginDomain(const XString& domain) { write(m_control.m_loginDomain, domain); }
  /// The password for the server.
  void get_Password(XString& out);
  void put_Password(const XString& password);
  /// The same as `Password`, from a `SecureString`.
  bool SetSecurePassword(ClsSecureString* password);

  /// The HTTP proxy's host name; empty: none.
  void get_ProxyDomain(XString& out) { get_HttpProxyHostname(out); }
  void put_ProxyDomain(const XString& host);
  /// The port of the HTTP proxy, 80 at first.
  int32_t get_ProxyPort() { return get_HttpProxyPort(); }
  void put_ProxyPort(int32_t port);
  /// How to log in to the HTTP proxy: `basic`, `digest`, `ntlm` or `negotiate`.
  void get_ProxyAuthMethod(XString& out) { get_HttpProxyAuthMethod(out); }
  void put_ProxyAuthMethod(const XString& method);
  /// The login for the HTTP proxy.
  void get_ProxyLogin(XString& out) { get_HttpProxyUsername(out); }
  void put_ProxyLogin(const XString& login) { put_HttpProxyUsername(login); }
  /// The Windows domain of the proxy login, for NTLM.
  void get_ProxyLoginDomain(XString& out) { get_HttpProxyDomain(out); }
  void put_ProxyLoginDomain(const XString& domain) { put_HttpProxyDomain(domain); }
  /// The password for the HTTP proxy.
  void get_ProxyPassword(XString& out) { get_HttpProxyPassword(out); }
  void put_ProxyPassword(const XString& password) { put_HttpProxyPassword(password); }

  /// Goes on to where a redirect points, as at first.
  bool get_FollowRedirects() { return read(m_control.m_followRedirects); }
  void put_FollowRedirects(bool follow) { write(m_control.m_followRedirects, follow); }
  /// Longer URLs are refused.
  int32_t get_MaxUrlLen() { return read(m_control.m_maxUrlLen); }
  void put_MaxUrlLen(int32_t bytes) { write(m_control.m_maxUrlLen, bytes); }
  /// The most bytes that a response may have; 0: no limit. Even then, a compressed one that takes more than 256 MB of
  /// memory is refused once it has grown to 100 times its size.
  int32_t get_MaxResponseSize() { return int32_t(read(m_control.m_maxResponseSize)); }
  void put_MaxResponseSize(int32_t bytes) { write(m_control.m_maxResponseSize, uint32_t(bytes)); }
  /// Seconds without a byte from the server after which a call gives up.
  int32_t get_ReadTimeout() { return read(m_control.m_readTimeout).forScript() / 1000; }
  void put_ReadTimeout(int32_t seconds);

  /// What the client calls itself: a Firefox browser, if you set nothing.
  void get_UserAgent(XString& out) { getDefaultHeader("User-Agent", out); }
  void put_UserAgent(const XString& name);
  /// Calls itself a Firefox browser: see `UserAgent`.
  bool get_MimicFireFox() { return read(m_mimicFireFox); }
  void put_MimicFireFox(bool mimic);
  /// Calls itself an Internet Explorer: see `UserAgent`.
  bool get_MimicIE() { return read(m_mimicIE); }
  void put_MimicIE(bool mimic);

  /// Takes fresh responses from the cache. It needs a cache root.
  bool get_FetchFromCache() { return read(m_control.m_cacheControl.m_fetchFromCache); }
  void put_FetchFromCache(bool fetch) { write(m_control.m_cacheControl.m_fetchFromCache, fetch); }
  /// Puts responses into the cache, but for those to requests with a login. It needs a cache root.
  bool get_UpdateCache() { return read(m_control.m_cacheControl.m_updateCache); }
  void put_UpdateCache(bool update) { write(m_control.m_cacheControl.m_updateCache, update); }
  /// How deep the folders below a cache root go: 0 to 2 levels.
  int32_t get_NumCacheLevels();
  void put_NumCacheLevels(int32_t levels);
  /// The number of folders that `AddCacheRoot` has added.
  int32_t get_NumCacheRoots();
  /// Adds a folder for the cache. With several, the files are spread over them.
  void AddCacheRoot(const XString& directory);
  /// The path of a cache root.
  bool GetCacheRoot(int32_t index, XString& out);
  /// The folder for the cache, in place of all others.
  void put_CacheDir(const XString& directory);

  /// Whether the last request was redirected.
  bool get_WasRedirected() { return m_lastResult.wasRedirected(); }
  /// The URL that the last redirect led to.
  void get_FinalRedirectUrl(XString& out);
  /// Whether the last response came from the cache.
  bool get_LastFromCache() { return m_lastResult.isFromCache(); }

  int64_t heapBytes() const override { return m_heapBytes; }

  // ---- for the classes and engines. The caller holds the lock ----

  virtual void setUserAgent(const char* name) { setRequestHeader("User-Agent", name); }
  // Sets a field that goes along with each request; an empty value removes it.
  void setRequestHeader(const char* name, const char* value);
  void clearLastResult();
  bool keepsBodyOf(uint32_t bytes) const { return m_keepResponseBody || bytes <= 65536; }
  void setLastBody(const XString& text);
  // A request without a body, for classes that want a text. It comes back also when the status of the response makes
  // the call fail. All other requests: http_client.h.
  // The login of `start` is for the other pages of its site, too.
  bool httpRequestStr(const char* verb, const XString& url, XString& out, SocketParams& sp, LogBase& log,
                      const UrlObject* start = nullptr);

  // The body of the last response as a text, in the charset that it is written in. Empties the body.
  void takeBodyText(DataBuffer& body, XString& out, LogBase& log);

  HttpControl m_control;
  HttpConnPool m_pool;
  HttpResult m_lastResult;
  XString m_lastResponseBody;       // set by setLastBody
  bool m_keepResponseBody = false;  // also above 64 KB
  _qxHashMap m_urlVars;             // "{$name}" in a URL stands for the value

 protected:
  void getDefaultHeader(const char* name, XString& out);

 private:
  bool m_mimicIE = false, m_mimicFireFox = false;
  XString m_ownProxyAuthMethod;  // as the script has set it, whatever a proxy has asked for since
  std::atomic<int64_t> m_heapBytes{0};  // of the last body
};

}  // namespace tolvane
