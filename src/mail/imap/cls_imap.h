// The public class Imap: reads, searches, flags, moves and stores the messages of an IMAP server, over one connection
// that lasts from call to call. Any thread may call it. Calls that talk to the server go one after the other; while one
// waits, properties can be read and set, and AbortCurrent or Disconnect end it.
//
// A method begins with an ImapFrame (imap_frame.h), which also knows whether it needs a login or a selected mailbox.
// Message numbers are UIDs where bUid is true, else sequence numbers. UIDs are unsigned; in scripts the upper half of
// them is negative. E-mails and lists that are arguments are locked for short steps only.
#pragma once
#include <functional>
#include <span>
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
struct ImapPlace;

/// Reads and sorts e-mails on an IMAP server: connect, log in, select a mailbox, fetch. Where `bUid` is true, a `msgId`
/// is a UID, which lasts; else a number that counts for one session.
/// - UIDs from 2^31 on come as negative numbers: `uid >>> 0` is what the server says.
/// - Criteria are those of IMAP: `FROM ann SINCE 1-Jan-2026`, `OR SUBJECT "two words" TEXT Grüße`.
/// - When the connection is lost, or the server stops half-way, a call for many messages gives those that have come, and
///   `LastMethodSuccess` is false.
/// - An e-mail knows the mailbox that it was fetched from, in header fields that begin with `qxx-imap-`. Calls that take it
///   act on that message alone, and fail while another mailbox is selected.
/// - `other.AppendMail('Archive', imap.FetchSingle(uid, true))` copies mail to another account, byte for byte. So does
///   `AppendMime` with the text of `FetchSingleAsMime`.
class ClsImap : public _clsTls {
 public:
  ClsImap();
  static ClsImap* createNew();  // null when memory runs out
  ~ClsImap() override;
  void releaseResources() override;  // closes the connection without a word

  // ---- properties ----

