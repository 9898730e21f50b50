// The public class Imap: reads, searches, flags, moves and stores the messages of an IMAP server, over one connection
// that lasts from call to call. Any thread may call it. Calls that talk to the server go one after the other; while one
// waits, properties can be read and set, and AbortCurrent or Disconnect end it.
//
// A method begins with an ImapFrame (imap_frame.h), which also knows whether it needs a login or a selected mailbox.
// Message numbers are UIDs where bUid is true, else sequence numbers. UIDs are unsigned; in scripts the upper half of
// them is negative. E-mails and lists that are arguments are locked for short steps only.
#pragma once
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "core/call/cls_base.h"
#include "crypto/keys/crypto_settings.h"
#include "mail/imap/imap_engine.h"
#include "net/connection/cls_tls.h"

namespace tolvane {

class ClsBinData;
class ClsCert;
class ClsEmail;
class ClsEmailBundle;
class ClsJsonObject;
class ClsMailboxes;
class ClsMessageSet;
class ClsPrivateKey;
class ClsSecureString;
class ClsSocket;
class ClsSsh;
class ClsSshKey;
class ClsStringArray;
class ClsStringBuilder;
class ClsXmlCertVault;
class ImapFrame;
struct ImapIds;

class ClsImap : public _clsTls {
 public:
  ClsImap();
  static ClsImap* createNew();  // null when memory runs out
  ~ClsImap() override;
  void releaseResources() override;  // closes the connection without a word

  // ---- properties ----

  bool get_AppendSeen() { return read(m_appendSeen); }  // what is appended counts as seen
  void put_AppendSeen(bool on) { write(m_appendSeen, on); }
  int32_t get_AppendUid() { return int32_t(read(m_appendUid)); }
  void get_AuthMethod(XString& out) { getText(m_authMethod, out); }
  void put_AuthMethod(const XString& method);
  void get_AuthzId(XString& out) { read(m_authzId, out); }
  void put_AuthzId(const XString& id) { write(m_authzId, id); }
  bool get_AutoDownloadAttachments() { return read(m_engine.m_autoDownloadAttachments); }
  void put_AutoDownloadAttachments(bool on) { write(m_engine.m_autoDownloadAttachments, on); }
  bool get_AutoFix() { return read(m_autoFix); }  // mends ports and TLS settings that don't fit each other
  void put_AutoFix(bool on) { write(m_autoFix, on); }
  void get_ConnectedToHost(XString& out) { getText(m_connectedToHost, out); }
  void get_Domain(XString& out) { read(m_domain, out); }  // of an NTLM login
  void put_Domain(const XString& domain) { write(m_domain, domain); }
  bool get_KeepSessionLog() { return read(m_engine.m_keepSessionLog); }
  void put_KeepSessionLog(bool on) { write(m_engine.m_keepSessionLog, on); }
  void get_LastAppendedMime(XString& out) { getText(m_engine.m_lastAppendedMime, out); }
  void get_LastCommand(XString& out) { getText(m_engine.m_lastCommand, out); }
  void get_LastIntermediateResponse(XString& out) { getText(m_engine.m_lastIntermediateResponse, out); }
  void get_LastResponse(XString& out) { getText(m_lastResponse, out); }
  void get_LastResponseCode(XString& out) { getText(m_lastResponseCode, out); }
  void get_LoggedInUser(XString& out) { getText(m_loggedInUser, out); }
  int32_t get_NumMessages() { return int32_t(read(m_engine.m_numMessages)); }
  bool get_PeekMode() { return read(m_engine.m_peekMode); }
  void put_PeekMode(bool on);
  int32_t get_Port() { return int32_t(read(m_port)); }
  void put_Port(int32_t port) { write(m_port, uint32_t(port)); }
  int32_t get_ReadTimeout() { return int32_t(read(m_engine.m_readTimeoutMs) / 1000); }  // in seconds
  void put_ReadTimeout(int32_t seconds);
  void get_SearchCharset(XString& out) { getText(m_searchCharset, out); }
  void put_SearchCharset(const XString& name);
  void get_SelectedMailbox(XString& out) { getText(m_selectedMailbox, out); }
  int32_t get_SendBufferSize() { return int32_t(read(m_engine.m_sendBufferSize)); }
  void put_SendBufferSize(int32_t bytes);
  void get_SeparatorChar(XString& out);
  void put_SeparatorChar(const XString& text);
  void get_SessionLog(XString& out) { getText(m_engine.m_sessionLog, out); }
  void ClearSessionLog();
  void put_SoRcvBuf(int32_t bytes) override;
  void put_SoSndBuf(int32_t bytes) override;
  bool get_Ssl() { return read(m_engine.m_ssl); }
  void put_Ssl(bool on) { write(m_engine.m_ssl, on); }
  bool get_SslServerCertVerified();
  bool get_StartTls() { return read(m_engine.m_startTls); }
  void put_StartTls(bool on) { write(m_engine.m_startTls, on); }
  int32_t get_UidNext() { return int32_t(read(m_uidNext)); }
  int32_t get_UidValidity() { return int32_t(read(m_uidValidity)); }

