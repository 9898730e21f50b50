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
#include <set>
#include <string>

#include "core/object/ref.h"
#include "net/connection/cls_tcp.h"
#include "ssh/transport/transport.h"

namespace tolvane {

class ClsSecureString;
class ClsSshKey;
class ClsStringArray;
class DataSource;
class SshLogin;
class _qxOutput;

class ClsSsh : public _clsTcp {
 public:
  ClsSsh();
  static ClsSsh* createNew();  // null when memory runs out
  ~ClsSsh() override;
  void releaseResources() override;

  // ---- properties ----

  int32_t get_AuthFailReason() { return read(m_authFailReason); }  // a SshAuthReason
  bool get_CaretControl() { return read(m_caretControl); }         // ChannelSendString sends "^C" as Control-C
  void put_CaretControl(bool on) { write(m_caretControl, on); }
  int32_t get_ChannelOpenFailCode() { return int32_t(read(m_openFailure.code)); }
  void get_ChannelOpenFailReason(XString& out);
  void get_ClientIdentifier(XString& out) { read(m_clientIdentifier, out); }
  void put_ClientIdentifier(const XString& line) { write(m_clientIdentifier, line); }
  int32_t get_DisconnectCode();  // of the server's last farewell
  void get_DisconnectReason(XString& out);
  bool get_EnableCompression() { return read(m_compression); }  // a connect may turn it off
  void put_EnableCompression(bool on) { write(m_compression, on); }
  void get_ForceCipher(XString& out) { read(m_forceCipher, out); }
  void put_ForceCipher(const XString& names) { write(m_forceCipher, names); }
  void get_HostKeyAlg(XString& out);
  void put_HostKeyAlg(const XString& name);   // "RSA" or "DSS"
  void get_HostKeyFingerprint(XString& out);  // empty while there is no connection
  int32_t get_IdleTimeoutMs() { return read(m_idleTimeoutMs); }
  void put_IdleTimeoutMs(int32_t ms);
  int32_t get_ReadTimeoutMs() { return read(m_readTimeoutMs); }
  void put_ReadTimeoutMs(int32_t ms);
  bool get_IsConnected();
  bool get_KeepSessionLog() { return read(m_keepSessionLog); }
  void put_KeepSessionLog(bool on);
  void get_SessionLog(XString& out);
  int32_t get_MaxPacketSize() { return read(m_maxPacketSize); }
  void put_MaxPacketSize(int32_t bytes) { write(m_maxPacketSize, bytes); }
  int32_t get_NumOpenChannels();
  bool get_PasswordChangeRequested() { return read(m_passwordChangeRequested); }
  void get_ReqExecCharset(XString& out) { read(m_reqExecCharset, out); }
  void put_ReqExecCharset(const XString& charset) { write(m_reqExecCharset, charset); }
  void get_ServerIdentifier(XString& out) { read(m_serverIdentifier, out); }
  bool get_StderrToStdout() { return read(m_stderrToStdout); }
  void put_StderrToStdout(bool on);
  bool get_StripColorCodes() { return read(m_stripColorCodes); }
  void put_StripColorCodes(bool on) { write(m_stripColorCodes, on); }
  void get_UserAuthBanner(XString& out) { read(m_userAuthBanner, out); }
  void put_UserAuthBanner(const XString& text) { write(m_userAuthBanner, text); }
  void put_SoRcvBuf(int32_t bytes) override;
  void put_SoSndBuf(int32_t bytes) override;
  void put_TcpNoDelay(bool on) override;

  // ---- connection and login ----

  bool Connect(const XString& host, int32_t port, ProgressEvent* events);
  bool ConnectThroughSsh(ClsSsh* ssh, const XString& host, int32_t port, ProgressEvent* events);
  void Disconnect();  // also for those who run through this connection
  bool CheckConnection();
  bool SendIgnore(ProgressEvent* events);
  bool ReKey(ProgressEvent* events);

  bool AuthenticatePw(const XString& login, const XString& password, ProgressEvent* events);
  bool AuthenticatePk(const XString& login, ClsSshKey* key, ProgressEvent* events);
  bool AuthenticatePwPk(const XString& login, const XString& password, ClsSshKey* key, ProgressEvent* events);
  bool AuthenticateSecPw(ClsSecureString* login, ClsSecureString* password, ProgressEvent* events);
  bool AuthenticateSecPwPk(ClsSecureString* login, ClsSecureString* password, ClsSshKey* key, ProgressEvent* events);
  // These give the server's questions as XML, and at last <userauth result="success"/>.
  bool StartKeyboardAuth(const XString& login, XString& out, ProgressEvent* events);
  bool ContinueKeyboardAuth(const XString& response, XString& out, ProgressEvent* events);

  // ---- channels: opening, requests, sending ----

  int32_t OpenSessionChannel(ProgressEvent* events);  // these give a number, or -1
  int32_t OpenDirectTcpIpChannel(const XString& host, int32_t port, ProgressEvent* events);
  int32_t OpenCustomChannel(const XString& type, ProgressEvent* events);

  bool SendReqExec(int32_t channel, const XString& command, ProgressEvent* events);
  bool SendReqShell(int32_t channel, ProgressEvent* events);
  bool SendReqSubsystem(int32_t channel, const XString& name, ProgressEvent* events);
  bool SendReqSetEnv(int32_t channel, const XString& name, const XString& value, ProgressEvent* events);
  bool SendReqPty(int32_t channel, const XString& type, int32_t cols, int32_t rows, int32_t pixelWidth,
                  int32_t pixelHeight, ProgressEvent* events);
  bool SendReqX11Forwarding(int32_t channel, bool single, const XString& protocol, const XString& cookie,
                            int32_t screen, ProgressEvent* events);
  bool SendReqSignal(int32_t channel, const XString& name, ProgressEvent* events);
  bool SendReqWindowChange(int32_t channel, int32_t cols, int32_t rows, int32_t pixelWidth, int32_t pixelHeight,
                           ProgressEvent* events);
  bool SendReqXonXoff(int32_t channel, bool clientCanDo, ProgressEvent* events);  // only servers send this: false
  bool SetTtyMode(const XString& name, int32_t value);
  void ClearTtyModes();

