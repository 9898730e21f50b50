#include "binding/frame/wrap.h"
#include "crypto/keys/cls_private_key.h"
#include "crypto/keys/cls_public_key.h"
#include "net/jose/cls_jwt.h"

namespace tolvane::binding {

struct JsJwt : Bind<ClsJwt> {
  static constexpr Row rows[] = {
      prop<&ClsJwt::get_AutoCompact, &ClsJwt::put_AutoCompact>("AutoCompact"),
      method<&ClsJwt::CreateJwt>("CreateJwt"),
      method<&ClsJwt::CreateJwtPk>("CreateJwtPk"),
      method<&ClsJwt::GenNumericDate>("GenNumericDate"),
      method<&ClsJwt::GetHeader>("GetHeader"),
      method<&ClsJwt::GetPayload>("GetPayload"),
      answer<&ClsJwt::IsTimeValid>("IsTimeValid"),
      method<&ClsJwt::VerifyJwt>("VerifyJwt"),
      method<&ClsJwt::VerifyJwtPk>("VerifyJwtPk"),
  };
};
static const Register<JsJwt> registration("Jwt");

}  // namespace tolvane::binding
