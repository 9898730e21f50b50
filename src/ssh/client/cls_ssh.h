// The public class Ssh: runs commands, shells and subsystems on a server, over channels of one connection. Any thread
// may call it: several calls can wait for their channels at once, and AbortCurrent, Connect or Disconnect end them.
//
// Sockets, mail clients, SFTP and SCP run through this connection as well (getSshTransport).
//
// What comes for a channel waits in its two buffers, ordinary data and errors apart, until the script takes it. A
// channel leaves the list when the server has closed it and nothing is left to take. How it ended is known until
// ChannelRelease or the next connect. All of this works on after the connection is lost.
#pragma once
#include <functional>
#include <map>
#include <optional>
#include <set>
#include <string>

#include "core/object/ref.h"
#include "net/connection/cls_tcp.h"
#include "ssh/transport/transport.h"

namespace tolvane {

class ClsSecureString;
class ClsSshKey;
class ClsStringArray;
class SshLogin;

/// Commands and shells on a server over SSH, and tunnels for other classes. `QuickCommand` runs a command; the
/// `Channel...` methods do it step by step.
/// - `Connect` ends before any login: compare `HostKeyFingerprint` with the one you know first. There is no list of
///   known hosts.
/// - `ChannelRead` and its like take data in, and `GetReceivedText` and its like give it to you. Once the server has
///   closed a channel and you have taken all, the channel leaves the list; its exit status can be asked for until
///   `ChannelRelease`.
/// - Tasks can wait on many channels of one object at once. `Connect`, `Disconnect` and `AbortCurrent` end all of its
///   waits.
class ClsSsh : public _clsTcp {
 public:
  ClsSsh();
  static ClsSsh* createNew();  // null when memory runs out
  TaskPlan planTask(std::string_view method, int32_t number) override;
  ~ClsSsh() override;
  void releaseResources() override;

  // ---- properties ----

  /// Why the last login failed: 0 it did not, 1 no connection, 2 unusable key, 3 no method that the server accepts, 4
  /// unexpected answer, 5 refused, 6 logged in already, 7 the password must be changed.
  int32_t get_AuthFailReason() { return read(m_authFailReason); }
  /// `ChannelSendString` sends `^C` as the key Control-C.
  bool get_CaretControl() { return read(m_caretControl); }
  void put_CaretControl(bool on) { write(m_caretControl, on); }
  /// The server's code for refusing the last channel.
  int32_t get_ChannelOpenFailCode() { return int32_t(read(m_openFailure.code)); }
  /// The server's words for refusing the last channel.
  void get_ChannelOpenFailReason(XString& out);
  /// What the client calls itself, beginning with `SSH-2.0-`.
  void get_ClientIdentifier(XString& out) { read(m_clientIdentifier, out); }
  void put_ClientIdentifier(const XString& line) { write(m_clientIdentifier, line); }
  /// The code of the server's last goodbye.
  int32_t get_DisconnectCode();
  /// The reason in the server's last goodbye.
  void get_DisconnectReason(XString& out);
  /// Compresses what is sent and received, as at first. It makes fast networks slower.
  bool get_EnableCompression() { return read(m_compression); }
  void put_EnableCompression(bool on) { write(m_compression, on); }
  /// The only cipher to use, such as `aes256-ctr`; empty: any.
  void get_ForceCipher(XString& out) { read(m_forceCipher, out); }
  void put_ForceCipher(const XString& names) { write(m_forceCipher, names); }
  /// The kind of host key to prefer: `RSA` or `DSS`.
  void get_HostKeyAlg(XString& out);
  void put_HostKeyAlg(const XString& name);  // "RSA" or "DSS"
  /// The fingerprint of the server's key. Compare it before you log in: nobody else does. `ssh-rsa 3072 85:40:...` has
  /// the MD5 that `ssh-keygen -l -E md5` shows on the server. For `ssh-ed25519` it is another one, of the last 32 bytes
  /// of the public key.
  void get_HostKeyFingerprint(XString& out);
  /// Milliseconds without a byte after which a wait gives up, 30000 at first; 0: it waits for hours.
  int32_t get_IdleTimeoutMs() { return read(m_idleTimeout).forScript(); }
  void put_IdleTimeoutMs(int32_t ms);
  /// The most milliseconds that one reading call takes; 0: no limit.
  int32_t get_ReadTimeoutMs() { return read(m_readTimeout).forScript(); }
  void put_ReadTimeoutMs(int32_t ms);
  /// Whether there is a connection.
  bool get_IsConnected();
  /// Keeps the steps of the protocol in `SessionLog`.
  bool get_KeepSessionLog() { return read(m_keepSessionLog); }
  void put_KeepSessionLog(bool on);
  /// The steps of the protocol, if `KeepSessionLog` is on.
  void get_SessionLog(XString& out);
  /// The largest packet that the server may send. Until you set it, servers may send 32768 bytes at once, since small
  /// packets are slow.
  int32_t get_MaxPacketSize() { return read(m_maxPacketSize).value_or(8192); }
  void put_MaxPacketSize(int32_t bytes) { write(m_maxPacketSize, bytes); }
  /// The number of channels.
  int32_t get_NumOpenChannels();
  /// Whether the server wants a new password.
  bool get_PasswordChangeRequested() { return read(m_passwordChangeRequested); }
  /// The charset of commands, UTF-8 at first.
  void get_ReqExecCharset(XString& out) { read(m_reqExecCharset, out); }
  void put_ReqExecCharset(const XString& charset) { write(m_reqExecCharset, charset); }
  /// What the server calls itself.
  void get_ServerIdentifier(XString& out) { read(m_serverIdentifier, out); }
  /// What commands print as errors comes among the rest, as at first. Set it before a command starts.
  bool get_StderrToStdout() { return read(m_stderrToStdout); }
  void put_StderrToStdout(bool on);
  /// Takes colours and the like out of received text, as at first.
  bool get_StripColorCodes() { return read(m_stripColorCodes); }
  void put_StripColorCodes(bool on) { write(m_stripColorCodes, on); }
  /// What the server says before the login.
  void get_UserAuthBanner(XString& out) { read(m_userAuthBanner, out); }
  void put_UserAuthBanner(const XString& text) { write(m_userAuthBanner, text); }
  void put_SoRcvBuf(int32_t bytes) override;
  void put_SoSndBuf(int32_t bytes) override;

