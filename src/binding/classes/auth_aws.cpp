#include "binding/frame/wrap.h"
#include "net/login/cls_auth_aws.h"

namespace tolvane::binding {

struct JsAuthAws : Bind<ClsAuthAws> {
  static constexpr Row rows[] = {
      prop<&ClsAuthAws::get_AccessKey, &ClsAuthAws::put_AccessKey>("AccessKey"),
      prop<&ClsAuthAws::get_CanonicalizedResourceV2, &ClsAuthAws::put_CanonicalizedResourceV2>(
          "CanonicalizedResourceV2"),
      prop<&ClsAuthAws::get_PrecomputedMd5, &ClsAuthAws::put_PrecomputedMd5>("PrecomputedMd5"),
      prop<&ClsAuthAws::get_PrecomputedSha256, &ClsAuthAws::put_PrecomputedSha256>("PrecomputedSha256"),
      prop<&ClsAuthAws::get_Region, &ClsAuthAws::put_Region>("Region"),
      prop<&ClsAuthAws::get_SecretKey, &ClsAuthAws::put_SecretKey>("SecretKey"),
      prop<&ClsAuthAws::get_ServiceName, &ClsAuthAws::put_ServiceName>("ServiceName"),
      prop<&ClsAuthAws::get_SignatureVersion, &ClsAuthAws::put_SignatureVersion>("SignatureVersion"),
  };
};
static const Register<JsAuthAws> registration("AuthAws");

}  // namespace tolvane::binding
