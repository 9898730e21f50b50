#include "ssh/client/cls_ssh_connect.h"

#include "core/classes/cls_secure_string.h"
#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "core/string/xstring.h"
#include "net/connection/cls_tcp.h"
#include "ssh/client/cls_ssh.h"
#include "ssh/client/cls_ssh_key.h"

namespace tolvane {

static std::string hostName(const XString& host) {
  std::string_view name = trimmedView(host.view());
  if (name.starts_with("sftp://")) name.remove_prefix(7);
  return std::string(trimmedView(name));
}

bool connectSsh(SshTransport& transport, const XString& host, int32_t port, _clsTcp& settings, SocketParams& sp,
                LogBase& log) {
  transport.setHostname(hostName(host));
  transport.setPort(uint32_t(port));
  return transport.connectWithSettings(settings, sp, log);
}

bool connectSshThrough(SshTransport& transport, ClsSsh* outer, const XString& host, int32_t port, _clsTcp& settings,
                       SocketParams& sp, LogBase& log) {
  if (!ClsBase::checkObjectArg(outer, log)) return false;
  const Ref<SshTransport> through = outer->getSshTransport();
  if (!through) return refuse("The SSH object to connect through is not connected.", log);
  transport.setHostname(hostName(host));
  transport.setPort(uint32_t(port));
  return transport.connectWithSettings(settings, sp, log, through);
}

// --- Logins ---------------------------------------------------------------------------------------------------------

SshLogin::SshLogin(const XString& login, const XString* password) : m_login(login.view()), m_hasPassword(password) {
  if (password) m_password.append(password->view());
}

SshLogin::SshLogin(ClsSecureString* login, ClsSecureString* password, LogBase& log) : m_hasPassword(true) {
  const auto read = [&](ClsSecureString* from, SecretText& to) {
    XBurnAfterUsing text;
    return ClsBase::checkObjectArg(from, log) && from->getSecureString(text, log) && to.append(text.view());
  };
  m_isValid = read(login, m_login) && read(password, m_password);
}

bool SshLogin::setKey(ClsSshKey* key, LogBase& log) {
  m_isValid = m_isValid && ClsBase::checkObjectArg(key, log);
  if (!m_isValid) return false;
  if (!key->copyToPublicKey(m_key, log)) {
    m_isValid = refuse("The SSH key object did not contain a loaded private key.", log);
  } else if (!m_key.isPrivateKey()) {
    m_isValid = refuse("Requires a private key, not a public key.", log);
  }
  return m_isValid;
}

bool SshLogin::run(SshTransport& transport, int32_t& reason, SocketParams& sp, LogBase& log) const {
  reason = kAuthUnusableKey;
  if (!m_isValid) return false;
  log.LogDataSb("login", m_login);
  const std::string_view password = m_password.view();
  bool changeRequested;
  return m_key.isEmpty()
             ? transport.sshAuthenticatePw(m_login.view(), password, reason, changeRequested, sp, log)
             : transport.sshAuthenticatePk(m_login.view(), m_hasPassword ? &password : nullptr, m_key, reason, sp, log);
}

// --- XML ------------------------------------------------------------------------------------------------------------

void appendXmlElement(const char* name, std::string_view text, StringBuffer& out, const char* attributes) {
  StringBuffer content;
  for (const char c : text) {
    if (uint8_t(c) >= ' ' || c == '\t' || c == '\n' || c == '\r') content.appendChar(c);
  }
  content.escapeXmlChars();
  out.append3("<", name, attributes);
  if (content.isEmpty()) {
    out.append("/>");
    return;
  }
  out.append(">");
  out.appendSb(content);
  out.append3("</", name, ">");
}

}  // namespace tolvane
