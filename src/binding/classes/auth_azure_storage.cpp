#include "binding/frame/wrap.h"
#include "net/login/cls_auth_azure_storage.h"

namespace tolvane::binding {

struct JsAuthAzureStorage : Bind<ClsAuthAzureStorage> {
  static constexpr Row rows[] = {
      prop<&ClsAuthAzureStorage::get_AccessKey, &ClsAuthAzureStorage::put_AccessKey>("AccessKey"),
      prop<&ClsAuthAzureStorage::get_Account, &ClsAuthAzureStorage::put_Account>("Account"),
      prop<&ClsAuthAzureStorage::get_Scheme, &ClsAuthAzureStorage::put_Scheme>("Scheme"),
      prop<&ClsAuthAzureStorage::get_Service, &ClsAuthAzureStorage::put_Service>("Service"),
      prop<&ClsAuthAzureStorage::get_XMsVersion, &ClsAuthAzureStorage::put_XMsVersion>("XMsVersion"),
  };
};
static const Register<JsAuthAzureStorage> registration("AuthAzureStorage");

}  // namespace tolvane::binding
