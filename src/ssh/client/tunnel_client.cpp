#include "ssh/client/tunnel_client.h"

#include <algorithm>

#include "core/object/threads.h"
#include "platform/ip_address.h"
#include "platform/system.h"
#include "ssh/client/cls_ssh_connect.h"
#include "ssh/client/socks_server.h"

namespace tolvane {

constexpr MaxWait kFinish = MaxWait::ms(2000);  // for a client to take the last bytes

// --- One client -----------------------------------------------------------------------------------------------------

TunnelClient::TunnelClient(SocketHandle socket, std::shared_ptr<const TunnelTarget> target,
                           const Ref<SshTransport>& transport, std::shared_ptr<TunnelClients> all)
    : m_socket(socket),
      m_target(std::move(target)),
      m_transport(transport),
      m_all(std::move(all)),
      m_host(m_target->host),
      m_hostPort(m_target->port) {
  m_sp.m_wakeUp = &m_ending;
  SocketAddress address;
  if (getPeerName(socket, address)) {
    m_address = ipAddressText(address.ip);
    m_port = address.port;
  }
  setSocketOption(socket, SocketOption::NoDelay, 1);
}

TunnelClient::~TunnelClient() {
  if (m_socket != kNoSocket) closeSocket(m_socket);
}

void TunnelClient::end() {
  m_isEnding = true;
  m_ending.ring();
  m_news.ring();
}

void TunnelClient::log(const char* what, std::string_view detail) const {
  std::string line = m_address + ":" + std::to_string(m_port) + ": " + what;
  if (!detail.empty()) line.append(" ").append(detail);
  m_all->m_log->LogInfo(line.c_str());
}

void TunnelClient::appendState(StringBuffer& xml) const {
  std::string destination;
  {
    const std::lock_guard guard(m_lock);
    if (!m_host.empty()) destination = m_host + ":" + std::to_string(m_hostPort);
  }
  const uint32_t channel = m_channel;
  xml.append("<client>");
  appendXmlElement("address", m_address + ":" + std::to_string(m_port), xml);
  appendXmlElement("destination", destination, xml);
  appendXmlElement("bytesReceived", std::to_string(m_numReceived), xml);
  appendXmlElement("bytesSent", std::to_string(m_numSent), xml);
  appendXmlElement("channel", channel == kNoSshChannel ? "" : std::to_string(channel), xml);
  xml.append("</client>");
}

void TunnelClient::run() {
  LogNull quiet;
  SocksServer socks(m_target->user.view(), m_target->password.view());
  if (!m_target->isDynamic || shakeHands(socks)) {
    SshRoad::OpenFailure failure;
    const bool isOpen = openChannel(failure);
    if (m_target->isDynamic) socks.reply(isOpen, failure.code, m_toClient);
    if (isOpen) {
      carry();
      m_all->forgetChannel(m_channel, this);
      m_transport->sendChannelClose(m_channel, m_sp, quiet);
      m_transport->releaseChannel(m_channel);
    }
  }
  if (!m_serverClosed && !m_transport->isConnected(quiet)) {
    resetSocket(m_socket);  // else he would take what he has for all there is
  } else {
    if (m_serverEnded || !m_toClient.isEmpty()) letFinish();
    closeSocket(m_socket);
  }
  m_socket = kNoSocket;
  log("closed");
}

// Wakes up for news from the server, too.
bool TunnelClient::waitForMore(bool forRead, bool forWrite, MaxWait maxWait) {
  if (maxWait.isNone()) return false;
  SocketWait waits[] = {{forRead || forWrite ? m_socket : kNoSocket, forRead, forWrite}, {m_news.handle(), true}};
  return waitForSockets(waits, 2, maxWait.inMs()) > 0;
}

bool TunnelClient::shakeHands(SocksServer& socks) {
  constexpr uint32_t kMaxSize = 1024;
  const Deadline end(MaxWait::ms(30000));
  uint8_t block[kMaxSize];
  uint32_t total = 0;
  while (!m_isEnding) {
    const SocksServer::Step step = socks.feed(m_early, m_toClient);
    if (step == SocksServer::Step::Connects) {
      const std::lock_guard guard(m_lock);
      m_host = socks.host();
      m_hostPort = socks.port();
      return true;
    }
    if (step == SocksServer::Step::Refused || total == kMaxSize) {
      log("The SOCKS request was refused.");
      return false;
    }
    if (giveToClient() == Moved::Broken) return false;
    const int64_t n = receiveFromSocket(m_socket, block, kMaxSize - total);
    if (n > 0) {
      m_early.append(block, size_t(n));
      total += uint32_t(n);
    } else if (n == 0 || getLastError() != kSocketWouldBlock || !waitForMore(true, false, end.left())) {
      return false;
    }
  }
  return false;
}

bool TunnelClient::openChannel(SshRoad::OpenFailure& failure) {
  auto channel = std::make_unique<SshChannel>();
  channel->type.setString("direct-tcpip");
  channel->isBounded = true;
  channel->host.setString(m_host);
  channel->port = m_hostPort;
  channel->originHost.setString(m_address);
  channel->originPort = m_port;
  SshReadParams params;
  params.m_idleTimeout = m_target->idleTimeout;
  LogNull quiet;
  if (!m_transport->sshTransportOpenChannel(std::move(channel), params, failure, m_sp, quiet)) {
    log("The SSH server did not connect to the destination.", failure.reason.view());
    return false;
  }
  m_channel = params.m_channelNum;
  m_all->setChannel(m_channel, this);
  log("connected to", m_host);
  return true;
}

void TunnelClient::carry() {
  Deadline end(m_target->idleTimeout);
  while (!m_isEnding) {
    m_news.clear();
    uint64_t window = 0;
    const Moved moves[] = {takeFromServer(window), giveToClient(), takeFromClient(window)};
    const auto any = [&](Moved what) { return std::find(std::begin(moves), std::end(moves), what) != std::end(moves); };
    if (any(Moved::Broken)) return;
    const bool hasRest = !m_toClient.isEmpty();
    if (m_serverEnded && !hasRest && (m_serverClosed || m_clientEnded)) return;
    if (any(Moved::Some)) {
      end = Deadline(m_target->idleTimeout);
      continue;
    }
    if (end.isOver()) return log("idle for too long");
    waitForMore(window != 0 && !m_clientEnded && !m_serverClosed, hasRest, end.left());
  }
}

TunnelClient::Moved TunnelClient::takeFromServer(uint64_t& window) {
  bool hasData = false, wantsWindow = false;
  const bool isThere = m_transport->withChannel(m_channel, [&](SshChannel& channel) {
    window = channel.serverWindow;
    hasData = !channel.data.isEmpty();
    wantsWindow = channel.windowLeft + channel.data.getSize() <= channel.window / 2;
    m_serverClosed = channel.receivedClose;
    m_serverEnded = !hasData && (channel.receivedEof || channel.receivedClose);
  });
  if (!isThere) return Moved::Broken;
  if (!m_toClient.isEmpty() || m_serverEnded || !(hasData || wantsWindow)) return Moved::Nothing;
  SshReadParams params;  // this also opens the window for what the client has taken
  params.m_idleTimeout = {};
  params.m_out = &m_toClient;
  LogNull quiet;
  if (m_transport->readChannelData(m_channel, params, m_sp, quiet)) {
    m_numReceived += m_toClient.getSize();
    m_all->m_numReceived += m_toClient.getSize();
    return Moved::Some;
  }
  return params.m_disconnected || params.m_channelGone ? Moved::Broken : Moved::Nothing;
}

TunnelClient::Moved TunnelClient::giveToClient() {
  if (m_toClient.isEmpty()) {
    if (m_serverEnded && !std::exchange(m_toldClientEnd, true)) shutdownSocket(m_socket, SocketSide::Send);
    return Moved::Nothing;
  }
  const int64_t n = sendToSocket(m_socket, m_toClient.getData() + m_toClientAt, m_toClient.getSize() - m_toClientAt);
  if (n < 0) return getLastError() == kSocketWouldBlock ? Moved::Nothing : Moved::Broken;
  m_toClientAt += uint32_t(n);
  if (m_toClientAt == m_toClient.getSize()) {
    m_toClient.clear();
    m_toClientAt = 0;
  }
  return Moved::Some;
}

TunnelClient::Moved TunnelClient::takeFromClient(uint64_t window) {
  constexpr size_t kBlock = 65536;
  if (window == 0 || m_clientEnded || m_serverClosed) return Moved::Nothing;
  uint8_t block[kBlock];
  const size_t most = size_t(std::min<uint64_t>(window, kBlock));
  int64_t n = std::min<int64_t>(m_early.getSize(), int64_t(most));
  LogNull quiet;
  if (n != 0) {
    std::copy_n(m_early.getData(), n, block);
    m_early.removeHead(uint32_t(n));
  } else {
    n = receiveFromSocket(m_socket, block, most);
    if (n < 0) return getLastError() == kSocketWouldBlock ? Moved::Nothing : Moved::Broken;
    if (n == 0) {
      m_clientEnded = true;
      return m_transport->sendChannelEof(m_channel, m_sp, quiet) ? Moved::Some : Moved::Broken;
    }
  }
  SshReadParams params;
  params.m_idleTimeout = m_target->idleTimeout;
  if (!m_transport->sendChannelData(m_channel, block, uint32_t(n), params, m_sp, quiet))
    return params.m_receivedClose ? Moved::Some : Moved::Broken;  // what came before the close is still his
  m_numSent += uint64_t(n);
  m_all->m_numSent += uint64_t(n);
  return Moved::Some;
}

// A socket that is closed with unread bytes takes back what its peer has not read yet.
void TunnelClient::letFinish() {
  const Deadline end(kFinish);
  uint8_t block[4096];
  m_serverEnded = true;
  while (!m_isEnding && !m_clientEnded) {
    m_news.clear();
    const Moved given = giveToClient();
    if (given == Moved::Broken) return;
    if (given == Moved::Some) continue;
    const int64_t n = receiveFromSocket(m_socket, block, sizeof block);
    if (n == 0 || (n < 0 && getLastError() != kSocketWouldBlock)) return;
    if (n < 0 && !waitForMore(true, !m_toClient.isEmpty(), end.left())) return;
    if (end.isOver()) return;
  }
}

// --- All of them ----------------------------------------------------------------------------------------------------

void TunnelClients::use(const Ref<SshTransport>& transport) {
  const std::lock_guard guard(m_lock);
  m_transport = transport;
}

void TunnelClients::setTarget(std::shared_ptr<const TunnelTarget> target) {
  const std::lock_guard guard(m_lock);
  m_target = std::move(target);
}

bool TunnelClients::isFull() const {
  constexpr size_t kMostClients = 1000;
  const std::lock_guard guard(m_lock);
  return m_clients.size() >= kMostClients;
}

void TunnelClients::add(SocketHandle socket) {
  std::unique_lock guard(m_lock);
  const Ref<SshTransport> transport = m_transport;
  if (!transport) {
    guard.unlock();
    closeSocket(socket);
    m_log->LogError("There is no SSH connection for a new client.");
    return;
  }
  const auto client = std::make_shared<TunnelClient>(socket, m_target, transport, shared_from_this());
  m_clients[client.get()] = client;
  guard.unlock();
  const auto work = [client, all = shared_from_this()] {
    client->run();
    all->remove(client.get());
  };
  if (startThread(ThreadKind::Helper, work, [client] { client->end(); })) return;
  m_log->LogError("There is no thread for a new client.");
  remove(client.get());
}

void TunnelClients::remove(const TunnelClient* client) {
  const std::lock_guard guard(m_lock);
  m_clients.erase(client);
  m_ended.notify_all();
}

void TunnelClients::endAll() {
  const std::lock_guard guard(m_lock);
  for (const auto& [key, client] : m_clients) client->end();
}

bool TunnelClients::waitForEnds(MaxWait maxWait) {
  std::unique_lock guard(m_lock);
  return m_ended.wait_for(guard, std::chrono::milliseconds(maxWait.inMs()), [this] { return m_clients.empty(); });
}

bool TunnelClients::isForsaken() const {
  if (m_isHeld) return false;
  LogNull quiet;
  std::unique_lock guard(m_lock);
  const Ref<SshTransport> transport = m_transport;
  const bool isUsed = m_isAccepting || !m_clients.empty();
  guard.unlock();
  return !isUsed || !transport || !transport->isConnected(quiet);
}

void TunnelClients::setChannel(uint32_t channel, TunnelClient* client) {
  const std::lock_guard guard(m_lock);
  m_byChannel[channel] = client;
}

void TunnelClients::forgetChannel(uint32_t channel, const TunnelClient* client) {
  const std::lock_guard guard(m_lock);
  const auto found = m_byChannel.find(channel);  // a newer connection may use the number again
  if (found != m_byChannel.end() && found->second == client) m_byChannel.erase(found);
}

void TunnelClients::look(uint32_t channel) {
  const std::lock_guard guard(m_lock);
  const auto found = m_byChannel.find(channel);
  if (found != m_byChannel.end()) found->second->look();
}

void TunnelClients::appendState(StringBuffer& xml) const {
  const std::lock_guard guard(m_lock);
  const std::string count = std::to_string(m_clients.size());
  xml.append3("<clients count=\"", count.c_str(), "\">");
  for (const auto& [key, client] : m_clients) client->appendState(xml);
  xml.append("</clients>");
}

}  // namespace tolvane
