// Logins through the security packages of the operating system. Here there is one, "Negotiate", which this module plays
// itself: it answers with NTLM messages, and needs a user name. "NTLM" and "Kerberos" are not found, and nobody is
// logged in by his session. One object serves one login, on one thread.
#pragma once
#include "core/bytes/data_buffer.h"
#include "core/object/ref.h"
#include "core/string/xstring.h"
#include "net/login/cls_ntlm.h"

namespace tolvane {

class TolvaneSSPI {
 public:
  static int getPackageIndex(const char* name);  // in any letter case; -1: there is none

  // The same step by step: the first token, then one for each token from the server.
  bool sspiBegin(const char* packageName, const XString& domain, const XString& user, const XString& password,
                 DataBuffer& token, LogBase& log);
  bool sspiNext(const DataBuffer& serverToken, DataBuffer& token, bool& finished, bool& authenticated, LogBase& log);

 private:
  bool acquireCredentials(int packageIndex, const XString& domain, const XString& user, const XString& password,
                          LogBase& log);

  Ref<ClsNtlm> m_login;
};

}  // namespace tolvane
