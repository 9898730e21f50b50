#include "binding/frame/wrap.h"
#include "core/classes/cls_bin_data.h"
#include "crypto/keys/cls_private_key.h"
#include "crypto/keys/cls_public_key.h"

namespace tolvane::binding {

struct JsPrivateKey : Bind<ClsPrivateKey> {
  static constexpr Row rows[] = {
      prop<&ClsPrivateKey::get_BitLength>("BitLength"),
      prop<&ClsPrivateKey::get_KeyType>("KeyType"),
      prop<&ClsPrivateKey::get_Pkcs8EncryptAlg, &ClsPrivateKey::put_Pkcs8EncryptAlg>("Pkcs8EncryptAlg"),
      method<&ClsPrivateKey::GetJwk>("GetJwk"),
      method<&ClsPrivateKey::GetJwkThumbprint>("GetJwkThumbprint"),
      method<&ClsPrivateKey::GetPkcs1>("GetPkcs1"),
      method<&ClsPrivateKey::GetPkcs1ENC>("GetPkcs1ENC"),
      method<&ClsPrivateKey::GetPkcs1Pem>("GetPkcs1Pem"),
      method<&ClsPrivateKey::GetPkcs8>("GetPkcs8"),
      method<&ClsPrivateKey::GetPkcs8ENC>("GetPkcs8ENC"),
      method<&ClsPrivateKey::GetPkcs8Encrypted>("GetPkcs8Encrypted"),
      method<&ClsPrivateKey::GetPkcs8EncryptedENC>("GetPkcs8EncryptedENC"),
      method<&ClsPrivateKey::GetPkcs8EncryptedPem>("GetPkcs8EncryptedPem"),
      method<&ClsPrivateKey::GetPkcs8Pem>("GetPkcs8Pem"),
      method<&ClsPrivateKey::GetPublicKey>("GetPublicKey"),
      method<&ClsPrivateKey::GetXml>("GetXml"),
      method<&ClsPrivateKey::LoadAnyFormat>("LoadAnyFormat"),
      method<&ClsPrivateKey::LoadEncryptedPem>("LoadEncryptedPem"),
      method<&ClsPrivateKey::LoadEncryptedPemFile>("LoadEncryptedPemFile"),
      method<&ClsPrivateKey::LoadJwk>("LoadJwk"),
      method<&ClsPrivateKey::LoadPem>("LoadPem"),
      method<&ClsPrivateKey::LoadPemFile>("LoadPemFile"),
      method<&ClsPrivateKey::LoadPkcs1>("LoadPkcs1"),
      method<&ClsPrivateKey::LoadPkcs1File>("LoadPkcs1File"),
      method<&ClsPrivateKey::LoadPkcs8>("LoadPkcs8"),
      method<&ClsPrivateKey::LoadPkcs8Encrypted>("LoadPkcs8Encrypted"),
      method<&ClsPrivateKey::LoadPkcs8EncryptedFile>("LoadPkcs8EncryptedFile"),
      method<&ClsPrivateKey::LoadPkcs8File>("LoadPkcs8File"),
      method<&ClsPrivateKey::LoadXml>("LoadXml"),
      method<&ClsPrivateKey::LoadXmlFile>("LoadXmlFile"),
      method<&ClsPrivateKey::SavePemFile>("SavePemFile"),
      method<&ClsPrivateKey::SavePkcs1File>("SavePkcs1File"),
      method<&ClsPrivateKey::SavePkcs8EncryptedFile>("SavePkcs8EncryptedFile"),
      method<&ClsPrivateKey::SavePkcs8EncryptedPemFile>("SavePkcs8EncryptedPemFile"),
      method<&ClsPrivateKey::SavePkcs8File>("SavePkcs8File"),
      method<&ClsPrivateKey::SavePkcs8PemFile>("SavePkcs8PemFile"),
      method<&ClsPrivateKey::SaveXmlFile>("SaveXmlFile"),
  };
};
static const Register<JsPrivateKey> registration("PrivateKey");

}  // namespace tolvane::binding