  /// What is appended counts as read, as at first. Only an e-mail that was fetched unread stays so.
  bool get_AppendSeen() { return read(m_appendSeen); }
  void put_AppendSeen(bool on) { write(m_appendSeen, on); }
  /// The UID of the message that was appended last, if the server tells it.
  int32_t get_AppendUid() { return int32_t(read(m_appendUid)); }
  /// `LOGIN`, as at first, `PLAIN`, `CRAM-MD5`, `DIGEST-MD5`, `NTLM` or `XOAUTH2`, which takes a token as password;
  /// `NONE`: the server wants no login.
  void get_AuthMethod(XString& out) { getText(m_authMethod, out); }
  void put_AuthMethod(const XString& method);
  /// The user to act for, with `PLAIN`.
  void get_AuthzId(XString& out) { read(m_authzId, out); }
  void put_AuthzId(const XString& id) { write(m_authzId, id); }
  /// E-mails come with their attachments, as at first. Else these stay on the server, and `FetchAttachment` gets them one
  /// by one.
  bool get_AutoDownloadAttachments() { return read(m_engine.m_autoDownloadAttachments); }
  void put_AutoDownloadAttachments(bool on) { write(m_engine.m_autoDownloadAttachments, on); }
  /// Mends ports and TLS settings that contradict each other, as at first. The changes stay.
  bool get_AutoFix() { return read(m_autoFix); }
  void put_AutoFix(bool on) { write(m_autoFix, on); }
  /// The host of the connection.
  void get_ConnectedToHost(XString& out) { getText(m_connectedToHost, out); }
  /// The Windows domain of the login, for NTLM.
  void get_Domain(XString& out) { read(m_domain, out); }
  void put_Domain(const XString& domain) { write(m_domain, domain); }
  /// Keeps what is said in `SessionLog`.
  bool get_KeepSessionLog() { return read(m_engine.m_keepSessionLog); }
  void put_KeepSessionLog(bool on) { write(m_engine.m_keepSessionLog, on); }
  /// The message that was appended last.
  void get_LastAppendedMime(XString& out) { getText(m_engine.m_lastAppendedMime, out); }
  /// The last command that was sent.
  void get_LastCommand(XString& out) { getText(m_engine.m_lastCommand, out); }
  /// The first line that the server said to the last append.
  void get_LastIntermediateResponse(XString& out) { getText(m_engine.m_lastIntermediateResponse, out); }
  /// What the server has answered to the last command.
  void get_LastResponse(XString& out) { getText(m_lastResponse, out); }
  /// The word in brackets of the last answer, such as `TRYCREATE`.
  void get_LastResponseCode(XString& out) { getText(m_lastResponseCode, out); }
  /// The login of the session.
  void get_LoggedInUser(XString& out) { getText(m_loggedInUser, out); }
  /// The number of messages in the selected mailbox.
  int32_t get_NumMessages() { return int32_t(read(m_engine.m_numMessages)); }
  /// Fetched messages do not count as read.
  bool get_PeekMode() { return read(m_engine.m_peekMode); }
  void put_PeekMode(bool on);
  /// The port of the server: 143, or 993 with `Ssl`.
  int32_t get_Port() { return int32_t(read(m_port)); }
  void put_Port(int32_t port) { write(m_port, uint32_t(port)); }
  /// Seconds without a byte from the server after which a call gives up, 60 at first.
  int32_t get_ReadTimeout() { return read(m_engine.m_readTimeout).forScript() / 1000; }
  void put_ReadTimeout(int32_t seconds);
  /// The charset of searches, `UTF-8` at first.
  void get_SearchCharset(XString& out) { getText(m_searchCharset, out); }
  void put_SearchCharset(const XString& name);
  /// The selected mailbox.
  void get_SelectedMailbox(XString& out) { getText(m_selectedMailbox, out); }
  /// It is only stored.
  int32_t get_SendBufferSize() { return int32_t(read(m_engine.m_sendBufferSize)); }
  void put_SendBufferSize(int32_t bytes);
  /// What stands between a mailbox and one below it, such as `/`. The server tells it.
  void get_SeparatorChar(XString& out);
  void put_SeparatorChar(const XString& text);
  /// What was said, if `KeepSessionLog` is on.
  void get_SessionLog(XString& out) { getText(m_engine.m_sessionLog, out); }
  /// Empties `SessionLog`.
  void ClearSessionLog();
  void put_SoRcvBuf(int32_t bytes) override;
  void put_SoSndBuf(int32_t bytes) override;
  /// Uses TLS from the start, on port 993.
  bool get_Ssl() { return read(m_engine.m_ssl); }
  void put_Ssl(bool on) { write(m_engine.m_ssl, on); }
  /// Whether the server has proved its name.
  bool get_SslServerCertVerified();
  /// Begins TLS after the connect, on port 143. Without TLS the connect fails.
  bool get_StartTls() { return read(m_engine.m_startTls); }
  void put_StartTls(bool on) { write(m_engine.m_startTls, on); }
  /// The UID that the next new message will get.
  int32_t get_UidNext() { return int32_t(read(m_uidNext)); }
  /// While this number stays the same, UIDs mean the same messages.
  int32_t get_UidValidity() { return int32_t(read(m_uidValidity)); }

  // ---- certificates, SSH, raw commands: cls_imap.cpp ----

