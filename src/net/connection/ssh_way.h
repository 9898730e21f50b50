// The way through an SSH server that all connections of a public object take. It is a setting, as a proxy is: neither
// the end of a connection nor the loss of the server ends it. Without the server nothing is connected, and nobody goes
// past it, until there is another one or the script does without.
//
// It belongs to the settings of connections (cls_tcp.h), and needs the same lock.
#pragma once
#include <cstdint>
#include <string_view>

#include "core/call/max_wait.h"
#include "core/object/ref.h"
#include "net/connection/ssh_road.h"

namespace tolvane {

class LogBase;
class SocketParams;
class _clsTcp;
class _qxPublicKey;

class SshWay {
 public:
  bool isSet() const { return m_isSet; }
  Ref<SshRoad> road(LogBase& log) const;  // the SSH connection, as long as it lives
  uint64_t number() const { return uint64_t(m_isSet) + reinterpret_cast<uintptr_t>(m_road.get()); }  // of this way

  // A failure, or no road, sets the way too.
  bool use(const Ref<SshRoad>& road);
  bool open(std::string_view host, uint32_t port, _clsTcp& settings, MaxWait maxSilence, SocketParams& sp,
            LogBase& log);
  bool logIn(std::string_view login, std::string_view password, SocketParams& sp, LogBase& log);
  bool logIn(std::string_view login, _qxPublicKey& key, SocketParams& sp, LogBase& log);
  void close(SocketParams& sp, LogBase& log);  // the last user of the SSH connection ends it

 private:
  template <class Do>
  bool logInWith(const char* failure, LogBase& log, Do logIn);

  bool m_isSet = false;
  Ref<SshRoad> m_road;
};

}  // namespace tolvane
