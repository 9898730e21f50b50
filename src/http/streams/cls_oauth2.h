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

/// Gets access tokens for a desktop application: the user signs in with a browser, which comes back to a port of this
/// machine. Open the URL of `StartAuth` in a browser, then call `Monitor`.
/// - Only browsers of this machine reach the page that waits for them, unless `LocalHost` names another address.
/// - Codes and secrets go only to a server whose certificate is good. For a private one, hand over a `Socket` with
///   `UseConnection`: then its settings hold.
class ClsOAuth2 : public ClsBase {
 public:
  // What AuthFlowState tells.
  enum FlowState : int32_t { kNotStarted = 0, kWaiting = 1, kExchanging = 2, kHasTokens = 3, kDenied = 4, kFailed = 5 };

  ClsOAuth2();
  ~ClsOAuth2() override;
  static ClsOAuth2* createNew();                                  // null when memory runs out
  TaskPlan planTask(std::string_view method, int32_t) override {  // the browser may take its time
    return {this, method == "Monitor" ? TaskPlan::kAtOnce : TaskPlan::kInTurn};
  }

  // ---- a flow ----
  /// Begins to wait for the browser, and gives the URL to open in it.
  bool StartAuth(XString& url);
  /// Waits until the user has signed in, or has refused.
  bool Monitor(ProgressEvent* events);
  /// Stops waiting for the browser.
  bool Cancel();
  /// 0 not started, 1 waiting for the browser, 2 asking for the token, 3 answered (look whether there is an
  /// `AccessToken`), 4 refused by the user, 5 failed.
  int32_t get_AuthFlowState() const { return m_state; }
  /// What was said at the last sign-in, and why it failed if it did: `AuthFlowState` tells.
  void get_FailureInfo(XString& out) { read(m_failureInfo, out); }
  /// A parameter that the browser has brought back.
  bool GetRedirectRequestParam(const XString& name, XString& out);

  // ---- tokens ----
  /// Gets a new `AccessToken` with the `RefreshToken`. Store that again: it may be a new one. A refusal leaves no
  /// `AccessToken`.
  bool RefreshAccessToken(ProgressEvent* events);
  /// A header field for the requests of `RefreshAccessToken`. Without a value, it goes.
  bool SetRefreshHeader(const XString& name, const XString& value, ProgressEvent* events);
  /// Asks for tokens over that socket, with its settings. If it leads elsewhere, it is connected to the `TokenEndpoint`.
  bool UseConnection(ClsSocket* socket);
  /// The token to send to services.
  void get_AccessToken(XString& out) { read(m_accessToken, out); }
  void put_AccessToken(const XString& token) { writeTrimmed(m_accessToken, token); }
  /// The token that gets new access tokens.
  void get_RefreshToken(XString& out) { read(m_refreshToken, out); }
  void put_RefreshToken(const XString& token) { writeTrimmed(m_refreshToken, token); }
  /// The kind of the token, such as `Bearer`.
  void get_TokenType(XString& out) { read(m_tokenType, out); }
  void put_TokenType(const XString& type) { writeTrimmed(m_tokenType, type); }
  /// All that the provider has answered, mostly JSON.
  void get_AccessTokenResponse(XString& out) { read(m_accessTokenResponse, out); }

  // ---- settings ----
  /// The URL where users sign in.
  void get_AuthorizationEndpoint(XString& out) { read(m_authorizationEndpoint, out); }
  void put_AuthorizationEndpoint(const XString& url) { writeTrimmed(m_authorizationEndpoint, url); }
  /// The URL that gives tokens.
  void get_TokenEndpoint(XString& out) { read(m_tokenEndpoint, out); }
  void put_TokenEndpoint(const XString& url) { writeTrimmed(m_tokenEndpoint, url); }
  /// The id that the provider has given to your program.
  void get_ClientId(XString& out) { read(m_clientId, out); }
  void put_ClientId(const XString& id) { writeTrimmed(m_clientId, id); }
  /// The secret that belongs to `ClientId`.
  void get_ClientSecret(XString& out) { read(m_clientSecret, out); }
  void put_ClientSecret(const XString& secret) { writeTrimmed(m_clientSecret, secret); }
  /// What the token shall allow, in the words of the provider.
  void get_Scope(XString& out) { read(m_scope, out); }
  void put_Scope(const XString& scope) { writeTrimmed(m_scope, scope); }
  /// The resource that the token is for, if the provider wants it.
  void get_Resource(XString& out) { read(m_resource, out); }
  void put_Resource(const XString& resource) { write(m_resource, resource); }
  /// Protects the code that the browser brings (PKCE). It is off at first: turn it on.
  bool get_CodeChallenge() const { return m_codeChallenge; }
  void put_CodeChallenge(bool on) { m_codeChallenge = on; }
  /// `S256`, as at first, or `plain`.
  void get_CodeChallengeMethod(XString& out) { read(m_codeChallengeMethod, out); }
  void put_CodeChallengeMethod(const XString& method) { writeTrimmed(m_codeChallengeMethod, method); }
  /// Sends id and secret as a login, not as parameters.
  bool get_UseBasicAuth() const { return m_useBasicAuth; }
  void put_UseBasicAuth(bool on) { m_useBasicAuth = on; }
  /// The port to which the browser comes back; 0: any.
  int32_t get_ListenPort() const { return m_listenPort; }
  void put_ListenPort(int32_t port) { m_listenPort = port; }
  /// With it, the first free port from `ListenPort` up to this one is taken.
  int32_t get_ListenPortRangeEnd() const { return m_listenPortRangeEnd; }
  void put_ListenPortRangeEnd(int32_t port) { m_listenPortRangeEnd = port; }
  /// The host name in the URL that the browser comes back to, `localhost` at first.
  void get_LocalHost(XString& out) { read(m_localHost, out); }
  void put_LocalHost(const XString& host) { writeTrimmed(m_localHost, host); }
  /// The URL that the browser comes back to, if it is not on this machine.
  void get_AppCallbackUrl(XString& out) { read(m_appCallbackUrl, out); }
  void put_AppCallbackUrl(const XString& url) { writeTrimmed(m_appCallbackUrl, url); }
  /// The page that the user sees after he has signed in.
  void get_RedirectAllowHtml(XString& out) { read(m_redirectAllowHtml, out); }
  void put_RedirectAllowHtml(const XString& page) { write(m_redirectAllowHtml, page); }
  /// The page that the user sees after he has refused.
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
  Ref<ClsSocket> acceptBrowser(Flow& flow, std::string& header, std::string& failure);
  enum class Visit : uint8_t { Other, Denied, HasCode, Failed };
  Visit answerBrowser(Flow& flow, ClsSocket& browser, std::string_view header, std::string& failure);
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
