// The login to a SharePoint Online site: its login service gives a token for the user's name and password, and the site
// a cookie for the token. The cookie is all that remains.
#include "core/call/set_for_now.h"
#include "core/classes/cls_secure_string.h"
#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "docs/json/cls_json_object.h"
#include "http/client/cls_http_frame.h"
#include "http/client/cls_http_response.h"
#include "http/client/http_client.h"
#include "http/message/http_request_model.h"
#include "xml/cls_xml.h"

namespace tolvane {
namespace {

constexpr const char* kRealmService = "https://login.microsoftonline.com/GetUserRealm.srf";
constexpr const char* kTokenService = "https://login.microsoftonline.com/extSTS.srf";

// Shows the token to the site, with this one request.
class TokenField : public HttpSigner {
 public:
  TokenField(Origin site, std::string_view authorization) : m_site(std::move(site)), m_authorization(authorization) {
    m_authorization.setSecureFlag(true);
  }
  bool mayFollowTo(const UrlObject& url) const override { return url.origin() == m_site; }
  bool sign(std::string_view /*verb*/, const UrlObject& /*url*/, MimeHeader& fields, LogBase& /*log*/) override {
    LogNull quiet;
    fields.replaceField("Authorization", m_authorization.getString(), quiet);
    fields.replaceField("X-IDCRL_ACCEPTED", "t", quiet);
    return true;
  }

 private:
  const Origin m_site;
  StringBuffer m_authorization;
};

class SharePointAuth {
 public:
  SharePointAuth(ClsHttp& target, SocketParams& sp, LogBase& log) : m_target(target), m_sp(sp), m_log(log) {}

  bool run(const XString& site, const XString& user, const XString& password) {
    const LogContextExitor context(m_log, "sharepointAuth");
    m_log.LogDataX("siteUrl", site);
    m_log.LogDataX("username", user);
    if (!beginsNoCase(trimmedView(site.view()), "https://"))
      return refuse("The site must be reached over https: a token is sent to it.", m_log);
    return getWwwAuthenticateEndpoint(site) && getUserRealm(user) && getBinarySecurityToken(user, password, site) &&
           getSpOidCrlCookie(site);
  }

 private:
  using Response = Ref<ClsHttpResponse>;

  // Goes the same way as the script's own requests. The password and the token are only for whom the name says.
  Ref<ClsHttp> newHttp() {
    auto http = Ref<ClsHttp>::adopt(ClsHttp::createNew());
    http->copyProxySettingsFrom(m_target);
    http->m_pool.m_sessionLogPath.copyFromX(m_target.m_pool.m_sessionLogPath);
    http->put_RequireSslCertVerify(true);
    return http;
  }

  bool hasStatus(const Response& response, int32_t wanted) {
    if (!response) return false;
    if (response->get_StatusCode() == wanted) return true;
    m_log.LogError(wanted == 401 ? "Expected 401 response status code." : "Expected 200 response status code.");
    logHttpResponse(response);
    return false;
  }

  void logHttpResponse(const Response& response) {
    const LogContextExitor context(m_log, "httpResponse");
    XString body;
    response->get_BodyStr(body);
    m_log.LogDataLong("responseStatusCode", response->get_StatusCode());
    m_log.LogDataX("responseBody", body);
  }

  bool getWwwAuthenticateEndpoint(const XString& site) {
    const LogContextExitor context(m_log, "getWwwAuthenticateEndpoint");
    const Ref<ClsHttp> http = newHttp();
    http->setRequestHeader("X-IDCRL_ACCEPTED", "t");
    const auto response = Response::adopt(http->quickRequest("GET", site, m_sp, m_log));
    if (!hasStatus(response, 401)) return false;
    const HttpResponseHeader& header = response->result().m_responseHeader;
    if (!header.hasField("WWW-Authenticate")) return refuse("Expected a WWW-Authenticate header.", m_log);
    for (int i = 0; i < header.getNumFields() && m_endpoint.empty(); ++i) {
      StringBuffer name, value;
      header.getFieldNameAt(i, name);
      header.getFieldValueAt(i, value);
      if (!name.equalsIgnoreCase("WWW-Authenticate")) continue;
      m_log.LogDataSb("WWW_Authenticate", value);
      std::string_view text = value.view();
      text = text.substr(std::min(text.find("EndPoint="), text.size()));
      text = text.substr(std::min(text.find('"'), text.size() - !text.empty()) + !text.empty());
      m_endpoint = text.substr(0, text.find('"'));
    }
    // It is a path on the site. Anything else would send the token elsewhere.
    return m_endpoint.starts_with('/') || refuse("Expected an EndPoint in the WWW-Authenticate header.", m_log);
  }

