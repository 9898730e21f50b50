// What a connection needs of an SSH client to run through it: a stream to some host and port, in a channel that the SSH
// server opens. The SSH transport implements it, and may be shared by many connections. Any thread may call everything.
#pragma once
#include <cstdint>
#include <memory>
#include <string_view>

#include "core/bytes/data_buffer.h"
#include "core/call/io_params.h"
#include "core/object/object.h"
#include "core/object/ref.h"
#include "net/socket/tolvane_socket.h"

namespace tolvane {

class TolvaneFdSet;
class _clsTcp;
class _qxPublicKey;

constexpr uint32_t kNoSshChannel = 0xFFFFFFFF;

// One read, send or close on a channel: what is wanted, and how it went.
struct SshReadParams {
  uint32_t m_channelNum = kNoSshChannel;
  MaxWait m_idleTimeout = MaxWait::ms(60000);
  MaxWait m_readTimeout = MaxWait::hours();  // for the whole operation
  DataBuffer* m_out = nullptr;               // reads append

  bool m_receivedEof = false;
  bool m_receivedClose = false;
  bool m_channelGone = false;
  bool m_disconnected = false;  // from the SSH server
};

class SshRoad : public RefCountedObject {
 public:
  static Ref<SshRoad> createNew();  // an unconnected one. Lies beside the transport

  // ---- the SSH connection ----
  virtual bool connectRoad(std::string_view host, uint32_t port, _clsTcp& settings, SocketParams& sp, LogBase& log) = 0;
  virtual bool authenticateWithPassword(std::string_view login, std::string_view password, SocketParams& sp,
                                        LogBase& log) = 0;
  virtual bool authenticateWithKey(std::string_view login, _qxPublicKey& key, SocketParams& sp, LogBase& log) = 0;
  virtual bool sendIgnore(SocketParams& sp, LogBase& log) = 0;
  virtual bool sendDisconnect(SocketParams& sp, LogBase& log) = 0;
  virtual void closeConnection(LogBase& log) = 0;
  virtual bool isConnected(LogBase& log) = 0;
  virtual void setIdleTimeout(MaxWait time) = 0;
  virtual MaxWait getIdleTimeout() const = 0;
  virtual void setKeepAliveMs(uint32_t ms) = 0;  // how long it may be silent; 0: forever
  // The socket that carries it, for addresses and options; null without one.
  virtual std::shared_ptr<TolvaneSocket> getUnderlyingSocket() const = 0;

  // ---- its channels ----
  struct OpenFailure {
    uint32_t code = 0;
    StringBuffer reason;
  };
  // A "direct-tcpip" channel. Its number comes in params.
  virtual bool openDirectChannel(std::string_view host, uint32_t port, uint32_t maxPacket, SshReadParams& params,
                                 OpenFailure& failure, SocketParams& sp, LogBase& log) = 0;
  virtual bool closeChannel(SshReadParams& params, SocketParams& sp, LogBase& log) = 0;
  virtual void releaseChannel(uint32_t channel) = 0;  // nobody will ask for it again
  virtual bool isChannelOpen(uint32_t channel) const = 0;
  virtual bool readChannelData(uint32_t channel, SshReadParams& params, SocketParams& sp, LogBase& log) = 0;
  virtual bool sendChannelData(uint32_t channel, const void* data, uint32_t n, SshReadParams& params, SocketParams& sp,
                               LogBase& log) = 0;
  // These count what is buffered for the channel already.
  virtual bool pollDataAvailable(uint32_t channel, SocketParams& sp, LogBase& log) = 0;
  virtual bool waitReadable(uint32_t channel, MaxWait maxWait, SocketParams& sp, LogBase& log) = 0;
  virtual bool addToSocketSet(uint32_t channel, TolvaneFdSet& set, int id) = 0;
};

}  // namespace tolvane