  // ---- connection and login ----

  /// Connects to a server. Log in next.
  bool Connect(const XString& host, int32_t port, ProgressEvent* events);
  /// Connects to a server through another one.
  bool ConnectThroughSsh(ClsSsh* ssh, const XString& host, int32_t port, ProgressEvent* events);
  /// Closes the connection, also for those who run through it.
  void Disconnect();
  /// Whether there is still a connection.
  bool CheckConnection();
  /// Sends a packet without meaning, so that the connection stays open.
  bool SendIgnore(ProgressEvent* events);
  /// Makes new keys for the connection.
  bool ReKey(ProgressEvent* events);

  /// Logs in with a password.
  bool AuthenticatePw(const XString& login, const XString& password, ProgressEvent* events);
  /// Logs in with a key.
  bool AuthenticatePk(const XString& login, ClsSshKey* key, ProgressEvent* events);
  /// Logs in to servers that want both a password and a key.
  bool AuthenticatePwPk(const XString& login, const XString& password, ClsSshKey* key, ProgressEvent* events);
  /// Logs in with `SecureString` objects.
  bool AuthenticateSecPw(ClsSecureString* login, ClsSecureString* password, ProgressEvent* events);
  /// Logs in with a password and a key, from `SecureString` objects.
  bool AuthenticateSecPwPk(ClsSecureString* login, ClsSecureString* password, ClsSshKey* key, ProgressEvent* events);
  /// Begins a login with questions, and gives the first ones as XML; `<userauth result="success"/>`: logged in.
  bool StartKeyboardAuth(const XString& login, XString& out, ProgressEvent* events);
  /// Answers a question of the server, and gives the next one.
  bool ContinueKeyboardAuth(const XString& response, XString& out, ProgressEvent* events);

  // ---- channels: opening, requests, sending ----

