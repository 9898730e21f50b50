// A session with an IMAP server: the connection, tagged commands and their answers. A ClsImap has one, which it uses
// under its lock and with one call at a time (CommandFrame). Waits lend that lock, so scripts can read the records and
// change the settings below meanwhile.
//
// Commands return true when the server has answered in full, whatever it said: ask ImapResultSet::isOK. After a false
// result the answer can't come any more, since the connection was closed, or nothing was sent. Texts go into a command
// as they are, between quotes where IMAP wants them: callers encode and escape names (mailbox_name.h). What
// would end the line and begin another command is refused.
#pragma once
#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <string_view>
#include <vector>

#include "core/call/io_params.h"
#include "mail/imap/imap_result_set.h"
#include "mail/imap/imap_summary.h"
#include "net/connection/cls_tls.h"
#include "net/connection/socket2.h"
#include "net/login/sent_secret.h"

namespace tolvane {

// A message or a set of messages in a command, such as "1:5,7" or a single number.
struct ImapMessages {
  ImapMessages(std::string_view set, bool isUid) : text(set), uid(isUid) {}
  ImapMessages(uint32_t id, bool isUid) : text(std::to_string(id)), number(id), uid(isUid) {}
  std::string text;
  uint32_t number = 0;  // of a single message
  bool uid;             // else sequence numbers
};

// Sequence numbers begin at 1, and scripts have signed ones.
bool isMessageNumber(uint32_t number, bool uid, LogBase& log);

// A message that was fetched, whole or without its attachments.
struct ImapFetched {
  uint32_t uid = 0;     // as the server told
  bool isWhole = true;  // else attachments were left there
  bool isGone = false;  // the server has no such message, or no more
  ImapFlags flags;
  StringBuffer internalDate;
  StringBuffer response;  // all lines, without the message
  DataBuffer mime;
};

class _qxImap {
 public:
  ~_qxImap();

  // ---- settings ----
  bool m_ssl = false;       // TLS from the first byte on
  bool m_startTls = false;  // TLS once the server has agreed
  bool m_keepSessionLog = false;
  bool m_peekMode = false;  // fetching leaves messages unseen
  bool m_autoDownloadAttachments = true;
  uint32_t m_sendBufferSize = 32767;
  MaxWait m_readTimeout = MaxWait::ms(60000);  // for sending too
  void setReadTimeout(MaxWait time);
  void setPeekMode(bool on) { m_peekMode = on || m_readOnly; }
  static constexpr size_t kMostOfSet = 7500;  // bytes of ids in a command: servers may refuse lines beyond 8,000

  // ---- records ----
  StringBuffer m_sessionLog;
  StringBuffer m_lastCommand;  // without its line end
  StringBuffer m_lastIntermediateResponse, m_lastAppendedMime;
  uint32_t m_numMessages = 0;   // in the selected mailbox
  uint32_t m_toldMessages = 0;  // how many of these the script knows of, by selecting the mailbox or by IDLE
  bool m_readOnly = false;      // it was opened with EXAMINE
  bool m_idling = false;

  // ---- the connection: imap_engine.cpp ----
  // Port 0 is 143. The greeting is there after a failure, too, if one came.
  bool connectToImapServer(const XString& host, uint32_t port, StringBuffer& greeting, _clsTls& settings,
                           SocketParams& sp, LogBase& log);
  void disconnect(SocketParams& sp, LogBase& log);  // through SSH: only the channel closes
  void disconnectIfConnected(SocketParams& sp);
  void closeQuietly();  // at once, without a word; ends the waits of other threads too
  void releaseConnection();
  bool isConnected(LogBase& log);
  bool logout(StringBuffer& firstLine, SocketParams& sp, LogBase& log);

  Ref<Certificate> getSslServerCert(LogBase& log);
  bool isServerCertVerified();
  void setSoRcvBuf(uint32_t bytes, LogBase& log);
  void setSoSndBuf(uint32_t bytes, LogBase& log);

  // ---- logins: imap_auth.cpp. Passwords and tokens are wiped ----
  // These three are judged by isOK, the others by their result.
  bool loginImap(const XString& login, XString& password, ImapResultSet& answer, SocketParams& sp, LogBase& log);
  bool authenticatePlain(const XString& authzId, const XString& login, XString& password, ImapResultSet& answer,
                         SocketParams& sp, LogBase& log);
  bool xoauth2Imap(const XString& login, XString& accessToken, ImapResultSet& answer, SocketParams& sp, LogBase& log);
  bool authenticateCramMd5(const XString& login, XString& password, StringBuffer& response, SocketParams& sp,
                           LogBase& log);
  bool authenticateDigestMd5(const XString& login, XString& password, StringBuffer& response, SocketParams& sp,
                             LogBase& log);
  bool authenticateNTLM(const XString& login, XString& password, const XString& domain, StringBuffer& response,
                        SocketParams& sp, LogBase& log);

