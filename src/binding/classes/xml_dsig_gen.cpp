#include "binding/frame/wrap.h"
#include "core/classes/cls_bin_data.h"
#include "core/classes/cls_string_builder.h"
#include "crypto/keys/cls_private_key.h"
#include "pki/cert/cls_cert.h"
#include "xml/signature/cls_xml_dsig_gen.h"

namespace tolvane::binding {

struct JsXmlDSigGen : Bind<ClsXmlDSigGen> {
  static constexpr Row rows[] = {
      prop<&ClsXmlDSigGen::get_Behaviors, &ClsXmlDSigGen::put_Behaviors>("Behaviors"),
      prop<&ClsXmlDSigGen::get_CustomKeyInfoXml, &ClsXmlDSigGen::put_CustomKeyInfoXml>("CustomKeyInfoXml"),
      prop<&ClsXmlDSigGen::get_IncNamespacePrefix, &ClsXmlDSigGen::put_IncNamespacePrefix>("IncNamespacePrefix"),
      prop<&ClsXmlDSigGen::get_IncNamespaceUri, &ClsXmlDSigGen::put_IncNamespaceUri>("IncNamespaceUri"),
      prop<&ClsXmlDSigGen::get_KeyInfoId, &ClsXmlDSigGen::put_KeyInfoId>("KeyInfoId"),
      prop<&ClsXmlDSigGen::get_KeyInfoKeyName, &ClsXmlDSigGen::put_KeyInfoKeyName>("KeyInfoKeyName"),
      prop<&ClsXmlDSigGen::get_KeyInfoType, &ClsXmlDSigGen::put_KeyInfoType>("KeyInfoType"),
      prop<&ClsXmlDSigGen::get_SigId, &ClsXmlDSigGen::put_SigId>("SigId"),
      prop<&ClsXmlDSigGen::get_SigLocation, &ClsXmlDSigGen::put_SigLocation>("SigLocation"),
      prop<&ClsXmlDSigGen::get_SigLocationMod, &ClsXmlDSigGen::put_SigLocationMod>("SigLocationMod"),
      prop<&ClsXmlDSigGen::get_SigNamespacePrefix, &ClsXmlDSigGen::put_SigNamespacePrefix>("SigNamespacePrefix"),
      prop<&ClsXmlDSigGen::get_SigNamespaceUri, &ClsXmlDSigGen::put_SigNamespaceUri>("SigNamespaceUri"),
      prop<&ClsXmlDSigGen::get_SignedInfoCanonAlg, &ClsXmlDSigGen::put_SignedInfoCanonAlg>("SignedInfoCanonAlg"),
      prop<&ClsXmlDSigGen::get_SignedInfoDigestMethod, &ClsXmlDSigGen::put_SignedInfoDigestMethod>(
          "SignedInfoDigestMethod"),
      prop<&ClsXmlDSigGen::get_SignedInfoId, &ClsXmlDSigGen::put_SignedInfoId>("SignedInfoId"),
      prop<&ClsXmlDSigGen::get_SignedInfoPrefixList, &ClsXmlDSigGen::put_SignedInfoPrefixList>("SignedInfoPrefixList"),
      prop<&ClsXmlDSigGen::get_SigningAlg, &ClsXmlDSigGen::put_SigningAlg>("SigningAlg"),
      prop<&ClsXmlDSigGen::get_SigValueId, &ClsXmlDSigGen::put_SigValueId>("SigValueId"),
      prop<&ClsXmlDSigGen::get_X509Type, &ClsXmlDSigGen::put_X509Type>("X509Type"),
      method<&ClsXmlDSigGen::AddEnvelopedRef>("AddEnvelopedRef"),
      method<&ClsXmlDSigGen::AddExternalBinaryRef>("AddExternalBinaryRef"),
      method<&ClsXmlDSigGen::AddExternalFileRef>("AddExternalFileRef"),
      method<&ClsXmlDSigGen::AddExternalTextRef>("AddExternalTextRef"),
      method<&ClsXmlDSigGen::AddExternalXmlRef>("AddExternalXmlRef"),
      method<&ClsXmlDSigGen::AddObject>("AddObject"),
      method<&ClsXmlDSigGen::AddObjectRef>("AddObjectRef"),
      method<&ClsXmlDSigGen::AddSameDocRef>("AddSameDocRef"),
      method<&ClsXmlDSigGen::AddSignatureNamespace>("AddSignatureNamespace"),
      method<&ClsXmlDSigGen::ConstructSignedInfo>("ConstructSignedInfo"),
      method<&ClsXmlDSigGen::CreateXmlDSig>("CreateXmlDSig"),
      method<&ClsXmlDSigGen::CreateXmlDSigSb>("CreateXmlDSigSb"),
      method<&ClsXmlDSigGen::SetHmacKey>("SetHmacKey"),
      method<&ClsXmlDSigGen::SetPrivateKey>("SetPrivateKey"),
      method<&ClsXmlDSigGen::SetRefIdAttr>("SetRefIdAttr"),
      method<&ClsXmlDSigGen::SetX509Cert>("SetX509Cert"),
  };
};
static const Register<JsXmlDSigGen> registration("XmlDSigGen");

}  // namespace tolvane::binding
