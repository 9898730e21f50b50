// The logins of ClsRest with tokens that other objects get and renew.
#include "http/rest/cls_rest.h"
#include "http/streams/cls_auth_azure_ad.h"
#include "http/streams/cls_auth_google.h"
#include "http/streams/cls_oauth2.h"

namespace tolvane {

bool ClsRest::SetAuthOAuth2(ClsOAuth2* tokens) {
  MethodFrame frame(*this, "SetAuthOAuth2");
  m_oauth2 = {Ref<ClsBase>(tokens), [](ClsBase& owner, XString& token, XString& type) {
                static_cast<ClsOAuth2&>(owner).get_AccessToken(token);
                static_cast<ClsOAuth2&>(owner).get_TokenType(type);
              }};
  return frame.done(true);
}

bool ClsRest::SetAuthGoogle(ClsAuthGoogle* tokens) {
  MethodFrame frame(*this, "SetAuthGoogle");
  m_google = {Ref<ClsBase>(tokens), [](ClsBase& owner, XString& token, XString& /*type*/) {
                static_cast<ClsAuthGoogle&>(owner).get_AccessToken(token);
              }};
  return frame.done(true);
}

bool ClsRest::SetAuthAzureAD(ClsAuthAzureAD* tokens) {
  MethodFrame frame(*this, "SetAuthAzureAD");
  m_azureAd = {Ref<ClsBase>(tokens), [](ClsBase& owner, XString& token, XString& /*type*/) {
                 static_cast<ClsAuthAzureAD&>(owner).get_AccessToken(token);
               }};
  return frame.done(true);
}

}  // namespace tolvane
