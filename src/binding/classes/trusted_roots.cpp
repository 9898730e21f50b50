#include "binding/frame/wrap.h"
#include "pki/cert/cls_cert.h"
#include "pki/certstore/cls_trusted_roots.h"
#include "pki/jks/cls_java_key_store.h"

namespace tolvane::binding {

struct JsTrustedRoots : Bind<ClsTrustedRoots> {
  static constexpr Row rows[] = {
      prop<&ClsTrustedRoots::get_NumCerts>("NumCerts"),
      prop<&ClsTrustedRoots::get_TrustSystemCaRoots, &ClsTrustedRoots::put_TrustSystemCaRoots>("TrustSystemCaRoots"),
      answer<&ClsTrustedRoots::Activate>("Activate"),
      answer<&ClsTrustedRoots::AddCert>("AddCert"),
      method<&ClsTrustedRoots::AddJavaKeyStore>("AddJavaKeyStore"),
      method<&ClsTrustedRoots::Deactivate>("Deactivate"),
      method<&ClsTrustedRoots::GetCert>("GetCert"),
      taskStatus<&ClsTrustedRoots::LoadCaCertsPem>("LoadCaCertsPem"),
  };
};
static const Register<JsTrustedRoots> registration("TrustedRoots");

}  // namespace tolvane::binding
