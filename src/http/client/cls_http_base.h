// What the public classes that speak HTTP have in common: Http, Atom, Rss and Spider. They hold the options, the kept
// connections and the outcome of the last request, and show them to scripts. Any thread may call the public methods;
// the lock is the object's, which a call lends while it waits for a server.
#pragma once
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

class _clsHttp : public _clsTls {
 public:
  void get_AuthToken(XString& out) { read(m_control.m_accessToken, out); }
  void put_AuthToken(const XString& token) { write(m_control.m_accessToken, token); }
  void get_Login(XString& out) { read(m_control.m_login, out); }
  void put_Login(const XString& login) { write(m_control.m_login, login); }
  void get_LoginDomain(XString& out) { read(m_control.m_loginDomain, out); }
  void put_LoginDomain(const XString& domain) { write(m_control.m_loginDomain, domain); }
  void get_Password(XString& out);
  void put_Password(const XString& password);
  bool SetSecurePassword(ClsSecureString* password);

  void get_ProxyDomain(XString& out) { get_HttpProxyHostname(out); }
  void put_ProxyDomain(const XString& host) { put_HttpProxyHostname(host); }
  int32_t get_ProxyPort() { return get_HttpProxyPort(); }
  void put_ProxyPort(int32_t port) { put_HttpProxyPort(port); }
  void get_ProxyAuthMethod(XString& out) { get_HttpProxyAuthMethod(out); }
  void put_ProxyAuthMethod(const XString& method) { put_HttpProxyAuthMethod(method); }
  void get_ProxyLogin(XString& out) { get_HttpProxyUsername(out); }
  void put_ProxyLogin(const XString& login) { put_HttpProxyUsername(login); }
  void get_ProxyLoginDomain(XString& out) { get_HttpProxyDomain(out); }
  void put_ProxyLoginDomain(const XString& domain) { put_HttpProxyDomain(domain); }
  void get_ProxyPassword(XString& out) { get_HttpProxyPassword(out); }
  void put_ProxyPassword(const XString& password) { put_HttpProxyPassword(password); }

  bool get_FollowRedirects() { return read(m_control.m_followRedirects); }
  void put_FollowRedirects(bool follow) { write(m_control.m_followRedirects, follow); }
  int32_t get_MaxUrlLen() { return read(m_control.m_maxUrlLen); }
  void put_MaxUrlLen(int32_t bytes) { write(m_control.m_maxUrlLen, bytes); }
  int32_t get_MaxResponseSize() { return int32_t(read(m_control.m_maxResponseSize)); }  // 0: no limit
  void put_MaxResponseSize(int32_t bytes) { write(m_control.m_maxResponseSize, uint32_t(bytes)); }
  int32_t get_ReadTimeout() { return read(m_control.m_readTimeoutMs) / 1000; }  // in seconds
  void put_ReadTimeout(int32_t seconds);

  void get_UserAgent(XString& out) { getDefaultHeader("User-Agent", out); }
  void put_UserAgent(const XString& name);
  bool get_MimicFireFox() { return read(m_mimicFireFox); }
  void put_MimicFireFox(bool mimic);
  bool get_MimicIE() { return read(m_mimicIE); }
  void put_MimicIE(bool mimic);

  bool get_FetchFromCache() { return read(m_control.m_cacheControl.m_fetchFromCache); }
  void put_FetchFromCache(bool fetch) { write(m_control.m_cacheControl.m_fetchFromCache, fetch); }
  bool get_UpdateCache() { return read(m_control.m_cacheControl.m_updateCache); }
  void put_UpdateCache(bool update) { write(m_control.m_cacheControl.m_updateCache, update); }
  int32_t get_NumCacheLevels();
  void put_NumCacheLevels(int32_t levels);
  int32_t get_NumCacheRoots();
  void AddCacheRoot(const XString& directory);
  bool GetCacheRoot(int32_t index, XString& out);
  void put_CacheDir(const XString& directory);  // in place of all others

  // The last request.
  bool get_WasRedirected() { return m_lastResult.wasRedirected(); }
  void get_FinalRedirectUrl(XString& out);
  bool get_LastFromCache() { return m_lastResult.isFromCache(); }

  // ---- for the classes and engines. The caller holds the lock ----

  virtual void setUserAgent(const char* name) { setRequestHeader("User-Agent", name); }
  // Sets a field that goes along with each request; an empty value removes it.
  void setRequestHeader(const char* name, const char* value);
  void clearLastResult();
  // A request without a body, for classes that want a text. It comes back also when the status of the response makes
  // the call fail. All other requests: http_client.h.
  bool httpRequestStr(const char* verb, const XString& url, XString& out, SocketParams& sp, LogBase& log);

  HttpControl m_control;
  HttpConnPool m_pool;
  HttpResult m_lastResult;
  XString m_lastResponseBody;
  bool m_keepResponseBody = false;  // also above 64 KB
  _qxHashMap m_urlVars;             // "{$name}" in a URL stands for the value

 protected:
  void getDefaultHeader(const char* name, XString& out);

 private:
  bool m_mimicIE = false, m_mimicFireFox = false;
};

}  // namespace tolvane
