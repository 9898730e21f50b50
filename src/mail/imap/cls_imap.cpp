#include "mail/imap/cls_imap.h"

#include <algorithm>

#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "crypto/keys/cls_private_key.h"
#include "crypto/keys/public_key.h"
#include "http/socket/cls_socket.h"
#include "mail/imap/imap_email_fields.h"
#include "mail/imap/imap_frame.h"
#include "mail/imap/mailbox_name.h"
#include "pki/cert/cert_sources.h"
#include "pki/cert/cls_cert.h"
#include "ssh/client/cls_ssh_key.h"

namespace tolvane {

// Connections without TLS go through an HTTP proxy as well.
ClsImap::ClsImap() { m_httpProxyForHttp = false; }
ClsImap* ClsImap::createNew() { return new (std::nothrow) ClsImap; }
ClsImap::~ClsImap() = default;

void ClsImap::releaseResources() {
  endWaits();
  const CritSecExitor lock(this);
  forgetSelection();
  m_connectedToHost.clear();
  m_engine.releaseConnection();
}

// ---- properties ----

void ClsImap::put_AuthMethod(const XString& method) {
  const CritSecExitor lock(this);
  m_authMethod.setStringSb(method.getUtf8Sb());
}

void ClsImap::put_PeekMode(bool on) {
  const CritSecExitor lock(this);
  m_engine.setPeekMode(on);
}

void ClsImap::put_ReadTimeout(int32_t seconds) {
  const CritSecExitor lock(this);
  m_engine.setReadTimeout(MaxWait::ofScript(int64_t{seconds} * 1000));
}

void ClsImap::put_SearchCharset(const XString& name) {
  const CritSecExitor lock(this);
  m_searchCharset.setString(trimmedView(name.view()));
  m_searchCharset.toUpperCase();
}

void ClsImap::put_SendBufferSize(int32_t bytes) {
  write(m_engine.m_sendBufferSize, bytes < 1 ? 65535 : uint32_t(std::clamp(bytes, 300, 3000000)));
}

void ClsImap::get_SeparatorChar(XString& out) {
  const CritSecExitor lock(this);
  out.setFromUtf8(m_separatorChar.isEmpty() ? "." : m_separatorChar.getString());
}

void ClsImap::put_SeparatorChar(const XString& text) {
  const CritSecExitor lock(this);
  m_separatorChar.setString(trimmedView(text.view()));
}

void ClsImap::ClearSessionLog() {
  const CritSecExitor lock(this);
  m_engine.m_sessionLog.clear();
}

void ClsImap::put_SoRcvBuf(int32_t bytes) {
  const CritSecExitor lock(this);
  _clsTls::put_SoRcvBuf(bytes);
  m_engine.setSoRcvBuf(m_soRcvBuf, m_log);
}

void ClsImap::put_SoSndBuf(int32_t bytes) {
  const CritSecExitor lock(this);
  _clsTls::put_SoSndBuf(bytes);
  m_engine.setSoSndBuf(m_soSndBuf, m_log);
}

bool ClsImap::get_SslServerCertVerified() {
  const CritSecExitor lock(this);
  return m_engine.isServerCertVerified();
}

// ---- the state of the session ----

bool ClsImap::isLoggedIn() const {
  return !m_loggedInUser.isEmpty() || m_rawAuthenticated || m_authMethod.equalsIgnoreCase("NONE");
}

bool ClsImap::ensureAuthenticatedState(LogBase& log) {
  const bool connected = m_engine.isConnected(log);
  if (connected && isLoggedIn()) return true;
  log.LogError(connected ? "Connected to an IMAP server, but not logged in." : "Not connected to an IMAP server.");
  return refuse("Not in the authenticated state", log);
}

bool ClsImap::ensureSelectedState(LogBase& log) {
  return ensureAuthenticatedState(log) && (m_mailboxSelected || refuse("Not in the selected state", log));
}

void ClsImap::forgetSelection() {
  m_mailboxSelected = false;
  m_selectedMailbox.clear();
  m_uidNext = m_uidValidity = 0;
}

std::string ClsImap::selectedUrl() const {
  const std::string_view name = m_selectedPath;
  return "imap://" + mailAccount(m_loggedInUser.view(), m_connectedToHost.view(), m_port, {143, 993}) + "/" +
         (sameNoCase(name, "INBOX") ? "INBOX" : encodeMailboxName(name)) + ";" + std::to_string(m_uidValidity);
}

bool ClsImap::findSelected(ClsEmail& email, ImapPlace& place, LogBase& log) const {
  if (!getPlaceFromEmail(email, place, log)) return false;
  const std::string selected = selectedUrl();
  if (place.mailbox.empty() ? place.uid : place.mailbox == selected) return true;
  log.LogData("mailboxOfEmail", place.mailbox.c_str());
  log.LogData("selectedMailbox", selected.c_str());
  return refuse("The e-mail is from another mailbox, or its UID counts no more.", log);
}

void ClsImap::setLastResponse(std::string_view response) {
  StringBuffer text(response);
  takeLastResponse(text);
}

void ClsImap::takeLastResponse(StringBuffer& response) {
  const CritSecExitor lock(this);
  m_lastResponse.takeSb(response);
  m_lastResponseCode.clear();
  const std::string_view text = m_lastResponse.view();
  // How the command ended, the last line tells. News may stand in front of it, with codes of their own.
  const size_t lastLine = text.rfind('\n') + 1;
  ImapCursor status(text.substr(lastLine));
  status.word();
  status.word();
  const size_t open = text.find('[', status.skip('[') ? lastLine : 0);
  const size_t close = text.find(']', std::min(open, text.size()));
  if (close != text.npos) m_lastResponseCode.setString(text.substr(open + 1, close - open - 1));
}

void ClsImap::setLastResponseLines(const ImapResultSet& answer) {
  StringBuffer text;
  answer.toStringBuffer(text);
  if (text.endsWith("\r\n")) text.shorten(2);
  takeLastResponse(text);
}

void ClsImap::noteCapabilities() {
  m_hasUidPlus = m_hasUidPlus || findNoCase(m_lastResponse.view(), " UIDPLUS") != std::string_view::npos;
}

bool ClsImap::judge(bool answered, const ImapResultSet& answer, const char* tag, LogBase& log) {
  if (!answered || answer.isOK(false, log)) return answered;
  logLastResponse(tag, log);
  return false;
}

// ---- raw commands ----

bool ClsImap::sendRaw(std::string_view command, SocketParams& sp, LogBase& log) {
  setLastResponse({});
  const std::string_view word = ImapCursor(command).word();
  const bool isLogin = sameNoCase(word, "LOGIN") || beginsNoCase(word, "AUTH");
  if (isLogin) log.LogInfo("Looks like an authenticate command...");
  ImapResultSet answer;
  const bool answered = m_engine.sendRawCommand(command, answer, sp, log);
  setLastResponseLines(answer);
  if (answered) noteRawSelection(command, answer, log);
  if (isLogin) {
    m_rawAuthenticated = answered && answer.isOK(false, log);
    log.LogInfo(m_rawAuthenticated ? "Looks like authentication was successful.."
                                   : "Looks like authentication was NOT successful..");
  }
  return answered;
}

bool ClsImap::SendRawCommand(const XString& command, XString& out, ProgressEvent* events) {
  ImapFrame frame(*this, "SendRawCommand", events);
  return frame.done(frame.begun() && sendRaw(command.view(), frame.sp, frame.log) && out.setFromSbUtf8(m_lastResponse));
}

bool ClsImap::SendRawCommandB(const XString& command, DataBuffer& out, ProgressEvent* events) {
  ImapFrame frame(*this, "SendRawCommandB", events);
  return frame.done(frame.begun() && sendRaw(command.view(), frame.sp, frame.log) && out.appendSb(m_lastResponse));
}

bool ClsImap::SendRawCommandC(const DataBuffer& command, DataBuffer& out, ProgressEvent* events) {
  ImapFrame frame(*this, "SendRawCommandC", events);
  const SecretBytes copy(command.view());  // the script may change its bytes during a wait
  return frame.done(frame.begun() && sendRaw(copy.view(), frame.sp, frame.log) && out.appendSb(m_lastResponse));
}

// ---- where certificates and keys are sought ----

bool ClsImap::AddPfxSourceData(const DataBuffer& pfx, const XString& password) {
  MethodFrame frame(*this, "AddPfxSourceData");
  return frame.done(addPfxSource(pfx, password, *this, frame.log));
}

bool ClsImap::AddPfxSourceFile(const XString& path, const XString& password) {
  MethodFrame frame(*this, "AddPfxSourceFile");
  return frame.done(addPfxSource(path, password, *this, frame.log));
}

bool ClsImap::UseCertVault(ClsXmlCertVault* vault) {
  MethodFrame frame(*this, "UseCertVault");
  return frame.done(addCertVault(vault, *this, frame.log));
}

bool ClsImap::SetDecryptCert(ClsCert* cert) {
  MethodFrame frame(*this, "SetDecryptCert");
  return frame.done(addDecryptCert(cert, *this, frame.log));
}

bool ClsImap::SetDecryptCert2(ClsCert* cert, ClsPrivateKey* key) {
  MethodFrame frame(*this, "SetDecryptCert2");
  return frame.done(addDecryptCert(cert, key, *this, frame.log));
}

ClsCert* ClsImap::GetSslServerCert() {
  MethodFrame frame(*this, "GetSslServerCert");
  const Ref<Certificate> cert = m_engine.getSslServerCert(frame.log);
  if (cert) {
    ClsCert* const made = ClsCert::createFromCert(cert.get(), frame.log);
    if (made) made->setSystemCerts(getSystemCerts());
    return frame.done(made);
  }
  frame.log.LogInfo("No SSL server certificate.  Check to make sure the connection was SSL.");
  frame.quiet();
  return nullptr;
}

// ---- through SSH ----

bool ClsImap::UseSshTunnel(ClsSocket* socket) {
  endWaits();
  ImapFrame frame(*this, "UseSshTunnel", nullptr);
  if (!frame.begun() || !checkObjectArg(socket, frame.log)) return frame.done(false);
  m_engine.releaseConnection();
  return frame.done(m_sshWay.use(socket->getSshTransport(frame.log)) ||
                    refuse("No SSH tunnel established in the passed-in socket.", frame.log));
}

bool ClsImap::SshOpenTunnel(const XString& host, int32_t port, ProgressEvent* events) {
  ImapFrame frame(*this, "SshOpenTunnel", events);
  if (!frame.begun()) return frame.done(false);
  m_engine.releaseConnection();
  return frame.done(m_sshWay.open(host.view(), uint32_t(port), *this, m_engine.m_readTimeout, frame.sp, frame.log));
}

bool ClsImap::SshAuthenticatePw(const XString& login, const XString& password, ProgressEvent* events) {
  ImapFrame frame(*this, "SshAuthenticatePw", events);
  return frame.done(frame.begun() && m_sshWay.logIn(login.view(), password.view(), frame.sp, frame.log));
}

bool ClsImap::SshAuthenticatePk(const XString& login, ClsSshKey* key, ProgressEvent* events) {
  ImapFrame frame(*this, "SshAuthenticatePk", events);
  _qxPublicKey copy;
  return frame.done(frame.begun() && checkObjectArg(key, frame.log) && key->copyToPublicKey(copy, frame.log) &&
                    m_sshWay.logIn(login.view(), copy, frame.sp, frame.log));
}

bool ClsImap::SshCloseTunnel(ProgressEvent* events) {
  ImapFrame frame(*this, "SshCloseTunnel", events);
  if (!frame.begun()) return frame.done(false);
  if (m_sshWay.isSet()) m_engine.releaseConnection();
  m_sshWay.close(frame.sp, frame.log);
  return frame.done(true);
}

}  // namespace tolvane
