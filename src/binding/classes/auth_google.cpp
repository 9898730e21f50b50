#include "binding/frame/wrap.h"
#include "http/socket/cls_socket.h"
#include "http/streams/cls_auth_google.h"
#include "pki/pkcs12/cls_pfx.h"

namespace tolvane::binding {

struct JsAuthGoogle : Bind<ClsAuthGoogle> {
  static constexpr Row rows[] = {
      prop<&ClsAuthGoogle::get_AccessToken, &ClsAuthGoogle::put_AccessToken>("AccessToken"),
      prop<&ClsAuthGoogle::get_EmailAddress, &ClsAuthGoogle::put_EmailAddress>("EmailAddress"),
      prop<&ClsAuthGoogle::get_ExpireNumSeconds, &ClsAuthGoogle::put_ExpireNumSeconds>("ExpireNumSeconds"),
      prop<&ClsAuthGoogle::get_Iat, &ClsAuthGoogle::put_Iat>("Iat"),
      prop<&ClsAuthGoogle::get_JsonKey, &ClsAuthGoogle::put_JsonKey>("JsonKey"),
      prop<&ClsAuthGoogle::get_NumSecondsRemaining>("NumSecondsRemaining"),
      prop<&ClsAuthGoogle::get_Scope, &ClsAuthGoogle::put_Scope>("Scope"),
      prop<&ClsAuthGoogle::get_SubEmailAddress, &ClsAuthGoogle::put_SubEmailAddress>("SubEmailAddress"),
      prop<&ClsAuthGoogle::get_Valid>("Valid"),
      method<&ClsAuthGoogle::GetP12>("GetP12"),
      method<&ClsAuthGoogle::ObtainAccessToken>("ObtainAccessToken"),
      method<&ClsAuthGoogle::SetP12>("SetP12"),
  };
};
static const Register<JsAuthGoogle> registration("AuthGoogle");

}  // namespace tolvane::binding
