#include "binding/frame/wrap.h"
#include "net/login/cls_ntlm.h"

namespace tolvane::binding {

struct JsNtlm : Bind<ClsNtlm> {
  static constexpr Row rows[] = {
      prop<&ClsNtlm::get_ClientChallenge, &ClsNtlm::put_ClientChallenge>("ClientChallenge"),
      prop<&ClsNtlm::get_DnsComputerName, &ClsNtlm::put_DnsComputerName>("DnsComputerName"),
      prop<&ClsNtlm::get_DnsDomainName, &ClsNtlm::put_DnsDomainName>("DnsDomainName"),
      prop<&ClsNtlm::get_Domain, &ClsNtlm::put_Domain>("Domain"),
      prop<&ClsNtlm::get_EncodingMode, &ClsNtlm::put_EncodingMode>("EncodingMode"),
      prop<&ClsNtlm::get_Flags, &ClsNtlm::put_Flags>("Flags"),
      prop<&ClsNtlm::get_NetBiosComputerName, &ClsNtlm::put_NetBiosComputerName>("NetBiosComputerName"),
      prop<&ClsNtlm::get_NetBiosDomainName, &ClsNtlm::put_NetBiosDomainName>("NetBiosDomainName"),
      prop<&ClsNtlm::get_NtlmVersion, &ClsNtlm::put_NtlmVersion>("NtlmVersion"),
      prop<&ClsNtlm::get_OemCodePage, &ClsNtlm::put_OemCodePage>("OemCodePage"),
      prop<&ClsNtlm::get_Password, &ClsNtlm::put_Password>("Password"),
      prop<&ClsNtlm::get_ServerChallenge, &ClsNtlm::put_ServerChallenge>("ServerChallenge"),
      prop<&ClsNtlm::get_TargetName, &ClsNtlm::put_TargetName>("TargetName"),
      prop<&ClsNtlm::get_UserName, &ClsNtlm::put_UserName>("UserName"),
      prop<&ClsNtlm::get_Workstation, &ClsNtlm::put_Workstation>("Workstation"),
      answer<&ClsNtlm::CompareType3>("CompareType3"),
      method<&ClsNtlm::GenType1>("GenType1"),
      method<&ClsNtlm::GenType2>("GenType2"),
      method<&ClsNtlm::GenType3>("GenType3"),
      method<&ClsNtlm::LoadType3>("LoadType3"),
      method<&ClsNtlm::ParseType1>("ParseType1"),
      method<&ClsNtlm::ParseType2>("ParseType2"),
      method<&ClsNtlm::ParseType3>("ParseType3"),
      method<&ClsNtlm::SetFlag>("SetFlag"),
  };
};
static const Register<JsNtlm> registration("Ntlm");

}  // namespace tolvane::binding
