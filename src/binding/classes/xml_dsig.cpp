#include "binding/frame/wrap.h"
#include "core/classes/cls_bin_data.h"
#include "core/classes/cls_string_array.h"
#include "core/classes/cls_string_builder.h"
#include "crypto/keys/cls_public_key.h"
#include "pki/certstore/cls_xml_cert_vault.h"
#include "xml/cls_xml.h"
#include "xml/signature/cls_xml_dsig.h"

namespace tolvane::binding {

struct JsXmlDSig : Bind<ClsXmlDSig> {
  static constexpr Row rows[] = {
      prop<&ClsXmlDSig::get_ExternalRefDirs, &ClsXmlDSig::put_ExternalRefDirs>("ExternalRefDirs"),
      prop<&ClsXmlDSig::get_IgnoreExternalRefs, &ClsXmlDSig::put_IgnoreExternalRefs>("IgnoreExternalRefs"),
      prop<&ClsXmlDSig::get_NumReferences>("NumReferences"),
      prop<&ClsXmlDSig::get_NumSignatures>("NumSignatures"),
      prop<&ClsXmlDSig::get_RefFailReason>("RefFailReason"),
      prop<&ClsXmlDSig::get_Selector, &ClsXmlDSig::put_Selector>("Selector"),
      method<&ClsXmlDSig::CanonicalizeFragment>("CanonicalizeFragment"),
      method<&ClsXmlDSig::CanonicalizeXml>("CanonicalizeXml"),
      method<&ClsXmlDSig::GetCerts>("GetCerts"),
      method<&ClsXmlDSig::GetKeyInfo>("GetKeyInfo"),
      method<&ClsXmlDSig::GetPublicKey>("GetPublicKey"),
      answer<&ClsXmlDSig::IsReferenceExternal>("IsReferenceExternal"),
      method<&ClsXmlDSig::LoadSignature>("LoadSignature"),
      method<&ClsXmlDSig::LoadSignatureBd>("LoadSignatureBd"),
      method<&ClsXmlDSig::LoadSignatureSb>("LoadSignatureSb"),
      method<&ClsXmlDSig::ReferenceUri>("ReferenceUri"),
      method<&ClsXmlDSig::SetHmacKey>("SetHmacKey"),
      method<&ClsXmlDSig::SetPublicKey>("SetPublicKey"),
      answer<&ClsXmlDSig::SetRefDataBd>("SetRefDataBd"),
      answer<&ClsXmlDSig::SetRefDataFile>("SetRefDataFile"),
      answer<&ClsXmlDSig::SetRefDataSb>("SetRefDataSb"),
      method<&ClsXmlDSig::UseCertVault>("UseCertVault"),
      answer<&ClsXmlDSig::VerifyReferenceDigest>("VerifyReferenceDigest"),
      method<&ClsXmlDSig::VerifySignature>("VerifySignature"),
  };
};
static const Register<JsXmlDSig> registration("XmlDSig");

}  // namespace tolvane::binding
