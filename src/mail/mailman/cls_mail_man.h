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
#include "mail/message/email2.h"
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

/// Sends e-mails over SMTP and fetches them over POP3.
/// - Only `RequireSslCertVerify` makes a server prove its name.
/// - An SMTP session stays open for the next message. Call `CloseSmtpConnection` at the end: an object that is
///   collected with an open session says goodbye first, for which the server has up to 5 seconds.
/// - When a server doesn't answer the end of a message, nobody knows whether it has the message. The send fails, and
///   nothing goes out twice by itself.
/// - An e-mail with a DKIM signature goes out with `SendMimeBytes`, which changes nothing.
/// - A POP3 session lists the mail that was there when it began. A program that looks for new mail again and again calls
///   `Pop3EndSession` in between.
/// - A POP3 server deletes what is marked when the session ends. With `ImmediateDelete`, as at first, each deleting
///   call ends it; without, `Pop3EndSession` does, and `Pop3EndSessionNoQuit` or an object that is collected keep the
///   messages. After a lost connection the next call marks them again, or fails. For many at once take `DeleteMultiple`.
/// - When a list breaks off, the result has what came, and `LastMethodSuccess` is false. It is true for `TransferMail` and
///   `TransferMultipleMime` when the server has deleted what they give, and nothing else: the next call fetches the rest.
class ClsMailMan : public _clsTls, public _clsCades {
 public:
  ClsMailMan();
  static ClsMailMan* createNew();  // null when memory runs out
  ~ClsMailMan() override;
  void releaseResources() override;  // closes both connections without a word

  // ---- properties: cls_mail_man_properties.cpp ----

  /// Mends ports and TLS settings that contradict each other, as at first. The changes stay.
  bool get_AutoFix() { return read(m_autoFix); }
  void put_AutoFix(bool on) { write(m_autoFix, on); }
  /// Seconds without a byte from the server after which a call gives up, 30 at first.
  int32_t get_ReadTimeout() { return read(m_pop3.m_readTimeout).forScript() / 1000; }
  void put_ReadTimeout(int32_t seconds);
  void put_SoRcvBuf(int32_t bytes) override;
  void put_SoSndBuf(int32_t bytes) override;

  // What is sent, and how it is signed and encrypted.
  /// Gives each e-mail a new Message-ID, as at first.
  bool get_AutoGenMessageId() { return read(m_autoGenMessageId); }
  void put_AutoGenMessageId(bool on) { write(m_autoGenMessageId, on); }
  /// Signatures contain the issuers of the certificate, too, as at first.
  bool get_EmbedCertChain() { return read(m_embedCertChain); }
  void put_EmbedCertChain(bool on) { write(m_embedCertChain, on); }
  /// Signatures contain the root certificate, too, as at first.
  bool get_IncludeRootCert() { return read(m_includeRootCert); }
  void put_IncludeRootCert(bool on) { write(m_includeRootCert, on); }
  /// Signed e-mails can be read only by programs that know signatures, but arrive unchanged.
  bool get_OpaqueSigning() { return read(m_opaqueSigning); }
  void put_OpaqueSigning(bool on) { write(m_opaqueSigning, on); }
  /// The file name of encrypted e-mails.
  void get_P7mEncryptAttachFilename(XString& out) { read(m_p7mEncryptAttachFilename, out); }
  void put_P7mEncryptAttachFilename(const XString& name) { write(m_p7mEncryptAttachFilename, name); }
  /// The file name of e-mails with `OpaqueSigning`.
  void get_P7mSigAttachFilename(XString& out) { read(m_p7mSigAttachFilename, out); }
  void put_P7mSigAttachFilename(const XString& name) { write(m_p7mSigAttachFilename, name); }
  /// The file name of signatures.
  void get_P7sSigAttachFilename(XString& out) { read(m_p7sSigAttachFilename, out); }
  void put_P7sSigAttachFilename(const XString& name) { write(m_p7sSigAttachFilename, name); }

