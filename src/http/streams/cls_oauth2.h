// The public class OAuth2: gets access tokens for a desktop application. The user signs in with a browser, which the
// provider then sends to a port of this machine; a thread waits there, and exchanges the code that the browser brings:
//
//   oauth2->StartAuth(url);   // open it in a browser
//   oauth2->Monitor(events);  // until the flow has ended
//   oauth2->get_AccessToken(token);
//   ...
//   oauth2->RefreshAccessToken(events);
//
// Any thread may call it. A flow ends when another one starts, when it is cancelled, and when nobody else holds the
// object.
#pragma once
#include <atomic>
#include <memory>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "core/call/cls_base.h"
#include "core/lists/pairs.h"
#include "core/object/ref.h"
#include "core/string/xstring.h"

namespace tolvane {

class ClsSocket;
class ProgressEvent;

class ClsOAuth2 : public ClsBase {
 public:
  // What AuthFlowState tells.
  enum FlowState : int32_t { kNotStarted = 0, kWaiting = 1, kExchanging = 2, kHasTokens = 3, kDenied = 4, kFailed = 5 };

  ClsOAuth2();
  ~ClsOAuth2() override;
  static ClsOAuth2* createNew();  // null when memory runs out

  // ---- a flow ----
  bool StartAuth(XString& url);
  bool Monitor(ProgressEvent* events);
  bool Cancel();
  int32_t get_AuthFlowState() const { return m_state; }
  void get_FailureInfo(XString& out) { read(m_failureInfo, out); }
  bool GetRedirectRequestParam(const XString& name, XString& out);

  // ---- tokens ----
  bool RefreshAccessToken(ProgressEvent* events);
  bool SetRefreshHeader(const XString& name, const XString& value, ProgressEvent* events);  // no value: removes it
  bool UseConnection(ClsSocket* socket);  // the road to the token endpoint, with that socket's settings
  void get_AccessToken(XString& out) { read(m_accessToken, out); }
  void put_AccessToken(const XString& token) { writeTrimmed(m_accessToken, token); }
  void get_RefreshToken(XString& out) { read(m_refreshToken, out); }
  void put_RefreshToken(const XString& token) { writeTrimmed(m_refreshToken, token); }
  void get_TokenType(XString& out) { read(m_tokenType, out); }
  void put_TokenType(const XString& type) { writeTrimmed(m_tokenType, type); }
  void get_AccessTokenResponse(XString& out) { read(m_accessTokenResponse, out); }

  // ---- settings ----
  void get_AuthorizationEndpoint(XString& out) { read(m_authorizationEndpoint, out); }
  void put_AuthorizationEndpoint(const XString& url) { writeTrimmed(m_authorizationEndpoint, url); }
  void get_TokenEndpoint(XString& out) { read(m_tokenEndpoint, out); }
  void put_TokenEndpoint(const XString& url) { writeTrimmed(m_tokenEndpoint, url); }
  void get_ClientId(XString& out) { read(m_clientId, out); }
  void put_ClientId(const XString& id) { writeTrimmed(m_clientId, id); }
  void get_ClientSecret(XString& out) { read(m_clientSecret, out); }
  void put_ClientSecret(const XString& secret) { writeTrimmed(m_clientSecret, secret); }
  void get_Scope(XString& out) { read(m_scope, out); }
  void put_Scope(const XString& scope) { writeTrimmed(m_scope, scope); }
  void get_Resource(XString& out) { read(m_resource, out); }
  void put_Resource(const XString& resource) { write(m_resource, resource); }
  bool get_CodeChallenge() const { return m_codeChallenge; }
  void put_CodeChallenge(bool on) { m_codeChallenge = on; }
  void get_CodeChallengeMethod(XString& out) { read(m_codeChallengeMethod, out); }
  void put_CodeChallengeMethod(const XString& method) { writeTrimmed(m_codeChallengeMethod, method); }
  bool get_UseBasicAuth() const { return m_useBasicAuth; }
  void put_UseBasicAuth(bool on) { m_useBasicAuth = on; }
  int32_t get_ListenPort() const { return m_listenPort; }  // 0: any
  void put_ListenPort(int32_t port) { m_listenPort = port; }
  int32_t get_ListenPortRangeEnd() const { return m_listenPortRangeEnd; }
  void put_ListenPortRangeEnd(int32_t port) { m_listenPortRangeEnd = port; }
  void get_LocalHost(XString& out) { read(m_localHost, out); }
  void put_LocalHost(const XString& host) { writeTrimmed(m_localHost, host); }
  void get_AppCallbackUrl(XString& out) { read(m_appCallbackUrl, out); }
  void put_AppCallbackUrl(const XString& url) { writeTrimmed(m_appCallbackUrl, url); }
  void get_RedirectAllowHtml(XString& out) { read(m_redirectAllowHtml, out); }
  void put_RedirectAllowHtml(const XString& page) { write(m_redirectAllowHtml, page); }
  void get_RedirectDenyHtml(XString& out) { read(m_redirectDenyHtml, out); }
  void put_RedirectDenyHtml(const XString& page) { write(m_redirectDenyHtml, page); }

 private:
  struct Flow;
  using Params = std::vector<std::pair<std::string, std::string>>;
  struct TokenAnswer;

  void read(const XString& member, XString& out);
  void write(XString& member, const XString& value);
  void writeTrimmed(XString& member, const XString& value);

  // cls_oauth2.cpp
  void cancelFlow();  // and waits until it has ended
  Ref<ClsSocket> listen(LogBase& log);
  void appendChallenge(Flow& flow, std::string& url);
  void run(const std::shared_ptr<Flow>& flow);  // on a thread of its own
  Ref<ClsSocket> acceptBrowser(Flow& flow, std::string& failure);
  bool receiveRedirect(Flow& flow, ClsSocket& browser, std::string& failure);
  void endFlow(const std::shared_ptr<Flow>& flow, FlowState state, std::string_view info);

  // oauth2_token.cpp
  bool exchangeCode(Flow& flow, std::string& info);
  bool postForm(const Params& form, bool isRefresh, bool useBasicAuth, ProgressEvent* events, TokenAnswer& answer);
  bool takeTokens(const TokenAnswer& answer);  // true: there is an access token

  std::shared_ptr<Flow> m_flow;  // the one that may still change this object
  std::atomic<int32_t> m_state{kNotStarted};
  XString m_failureInfo;
  _qxParamSet m_redirectParams;

  XString m_accessToken, m_refreshToken, m_tokenType, m_accessTokenResponse;
  std::vector<std::pair<std::string, std::string>> m_refreshHeaders;
  Ref<ClsSocket> m_socket;

  XString m_authorizationEndpoint, m_tokenEndpoint, m_clientId, m_clientSecret, m_scope, m_resource;
  XString m_codeChallengeMethod{"S256"}, m_localHost{"localhost"}, m_appCallbackUrl;
  XString m_redirectAllowHtml, m_redirectDenyHtml;
  std::atomic<bool> m_codeChallenge{false}, m_useBasicAuth{false};
  std::atomic<int32_t> m_listenPort{0}, m_listenPortRangeEnd{0};
};

}  // namespace tolvane
