#include "binding/frame/wrap.h"
#include "core/classes/cls_bin_data.h"
#include "core/classes/cls_string_builder.h"
#include "crypto/keys/cls_private_key.h"
#include "crypto/keys/cls_public_key.h"
#include "docs/json/cls_json_object.h"
#include "net/jose/cls_jws.h"

namespace tolvane::binding {

struct JsJws : Bind<ClsJws> {
  static constexpr Row rows[] = {
      prop<&ClsJws::get_NumSignatures>("NumSignatures"),
      prop<&ClsJws::get_PreferCompact, &ClsJws::put_PreferCompact>("PreferCompact"),
      prop<&ClsJws::get_PreferFlattened, &ClsJws::put_PreferFlattened>("PreferFlattened"),
      method<&ClsJws::CreateJws>("CreateJws"),
      method<&ClsJws::CreateJwsSb>("CreateJwsSb"),
      method<&ClsJws::GetPayload>("GetPayload"),
      method<&ClsJws::GetPayloadBd>("GetPayloadBd"),
      method<&ClsJws::GetPayloadSb>("GetPayloadSb"),
      method<&ClsJws::GetProtectedHeader>("GetProtectedHeader"),
      method<&ClsJws::GetUnprotectedHeader>("GetUnprotectedHeader"),
      method<&ClsJws::LoadJws>("LoadJws"),
      method<&ClsJws::LoadJwsSb>("LoadJwsSb"),
      method<&ClsJws::SetMacKey>("SetMacKey"),
      method<&ClsJws::SetMacKeyBd>("SetMacKeyBd"),
      method<&ClsJws::SetPayload>("SetPayload"),
      method<&ClsJws::SetPayloadBd>("SetPayloadBd"),
      method<&ClsJws::SetPayloadSb>("SetPayloadSb"),
      method<&ClsJws::SetPrivateKey>("SetPrivateKey"),
      method<&ClsJws::SetProtectedHeader>("SetProtectedHeader"),
      method<&ClsJws::SetPublicKey>("SetPublicKey"),
      method<&ClsJws::SetUnprotectedHeader>("SetUnprotectedHeader"),
      method<&ClsJws::Validate>("Validate"),
  };
};
static const Register<JsJws> registration("Jws");

}  // namespace tolvane::binding