  // ---- any command: imap_engine.cpp ----
  bool simpleCommand(const char* command, ImapResultSet& answer, SocketParams& sp, LogBase& log);
  // The application's own, which may have several lines.
  bool sendRawCommand(std::string_view command, ImapResultSet& answer, SocketParams& sp, LogBase& log);

  // ---- IDLE: imap_idle.cpp ----
  bool idleStart(ImapResultSet& answer, SocketParams& sp, LogBase& log);  // true: the server agrees
  // What the server has told since, as XML. Waits for the first news; 0: not at all.
  bool idleCheck(MaxWait maxWait, XString& xml, SocketParams& sp, LogBase& log);
  bool idleDone(ImapResultSet& answer, SocketParams& sp, LogBase& log);

  // ---- mailboxes: imap_commands.cpp ----
  // True only when the mailbox is open. responseReceived tells a refusal from a missing answer.
  bool selectOrExamine(std::string_view mailbox, bool examine, ImapResultSet& answer, bool& responseReceived,
                       SocketParams& sp, LogBase& log);
  void noteOpened(bool readOnly) {  // a mailbox, with all that it has
    m_readOnly = readOnly;
    m_toldMessages = m_numMessages;
  }
  bool listOrLsub(bool lsub, std::string_view reference, std::string_view pattern, ImapResultSet& answer,
                  SocketParams& sp, LogBase& log);
  bool getMailboxStatus(std::string_view mailbox, ImapResultSet& answer, bool& responseReceived, SocketParams& sp,
                        LogBase& log);
  bool createMailbox(std::string_view mailbox, ImapResultSet& answer, SocketParams& sp, LogBase& log);
  bool deleteMailbox(std::string_view mailbox, ImapResultSet& answer, SocketParams& sp, LogBase& log);
  bool renameMailbox(std::string_view from, std::string_view to, ImapResultSet& answer, SocketParams& sp, LogBase& log);
  bool subscribeMailbox(std::string_view mailbox, ImapResultSet& answer, SocketParams& sp, LogBase& log);
  bool unsubscribeMailbox(std::string_view mailbox, ImapResultSet& answer, SocketParams& sp, LogBase& log);

  // ---- searching: imap_commands.cpp ----
  // The command is SEARCH, SORT or THREAD; keys are the sort criteria or the algorithm. The criteria may hold literals:
  // "{n}" CR LF and n bytes.
  bool searchSortOrThread(bool uid, const char* command, std::string_view charset, std::string_view keys,
                          std::string_view criteria, ImapResultSet& answer, SocketParams& sp, LogBase& log);

  // ---- changing messages: imap_commands.cpp, imap_append.cpp ----
  // A set that is too long for one command goes in several, up to the first refusal.
  bool storeFlag(const ImapMessages& messages, bool add, const char* flag, ImapResultSet& answer, SocketParams& sp,
                 LogBase& log);  // "seen" means "\seen"
  bool storeFlags(const ImapMessages& messages, bool add, std::string_view flags, ImapResultSet& answer,
                  SocketParams& sp, LogBase& log);
  bool copyMessages(const ImapMessages& messages, std::string_view mailbox, ImapResultSet& answer, SocketParams& sp,
                    LogBase& log);
  bool moveMessages(const ImapMessages& messages, std::string_view mailbox, ImapResultSet& answer, SocketParams& sp,
                    LogBase& log);
  struct AppendFlags {
    bool seen = false, deleted = false, flagged = false, answered = false, draft = false;
  };
  static std::string toInternalDate(std::string_view date, LogBase& log);  // empty when it can't be read
  // The date is any that this reads. Empty or unreadable: the server takes the time of the upload.
  bool appendMime(std::string_view mailbox, std::string_view mime, std::string_view date, const AppendFlags& flags,
                  ImapResultSet& answer, SocketParams& sp, LogBase& log);

