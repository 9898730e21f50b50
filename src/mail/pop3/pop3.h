// The POP3 client of a MailMan: its settings, and one session that lasts from call to call. A session is used again as
// long as it belongs to the same mailbox and is as safe as the settings ask for.
//
//   Pop3 pop3(tlsSettings);
//   pop3.m_host = "mail.example.com";
//   if (!pop3.ensureTransactionState(sp, log)) return false;
//   const int32_t number = pop3.findUidl(uidl, sp, log);
//   if (number > 0) pop3.fetchSingleMime(number, mime, sp, log);
//
// A command that is not answered in time and in form ends the session, without QUIT, so that no command reads the
// answer to an earlier one and the server deletes nothing. Numbers of messages count for one session only. Passwords
// stand in no log.
//
// Used with the lock of its owner, which is free while the session waits for the server.
#pragma once
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "core/bytes/secure_data.h"
#include "core/lists/text_map.h"
#include "core/log/session_log.h"
#include "core/string/xstring.h"
#include "net/connection/socket2.h"
#include "net/login/sent_secret.h"

namespace tolvane {

class ClsEmail;
class SystemCerts;
class _clsTls;

class Pop3 {
 public:
  explicit Pop3(_clsTls& settings) : m_settings(settings) {}  // proxies, TLS and socket options
  Pop3(const Pop3&) = delete;
  Pop3& operator=(const Pop3&) = delete;

  // ---- settings ----
  std::string m_host;
  uint32_t m_port = 110;
  bool m_ssl = false;   // TLS from the first byte on
  bool m_stls = false;  // TLS before the login, or no session
  bool m_useApop = false;
  bool m_useSpa = false;  // logs in with NTLM
  XString m_userName;
  MaxWait m_readTimeout = MaxWait::ms(30000);
  std::string m_receivedMailLog;  // a file that gets all that passes, but for the password
  void setPassword(const XString& password);
  void getPassword(XString& out) const;

  // ---- outcomes ----
  StringBuffer m_sessionLog;

  // ---- the session: pop3_session.cpp ----
  bool pop3OpenConnection(SocketParams& sp, LogBase& log);  // up to the login
  bool pop3Authenticate(SocketParams& sp, LogBase& log);
  bool ensureTransactionState(SocketParams& sp, LogBase& log);  // both, unless there is a session
  bool isInTransaction() const { return m_inTransaction; }
  bool isConnected(LogBase& log) const;
  bool isSameMailbox() const;  // as that which the settings name now
  uint32_t getSessionId() const { return m_inTransaction ? m_numLogins : 0; }
  // What is marked for deletion outlives a session that the server or a failure has ended: the next one marks it again,
  // or fails. QUIT makes it true.
  bool hasDeletions() const { return !m_marked.uidls.empty() || m_marked.hasUnnamed; }
  void forgetDeletions() { m_marked = {}; }
  std::string account() const;  // whose mailbox the settings name
  bool sendNoop(SocketParams& sp, LogBase& log);
  bool sendRset(SocketParams& sp, LogBase& log);
  bool sendRawCommand(std::string_view command, std::string& reply, SocketParams& sp, LogBase& log);
  bool sendQuit(SocketParams& sp, LogBase& log);  // the server deletes what is marked. Closes in any case
  void closePopConnection(LogBase& log);          // without QUIT; an SSH connection below it stays

  // Runs through an SSH connection from now on. False for none.
  const Ref<Socket2>& getConnection() const { return m_connection; }

  // ---- the mailbox: pop3_mailbox.cpp. What the server has listed counts until the session ends. ----
  bool sendStat(SocketParams& sp, LogBase& log);
  bool ensureStat(SocketParams& sp, LogBase& log) { return hasStat() || sendStat(sp, log); }
  bool hasStat() const { return m_mailbox.count >= 0; }
  int32_t getCount() const { return m_mailbox.count; }  // -1: unknown
  int64_t getTotalSize() const { return m_mailbox.totalSize; }

  bool ensureSizes(SocketParams& sp, LogBase& log);  // of all messages
  bool hasAllSizes() const { return m_mailbox.hasAllSizes; }
  std::vector<int32_t> getNumbers() const;  // of those listed, in order, but for those that are marked for deletion
  int64_t getSize(int32_t number) const;    // -1: not listed
  bool ensureSize(int32_t number, SocketParams& sp, LogBase& log);

  bool listUidls(SocketParams& sp, LogBase& log, std::string* lines = nullptr);
  bool ensureUidls(SocketParams& sp, LogBase& log) { return !needsUidls() || listUidls(sp, log); }
  bool needsUidls() const { return !m_mailbox.hasAllUidls && !m_mailbox.noUidls; }
  bool hasNoUidls() const { return m_mailbox.noUidls; }  // the server doesn't know them
  std::string_view getUidl(int32_t number) const;        // empty: not listed
  bool ensureUidl(int32_t number, SocketParams& sp, LogBase& log);
  int32_t lookupUidl(const std::string& uidl) const;                          // the number of its message, or -1
  int32_t findUidl(const std::string& uidl, SocketParams& sp, LogBase& log);  // the same, after a new list if need be

  bool markForDelete(int32_t number, SocketParams& sp, LogBase& log);
  // The same for many, at once if the server takes that. False: not all of them are marked.
  bool markForDelete(std::span<const int32_t> numbers, SocketParams& sp, LogBase& log);
  bool isMarked(int32_t number) const { return m_mailbox.deleted.contains(number); }