  /// Opens a channel for a command or a shell and gives its number, or -1.
  int32_t OpenSessionChannel(ProgressEvent* events);
  /// Opens a channel to a host that the server connects to, and gives its number, or -1.
  int32_t OpenDirectTcpIpChannel(const XString& host, int32_t port, ProgressEvent* events);
  /// Opens a channel of another type and gives its number, or -1.
  int32_t OpenCustomChannel(const XString& type, ProgressEvent* events);

  /// Starts a command on a channel.
  bool SendReqExec(int32_t channel, const XString& command, ProgressEvent* events);
  /// Starts a shell on a channel.
  bool SendReqShell(int32_t channel, ProgressEvent* events);
  /// Starts a service of the server, such as `sftp`.
  bool SendReqSubsystem(int32_t channel, const XString& name, ProgressEvent* events);
  /// Sets a variable for the command. Servers allow only a few.
  bool SendReqSetEnv(int32_t channel, const XString& name, const XString& value, ProgressEvent* events);
  /// Asks for a terminal, such as `xterm`, before a shell or command starts.
  bool SendReqPty(int32_t channel, const XString& type, int32_t cols, int32_t rows, int32_t pixelWidth,
                  int32_t pixelHeight, ProgressEvent* events);
  /// Asks for X11. Nothing here can show windows.
  bool SendReqX11Forwarding(int32_t channel, bool single, const XString& protocol, const XString& cookie,
                            int32_t screen, ProgressEvent* events);
  /// Sends a signal, such as `TERM`, to the command.
  bool SendReqSignal(int32_t channel, const XString& name, ProgressEvent* events);
  /// Tells the terminal its new size.
  bool SendReqWindowChange(int32_t channel, int32_t cols, int32_t rows, int32_t pixelWidth, int32_t pixelHeight,
                           ProgressEvent* events);
  /// Always false: only servers send this.
  bool SendReqXonXoff(int32_t channel, bool clientCanDo, ProgressEvent* events);
  /// A mode, such as `ECHO`, for the terminals of `SendReqPty`.
  bool SetTtyMode(const XString& name, int32_t value);
  /// Forgets the modes of `SetTtyMode`.
  void ClearTtyModes();

  /// Sends bytes, such as input for a command.
  bool ChannelSendData(int32_t channel, const DataBuffer& bytes, ProgressEvent* events);
  /// Sends text, in the given charset. A shell needs a line end after each command.
  bool ChannelSendString(int32_t channel, const XString& text, const XString& charset, ProgressEvent* events);
  /// Tells the command that its input has ended.
  bool ChannelSendEof(int32_t channel, ProgressEvent* events);
  /// Closes a channel.
  bool ChannelSendClose(int32_t channel, ProgressEvent* events);

  // ---- channels: receiving ----

  /// Waits for data and gives the number of bytes; 0: the end; -1: failure. `GetReceivedText` gives them to you.
  int32_t ChannelRead(int32_t channel, ProgressEvent* events);
  /// Reads until nothing comes for so many milliseconds, and gives the number of bytes; -2: nothing came.
  int32_t ChannelReadAndPoll(int32_t channel, int32_t pollMs, ProgressEvent* events);
  /// The same as `ChannelReadAndPoll`, but stops after so many bytes.
  int32_t ChannelReadAndPoll2(int32_t channel, int32_t pollMs, int32_t maxBytes, ProgressEvent* events);
  /// How many bytes a channel has for you. It waits up to so many milliseconds for some; then -2, or 0 at the end.
  int32_t ChannelPoll(int32_t channel, int32_t maxWaitMs, ProgressEvent* events);
  /// Reads until the server closes the channel.
  bool ChannelReceiveToClose(int32_t channel, ProgressEvent* events);
  /// Reads until a text has come, which stays there: take it with `GetReceivedTextS`.
  bool ChannelReceiveUntilMatch(int32_t channel, const XString& text, const XString& charset, bool caseSensitive,
                                ProgressEvent* events);
  /// Reads until one of several texts has come.
  bool ChannelReceiveUntilMatchN(int32_t channel, ClsStringArray* texts, const XString& charset, bool caseSensitive,
                                 ProgressEvent* events);
  /// The number of a channel that has news; -1: none within that time; -2: failure.
  int32_t WaitForChannelMessage(int32_t maxWaitMs, ProgressEvent* events);