  // ---- fetching: imap_fetch.cpp ----
  static constexpr char kSummaryItems[] = "(UID FLAGS RFC822.SIZE BODYSTRUCTURE BODY.PEEK[HEADER])";
  static constexpr char kStructureItems[] = "(UID RFC822.SIZE BODYSTRUCTURE)";
  bool fetchAllFlags(ImapResultSet& answer, SocketParams& sp, LogBase& log);  // with the UIDs
  bool fetchMessageFlags(uint32_t number, bool uid, ImapResultSet& answer, SocketParams& sp, LogBase& log);
  // `meanwhile`, which may be null, runs when the server has got the command and is busy with it.
  bool fetchMultipleSummaries(const ImapMessages& messages, const char* items, ImapResultSet& answer, SocketParams& sp,
                              LogBase& log, const std::function<void()>& meanwhile = nullptr);
  // These are true only when the server has sent what was asked for, and said OK.
  bool fetchMsgSummary(uint32_t number, bool uid, const char* items, ImapMsgSummary& summary, SocketParams& sp,
                       LogBase& log);
  // A part as it is encoded. The response has all lines, without the part.
  bool fetchAttachment(uint32_t number, bool uid, std::string_view partNumber, StringBuffer& response, DataBuffer& part,
                       SocketParams& sp, LogBase& log);
  // The whole message, or without its attachments where m_autoDownloadAttachments is off and its structure allows that.
  // The summary may be null, or one that is still empty.
  bool fetchComplete(uint32_t number, bool uid, ImapMsgSummary* summary, ImapFetched& message, SocketParams& sp,
                     LogBase& log);
  // Whole messages with one command, which costs one wait for a distant server in place of many. The numbers are those
  // of the set. Null for each that did not come; the response is that of all.
  std::vector<std::unique_ptr<ImapFetched>> fetchTogether(const ImapMessages& set, const std::vector<uint32_t>& numbers,
                                                          StringBuffer& response, SocketParams& sp, LogBase& log);

 private:
  enum class Until : uint8_t { Tag, Continuation };

  // The session log.
  void sessionLogBlock(const char* header, std::string_view text);
  void sessionLogRequest(std::string_view line) { sessionLogBlock("----IMAP REQUEST----\r\n", line); }
  void sessionLogResponseStart() { sessionLogBlock("----IMAP RESPONSE----\r\n", {}); }
  void sessionLogError(std::string_view text) { sessionLogBlock("----ERROR----\r\n", text); }
  void sessionLogInfo(std::string_view text) { sessionLogBlock("----INFO----\r\n", text); }
  void sessionLogAppend(std::string_view text);

  std::string nextTag();
  void tellSent(const std::string& line, SocketParams& sp, LogBase& log);
  void tellReceived(const StringBuffer& answer, SocketParams& sp, LogBase& log);  // and the session log
  bool sendCommand(std::string_view bytes, SocketParams& sp, LogBase& log);
  bool noConnection(LogBase& log) const;

  // Sends a tag and the text. The line is refused when it would be several.
  bool beginCommand(const char* keyword, std::string_view text, const char* sendError, ImapResultSet& answer,
                    SocketParams& sp, LogBase& log);
  bool runCommand(const char* keyword, std::string_view text, const char* sendError, ImapResultSet& answer,
                  SocketParams& sp, LogBase& log);
  bool runFetch(std::string_view text, const char* abortedInfo, ImapResultSet& answer, SocketParams& sp, LogBase& log,
                const std::function<void()>& meanwhile = nullptr);
  bool runInPieces(const ImapMessages& messages, const char* keyword, std::string_view end, const char* sendError,
                   ImapResultSet& answer, SocketParams& sp, LogBase& log);

  // One answer (imap_reader.h). False: there can't be another one, the connection is closed.
  bool getAnswer(StringBuffer& out, SocketParams& sp, LogBase& log, ImapLiterals* apart = nullptr);
  // All up to the tagged line, or to a request to continue.
  bool getCompleteResponse(std::string_view tag, ExtPtrArraySb& answers, SocketParams& sp, LogBase& log,
                           Until until = Until::Tag);
  bool getContinuation(ImapResultSet& answer, bool& refused, SocketParams& sp, LogBase& log);
  void noteMailboxSize(const StringBuffer& answer);

  class Authenticate;  // one exchange

  struct Wanted;
  bool fetchItems(const ImapMessages& messages, std::string_view items, std::span<Wanted> wanted,
                  StringBuffer& response, SocketParams& sp, LogBase& log);
  bool fetchItems(uint32_t number, bool uid, std::string_view items, Wanted& wanted, StringBuffer& response,
                  SocketParams& sp, LogBase& log);
  std::string wholeItems(bool uid) const;  // to ask for
  bool fetchWhole(uint32_t number, bool uid, ImapFetched& message, SocketParams& sp, LogBase& log);
  bool fetchCompleteWithoutAttachments(uint32_t number, bool uid, const std::vector<ImapMsgPart*>& parts,
                                       ImapFetched& message, SocketParams& sp, LogBase& log);

  Ref<Socket2> m_socket;  // may be none
  // Who is not logged in yet has no use for long answers, and may be talking to a stranger.
  bool m_takesLongAnswers = false;
  uint64_t m_received = 0;  // bytes since the last command
  char m_tag[5] = "aaaa";
  DataBuffer m_room;  // for what arrives
  SentSecret m_sentSecret;
  std::string m_idleTag;
  bool m_loginDisabled = false;  // as the greeting said
};

}  // namespace tolvane