  /// Certificates and keys for decrypting, from the bytes of a PFX file.
  bool AddPfxSourceData(const DataBuffer& pfx, const XString& password);
  /// Certificates and keys for decrypting, from a PFX file.
  bool AddPfxSourceFile(const XString& path, const XString& password);
  /// The certificate with its key for decrypting.
  bool SetDecryptCert(ClsCert* cert);
  /// A certificate and its key for decrypting.
  bool SetDecryptCert2(ClsCert* cert, ClsPrivateKey* key);
  /// Uses the certificates and keys of a vault.
  bool UseCertVault(ClsXmlCertVault* vault);
  /// The certificate of the server.
  ClsCert* GetSslServerCert();
  /// Connects through an `Ssh` object that is connected and logged in.
  bool UseSsh(ClsSsh* ssh);
  /// Connects through the SSH tunnel of a `Socket`.
  bool UseSshTunnel(ClsSocket* socket);
  /// Connects to an SSH server, through which later connections go. Log in next.
  bool SshOpenTunnel(const XString& host, int32_t port, ProgressEvent* events);
  /// Logs in to the SSH server of the tunnel with a password.
  bool SshAuthenticatePw(const XString& login, const XString& password, ProgressEvent* events);
  /// Logs in to the SSH server of the tunnel with a key.
  bool SshAuthenticatePk(const XString& login, ClsSshKey* key, ProgressEvent* events);
  /// Closes the connection to the SSH server.
  bool SshCloseTunnel(ProgressEvent* events);
  /// Sends a command and gives the answer, also when the server refuses.
  bool SendRawCommand(const XString& command, XString& out, ProgressEvent* events);
  /// The same as `SendRawCommand`, with the answer as bytes.
  bool SendRawCommandB(const XString& command, DataBuffer& out, ProgressEvent* events);
  /// The same as `SendRawCommandB`, with the command as bytes, too.
  bool SendRawCommandC(const DataBuffer& command, DataBuffer& out, ProgressEvent* events);

  // ---- the session: cls_imap_connect.cpp ----

  /// Connects to a server. Log in next.
  bool Connect(const XString& host, ProgressEvent* events);
  /// Closes the connection.
  bool Disconnect(ProgressEvent* events);
  /// Logs in.
  bool Login(const XString& login, const XString& password, ProgressEvent* events);
  /// Logs in with `SecureString` objects.
  bool LoginSecure(ClsSecureString* login, ClsSecureString* password, ProgressEvent* events);
  /// Ends the session.
  bool Logout(ProgressEvent* events);
  /// What the server can do, in its own words.
  bool Capability(XString& out, ProgressEvent* events);
  /// Whether a word such as `IDLE` stands in the answer of `Capability`.
  bool HasCapability(const XString& name, const XString& capabilityResponse);
  /// Tells the server that the session goes on.
  bool Noop(ProgressEvent* events);
  /// Whether there is a connection.
  bool IsConnected();
  /// Whether the session is logged in.
  bool IsLoggedIn();
  /// Whether there is a connection. It sends nothing.
  bool CheckConnection();
  /// Asks the server to tell what happens in the mailbox: see `IdleCheck`.
  bool IdleStart(ProgressEvent* events);
  /// What the server has told since the last call, as XML. It waits so many milliseconds for something.
  bool IdleCheck(int32_t timeoutMs, XString& out, ProgressEvent* events);
  /// Ends what `IdleStart` has begun, and an `IdleCheck` that waits in a task.
  bool IdleDone(ProgressEvent* events);

  // ---- mailboxes: cls_imap_mailboxes.cpp ----