  bool getUserRealm(const XString& user) {
    const LogContextExitor context(m_log, "getUserRealm");
    _qxHttpRequest request;
    request.m_data.addParam("login", user.view());
    request.m_data.addParam("handler", "1");
    const auto response = Response::adopt(m_http->postUrlEncodedUtf8(XString(kRealmService), request, m_sp, m_log));
    if (!hasStatus(response, 200)) return false;
    response->get_BodyStr(m_userRealmJson);
    m_log.LogDataX("userRealmJson", m_userRealmJson);
    return true;
  }

  bool getBinarySecurityToken(const XString& user, const XString& password, const XString& site) {
    const LogContextExitor context(m_log, "getBinarySecurityToken");
    m_http->m_control.m_cookieDir.setFromUtf8("memory");
    std::string address = kTokenService;
    StringBuffer realm, authUrl;
    const auto json = Ref<ClsJsonObject>::adopt(ClsJsonObject::createNew());
    if (!m_userRealmJson.isEmpty() && json->loadJson(m_userRealmJson.view(), m_log)) {
      json->appendStringOfPath("NameSpaceType", realm, m_log);
      json->appendStringOfPath("AuthURL", authUrl, m_log);
    }
    const bool isFederated = realm.equals("Federated");
    if (isFederated && !authUrl.isEmpty()) {
      StringBuffer host;
      UrlObject::getDomain(authUrl.view(), host);
      address = "https://" + std::string(host.view()) + "/adfs/services/trust/13/usernamemixed";
      m_log.LogInfo("Using Federated AuthURL...");
      m_log.LogData("AuthURL", address.c_str());
    }
    m_http->setRequestHeader("Content-Type", isFederated ? "application/soap+xml; charset=utf-8" : "application/xml");
    StringBuffer text;
    text.setSecureFlag(true);
    XString envelope;
    envelope.setSecureX(true);
    buildStsSoapEnvelope(address.c_str(), user, password, site, text);
    envelope.setFromUtf8(text.getString());
    const auto response = Response::adopt(m_http->postBody(XString(address.c_str()), envelope, m_sp, m_log));
    if (!hasStatus(response, 200)) return false;
    response->get_BodyStr(m_stsResponseXml);
    return true;
  }

