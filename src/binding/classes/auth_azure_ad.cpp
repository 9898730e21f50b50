#include "binding/frame/wrap.h"
#include "http/socket/cls_socket.h"
#include "http/streams/cls_auth_azure_ad.h"

namespace tolvane::binding {

struct JsAuthAzureAD : Bind<ClsAuthAzureAD> {
  static constexpr Row rows[] = {
      prop<&ClsAuthAzureAD::get_AccessToken, &ClsAuthAzureAD::put_AccessToken>("AccessToken"),
      prop<&ClsAuthAzureAD::get_ClientId, &ClsAuthAzureAD::put_ClientId>("ClientId"),
      prop<&ClsAuthAzureAD::get_ClientSecret, &ClsAuthAzureAD::put_ClientSecret>("ClientSecret"),
      prop<&ClsAuthAzureAD::get_NumSecondsRemaining>("NumSecondsRemaining"),
      prop<&ClsAuthAzureAD::get_Resource, &ClsAuthAzureAD::put_Resource>("Resource"),
      prop<&ClsAuthAzureAD::get_TenantId, &ClsAuthAzureAD::put_TenantId>("TenantId"),
      prop<&ClsAuthAzureAD::get_Valid>("Valid"),
      method<&ClsAuthAzureAD::ObtainAccessToken>("ObtainAccessToken"),
  };
};
static const Register<JsAuthAzureAD> registration("AuthAzureAD");

}  // namespace tolvane::binding
