/*
 * Puts handles, plain addresses and fixed error numbers in front of the socket calls. The helper
 * failed() translates errno through kErrors and stores the result for getLastError(), so it has to
 * run before another call changes errno. New sockets pass through counted() and leave through
 * closeSocket(), which keeps numOpenSockets in step; the event of a WakeUpHandle stays outside
 * that count. SystemAddress converts addresses both ways, and waitForSockets() also carries
 * WakeUpHandle::sleep().
 */
#include "platform/socket_api.h"

#include <errno.h>
#include <netdb.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <string.h>
#include <sys/eventfd.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <array>

#include "platform/open_sockets.h"
#include "platform/system.h"

namespace tolvane {

// ---- error numbers ----

static constexpr struct {
  // The order of rows matters for texts: the first row with a number wins, so kSocketAborted is
  // described as ECONNABORTED, not as EPIPE.
  int cause;
  uint32_t number;
} kErrors[] = {
    {EACCES, kSocketNoAccess},
    {EINVAL, kSocketInvalid},
    {EMFILE, kSocketTooMany},
    {EAGAIN, kSocketWouldBlock},
    {EINPROGRESS, kSocketInProgress},
    {EPROTONOSUPPORT, kSocketNoProtocol},
    {ESOCKTNOSUPPORT, kSocketNoType},
    {EAFNOSUPPORT, kSocketNoFamily},
    {EADDRINUSE, kSocketAddressInUse},
    {EADDRNOTAVAIL, kSocketAddressNotAvailable},
    {ENETDOWN, kSocketNetworkDown},
    {ENETUNREACH, kSocketNetworkUnreachable},
    {ECONNABORTED, kSocketAborted},
    {ECONNRESET, kSocketReset},
    {ENOBUFS, kSocketNoBuffers},
    {ENOTCONN, kSocketNotConnected},
    {ETIMEDOUT, kSocketTimedOut},
    {ECONNREFUSED, kSocketRefused},
    {EHOSTUNREACH, kSocketHostUnreachable},
    // Further causes for the numbers above.
    {EPIPE, kSocketAborted},
    {ENFILE, kSocketTooMany},
    {ENOMEM, kSocketNoBuffers},
    {EPERM, kSocketNoAccess},  // a firewall of this machine
};

const char* getSocketErrorText(uint32_t number) {
  switch (number) {
    case kHostNotFound:
      return "The name is not known";
    case kHostTryAgain:
      return "The name servers do not answer";
    case kHostNoRecovery:
      return "The name servers refuse to answer";
    case kHostNoData:
      return "The name has no address";
  }
  for (const auto& error : kErrors)
    if (error.number == number) return strerrordesc_np(error.cause);
  return nullptr;
}

// Returns false so that callers can end with "|| failed()". The default argument reads errno anew
// at each call.
static bool failed(int cause = errno) {
  const auto* error = std::find_if(std::begin(kErrors), std::end(kErrors), [=](auto& e) { return e.cause == cause; });
  // A cause without a row stays recognizable: ENOTSOCK becomes kErrorOther + ENOTSOCK.
  setLastError(error != std::end(kErrors) ? error->number : kErrorOther + static_cast<uint32_t>(cause), cause);
  return false;
}

// Repeats a call that a signal interrupted. connect() and close() must stay out of this: after
// EINTR, Linux goes on connecting, and has already released the descriptor.
template <class Call>
static auto untilDone(Call call) {
  auto result = call();
  while (result < 0 && errno == EINTR) result = call();
  return result;
}

// ---- addresses ----

namespace {

// Made empty, it offers its full size as the room that getsockname and getpeername may fill; made
// from an address, its length is exactly that of the family.
struct SystemAddress {
  SystemAddress() = default;
  explicit SystemAddress(const SocketAddress& from) {
    if (from.isIpv6()) {
      sockaddr_in6 v6 = {};
      v6.sin6_family = AF_INET6;
      v6.sin6_port = htons(from.port);
      v6.sin6_scope_id = from.scope;
      memcpy(&v6.sin6_addr, from.ip.data(), 16);
      memcpy(&bytes, &v6, length = sizeof v6);
    } else {
      sockaddr_in v4 = {};
      v4.sin_family = AF_INET;
      v4.sin_port = htons(from.port);
      // A shorter ip leaves zeros behind it, so an empty one means 0.0.0.0.
      memcpy(&v4.sin_addr, from.ip.data(), std::min<size_t>(from.ip.size(), 4));
      memcpy(&bytes, &v4, length = sizeof v4);
    }
  }