  // What is loaded or fetched.
  /// Decrypts what is fetched and looks at its signatures, as at first.
  bool get_AutoUnwrapSecurity() { return read(m_autoUnwrapSecurity); }
  void put_AutoUnwrapSecurity(bool on) { write(m_autoUnwrapSecurity, on); }
  /// An expression that fetched e-mails must fit, such as `subject like "*order*" and not (from contains "robot")`;
  /// empty: all do. `a or b and c` is read from left to right.
  void get_Filter(XString& out) { read(m_filter, out); }
  void put_Filter(const XString& filter) { write(m_filter, filter); }
  /// E-mails that are loaded get the date of now.
  bool get_ResetDateOnLoad() { return read(m_resetDateOnLoad); }
  void put_ResetDateOnLoad(bool on) { write(m_resetDateOnLoad, on); }

  // SMTP.
  /// Sends to all recipients or to nobody. Else one refused recipient does not make a send fail: `GetBadEmailAddrs`
  /// names him.
  bool get_AllOrNone() { return read(m_allOrNone); }
  void put_AllOrNone(bool on) { write(m_allOrNone, on); }
  /// Resets an open SMTP session before the next e-mail.
  bool get_AutoSmtpRset() { return read(m_smtp.m_autoRset); }
  void put_AutoSmtpRset(bool on) { write(m_smtp.m_autoRset, on); }
  /// An id that reports about delivery will repeat.
  void get_DsnEnvid(XString& out) { getText(m_smtp.m_dsnEnvid, out); }
  void put_DsnEnvid(const XString& text) { putText(text, m_smtp.m_dsnEnvid); }
  /// When the server shall report: `SUCCESS,FAILURE,DELAY` or `NEVER`.
  void get_DsnNotify(XString& out) { getText(m_smtp.m_dsnNotify, out); }
  void put_DsnNotify(const XString& text) { putText(text, m_smtp.m_dsnNotify); }
  /// What a report shall contain of the e-mail: `FULL` or `HDRS`.
  void get_DsnRet(XString& out) { getText(m_smtp.m_dsnRet, out); }
  void put_DsnRet(const XString& text) { putText(text, m_smtp.m_dsnRet); }
  /// The name by which the SMTP server is greeted; empty: that of this machine.
  void get_HeloHostname(XString& out) { getText(m_smtp.m_heloHostname, out); }
  void put_HeloHostname(const XString& name) { putText(name, m_smtp.m_heloHostname); }
  /// Whether an SMTP session is open.
  bool get_IsSmtpConnected();
  /// The last status of the SMTP server, such as 250.
  int32_t get_LastSmtpStatus() { return int32_t(read(m_smtp.m_lastStatus)); }
  /// A file to which all that is sent is appended.
  void get_LogMailSentFilename(XString& out) { getText(m_smtp.m_sentMailLog, out); }
  void put_LogMailSentFilename(const XString& path) { putText(path, m_smtp.m_sentMailLog); }
  /// A token for the login to the SMTP server, in place of a password.
  void get_OAuth2AccessToken(XString& out);
  void put_OAuth2AccessToken(const XString& token);
  /// How many bytes are sent at once.
  int32_t get_SendBufferSize() { return int32_t(read(m_smtp.m_sendBufferSize)); }
  void put_SendBufferSize(int32_t bytes);
  /// Each address of a list gets an e-mail of its own, as at first.
  bool get_SendIndividual() { return read(m_sendIndividual); }
  void put_SendIndividual(bool on) { write(m_sendIndividual, on); }
  /// `LOGIN`, `PLAIN`, `CRAM-MD5`, `NTLM` or `XOAUTH2`; `NONE`: no login; empty: the best that the server offers.
  void get_SmtpAuthMethod(XString& out) { getText(m_smtp.m_authMethod, out); }
  void put_SmtpAuthMethod(const XString& method);
  /// Why the last send failed, in one word; `Success`: it did not.
  void get_SmtpFailReason(XString& out) { getText(m_smtp.m_failReason, out); }
  /// The SMTP server.
  void get_SmtpHost(XString& out) { getText(m_smtp.m_host, out); }
  void put_SmtpHost(const XString& host);
  /// The Windows domain of the login, for NTLM.
  void get_SmtpLoginDomain(XString& out) { read(m_smtp.m_loginDomain, out); }
  void put_SmtpLoginDomain(const XString& domain) { write(m_smtp.m_loginDomain, domain); }
  /// The password for the SMTP server.
  void get_SmtpPassword(XString& out);
  void put_SmtpPassword(const XString& password);
  /// Sends several commands at once where the server allows it, as at first.
  bool get_SmtpPipelining() { return read(m_smtpPipelining); }
  void put_SmtpPipelining(bool on) { write(m_smtpPipelining, on); }
  /// The port of the SMTP server: 25, 587, or 465 with `SmtpSsl`.
  int32_t get_SmtpPort() { return int32_t(read(m_smtp.m_port)); }
  void put_SmtpPort(int32_t port) { write(m_smtp.m_port, uint32_t(port)); }
  /// What was said on SMTP.
  void get_SmtpSessionLog(XString& out) { getText(m_smtp.m_sessionLog, out); }
  /// Empties `SmtpSessionLog`.
  void ClearSmtpSessionLog();
  /// Uses TLS from the start, on port 465.
  bool get_SmtpSsl() { return read(m_smtp.m_ssl); }
  void put_SmtpSsl(bool on);
  /// Whether the SMTP server has proved its name.
  bool get_SmtpSslServerCertVerified();
  /// The login for the SMTP server.
  void get_SmtpUsername(XString& out) { read(m_smtp.m_userName, out); }
  void put_SmtpUsername(const XString& name) { write(m_smtp.m_userName, name); }
  /// Begins TLS after the connect, on port 25 or 587. Without TLS the send fails.
  bool get_StartTLS() { return read(m_smtp.m_startTls); }
  void put_StartTLS(bool on);
  /// Begins TLS if the server has it, and goes on in the clear if not.
  bool get_StartTLSifPossible() { return read(m_smtp.m_startTlsIfPossible); }
  void put_StartTLSifPossible(bool on) { write(m_smtp.m_startTlsIfPossible, on); }

