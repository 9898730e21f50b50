#include "binding/frame/wrap.h"
#include "crypto/keys/cls_private_key.h"
#include "pki/cert/cls_cert.h"
#include "pki/cert/cls_cert_chain.h"
#include "pki/certstore/cls_xml_cert_vault.h"
#include "pki/jks/cls_java_key_store.h"
#include "pki/pkcs12/cls_pfx.h"

namespace tolvane::binding {

struct JsPfx : Bind<ClsPfx> {
  static constexpr Row rows[] = {
      prop<&ClsPfx::get_NumCerts>("NumCerts"),
      prop<&ClsPfx::get_NumPrivateKeys>("NumPrivateKeys"),
      method<&ClsPfx::AddCert>("AddCert"),
      method<&ClsPfx::AddPrivateKey>("AddPrivateKey"),
      method<&ClsPfx::GetCert>("GetCert"),
      method<&ClsPfx::GetPrivateKey>("GetPrivateKey"),
      method<&ClsPfx::LoadPem>("LoadPem"),
      method<&ClsPfx::LoadPfxBytes>("LoadPfxBytes"),
      method<&ClsPfx::LoadPfxEncoded>("LoadPfxEncoded"),
      method<&ClsPfx::LoadPfxFile>("LoadPfxFile"),
      method<&ClsPfx::ToBinary>("ToBinary"),
      method<&ClsPfx::ToEncodedString>("ToEncodedString"),
      method<&ClsPfx::ToFile>("ToFile"),
      method<&ClsPfx::ToJavaKeyStore>("ToJavaKeyStore"),
      method<&ClsPfx::ToPem>("ToPem"),
      method<&ClsPfx::ToPemEx>("ToPemEx"),
      method<&ClsPfx::UseCertVault>("UseCertVault"),
  };
};
static const Register<JsPfx> registration("Pfx");

}  // namespace tolvane::binding
