/*
 * Makes ClsEcc available to scripts as Ecc: a constexpr table binds five methods, all as method
 * rows, and a static object registers it during static initialization.
 */
#include "binding/wrap.h"
#include "crypto/cls_ecc.h"
#include "crypto/cls_private_key.h"
#include "crypto/cls_prng.h"
#include "crypto/cls_public_key.h"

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
