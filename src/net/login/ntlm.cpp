#include "net/login/ntlm.h"

#include "core/call/global_settings.h"
#include "platform/system.h"

namespace tolvane {

Ref<ClsNtlm> newNtlmLogin(const XString& user, const XString& password, const XString& domain) {
  auto login = Ref<ClsNtlm>::adopt(ClsNtlm::createNew());
  if (!login) return login;
  login->put_UserName(user);
  login->put_Password(password);
  login->put_Domain(domain);
  login->put_NtlmVersion(globalSettings.defaultNtlmVersion);
  StringBuffer computer;
  getComputerName(computer);
  login->put_Workstation(XString(computer.getString()));
  return login;
}

}  // namespace tolvane
