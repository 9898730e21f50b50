#include "binding/frame/wrap.h"
#include "pki/cert/cls_cert.h"
#include "pki/cert/cls_cert_chain.h"
#include "pki/certstore/cls_xml_cert_vault.h"
#include "pki/pkcs12/cls_pfx.h"

namespace tolvane::binding {

struct JsXmlCertVault : Bind<ClsXmlCertVault> {
  static constexpr Row rows[] = {
      prop<&ClsXmlCertVault::get_MasterPassword, &ClsXmlCertVault::put_MasterPassword>("MasterPassword"),
      method<&ClsXmlCertVault::AddCert>("AddCert"),
      method<&ClsXmlCertVault::AddCertBinary>("AddCertBinary"),
      method<&ClsXmlCertVault::AddCertChain>("AddCertChain"),
      method<&ClsXmlCertVault::AddCertEncoded>("AddCertEncoded"),
      method<&ClsXmlCertVault::AddCertFile>("AddCertFile"),
      method<&ClsXmlCertVault::AddCertString>("AddCertString"),
      method<&ClsXmlCertVault::AddPemFile>("AddPemFile"),
      method<&ClsXmlCertVault::AddPfx>("AddPfx"),
      method<&ClsXmlCertVault::AddPfxBinary>("AddPfxBinary"),
      method<&ClsXmlCertVault::AddPfxEncoded>("AddPfxEncoded"),
      method<&ClsXmlCertVault::AddPfxFile>("AddPfxFile"),
      method<&ClsXmlCertVault::GetXml>("GetXml"),
      method<&ClsXmlCertVault::LoadXml>("LoadXml"),
      method<&ClsXmlCertVault::LoadXmlFile>("LoadXmlFile"),
      method<&ClsXmlCertVault::SaveXml>("SaveXml"),
  };
};
static const Register<JsXmlCertVault> registration("XmlCertVault");

}  // namespace tolvane::binding
