// The public class MailMan: sends mail over SMTP and fetches it over POP3, with one session of each kind that last from
// call to call. Any thread may call it. Calls that talk to a server go one after the other; while one waits, properties
// can be read and set, and AbortCurrent ends it.
//
// E-mails, bundles and lists that are arguments are locked for short steps only: what is sent is made from them first.
#pragma once
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "core/call/waiting_frame.h"
#include "mail/pop3/pop3.h"
#include "mail/smtp/smtp_conn.h"
#include "net/connection/cls_tls.h"
#include "pki/cms/cades_settings.h"

namespace tolvane {

class ClsBinData;
class ClsCert;
class ClsEmail;
class ClsEmailBundle;
class ClsPrivateKey;
class ClsSecureString;
class ClsSocket;
class ClsSsh;
class ClsSshKey;
class ClsStringArray;
class ClsStringBuilder;
class ClsXmlCertVault;
class Email2;

class ClsMailMan : public _clsTls, public _clsCades {
 public:
  ClsMailMan();
  static ClsMailMan* createNew();  // null when memory runs out
  ~ClsMailMan() override;
  void releaseResources() override;  // closes both connections without a word

  // ---- properties: mail_man_properties.cpp ----

  bool get_AutoFix() { return read(m_autoFix); }  // mends ports and TLS settings that don't fit each other
  void put_AutoFix(bool on) { write(m_autoFix, on); }
  int32_t get_ReadTimeout() { return int32_t(read(m_pop3.m_readTimeoutMs) / 1000); }  // in seconds, for both protocols
  void put_ReadTimeout(int32_t seconds);
  void put_SoRcvBuf(int32_t bytes) override;
  void put_SoSndBuf(int32_t bytes) override;

  // What is sent, and how it is signed and encrypted.
  bool get_AutoGenMessageId() { return read(m_autoGenMessageId); }
  void put_AutoGenMessageId(bool on) { write(m_autoGenMessageId, on); }
  bool get_EmbedCertChain() { return read(m_embedCertChain); }
  void put_EmbedCertChain(bool on) { write(m_embedCertChain, on); }
  bool get_IncludeRootCert() { return read(m_includeRootCert); }
  void put_IncludeRootCert(bool on) { write(m_includeRootCert, on); }
  bool get_OpaqueSigning() { return read(m_opaqueSigning); }
  void put_OpaqueSigning(bool on) { write(m_opaqueSigning, on); }
  void get_P7mEncryptAttachFilename(XString& out) { read(m_p7mEncryptAttachFilename, out); }
  void put_P7mEncryptAttachFilename(const XString& name) { write(m_p7mEncryptAttachFilename, name); }
  void get_P7mSigAttachFilename(XString& out) { read(m_p7mSigAttachFilename, out); }
  void put_P7mSigAttachFilename(const XString& name) { write(m_p7mSigAttachFilename, name); }
  void get_P7sSigAttachFilename(XString& out) { read(m_p7sSigAttachFilename, out); }
  void put_P7sSigAttachFilename(const XString& name) { write(m_p7sSigAttachFilename, name); }

  // What is loaded or fetched.
  bool get_AutoUnwrapSecurity() { return read(m_autoUnwrapSecurity); }
  void put_AutoUnwrapSecurity(bool on) { write(m_autoUnwrapSecurity, on); }
  void get_Filter(XString& out) { read(m_filter, out); }  // an expression; empty: every e-mail passes
  void put_Filter(const XString& filter) { write(m_filter, filter); }
  bool get_ResetDateOnLoad() { return read(m_resetDateOnLoad); }
  void put_ResetDateOnLoad(bool on) { write(m_resetDateOnLoad, on); }