  /// Takes the bytes that were read.
  bool GetReceivedData(int32_t channel, DataBuffer& out);
  /// Takes at most so many of the bytes that were read.
  bool GetReceivedDataN(int32_t channel, int32_t maxBytes, DataBuffer& out);
  /// Takes the text that was read, in the given charset.
  bool GetReceivedText(int32_t channel, const XString& charset, XString& out);
  /// Takes the text up to and with `last`. It is empty while that has not come.
  bool GetReceivedTextS(int32_t channel, const XString& last, const XString& charset, XString& out);
  /// Takes what the command has printed as errors, if `StderrToStdout` is off.
  bool GetReceivedStderr(int32_t channel, DataBuffer& out);
  /// The same as `GetReceivedStderr`, as text.
  bool GetReceivedStderrText(int32_t channel, const XString& charset, XString& out);
  /// The text that was read, without taking it.
  bool PeekReceivedText(int32_t channel, const XString& charset, XString& out);
  /// How many bytes were read and not taken.
  int32_t GetReceivedNumBytes(int32_t channel);

  /// Whether a channel is in the list.
  bool ChannelIsOpen(int32_t channel);
  /// Whether the server has said that no more data comes.
  bool ChannelReceivedEof(int32_t channel);
  /// Whether the server has closed the channel.
  bool ChannelReceivedClose(int32_t channel);
  /// Whether the command has ended with a status.
  bool ChannelReceivedExitStatus(int32_t channel);
  /// The status with which the command has ended; 0 also while it runs, -1 when it ended without one.
  int32_t GetChannelExitStatus(int32_t channel);
  /// The number of a channel by its index in the list; -1 when there is none.
  int32_t GetChannelNumber(int32_t index);
  /// The type of a channel by its index in the list.
  bool GetChannelType(int32_t index, XString& out);
  /// Forgets a channel with all that is known about it. A command that still runs is told to end.
  void ChannelRelease(int32_t channel);

  // ---- whole commands ----

  /// Runs a command and gives what it prints.
  bool QuickCommand(const XString& command, const XString& charset, XString& out, ProgressEvent* events);
  /// Starts a command and gives its channel, or -1. Many can run at once: see `QuickCmdCheck`.
  int32_t QuickCmdSend(const XString& command, ProgressEvent* events);
  /// The channel of a `QuickCmdSend` command that has ended; -1: none within that time; -2: failure.
  int32_t QuickCmdCheck(int32_t maxWaitMs, ProgressEvent* events);
  /// Starts a shell and gives its channel, or -1.
  int32_t QuickShell(ProgressEvent* events);

  // ---- for other classes. These take the lock and have no log of their own ----

  Ref<SshTransport> getSshTransport();  // while it is connected

  int32_t openSessionChannel(SocketParams& sp, LogBase& log);
  bool sendReqExec(int32_t channel, const XString& command, SocketParams& sp, LogBase& log);
  bool channelSendData(int32_t channel, const void* data, uint32_t n, SocketParams& sp, LogBase& log);
  int32_t channelRead(int32_t channel, SocketParams& sp, LogBase& log);  // as ChannelRead
  // Exactly n bytes of ordinary data. What comes behind them stays.
  bool channelReceiveToClose(int32_t channel, SocketParams& sp, LogBase& log);
  bool channelSendClose(int32_t channel, SocketParams& sp, LogBase& log);
  void dropChannel(int32_t channel);  // as ChannelRelease. The others never take a channel from the list
  void logServerVersion(LogBase& log);

 private:
  // A channel of the list. What has come for it lies in the transport; here is what the script knows of that.
  struct Channel {
    std::string type;
    uint64_t numTaken = 0;  // bytes
    uint64_t numRead = 0;   // that ChannelRead and its like have counted
    uint64_t numTold = 0;   // that WaitForChannelMessage has told of
    int flagsTold = 0;
  };
  static constexpr int32_t kNoExitStatus = -1;
  struct End {
    bool receivedEof = false, receivedClose = false, hasExitStatus = false;
    int32_t exitStatus = kNoExitStatus;
  };
  struct Limits {
    MaxWait silence, total;
  };
  using Condition = std::function<bool(SshChannel&, Channel&)>;
  using OpenConnection = std::function<bool(SshTransport&)>;