  // The port returns to host order while the ip bytes stay as they are. Any other family sets the
  // last error and leaves out untouched.
  bool get(SocketAddress& out) const {
    if (bytes.ss_family == AF_INET6) {
      sockaddr_in6 v6;
      memcpy(&v6, &bytes, sizeof v6);
      out = {std::string(reinterpret_cast<const char*>(&v6.sin6_addr), 16), ntohs(v6.sin6_port), v6.sin6_scope_id};
    } else if (bytes.ss_family == AF_INET) {
      sockaddr_in v4;
      memcpy(&v4, &bytes, sizeof v4);
      out = {std::string(reinterpret_cast<const char*>(&v4.sin_addr), 4), ntohs(v4.sin_port)};
    } else {
      return failed(EAFNOSUPPORT);
    }
    return true;
  }

  sockaddr* get() { return reinterpret_cast<sockaddr*>(&bytes); }

  sockaddr_storage bytes = {};
  socklen_t length = sizeof bytes;
};

}  // namespace

bool getSocketName(SocketHandle socket, SocketAddress& out) {
  SystemAddress address;
  return getsockname(socket, address.get(), &address.length) == 0 ? address.get(out) : failed();
}

bool getPeerName(SocketHandle socket, SocketAddress& out) {
  SystemAddress address;
  return getpeername(socket, address.get(), &address.length) == 0 ? address.get(out) : failed();
}

bool lookUpHost(const char* host, HostFamily family, std::vector<SocketAddress>& addresses) {
  addrinfo hints = {};
  hints.ai_family = family == HostFamily::Ipv4 ? AF_INET : family == HostFamily::Ipv6 ? AF_INET6 : AF_UNSPEC;
  // Without a fixed type, getaddrinfo would list the same address once for each socket type.
  hints.ai_socktype = SOCK_STREAM;
  addrinfo* list = nullptr;
  const int answer = getaddrinfo(host, nullptr, &hints, &list);
  // Only this answer has its cause in errno; the others are codes of the resolver itself.
  if (answer == EAI_SYSTEM) return failed();
  if (answer != 0) {
    setLastError(answer == EAI_AGAIN    ? kHostTryAgain
                 : answer == EAI_FAIL   ? kHostNoRecovery
                 : answer == EAI_NODATA ? kHostNoData
                                        : kHostNotFound);
    return false;
  }
  for (const addrinfo* entry = list; entry; entry = entry->ai_next) {
    SystemAddress address;
    memcpy(&address.bytes, entry->ai_addr, std::min<size_t>(entry->ai_addrlen, sizeof address.bytes));
    SocketAddress found;
    // Results are added behind what the caller's list already holds. Entries of other families are
    // skipped without making the look-up fail.
    if (address.get(found)) addresses.push_back(std::move(found));
  }
  freeaddrinfo(list);
  return true;
}

// ---- making and closing ----

static SocketHandle counted(int socket) {
  if (socket < 0) return failed(), kNoSocket;
  ++numOpenSockets;
  return socket;
}

static SocketHandle openSocket(bool ipv6, int type) {
  // Both flags are set as the socket is made: with a later fcntl, a program started by another
  // thread in between could inherit it.
  return counted(::socket(ipv6 ? AF_INET6 : AF_INET, type | SOCK_NONBLOCK | SOCK_CLOEXEC, 0));
}

SocketHandle openTcpSocket(bool ipv6) { return openSocket(ipv6, SOCK_STREAM); }
SocketHandle openUdpSocket(bool ipv6) { return openSocket(ipv6, SOCK_DGRAM); }

bool shutdownSocket(SocketHandle socket, SocketSide side) {
  const int how = side == SocketSide::Receive ? SHUT_RD : side == SocketSide::Send ? SHUT_WR : SHUT_RDWR;
  return shutdown(socket, how) == 0 || failed();
}

bool closeSocket(SocketHandle socket) {
  // After EINTR the descriptor is gone on Linux, so this counts as closed. A second try could
  // close a socket that another thread has just been given under the same number.
  if (close(socket) != 0 && errno != EINTR) return failed();
  --numOpenSockets;
  return true;
}

bool resetSocket(SocketHandle socket) {
  // Lingering for zero seconds makes close() discard unsent data and send a TCP reset instead of
  // an ordinary end.
  const linger atOnce = {1, 0};
  setsockopt(socket, SOL_SOCKET, SO_LINGER, &atOnce, sizeof atOnce);
  return closeSocket(socket);
}

ConnectStart startConnect(SocketHandle socket, const SocketAddress& to) {
  SystemAddress address(to);
  if (connect(socket, address.get(), address.length) == 0) return ConnectStart::Done;
  // An interrupted connect() goes on in the background, just like one in progress, so the caller
  // waits for both in the same way.
  if (errno == EINPROGRESS || errno == EINTR) return ConnectStart::Waiting;
  failed();
  return ConnectStart::Failed;
}

// Reading SO_ERROR also clears it, so the same failure is told once. The return value says only
// whether the question could be asked; the failure itself goes into number.
bool getSocketFailure(SocketHandle socket, uint32_t& number) {
  int cause = 0;
  socklen_t length = sizeof cause;
  if (getsockopt(socket, SOL_SOCKET, SO_ERROR, &cause, &length) != 0) return failed();
  if (cause != 0) failed(cause);
  // failed(cause) has just stored the translated number: ECONNREFUSED arrives here as
  // kSocketRefused.
  number = cause == 0 ? 0 : getLastError();
  return true;
}

bool bindSocket(SocketHandle socket, const SocketAddress& to) {
  const int on = 1;  // or IPv4 clients would come as mapped addresses, and take the port of IPv4 too
  // This has to come before bind(), after which the system no longer accepts the change.
  if (to.isIpv6() && setsockopt(socket, IPPROTO_IPV6, IPV6_V6ONLY, &on, sizeof on) != 0) return failed();
  SystemAddress address(to);
  return bind(socket, address.get(), address.length) == 0 || failed();
}

bool listenOnSocket(SocketHandle socket, int backlog) { return listen(socket, backlog) == 0 || failed(); }

SocketHandle acceptFromSocket(SocketHandle listening) {
  // On Linux an accepted socket does not inherit these flags from the listening one, so they are
  // given again.
  return counted(untilDone([=] { return accept4(listening, nullptr, nullptr, SOCK_NONBLOCK | SOCK_CLOEXEC); }));
}

// ---- bytes ----

int64_t receiveFromSocket(SocketHandle socket, void* out, size_t n, bool peek) {
  // Peeked bytes stay in the queue, and the next call gets them again.
  const ssize_t some = untilDone([=] { return recv(socket, out, n, peek ? MSG_PEEK : 0); });
  if (some < 0) failed();
  return some;
}

int64_t sendToSocket(SocketHandle socket, const void* bytes, size_t n) {
  // May take fewer than n bytes, and the caller has to send the rest. MSG_NOSIGNAL turns SIGPIPE
  // into EPIPE, reported as kSocketAborted.
  const ssize_t some = untilDone([=] { return send(socket, bytes, n, MSG_NOSIGNAL); });
  if (some < 0) failed();
  return some;
}

bool sendDatagram(SocketHandle socket, const void* bytes, size_t n, const SocketAddress& to) {
  SystemAddress address(to);
  // A datagram goes out whole or not at all, so there is no rest to send as with a stream.
  return untilDone([&] { return sendto(socket, bytes, n, MSG_NOSIGNAL, address.get(), address.length); }) ==
             static_cast<ssize_t>(n) ||
         failed();
}

// ---- options ----

static constexpr struct {
  // The rows follow the order of SocketOption, whose value is the index here; a new option needs
  // its row at the same place.
  int level, name;
} kOptions[] = {{IPPROTO_TCP, TCP_NODELAY}, {SOL_SOCKET, SO_KEEPALIVE}, {SOL_SOCKET, SO_REUSEADDR},
                {SOL_SOCKET, SO_BROADCAST}, {SOL_SOCKET, SO_SNDBUF},    {SOL_SOCKET, SO_RCVBUF},
                {IPPROTO_TCP, TCP_QUICKACK}};

bool setSocketOption(SocketHandle socket, SocketOption option, int value) {
  const auto [level, name] = kOptions[static_cast<int>(option)];
  if (setsockopt(socket, level, name, &value, sizeof value) != 0) return failed();
  if (option != SocketOption::KeepAlive || value == 0) return true;
  const int seconds = 60;  // the system would ask for the first time after two hours
  // The first probe comes after a silent minute, and unanswered ones are repeated every minute.
  return (setsockopt(socket, IPPROTO_TCP, TCP_KEEPIDLE, &seconds, sizeof seconds) == 0 &&
          setsockopt(socket, IPPROTO_TCP, TCP_KEEPINTVL, &seconds, sizeof seconds) == 0) ||
         failed();
}

bool getSocketOption(SocketHandle socket, SocketOption option, int& value) {
  const auto [level, name] = kOptions[static_cast<int>(option)];
  socklen_t length = sizeof value;
  if (getsockopt(socket, level, name, &value, &length) != 0) return failed();
  // The system keeps books in the buffers, and tells twice the size that was set.
  if (option == SocketOption::SendBuffer || option == SocketOption::ReceiveBuffer) value /= 2;
  return true;
}

// ---- waiting ----

static int pollFor(pollfd* entries, size_t count, uint32_t timeoutMs) {
  // A fixed end keeps signals from stretching the wait: after EINTR just the remaining time is
  // used.
  const int64_t end = monotonicMs() + timeoutMs;
  for (int64_t left = timeoutMs;; left = std::max<int64_t>(end - monotonicMs(), 0)) {
    const int ready = poll(entries, count, int(std::min<int64_t>(left, INT32_MAX)));
    // poll() takes an int, so 3,000,000,000 ms begin with a round of 2,147,483,647. Its end
    // without a result is not yet the time-out, and about 852,516,353 ms follow.
    if (ready > 0 || (ready == 0 && left <= INT32_MAX)) return ready;
    if (ready < 0 && errno != EINTR) {
      failed();
      return -1;
    }
  }
}

int waitForSockets(SocketWait* sockets, size_t count, uint32_t timeoutMs) {
  // Up to four sockets need no allocation.
  std::array<pollfd, 4> few;
  std::vector<pollfd> many(count > few.size() ? count : 0);
  pollfd* const entries = many.empty() ? few.data() : many.data();
  for (size_t i = 0; i < count; ++i) {
    const SocketWait& socket = sockets[i];
    // poll() ignores a negative descriptor and sets its revents to 0. So kNoSocket drops out while
    // both arrays keep the same indexes.
    entries[i] = {socket.socket, short((socket.forRead ? POLLIN : 0) | (socket.forWrite ? POLLOUT : 0)), 0};
  }
  if (pollFor(entries, count, timeoutMs) < 0) return -1;
  int ready = 0;
  for (size_t i = 0; i < count; ++i) {
    const int found = entries[i].revents;
    // A number that is not open fails the whole wait; entries before it may already have their
    // answers.
    if (found & POLLNVAL) {
      failed(ENOTSOCK);
      return -1;
    }
    // poll() reports errors and hang-ups unasked, so forRead and forWrite limit the answers to the
    // sides wanted.
    sockets[i].canRead = sockets[i].forRead && (found & (POLLIN | POLLERR | POLLHUP));
    sockets[i].canWrite = sockets[i].forWrite && (found & (POLLOUT | POLLERR | POLLHUP));
    // A socket that is ready both ways adds 1, not 2.
    ready += sockets[i].canRead || sockets[i].canWrite;
  }
  return ready;
}

WakeUpHandle::~WakeUpHandle() {
  // Closed directly, as closeSocket() would lower a count that never included it.
  if (m_event != kNoSocket) close(m_event);
}

void WakeUpHandle::ring() {
  const std::lock_guard guard(m_lock);
  // Written only on the change to rung, so the event's count stays at 1 however often it rings.
  // Before handle() has made the event, the flag alone remembers the ring.
  if (!m_rung && m_event != kNoSocket) eventfd_write(m_event, 1);
  m_rung = true;
}

void WakeUpHandle::clear() {
  const std::lock_guard guard(m_lock);
  eventfd_t count;
  // One read sets the count to zero, which ends the readable state. The check on m_rung avoids a
  // read with nothing to fetch.
  if (m_rung && m_event != kNoSocket) eventfd_read(m_event, &count);
  m_rung = false;
}

bool WakeUpHandle::isRung() const {
  const std::lock_guard guard(m_lock);
  return m_rung;
}

SocketHandle WakeUpHandle::handle() {
  const std::lock_guard guard(m_lock);
  // Starting at m_rung, 0 or 1, keeps a ring that came before the event existed. If eventfd fails,
  // m_event remains kNoSocket and the next call tries again.
  if (m_event == kNoSocket) m_event = eventfd(m_rung, EFD_CLOEXEC | EFD_NONBLOCK);
  return m_event;
}

bool WakeUpHandle::sleep(uint32_t ms) {
  // An earlier ring ends the wait at once. Nothing is cleared here, so without clear() the next
  // sleep returns immediately too.
  SocketWait wait{handle(), true};
  waitForSockets(&wait, 1, ms);
  // The flag decides, not the result of the wait, so a ring is noticed even if no event could be
  // made.
  return isRung();
}

}  // namespace tolvane
