// One login with NTLM, as HTTP, proxies and mail servers ask for it. The first message goes out at once, the second one
// answers the server's challenge; the texts are one line of base64:
//
//   const auto login = newNtlmLogin(user, password, domain);   // null when memory runs out
//   login->genType1(text, log);                                // sent as "NTLM " + text, or as a line of its own
//   login->genType3(challenge, text, log);
//
// A login belongs to one connection and one thread. A false result has its reason in the log.
#pragma once
#include "core/object/ref.h"
#include "net/login/cls_ntlm.h"

namespace tolvane {

// With the version that the process prefers (Global.DefaultNtlmVersion) and the name of this computer.
Ref<ClsNtlm> newNtlmLogin(const XString& user, const XString& password, const XString& domain);

}  // namespace tolvane