  /// The mailboxes that fit a pattern, such as `*`, below a reference, which is mostly empty.
  ClsMailboxes* ListMailboxes(const XString& reference, const XString& pattern, ProgressEvent* events);
  /// The same as `ListMailboxes`, with only those that the user has subscribed to.
  ClsMailboxes* ListSubscribed(const XString& reference, const XString& pattern, ProgressEvent* events);
  /// Selects a mailbox such as `Inbox`. Fetched messages then count as read, unless `PeekMode` is on.
  bool SelectMailbox(const XString& mailbox, ProgressEvent* events);
  /// Selects a mailbox for reading only.
  bool ExamineMailbox(const XString& mailbox, ProgressEvent* events);
  /// Leaves the selected mailbox. What was marked as deleted is removed.
  bool CloseMailbox(const XString& mailbox, ProgressEvent* events);
  /// Makes a mailbox.
  bool CreateMailbox(const XString& mailbox, ProgressEvent* events);
  /// Deletes a mailbox with its messages.
  bool DeleteMailbox(const XString& mailbox, ProgressEvent* events);
  /// Renames a mailbox.
  bool RenameMailbox(const XString& from, const XString& to, ProgressEvent* events);
  /// Subscribes to a mailbox.
  bool Subscribe(const XString& mailbox, ProgressEvent* events);
  /// Ends the subscription to a mailbox.
  bool Unsubscribe(const XString& mailbox, ProgressEvent* events);
  /// The number of messages and the like of a mailbox, as XML, without selecting it.
  bool GetMailboxStatus(const XString& mailbox, XString& out, ProgressEvent* events);
  /// The limits of a quota root and what is used, as JSON.
  bool GetQuota(const XString& quotaRoot, XString& out, ProgressEvent* events);
  /// The quota roots of a mailbox with their limits, as JSON.
  bool GetQuotaRoot(const XString& mailbox, XString& out, ProgressEvent* events);
  /// Sets the limit of a quota root for a resource such as `STORAGE`.
  bool SetQuota(const XString& quotaRoot, const XString& resource, int32_t limit, ProgressEvent* events);
  /// Removes the messages that are marked as deleted.
  bool Expunge(ProgressEvent* events);
  /// Removes the messages that are marked as deleted, and leaves the mailbox.
  bool ExpungeAndClose(ProgressEvent* events);
  /// The UIDs of the messages that came since the mailbox was selected, or since the last call. When the server has
  /// numbered the mailbox anew, they are those of all messages.
  ClsMessageSet* CheckForNewEmail(ProgressEvent* events);

  // ---- searching: cls_imap_search.cpp ----

  /// The messages that fit criteria such as `FROM ann SINCE 1-Jan-2026`, or `ALL`.
  ClsMessageSet* Search(const XString& criteria, bool bUid, ProgressEvent* events);
  /// The same as `Search`, sorted by criteria such as `DATE` or `REVERSE SIZE`.
  ClsMessageSet* Sort(const XString& sortCriteria, const XString& charset, const XString& searchCriteria, bool bUid,
                      ProgressEvent* events);
  /// The conversations among the messages that fit the criteria, by `REFERENCES` or `ORDEREDSUBJECT`.
  ClsJsonObject* ThreadCmd(const XString& algorithm, const XString& charset, const XString& searchCriteria, bool bUid,
                           ProgressEvent* events);
  /// The UIDs of all messages in the selected mailbox.
  ClsMessageSet* GetAllUids(ProgressEvent* events);

  // ---- fetching: cls_imap_fetch.cpp ----

