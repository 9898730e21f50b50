// The options of an HTTP client: what it sends with every request, logins, cookies, cache, limits. The public object
// that owns them guards them with its lock. A call works with a copy, since a script may change them while it waits:
// the next customer's login is not for this one's server.
#pragma once
#include <cstdint>
#include <map>
#include <memory>
#include <string>

#include "core/bytes/secure_data.h"
#include "core/call/max_wait.h"
#include "core/lists/hash_map.h"
#include "core/object/ref.h"
#include "core/string/xstring.h"
#include "mail/mime/mime_header.h"
#include "net/login/oauth1.h"

namespace tolvane {

class ClsCache;
class LogBase;

// What a download has left that others may go on from.
struct BegunDownload {
  std::string version;    // the server's tag or date; empty: it has told none
  bool isPacked = false;  // the bytes are there as the server has compressed them
  bool isOther = false;   // they are no part of it, such as an error page
  int64_t size = 0;       // of a body in memory
  uint64_t number = 0;    // later ones have larger numbers
};

struct CacheControl {
  bool m_updateCache = true;
  bool m_fetchFromCache = true;
  bool m_ignoreNoCache = false;
  bool m_ignoreMustRevalidate = false;
  bool m_ignoreStaleExpires = false;     // an Expires date that is a year or more ahead doesn't count
  int32_t m_defaultFreshPeriod = 10080;  // periods are minutes
  int32_t m_freshnessAlgorithm = 1;
  int32_t m_lmFactor = 25;
  int32_t m_maxFreshPeriod = 525600;
  int32_t m_minFreshPeriod = 30;
};

class HttpControl {
  struct Kept {
    _qxHashMap cookies;
    std::map<std::string, BegunDownload> begun;
    uint64_t lastNumber = 0;
  };
  const std::shared_ptr<Kept> m_kept;

 public:
  static constexpr const char* kFirefox = "Mozilla/5.0 (Windows NT 6.3; WOW64; rv:49.0) Gecko/20100101 Firefox/49.0";

  HttpControl();
  HttpControl(const HttpControl& options);  // what calls leave for later ones belongs to both
  HttpControl& operator=(const HttpControl&) = delete;
  ~HttpControl();

  void getPassword(XString& out, LogBase& log) const;  // marks out as a secret
  void setPassword(const XString& password, LogBase& log);
  // An empty value removes all fields of the name.
  void setDefaultHeader(const char* name, const char* value, LogBase& log);
  void logOptions(LogBase& log) const;

  // ---- what goes along with each request ----
  MimeHeader m_defaultHeaders;
  bool m_addHostHeader = true;
  bool m_allowGzip = true;
  bool m_allowHeaderFolding = true;  // only kept: servers refuse folded lines

  // ---- logins ----
  XString m_authMethod;  // "basic", "digest", "negotiate", "ntlm", "oauth1", or empty: what the server asks for
  XString m_login, m_loginDomain;
  XBurnAfterUsing m_accessToken;  // sent as a bearer token
  OAuth1Params m_oauth1;

  // ---- cookies and cache ----
  XString m_cookieDir;  // "memory": they are kept in m_memoryCookies. Empty: neither sent nor saved
  bool m_sendCookies = true, m_saveCookies = true;
  CacheControl m_cacheControl;
  const Ref<ClsCache> m_cache;  // without a root it keeps nothing

  // ---- redirects, limits, times ----
  bool m_followRedirects = true;
  XString m_redirectVerb;
  int32_t m_maxUrlLen = 2000;
  int64_t m_maxResponseSize = 0;  // 0: no limit
  XString m_requiredContentType;
  MaxWait m_readTimeout = MaxWait::ms(60000);
  int32_t m_sendBufferSize = 65535;
  int32_t m_unavailableRetryCount = 0, m_unavailableRetryWaitMs = 2000;
  XString m_streamResponseBodyPath;
  void rememberDownload(const std::string& name, BegunDownload begun);

  // ---- of one call: a guard puts them back on every way out ----
  bool m_progressOnResponse = true;  // else the percentage follows the body of the request

  // ---- what calls leave for later ones ----
  _qxHashMap& m_memoryCookies;
  std::map<std::string, BegunDownload>& m_begun;  // by the path of the file, or the URL of what went into memory

 private:
  mutable DataBuffer m_passwordKey;
  qxSecureString m_password;
};

}  // namespace tolvane