  // POP3.
  /// Each call that deletes also ends the POP3 session, so that the deletion takes effect, as at first.
  bool get_ImmediateDelete() { return read(m_immediateDelete); }
  void put_ImmediateDelete(bool on) { write(m_immediateDelete, on); }
  /// A file to which all that the POP3 server says is appended.
  void get_LogMailReceivedFilename(XString& out) { getText(m_pop3.m_receivedMailLog, out); }
  void put_LogMailReceivedFilename(const XString& path) { putText(path, m_pop3.m_receivedMailLog); }
  /// The POP3 server.
  void get_MailHost(XString& out) { getText(m_pop3.m_host, out); }
  void put_MailHost(const XString& host);
  /// The port of the POP3 server: 110, or 995 with `PopSsl`.
  int32_t get_MailPort() { return int32_t(read(m_pop3.m_port)); }
  void put_MailPort(int32_t port) { write(m_pop3.m_port, uint32_t(port)); }
  /// The most e-mails that a bundle gets; 0: no limit.
  int32_t get_MaxCount() { return int32_t(read(m_maxCount)); }
  void put_MaxCount(int32_t count) { write(m_maxCount, uint32_t(count)); }
  /// What was said on POP3.
  void get_Pop3SessionLog(XString& out) { getText(m_pop3.m_sessionLog, out); }
  /// Empties `Pop3SessionLog`.
  void ClearPop3SessionLog();
  /// Logs in to the POP3 server by NTLM.
  bool get_Pop3SPA() { return read(m_pop3.m_useSpa); }
  void put_Pop3SPA(bool on) { write(m_pop3.m_useSpa, on); }
  /// Begins TLS after the connect, on port 110. Without TLS the call fails.
  bool get_Pop3Stls() { return read(m_pop3.m_stls); }
  void put_Pop3Stls(bool on) { write(m_pop3.m_stls, on); }
  /// The password for the POP3 server.
  void get_PopPassword(XString& out);
  void put_PopPassword(const XString& password);
  /// The same as `PopPassword`, in base64.
  void get_PopPasswordBase64(XString& out);
  void put_PopPasswordBase64(const XString& base64);
  /// Uses TLS from the start, on port 995.
  bool get_PopSsl() { return read(m_pop3.m_ssl); }
  void put_PopSsl(bool on) { write(m_pop3.m_ssl, on); }
  /// The login for the POP3 server.
  void get_PopUsername(XString& out) { read(m_pop3.m_userName, out); }
  void put_PopUsername(const XString& name) { write(m_pop3.m_userName, name); }
  /// Larger e-mails, in bytes, are not fetched; 0: no limit.
  int32_t get_SizeLimit() { return int32_t(read(m_sizeLimit)); }
  void put_SizeLimit(int32_t bytes) { write(m_sizeLimit, uint32_t(bytes)); }
  /// Logs in to the POP3 server without sending the password, if the server's greeting offers that. Else the password
  /// is sent, so use TLS all the same.
  bool get_UseApop() { return read(m_pop3.m_useApop); }
  void put_UseApop(bool on) { write(m_pop3.m_useApop, on); }
  // In cls_mail_man_pop3.cpp:
  /// Whether a POP3 session is open.
  bool get_IsPop3Connected();
  /// A number that changes with each POP3 session. Message numbers count only within one.
  int32_t get_Pop3SessionId();
  /// Whether the POP3 server has proved its name.
  bool get_Pop3SslServerCertVerified();

