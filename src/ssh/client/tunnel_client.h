// The clients of a tunnel: whoever connects to its port gets a channel of the SSH connection, and a thread of his own
// that carries the bytes between the two. Any thread may call everything here.
//
// Both directions end separately, as they do between two sockets. Who reads slowly slows down who writes to him.
#pragma once
#include <atomic>
#include <condition_variable>
#include <map>
#include <memory>
#include <mutex>
#include <string>

#include "core/log/tolvane_log.h"
#include "crypto/secret.h"
#include "platform/socket_api.h"
#include "ssh/transport/transport.h"

namespace tolvane {

class SocksServer;

// What new clients get.
struct TunnelTarget {
  std::string host;  // of all clients, unless each one names his own as to a SOCKS proxy
  uint32_t port = 0;
  bool isDynamic = false;
  SecretText user, password;  // that they must give then
  MaxWait idleTimeout = MaxWait::ms(30000);
};

class TunnelClients;

class TunnelClient {
 public:
  TunnelClient(SocketHandle socket, std::shared_ptr<const TunnelTarget> target, const Ref<SshTransport>& transport,
               std::shared_ptr<TunnelClients> all);
  TunnelClient(const TunnelClient&) = delete;
  TunnelClient& operator=(const TunnelClient&) = delete;
  ~TunnelClient();

  void run();  // to his end, on his thread
  void look() { m_news.ring(); }
  void end();
  void appendState(StringBuffer& xml) const;

 private:
  enum class Moved : uint8_t { Some, Nothing, Broken };

  bool shakeHands(SocksServer& socks);
  bool openChannel(SshRoad::OpenFailure& failure);
  void carry();
  Moved takeFromServer(uint64_t& window);  // which says how much the server takes
  Moved giveToClient();
  Moved takeFromClient(uint64_t window);
  bool waitForMore(bool forRead, bool forWrite, MaxWait maxWait);
  void letFinish();
  void log(const char* what, std::string_view detail = {}) const;

  SocketHandle m_socket;  // of the thread, as all that has no lock
  const std::shared_ptr<const TunnelTarget> m_target;
  const Ref<SshTransport> m_transport;
  const std::shared_ptr<TunnelClients> m_all;
  std::string m_address;
  uint32_t m_port = 0;

  std::atomic<bool> m_isEnding{false};
  WakeUpHandle m_news;    // from the server, or the end
  WakeUpHandle m_ending;  // ends waits in the transport
  SocketParams m_sp;

  mutable std::mutex m_lock;  // for where he goes
  std::string m_host;
  uint32_t m_hostPort = 0;
  std::atomic<uint32_t> m_channel{kNoSshChannel};
  std::atomic<uint64_t> m_numReceived{0}, m_numSent{0};  // from and to the server

  DataBuffer m_early;  // what he sent behind his handshake
  DataBuffer m_toClient;
  uint32_t m_toClientAt = 0;  // how much of it he has
  bool m_clientEnded = false, m_serverEnded = false, m_serverClosed = false, m_toldClientEnd = false;
};

class TunnelClients : public std::enable_shared_from_this<TunnelClients> {
 public:
  explicit TunnelClients(const std::shared_ptr<TolvaneLog>& log) : m_log(log) {}

  void use(const Ref<SshTransport>& transport);                // for new clients; null: they are closed at once
  void setTarget(std::shared_ptr<const TunnelTarget> target);  // of the clients that come from now on
  void add(SocketHandle socket);                               // which it takes over
  bool isFull() const;
  void endAll();
  bool waitForEnds(MaxWait maxWait);  // of all; false: some go on
  void look(uint32_t channel);        // something has come for it
  bool isForsaken() const;            // nobody can close the tunnel any more, and it serves nobody
  void appendState(StringBuffer& xml) const;
  uint64_t numReceived() const { return m_numReceived; }
  uint64_t numSent() const { return m_numSent; }

  std::atomic<bool> m_isHeld{true};  // the object of the tunnel is still there
  std::atomic<bool> m_isAccepting{false};

 private:
  friend class TunnelClient;
  void setChannel(uint32_t channel, TunnelClient* client);
  void forgetChannel(uint32_t channel, const TunnelClient* client);
  void remove(const TunnelClient* client);

  const std::shared_ptr<TolvaneLog> m_log;
  mutable std::mutex m_lock;
  std::condition_variable m_ended;
  Ref<SshTransport> m_transport;
  std::shared_ptr<const TunnelTarget> m_target;
  std::map<const TunnelClient*, std::shared_ptr<TunnelClient>> m_clients;
  std::map<uint32_t, TunnelClient*> m_byChannel;
  std::atomic<uint64_t> m_numReceived{0}, m_numSent{0};
};

}  // namespace tolvane
