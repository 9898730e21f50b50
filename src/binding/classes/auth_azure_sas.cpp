#include "binding/frame/wrap.h"
#include "net/login/cls_auth_azure_sas.h"

namespace tolvane::binding {

struct JsAuthAzureSAS : Bind<ClsAuthAzureSAS> {
  static constexpr Row rows[] = {
      prop<&ClsAuthAzureSAS::get_AccessKey, &ClsAuthAzureSAS::put_AccessKey>("AccessKey"),
      prop<&ClsAuthAzureSAS::get_StringToSign, &ClsAuthAzureSAS::put_StringToSign>("StringToSign"),
      call<&ClsAuthAzureSAS::Clear>("Clear"),
      method<&ClsAuthAzureSAS::GenerateToken>("GenerateToken"),
      method<&ClsAuthAzureSAS::SetNonTokenParam>("SetNonTokenParam"),
      method<&ClsAuthAzureSAS::SetTokenParam>("SetTokenParam"),
  };
};
static const Register<JsAuthAzureSAS> registration("AuthAzureSAS");

}  // namespace tolvane::binding