  // ---- certificates, passwords, SSH: cls_mail_man_security.cpp ----

  /// Certificates and keys for decrypting, from the bytes of a PFX file.
  bool AddPfxSourceData(const DataBuffer& pfx, const XString& password);
  /// Certificates and keys for decrypting, from a PFX file.
  bool AddPfxSourceFile(const XString& path, const XString& password);
  /// Uses the certificates and keys of a vault.
  bool UseCertVault(ClsXmlCertVault* vault);
  /// The certificate with its key for decrypting.
  bool SetDecryptCert(ClsCert* cert);
  /// A certificate and its key for decrypting.
  bool SetDecryptCert2(ClsCert* cert, ClsPrivateKey* key);
  /// The password for `pop3` or `smtp`, from a `SecureString`.
  bool SetPassword(const XString& protocol, ClsSecureString* password);
  /// Connects through an `Ssh` object that is connected and logged in.
  bool UseSsh(ClsSsh* ssh);
  /// Connects through the SSH tunnel of a `Socket`.
  bool UseSshTunnel(ClsSocket* socket);
  /// Connects to an SSH server, through which later connections go. Log in next.
  bool SshOpenTunnel(const XString& host, int32_t port, ProgressEvent* events);
  /// Logs in to the SSH server of the tunnel with a key.
  bool SshAuthenticatePk(const XString& login, ClsSshKey* key, ProgressEvent* events);
  /// Logs in to the SSH server of the tunnel with a password.
  bool SshAuthenticatePw(const XString& login, const XString& password, ProgressEvent* events);
  /// Closes the connection to the SSH server.
  bool SshCloseTunnel(ProgressEvent* events);

  // ---- the SMTP session: cls_mail_man_smtp.cpp ----

  /// Connects to the SMTP server without a login.
  bool SmtpConnect(ProgressEvent* events);
  /// Logs in after `SmtpConnect`.
  bool SmtpAuthenticate(ProgressEvent* events);
  /// Connects and logs in to the SMTP server. Sends do so by themselves.
  bool OpenSmtpConnection(ProgressEvent* events);
  /// Says goodbye to the SMTP server. Call it at the end.
  bool CloseSmtpConnection(ProgressEvent* events);
  /// Tells the SMTP server that the session goes on.
  bool SmtpNoop(ProgressEvent* events);
  /// Resets the SMTP session.
  bool SmtpReset(ProgressEvent* events);
  /// Sends an SMTP command, in base64 if you like, and gives the answer.
  bool SmtpSendRawCommand(const XString& command, const XString& charset, bool base64, XString& out,
                          ProgressEvent* events);
  /// Asks the SMTP server for the recipients without sending. Those that it refuses go into the list.
  bool VerifyRecips(ClsEmail* email, ClsStringArray* badAddresses, ProgressEvent* events);
  /// Whether the SMTP server can be reached.
  bool VerifySmtpConnection(ProgressEvent* events);
  /// Whether the login to the SMTP server works.
  bool VerifySmtpLogin(ProgressEvent* events);
  /// Whether the SMTP server reports about delivery.
  bool IsSmtpDsnCapable(ProgressEvent* events);
  /// The certificate of the SMTP server.
  ClsCert* GetSmtpSslServerCert();
  /// The mail server of an address or domain.
  bool MxLookup(const XString& emailOrDomain, XString& out);
  /// The mail servers of an address or domain, the preferred one first.
  ClsStringArray* MxLookupAll(const XString& emailOrDomain);
  /// The recipients that the server refused at the last send.
  ClsStringArray* GetBadEmailAddrs();
  /// The recipients that the server accepted at the last send.
  ClsStringArray* GetSentToEmailAddrs();
  /// Empties the list of `GetBadEmailAddrs`.
  void ClearBadEmailAddresses();

