// The requests of ClsOAuth2 to the token endpoint.
#include "core/call/waiting_frame.h"
#include "core/log/mask.h"
#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "docs/json/cls_json_object.h"
#include "http/message/url_object.h"
#include "http/rest/cls_rest.h"
#include "http/streams/oauth2_flow.h"

namespace tolvane {

using std::string_view;

static bool contains(const XString& text, string_view part) {
  return findNoCase(text.view(), part) != string_view::npos;
}

static XString& setText(XString& out, string_view text) {
  out.setFromUtf8N(text.data(), text.size());
  return out;
}

// The script can change every setting while this waits, so all are read before.
bool ClsOAuth2::postForm(const Params& form, bool isRefresh, bool useBasicAuth, ProgressEvent* events,
                         TokenAnswer& answer) {
  const auto rest = Ref<ClsRest>::adopt(ClsRest::createNew());
  if (!rest) {
    answer.failure = "Failed to create REST object.";
    return false;
  }
  XString name, value;
  UrlObject endpoint;
  Ref<ClsSocket> socket;
  {
    const CritSecExitor lock(this);
    LogNull noLog;
    endpoint.loadUrl(m_tokenEndpoint.view(), noLog);
    socket = m_socket;
    if (useBasicAuth) rest->SetAuthBasic(m_clientId, m_clientSecret);
    if (isRefresh) {
      for (const auto& [field, text] : m_refreshHeaders) rest->AddHeader(setText(name, field), setText(value, text));
    }
  }
  if (const int32_t idleMs = socket ? socket->get_MaxReadIdleMs() : 0) rest->put_IdleTimeoutMs(idleMs);
  rest->put_HeartbeatMs(100);
  rest->put_RequireSslCertVerify(true);
  for (const auto& [param, text] : form) rest->AddQueryParam(setText(name, param), setText(value, text));

  setText(name, endpoint.m_host.view());
  // The socket may lead to another provider, who must not see the secrets of this one.
  const auto takesSocket = [&] {
    return socket->get_IsConnected() && rest->UseConnection(socket.get(), true) &&
           rest->isConnectedTo(endpoint.origin());
  };
  const bool connected = socket ? takesSocket() || (socket->Connect(name, endpoint.m_port, endpoint.m_ssl,
                                                                    socket->get_ConnectTimeoutMs(), events) &&
                                                    takesSocket())
                                : rest->Connect(name, endpoint.m_port, endpoint.m_ssl, true, events);
  const auto failed = [&](const char* why, ClsBase& object) {
    XString log;
    object.get_LastErrorText(log);
    answer.failure = std::string(why) + "\r\n" + std::string(log.view());
    return false;
  };
  if (!connected) {
    return failed(isRefresh ? "Failed to connect to token endpoint." : "Connect to token endpoint failed.",
                  socket ? static_cast<ClsBase&>(*socket) : *rest);
  }
  StringBuffer path;
  endpoint.getPathWithQuery(path);
  if (!rest->FullRequestFormUrlEncoded(XString("POST"), setText(name, path.view()), answer.body, events))
    return failed("HTTP POST to token endpoint failed.", *rest);
  answer.status = rest->get_ResponseStatusCode();
  rest->get_ResponseStatusText(answer.statusText);
  rest->get_ResponseHeader(answer.header);
  rest->getResponseHeaderField("Content-Type", answer.contentType);
  return true;
}

bool ClsOAuth2::takeTokens(const TokenAnswer& answer) {
  XString* const places[] = {&m_accessToken, &m_refreshToken, &m_tokenType};
  static constexpr const char* kNames[] = {"access_token", "refresh_token", "token_type"};
  StringBuffer found[3];
  for (StringBuffer& text : found) text.setSecureFlag(true);
  LogNull noLog;
  const string_view type = answer.contentType.view(), body = trimmedView(answer.body.view());
  bool isPage = false;
  if (findNoCase(type, "json") != type.npos || body.starts_with('{')) {
    const auto json = Ref<ClsJsonObject>::adopt(ClsJsonObject::createNew());
    constexpr int32_t kString = 1;
    if (json && json->loadJson(body, noLog)) {
      for (int i = 0; i < 3; ++i)
        if (json->JsonTypeOf(XString(kNames[i])) == kString) json->sbOfPath(kNames[i], found[i], noLog);
    }
  } else if (findNoCase(type, "text/plain") != type.npos ||
             findNoCase(type, "application/x-www-form-urlencoded") != type.npos) {
    _qxParamSet params;
    params.loadUrlEncodedPairs(StringBuffer(body), true);
    for (int i = 0; i < 3; ++i) params.getParamValue(kNames[i], found[i]);
  } else {
    isPage = answer.status < 400;  // of a network that wants a login of its own
  }
  const CritSecExitor lock(this);
  m_accessTokenResponse.copyFromX(answer.body);
  // Who is too busy, or not even asked, has refused nothing: the old token may still be good.
  constexpr int32_t kTimedOut = 408, kTooMany = 429;
  if (found[0].isEmpty() && (isPage || answer.status >= 500 || answer.status == kTimedOut || answer.status == kTooMany))
    return false;
  for (int i = 0; i < 3; ++i) {
    // Many servers send a refresh token only once.
    if (places[i] != &m_refreshToken || !found[i].isEmpty()) places[i]->setFromSbUtf8(found[i]);
  }
  return !found[0].isEmpty();
}

// ---- the code of a flow ----

bool ClsOAuth2::exchangeCode(Flow& flow, std::string& info) {
  Params form;
  const auto add = [&](const char* name, string_view value, bool isTraced) {
    form.emplace_back(name, value);
    if (isTraced) info.append("query param: ").append(name).append(": ").append(maskSecretValue(name, value)) += "\r\n";
  };
  bool basicAuth;
  {
    const CritSecExitor lock(this);
    add("code", flow.code, true);
    basicAuth = m_useBasicAuth || m_tokenEndpoint.containsSubstringUtf8("fitbit.com") ||
                m_tokenEndpoint.containsSubstringUtf8("intuit.com");
    if (!basicAuth) {
      add("client_id", m_clientId.view(), true);
      if (!m_clientSecret.isEmpty()) {  // providers may refuse a program that has none, but shows an empty one
        form.emplace_back("client_secret", m_clientSecret.view());
        info += "query param: client_secret: \r\n";
      }
    }
    add("redirect_uri",
        !m_appCallbackUrl.isEmpty() ? std::string(m_appCallbackUrl.view())
        : !flow.redirectUri.empty() ? flow.redirectUri
                                    : "http://localhost:" + std::to_string(m_listenPort) + "/",
        true);
    if (!flow.verifier.empty()) add("code_verifier", flow.verifier, true);
    if (!contains(m_tokenEndpoint, "dropbox") && !contains(m_tokenEndpoint, "intuit")) add("scope", "", false);
    if (contains(m_authorizationEndpoint, "google")) add("access_type", "offline", false);
    add("grant_type", "authorization_code", true);
    if (!m_resource.isEmpty()) add("resource", m_resource.view(), false);
  }
  TokenAnswer answer;
  if (!postForm(form, false, basicAuth, &flow.events, answer)) {
    info += answer.failure;
    return false;
  }
  bool hasToken = false;
  {
    const CritSecExitor lock(this);
    if (m_flow.get() != &flow) return false;
    const bool isSuccess = answer.status == 200 || answer.status == 201;
    if (isSuccess) {
      hasToken = takeTokens(answer);
    } else {
      m_accessTokenResponse.copyFromX(answer.body);
      info +=
          "HTTP POST to token endpoint received unexpected response.\r\nNon-success response status code received."
          "\r\nResponse status code: " +
          std::to_string(answer.status) + "\r\n" + std::string(answer.statusText.view()) + "\r\n";
    }
    info += "Response Header:\r\n" + maskSecrets(answer.header.view()) + "\r\nResponse Body:\r\n" +
            (hasToken ? "***" : maskSecrets(answer.body.view())) + "\r\n";
    return isSuccess;
  }
}

// ---- refreshing ----

bool ClsOAuth2::RefreshAccessToken(ProgressEvent* events) {
  CommandFrame frame(*this, "RefreshAccessToken", events);  // a server may take each refresh token once only
  if (!frame.begun()) return false;
  Params form = {{"refresh_token", std::string(m_refreshToken.view())}, {"scope", ""}, {"grant_type", "refresh_token"}};
  const bool basicAuth = m_useBasicAuth;
  if (!basicAuth) form.emplace_back("client_id", m_clientId.view());
  if (!basicAuth && !m_clientSecret.isEmpty()) form.emplace_back("client_secret", m_clientSecret.view());
  if (frame.log.m_verboseLogging) {
    frame.log.LogDataX("client_id", m_clientId);
    logMasked(frame.log, "tokenEndpoint", m_tokenEndpoint.view());
  }
  TokenAnswer answer;
  if (!postForm(form, true, basicAuth, events, answer)) {
    for (string_view rest = answer.failure; !rest.empty();) {  // with the log of the request
      const string_view line = rest.substr(0, rest.find("\r\n"));
      rest.remove_prefix(std::min(line.size() + 2, rest.size()));
      if (!line.empty()) frame.log.LogError(std::string(line).c_str());
    }
    return frame.done(false);
  }
  if (takeTokens(answer)) return frame.done(true);
  frame.log.LogDataLong("responseStatusCode", answer.status);
  logMasked(frame.log, "finalResponse", answer.body.view());
  return frame.done(false);
}

bool ClsOAuth2::SetRefreshHeader(const XString& name, const XString& value, ProgressEvent* /*events*/) {
  MethodFrame frame(*this, "SetRefreshHeader");
  if (value.isEmpty())
    std::erase_if(m_refreshHeaders, [&](const auto& header) { return sameNoCase(header.first, name.view()); });
  else if (!name.isEmpty())
    m_refreshHeaders.emplace_back(name.view(), value.view());
  return frame.done(true);
}

bool ClsOAuth2::UseConnection(ClsSocket* socket) {
  MethodFrame frame(*this, "UseConnection");
  if (!checkObjectArg(socket, frame.log)) return false;
  m_socket = Ref(socket);
  return frame.done(true);
}

}  // namespace tolvane