  // ---- certificates, SSH, raw commands: cls_imap.cpp ----

  bool AddPfxSourceData(const DataBuffer& pfx, const XString& password);
  bool AddPfxSourceFile(const XString& path, const XString& password);
  bool SetDecryptCert(ClsCert* cert);
  bool SetDecryptCert2(ClsCert* cert, ClsPrivateKey* key);
  bool UseCertVault(ClsXmlCertVault* vault);
  ClsCert* GetSslServerCert();
  bool UseSsh(ClsSsh* ssh);
  bool UseSshTunnel(ClsSocket* socket);
  bool SshOpenTunnel(const XString& host, int32_t port, ProgressEvent* events);
  bool SshAuthenticatePw(const XString& login, const XString& password, ProgressEvent* events);
  bool SshAuthenticatePk(const XString& login, ClsSshKey* key, ProgressEvent* events);
  bool SshCloseTunnel(ProgressEvent* events);
  // These give the server's answer, also when it refuses.
  bool SendRawCommand(const XString& command, XString& out, ProgressEvent* events);
  bool SendRawCommandB(const XString& command, DataBuffer& out, ProgressEvent* events);
  bool SendRawCommandC(const DataBuffer& command, DataBuffer& out, ProgressEvent* events);

  // ---- the session: cls_imap_connect.cpp ----

  bool Connect(const XString& host, ProgressEvent* events);
  bool Disconnect(ProgressEvent* events);  // always true
  bool Login(const XString& login, const XString& password, ProgressEvent* events);
  bool LoginSecure(ClsSecureString* login, ClsSecureString* password, ProgressEvent* events);
  bool Logout(ProgressEvent* events);
  bool Capability(XString& out, ProgressEvent* events);
  bool HasCapability(const XString& name, const XString& capabilityResponse);
  bool Noop(ProgressEvent* events);
  bool IsConnected();
  bool IsLoggedIn();
  bool CheckConnection();
  bool IdleStart(ProgressEvent* events);
  bool IdleCheck(int32_t timeoutMs, XString& out, ProgressEvent* events);
  bool IdleDone(ProgressEvent* events);

  // ---- mailboxes: cls_imap_mailboxes.cpp ----

  ClsMailboxes* ListMailboxes(const XString& reference, const XString& pattern, ProgressEvent* events);
  ClsMailboxes* ListSubscribed(const XString& reference, const XString& pattern, ProgressEvent* events);
  bool SelectMailbox(const XString& mailbox, ProgressEvent* events);
  bool ExamineMailbox(const XString& mailbox, ProgressEvent* events);
  bool CloseMailbox(const XString& mailbox, ProgressEvent* events);
  bool CreateMailbox(const XString& mailbox, ProgressEvent* events);
  bool DeleteMailbox(const XString& mailbox, ProgressEvent* events);
  bool RenameMailbox(const XString& from, const XString& to, ProgressEvent* events);
  bool Subscribe(const XString& mailbox, ProgressEvent* events);
  bool Unsubscribe(const XString& mailbox, ProgressEvent* events);
  bool GetMailboxStatus(const XString& mailbox, XString& out, ProgressEvent* events);  // XML
  bool GetQuota(const XString& quotaRoot, XString& out, ProgressEvent* events);        // JSON
  bool GetQuotaRoot(const XString& mailbox, XString& out, ProgressEvent* events);
  bool SetQuota(const XString& quotaRoot, const XString& resource, int32_t limit, ProgressEvent* events);
  bool Expunge(ProgressEvent* events);
  bool ExpungeAndClose(ProgressEvent* events);
  ClsMessageSet* CheckForNewEmail(ProgressEvent* events);

