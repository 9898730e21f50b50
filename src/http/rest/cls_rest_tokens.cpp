// The logins of ClsRest with tokens that other objects get and renew.
#include "http/rest/cls_rest.h"
#include "http/streams/cls_auth_azure_ad.h"
#include "http/streams/cls_auth_google.h"
#include "http/streams/cls_oauth2.h"
#include "net/login/cls_auth_aws.h"
#include "net/login/cls_auth_azure_sas.h"
#include "net/login/cls_auth_azure_storage.h"
#include "net/login/cls_oauth1.h"

namespace tolvane {

bool ClsRest::SetAuthOAuth2(ClsOAuth2* tokens) {
  Login login;
  login.token = {Ref<ClsBase>(tokens),
                 [](ClsBase& owner, XString& token, XString& type) {
                   static_cast<ClsOAuth2&>(owner).get_AccessToken(token);
                   static_cast<ClsOAuth2&>(owner).get_TokenType(type);
                 },
                 "No OAuth2 access token."};
  return setLogin("SetAuthOAuth2", std::move(login));
}

bool ClsRest::SetAuthGoogle(ClsAuthGoogle* tokens) {
  Login login;
  login.token = {Ref<ClsBase>(tokens),
                 [](ClsBase& owner, XString& token, XString& /*type*/) {
                   static_cast<ClsAuthGoogle&>(owner).get_AccessToken(token);
                 },
                 "No Google API access token."};
  return setLogin("SetAuthGoogle", std::move(login));
}

bool ClsRest::SetAuthAzureAD(ClsAuthAzureAD* tokens) {
  Login login;
  login.token = {Ref<ClsBase>(tokens),
                 [](ClsBase& owner, XString& token, XString& /*type*/) {
                   static_cast<ClsAuthAzureAD&>(owner).get_AccessToken(token);
                 },
                 "No Azure AD access token."};
  return setLogin("SetAuthAzureAD", std::move(login));
}

}  // namespace tolvane