  // ---- messages: pop3_fetch.cpp ----
  using BodyLines = std::optional<int32_t>;  // to come with a header, at least one
  static constexpr std::nullopt_t kWhole = std::nullopt;
  // Asks for the first of these messages together, if the server takes that. They wait here for the functions below.
  // The result is how many they are, or 1. A message that was refused is asked for again when its turn comes.
  size_t fetchAhead(std::span<const int32_t> numbers, BodyLines lines, SocketParams& sp, LogBase& log);
  bool fetchSingleMime(int32_t number, DataBuffer& mime, SocketParams& sp, LogBase& log);
  // Null when there is no such message. `certs` serve to unwrap signed and encrypted ones, if that is wanted.
  Ref<ClsEmail> fetchSingleFull(int32_t number, bool unwrap, SystemCerts& certs, SocketParams& sp, LogBase& log);
  Ref<ClsEmail> fetchSingleHeader(int32_t number, int32_t numBodyLines, SocketParams& sp, LogBase& log);

  uint32_t m_unitsPerCommand = 0;  // of progress, with its reply
  int64_t m_freshUntil = 0;        // in monotonicMs: what the session doesn't list till then is gone

 private:
  struct Mailbox {
    int32_t count = -1;
    int64_t totalSize = 0;
    bool hasAllSizes = false, hasAllUidls = false, noUidls = false, knowsTop = false;
    uint32_t numSizeQuestions = 0, numUidlQuestions = 0;  // for single messages
    std::unordered_map<int32_t, int64_t> sizes;
    std::unordered_map<int32_t, std::string> uidls;
    TextMap<int32_t> numbers;  // by UIDL
    std::unordered_set<int32_t> deleted;
    TextMap<DataBuffer> fetched;  // ahead, by the command that asked for it
  };
  struct Marked {
    std::string account;
    std::unordered_set<std::string> uidls;
    bool hasUnnamed = false;  // some have no UIDL, or nobody has asked for it
  };
  enum Direction : uint8_t { kNone, kSending, kReceived };

  // ---- commands and replies: pop3_reply.cpp. Whatever leaves the two sides out of step closes the connection. ----
  enum class Expect : uint8_t { Ok, Challenge };  // the latter: or a question of a login
  bool readReply(std::string& reply, SocketParams& sp, LogBase& log, Expect expect = Expect::Ok);
  bool sendBytes(std::string_view bytes, std::string_view shown, SocketParams& sp, LogBase& log);
  bool sendCommand(std::string_view line, SocketParams& sp, LogBase& log);  // without its line end
  // Several commands without secrets at once, each with its reply. Of too many, both sides could wait for the other one
  // to read. For fewer than kWorthAsking it isn't worth the question whether the server takes them.
  static constexpr size_t kMostTogether = 100, kWorthAsking = 4;
  bool takesManyCommands(SocketParams& sp, LogBase& log);
  bool sendTogether(std::span<const std::string> lines, SocketParams& sp, LogBase& log);
  bool ask(std::string_view line, std::string& reply, SocketParams& sp, LogBase& log, Expect expect = Expect::Ok);
  // The lines behind a positive reply, up to the dot that ends them. A message is about as long as was said.
  bool readLines(DataBuffer& out, SocketParams& sp, LogBase& log);
  bool readMessage(DataBuffer& out, int64_t expectedSize, SocketParams& sp, LogBase& log);
  bool readToDot(DataBuffer& out, uint32_t maxSize, int64_t expectedSize, SocketParams& sp, LogBase& log);
  bool endsWithBareDot(std::string_view text, int64_t expectedSize, SocketParams& sp, LogBase& log);
  bool loseStep(const char* why, LogBase& log);
  void noteLine(const char* tag, std::string_view line, const SocketParams& sp, LogBase& log);
  void noteTalk(const char* mark, std::string_view text);  // in the session log
  void record(Direction direction, std::string_view bytes);

  bool startTls(const std::string& host, SocketParams& sp, LogBase& log);
  bool isAsSafeAsWanted() const;
  void noteMarked(int32_t number);
  void noteReset();
  bool markAgain(bool wasTold, SocketParams& sp, LogBase& log);
  std::string server() const;
  std::string userName() const;
  bool loginWithPassword(SocketParams& sp, LogBase& log);
  std::string apopTimestamp() const;
  bool authNtlm(SocketParams& sp, LogBase& log);

  bool retrOrTop(int32_t number, BodyLines lines, DataBuffer& out, SocketParams& sp, LogBase& log);
  bool readFetched(int64_t expectedSize, DataBuffer& out, SocketParams& sp, LogBase& log);
  Ref<ClsEmail> rawMimeToEmail(int32_t number, bool headerOnly, const DataBuffer& data, bool unwrap, SystemCerts& certs,
                               SocketParams& sp, LogBase& log);

  _clsTls& m_settings;
  mutable DataBuffer m_passwordKey;
  qxSecureString m_password;

  Ref<Socket2> m_connection;
  std::string m_greeting, m_loginReply;
  std::string m_sessionServer, m_sessionUser;  // that the session belongs to
  uint32_t m_numLogins = 0;
  bool m_inTransaction = false;
  std::optional<bool> m_takesManyCommands;  // the server, if it was asked
  bool m_loginIsAsked = false;              // by the last reply: the next line is a secret
  SentSecret m_sentSecret;
  Mailbox m_mailbox;
  Marked m_marked;
  Direction m_lastRecorded = kNone;
};

}  // namespace tolvane