  // ---- searching: cls_imap_search.cpp ----

  ClsMessageSet* Search(const XString& criteria, bool bUid, ProgressEvent* events);
  ClsMessageSet* Sort(const XString& sortCriteria, const XString& charset, const XString& searchCriteria, bool bUid,
                      ProgressEvent* events);
  ClsJsonObject* ThreadCmd(const XString& algorithm, const XString& charset, const XString& searchCriteria, bool bUid,
                           ProgressEvent* events);
  ClsMessageSet* GetAllUids(ProgressEvent* events);

  // ---- fetching: cls_imap_fetch.cpp ----

  ClsEmail* FetchSingle(int32_t msgId, bool bUid, ProgressEvent* events);
  bool FetchSingleAsMime(int32_t msgId, bool bUid, XString& out, ProgressEvent* events);
  bool FetchSingleAsMimeSb(int32_t msgId, bool bUid, ClsStringBuilder* out, ProgressEvent* events);
  bool FetchSingleBd(int32_t msgId, bool bUid, ClsBinData* out, ProgressEvent* events);
  ClsEmail* FetchSingleHeader(int32_t msgId, bool bUid, ProgressEvent* events);
  bool FetchSingleHeaderAsMime(int32_t msgId, bool bUid, XString& out, ProgressEvent* events);
  bool FetchFlags(int32_t msgId, bool bUid, XString& out, ProgressEvent* events);
  ClsEmailBundle* FetchHeaders(ClsMessageSet* messages, ProgressEvent* events);
  ClsEmailBundle* FetchSequenceHeaders(int32_t startSeqNum, int32_t count, ProgressEvent* events);
  ClsEmailBundle* FetchBundle(ClsMessageSet* messages, ProgressEvent* events);
  ClsStringArray* FetchBundleAsMime(ClsMessageSet* messages, ProgressEvent* events);
  ClsEmailBundle* FetchSequence(int32_t startSeqNum, int32_t count, ProgressEvent* events);
  ClsEmailBundle* FetchChunk(int32_t startSeqNum, int32_t count, ClsMessageSet* failed, ClsMessageSet* fetched,
                             ProgressEvent* events);
  ClsStringArray* FetchSequenceAsMime(int32_t startSeqNum, int32_t count, ProgressEvent* events);
  bool FetchAttachment(ClsEmail* email, int32_t index, const XString& saveToPath, ProgressEvent* events);
  bool FetchAttachmentBd(ClsEmail* email, int32_t index, ClsBinData* out, ProgressEvent* events);
  bool FetchAttachmentBytes(ClsEmail* email, int32_t index, DataBuffer& out, ProgressEvent* events);
  bool FetchAttachmentSb(ClsEmail* email, int32_t index, const XString& charset, ClsStringBuilder* out,
                         ProgressEvent* events);
  bool FetchAttachmentString(ClsEmail* email, int32_t index, const XString& charset, XString& out,
                             ProgressEvent* events);
  // What a fetched e-mail knows of its place on the server.
  bool GetMailAttachFilename(ClsEmail* email, int32_t index, XString& out);
  int32_t GetMailAttachSize(ClsEmail* email, int32_t index);
  int32_t GetMailFlag(ClsEmail* email, const XString& flag);
  int32_t GetMailNumAttach(ClsEmail* email);
  int32_t GetMailSize(ClsEmail* email);

  // ---- flags, copies, moves, uploads: cls_imap_store.cpp ----

