// A session with an FTP server: the control connection with its commands and replies, the data connections, transfers
// and listings. A ClsFtp2 has one, which it uses under its lock and with one call at a time (CommandFrame). Waits lend
// that lock, so scripts can read the records and change the settings below meanwhile.
//
// Paths and names are bytes as the server wants them: toServer() makes them from a script's text, and an FtpEntry has
// them as they came. A method is true only when the server has agreed; m_lastReply tells what it said. After a
// time-out, an abort or a malformed reply the control connection is closed, so no command reads an earlier answer.
#pragma once
#include <atomic>
#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/bytes/secure_data.h"
#include "core/call/io_params.h"
#include "core/lists/text_map.h"
#include "ftp/ftp_entry.h"
#include "io/unfinished_name.h"
#include "net/connection/cls_tls.h"
#include "net/connection/socket2.h"
#include "net/login/sent_secret.h"
#include "net/tls/tls_session_info.h"

namespace tolvane {

class DataSource;
class _qxOutput;

class FtpSecret {  // a password, encrypted while it lies in memory
 public:
  void set(const XString& text);
  void get(XString& out) const;

 private:
  mutable DataBuffer m_key;
  qxSecureString m_value;
};

class _qxFtp2 {
 public:
  explicit _qxFtp2(_clsTls& settings) : m_settings(settings) {}  // proxies, TLS and socket options
  _qxFtp2(const _qxFtp2&) = delete;
  _qxFtp2& operator=(const _qxFtp2&) = delete;
  ~_qxFtp2();

  // ---- settings ----
  XString m_host, m_user, m_account;
  FtpSecret m_password;
  uint32_t m_port = 21;
  struct Security {
    bool ssl = false, authTls = false, authSsl = false;  // TLS from the first byte on; after AUTH TLS or AUTH SSL
    bool operator==(const Security&) const = default;
  };
  Security m_security;
  void setSecurity(const Security& wanted);  // by the script
  const Security& scriptSecurity() const { return m_beforeFix ? *m_beforeFix : m_security; }
  bool m_autoFix = true, m_autoFeat = true, m_autoSyst = true, m_autoOptsUtf8 = true;
  bool m_autoSetUseEpsv = false, m_autoXcrc = false, m_autoGetSize = false;
  bool m_passive = true, m_passiveUseHostAddr = true;
  bool m_useEpsv = false, m_useEpsvIsSet = false;  // the second: by the script
  bool m_allowMlsd = true, m_preferNlst = false;
  uint32_t m_activePortStart = 0, m_activePortEnd = 0;
  std::string m_forcedAddress;  // that is announced to the server
  bool m_bindForcedAddress = false;
  enum Protection : uint8_t { AsControl, Clear, Private } m_dataProtection = AsControl;
  StringBuffer m_commandCharset{"ansi"}, m_listingCharset{"ansi"};
  bool m_commandsAreUtf8 = false, m_listingsAreUtf8 = false;  // this server's, whatever the script wants of others
  std::string m_listPattern = "*";
  XString m_proxyHost, m_proxyUser;  // of an FTP proxy
  FtpSecret m_proxyPassword;
  uint32_t m_proxyPort = 21;
  int32_t m_proxyMethod = 0;
  MaxWait m_readTimeout = MaxWait::ms(60000), m_idleTimeout = MaxWait::ms(60000);
  uint32_t m_crlfMode = 0;
  int64_t m_allocateSize = 0;  // for the next upload
  int64_t m_expectedSize = 0;  // of a download, for the percentage
  int64_t m_nextStart = 0;     // where the next download begins
  bool m_restartNext = false;
  bool m_keepSessionLog = false;
  bool m_limitOldServers = false;  // TLS 1.0 for the data connections to some servers
  std::vector<std::pair<std::string, std::string>> m_certRequirements;

  // ---- records ----
  StringBuffer m_sessionLog;
  FtpReply m_greeting, m_lastReply;
  SentSecret m_sentSecret;
  bool m_isInCall = false;  // scripts may ask something meanwhile
  bool m_connectVerified = false, m_loginVerified = false, m_partialTransfer = false;
  std::atomic<uint64_t> m_bytesReceived{0}, m_bytesSent{0};  // of the current or last transfer; read without the lock
  uint32_t m_downloadRate = 0, m_uploadRate = 0;             // bytes per second of the last one
  struct Features {
    bool utf8 = false, mlst = false, mfmt = false, mdtm = false, size = false, epsv = false, xcrc = false,
         modeZ = false;
  } m_features;

  // ---- the connection: ftp_control.cpp ----
  bool connect(SocketParams& sp, LogBase& log);  // up to TLS, without the login
  bool convertToTls(const char* command, SocketParams& sp, LogBase& log);
  bool clearControl(SocketParams& sp, LogBase& log);
  void disconnect(SocketParams& sp, LogBase& log);
  void closeQuietly();  // at once, without a word
  bool isConnected();
  const Ref<Socket2>& connection() const { return m_control; }

