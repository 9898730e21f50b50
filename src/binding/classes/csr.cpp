#include "binding/frame/wrap.h"
#include "core/classes/cls_bin_data.h"
#include "crypto/keys/cls_private_key.h"
#include "crypto/keys/cls_public_key.h"
#include "pki/cert/cls_csr.h"

namespace tolvane::binding {

struct JsCsr : Bind<ClsCsr> {
  static constexpr Row rows[] = {
      prop<&ClsCsr::get_CommonName, &ClsCsr::put_CommonName>("CommonName"),
      prop<&ClsCsr::get_Company, &ClsCsr::put_Company>("Company"),
      prop<&ClsCsr::get_CompanyDivision, &ClsCsr::put_CompanyDivision>("CompanyDivision"),
      prop<&ClsCsr::get_Country, &ClsCsr::put_Country>("Country"),
      prop<&ClsCsr::get_EmailAddress, &ClsCsr::put_EmailAddress>("EmailAddress"),
      prop<&ClsCsr::get_Locality, &ClsCsr::put_Locality>("Locality"),
      prop<&ClsCsr::get_State, &ClsCsr::put_State>("State"),
      method<&ClsCsr::GenCsrBd>("GenCsrBd"),
      method<&ClsCsr::GenCsrPem>("GenCsrPem"),
      method<&ClsCsr::GetPublicKey>("GetPublicKey"),
      method<&ClsCsr::GetSubjectField>("GetSubjectField"),
      method<&ClsCsr::LoadCsrPem>("LoadCsrPem"),
      method<&ClsCsr::SetSubjectField>("SetSubjectField"),
  };
};
static const Register<JsCsr> registration("Csr");

}  // namespace tolvane::binding