  bool ChannelSendData(int32_t channel, const DataBuffer& bytes, ProgressEvent* events);
  bool ChannelSendString(int32_t channel, const XString& text, const XString& charset, ProgressEvent* events);
  bool ChannelSendEof(int32_t channel, ProgressEvent* events);
  bool ChannelSendClose(int32_t channel, ProgressEvent* events);

  // ---- channels: receiving ----

  int32_t ChannelRead(int32_t channel, ProgressEvent* events);  // how many bytes came; 0: the end; -1: failure
  int32_t ChannelReadAndPoll(int32_t channel, int32_t pollMs, ProgressEvent* events);  // -2: nothing came
  int32_t ChannelReadAndPoll2(int32_t channel, int32_t pollMs, int32_t maxBytes, ProgressEvent* events);
  int32_t ChannelPoll(int32_t channel, int32_t maxWaitMs, ProgressEvent* events);  // how much is there; -2: nothing
  bool ChannelReceiveToClose(int32_t channel, ProgressEvent* events);
  bool ChannelReceiveUntilMatch(int32_t channel, const XString& text, const XString& charset, bool caseSensitive,
                                ProgressEvent* events);
  bool ChannelReceiveUntilMatchN(int32_t channel, ClsStringArray* texts, const XString& charset, bool caseSensitive,
                                 ProgressEvent* events);
  int32_t WaitForChannelMessage(int32_t maxWaitMs, ProgressEvent* events);  // -1: none came; -2: failure

  bool GetReceivedData(int32_t channel, DataBuffer& out);
  bool GetReceivedDataN(int32_t channel, int32_t maxBytes, DataBuffer& out);
  bool GetReceivedText(int32_t channel, const XString& charset, XString& out);
  bool GetReceivedTextS(int32_t channel, const XString& last, const XString& charset, XString& out);
  bool GetReceivedStderr(int32_t channel, DataBuffer& out);
  bool GetReceivedStderrText(int32_t channel, const XString& charset, XString& out);
  bool PeekReceivedText(int32_t channel, const XString& charset, XString& out);
  int32_t GetReceivedNumBytes(int32_t channel);

  bool ChannelIsOpen(int32_t channel);
  bool ChannelReceivedEof(int32_t channel);
  bool ChannelReceivedClose(int32_t channel);
  bool ChannelReceivedExitStatus(int32_t channel);
  int32_t GetChannelExitStatus(int32_t channel);
  int32_t GetChannelNumber(int32_t index);
  bool GetChannelType(int32_t index, XString& out);
  void ChannelRelease(int32_t channel);

  // ---- whole commands ----

  bool QuickCommand(const XString& command, const XString& charset, XString& out, ProgressEvent* events);
  int32_t QuickCmdSend(const XString& command, ProgressEvent* events);  // its channel, or -1
  int32_t QuickCmdCheck(int32_t maxWaitMs, ProgressEvent* events);      // one that has ended; -1: none; -2: failure
  int32_t QuickShell(ProgressEvent* events);

  // ---- for other classes. These take the lock and have no log of their own ----

  Ref<SshTransport> getSshTransport();  // while it is connected

  int32_t openSessionChannel(SocketParams& sp, LogBase& log);
  bool sendReqExec(int32_t channel, const XString& command, SocketParams& sp, LogBase& log);
  bool channelSendData(int32_t channel, const void* data, uint32_t n, SocketParams& sp, LogBase& log);
  bool channelSendNFromSource(int32_t channel, DataSource& source, int64_t n, SocketParams& sp, LogBase& log);
  int32_t channelRead(int32_t channel, SocketParams& sp, LogBase& log);  // as ChannelRead
  // Exactly n bytes of ordinary data. What comes behind them stays.
  bool channelReadNToOutput(int32_t channel, int64_t n, _qxOutput& out, SocketParams& sp, LogBase& log);
  bool channelReceiveToClose(int32_t channel, SocketParams& sp, LogBase& log);
  bool channelSendClose(int32_t channel, SocketParams& sp, LogBase& log);
  bool channelReceivedEof(int32_t channel, LogBase& log);
  bool channelReceivedClose(int32_t channel, LogBase& log);
  bool getReceivedData(int32_t channel, DataBuffer& out, LogBase& log);  // appends
  bool getReceivedStderrText(int32_t channel, const XString& charset, XString& out, LogBase& log);
  bool receivedDataContains(int32_t channel, uint8_t byte);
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
  struct End {
    bool receivedEof = false, receivedClose = false, hasExitStatus = false;
    uint32_t exitStatus = 0;
  };
  struct Limits {
    uint32_t idleMs, readMs;
  };
  using Condition = std::function<bool(SshChannel&, Channel&)>;
  using OpenConnection = std::function<bool(SshTransport&)>;

  Limits limits();
  static uint64_t numArrived(const SshChannel& channel, const Channel& own);
  static End endOf(const SshChannel& channel);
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
  int32_t m_idleTimeoutMs = 30000, m_readTimeoutMs = 0, m_maxPacketSize = 8192;
  std::map<uint8_t, uint32_t> m_ttyModes;
};

}  // namespace tolvane
