#include <algorithm>

#include "core/log/mask.h"
#include "core/log/refuse.h"
#include "core/string/replace.h"
#include "core/string/text_view.h"
#include "http/message/header_line.h"
#include "http/message/url_object.h"
#include "http/rest/cls_rest.h"
#include "http/rest/rest_parts.h"
#include "http/socket/cls_socket.h"
#include "net/login/cls_auth_aws.h"
#include "net/login/cls_auth_azure_sas.h"
#include "net/login/cls_auth_azure_storage.h"
#include "net/login/cls_oauth1.h"
#include "text/content_coding.h"

namespace tolvane {

using std::string_view;

// ---- the path ----

static size_t countStepsUp(string_view path) {
  size_t count = 0;
  StringBuffer decoded(path.substr(0, path.find('?')));
  ContentCoding::urlDecodeSb(decoded);
  string_view rest = decoded.view();
  for (;;) {
    const size_t end = std::min(rest.find_first_of("/\\"), rest.size());
    count += rest.substr(0, end) == "..";
    if (end == rest.size()) return count;
    rest.remove_prefix(end + 1);
  }
}

// The plain text of a parameter, but for the escapes in it, as a part of the path or of its query.
static std::string pathValue(string_view value, bool inQuery) {
  const string_view special = inQuery ? "?#&+" : "?#";
  std::string text;
  for (size_t i = 0; i < value.size(); ++i) {
    const char c = value[i];
    if (special.find(c) != special.npos || (c == '%' && !isEscape(value, i))) {
      appendEscaped(c, text);
    } else {
      text += c;
    }
  }
  return text;
}

// Puts the values of the path's parameters in their places. A value can't begin a query, or lead to another folder.
bool ClsRest::preparePath(const XString& given, StringBuffer& path, LogBase& log) {
  m_pathSecrets.clear();
  const string_view text = given.view();
  bool inQuery = false;
  for (size_t i = 0; i < text.size();) {
    StringBuffer name, value;
    for (int p = 0; p < m_pathParams.getNumParams(); ++p) {
      name.clear();
      value.clear();
      m_pathParams.getParamByIndex(p, name, value);
      if (!name.isEmpty() && text.substr(i).starts_with(name.view())) break;
      name.clear();
    }
    if (name.isEmpty()) {
      inQuery = inQuery || text[i] == '?';
      path.appendChar(text[i++]);
      continue;
    }
    const std::string part = pathValue(value.view(), inQuery);
    path.append(part);
    if (maskSecretValue(name.view(), part) != part) m_pathSecrets.push_back(requestLineText(part));
    i += name.getSize();
  }
  path.setString(requestLineText(path.view()));
  if (countStepsUp(path.view()) > countStepsUp(text))
    return refuse("A path parameter may not lead to another folder.", "path", path, log);
  if (!path.beginsWith("/") && !path.equals("*") && !path.containsSubstring("://")) path.prepend("/");
  return true;
}

void ClsRest::logWithoutSecrets(const char* tag, string_view text, LogBase& log) const {
  std::string shown(text);
  for (const std::string& secret : m_pathSecrets) replaceAll(shown, secret, "***");
  logMasked(log, tag, shown);
}

// The proxy that forwards a request wants its own login.
static void addProxyLogin(ClsSocket& socket, MimeHeader& fields) {
  XString login, method;
  XBurnAfterUsing password;
  socket.get_HttpProxyUsername(login);
  socket.get_HttpProxyPassword(password);
  socket.get_HttpProxyAuthMethod(method);
  const bool isBasic = method.isEmpty() || method.equalsIgnoreCaseUtf8("basic");
  if (login.isEmpty() || !isBasic || fields.hasField("Proxy-Authorization")) return;
  StringBuffer value;
  getBasicLogin(login.view(), password.view(), value);
  LogNull noLog;
  fields.replaceField("Proxy-Authorization", value.getString(), noLog);
}

void ClsRest::buildStartLine(string_view verb, string_view path, const Head& head, LogBase& log) {
  const LogContextExitor context(log, "constructStartLine", log.m_verboseLogging);
  if (log.m_verboseLogging) logWithoutSecrets("uriPath", path, log);
  std::string server;
  if (!m_debugMode && m_viaHttpProxy && m_connection && !m_connection->isTls() && path.starts_with('/'))
    server = "http://" + std::string(head.fields.valueOf("Host"));
  StringBuffer target(path);
  if (m_login.aws && !m_login.aws->isS3()) {
    const size_t mark = std::min(path.find('?'), path.size());
    target.setString(path.substr(0, mark));
    target.percentEncodePath();
    target.append(path.substr(mark));
  }
  m_lastStartLine.clear();
  appendRequestLine(sentVerb(verb), server, target.view(), "1.1", m_lastStartLine);
}

// ---- fields ----

ClsRest::Head::Head(const ClsRest& rest) : numLogins(rest.m_numLogins) {
  fields.copyFrom(rest.m_header);
  params.copyFrom(rest.m_queryParams);
}

bool ClsRest::setHostHeader(Head& head, LogBase& log) {
  if (!trimmedView(head.fields.valueOf("Host")).empty()) return true;
  if (m_host.isEmpty() && !m_debugMode) return refuse("No value for Host header...", log);
  const std::string host = m_host.isEmpty() ? "api.example.com" : hostFieldValue(m_host.view(), m_port, m_tls);
  head.fields.replaceField("Host", host.c_str(), log);
  return true;
}

void ClsRest::setAuthBasic(Head& head, LogBase& log) {
  // A proxy on this machine passes the password on.
  const std::string host = UrlObject::hostOf(m_viaHttpProxy ? head.fields.valueOf("Host") : m_host.view());
  const bool isHere = host == "localhost" || host == "127.0.0.1";
  if (!m_debugMode && !isHere && !m_connection->isTls() && !m_connection->isSshTunnel())
    return void(log.LogError("Tolvane disallows using Basic authentication over a non-secure connection."));
  StringBuffer value;
  getBasicLogin(m_login.basic->name.view(), m_login.basic->password.view(), value);
  LogNull noLog;
  head.fields.replaceField("Authorization", value.getString(), noLog);
}

bool ClsRest::setBearerToken(Head& head, LogBase& log) {
  XString token, type;
  token.setSecureX(true);
  m_login.token.read(*m_login.token.owner, token, type);
  if (token.isEmpty()) return refuse(m_login.token.missing, log);
  if (!type.isEmpty() && !type.equalsIgnoreCaseUtf8("Bearer")) {
    log.LogError("Unrecognized token type");
    log.LogDataX("token_type", type);
    return false;
  }
  StringBuffer value("Bearer ");
  value.setSecureFlag(true);
  value.append(token.view());
  LogNull noLog;
  head.fields.replaceField("Authorization", value.getString(), noLog);
  return true;
}

// But for OAuth 1.0a, whose parameters have to be there before the URL is made.
bool ClsRest::setAuthorization(string_view verb, string_view path, Head& head, LogBase& log) {
  if (m_login.basic) setAuthBasic(head, log);
  if (m_login.token.owner) return setBearerToken(head, log);
  if (m_login.azureSas) return addAzureSasAuthorization(head, log);
  if (m_login.aws) return addAuthAws(verb, path, head, log) || refuse("Unable to add AWS authorization header.", log);
  return !m_login.azureStorage || addAuthAzureStorage(verb, path, head, log) ||
         refuse("Unable to add Azure authorization.", log);
}

// Start line, fields and the empty line.
bool ClsRest::buildHead(string_view verb, string_view path, Head& head, StringBuffer& out, LogBase& log) {
  const LogContextExitor context(log, "sendReqHeader");
  const CritSecExitor awsLock(m_login.aws.get());  // other Rest objects may use these settings for other hosts
  if (LogNull noLog; m_login.aws && m_login.aws->followsHost()) checkAwsHost(noLog);
  if (!isHttpToken(verb)) return refuse("This is no HTTP verb.", "verb", std::string(verb).c_str(), log);
  // Who sends a form of his own has no use for the parameters either, but a signature among them must arrive.
  const bool leavesParamsOut = head.sendsForm || (!(m_login.oauth1 && m_login.isInQuery) && head.bodySize > 0 &&
                                                  findNoCase(head.fields.valueOf("Content-Type"),
                                                             "application/x-www-form-urlencoded") != string_view::npos);
  if (head.skip.contentType) head.fields.removeField("Content-Type", true);  // what is not sent must not be signed
  m_lastHeader.clear();
  if (!setHostHeader(head, log)) return refuse("Unable to set Host header.", log);
  if (m_login.oauth1 && !head.sendsForm && !addAuthOAuth1(verb, path, head, log))
    return refuse("Unable to add OAuth1 header.", log);
  StringBuffer whole(path);
  if (!leavesParamsOut) appendQueryParams(head.params, whole);
  buildStartLine(verb, whole.view(), head, log);
  if (!setAuthorization(verb, whole.view(), head, log)) return false;
  if (m_viaHttpProxy && m_lentSocket && !m_debugMode && !m_connection->isTls())
    addProxyLogin(*m_lentSocket, head.fields);
  const string_view login = head.fields.valueOf("Authorization");
  m_login.sentField = std::make_unique<XBurnAfterUsing>();
  m_login.sentField->setFromUtf8N(login.data(), login.size());

  constexpr uint32_t kUtf8 = 65001;
  head.fields.getMimeHeaderHttp2(m_lastHeader, kUtf8, head.skip, log);
  out.setStringSb(m_lastStartLine);
  out.appendSb(m_lastHeader);
  if (log.m_verboseLogging) logWithoutSecrets("requestHeader", out.view(), log);
  return out.appendCRLF();
}

}  // namespace tolvane