  Limits limits();
  static uint64_t numArrived(const SshChannel& channel, const Channel& own);
  End endOf(const SshChannel& channel);
  void endCommand(int32_t number, LogBase& log);
  Channel* find(int32_t number);
  bool isEnded(int32_t number) const { return m_ended.contains(uint32_t(number)); }
  bool isInList(int32_t number, const char* otherwise, LogBase& log);
  End getEnd(int32_t number, LogBase& log);

  Ref<SshTransport> getConnected(LogBase& log);
  void lose(SshTransport* transport, LogBase& log);
  void forgetConnection();
  bool connect(const OpenConnection& open, LogBase& log);
  bool logIn(const SshLogin& login, SocketParams& sp, LogBase& log);
  bool endLogin(bool ok, SshTransport& transport, LogBase& log);
  bool goOnWithKeyboard(bool ok, const SshPrompts& prompts, SshTransport& transport, XString& out, LogBase& log);

  int32_t openChannel(std::unique_ptr<SshChannel> channel, SocketParams& sp, LogBase& log);
  bool sendRequest(int32_t channel, const char* name, const DataBuffer& payload, bool wantReply, SocketParams& sp,
                   LogBase& log);
  bool sendPty(int32_t channel, const XString& type, const uint32_t (&sizes)[4], SocketParams& sp, LogBase& log);
  bool getExecPayload(const XString& command, DataBuffer& payload, LogBase& log);

  // Waits until the condition holds for a channel of the list.
  bool waitFor(int32_t channel, const Condition& condition, Limits limits, SocketParams& sp, LogBase& log);
  // The number of the channel for which it holds; -1: none in time; -2: failure.
  int32_t waitForAny(const Condition& condition, int32_t maxWaitMs, SocketParams& sp, LogBase& log);
  bool readMore(int32_t channel, Limits limits, uint64_t& numCame, SocketParams& sp, LogBase& log);
  int32_t readAndPoll(int32_t channel, int32_t pollMs, int32_t maxBytes, SocketParams& sp, LogBase& log);
  bool receiveUntil(int32_t channel, const std::vector<std::string>& texts, bool caseSensitive, SocketParams& sp,
                    LogBase& log);
  // Hands the buffers of a channel to the function, and takes the channel from the list when nothing is left of it.
  using Take = std::function<bool(SshChannel& channel, bool isAtEnd)>;
  bool take(int32_t channel, const Take& work, LogBase& log, bool mayLeave = true);
  bool takeText(int32_t channel, DataBuffer SshChannel::*buffer, const XString& charset, XString& out, LogBase& log,
                bool mayLeave = true);
  bool toText(const DataBuffer& bytes, const XString& charset, XString& out, LogBase& log);
  void leave(int32_t channel);

  Ref<SshTransport> m_transport;  // the last one, also when it is lost
  bool m_isLive = false;
  std::map<uint32_t, Channel> m_channels;
  std::map<uint32_t, End> m_ended;
  std::set<uint32_t> m_quickCommands;  // that QuickCmdCheck has not named yet

  // Of the last connection.
  XString m_serverIdentifier, m_userAuthBanner;
  uint32_t m_disconnectCode = 0;
  StringBuffer m_disconnectReason, m_sessionLog;
  int32_t m_authFailReason = 0;
  bool m_passwordChangeRequested = false;
  size_t m_numPrompts = 0;  // of the question that ContinueKeyboardAuth answers
  SshRoad::OpenFailure m_openFailure;

  // Settings.
  XString m_clientIdentifier, m_forceCipher, m_reqExecCharset;
  bool m_compression = true, m_preferRsa = true, m_keepSessionLog = false;
  bool m_caretControl = false, m_stderrToStdout = true, m_stripColorCodes = true;
  MaxWait m_idleTimeout = MaxWait::ms(30000), m_readTimeout = MaxWait::hours();
  std::optional<int32_t> m_maxPacketSize;
  std::map<uint8_t, uint32_t> m_ttyModes;
};

}  // namespace tolvane
