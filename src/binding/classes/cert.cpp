#include "binding/frame/wrap.h"
#include "core/call/cls_task.h"
#include "core/classes/cls_bin_data.h"
#include "crypto/keys/cls_private_key.h"
#include "crypto/keys/cls_public_key.h"
#include "pki/cert/cls_cert.h"
#include "pki/cert/cls_cert_chain.h"
#include "pki/certstore/cls_xml_cert_vault.h"
#include "text/cls_date_time.h"

namespace tolvane::binding {

struct JsCert : Bind<ClsCert> {
  static constexpr Row rows[] = {
      prop<&ClsCert::get_AuthorityKeyId>("AuthorityKeyId"),
      prop<&ClsCert::get_CertVersion>("CertVersion"),
      prop<&ClsCert::get_Expired>("Expired"),
      prop<&ClsCert::get_ForClientAuthentication>("ForClientAuthentication"),
      prop<&ClsCert::get_ForCodeSigning>("ForCodeSigning"),
      prop<&ClsCert::get_ForSecureEmail>("ForSecureEmail"),
      prop<&ClsCert::get_ForServerAuthentication>("ForServerAuthentication"),
      prop<&ClsCert::get_ForTimeStamping>("ForTimeStamping"),
      prop<&ClsCert::get_IntendedKeyUsage>("IntendedKeyUsage"),
      prop<&ClsCert::get_IsRoot>("IsRoot"),
      prop<&ClsCert::get_IssuerC>("IssuerC"),
      prop<&ClsCert::get_IssuerCN>("IssuerCN"),
      prop<&ClsCert::get_IssuerDN>("IssuerDN"),
      prop<&ClsCert::get_IssuerE>("IssuerE"),
      prop<&ClsCert::get_IssuerL>("IssuerL"),
      prop<&ClsCert::get_IssuerO>("IssuerO"),
      prop<&ClsCert::get_IssuerOU>("IssuerOU"),
      prop<&ClsCert::get_IssuerS>("IssuerS"),
      prop<&ClsCert::get_OcspUrl>("OcspUrl"),
      prop<&ClsCert::get_Revoked>("Revoked"),
      prop<&ClsCert::get_Rfc822Name>("Rfc822Name"),
      prop<&ClsCert::get_SelfSigned>("SelfSigned"),
      prop<&ClsCert::get_SerialDecimal>("SerialDecimal"),
      prop<&ClsCert::get_SerialNumber>("SerialNumber"),
      prop<&ClsCert::get_Sha1Thumbprint>("Sha1Thumbprint"),
      method<&ClsCert::UseCertVault>("UseCertVault"),
      prop<&ClsCert::VerifySignature>("SignatureVerified"),
      prop<&ClsCert::get_SubjectC>("SubjectC"),
      prop<&ClsCert::get_SubjectCN>("SubjectCN"),
      prop<&ClsCert::get_SubjectDN>("SubjectDN"),
      prop<&ClsCert::get_SubjectE>("SubjectE"),
      prop<&ClsCert::get_SubjectKeyId>("SubjectKeyId"),
      prop<&ClsCert::get_SubjectL>("SubjectL"),
      prop<&ClsCert::get_SubjectO>("SubjectO"),
      prop<&ClsCert::get_SubjectOU>("SubjectOU"),
      prop<&ClsCert::get_SubjectS>("SubjectS"),
      prop<&ClsCert::get_TrustedRoot>("TrustedRoot"),
      prop<&ClsCert::get_ValidFromStr>("ValidFromStr"),
      prop<&ClsCert::get_ValidToStr>("ValidToStr"),
      method<&ClsCert::ExportCertDer>("ExportCertDer"),
      method<&ClsCert::ExportCertDerBd>("ExportCertDerBd"),
      method<&ClsCert::ExportCertDERFile>("ExportCertDerFile"),
      method<&ClsCert::ExportCertPEM>("ExportCertPem"),
      method<&ClsCert::ExportCertPEMFile>("ExportCertPemFile"),
      method<&ClsCert::ExportCertXml>("ExportCertXml"),
      method<&ClsCert::ExportPrivateKey>("ExportPrivateKey"),
      method<&ClsCert::ExportPublicKey>("ExportPublicKey"),
      method<&ClsCert::ExportToPfxBd>("ExportToPfxBd"),
      method<&ClsCert::ExportToPfxData>("ExportToPfxData"),
      method<&ClsCert::ExportToPfxFile>("ExportToPfxFile"),
      method<&ClsCert::FindIssuer>("FindIssuer"),
      method<&ClsCert::GetCertChain>("GetCertChain"),
      method<&ClsCert::GetEncoded>("GetEncoded"),
      method<&ClsCert::GetExtensionAsXml>("GetExtensionAsXml"),
      method<&ClsCert::GetPrivateKeyPem>("GetPrivateKeyPem"),
      method<&ClsCert::GetSpkiFingerprint>("GetSpkiFingerprint"),
      method<&ClsCert::GetValidFromDt>("GetValidFromDt"),
      method<&ClsCert::GetValidToDt>("GetValidToDt"),
      method<&ClsCert::HashOf>("HashOf"),
      answer<&ClsCert::HasPrivateKey>("HasPrivateKey"),
      method<&ClsCert::LoadByCommonName>("LoadByCommonName"),
      method<&ClsCert::LoadByEmailAddress>("LoadByEmailAddress"),
      method<&ClsCert::LoadByIssuerAndSerialNumber>("LoadByIssuerAndSerialNumber"),
      method<&ClsCert::LoadFromBase64>("LoadFromBase64"),
      method<&ClsCert::LoadFromBd>("LoadFromBd"),
      method<&ClsCert::LoadFromBinary>("LoadFromBinary"),
      method<&ClsCert::LoadFromFile>("LoadFromFile"),
      method<&ClsCert::LoadFromSmartcard>("LoadFromSmartcard"),
      method<&ClsCert::LoadPem>("LoadPem"),
      method<&ClsCert::LoadPfxBd>("LoadPfxBd"),
      method<&ClsCert::LoadPfxData>("LoadPfxData"),
      method<&ClsCert::LoadPfxFile>("LoadPfxFile"),
      loadTaskResult(),
      method<&ClsCert::PemFileToDerFile>("PemFileToDerFile"),
      method<&ClsCert::SaveToFile>("SaveToFile"),
      method<&ClsCert::SetFromEncoded>("SetFromEncoded"),
      method<&ClsCert::SetPrivateKey>("SetPrivateKey"),
      method<&ClsCert::SetPrivateKeyPem>("SetPrivateKeyPem"),
      answer<&ClsCert::VerifySignature>("VerifySignature"),
      method<&ClsCert::X509PKIPathv1>("X509PKIPathv1"),
  };
};
static const Register<JsCert> registration("Cert");

}  // namespace tolvane::binding