  // ---- sending: cls_mail_man_{prepare,send,send_email,queue}.cpp ----

  /// The e-mail as `SendEmail` would send it: signed, encrypted, with its patterns replaced.
  bool RenderToMime(ClsEmail* email, XString& out);
  /// Appends the e-mail as it would be sent to a `BinData`.
  bool RenderToMimeBd(ClsEmail* email, ClsBinData* out);
  /// Appends the e-mail as it would be sent to a `StringBuilder`.
  bool RenderToMimeSb(ClsEmail* email, ClsStringBuilder* out);
  /// The e-mail as it would be sent, as bytes.
  bool RenderToMimeBytes(ClsEmail* email, DataBuffer& out);
  /// Sends an e-mail. The session stays open for the next one.
  bool SendEmail(ClsEmail* email, ProgressEvent* events);
  /// Sends the e-mails of a bundle.
  bool SendBundle(ClsEmailBundle* bundle, ProgressEvent* events);
  /// Sends MIME text to a list of recipients.
  bool SendMime(const XString& sender, const XString& recipients, const XString& mime, ProgressEvent* events);
  /// Sends the MIME bytes of a `BinData` to a list of recipients.
  bool SendMimeBd(const XString& sender, const XString& recipients, ClsBinData* mime, ProgressEvent* events);
  /// Sends MIME bytes to a list of recipients, unchanged but for a `Bcc` field: nobody else may see whom it names.
  bool SendMimeBytes(const XString& sender, const XString& recipients, const DataBuffer& mime, ProgressEvent* events);
  /// Sends a text over a server. There is no login, unless it is that of `SmtpHost`, or no other was set.
  bool QuickSend(const XString& sender, const XString& recipients, const XString& subject, const XString& body,
                 const XString& server, ProgressEvent* events);
  /// Sends an e-mail to many addresses. None of them sees the others.
  bool SendToDistributionList(ClsEmail* email, ClsStringArray* addresses, ProgressEvent* events);
  /// Sends MIME text to the addresses in a file, one a line.
  bool SendMimeToList(const XString& sender, const XString& listPath, const XString& mime, ProgressEvent* events);

  // ---- loading: load.cpp ----

  /// Loads an e-mail from a file.
  ClsEmail* LoadEml(const XString& path);
  /// Loads an e-mail from MIME text.
  ClsEmail* LoadMime(const XString& mime);
  /// Loads an e-mail from an XML file.
  ClsEmail* LoadXmlEmail(const XString& path);
  /// Loads an e-mail from XML text.
  ClsEmail* LoadXmlEmailString(const XString& xml);
  /// Loads the e-mails of an mbox file.
  ClsEmailBundle* LoadMbx(const XString& path);
  /// Loads a bundle from an XML file.
  ClsEmailBundle* LoadXmlFile(const XString& path);
  /// Loads a bundle from XML text.
  ClsEmailBundle* LoadXmlString(const XString& xml);

  // ---- POP3: cls_mail_man_pop3.cpp, cls_mail_man_pop3_fetch.cpp ----

