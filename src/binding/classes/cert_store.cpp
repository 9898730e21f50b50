#include "binding/frame/wrap.h"
#include "pki/cert/cls_cert.h"
#include "pki/certstore/cls_cert_store.h"

namespace tolvane::binding {

struct JsCertStore : Bind<ClsCertStore> {
  static constexpr Row rows[] = {
      prop<&ClsCertStore::get_NumCertificates>("NumCertificates"),
      method<&ClsCertStore::FindCertByRfc822Name>("FindCertByRfc822Name"),
      method<&ClsCertStore::FindCertBySerial>("FindCertBySerial"),
      method<&ClsCertStore::FindCertBySha1Thumbprint>("FindCertBySha1Thumbprint"),
      method<&ClsCertStore::FindCertBySubject>("FindCertBySubject"),
      method<&ClsCertStore::FindCertBySubjectCN>("FindCertBySubjectCN"),
      method<&ClsCertStore::FindCertBySubjectE>("FindCertBySubjectE"),
      method<&ClsCertStore::FindCertBySubjectO>("FindCertBySubjectO"),
      method<&ClsCertStore::GetCertificate>("GetCertificate"),
      method<&ClsCertStore::LoadPemFile>("LoadPemFile"),
      method<&ClsCertStore::LoadPemStr>("LoadPemStr"),
      method<&ClsCertStore::LoadPfxData>("LoadPfxData"),
      method<&ClsCertStore::LoadPfxFile>("LoadPfxFile"),
  };
};
static const Register<JsCertStore> registration("CertStore");

}  // namespace tolvane::binding