  bool SetFlag(int32_t msgId, bool bUid, const XString& flag, int32_t value, ProgressEvent* events);
  bool SetFlags(ClsMessageSet* messages, const XString& flag, int32_t value, ProgressEvent* events);
  bool StoreFlags(int32_t msgId, bool bUid, const XString& flags, int32_t value, ProgressEvent* events);
  bool SetMailFlag(ClsEmail* email, const XString& flag, int32_t value, ProgressEvent* events);
  bool RefetchMailFlags(ClsEmail* email, ProgressEvent* events);
  bool Copy(int32_t msgId, bool bUid, const XString& mailbox, ProgressEvent* events);
  bool CopyMultiple(ClsMessageSet* messages, const XString& mailbox, ProgressEvent* events);
  bool CopySequence(int32_t startSeqNum, int32_t count, const XString& mailbox, ProgressEvent* events);
  bool MoveMessages(ClsMessageSet* messages, const XString& mailbox, ProgressEvent* events);
  bool AppendMail(const XString& mailbox, ClsEmail* email, ProgressEvent* events);
  bool AppendMime(const XString& mailbox, const XString& mime, ProgressEvent* events);
  bool AppendMimeWithDateStr(const XString& mailbox, const XString& mime, const XString& date, ProgressEvent* events);
  bool AppendMimeWithFlags(const XString& mailbox, const XString& mime, bool seen, bool flagged, bool answered,
                           bool draft, ProgressEvent* events);
  bool AppendMimeWithFlagsSb(const XString& mailbox, ClsStringBuilder* mime, bool seen, bool flagged, bool answered,
                             bool draft, ProgressEvent* events);

 private:
  friend class ImapFrame;

  void getText(const StringBuffer& member, XString& out) {
    const CritSecExitor lock(this);
    out.setFromSbUtf8(member);
  }

  // These need the lock, which a frame has between its waits.
  bool ensureAuthenticatedState(LogBase& log);
  bool ensureSelectedState(LogBase& log);
  bool isLoggedIn() const;
  void forgetSelection();  // with its UIDNEXT and UIDVALIDITY
  // LastResponse and LastResponseCode: after each command, whatever came of it.
  void setLastResponse(std::string_view text);
  void setLastResponseLines(const ImapResultSet& answer);
  void logLastResponse(const char* tag, LogBase& log) { log.LogDataSbTrimEnd(tag, m_lastResponse); }
  // Whether the server has done it. What it has said else is logged with the tag.
  bool judge(bool answered, const ImapResultSet& answer, const char* tag, LogBase& log);

  // cls_imap.cpp, cls_imap_connect.cpp
  bool sendRaw(std::string_view command, SocketParams& sp, LogBase& log);
  void autoFixConnectSettings(const XString& host, LogBase& log);
  bool connectInner(const XString& host, SocketParams& sp, LogBase& log);
  bool loginX(const XString& login, XString& password, SocketParams& sp, LogBase& log);
  bool authenticate(const XString& login, XString& password, SocketParams& sp, LogBase& log);

  // cls_imap_mailboxes.cpp. The names of a command are those that the script gave, in UTF-8.
  using MailboxNames = std::vector<std::string>;
  enum class Reply : uint8_t { Done, Refused, None };
  Reply replyTo(bool answered, const ImapResultSet& answer, const char* tag, LogBase& log);
  // Runs a command again with names whose parts are separated otherwise, as long as the server refuses it.
  bool runWithSeparators(MailboxNames names, const std::function<Reply(const MailboxNames&)>& run,
                         const std::function<bool()>& mayChangeNames, LogBase& log);
  bool existsMailbox(std::string_view name, SocketParams& sp, LogBase& log);
  ClsMailboxes* listMailboxes(bool lsub, const XString& reference, const XString& pattern, SocketParams& sp,
                              LogBase& log);
  void processListResults(const ImapResultSet& answer, ClsMailboxes& mailboxes, LogBase& log);
  bool selectOrExamineMailbox(std::string_view mailbox, bool readOnly, SocketParams& sp, LogBase& log);
  Reply selectMailboxInner(std::string_view mailbox, bool readOnly, SocketParams& sp, LogBase& log);
  void takeSelectionCodes(const ImapResultSet& answer, LogBase& log);  // UIDNEXT and UIDVALIDITY
  bool runOnMailbox(const char* method, const XString& mailbox, ProgressEvent* events,
                    bool (_qxImap::*command)(std::string_view, ImapResultSet&, LogBase&, SocketParams&),
                    const char* error, const char* tag);
  bool runCommand(const std::string& command, const char* tag, SocketParams& sp, LogBase& log);
  bool askQuota(const std::string& command, XString& out, SocketParams& sp, LogBase& log);