  /// Fetches a message.
  ClsEmail* FetchSingle(int32_t msgId, bool bUid, ProgressEvent* events);
  /// Fetches a message as MIME text.
  bool FetchSingleAsMime(int32_t msgId, bool bUid, XString& out, ProgressEvent* events);
  /// Fetches a message into a `StringBuilder`, as MIME.
  bool FetchSingleAsMimeSb(int32_t msgId, bool bUid, ClsStringBuilder* out, ProgressEvent* events);
  /// Fetches a message into a `BinData`, as MIME.
  bool FetchSingleBd(int32_t msgId, bool bUid, ClsBinData* out, ProgressEvent* events);
  /// Fetches the header of a message.
  ClsEmail* FetchSingleHeader(int32_t msgId, bool bUid, ProgressEvent* events);
  /// Fetches the header of a message as text.
  bool FetchSingleHeaderAsMime(int32_t msgId, bool bUid, XString& out, ProgressEvent* events);
  /// The flags of a message, such as `\Seen \Answered`.
  bool FetchFlags(int32_t msgId, bool bUid, XString& out, ProgressEvent* events);
  /// Fetches the headers of messages.
  ClsEmailBundle* FetchHeaders(ClsMessageSet* messages, ProgressEvent* events);
  /// Fetches the headers of so many messages from a number on.
  ClsEmailBundle* FetchSequenceHeaders(int32_t startSeqNum, int32_t count, ProgressEvent* events);
  /// Fetches messages. Those that are gone are left out: ask `GetImapUid` which one is which.
  ClsEmailBundle* FetchBundle(ClsMessageSet* messages, ProgressEvent* events);
  /// Fetches messages as MIME texts.
  ClsStringArray* FetchBundleAsMime(ClsMessageSet* messages, ProgressEvent* events);
  /// Fetches so many messages from a number on.
  ClsEmailBundle* FetchSequence(int32_t startSeqNum, int32_t count, ProgressEvent* events);
  /// Fetches so many messages from a number on, and tells which failed and which came.
  ClsEmailBundle* FetchChunk(int32_t startSeqNum, int32_t count, ClsMessageSet* failed, ClsMessageSet* fetched,
                             ProgressEvent* events);
  /// Fetches so many messages from a number on, as MIME texts.
  ClsStringArray* FetchSequenceAsMime(int32_t startSeqNum, int32_t count, ProgressEvent* events);
  /// Saves an attachment of a fetched e-mail to a file, or under its own name into a folder.
  bool FetchAttachment(ClsEmail* email, int32_t index, const XString& saveToPath, ProgressEvent* events);
  /// Fetches an attachment into a `BinData`.
  bool FetchAttachmentBd(ClsEmail* email, int32_t index, ClsBinData* out, ProgressEvent* events);
  /// Fetches an attachment.
  bool FetchAttachmentBytes(ClsEmail* email, int32_t index, DataBuffer& out, ProgressEvent* events);
  /// Fetches the text of an attachment into a `StringBuilder`.
  bool FetchAttachmentSb(ClsEmail* email, int32_t index, const XString& charset, ClsStringBuilder* out,
                         ProgressEvent* events);
  /// Fetches the text of an attachment.
  bool FetchAttachmentString(ClsEmail* email, int32_t index, const XString& charset, XString& out,
                             ProgressEvent* events);
  /// The file name of an attachment, also of one that was not fetched.
  bool GetMailAttachFilename(ClsEmail* email, int32_t index, XString& out);
  /// The size of an attachment. One that was not fetched counts as it is sent: in base64, a third larger.
  int32_t GetMailAttachSize(ClsEmail* email, int32_t index);
  /// 1 when a fetched e-mail had the flag, such as `Seen`, else 0.
  int32_t GetMailFlag(ClsEmail* email, const XString& flag);
  /// The number of attachments, also of those that were not fetched.
  int32_t GetMailNumAttach(ClsEmail* email);
  /// The size of the whole e-mail in bytes.
  int32_t GetMailSize(ClsEmail* email);

  // ---- flags, copies, moves, uploads: cls_imap_store.cpp ----