  // SMTP.
  bool get_AllOrNone() { return read(m_allOrNone); }
  void put_AllOrNone(bool on) { write(m_allOrNone, on); }
  bool get_AutoSmtpRset() { return read(m_smtp.m_autoRset); }
  void put_AutoSmtpRset(bool on) { write(m_smtp.m_autoRset, on); }
  void get_DsnEnvid(XString& out) { getText(m_smtp.m_dsnEnvid, out); }
  void put_DsnEnvid(const XString& text) { putText(text, m_smtp.m_dsnEnvid); }
  void get_DsnNotify(XString& out) { getText(m_smtp.m_dsnNotify, out); }
  void put_DsnNotify(const XString& text) { putText(text, m_smtp.m_dsnNotify); }
  void get_DsnRet(XString& out) { getText(m_smtp.m_dsnRet, out); }
  void put_DsnRet(const XString& text) { putText(text, m_smtp.m_dsnRet); }
  void get_HeloHostname(XString& out) { getText(m_smtp.m_heloHostname, out); }
  void put_HeloHostname(const XString& name) { putText(name, m_smtp.m_heloHostname); }
  bool get_IsSmtpConnected();
  int32_t get_LastSmtpStatus() { return int32_t(read(m_smtp.m_lastStatus)); }
  void get_LogMailSentFilename(XString& out) { getText(m_smtp.m_sentMailLog, out); }
  void put_LogMailSentFilename(const XString& path) { putText(path, m_smtp.m_sentMailLog); }
  void get_OAuth2AccessToken(XString& out);
  void put_OAuth2AccessToken(const XString& token);
  int32_t get_SendBufferSize() { return int32_t(read(m_smtp.m_sendBufferSize)); }
  void put_SendBufferSize(int32_t bytes);
  bool get_SendIndividual() { return read(m_sendIndividual); }  // to a list: one e-mail for each address
  void put_SendIndividual(bool on) { write(m_sendIndividual, on); }
  void get_SmtpAuthMethod(XString& out) { getText(m_smtp.m_authMethod, out); }
  void put_SmtpAuthMethod(const XString& method);
  void get_SmtpFailReason(XString& out) { getText(m_smtp.m_failReason, out); }
  void get_SmtpHost(XString& out) { getText(m_smtp.m_host, out); }
  void put_SmtpHost(const XString& host);
  void get_SmtpLoginDomain(XString& out) { read(m_smtp.m_loginDomain, out); }
  void put_SmtpLoginDomain(const XString& domain) { write(m_smtp.m_loginDomain, domain); }
  void get_SmtpPassword(XString& out);
  void put_SmtpPassword(const XString& password);
  bool get_SmtpPipelining() { return read(m_smtpPipelining); }
  void put_SmtpPipelining(bool on) { write(m_smtpPipelining, on); }
  int32_t get_SmtpPort() { return int32_t(read(m_smtp.m_port)); }
  void put_SmtpPort(int32_t port) { write(m_smtp.m_port, uint32_t(port)); }
  void get_SmtpSessionLog(XString& out) { getText(m_smtp.m_sessionLog, out); }
  void ClearSmtpSessionLog();
  bool get_SmtpSsl() { return read(m_smtp.m_ssl); }
  void put_SmtpSsl(bool on) { write(m_smtp.m_ssl, on); }
  bool get_SmtpSslServerCertVerified();
  void get_SmtpUsername(XString& out) { read(m_smtp.m_userName, out); }
  void put_SmtpUsername(const XString& name) { write(m_smtp.m_userName, name); }
  bool get_StartTLS() { return read(m_smtp.m_startTls); }
  void put_StartTLS(bool on) { write(m_smtp.m_startTls, on); }
  bool get_StartTLSifPossible() { return read(m_smtp.m_startTlsIfPossible); }
  void put_StartTLSifPossible(bool on) { write(m_smtp.m_startTlsIfPossible, on); }

