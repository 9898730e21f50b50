// The inner parts of TolvaneSocket, for its own sources.
#pragma once
#include <utility>

#include "core/log/log_base.h"
#include "core/log/refuse.h"
#include "net/connection/bandwidth_throttle.h"
#include "net/connection/performance_mon.h"
#include "net/socket/tolvane_socket.h"

namespace tolvane {

class TolvaneSocket::OpenSocket {
 public:
  OpenSocket(SocketHandle socket, bool ipv6) : handle(socket), isIpv6(ipv6) {}
  OpenSocket(const OpenSocket&) = delete;
  OpenSocket& operator=(const OpenSocket&) = delete;
  ~OpenSocket() { closeSocket(handle); }

  const SocketHandle handle;
  const bool isIpv6;
};

struct TolvaneSocket::Flow {
  BandwidthThrottle throttleUp, throttleDown;
  PerformanceMon sendRate{PerformanceMon::kSend}, receiveRate{PerformanceMon::kReceive};
};

// Sets a flag for a scope, unless another thread has it.
class TolvaneSocket::Busy {
 public:
  explicit Busy(std::atomic<bool>& flag) : m_flag(flag.exchange(true) ? nullptr : &flag) {}
  Busy(const Busy&) = delete;
  Busy& operator=(const Busy&) = delete;
  ~Busy() {
    if (m_flag) *m_flag = false;
  }
  explicit operator bool() const { return m_flag != nullptr; }

 private:
  std::atomic<bool>* const m_flag;
};

}  // namespace tolvane
