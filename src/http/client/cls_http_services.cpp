// Cookies, tokens, and what needs no request of its own.
#include "core/classes/cls_hashtable.h"
#include "core/log/mask.h"
#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "crypto/keys/cls_private_key.h"
#include "docs/html/html_help.h"
#include "docs/json/cls_json_object.h"
#include "http/client/cls_http_frame.h"
#include "http/client/cls_http_response.h"
#include "http/client/http_client.h"
#include "http/message/cookie_store.h"
#include "http/message/http_request_model.h"
#include "net/connection/socket2.h"
#include "net/jose/jose.h"
#include "pki/cert/cls_cert.h"
#include "text/content_coding.h"
#include "text/date_parser.h"
#include "xml/tree/tree_info.h"
#include "xml/tree/tree_node.h"

namespace tolvane {

// ---- Cookies ----

bool ClsHttp::GetCookieXml(const XString& domain, XString& out) {
  MethodFrame frame(*this, "GetCookieXml");
  frame.log.LogDataX("domain", domain);
  frame.log.LogDataX("cookieDir", m_control.m_cookieDir);
  StringBuffer xml;
  // Made anew for the call from the current directory setting and the cookies in memory, the same
  // pair that SetCookieXml writes through.
  const CookieMgr cookies(m_control.m_cookieDir.view(), &m_control.m_memoryCookies);
  return frame.done(cookies.loadXml(domain.view(), xml, frame.log) && out.takeUtf8Sb(xml));
}

bool ClsHttp::SetCookieXml(const XString& domain, const XString& xml) {
  MethodFrame frame(*this, "SetCookieXml");
  frame.log.LogDataX("domain", domain);
  frame.log.LogDataUint32("cookieXmlSize", xml.getSizeUtf8());
  frame.log.LogDataX("cookieDir", m_control.m_cookieDir);
  // An empty text removes the cookies. Any other that is no document would do so unasked.
  const NodeRef root = TreeNode::parseXml(xml.view(), true);
  // Empty text passes without a root. Text that is cut off may still give a root, so the document
  // must also be whole; otherwise the stored cookies would be lost to a bad argument.
  if (!xml.isEmpty() && !(root && root->document().isWhole)) return frame.done(refuse("This is no XML.", frame.log));
  CookieMgr cookies(m_control.m_cookieDir.view(), &m_control.m_memoryCookies);
  return frame.done(cookies.saveXml(domain.view(), xml.view(), frame.log));
}

void ClsHttp::ClearInMemoryCookies() {
  MethodFrame frame(*this, "ClearInMemoryCookies");
  frame.quiet();
  // Only the cookies in memory go; what lies in the cookie directory stays.
  m_control.m_memoryCookies.clearAll();
}

// ---- Tokens ----

bool ClsHttp::G_SvcOauthAccessToken(const XString& iss, const XString& scope, const XString& sub, int32_t numSec,
                                    ClsCert* cert, XString& out, ProgressEvent* events) {
  // No "aud" is set, so getServiceToken takes its default endpoint. An empty sub may go in, since
  // it is left out of the claim set there.
  _qxHashMap claims;
  claims.insertString("iss", iss.getUtf8());
  claims.insertString("scope", scope.getUtf8());
  claims.insertString("sub", sub.getUtf8());
  return getServiceToken(claims, numSec, cert, out, events);
}

bool ClsHttp::G_SvcOauthAccessToken2(ClsHashtable* claims, int32_t numSec, ClsCert* cert, XString& out,
                                     ProgressEvent* events) {
  _qxHashMap copy;
  // A null table leaves the copy empty, and getServiceToken then reports the missing claims. Only
  // the four names listed are taken over; other entries of the table have no effect.
  if (checkMagic(claims)) {
    claims->withMap([&](const _qxHashMap* map) {
      StringBuffer value;
      for (const char* name : {"iss", "scope", "sub", "aud"})
        if (map && map->lookupString(name, value)) copy.insertString(name, value.getString());
    });
  }
  return getServiceToken(copy, numSec, cert, out, events);
}

// Shows the endpoint a signed statement of who asks for what, and gets a token for it.
bool ClsHttp::getServiceToken(const _qxHashMap& claims, int32_t numSec, ClsCert* cert, XString& out,
                              ProgressEvent* events) {
  // Null both for a missing certificate and for one without a key. The two cases are told apart
  // further down, where each has its own message.
  const auto key = Ref<ClsPrivateKey>::adopt(checkMagic(cert) ? cert->ExportPrivateKey() : nullptr);
  HttpFrame frame(*this, "G_SvcOauthAccessToken2", events);
  LogBase& log = frame.log;
  // Done before the first check, so that after a failure the caller does not find an older token
  // here.
  out.setSecureX(true);
  out.clear();
  if (!frame.begun() || !checkObjectArg(cert, log)) return false;

  StringBuffer iss, scope, sub, aud;
  // Both are looked up before the refusal, so that the log names each missing one in a single
  // call.
  const bool hasIss = claims.lookupString("iss", iss), hasScope = claims.lookupString("scope", scope);
  if (!hasIss) log.LogError("Missing iss param");
  if (!hasScope) log.LogError("Missing scope param");
  if (!hasIss || !hasScope) return refuse("Missing required params", log);
  claims.lookupString("sub", sub);
  claims.lookupString("aud", aud);
  // The audience serves twice: it is a claim in the signed statement, and it is the URL that the
  // statement is posted to.
  if (aud.isEmpty()) aud.setString("https://accounts.google.com/o/oauth2/token");
  log.LogDataSb("iss", iss);
  log.LogDataSb("scope", scope);
  log.LogDataSb("sub", sub);
  log.LogDataSb("aud", aud);

  UnixTimeRec now;
  now.setToCurrentTime();
  StringBuffer claimSet("{");
  claimSet.appendJsonPair(false, "iss", iss.getString());
  claimSet.appendJsonPair(true, "scope", scope.getString());
  claimSet.appendJsonPair(true, "aud", aud.getString());
  if (!sub.isEmpty()) claimSet.appendJsonPair(true, "sub", sub.getString());
  // Written by hand because these values are numbers without quotes. At 1700000000 with numSec
  // 3600 this adds exp 1700003600 and iat 1700000000, and closes the object.
  claimSet.append(",\"exp\":" + std::to_string(now.seconds + numSec) + ",\"iat\":" + std::to_string(now.seconds) + "}");
  log.LogDataSb("jwtClaimSet", claimSet);

  _qxPublicKey signer;
  StringBuffer assertion;
  // Marked before the token is written into it, because the assertion works like a password until
  // it expires.
  assertion.setSecureFlag(true);
  if (!key) return refuse("The certificate has no private key.", log);
  // The algorithm named in the header text and the one given to JoseAlg must agree, or the server
  // checks the signature by the wrong method.
  if (!key->copyKeyTo(signer, log) ||
      !appendSignedToken(JoseAlg("RS256"), R"({"alg":"RS256","typ":"JWT"})", claimSet.view(), signer, assertion, log))
    return refuse("Failed to sign string.", log);

  XString endpoint;
  endpoint.setFromSbUtf8(aud);
  UrlObject url;
  if (!loadUrl(endpoint, url, log)) return false;
  _qxHttpRequest request;
  request.setVerb("POST");
  request.setPathOf(url);
  request.m_contentType = "application/x-www-form-urlencoded";
  request.addParam("grant_type", "urn:ietf:params:oauth:grant-type:jwt-bearer");
  request.addParam("assertion", assertion.view());
  DataBuffer body;
  body.setSecureFlag(true);
  HttpClient client(*this, m_lastResult, frame.sp, log);
  client.keepLoginsFor({});  // the statement is all that this server may see
  // Only a missing answer ends the call here; the status is not tested. An error page has no
  // access_token, so it ends in the refusal below, as does a body that is no JSON.
  if (!client.synchronousRequest(url, request, body)) return false;
  const auto answer = Ref<ClsJsonObject>::adopt(ClsJsonObject::createNew());
  StringBuffer token;
  token.setSecureFlag(true);
  if (answer->loadJson(body.view(), log)) answer->sbOfPath("access_token", token, log);
  token.trimWhitespace();
  if (token.isEmpty()) return refuse("access_token not found.", log);
  return frame.done(out.setFromSbUtf8(token));
}

// ---- What needs no request of its own ----

ClsCert* ClsHttp::GetServerSslCert(const XString& host, int32_t port, ProgressEvent* events) {
  CommandFrame frame(*this, "GetServerSslCert", events);  // no request, so the last answer stays
  frame.log.LogDataX("domain", host);
  frame.log.LogDataLong("port", port);
  if (!frame.begun()) return nullptr;
  const std::string name = UrlObject::hostOf(host.view());
  const Ref<Socket2> connection = Socket2::createNew();
  Ref<Certificate> found;
  // If connecting fails, found stays null and so does the result. The reason is stored after
  // either outcome, so a success also replaces that of an earlier failure.
  if (connection->socket2Connect(name, uint32_t(port), true, *this, m_control.m_readTimeout, frame.sp, frame.log)) {
    found = connection->getRemoteServerCert();
    if (!found) frame.log.LogError("No SSL certificate.");
  }
  m_connectFailReason = frame.sp.m_failReason;
  // Closing may take 100 ms at most. The certificate has its own reference, so it can still be
  // used afterwards.
  connection->sockCloseNoLog(true, true, MaxWait::ms(100), nullptr);
  return frame.done(found ? ClsCert::createSharing(found.get(), *getSystemCerts()) : nullptr);
}

bool ClsHttp::RenderGet(const XString& url, XString& out) {
  MethodFrame frame(*this, "RenderGet");
  SocketParams sp;
  UrlObject parts;
  StringBuffer head;
  // The rendered header may contain logins or cookies, so the buffer is marked before it is
  // filled.
  head.setSecureFlag(true);
  return frame.done(loadUrl(url, parts, frame.log) &&
                    HttpClient(*this, m_lastResult, sp, frame.log).renderQuickRequest("GET", parts, head) &&
                    out.takeUtf8Sb(head));
}

bool ClsHttp::GetDomain(const XString& url, XString& out) {
  MethodFrame frame(*this, "GetDomain");
  frame.quiet();
  StringBuffer host;
  UrlObject::getDomain(trimmedView(url.view()), host);
  return out.takeUtf8Sb(host);
}

bool ClsHttp::GetUrlPath(const XString& url, XString& out) {
  MethodFrame frame(*this, "GetUrlPath");
  frame.quiet();
  // A URL can carry a key or a signature in its query, so it is not logged in full.
  logMasked(frame.log, "url", url.view());
  StringBuffer path;
  UrlObject::getUrlPath(url.view(), path);
  return out.takeUtf8Sb(path);
}

bool ClsHttp::ExtractMetaRefreshUrl(const XString& html, XString& out) {
  MethodFrame frame(*this, "ExtractMetaRefreshUrl");
  StringBuffer url;
  // A refresh without a URL just reloads the page, so it counts as not found, and out keeps what
  // it holds.
  if (!_qxHtmlHelp::getMetaRefreshUrl(html.view(), url) || url.isEmpty()) return false;
  logMasked(frame.log, "url", url.view());
  return frame.done(out.takeUtf8Sb(url));
}

bool ClsHttp::GenTimeStamp(XString& out) {
  StringBuffer now;
  DateParser::generateCurrentGmtDateRFC822(now);
  return out.takeUtf8Sb(now);
}

bool ClsHttp::UrlEncode(const XString& text, XString& out) {
  // urlEncodeSb works in place, so it gets a copy and the caller's text stays as it is.
  StringBuffer encoded(text.view());
  return ContentCoding::urlEncodeSb(encoded) && out.takeUtf8Sb(encoded);
}

bool ClsHttp::UrlDecode(const XString& text, XString& out) {
  // The escapes stand for bytes, not characters: "%C3%A9" is two bytes that make one "é". So the
  // whole text is decoded first, and only then read as UTF-8.
  DataBuffer bytes;
  ContentCoding::urlDecodeToDb(text.getUtf8(), bytes);
  return out.takeUtf8Db(bytes);
}

}  // namespace tolvane
