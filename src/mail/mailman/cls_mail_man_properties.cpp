#include <algorithm>
#include <new>

#include "mail/mailman/cls_mail_man.h"
#include "text/decode_key.h"

namespace tolvane {

// Connections without TLS go through an HTTP proxy as well.
ClsMailMan::ClsMailMan() { m_httpProxyForHttp = false; }
ClsMailMan* ClsMailMan::createNew() { return new (std::nothrow) ClsMailMan; }
ClsMailMan::~ClsMailMan() = default;

void ClsMailMan::releaseResources() {
  const CritSecExitor lock(this);
  m_badAddresses.clear();
  m_sentToAddresses.clear();
  closeConnections();
}

void ClsMailMan::getText(const std::string& setting, XString& out) {
  const CritSecExitor lock(this);
  out.setFromUtf8N(setting.data(), setting.size());
}

void ClsMailMan::getText(const StringBuffer& record, XString& out) {
  const CritSecExitor lock(this);
  out.setFromSbUtf8(record);
}

void ClsMailMan::putText(const XString& text, std::string& setting) {
  const CritSecExitor lock(this);
  setting = text.view();
}

// ---- both protocols ----

void ClsMailMan::put_ReadTimeout(int32_t seconds) {
  const CritSecExitor lock(this);
  m_smtp.m_readTimeout = m_pop3.m_readTimeout = MaxWait::ofScript(int64_t{seconds} * 1000);
}

void ClsMailMan::put_SoRcvBuf(int32_t bytes) {
  const CritSecExitor lock(this);
  _clsTls::put_SoRcvBuf(bytes);
  LogNull noLog;
  for (const Ref<Socket2>& connection : {m_smtp.getConnection(), m_pop3.getConnection()})
    if (connection && bytes != 0) connection->setRecvBufferSize(uint32_t(bytes), noLog);
}

void ClsMailMan::put_SoSndBuf(int32_t bytes) {
  const CritSecExitor lock(this);
  _clsTls::put_SoSndBuf(bytes);
  LogNull noLog;
  for (const Ref<Socket2>& connection : {m_smtp.getConnection(), m_pop3.getConnection()})
    if (connection && bytes != 0) connection->setSendBufferSize(uint32_t(bytes), noLog);
}

// Scripts give URLs, too.
std::string ClsMailMan::serverName(const XString& text) {
  StringBuffer name(text.view());
  name.trimWhitespace();
  name.toLowerCase();
  name.replaceFirstOccurrence("http://", "");
  name.replaceFirstOccurrence("https://", "");
  return std::string(name.view());
}

// ---- SMTP ----

void ClsMailMan::put_SmtpHost(const XString& host) {
  write(m_hasSmtpHost, true);
  std::string name = serverName(host);
  std::erase(name, '/');
  const CritSecExitor lock(this);
  m_smtp.m_host = std::move(name);
}

void ClsMailMan::put_SmtpAuthMethod(const XString& method) {
  StringBuffer name(method.view());
  name.trimWhitespace();
  name.toUpperCase();
  const char* chosen = name.getString();
  if (name.containsChar(' ')) {  // of several, the first one of these
    chosen = "";
    for (const char* known : {"NTLM", "PLAIN", "LOGIN"})
      if (name.containsSubstring(known)) chosen = known;
  }
  const CritSecExitor lock(this);
  m_smtp.m_authMethod = chosen;
}

void ClsMailMan::put_SendBufferSize(int32_t bytes) {
  write(m_smtp.m_sendBufferSize, bytes < 1 ? 65535 : uint32_t(std::clamp(bytes, 300, 3000000)));
}

void ClsMailMan::get_SmtpPassword(XString& out) {
  const CritSecExitor lock(this);
  m_smtp.getPassword(out);
}

void ClsMailMan::put_SmtpPassword(const XString& password) {
  const CritSecExitor lock(this);
  m_smtp.setPassword(password);
}

void ClsMailMan::get_OAuth2AccessToken(XString& out) {
  out.setSecureX(true);
  read(m_smtp.m_accessToken, out);
}

void ClsMailMan::put_OAuth2AccessToken(const XString& token) { write(m_smtp.m_accessToken, token); }

void ClsMailMan::ClearSmtpSessionLog() {
  const CritSecExitor lock(this);
  m_smtp.m_sessionLog.clear();
}

bool ClsMailMan::get_IsSmtpConnected() {
  const CritSecExitor lock(this);
  LogNull noLog;
  return m_smtp.isConnected(noLog);
}

// What AutoFix made of it for one port must not win on another one.
void ClsMailMan::put_SmtpSsl(bool on) {
  const CritSecExitor lock(this);
  if (on && m_isStartTlsFixed) put_StartTLS(false);
  m_smtp.m_ssl = on;
}

void ClsMailMan::put_StartTLS(bool on) {
  const CritSecExitor lock(this);
  m_smtp.m_startTls = on;
  m_isStartTlsFixed = false;
}

bool ClsMailMan::get_SmtpSslServerCertVerified() {
  const CritSecExitor lock(this);
  return m_smtp.getConnection() && m_smtp.getConnection()->isServerCertVerified();
}

// ---- POP3 ----

void ClsMailMan::put_MailHost(const XString& host) {
  std::string name = serverName(host);
  const CritSecExitor lock(this);
  m_pop3.m_host = std::move(name);
}

void ClsMailMan::get_PopPassword(XString& out) {
  const CritSecExitor lock(this);
  m_pop3.getPassword(out);
}

void ClsMailMan::put_PopPassword(const XString& password) {
  XBurnAfterUsing trimmed;
  trimmed.copyFromX(password);
  trimmed.trim2();
  const CritSecExitor lock(this);
  m_pop3.setPassword(trimmed);
}

void ClsMailMan::get_PopPasswordBase64(XString& out) {
  XBurnAfterUsing password;
  get_PopPassword(password);
  SecretText encoded;
  encoded.appendBase64(password.getUtf8(), password.getSizeUtf8());
  out.setSecureX(true);
  out.setFromSbUtf8(encoded);
}

void ClsMailMan::put_PopPasswordBase64(const XString& base64) {
  SecretBytes bytes;
  LogNull quiet;
  if (!base64.isEmpty() && !decodeKey(base64.view(), "base64", bytes, quiet)) return;  // the old password stays
  XBurnAfterUsing password;
  const std::string_view text = bytes.view();
  password.setFromUtf8N(text.data(), std::min(text.size(), text.find('\0')));
  const CritSecExitor lock(this);
  m_pop3.setPassword(password);
}

void ClsMailMan::ClearPop3SessionLog() {
  const CritSecExitor lock(this);
  m_pop3.m_sessionLog.clear();
}

}  // namespace tolvane