  /// Connects to the POP3 server without a login.
  bool Pop3Connect(ProgressEvent* events);
  /// Logs in after `Pop3Connect`.
  bool Pop3Authenticate(ProgressEvent* events);
  /// Connects and logs in to the POP3 server. Fetches do so by themselves.
  bool Pop3BeginSession(ProgressEvent* events);
  /// Ends the POP3 session. What was marked is deleted now.
  bool Pop3EndSession(ProgressEvent* events);
  /// Ends the POP3 session and deletes nothing.
  bool Pop3EndSessionNoQuit(ProgressEvent* events);
  /// Tells the POP3 server that the session goes on.
  bool Pop3Noop(ProgressEvent* events);
  /// Takes back what was marked for deletion.
  bool Pop3Reset(ProgressEvent* events);
  /// Sends a POP3 command and gives the first line of the answer.
  bool Pop3SendRawCommand(const XString& command, const XString& charset, XString& out, ProgressEvent* events);
  /// Whether the POP3 server can be reached.
  bool VerifyPopConnection(ProgressEvent* events);
  /// Whether the login to the POP3 server works.
  bool VerifyPopLogin(ProgressEvent* events);
  /// The number of e-mails on the POP3 server, or -1. New mail is seen by the next session.
  int32_t CheckMail(ProgressEvent* events);
  /// The number of e-mails on the POP3 server, or -1.
  int32_t GetMailboxCount(ProgressEvent* events);
  /// The size of all e-mails on the POP3 server, in bytes.
  uint32_t GetMailboxSize(ProgressEvent* events);
  /// The size of an e-mail by its id, in bytes.
  int32_t GetSizeByUidl(const XString& uidl, ProgressEvent* events);
  /// Number, size and id of all e-mails, as XML.
  bool GetMailboxInfoXml(XString& out, ProgressEvent* events);
  /// The ids of all e-mails on the POP3 server.
  ClsStringArray* GetUidls(ProgressEvent* events);
  /// The certificate of the POP3 server.
  ClsCert* GetPop3SslServerCert();
  /// Deletes the e-mails of a bundle on the server.
  bool DeleteBundle(ClsEmailBundle* bundle, ProgressEvent* events);
  /// Deletes an e-mail by its number, which counts for one session only.
  bool DeleteByMsgnum(int32_t number, ProgressEvent* events);
  /// Deletes an e-mail by its id.
  bool DeleteByUidl(const XString& uidl, ProgressEvent* events);
  /// Deletes an e-mail on the server.
  bool DeleteEmail(ClsEmail* email, ProgressEvent* events);
  /// Deletes e-mails by their ids, in one session.
  bool DeleteMultiple(ClsStringArray* uidls, ProgressEvent* events);
  /// Fetches an e-mail by its number, which counts for one session only.
  ClsEmail* FetchByMsgnum(int32_t number, ProgressEvent* events);
  /// Fetches an e-mail by its id.
  ClsEmail* FetchEmail(const XString& uidl, ProgressEvent* events);
  /// Fetches an e-mail by its id, as MIME bytes.
  bool FetchMime(const XString& uidl, DataBuffer& out, ProgressEvent* events);
  /// Fetches an e-mail by its id into a `BinData`, as MIME.
  bool FetchMimeBd(const XString& uidl, ClsBinData* out, ProgressEvent* events);
  /// Fetches an e-mail by its number, as MIME bytes.
  bool FetchMimeByMsgnum(int32_t number, DataBuffer& out, ProgressEvent* events);
  /// Fetches e-mails by their ids.
  ClsEmailBundle* FetchMultiple(ClsStringArray* uidls, ProgressEvent* events);
  /// Fetches the headers of e-mails by their ids, with so many lines of the bodies.
  ClsEmailBundle* FetchMultipleHeaders(ClsStringArray* uidls, int32_t numBodyLines, ProgressEvent* events);
  /// Fetches e-mails by their ids, as MIME texts.
  ClsStringArray* FetchMultipleMime(ClsStringArray* uidls, ProgressEvent* events);
  /// Fetches a header by the number of the e-mail, with so many lines of the body.
  ClsEmail* FetchSingleHeader(int32_t numBodyLines, int32_t number, ProgressEvent* events);
  /// Fetches a header by the id of the e-mail, with so many lines of the body.
  ClsEmail* FetchSingleHeaderByUidl(int32_t numBodyLines, const XString& uidl, ProgressEvent* events);
  /// Fetches all headers, with so many lines of the bodies.
  ClsEmailBundle* GetAllHeaders(int32_t numBodyLines, ProgressEvent* events);
  /// Fetches the headers from one index to another, with so many lines of the bodies.
  ClsEmailBundle* GetHeaders(int32_t numBodyLines, int32_t first, int32_t last, ProgressEvent* events);
  /// Fetches the whole e-mail to a header.
  ClsEmail* GetFullEmail(ClsEmail* header, ProgressEvent* events);
  /// Fetches all e-mails and leaves them on the server.
  ClsEmailBundle* CopyMail(ProgressEvent* events);
  /// Fetches the e-mails that `Filter` wants, and deletes these on the server.
  ClsEmailBundle* TransferMail(ProgressEvent* events);
  /// Fetches e-mails by their ids, as MIME texts, and deletes them on the server.
  ClsStringArray* TransferMultipleMime(ClsStringArray* uidls, ProgressEvent* events);

