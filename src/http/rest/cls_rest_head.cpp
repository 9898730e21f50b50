#include <algorithm>

#include "core/log/mask.h"
#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "http/message/header_line.h"
#include "http/message/url_object.h"
#include "http/rest/cls_rest.h"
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

// Puts the values of the path's parameters in their places. A value can't begin a query, or lead to another folder.
bool ClsRest::preparePath(const XString& given, StringBuffer& path, LogBase& log) {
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
    value.replaceAllOccurrences("?", "%3F");
    value.replaceAllOccurrences("#", "%23");
    if (inQuery) value.replaceAllOccurrences("&", "%26");
    path.appendSb(value);
    i += name.getSize();
  }
  path.setString(requestLineText(path.view()));
  if (countStepsUp(path.view()) > countStepsUp(text))
    return refuse("A path parameter may not lead to another folder.", "path", path, log);
  if (!path.beginsWith("/") && !path.equals("*") && !path.containsSubstring("://")) path.prepend("/");
  return true;
}

bool ClsRest::buildStartLine(string_view verb, string_view path, StringBuffer& out, LogBase& log) {
  const LogContextExitor context(log, "constructStartLine", log.m_verboseLogging);
  if (log.m_verboseLogging) logMasked(log, "uriPath", path);
  out.setString(sentVerb(verb));
  out.appendChar(' ');
  if (!m_debugMode && m_viaHttpProxy && m_connection && !m_connection->isTls() && path.starts_with('/')) {
    out.append("http://");
    out.append(m_header.valueOf("Host"));
  }
  if (m_authAws && !m_authAws->isS3()) {
    StringBuffer encoded(path.substr(0, path.find('?')));
    encoded.percentEncodePath();
    path.remove_prefix(std::min(path.find('?'), path.size()));
    out.appendSb(encoded);
  }
  out.append(path);
  return out.append(" HTTP/1.1\r\n");
}

// ---- fields ----

bool ClsRest::setHostHeader(LogBase& log) {
  if (!trimmedView(m_header.valueOf("Host")).empty()) return true;
  StringBuffer host;
  if (!m_host.isEmpty()) {
    UrlObject::appendHost(m_host.view(), int32_t(m_port), m_port == 443 || m_port == 0 ? int32_t(m_port) : 80, host);
  } else if (m_debugMode) {
    host.append("api.example.com");
  } else {
    return refuse("No value for Host header...", log);
  }
  m_header.removeField("Host", true);
  m_header.addField("Host", host.getString(), true, log);
  m_hostField.setStringSb(host);
  return true;
}

void ClsRest::setAuthBasic(LogBase& log) {
  const bool isHere = m_host.equalsIgnoreCaseUtf8("localhost") || m_host.equalsUtf8("127.0.0.1");
  if (!m_debugMode && !isHere && !m_connection->isTls() && !m_connection->isSshTunnel())
    return void(log.LogError("Tolvane disallows using Basic authentication over a non-secure connection."));
  StringBuffer login, password, value("Basic ");
  for (StringBuffer* secret : {&login, &password, &value}) secret->setSecureFlag(true);
  m_basicLogin.getSecStringSb(m_secretKey, login, log);
  m_basicPassword.getSecStringSb(m_secretKey, password, log);
  login.appendChar(':');
  login.appendSb(password);
  value.appendBase64(login.getString(), login.getSize());
  LogNull noLog;
  m_header.replaceField("Authorization", value.getString(), noLog);
}

bool ClsRest::setBearerToken(const TokenSource& source, const char* missing, LogBase& log) {
  if (!source.owner) return true;
  XString token, type;
  token.setSecureX(true);
  source.read(*source.owner, token, type);
  if (token.isEmpty()) return refuse(missing, log);
  if (!type.isEmpty() && !type.equalsIgnoreCaseUtf8("Bearer")) {
    log.LogError("Unrecognized token type");
    log.LogDataX("token_type", type);
    return false;
  }
  StringBuffer value("Bearer ");
  value.setSecureFlag(true);
  value.append(token.view());
  LogNull noLog;
  m_header.replaceField("Authorization", value.getString(), noLog);
  return true;
}

// Start line, fields and the empty line. The logins are not exclusive: the last one that is set stands.
bool ClsRest::buildHead(string_view verb, string_view path, const Head& head, StringBuffer& out, LogBase& log) {
  const LogContextExitor context(log, "sendReqHeader");
  if (!isHttpToken(verb)) return refuse("This is no HTTP verb.", "verb", std::string(verb).c_str(), log);
  // A field that is not sent must not be signed.
  StringBuffer contentType;
  m_header.getFieldValue("Content-Type", contentType);
  if (head.skip.contentType) m_header.removeField("Content-Type", true);
  // Who sends a form of his own has no use for them either, but a signature among them must arrive.
  const bool signsQuery = m_oauth1 && m_oauth1InQuery && !head.sendsForm;
  const bool leavesParamsOut =
      head.sendsForm ||
      (!signsQuery && head.bodySize > 0 && contentType.containsSubstringNoCase("application/x-www-form-urlencoded"));

  const auto sign = [&] {
    StringBuffer whole(path);
    const auto signOAuth1 = [&] {
      m_header.removeField("Authorization", true);
      return addAuthOAuth1(verb, path, log);
    };
    if (signsQuery && !signOAuth1()) return refuse("Unable to add OAuth1 header.", log);
    if (!leavesParamsOut) appendQueryParams(whole);
    m_lastHeader.clear();
    if (!setHostHeader(log)) return refuse("Unable to set Host header.", log);
    if (!buildStartLine(verb, whole.view(), m_lastStartLine, log)) return false;
    if (m_oauth1 && !m_oauth1InQuery && !signOAuth1()) return refuse("Unable to add OAuth1 header..", log);
    if (!m_oauth1 && !m_oauth2.owner && !m_authAws && !m_azureAd.owner && !m_authAzureStorage && !m_google.owner &&
        !m_basicLogin.isEmpty())
      setAuthBasic(log);
    if (m_authAzureSas) addAzureSasAuthorization(log);
    if (m_authAws && !addAuthAws(verb, whole.view(), head.hash, log))
      return refuse("Unable to add AWS authorization header.", log);
    if (!setBearerToken(m_google, "No Google API access token.", log) ||
        !setBearerToken(m_oauth2, "No OAuth2 access token.", log) ||
        !setBearerToken(m_azureAd, "No Azure AD access token.", log))
      return false;
    return !m_authAzureStorage || addAuthAzureStorage(verb, whole.view(), head, log) ||
           refuse("Unable to add Azure authorization.", log);
  };
  const bool ok = sign();
  if (head.skip.contentType && !contentType.isEmpty())
    m_header.appendField("Content-Type", contentType.getString(), log);
  if (!ok) return false;

  constexpr uint32_t kUtf8 = 65001;
  m_header.getMimeHeaderHttp2(m_lastHeader, kUtf8, head.skip, log);
  out.setStringSb(m_lastStartLine);
  out.appendSb(m_lastHeader);
  if (log.m_verboseLogging) logMasked(log, "requestHeader", out.view());
  return out.appendCRLF();
}

}  // namespace tolvane
