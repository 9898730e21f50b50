#include <algorithm>

#include "core/log/refuse.h"
#include "crypto/keys/ssh_wire.h"
#include "net/socket/socket_set.h"
#include "net/socket/tolvane_socket.h"
#include "ssh/transport/transport_state.h"

namespace tolvane {

void SshTransport::initReadParams(SshReadParams& params) const {
  const std::lock_guard guard(m_state->lock);
  params.m_idleTimeout = m_state->idleTimeout;
  params.m_readTimeout = m_state->readTimeout;
}

// What became of the connection and the channel, for the caller.
static void tell(const auto& s, uint32_t number, SshReadParams& params) {
  const SshChannel* const channel = s.find(number);
  params.m_disconnected = !s.isUp();
  params.m_channelGone = !channel;
  params.m_receivedEof = channel && channel->receivedEof;
  params.m_receivedClose = channel && channel->receivedClose;
}

bool SshTransport::sshTransportOpenChannel(std::unique_ptr<SshChannel> opened, SshReadParams& params,
                                           OpenFailure& failure, SocketParams& sp, LogBase& log) {
  const LogContextExitor context(log, "sshOpenChannel", log.m_verboseLogging);
  State& s = *m_state;
  State::Guard guard(s.lock);
  sp.clearResults();
  failure.code = 0;
  failure.reason.clear();
  params.m_disconnected = !s.isUp();
  if (params.m_disconnected) {
    sp.m_connectionClosed = true;
    return refuse("No longer connected to the SSH server.", log);
  }
  if (!s.login->isLoggedIn()) return refuse("Not yet authenticated.", log);
  const uint32_t number = s.channels->open(std::move(opened)).number;
  const uint64_t rejected = s.numRejected;
  const auto isDone = [&] {
    const SshChannel* const channel = s.find(number);
    return !channel || !channel->isOpening || s.numRejected != rejected;
  };
  const bool answered = s.awaitAnswer(guard, isDone, {params.m_idleTimeout, params.m_readTimeout}, sp, log);
  const SshChannel* const channel = s.find(number);
  params.m_disconnected = !s.isUp();
  if (answered && channel && !channel->isOpening && !channel->isRefused) {
    params.m_channelNum = number;
    return true;
  }
  if (answered && channel) {
    failure.code = channel->refusalCode;
    failure.reason.setStringSb(channel->refusalReason);
    log.LogError("The SSH server refused to open the channel.");
  }
  if (s.channels) s.channels->release(number);
  return false;
}

bool SshTransport::openDirectChannel(std::string_view host, uint32_t port, uint32_t maxPacket, SshReadParams& params,
                                     OpenFailure& failure, SocketParams& sp, LogBase& log) {
  auto channel = std::make_unique<SshChannel>();
  channel->type.setString("direct-tcpip");
  channel->host.setString(host);
  channel->port = port;
  channel->maxPacket = maxPacket;
  return sshTransportOpenChannel(std::move(channel), params, failure, sp, log);
}

bool SshTransport::sendChannelRequest(uint32_t number, std::string_view name, std::string_view payload, bool wantReply,
                                      SshReadParams& params, SocketParams& sp, LogBase& log) {
  State& s = *m_state;
  State::Guard guard(s.lock);
  sp.clearResults();
  SshChannel* channel = s.find(number);
  if (!channel || channel->sentClose || channel->receivedClose) return refuse("The channel is not open.", log);
  const size_t place = s.channels->request(*channel, name, payload, wantReply);
  if (!wantReply) return s.flush(guard, params.m_idleTimeout.atLeast(MaxWait::ms(1)), sp, log);
  const uint64_t rejected = s.numRejected;
  const auto isDone = [&] {
    channel = s.find(number);
    return !channel || channel->receivedClose || channel->answers.size() > place || s.numRejected != rejected;
  };
  const bool answered = s.awaitAnswer(guard, isDone, {params.m_idleTimeout, params.m_readTimeout}, sp, log);
  tell(s, number, params);
  if (!answered) return false;
  return (channel && channel->answers.size() > place && channel->answers[place]) ||
         refuse("The SSH server refused the request.", log);
}

bool SshTransport::sendReqSubsystem(uint32_t channel, std::string_view name, SshReadParams& params, SocketParams& sp,
                                    LogBase& log) {
  DataBuffer payload;
  return sshPutString(name, payload) && sendChannelRequest(channel, "subsystem", payload.view(), true, params, sp, log);
}

bool SshTransport::sendChannelData(uint32_t number, const void* data, uint32_t n, SshReadParams& params,
                                   SocketParams& sp, LogBase& log) {
  constexpr uint32_t kAhead = 262144;  // encrypted before it is written
  const uint8_t* const from = static_cast<const uint8_t*>(data);
  State& s = *m_state;
  State::Guard guard(s.lock);
  uint32_t sent = 0;
  bool isClosed = false;
  const auto sendSome = [&] {
    SshChannel* const channel = s.find(number);
    isClosed = !channel || channel->receivedClose || channel->sentEof || channel->sentClose;
    if (isClosed) return true;
    s.channels->giveWindowBack(*channel);  // a server that waits for its own data to be read would not read ours
    if (s.engine->isExchangingKeys()) return false;
    const uint32_t before = sent;
    while (sent < n && s.outputSize() < kAhead) {
      const size_t some = s.channels->sendData(*channel, from + sent, n - sent, 0);
      if (some == 0) break;
      sent += uint32_t(some);
    }
    return sent > before || sent == n;
  };
  while (sent < n && !isClosed) {
    if (!s.waitForWriter(guard, kAhead, params.m_idleTimeout, sp, log) ||
        !s.waitUntil(guard, sendSome, {params.m_idleTimeout, params.m_readTimeout, number}, sp, log)) {
      tell(s, number, params);
      return false;
    }
  }
  const bool isWritten = s.flush(guard, params.m_idleTimeout.atLeast(MaxWait::ms(1)), sp, log);
  tell(s, number, params);
  return isClosed ? refuse("The channel is closed.", log) : isWritten;
}

bool SshTransport::sendChannelEof(uint32_t number, SocketParams& sp, LogBase& log) {
  State& s = *m_state;
  State::Guard guard(s.lock);
  sp.clearResults();
  SshChannel* const channel = s.find(number);
  if (!channel) return refuse("The channel is not open.", log);
  s.channels->sendEof(*channel);
  return s.flush(guard, s.idleTimeout, sp, log);
}

bool SshTransport::sendChannelClose(uint32_t number, SocketParams& sp, LogBase& log) {
  State& s = *m_state;
  State::Guard guard(s.lock);
  sp.clearResults();
  SshChannel* const channel = s.find(number);
  if (!channel) return refuse("The channel is not open.", log);
  s.channels->sendClose(*channel);
  return s.flush(guard, s.idleTimeout, sp, log);
}

bool SshTransport::closeChannel(SshReadParams& params, SocketParams& sp, LogBase& log) {
  const LogContextExitor context(log, "closeChannel", log.m_verboseLogging);
  const uint32_t number = params.m_channelNum;
  State& s = *m_state;
  State::Guard guard(s.lock);
  sp.clearResults();
  SshChannel* const channel = s.find(number);
  if (!channel) {
    tell(s, number, params);
    return refuse("Channel not found.", log);
  }
  if (channel->sentClose) log.LogInfo("CHANNEL_CLOSE already sent for this channel.");
  const Deadline end(params.m_readTimeout);
  const auto waitFor = [&](auto hasCome) {
    const auto isDone = [&] {
      SshChannel* const left = s.find(number);
      if (!left) return true;
      left->data.clear();
      s.channels->giveWindowBack(*left);
      return hasCome(*left);
    };
    return s.waitUntil(guard, isDone, {params.m_idleTimeout, end.left()}, sp, log);
  };
  // A server that hears of the close drops what its target has not taken yet.
  s.channels->sendEof(*channel);
  waitFor([](const SshChannel& left) { return left.receivedEof || left.receivedClose; });
  if (SshChannel* const left = s.find(number)) s.channels->sendClose(*left);
  const bool closed = waitFor([](const SshChannel& left) { return left.receivedClose; });
  tell(s, number, params);
  return closed;
}

bool SshTransport::readChannelData(uint32_t number, SshReadParams& params, SocketParams& sp, LogBase& log) {
  State& s = *m_state;
  State::Guard guard(s.lock);
  bool taken = false;
  const auto takeData = [&] {
    SshChannel* const channel = s.find(number);
    if (!channel) return true;
    s.channels->giveWindowBack(*channel);
    if (channel->data.isEmpty()) return channel->receivedEof || channel->receivedClose;
    taken = params.m_out->isEmpty() ? params.m_out->swapData(channel->data) : params.m_out->appendDb(channel->data);
    channel->data.clear();
    return true;
  };
  const bool ok = s.waitUntil(guard, takeData, {params.m_idleTimeout, params.m_readTimeout, number}, sp, log);
  tell(s, number, params);
  if (ok && !taken) sp.m_connectionClosed = true;  // the server has ended its side
  return taken;
}

// --- Looks and waits ------------------------------------------------------------------------------------------------

bool SshTransport::waitForChannel(uint32_t number, const Condition& condition, SshReadParams& params, SocketParams& sp,
                                  LogBase& log) {
  State& s = *m_state;
  State::Guard guard(s.lock);
  bool isGone = false;
  const auto isDone = [&] {
    if (number == kNoSshChannel) {
      if (!s.channels) return false;
      return std::any_of(s.channels->all().begin(), s.channels->all().end(),
                         [&](const auto& entry) { return !entry.second->isReleased && condition(*entry.second); });
    }
    SshChannel* const channel = s.find(number);
    isGone = !channel;
    if (isGone) return true;
    s.channels->giveWindowBack(*channel);
    return condition(*channel);
  };
  const bool holds = s.waitUntil(guard, isDone, {params.m_idleTimeout, params.m_readTimeout, number}, sp, log);
  tell(s, number, params);
  return holds && !isGone;
}

bool SshTransport::withChannel(uint32_t number, const std::function<void(SshChannel&)>& work) const {
  const std::lock_guard guard(m_state->lock);
  SshChannel* const channel = m_state->find(number);
  if (channel) work(*channel);
  return channel;
}

void SshTransport::releaseChannel(uint32_t number) {
  const std::lock_guard guard(m_state->lock);
  if (m_state->channels) m_state->channels->release(number);
}

// As a socket counts as closed when its peer has ended, though what he sent before can still be read.
bool SshTransport::isChannelOpen(uint32_t number) const {
  const std::lock_guard guard(m_state->lock);
  const SshChannel* const channel = m_state->find(number);
  if (!channel || !m_state->isUp() || channel->sentClose) return false;
  return !channel->data.isEmpty() || !(channel->receivedEof || channel->receivedClose);
}

static bool hasSomething(const SshChannel& channel) {
  return !channel.data.isEmpty() || channel.receivedEof || channel.receivedClose;
}

bool SshTransport::waitReadable(uint32_t number, MaxWait maxWait, SocketParams& sp, LogBase& log) {
  State& s = *m_state;
  State::Guard guard(s.lock);
  const uint64_t before = s.numMessages;
  const auto isDone = [&] {
    if (number == kNoSshChannel) return s.numMessages != before;
    const SshChannel* const channel = s.find(number);
    return !channel || hasSomething(*channel);
  };
  LogNull quiet;
  return s.waitUntil(guard, isDone, {maxWait, maxWait}, sp, log.m_verboseLogging ? log : quiet);
}

bool SshTransport::pollDataAvailable(uint32_t number, SocketParams& sp, LogBase& log) {
  return waitReadable(number, MaxWait::none(), sp, log);
}

// What is buffered already would never make the socket readable, so a handle that always is stands for it.
bool SshTransport::addToSocketSet(uint32_t number, TolvaneFdSet& set, int id) {
  const auto socket = getUnderlyingSocket();
  bool isReady = false;
  withChannel(number, [&](SshChannel& channel) { isReady = hasSomething(channel); });
  if (!isReady) return socket && socket->addToSocketSet(set, id);
  static WakeUpHandle& always = *new WakeUpHandle;
  always.ring();
  return set.addSocket(always.handle(), id);
}

}  // namespace tolvane
