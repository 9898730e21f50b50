/*
 * Builds the head of an HTTP request: start line, fields and the empty line after them. One
 * builder serves requests without a body, the other those of a request object, for which it also
 * prepares the body and its length. Both begin with genStartLine, which empties the head and fixes
 * the path, then merge cookies and the script's fields in FieldsToSend, and add the logins last,
 * because an OAuth signature covers the path as it is sent. What a redirect's stranger must not
 * get is held back in FieldsToSend and appendAuthorization.
 */
#include "http/client/request_head.h"

#include "core/call/progress.h"
#include "core/log/mask.h"
#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "http/client/http_control.h"
#include "http/client/http_login.h"
#include "http/message/cookie_store.h"
#include "http/message/header_line.h"
#include "http/message/http_request_model.h"
#include "http/message/url_object.h"
#include "net/connection/cls_tcp.h"
#include "text/encoding_convert.h"
#include "text/sys_time.h"

namespace tolvane {
namespace {

using std::string_view;

void report(ProgressMonitor* monitor, const char* name, const char* value) {
  if (monitor) monitor->progressInfo(name, value);
}

void appendBasic(const char* name, string_view login, string_view password, StringBuffer& out) {
  StringBuffer value;
  getBasicLogin(login, password, value);
  appendHeaderLine(name, value.view(), out);
}

// The value of the Authorization field. The settings keep what the last signature was made of.
bool signOAuth1Request(string_view verb, const RequestTarget& target, string_view path, const _qxHttpRequest* request,
                       OAuth1Params& oauth, StringBuffer& value, LogBase& log) {
  const LogContextExitor context(log, "addOAuth1Header");
  // The URL is put together again from what is really sent, including parameters that genStartLine
  // has added to the path. A signature over anything else would not match at the server.
  StringBuffer url(target.tls ? "https://" : "http://");
  UrlObject::appendHost(target.host, int32_t(target.port), target.tls ? 443 : 80, url);
  url.append(path);

  // These settings outlive the request, so the list is emptied before and after; parameters of one
  // request would otherwise be signed with the next.
  oauth.m_extraParams.clear();
  const auto sign = [&](const HttpRequestData& data) {
    for (int i = 0; i < data.getNumParams(); ++i)
      oauth.m_extraParams.emplace_back(data.itemAt(i)->m_name, data.itemAt(i)->data());
  };
  _qxHttpRequest query;
  query.setFromUrl(url.view(), true);
  // Parameters of the URL come first, then those of a form body. The caller passes the request
  // only when there is such a body, so parameters that were moved into the URL are not signed
  // twice.
  sign(query.m_data);
  if (request) sign(request->m_data);

  UrlObject::buildSignatureBaseUrl(url.view(), oauth.m_url);
  oauth.m_method.setString(verb);
  oauth.m_version.setString("1.0");
  // The defaults stay in the settings after the first signature, as they are written only where
  // nothing was set.
  if (oauth.m_callback.isEmpty()) oauth.m_callback.setString("oob");
  if (oauth.m_signatureMethod.isEmpty()) oauth.m_signatureMethod.setString("HMAC-SHA1");
  // Time and nonce are made anew for each signature, since a server may refuse a nonce it has seen
  // before.
  oauth.setTimestampNow();
  const bool ok = oauth.genNonce(20) && oauth.generate(log);
  oauth.m_extraParams.clear();
  // The value is filled even when signing has failed; the caller looks at the result before it
  // writes the line.
  value.setString("OAuth ");
  if (!oauth.m_realm.isEmpty()) value.append3("realm=\"", oauth.m_realm.getString(), "\", ");
  value.appendSb(oauth.m_authorization);
  return ok;
}

// How the parameters are written when they are the body, or a part of the URL.
void appendParams(const _qxHttpRequest& request, StringBuffer& out) {
  // No content type counts as a URL-encoded form. The name is searched without regard to case, so
  // "application/x-www-form-urlencoded; charset=utf-8" matches as well.
  if (request.m_contentType.empty() || findNoCase(request.m_contentType, "urlencoded") != string_view::npos) {
    request.m_data.genUrlEncodedParams(request.m_charset, out);
  } else {
    request.m_data.genRawParams(request.m_charset, out);
  }
}

// The parameters come as they are in a query. False when the verb is no verb.
bool genStartLine(string_view verb, string_view version, const RequestTarget& target, string_view path,
                  string_view params, RequestHead& out, LogBase& log) {
  // Empties the fields too, so it has to run before any field is written.
  out.startLine.clear();
  out.fields.clear();
  if (!isHttpToken(verb)) return refuse("This is no HTTP verb.", "verb", std::string(verb).c_str(), log);
  StringBuffer server, text(path);
  if (target.viaProxy) {
    server.append("http://");
    UrlObject::appendHost(target.host, int32_t(target.port), 80, server);
  }
  if (!params.empty()) {
    // "/a" with "y=2" becomes "/a?y=2", and "/a?x=1" becomes "/a?x=1&y=2".
    text.appendChar(text.containsChar('?') ? '&' : '?');
    text.append(params);
  }
  text.replaceAllOccurrences("#", "%23");  // a part of a value here, but servers end the URL there
  // Kept in the head, because the OAuth signature has to use the path in its final form.
  out.path = requestLineText(text.view());
  appendRequestLine(verb, server.view(), out.path, version, out.startLine);
  if (log.m_verboseLogging) logMasked(log, "startLine", trimmedView(out.startLine.view()));
  return true;
}

void appendHostHeader(const RequestTarget& target, StringBuffer& out) {
  appendHeaderLine("Host", hostFieldValue(target.host, target.port, target.tls), out);
}

// One Authorization line at most: the connection's value, else the script's own field, which is not written here, a
// token, OAuth 1.0a, or Basic. The request, which may be null, is for OAuth: it signs the parameters of a form.
bool appendAuthorization(string_view connectionValue, bool hasOwnField, const RequestTarget& target, string_view verb,
                         const _qxHttpRequest* request, HttpControl& options, RequestHead& head,
                         ProgressMonitor* monitor, LogBase& log) {
  constexpr const char* kName = "Authorization";
  StringBuffer& out = head.fields;
  // True without a line written means that no login is due; false is left for a failure.
  if (!connectionValue.empty()) return appendHeaderLine(kName, connectionValue, out);
  if (hasOwnField) return true;
  const string_view method = options.m_authMethod.view();
  StringBuffer value;
  value.setSecureFlag(true);
  // A stranger gets neither token nor signature. It can still get Basic below, but only from
  // target.account, which getAccount leaves empty for a stranger unless a URL brought a login for
  // it.
  if (!target.isStranger && !options.m_accessToken.isEmpty()) {
    value.append2("Bearer ", options.m_accessToken.getUtf8());
    return appendHeaderLine(kName, value.view(), out);
  }
  if (!target.isStranger && method == "oauth1") {
    return signOAuth1Request(verb, target, head.path, request, options.m_oauth1, value, log) &&
           appendHeaderLine(kName, value.view(), out);
  }
  // With no method set, Basic goes out unasked only over TLS. Over plain HTTP it has to be chosen
  // by name, as it hardly hides the password. For "digest" or "ntlm" nothing is written here.
  const bool sendsBasic = method == "basic" || (method.empty() && target.tls);
  if (!target.account || !sendsBasic) return true;
  log.LogInfo("Adding Basic Authentication Header");
  log.LogDataX("login", target.account->login);
  report(monitor, "HttpAuth", "Adding Basic Authentication Header");
  if (target.account->password.isEmpty()) log.LogInfo("Warning: password is empty.");
  appendBasic(kName, target.account->login.view(), target.account->password.view(), out);
  return true;
}

void appendProxyAuthorization(const RequestTarget& target, const _clsHttpProxyClient& proxy, StringBuffer& out,
                              ProgressMonitor* monitor, LogBase& log) {
  // A ready value for the proxy goes before the settings. Without viaProxy neither is written,
  // since the line would reach the server itself.
  if (target.viaProxy && !target.proxyLogin.empty())
    return void(appendHeaderLine("Proxy-Authorization", target.proxyLogin, out));
  if (!target.viaProxy || proxy.m_httpProxyUsername.isEmpty() || proxy.m_httpProxyPassword.isEmpty() ||
      !proxy.m_httpProxyAuthMethod.equalsIgnoreCaseUtf8("basic"))
    return;
  log.LogInfo("Adding Basic Proxy Authentication Header");
  log.LogDataX("proxyLogin", proxy.m_httpProxyUsername);
  report(monitor, "HttpAuth", "Adding Proxy Authentication Header");
  appendBasic("Proxy-Authorization", proxy.m_httpProxyUsername.view(), proxy.m_httpProxyPassword.view(), out);
}

// The fields of a script as they go out, and all cookies in one line: a server that gets two Cookie or Authorization
// lines takes neither.
class FieldsToSend {
 public:
  // Works on the caller's fields and copies them only when one has to change, so `own` must
  // outlive this object. The object itself must not be copied: m_fields may point to its own
  // m_edited.
  FieldsToSend(const MimeHeader& own, const RequestTarget& target, bool hasAuthorization, const StringBuffer& stored)
      : m_fields(&own) {
    const bool dropsLogin = target.isStranger || hasAuthorization;
    // A stranger loses the cookies the script has set by hand, but not the stored ones, which were
    // looked up for its host. Otherwise "a=1" by hand and "b=2" from the store become "a=1; b=2".
    const string_view ownCookies = target.isStranger ? string_view() : own.valueOf("Cookie");
    StringBuffer cookies(ownCookies);  // of two with one name, servers take the first
    if (!cookies.isEmpty() && !stored.isEmpty()) cookies.append("; ");
    cookies.append(stored.view());
    if (!cookies.isEmpty()) appendHeaderLine("Cookie", cookies.view(), m_cookieLine);
    if (own.hasField("Cookie")) edit().removeField("Cookie", true);
    if (dropsLogin && own.hasField("Authorization")) edit().removeField("Authorization", true);
    // The loop walks over `own`, which stays unchanged while edit() removes from the copy. So
    // neither the index nor the view of the name is disturbed by a removal.
    for (int i = own.getNumFields(); target.isStranger && i-- > 0;) {
      const string_view name = own.fieldAt(i)->name().view();
      const bool isForProxy = target.viaProxy && sameNoCase(name, "Proxy-Authorization");
      // The login for the proxy stays, since the proxy is the same wherever a redirect leads.
      if (isSecretField(name) && !isForProxy) edit().removeField(name, true);
    }
    // Asked only after the removals: a field that was dropped must not keep appendAuthorization
    // from writing another.
    m_hasLogin = m_fields->hasField("Authorization");
  }
  MimeHeader& edit() {
    // Only the first call copies. Later ones find m_fields on the copy already and keep the
    // earlier changes.
    if (m_fields != &m_edited) m_edited.copyFrom(*m_fields);
    m_fields = &m_edited;
    return m_edited;
  }
  const MimeHeader* operator->() const { return m_fields; }
  const char* cookieLine() const { return m_cookieLine.getString(); }
  bool hasLogin() const { return m_hasLogin; }

