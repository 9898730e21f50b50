#include "binding/frame/wrap.h"
#include "docs/json/cls_json_object.h"
#include "pki/cert/cls_cert.h"
#include "pki/cert/cls_cert_chain.h"
#include "pki/certstore/cls_trusted_roots.h"

namespace tolvane::binding {

struct JsCertChain : Bind<ClsCertChain> {
  static constexpr Row rows[] = {
      prop<&ClsCertChain::get_NumCerts>("NumCerts"),
      prop<&ClsCertChain::get_NumExpiredCerts>("NumExpiredCerts"),
      prop<&ClsCertChain::get_ReachesRoot>("ReachesRoot"),
      method<&ClsCertChain::GetCert>("GetCert"),
      answer<&ClsCertChain::IsRootTrusted>("IsRootTrusted"),
      method<&ClsCertChain::LoadX5C>("LoadX5C"),
      answer<&ClsCertChain::VerifyCertSignatures>("VerifyCertSignatures"),
  };
};
static const Register<JsCertChain> registration("CertChain");

}  // namespace tolvane::binding