  /// Sets a flag of a message, such as `Seen` or `Deleted`; with the value 0, removes it.
  bool SetFlag(int32_t msgId, bool bUid, const XString& flag, int32_t value, ProgressEvent* events);
  /// Sets a flag of several messages; with the value 0, removes it.
  bool SetFlags(ClsMessageSet* messages, const XString& flag, int32_t value, ProgressEvent* events);
  /// Sets several flags of a message, such as `\Seen \Flagged`; with the value 0, removes them. Here the backslashes
  /// count: `Seen` is another flag.
  bool StoreFlags(int32_t msgId, bool bUid, const XString& flags, int32_t value, ProgressEvent* events);
  /// Sets a flag of a fetched e-mail; with the value 0, removes it.
  bool SetMailFlag(ClsEmail* email, const XString& flag, int32_t value, ProgressEvent* events);
  /// Fetches the flags of an e-mail again.
  bool RefetchMailFlags(ClsEmail* email, ProgressEvent* events);
  /// Copies a message to another mailbox.
  bool Copy(int32_t msgId, bool bUid, const XString& mailbox, ProgressEvent* events);
  /// Copies messages to another mailbox.
  bool CopyMultiple(ClsMessageSet* messages, const XString& mailbox, ProgressEvent* events);
  /// Copies so many messages from a number on to another mailbox.
  bool CopySequence(int32_t startSeqNum, int32_t count, const XString& mailbox, ProgressEvent* events);
  /// Moves messages to another mailbox.
  bool MoveMessages(ClsMessageSet* messages, const XString& mailbox, ProgressEvent* events);
  /// Puts an e-mail into a mailbox, as it reads here. What its receivers get, encrypted or with its patterns replaced, is
  /// put there by `AppendMime`, with the text of `MailMan.RenderToMime`.
  bool AppendMail(const XString& mailbox, ClsEmail* email, ProgressEvent* events);
  /// Puts a message into a mailbox, from MIME text.
  bool AppendMime(const XString& mailbox, const XString& mime, ProgressEvent* events);
  /// Puts a message into a mailbox, with the date of its arrival.
  bool AppendMimeWithDateStr(const XString& mailbox, const XString& mime, const XString& date, ProgressEvent* events);
  /// Puts a message into a mailbox, with its flags.
  bool AppendMimeWithFlags(const XString& mailbox, const XString& mime, bool seen, bool flagged, bool answered,
                           bool draft, ProgressEvent* events);
  /// Puts a message from a `StringBuilder` into a mailbox, with its flags.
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
  // Which mailbox it is, of whose account, and since when its UIDs count: "imap://joe@mail.example.com/INBOX;123".
  std::string selectedUrl() const;
  bool findSelected(ClsEmail& email, ImapPlace& place, LogBase& log) const;  // false for one from elsewhere
  // LastResponse and LastResponseCode: after each command, whatever came of it.
  void setLastResponse(std::string_view text);
  void takeLastResponse(StringBuffer& text);
  void setLastResponseLines(const ImapResultSet& answer);
  void noteCapabilities();  // in the last response, of a greeting or a login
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
  // Runs a refused command once more, with the names as the server would separate them.
  bool runWithSeparator(MailboxNames names, const std::function<Reply(const MailboxNames&)>& run, SocketParams& sp,
                        LogBase& log);
  char findSeparator(SocketParams& sp, LogBase& log);
  bool existsMailbox(std::string_view name, SocketParams& sp, LogBase& log);
  ClsMailboxes* listMailboxes(bool lsub, const XString& reference, const XString& pattern, SocketParams& sp,
                              LogBase& log);
  void processListResults(const ImapResultSet& answer, ClsMailboxes& mailboxes, LogBase& log);
  bool selectOrExamineMailbox(std::string_view mailbox, bool readOnly, SocketParams& sp, LogBase& log);
  void selectAgain(std::string_view mailbox, SocketParams& sp, LogBase& log);
  std::string selectedAfterRenaming(const MailboxNames& names, SocketParams& sp, LogBase& log);
  Reply selectMailboxInner(std::string_view mailbox, bool readOnly, SocketParams& sp, LogBase& log);
  void takeSelectionCodes(const ImapResultSet& answer, LogBase& log);  // what the server tells of the mailbox
  void noteSelected(const std::string& name, const std::string& path, bool readOnly);
  void noteRawSelection(std::string_view command, const ImapResultSet& answer, LogBase& log);
  bool openMailbox(const char* method, const XString& mailbox, bool readOnly, ProgressEvent* events);
  bool runOnMailbox(const char* method, const XString& mailbox, ProgressEvent* events,
                    bool (_qxImap::*command)(std::string_view, ImapResultSet&, SocketParams&, LogBase&),
                    const char* error, const char* tag);
  bool runCommand(const std::string& command, const char* tag, SocketParams& sp, LogBase& log);
  bool askQuota(const std::string& command, XString& out, SocketParams& sp, LogBase& log);

