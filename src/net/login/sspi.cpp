#include "net/login/sspi.h"

#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "net/login/ntlm.h"

namespace tolvane {

static constexpr int kNegotiate = 0;

int TolvaneSSPI::getPackageIndex(const char* name) { return name && sameNoCase(name, "Negotiate") ? kNegotiate : -1; }

bool TolvaneSSPI::acquireCredentials(int packageIndex, const XString& domain, const XString& user,
                                     const XString& password, LogBase& log) {
  m_login = {};
  if (packageIndex != kNegotiate) {
    log.LogError("Failed to acquire alternate credentials: package index out of range");
    log.LogDataLong("PackageIndex", packageIndex);
    log.LogDataLong("NumPackages", 1);
    return false;
  }
  if (log.m_verboseLogging) {
    log.LogDataX("sspi_domain", domain);
    log.LogDataX("sspi_username", user);
  }
  if (user.isEmpty() || (user.equalsUtf8("default") && password.equalsUtf8("default"))) {
    log.LogInfo("Using default NTLM credentials.");
    log.LogError("Failed to acquire credentials handle");
    log.LogData("status_code", "SEC_E_NO_CREDENTIALS");
    return false;
  }
  m_login = newNtlmLogin(user, password, domain);
  if (!m_login) return false;
  m_login->put_NtlmVersion(2);
  m_login->put_Flags(XString("ABCHMQU"));  // servers that speak of "Negotiate" want to see a version
  return true;
}

bool TolvaneSSPI::sspiBegin(const char* packageName, const XString& domain, const XString& user,
                            const XString& password, DataBuffer& token, LogBase& log) {
  const LogContextExitor context(log, "sspiBegin");
  token.clear();
  const int index = getPackageIndex(packageName);
  if (index < 0) {
    log.LogError("Failed to get SSPI package index by name");
    log.LogData("packageName", packageName);
    return false;
  }
  if (!acquireCredentials(index, domain, user, password, log))
    return refuse("TolvaneSSPI.sspiBegin: cannot acquire alternate credentials", log);
  XString text;
  return m_login->genType1(text, log) && token.appendEncoded(text.getUtf8(), "base64");
}

bool TolvaneSSPI::sspiNext(const DataBuffer& serverToken, DataBuffer& token, bool& finished, bool& authenticated,
                           LogBase& log) {
  const LogContextExitor context(log, "sspiNext");
  finished = true;
  authenticated = false;
  if (!m_login) {
    token.clear();
    return refuse("No SSPI package is selected.", log);
  }
  XString challenge, text;
  serverToken.encodeDB("base64", challenge.getUtf8Sb_rw());
  token.clear();
  authenticated = m_login->genType3(challenge, text, log) && token.appendEncoded(text.getUtf8(), "base64");
  return authenticated || refuse("MS SSPI authentication failed.", log);
}

}  // namespace tolvane
