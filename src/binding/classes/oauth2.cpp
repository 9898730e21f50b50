#include "binding/frame/wrap.h"
#include "http/socket/cls_socket.h"
#include "http/streams/cls_oauth2.h"

namespace tolvane::binding {

struct JsOAuth2 : Bind<ClsOAuth2> {
  static constexpr Row rows[] = {
      prop<&ClsOAuth2::get_AccessToken, &ClsOAuth2::put_AccessToken>("AccessToken"),
      prop<&ClsOAuth2::get_AccessTokenResponse>("AccessTokenResponse"),
      prop<&ClsOAuth2::get_AppCallbackUrl, &ClsOAuth2::put_AppCallbackUrl>("AppCallbackUrl"),
      prop<&ClsOAuth2::get_AuthFlowState>("AuthFlowState"),
      prop<&ClsOAuth2::get_AuthorizationEndpoint, &ClsOAuth2::put_AuthorizationEndpoint>("AuthorizationEndpoint"),
      prop<&ClsOAuth2::get_ClientId, &ClsOAuth2::put_ClientId>("ClientId"),
      prop<&ClsOAuth2::get_ClientSecret, &ClsOAuth2::put_ClientSecret>("ClientSecret"),
      prop<&ClsOAuth2::get_CodeChallenge, &ClsOAuth2::put_CodeChallenge>("CodeChallenge"),
      prop<&ClsOAuth2::get_CodeChallengeMethod, &ClsOAuth2::put_CodeChallengeMethod>("CodeChallengeMethod"),
      prop<&ClsOAuth2::get_FailureInfo>("FailureInfo"),
      prop<&ClsOAuth2::get_ListenPort, &ClsOAuth2::put_ListenPort>("ListenPort"),
      prop<&ClsOAuth2::get_ListenPortRangeEnd, &ClsOAuth2::put_ListenPortRangeEnd>("ListenPortRangeEnd"),
      prop<&ClsOAuth2::get_LocalHost, &ClsOAuth2::put_LocalHost>("LocalHost"),
      prop<&ClsOAuth2::get_RedirectAllowHtml, &ClsOAuth2::put_RedirectAllowHtml>("RedirectAllowHtml"),
      prop<&ClsOAuth2::get_RedirectDenyHtml, &ClsOAuth2::put_RedirectDenyHtml>("RedirectDenyHtml"),
      prop<&ClsOAuth2::get_RefreshToken, &ClsOAuth2::put_RefreshToken>("RefreshToken"),
      prop<&ClsOAuth2::get_Resource, &ClsOAuth2::put_Resource>("Resource"),
      prop<&ClsOAuth2::get_Scope, &ClsOAuth2::put_Scope>("Scope"),
      prop<&ClsOAuth2::get_TokenEndpoint, &ClsOAuth2::put_TokenEndpoint>("TokenEndpoint"),
      prop<&ClsOAuth2::get_TokenType, &ClsOAuth2::put_TokenType>("TokenType"),
      prop<&ClsOAuth2::get_UseBasicAuth, &ClsOAuth2::put_UseBasicAuth>("UseBasicAuth"),
      method<&ClsOAuth2::Cancel>("Cancel"),
      method<&ClsOAuth2::GetRedirectRequestParam>("GetRedirectRequestParam"),
      method<&ClsOAuth2::Monitor>("Monitor"),
      method<&ClsOAuth2::RefreshAccessToken>("RefreshAccessToken"),
      method<&ClsOAuth2::SetRefreshHeader>("SetRefreshHeader"),
      call<&ClsOAuth2::SleepMs>("SleepMs"),
      method<&ClsOAuth2::StartAuth>("StartAuth"),
      method<&ClsOAuth2::UseConnection>("UseConnection"),
  };
};
static const Register<JsOAuth2> registration("OAuth2");

}  // namespace tolvane::binding