 private:
  struct Filter {                               // which e-mails the script wants
    Filter(const XString& text, LogBase& log);  // tells when it can't be read
    bool isReadable() const { return takesAll || expression.isReadable(); }
    bool accepts(const Email2& email) const { return takesAll || expression.evaluate(email); }
    bool accepts(ClsEmail& email) const;  // takes its lock

    bool takesAll;
    _qxExpression expression;
  };
  class Pop3Frame;
  class SmtpFrame;
  class ListOutcome;

  void getText(const std::string& setting, XString& out);
  void getText(const StringBuffer& record, XString& out);
  void putText(const XString& text, std::string& setting);
  static std::string serverName(const XString& text);
  void closeConnections();                 // of both protocols
  bool useRoad(const Ref<SshRoad>& road);  // for both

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
  ClsEmail* loaded(Ref<ClsEmail>& email, LogBase& log) const;  // with ResetDateOnLoad
  bool loadMbxFile(const XString& path, ClsEmailBundle& bundle, LogBase& log);
  std::function<bool(Email2&)> acceptLoaded(const Filter& filter, LogBase& log) const;  // and ResetDateOnLoad

  // Sending. The address lists of the object then tell how it went.
  static constexpr size_t kBatchSize = 100;  // recipients of one message to a list
  static std::vector<std::string> addressesOf(std::string_view list, LogBase& log);
  static std::vector<std::string> textsOf(ClsStringArray& list);
  static std::vector<std::string> listedIn(ClsStringArray& list);  // without blank lines
  static bool readAddressFile(const XString& path, std::vector<std::string>& lines, LogBase& log);
  void forgetRecipients();
  bool sendMimeInner(SmtpSend& send, bool setProgressTotal, SocketParams& sp, LogBase& log);
  bool sendEmailInner(ClsEmail& email, bool setProgressTotal, SocketParams& sp, LogBase& log);
  bool sendMimeBytes(const char* method, const XString& sender, const XString& recipients, std::string_view mime,
                     ProgressEvent* events);
  bool sendToDL(std::vector<std::string> addresses, ClsEmail& email, bool setProgressTotal, SocketParams& sp,
                LogBase& log);
  bool sendAsAddressed(ClsEmail& email, bool setProgressTotal, SocketParams& sp, LogBase& log);
  static bool isQueueMessage(std::string_view mime);
  bool quevor_send(std::string_view mime, SocketParams& sp, LogBase& log);

  SmtpConnImpl m_smtp{*this};
  Pop3 m_pop3{*this};
  XString m_p7mEncryptAttachFilename{"smime.p7m"}, m_p7mSigAttachFilename{"smime.p7m"},
      m_p7sSigAttachFilename{"smime.p7s"};
  bool m_autoFix = true, m_resetDateOnLoad = false, m_autoGenMessageId = true, m_opaqueSigning = false;
  bool m_smtpPipelining = true, m_autoUnwrapSecurity = true, m_embedCertChain = true, m_includeRootCert = true;
  bool m_hasSmtpHost = false;      // the script has set it
  bool m_isStartTlsFixed = false;  // AutoFix has
  bool m_sendIndividual = true, m_allOrNone = false, m_immediateDelete = true;
  uint32_t m_maxCount = 0, m_sizeLimit = 0;
  XString m_filter;
  std::vector<std::string> m_badAddresses, m_sentToAddresses;  // of the last sending
};

}  // namespace tolvane