 private:
  const MimeHeader* m_fields;
  MimeHeader m_edited;
  StringBuffer m_cookieLine;
  bool m_hasLogin;
};

}  // namespace

void getStoredCookies(const HttpControl& options, const RequestTarget& target, string_view path, StringBuffer& out,
                      LogBase& log) {
  // An empty result means that no cookies are to be sent, be it that the option is off, no place
  // for them is set, or none fits. hasLogin relies on this as well.
  out.clear();
  if (options.m_cookieDir.isEmpty() || !options.m_sendCookies) {
    if (!log.m_verboseLogging) return;
    log.LogInfo("Not auto-adding cookies.");
    log.LogDataBool("sendCookies", options.m_sendCookies);
    log.LogDataX("cookieDir", options.m_cookieDir);
    return;
  }
  const LogContextExitor context(log, "addCookies");
  _qxCookieJar cookies;
  CookieMgr(options.m_cookieDir.view(), &options.m_memoryCookies).loadCookieJar(target.host, cookies, log);
  // The query is cut off before paths are compared: "/shop/cart?id=5" is looked up as
  // "/shop/cart".
  cookies.buildCookieHeader(target.host, target.tls, std::string(path.substr(0, path.find('?'))).c_str(), out);
  out.trimWhitespace();
}

static void appendCookies(HttpControl& options, const RequestTarget& target, string_view path, StringBuffer& out,
                          ProgressMonitor* monitor, LogBase& log) {
  // This replaces what `out` held.
  getStoredCookies(options, target, path, out, log);
  if (!out.isEmpty()) report(monitor, "CookieToSend", out.getString());
}

bool buildQuickRequest(const QuickRequest& request, const RequestTarget& target, string_view authorization,
                       HttpControl& options, const _clsHttpProxyClient& proxy, RequestHead& out,
                       ProgressMonitor* monitor, LogBase& log) {
  const LogContextExitor context(log, "buildQuickRequest");
  if (!genStartLine(request.verb, "1.1", target, request.path, {}, out, log)) return false;
  StringBuffer cookies;
  appendCookies(options, target, request.path, cookies, monitor, log);
  FieldsToSend fields(request.fields, target, !authorization.empty(), cookies);
  // After a redirect a Host field of the script would still name the first server, so it gives way
  // to the real one even when the option is off.
  if (options.m_addHostHeader || target.isRedirected) {
    if (fields->hasField("Host")) fields.edit().removeField("Host", true);
    appendHostHeader(target, out.fields);
  }
  // The parts of a compressed answer don't fit to what was unpacked of an earlier one.
  if (request.from != 0) fields.edit().replaceField("Accept-Encoding", request.isPacked ? "gzip" : "identity", log);
  fields->getMimeHeaderHttp1(out.fields, CodePage::utf8, options.m_allowGzip, true, fields.cookieLine(), log);
  // One condition is enough: a server that gets an ETag to compare ignores the date anyway.
  if (!request.etag.empty()) {
    appendHeaderLine("If-None-Match", request.etag, out.fields);
  } else if (request.lastModified) {
    StringBuffer date;
    request.lastModified->toRfc822Sb(date);
    appendHeaderLine("If-Modified-Since", date.view(), out.fields);
  }
  // From 1000 on, the line is "bytes=1000-". If-Range makes the server send the whole content when
  // the version has changed, so that parts of two versions are not joined.
  if (request.from != 0) {
    appendHeaderLine("Range", "bytes=" + std::to_string(request.from) + "-", out.fields);
    if (!request.version.empty()) appendHeaderLine("If-Range", request.version, out.fields);
  }
  // Without a length, some servers refuse a POST or PUT or wait for a body.
  if (request.verb != "GET" && request.verb != "HEAD" && request.verb != "DELETE")
    appendHeaderLine("Content-Length", "0", out.fields);
  // There are no form parameters here, hence no request to sign; those in the path are signed with
  // it.
  if (!appendAuthorization(authorization, fields.hasLogin(), target, request.verb, nullptr, options, out, monitor, log))
    return false;
  appendProxyAuthorization(target, proxy, out.fields, monitor, log);
  return out.fields.appendCRLF();
}

bool generateRequestHeader(_qxHttpRequest& request, const RequestTarget& target, bool authOnly,
                           string_view authorization, HttpControl& options, const _clsHttpProxyClient& proxy,
                           RequestHead& out, ProgressMonitor* monitor, LogBase& log) {
  const LogContextExitor context(log, "generateRequestHeader");
  const std::string verb = sentVerb(request.getVerb());
  HttpRequestData& data = request.m_data;
  // The size is not used here. Asking for it early finds an unreadable file before any part of the
  // head is built.
  if (int64_t size; data.hasBodyFile() && !data.getBodyFileSize(size, log))
    return refuse("The file with the body cannot be read.", log);
  const BodyKind kind = request.bodyKind();
  const bool sendsItems = kind == BodyKind::kParams || kind == BodyKind::kFormData || kind == BodyKind::kMultipart;
  // Only the two multipart kinds can carry files. Without this check they would be left out
  // silently.
  if (data.hasFiles() && (!sendsItems || kind == BodyKind::kParams))
    return refuse("Files can only go along in a POST or PUT request of the type multipart/form-data.", log);
  StringBuffer params;
  // Parameters that no body carries go into the URL, as with a GET.
  if (!sendsItems && data.getNumParams() > 0) appendParams(request, params);
  if (!genStartLine(verb, request.m_httpVersion, target, request.sentPath(), params.view(), out, log)) return false;

  // The body, and what tells of it.
  out.bodyKind = authOnly ? BodyKind::kNone : kind;
  HttpRequestData::Form form{.charset = request.m_charset, .boundary = {}, .params = {}};
  StringBuffer typeLine, lengthLine;
  // Also sets the boundary in the form, so it has to come before prepareBody, which takes the form
  // over and needs the same boundary as the type line.
  request.genContentTypeHdrLine(typeLine, form.boundary);
  if (authOnly) typeLine.clear();
  if (out.bodyKind == BodyKind::kParams) {
    StringBuffer text;
    if (request.m_contentType.starts_with("text/")) {
      if (!data.genParamText(0, request.m_charset, text, log)) return false;
    } else {
      appendParams(request, text);
    }
    form.params = text.view();
  }
  if (!data.prepareBody(out.bodyKind, std::move(form), out.bodySize, log))
    return refuse("Failed to get the size of the request body.", log);
  // A DELETE without a body tells a length of 0, a GET without one tells none. With authOnly only
  // POST and PUT tell it.
  const bool tellsLength =
      authOnly ? verb == "POST" || verb == "PUT" : out.bodyKind != BodyKind::kNone || (verb != "GET" && verb != "HEAD");
  if (tellsLength) appendHeaderLine("Content-Length", std::to_string(out.bodySize), lengthLine);

  StringBuffer cookies;
  appendCookies(options, target, request.getPath(), cookies, monitor, log);
  const FieldsToSend fields(request.fields(), target, !authorization.empty(), cookies);
  // A host set by the script holds for the first server only; after a redirect the target's own
  // name is used.
  if (request.m_host.empty() || target.isRedirected) {
    appendHostHeader(target, out.fields);
  } else {
    appendHeaderLine("Host", request.m_host, out.fields);
  }
  fields->getMimeHeaderHttp3(out.fields, CodePage::utf8, fields.cookieLine(), typeLine.getString(),
                             lengthLine.getString(), log);
  // The parameters are signed as a form only if that form is really sent with this head.
  const bool signsForm = !authOnly && request.hasFormBody();
  if (!appendAuthorization(authorization, fields.hasLogin(), target, verb, signsForm ? &request : nullptr, options, out,
                           monitor, log))
    return false;
  appendProxyAuthorization(target, proxy, out.fields, monitor, log);
  return out.fields.appendCRLF();
}

}  // namespace tolvane