  // POP3.
  bool get_ImmediateDelete() { return read(m_immediateDelete); }
  void put_ImmediateDelete(bool on) { write(m_immediateDelete, on); }
  void get_LogMailReceivedFilename(XString& out) { getText(m_pop3.m_receivedMailLog, out); }
  void put_LogMailReceivedFilename(const XString& path) { putText(path, m_pop3.m_receivedMailLog); }
  void get_MailHost(XString& out) { getText(m_pop3.m_host, out); }
  void put_MailHost(const XString& host);
  int32_t get_MailPort() { return int32_t(read(m_pop3.m_port)); }
  void put_MailPort(int32_t port) { write(m_pop3.m_port, uint32_t(port)); }
  int32_t get_MaxCount() { return int32_t(read(m_maxCount)); }  // e-mails in a bundle; 0: no limit
  void put_MaxCount(int32_t count) { write(m_maxCount, uint32_t(count)); }
  void get_Pop3SessionLog(XString& out) { getText(m_pop3.m_sessionLog, out); }
  void ClearPop3SessionLog();
  bool get_Pop3SPA() { return read(m_pop3.m_useSpa); }
  void put_Pop3SPA(bool on) { write(m_pop3.m_useSpa, on); }
  bool get_Pop3Stls() { return read(m_pop3.m_stls); }
  void put_Pop3Stls(bool on) { write(m_pop3.m_stls, on); }
  void get_PopPassword(XString& out);
  void put_PopPassword(const XString& password);
  void get_PopPasswordBase64(XString& out);
  void put_PopPasswordBase64(const XString& base64);
  bool get_PopSsl() { return read(m_pop3.m_ssl); }
  void put_PopSsl(bool on) { write(m_pop3.m_ssl, on); }
  void get_PopUsername(XString& out) { read(m_pop3.m_userName, out); }
  void put_PopUsername(const XString& name) { write(m_pop3.m_userName, name); }
  int32_t get_SizeLimit() { return int32_t(read(m_sizeLimit)); }  // of fetched e-mails, in bytes; 0: none
  void put_SizeLimit(int32_t bytes) { write(m_sizeLimit, uint32_t(bytes)); }
  bool get_UseApop() { return read(m_pop3.m_useApop); }
  void put_UseApop(bool on) { write(m_pop3.m_useApop, on); }
  // In pop3_methods.cpp:
  bool get_IsPop3Connected();
  int32_t get_Pop3SessionId();
  bool get_Pop3SslServerCertVerified();

  // ---- certificates, passwords, SSH: mail_man_security.cpp ----

  bool AddPfxSourceData(const DataBuffer& pfx, const XString& password);
  bool AddPfxSourceFile(const XString& path, const XString& password);
  bool UseCertVault(ClsXmlCertVault* vault);
  bool SetDecryptCert(ClsCert* cert);
  bool SetDecryptCert2(ClsCert* cert, ClsPrivateKey* key);
  bool SetPassword(const XString& protocol, ClsSecureString* password);  // "pop3" or "smtp"
  bool UseSsh(ClsSsh* ssh);
  bool UseSshTunnel(ClsSocket* socket);
  bool SshOpenTunnel(const XString& host, int32_t port, ProgressEvent* events);
  bool SshAuthenticatePk(const XString& login, ClsSshKey* key, ProgressEvent* events);
  bool SshAuthenticatePw(const XString& login, const XString& password, ProgressEvent* events);
  bool SshCloseTunnel(ProgressEvent* events);

  // ---- the SMTP session: smtp_methods.cpp ----

  bool SmtpConnect(ProgressEvent* events);
  bool SmtpAuthenticate(ProgressEvent* events);
  bool OpenSmtpConnection(ProgressEvent* events);  // both
  bool CloseSmtpConnection(ProgressEvent* events);
  bool SmtpNoop(ProgressEvent* events);
  bool SmtpReset(ProgressEvent* events);
  bool SmtpSendRawCommand(const XString& command, const XString& charset, bool base64, XString& out,
                          ProgressEvent* events);
  bool VerifyRecips(ClsEmail* email, ClsStringArray* badAddresses, ProgressEvent* events);
  bool VerifySmtpConnection(ProgressEvent* events);  // these two leave the session alone
  bool VerifySmtpLogin(ProgressEvent* events);
  bool IsSmtpDsnCapable(ProgressEvent* events);
  ClsCert* GetSmtpSslServerCert();
  bool MxLookup(const XString& emailOrDomain, XString& out);
  ClsStringArray* MxLookupAll(const XString& emailOrDomain);  // the preferred one first
  ClsStringArray* GetBadEmailAddrs();                         // refused at the last sending
  ClsStringArray* GetSentToEmailAddrs();                      // accepted
  void ClearBadEmailAddresses();

  // ---- sending: prepare.cpp, send.cpp, dist_list.cpp, mail_queue.cpp ----

