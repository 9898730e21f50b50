#include "binding/frame/wrap.h"
#include "crypto/curves/cls_ecc.h"
#include "crypto/keys/cls_private_key.h"
#include "crypto/keys/cls_public_key.h"
#include "crypto/random/cls_prng.h"

namespace tolvane::binding {

struct JsEcc : Bind<ClsEcc> {
  static constexpr Row rows[] = {
      method<&ClsEcc::GenEccKey>("GenEccKey"),
      method<&ClsEcc::GenEccKey2>("GenEccKey2"),
      method<&ClsEcc::SharedSecretENC>("SharedSecretENC"),
      method<&ClsEcc::SignHashENC>("SignHashENC"),
      method<&ClsEcc::VerifyHashENC>("VerifyHashENC"),
  };
};
static const Register<JsEcc> registration("Ecc");

}  // namespace tolvane::binding
