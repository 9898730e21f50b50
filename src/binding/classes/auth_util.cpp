#include "binding/frame/wrap.h"
#include "net/login/cls_auth_util.h"

namespace tolvane::binding {

struct JsAuthUtil : Bind<ClsAuthUtil> {
  static constexpr Row rows[] = {
      method<&ClsAuthUtil::WalmartSignature>("WalmartSignature"),
  };
};
static const Register<JsAuthUtil> registration("AuthUtil");

}  // namespace tolvane::binding
