#include "binding/frame/wrap.h"
#include "crypto/keys/cls_public_key.h"

namespace tolvane::binding {

struct JsPublicKey : Bind<ClsPublicKey> {
  static constexpr Row rows[] = {
      prop<&ClsPublicKey::get_KeySize>("KeySize"),
      prop<&ClsPublicKey::get_KeyType>("KeyType"),
      method<&ClsPublicKey::GetDer>("GetDer"),
      method<&ClsPublicKey::GetEncoded>("GetEncoded"),
      method<&ClsPublicKey::GetJwk>("GetJwk"),
      method<&ClsPublicKey::GetJwkThumbprint>("GetJwkThumbprint"),
      method<&ClsPublicKey::GetPem>("GetPem"),
      method<&ClsPublicKey::GetXml>("GetXml"),
      method<&ClsPublicKey::LoadBase64>("LoadBase64"),
      method<&ClsPublicKey::LoadFromBinary>("LoadFromBinary"),
      method<&ClsPublicKey::LoadFromFile>("LoadFromFile"),
      method<&ClsPublicKey::LoadFromString>("LoadFromString"),
      method<&ClsPublicKey::SaveDerFile>("SaveDerFile"),
      method<&ClsPublicKey::SavePemFile>("SavePemFile"),
      method<&ClsPublicKey::SaveXmlFile>("SaveXmlFile"),
  };
};
static const Register<JsPublicKey> registration("PublicKey");

}  // namespace tolvane::binding
