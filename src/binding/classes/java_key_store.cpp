#include "binding/frame/wrap.h"
#include "core/classes/cls_bin_data.h"
#include "core/classes/cls_string_builder.h"
#include "crypto/keys/cls_private_key.h"
#include "docs/json/cls_json_object.h"
#include "pki/cert/cls_cert.h"
#include "pki/cert/cls_cert_chain.h"
#include "pki/certstore/cls_xml_cert_vault.h"
#include "pki/jks/cls_java_key_store.h"
#include "pki/pem/cls_pem.h"
#include "pki/pkcs12/cls_pfx.h"

namespace tolvane::binding {

struct JsJavaKeyStore : Bind<ClsJavaKeyStore> {
  static constexpr Row rows[] = {
      prop<&ClsJavaKeyStore::get_NumPrivateKeys>("NumPrivateKeys"),
      prop<&ClsJavaKeyStore::get_NumSecretKeys>("NumSecretKeys"),
      prop<&ClsJavaKeyStore::get_NumTrustedCerts>("NumTrustedCerts"),
      prop<&ClsJavaKeyStore::get_RequireCompleteChain, &ClsJavaKeyStore::put_RequireCompleteChain>(
          "RequireCompleteChain"),
      prop<&ClsJavaKeyStore::get_VerifyKeyedDigest, &ClsJavaKeyStore::put_VerifyKeyedDigest>("VerifyKeyedDigest"),
      method<&ClsJavaKeyStore::AddPfx>("AddPfx"),
      method<&ClsJavaKeyStore::AddPrivateKey>("AddPrivateKey"),
      method<&ClsJavaKeyStore::AddSecretKey>("AddSecretKey"),
      method<&ClsJavaKeyStore::AddTrustedCert>("AddTrustedCert"),
      method<&ClsJavaKeyStore::ChangePassword>("ChangePassword"),
      method<&ClsJavaKeyStore::FindCertChain>("FindCertChain"),
      method<&ClsJavaKeyStore::FindPrivateKey>("FindPrivateKey"),
      method<&ClsJavaKeyStore::FindTrustedCert>("FindTrustedCert"),
      method<&ClsJavaKeyStore::GetCertChain>("GetCertChain"),
      method<&ClsJavaKeyStore::GetPrivateKey>("GetPrivateKey"),
      method<&ClsJavaKeyStore::GetPrivateKeyAlias>("GetPrivateKeyAlias"),
      method<&ClsJavaKeyStore::GetSecretKey>("GetSecretKey"),
      method<&ClsJavaKeyStore::GetSecretKeyAlias>("GetSecretKeyAlias"),
      method<&ClsJavaKeyStore::GetTrustedCert>("GetTrustedCert"),
      method<&ClsJavaKeyStore::GetTrustedCertAlias>("GetTrustedCertAlias"),
      method<&ClsJavaKeyStore::LoadBd>("LoadBd"),
      method<&ClsJavaKeyStore::LoadBinary>("LoadBinary"),
      method<&ClsJavaKeyStore::LoadEncoded>("LoadEncoded"),
      method<&ClsJavaKeyStore::LoadFile>("LoadFile"),
      method<&ClsJavaKeyStore::LoadJwkSet>("LoadJwkSet"),
      method<&ClsJavaKeyStore::RemoveEntry>("RemoveEntry"),
      method<&ClsJavaKeyStore::SetAlias>("SetAlias"),
      method<&ClsJavaKeyStore::ToBinary>("ToBinary"),
      method<&ClsJavaKeyStore::ToEncodedString>("ToEncodedString"),
      method<&ClsJavaKeyStore::ToFile>("ToFile"),
      method<&ClsJavaKeyStore::ToJwkSet>("ToJwkSet"),
      method<&ClsJavaKeyStore::ToPem>("ToPem"),
      method<&ClsJavaKeyStore::ToPfx>("ToPfx"),
      method<&ClsJavaKeyStore::UseCertVault>("UseCertVault"),
  };
};
static const Register<JsJavaKeyStore> registration("JavaKeyStore");

}  // namespace tolvane::binding