  // Sends one line, and reads the reply that ends the command. True: there is one, whatever it says.
  bool command(std::string_view line, SocketParams& sp, LogBase& log);
  bool accepted(std::string_view line, SocketParams& sp, LogBase& log);     // the reply is 2xx
  bool scriptCommand(const XString& line, SocketParams& sp, LogBase& log);  // that may change anything
  bool keepAlive(SocketParams& sp, LogBase& log);                           // NOOP, when nothing was said for a while
  bool toServer(std::string_view text, std::string& out, LogBase& log);
  // A name of the listing means the file that is listed, whatever charset it is in.
  bool pathToServer(std::string_view path, std::string& out, SocketParams& sp, LogBase& log);
  static bool isOneLine(std::string_view line, LogBase& log);
  std::string_view commandCharset() const { return m_commandsAreUtf8 ? "utf-8" : m_commandCharset.view(); }
  std::string_view listingCharset() const { return m_listingsAreUtf8 ? "utf-8" : m_listingCharset.view(); }
  uint32_t commandCodePage() const;
  void forgetState();
  void logFailure(const SocketParams& sp, LogBase& log) const;  // of one file among many, whose own log was left out

  // ---- logins: ftp_login.cpp ----
  bool login(SocketParams& sp, LogBase& log);  // and what comes after it

  // ---- transfers: ftp_transfer.cpp ----
  // Called once the server has begun to send; null fails.
  using OpenSink = std::function<_qxOutput*(const DataSource& from, LogBase&)>;
  // The size is that of the whole file, if it is known.
  bool download(std::string_view path, int64_t start, const OpenSink& open, SocketParams& sp, LogBase& log,
                int64_t size = -1);
  // The local file is touched when all has come. What came before a failure stays beside it for `RestartNext`, unless
  // it is one of many.
  struct ToFile {
    bool isOneOfMany = false;
    int64_t listedSize = -1;           // -1: nobody told
    int64_t time = FtpEntry::kNoTime;  // that the local file gets
  };
  bool downloadToFile(std::string_view path, const XString& localPath, const ToFile& how, SocketParams& sp,
                      LogBase& log);
  bool downloadToMemory(std::string_view path, DataBuffer& out, SocketParams& sp, LogBase& log);
  struct Upload {
    bool append = false;
    bool binary = false;         // whatever the type is
    int64_t size = 0;            // for the percentage
    bool keepsProgress = false;  // which is that of more than this file
    uint64_t sentBefore = 0;     // by the same call, and told with it
  };
  bool upload(std::string_view path, DataSource& source, const Upload& how, SocketParams& sp, LogBase& log);
  // Goes on where an earlier upload has stopped, if that was asked for.
  bool uploadFile(const XString& localPath, std::string_view path, Upload how, SocketParams& sp, LogBase& log);
  // A file of a tree: it gets its name when it is whole, with the time of the local one.
  bool uploadListed(const XString& localPath, std::string_view name, const FtpEntry* there, SocketParams& sp,
                    LogBase& log);
  // Whether an entry is what an upload of that file has left, or is still at work on.
  static bool isRestOf(std::string_view name, std::string_view entry);
  // Whether the file there, which has so many bytes, is the beginning of the local one, by its end. Where nobody may read
  // it, its size has to do. Nothing: the reading broke off.
  std::optional<bool> isPartOf(const char* localPath, std::string_view path, int64_t size, SocketParams& sp,
                               LogBase& log);
  bool setType(char type, SocketParams& sp, LogBase& log);  // 'A' or 'I', and remembers it for later transfers
  bool setModeZ(SocketParams& sp, LogBase& log);            // all data is compressed from now on
  bool getSize(std::string_view path, int64_t& size, SocketParams& sp, LogBase& log);
  bool getModified(std::string_view path, int64_t& time, SocketParams& sp, LogBase& log);
  bool hasWhole(std::string_view path, int64_t size, SocketParams& sp, LogBase& log);  // or the server can't tell
  bool setModified(std::string_view path, int64_t time, SocketParams& sp, LogBase& log);
  // What becomes of a file that we send. The server is asked once, with an empty one.
  struct Habits {
    bool isKnown = false;
    bool renames = false;    // it lets us rename what we have sent
    int64_t clockAhead = 0;  // of UTC, in seconds, as MDTM tells and takes it
    std::string owner{}, group{}, permissions{};
  };
  const Habits& habits(SocketParams& sp, LogBase& log);
  int64_t clockAhead() const { return m_habits.clockAhead; }