  bool RenderToMime(ClsEmail* email, XString& out);
  bool RenderToMimeBd(ClsEmail* email, ClsBinData* out);  // these two append
  bool RenderToMimeSb(ClsEmail* email, ClsStringBuilder* out);
  bool RenderToMimeBytes(ClsEmail* email, DataBuffer& out);
  bool SendEmail(ClsEmail* email, ProgressEvent* events);
  bool SendBundle(ClsEmailBundle* bundle, ProgressEvent* events);
  bool SendMime(const XString& sender, const XString& recipients, const XString& mime, ProgressEvent* events);
  bool SendMimeBd(const XString& sender, const XString& recipients, ClsBinData* mime, ProgressEvent* events);
  bool SendMimeBytes(const XString& sender, const XString& recipients, const DataBuffer& mime, ProgressEvent* events);
  bool QuickSend(const XString& sender, const XString& recipients, const XString& subject, const XString& body,
                 const XString& server, ProgressEvent* events);
  bool SendToDistributionList(ClsEmail* email, ClsStringArray* addresses, ProgressEvent* events);
  bool SendMimeToList(const XString& sender, const XString& listPath, const XString& mime, ProgressEvent* events);

  // ---- loading: load.cpp ----

  ClsEmail* LoadEml(const XString& path);
  ClsEmail* LoadMime(const XString& mime);
  ClsEmail* LoadXmlEmail(const XString& path);
  ClsEmail* LoadXmlEmailString(const XString& xml);
  ClsEmailBundle* LoadMbx(const XString& path);
  ClsEmailBundle* LoadXmlFile(const XString& path);
  ClsEmailBundle* LoadXmlString(const XString& xml);

  // ---- POP3: pop3_methods.cpp, pop3_fetch.cpp ----

  bool Pop3Connect(ProgressEvent* events);
  bool Pop3Authenticate(ProgressEvent* events);
  bool Pop3BeginSession(ProgressEvent* events);
  bool Pop3EndSession(ProgressEvent* events);
  bool Pop3EndSessionNoQuit(ProgressEvent* events);  // nothing is deleted
  bool Pop3Noop(ProgressEvent* events);
  bool Pop3Reset(ProgressEvent* events);
  bool Pop3SendRawCommand(const XString& command, const XString& charset, XString& out, ProgressEvent* events);
  bool VerifyPopConnection(ProgressEvent* events);
  bool VerifyPopLogin(ProgressEvent* events);
  int32_t CheckMail(ProgressEvent* events);
  int32_t GetMailboxCount(ProgressEvent* events);
  uint32_t GetMailboxSize(ProgressEvent* events);
  int32_t GetSizeByUidl(const XString& uidl, ProgressEvent* events);
  bool GetMailboxInfoXml(XString& out, ProgressEvent* events);
  ClsStringArray* GetUidls(ProgressEvent* events);
  ClsCert* GetPop3SslServerCert();
  bool DeleteBundle(ClsEmailBundle* bundle, ProgressEvent* events);
  bool DeleteByMsgnum(int32_t number, ProgressEvent* events);
  bool DeleteByUidl(const XString& uidl, ProgressEvent* events);
  bool DeleteEmail(ClsEmail* email, ProgressEvent* events);
  bool DeleteMultiple(ClsStringArray* uidls, ProgressEvent* events);
  ClsEmail* FetchByMsgnum(int32_t number, ProgressEvent* events);
  ClsEmail* FetchEmail(const XString& uidl, ProgressEvent* events);
  bool FetchMime(const XString& uidl, DataBuffer& out, ProgressEvent* events);
  bool FetchMimeBd(const XString& uidl, ClsBinData* out, ProgressEvent* events);
  bool FetchMimeByMsgnum(int32_t number, DataBuffer& out, ProgressEvent* events);
  ClsEmailBundle* FetchMultiple(ClsStringArray* uidls, ProgressEvent* events);
  ClsEmailBundle* FetchMultipleHeaders(ClsStringArray* uidls, int32_t numBodyLines, ProgressEvent* events);
  ClsStringArray* FetchMultipleMime(ClsStringArray* uidls, ProgressEvent* events);
  ClsEmail* FetchSingleHeader(int32_t numBodyLines, int32_t number, ProgressEvent* events);
  ClsEmail* FetchSingleHeaderByUidl(int32_t numBodyLines, const XString& uidl, ProgressEvent* events);
  ClsEmailBundle* GetAllHeaders(int32_t numBodyLines, ProgressEvent* events);
  ClsEmailBundle* GetHeaders(int32_t numBodyLines, int32_t first, int32_t last, ProgressEvent* events);
  ClsEmail* GetFullEmail(ClsEmail* header, ProgressEvent* events);
  ClsEmailBundle* CopyMail(ProgressEvent* events);
  ClsEmailBundle* TransferMail(ProgressEvent* events);  // these two delete what they have fetched
  ClsStringArray* TransferMultipleMime(ClsStringArray* uidls, ProgressEvent* events);

