// The client's side of an SSH connection: it connects, knows the server by its key, logs in and runs channels. Objects
// of several classes share one transport, and any thread may call everything here.
//
// Whoever waits for something reads the connection for all others, so no call blocks another. Waits end by the limits
// in SshReadParams, by an abort, or when the connection is lost; SocketParams tells which. A call without them
// (MaxWait::none()) only takes what has come.
//
//   auto transport = SshTransport::createNew();
//   transport->setHostname("example.org");
//   if (transport->connectWithSettings(settings, sp, log) &&
//       transport->sshAuthenticatePw(login, password, reason, changeRequested, sp, log)) ...
#pragma once
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "net/connection/ssh_road.h"
#include "ssh/transport/channels.h"
#include "ssh/transport/userauth.h"

namespace tolvane {

class SshTransport : public SshRoad {
 public:
  static Ref<SshTransport> createNew();  // port 22, no compression, keys of type RSA preferred
  ~SshTransport() override;              // closes without a word

  // ---- settings, before a connect unless they say otherwise ----
  void setHostname(std::string_view host);
  void setPort(uint32_t port);
  void setCompression(bool on);  // a second attempt to connect may turn these two; read them back afterwards
  void setPreferRsa(bool on);
  bool getCompression() const;
  bool getPreferRsa() const;
  void setOldGexRequest(bool on);
  // At any time. The time-outs are the defaults that initReadParams gives.
  void setIdleTimeout(MaxWait time) override;
  MaxWait getIdleTimeout() const override;
  void setReadTimeout(MaxWait time);
  void setKeepAliveMs(uint32_t ms) override;  // while a call waits, the server hears from us at least so often; 0: no
  void setKeepSessionLog(bool on);
  // Names in any case. Set: "forcecipher", "clientversion". Get: also "serverversion", "hostkeyfingerprint",
  // "lastdisconnectreason" and "banner"; empty while there is none.
  void setStringProp(const char* name, std::string_view value);
  void getStringProp(const char* name, StringBuffer& out) const;
  bool stringPropContains(const char* name, const char* text) const;
  uint32_t lastDisconnectCode() const;  // from the server's last DISCONNECT

  // ---- connecting ----
  // Directly, or through a channel of another transport; with a second attempt where it helps.
  bool connectWithSettings(_clsTcp& settings, SocketParams& sp, LogBase& log, const Ref<SshTransport>& through = {});

  bool isConnected(LogBase& log) override;  // takes in what has arrived, so that an end is noticed
  bool sendIgnore(SocketParams& sp, LogBase& log) override;
  void answerWhileIdle();                      // when the server has said something, and no call reads it
  bool reKey(SocketParams& sp, LogBase& log);  // true when both sides use the new keys
  bool sendDisconnect(SocketParams& sp, LogBase& log) override;
  void closeConnection(LogBase& log) override;  // for everyone who uses it

  // ---- login ----
  bool sshAuthenticatePw(std::string_view login, std::string_view password, int32_t& reason, bool& changeRequested,
                         SocketParams& sp, LogBase& log);
  // With a password (not null) the server gets both, in the order in which it asks.
  bool sshAuthenticatePk(std::string_view login, const std::string_view* password, const _qxPublicKey& key,
                         int32_t& reason, SocketParams& sp, LogBase& log);
  // In steps: true with prompts to answer, one response for each; true without any: logged in.
  bool startKeyboardAuth(std::string_view login, SshPrompts& prompts, int32_t& reason, SocketParams& sp, LogBase& log);
  bool continueKeyboardAuth(const std::vector<std::string_view>& responses, SshPrompts& prompts, int32_t& reason,
                            SocketParams& sp, LogBase& log);
  bool isAuthenticated() const;

  // ---- channels. Their numbers count from 1 and are never used twice ----
  void initReadParams(SshReadParams& params) const;
  bool sshTransportOpenChannel(std::unique_ptr<SshChannel> channel, SshReadParams& params, OpenFailure& failure,
                               SocketParams& sp, LogBase& log);
  // Any request. The payload is what follows the flag that asks for an answer.
  bool sendChannelRequest(uint32_t channel, std::string_view name, std::string_view payload, bool wantReply,
                          SshReadParams& params, SocketParams& sp, LogBase& log);
  bool sendReqSubsystem(uint32_t channel, std::string_view name, SshReadParams& params, SocketParams& sp, LogBase& log);
  // All of it, never more than the server's window allows; takes in what the server sends meanwhile.
  bool sendChannelData(uint32_t channel, const void* data, uint32_t n, SshReadParams& params, SocketParams& sp,
                       LogBase& log) override;
  bool sendChannelEof(uint32_t channel, SocketParams& sp, LogBase& log);
  bool sendChannelClose(uint32_t channel, SocketParams& sp, LogBase& log);  // and doesn't wait for the server's
  bool closeChannel(SshReadParams& params, SocketParams& sp, LogBase& log) override;
  // Appends the ordinary data that is there or comes first to params.m_out.
  bool readChannelData(uint32_t channel, SshReadParams& params, SocketParams& sp, LogBase& log) override;
  // Reads until the condition holds for the channel, or for any channel when it is kNoSshChannel. It is asked under the
  // transport's lock, so it may look at the record and take data from it, but call nothing here.
  using Condition = std::function<bool(SshChannel&)>;
  bool waitForChannel(uint32_t channel, const Condition& condition, SshReadParams& params, SocketParams& sp,
                      LogBase& log);
  // A look at a record or a change to it, under the same rules. False when there is no such channel.
  bool withChannel(uint32_t channel, const std::function<void(SshChannel&)>& work) const;
  void releaseChannel(uint32_t channel) override;  // what still comes for it is thrown away
  bool isChannelOpen(uint32_t channel) const override;
  // About this channel with what is buffered for it, or about any message when it is kNoSshChannel.
  bool pollDataAvailable(uint32_t channel, SocketParams& sp, LogBase& log) override;
  bool waitReadable(uint32_t channel, MaxWait maxWait, SocketParams& sp, LogBase& log) override;
  bool addToSocketSet(uint32_t channel, TolvaneFdSet& set, int id) override;

  // ---- session log: a line for each message, without its content ----
  void sessionLogAppend(const char* prefix, const char* text, const char* suffix);
  void getSessionLog(StringBuffer& out) const;
  void clearSessionLog();

  // ---- facts ----
  void logSocketOptions(LogBase& log) const;  // "socketOptions"
  void logAlgorithms(LogBase& log) const;     // "cryptAlgorithm", "macAlgorithm", "compression"
  std::shared_ptr<TolvaneSocket> getUnderlyingSocket() const override;  // for its options, limits, rates and addresses

  // ---- for connections that run through this one ----
  bool connectRoad(std::string_view host, uint32_t port, _clsTcp& settings, SocketParams& sp, LogBase& log) override;
  bool authenticateWithPassword(std::string_view login, std::string_view password, SocketParams& sp,
                                LogBase& log) override;
  bool authenticateWithKey(std::string_view login, _qxPublicKey& key, SocketParams& sp, LogBase& log) override;
  bool openDirectChannel(std::string_view host, uint32_t port, uint32_t maxPacket, SshReadParams& params,
                         OpenFailure& failure, SocketParams& sp, LogBase& log) override;

 private:
  SshTransport();
  bool connectOnce(_clsTcp& settings, const Ref<SshTransport>& through, SocketParams& sp, LogBase& log);
  bool setUpConnection(SocketParams& sp, LogBase& log);

  struct State;
  std::unique_ptr<State> m_state;
};

}  // namespace tolvane