  // ---- directories: ftp_listing.cpp ----
  bool currentDir(std::string& path, SocketParams& sp, LogBase& log);
  bool changeDir(std::string_view path, SocketParams& sp, LogBase& log);
  // Whether CWD leads there. The session stands where it stood before, or is closed.
  bool isDirectory(std::string_view path, bool& answer, SocketParams& sp, LogBase& log);
  // Of an entry of the current directory: also behind a link. The listing keeps the answer.
  bool leadsToDirectory(const FtpEntry& entry, SocketParams& sp, LogBase& log);
  // A server may tell that it lists only a part. That is a failure for whoever doesn't ask.
  bool receiveText(std::string_view command, DataBuffer& out, SocketParams& sp, LogBase& log, bool* isCut = nullptr);
  // Trees have the names that begin with a dot. For a deletion also the links that lead nowhere.
  enum class For : uint8_t { Reading, Tree, Deletion };
  bool fetchEntries(FtpListing& out, For purpose, SocketParams& sp, LogBase& log);  // perhaps cut by the server
  bool fetchAll(FtpListing& out, SocketParams& sp, LogBase& log);
  bool loadListing(SocketParams& sp, LogBase& log);  // the one that questions by index ask, fetched once
  FtpEntry* entryAt(int32_t index);
  const FtpEntry* entryNamed(std::string_view name);  // null also after a change
  const FtpEntry* fileNamed(std::string_view name);   // null also for a link, of which a listing tells other things
  const FtpEntry* listedAs(std::string_view name);
  int32_t listingSize() const { return int32_t(m_listing.entries.size()); }
  void dropListing();
  void markListingChanged() { m_listingChanged = true; }
  uint32_t listingCodePage() const;

 private:
  struct Transfer;

  bool doublesFF(SocketParams& sp, LogBase& log);
  bool learnHabits(SocketParams& sp, LogBase& log);
  bool hasName(std::string_view name, SocketParams& sp, LogBase& log);
  bool canStandIn(const FtpEntry& there) const;
  std::string timeCommand(std::string_view path, int64_t time) const;
  bool renameTo(std::string_view from, std::string_view to, SocketParams& sp, LogBase& log);
  bool receiveTextOnce(std::string_view command, DataBuffer& out, bool& endsOddly, SocketParams& sp, LogBase& log);
  void record(std::string_view text);
  bool appendLine(std::string_view line, DataBuffer& bytes, SocketParams& sp, LogBase& log);
  bool send(std::initializer_list<std::string_view> lines, SocketParams& sp, LogBase& log);
  bool takesSeveralLines() const;
  bool readReply(MaxWait maxWait, SocketParams& sp, LogBase& log);
  bool readFinalReply(MaxWait maxWait, SocketParams& sp, LogBase& log);
  bool dropUnaskedReplies(SocketParams& sp, LogBase& log);
  void fixSettings(LogBase& log);
  bool usesFtpProxy() const { return m_proxyMethod != 0 && !m_proxyHost.isEmpty(); }
  void applyCertRequirements(Socket2& connection) const;

  bool sendSecret(const char* verb, const XString& secret, SocketParams& sp, LogBase& log);
  bool logInAs(std::string_view user, const XString& password, const XString& account, SocketParams& sp, LogBase& log);
  bool logInThroughProxy(const XString& password, SocketParams& sp, LogBase& log);
  void askFeatures(SocketParams& sp, LogBase& log);

  // ftp_data.cpp
  bool protect(SocketParams& sp, LogBase& log);
  bool sendType(char type, SocketParams& sp, LogBase& log);
  bool connectPassive(Transfer& transfer, SocketParams& sp, LogBase& log);
  bool listenActive(Transfer& transfer, SocketParams& sp, LogBase& log);
  bool acceptActive(Transfer& transfer, SocketParams& sp, LogBase& log);
  bool secureData(Transfer& transfer, SocketParams& sp, LogBase& log);
  bool beginTransfer(Transfer& transfer, std::string_view line, char type, int64_t start, SocketParams& sp,
                     LogBase& log);
  bool endTransfer(Transfer& transfer, bool moved, SocketParams& sp, LogBase& log);
  // ftp_transfer.cpp
  bool receiveAll(Transfer& transfer, _qxOutput& out, SocketParams& sp, LogBase& log);
  bool hasReceivedAll(const Transfer& transfer, std::string_view path, int64_t start, int64_t size, SocketParams& sp,
                      LogBase& log);
  bool sendAll(Transfer& transfer, DataSource& source, uint64_t size, SocketParams& sp, LogBase& log);
  bool checkCrc(std::string_view path, uint32_t crc, SocketParams& sp, LogBase& log);

  _clsTls& m_settings;
  Ref<Socket2> m_control;  // may be none
  TlsSessionInfo m_tlsSession;
  bool m_hadTls = false;  // the control connection, when the session began
  bool m_isIpv6 = false;
  bool m_modeZ = false;
  enum : uint8_t { Unknown, Missing, Proper } m_tlsEnding = Unknown;  // of the server's data connections
  bool m_endsListingsOddly = false;                                   // each time
  std::string m_system;                                               // as SYST tells it
  std::optional<bool> m_doublesFF;  // this byte begins an order of another protocol, unless it comes twice
  std::optional<Security> m_beforeFix;
  Habits m_habits;
  const std::string m_mark = newMark();
  char m_wantedType = 'I';
  char m_type = 0;        // that the server has accepted last
  char m_protection = 0;  // likewise 'P' or 'C'; 0: not known
  int64_t m_lastCommandMs = 0;

  FtpListing m_listing;
  bool m_listingLoaded = false, m_listingChanged = false;
  TextMap<size_t, std::string_view> m_names;  // of the listing, made by the first question
};

}  // namespace tolvane