 private:
  class Pop3Frame;
  class SmtpFrame;
  class ListOutcome;

  void getText(const std::string& setting, XString& out);
  void putText(const XString& text, std::string& setting);
  static std::string serverName(const XString& text);
  bool useRoad(const Ref<SshRoad>& road);  // for both protocols

  // ---- for the SMTP methods, which hold the lock ----
  void autoFixSmtpPort(LogBase& log);
  void solveTlsConflict();
  bool ensureSmtpConnection(SocketParams& sp, LogBase& log);
  bool ensureSmtpAuthenticated(SocketParams& sp, LogBase& log);
  bool ensureSmtpSession(SocketParams& sp, LogBase& log);
  bool verifySmtp(const char* method, bool withLogin, ProgressEvent* events);

  std::unique_ptr<Email2> createEmailForSending(ClsEmail& email, LogBase& log);
  std::unique_ptr<Email2> createSecureEmail(Email2& copy, ClsEmail& email, LogBase& log);
  bool renderToMime(ClsEmail& email, DataBuffer& out, LogBase& log);  // appends
  bool renderToText(ClsEmail* email, XString& out, LogBase& log);
  Ref<ClsEmail> loadMime2(std::string_view mime, LogBase& log);
  bool loadMbxFile(const XString& path, ClsEmailBundle& bundle, LogBase& log);
  std::function<bool(Email2&)> acceptLoaded(LogBase& log) const;  // Filter and ResetDateOnLoad

  // Sending. The address lists of the object then tell how it went.
  static constexpr size_t kBatchSize = 100;  // recipients of one message to a list
  static std::vector<std::string> addressesOf(std::string_view list, LogBase& log);
  static std::vector<std::string> textsOf(ClsStringArray& list);
  void forgetRecipients();
  bool sendMimeInner(SmtpSend& send, bool setProgressTotal, SocketParams& sp, LogBase& log);
  bool sendEmailInner(ClsEmail& email, bool setProgressTotal, SocketParams& sp, LogBase& log);
  bool sendMimeBytes(const char* method, const XString& sender, const XString& recipients, std::string_view mime,
                     ProgressEvent* events);
  bool sendToDL(const std::vector<std::string>& addresses, ClsEmail& email, SocketParams& sp, LogBase& log);
  bool goesOnAfter(const SocketParams& sp, const char* tag, LogBase& log);
  static bool isQueueMessage(std::string_view mime);
  bool quevor_send(std::string_view mime, SocketParams& sp, LogBase& log);

  SmtpConnImpl m_smtp{*this};
  Pop3 m_pop3{*this};
  XString m_p7mEncryptAttachFilename{"smime.p7m"}, m_p7mSigAttachFilename{"smime.p7m"},
      m_p7sSigAttachFilename{"smime.p7s"};
  bool m_autoFix = true, m_resetDateOnLoad = false, m_autoGenMessageId = true, m_opaqueSigning = false;
  bool m_smtpPipelining = true, m_autoUnwrapSecurity = true, m_embedCertChain = true, m_includeRootCert = true;
  bool m_sendIndividual = true, m_allOrNone = false, m_immediateDelete = true;
  uint32_t m_maxCount = 0, m_sizeLimit = 0;
  XString m_filter;
  std::vector<std::string> m_badAddresses, m_sentToAddresses;  // of the last sending
};

}  // namespace tolvane