  void buildStsSoapEnvelope(const char* address, const XString& user, const XString& password, const XString& site,
                            StringBuffer& out) {
    const XmlPtr envelope(ClsXml::createNew());
    envelope->setTagUtf8("s:Envelope");
    envelope->addAttribute("xmlns:s", "http://www.w3.org/2003/05/soap-envelope");
    envelope->addAttribute("xmlns:a", "http://www.w3.org/2005/08/addressing");
    envelope->addAttribute("xmlns:u",
                           "http://docs.oasis-open.org/wss/2004/01/oasis-200401-wss-wssecurity-utility-1.0.xsd");
    const auto add = [&](ClsXml& parent, const char* path, const char* content, const char* name = nullptr,
                         const char* value = nullptr) {
      XmlPtr added(parent.newChild(path, content, m_log));
      if (added && name) added->addAttribute(name, value);
      return added;
    };
    const XmlPtr header = add(*envelope, "s:Header", "");
    add(*header, "a:Action", "http://schemas.xmlsoap.org/ws/2005/02/trust/RST/Issue", "s:mustUnderstand", "1");
    add(*header, "a:ReplyTo|a:Address", "http://www.w3.org/2005/08/addressing/anonymous");
    add(*header, "a:To", address, "s:mustUnderstand", "1");
    const XmlPtr security = add(*header, "o:Security", "", "s:mustUnderstand", "1");
    security->addAttribute("xmlns:o",
                           "http://docs.oasis-open.org/wss/2004/01/oasis-200401-wss-wssecurity-secext-1.0.xsd");
    add(*security, "o:UsernameToken|o:Username", user.getUtf8());
    add(*security, "o:UsernameToken|o:Password", password.getUtf8());
    const XmlPtr request =
        add(*envelope, "s:Body|t:RequestSecurityToken", "", "xmlns:t", "http://schemas.xmlsoap.org/ws/2005/02/trust");
    const XmlPtr scope =
        add(*request, "wsp:AppliesTo", "", "xmlns:wsp", "http://schemas.xmlsoap.org/ws/2004/09/policy");
    add(*scope, "a:EndpointReference|a:Address", site.getUtf8());
    add(*request, "t:KeyType", "http://schemas.xmlsoap.org/ws/2005/05/identity/NoProofKey");
    add(*request, "t:RequestType", "http://schemas.xmlsoap.org/ws/2005/02/trust/Issue");
    add(*request, "t:TokenType", "urn:oasis:names:tc:SAML:1.0:assertion");
    envelope->getXml(true, out, m_log);
  }

  bool extractBinarySecurityToken(StringBuffer& out) {
    const LogContextExitor context(m_log, "extractBinarySecurityToken");
    const XmlPtr xml(ClsXml::createNew());
    xml->loadXmlText(m_stsResponseXml.view(), true, m_log);
    const XmlPtr token(xml->searchForTag(nullptr, "wsse:BinarySecurityToken"));
    if (!token) return refuse("Could not find wsse:BinarySecurityToken in SOAP XML.", m_log);
    token->getContentSb(out);
    return !out.isEmpty() || refuse("Token is empty.", m_log);
  }

  bool getSpOidCrlCookie(const XString& site) {
    const LogContextExitor context(m_log, "getSpOidCrlCookie");
    StringBuffer token, authorization("BPOSIDCRL ");
    token.setSecureFlag(true);
    authorization.setSecureFlag(true);
    if (!extractBinarySecurityToken(token)) return false;
    authorization.appendSb(token);

    HttpControl& options = m_target.m_control;
    options.m_saveCookies = options.m_sendCookies = true;
    if (trimmedView(options.m_cookieDir.view()).empty()) options.m_cookieDir.setFromUtf8("memory");
    const SetForNow verifies(m_target.m_requireSslCertVerify, true);
    std::string address(trimmedView(site.view()));
    while (address.ends_with('/')) address.pop_back();
    UrlObject url;
    DataBuffer body;
    if (!url.loadUrl(address + m_endpoint, m_log)) return false;
    TokenField field(url.origin(), authorization.view());
    HttpClient client(m_target, m_target.m_lastResult, m_sp, m_log);
    client.signWith(field);
    if (!client.quickRequest("GET", url, body)) return false;
    const int32_t status = m_target.m_lastResult.m_responseHeader.getStatusCode();
    return status == 200 || refuse("Expected 200 response status code.", "responseStatusCode", status, m_log);
  }

  ClsHttp& m_target;
  SocketParams& m_sp;
  LogBase& m_log;
  const Ref<ClsHttp> m_http = newHttp();
  std::string m_endpoint;
  XString m_userRealmJson;
  XBurnAfterUsing m_stsResponseXml;
};

}  // namespace

bool ClsHttp::SharePointOnlineAuth(const XString& siteUrl, const XString& login, ClsSecureString* password,
                                   ClsBase* /*extraInfo*/, ProgressEvent* events) {
  HttpFrame frame(*this, "SharePointOnlineAuth", events);
  XBurnAfterUsing secret;
  return frame.done(frame.begun() && checkObjectArg(password, frame.log) &&
                    password->getSecureString(secret, frame.log) &&
                    SharePointAuth(*this, frame.sp, frame.log).run(siteUrl, login, secret));
}

}  // namespace tolvane
