#include "binding/frame/wrap.h"
#include "core/classes/cls_bin_data.h"
#include "core/classes/cls_string_builder.h"
#include "crypto/keys/cls_private_key.h"
#include "crypto/keys/cls_public_key.h"
#include "docs/json/cls_json_object.h"
#include "net/jose/cls_jwe.h"

namespace tolvane::binding {

struct JsJwe : Bind<ClsJwe> {
  static constexpr Row rows[] = {
      prop<&ClsJwe::get_NumRecipients>("NumRecipients"),
      prop<&ClsJwe::get_PreferCompact, &ClsJwe::put_PreferCompact>("PreferCompact"),
      prop<&ClsJwe::get_PreferFlattened, &ClsJwe::put_PreferFlattened>("PreferFlattened"),
      method<&ClsJwe::Decrypt>("Decrypt"),
      method<&ClsJwe::DecryptBd>("DecryptBd"),
      method<&ClsJwe::DecryptSb>("DecryptSb"),
      method<&ClsJwe::Encrypt>("Encrypt"),
      method<&ClsJwe::EncryptBd>("EncryptBd"),
      method<&ClsJwe::EncryptSb>("EncryptSb"),
      lookup<&ClsJwe::FindRecipient>("FindRecipient"),
      method<&ClsJwe::LoadJwe>("LoadJwe"),
      method<&ClsJwe::LoadJweSb>("LoadJweSb"),
      method<&ClsJwe::SetAad>("SetAad"),
      method<&ClsJwe::SetAadBd>("SetAadBd"),
      method<&ClsJwe::SetPassword>("SetPassword"),
      method<&ClsJwe::SetPrivateKey>("SetPrivateKey"),
      method<&ClsJwe::SetProtectedHeader>("SetProtectedHeader"),
      method<&ClsJwe::SetPublicKey>("SetPublicKey"),
      method<&ClsJwe::SetRecipientHeader>("SetRecipientHeader"),
      method<&ClsJwe::SetUnprotectedHeader>("SetUnprotectedHeader"),
      method<&ClsJwe::SetWrappingKey>("SetWrappingKey"),
  };
};
static const Register<JsJwe> registration("Jwe");

}  // namespace tolvane::binding