  // cls_imap_search.cpp
  Ref<ClsMessageSet> searchToMessageSet(std::string_view criteria, bool uid, SocketParams& sp, LogBase& log);

  // cls_imap_fetch.cpp. The sizes make the total of the call's progress.
  struct FetchPlan {
    struct Message {
      uint32_t id;
      bool uid;
      ImapMsgSummary* summary;  // null: unknown
    };
    std::vector<Message> messages;
    ExtPtrArray summaries;
    bool withSummaries = false;
  };
  bool fetchSize(const ImapIds& ids, ImapFrame& frame);
  bool fetchSummaries(const ImapMessages& messages, const char* items, ExtPtrArray& summaries,
                      std::vector<uint32_t>* numbers, SocketParams& sp, LogBase& log);
  bool planFetch(const ImapIds& ids, FetchPlan& plan, const char* error, ImapFrame& frame);
  template <class Use>
  bool fetchPlanned(const FetchPlan& plan, ImapFrame& frame, Use use);
  bool fetchSingleComplete(uint32_t id, bool uid, ImapMsgSummary* summary, ImapFetched& message, SocketParams& sp,
                           LogBase& log);
  bool fetchSingleToDb(int32_t id, bool uid, DataBuffer& out, ImapFrame& frame, ProgressEvent* events);
  ClsEmailBundle* fetchSequence(const char* method, int32_t first, int32_t count, ClsMessageSet* failed,
                                ClsMessageSet* fetched, ProgressEvent* events);
  bool fetchSummary(int32_t id, bool uid, ImapMsgSummary& summary, SocketParams& sp, LogBase& log);
  bool fetchFlags(uint32_t id, bool uid, ImapFlags& flags, SocketParams& sp, LogBase& log);
  ClsEmailBundle* fetchHeaders(const ImapIds& ids, const char* error, ImapFrame& frame);
  bool fetchAttachmentToDb(ClsEmail& email, int32_t index, DataBuffer& out, ImapFrame& frame);
  bool fetchAttachmentText(ClsEmail& email, int32_t index, const XString& charset, XString& out, ImapFrame& frame);

  // cls_imap_store.cpp
  bool judgeStrictly(bool answered, const ImapResultSet& answer, LogBase& log);  // an untagged NO is a refusal, too
  bool storeSingleFlag(uint32_t id, bool uid, const std::string& flag, bool on, ImapFrame& frame);
  bool copyMessages(const ImapMessages& messages, const XString& mailbox, const char* tag, ImapFrame& frame);
  bool appendMessage(const XString& mailbox, std::string_view mime, std::string_view date,
                     const _qxImap::AppendFlags& flags, ImapFrame& frame);
  bool appendMimeTakingDate(const char* method, const XString& mailbox, std::string_view mime,
                            const _qxImap::AppendFlags& flags, ProgressEvent* events);

  // The session. Those on the left of a login or a selection are cleared with it.
  bool m_connectedBefore = false;
  StringBuffer m_greeting, m_connectedToHost;
  StringBuffer m_loggedInUser;
  bool m_rawAuthenticated = false;  // logged in by a raw command, or without a login
  bool m_mailboxSelected = false, m_selectedReadOnly = false;
  StringBuffer m_selectedMailbox;  // as the script named it
  uint32_t m_uidNext = 0, m_uidValidity = 0;
  StringBuffer m_lastResponse, m_lastResponseCode;

  // Settings, and what methods found out.
  bool m_autoFix = true;
  XString m_domain, m_authzId;
  uint32_t m_port = 143;
  StringBuffer m_authMethod{"LOGIN"};
  StringBuffer m_separatorChar{"."};  // of the hierarchy of mailboxes
  StringBuffer m_searchCharset{"UTF-8"};
  bool m_appendSeen = true;
  uint32_t m_appendUid = 0;
  CryptoSettings2 m_cryptoSettings;  // for secure messages that are unwrapped

  _qxImap m_engine;
};

}  // namespace tolvane