  // cls_imap_search.cpp
  bool runSearch(const char* command, std::string_view keys, const XString& criteria, std::string_view charset,
                 bool uid, ImapResultSet& answer, SocketParams& sp, LogBase& log);  // and the last response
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
    bool withSummaries = false, tellsAll = true;  // then a message without one is not there
  };
  bool isBehindLast(uint32_t id, bool uid) const;
  ImapIds withoutThoseBehindLast(const ImapIds& ids, LogBase& log) const;
  int32_t countToLast(int32_t first, int32_t count) const;  // of a range
  struct Piece {                                            // of a set, that fits into a command
    ImapMessages messages;
    std::span<const uint32_t> ids;
  };
  static std::vector<Piece> inPieces(const ImapIds& ids);
  bool fetchSize(const ImapIds& ids, ImapFrame& frame);
  bool takeSummaries(bool answered, const ImapResultSet& answer, ExtPtrArray& summaries, LogBase& log);
  bool planFetch(const ImapIds& ids, FetchPlan& plan, const char* error, ImapFrame& frame);
  using FetchedMessages = std::vector<std::unique_ptr<ImapFetched>>;
  size_t fetchAhead(const FetchPlan& plan, size_t first, size_t& atOnce, FetchedMessages& fetched, ImapFrame& frame);
  template <class Use>
  bool fetchPlanned(const FetchPlan& plan, ImapFrame& frame, Use use);
  bool fetchSingleComplete(uint32_t id, bool uid, ImapMsgSummary* summary, ImapFetched& message, SocketParams& sp,
                           LogBase& log);
  bool fetchSingleToDb(int32_t id, bool uid, DataBuffer& out, ImapFrame& frame, ProgressEvent* events);
  ClsEmailBundle* fetchSequence(const char* method, int32_t first, int32_t count, ClsMessageSet* failed,
                                ClsMessageSet* fetched, ProgressEvent* events);
  bool fetchSummary(int32_t id, bool uid, ImapMsgSummary& summary, SocketParams& sp, LogBase& log);
  bool fetchFlags(uint32_t id, bool uid, ImapFlags& flags, SocketParams& sp, LogBase& log);
  ClsEmailBundle* fetchHeaders(const ImapIds& wanted, ImapFrame& frame);  // the result of the method
  bool fetchAttachmentToDb(ClsEmail& email, int32_t index, DataBuffer& out, ImapFrame& frame);
  Ref<ClsEmail> fetchHolder(ClsEmail& email, int32_t index, ImapFrame& frame);
  bool fetchAttachmentText(ClsEmail& email, int32_t index, const XString& charset, XString& out, ImapFrame& frame);

  // cls_imap_store.cpp
  bool judgeStrictly(bool answered, const ImapResultSet& answer, LogBase& log);  // an untagged NO is a refusal, too
  bool storeSingleFlag(uint32_t id, bool uid, const std::string& flag, bool on, ImapFrame& frame);
  void hearOf(const ImapIds& ids, SocketParams& sp, LogBase& log);
  void noteKnown(uint32_t uid);
  bool isThere(uint32_t id, bool uid, const ImapResultSet& stored, ImapFrame& frame);
  bool keepsFlags(std::string_view flags, bool on, LogBase& log) const;
  enum class Transfer : uint8_t { Copy, Move };
  Reply transfer(Transfer how, const ImapMessages& messages, const std::string& mailbox, ImapResultSet& answer,
                 ImapFrame& frame);
  Reply transfer(Transfer how, ImapIds ids, const std::string& mailbox, ImapFrame& frame);
  bool transferTo(Transfer how, const ImapIds& ids, const XString& mailbox, ImapFrame& frame);
  bool hasAny(const ImapIds& ids, ImapFrame& frame);
  bool transferAll(const char* method, Transfer how, ClsMessageSet* messages, const XString& mailbox,
                   ProgressEvent* events);
  bool fetchRest(ClsEmail& email, DataBuffer& mime, ImapFrame& frame);
  bool appendText(const XString& mailbox, std::string_view text, std::string_view date,
                  const _qxImap::AppendFlags& flags, ImapFrame& frame);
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
  std::string m_selectedPath;      // and as the server does
  uint32_t m_uidNext = 0, m_uidValidity = 0;
  uint32_t m_firstNewUid = 0;          // that CheckForNewEmail has not yet given; 0 when the server tells no UIDNEXT
  uint32_t m_firstUnknownUid = 0;      // of which the server has not yet told this session; 0: the same
  WakeUpHandle* m_idleWait = nullptr;  // of the IdleCheck that waits now
  bool m_tellsKeptFlags = false;
  ImapFlags m_keptFlags;
  bool m_hasUidPlus = false;  // the server: then it tells what it has copied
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
