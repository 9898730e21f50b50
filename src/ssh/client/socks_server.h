// The server's side of a SOCKS 4, 4a or 5 handshake: it takes what a client has sent, and says what to answer. It knows
// no socket. One thread at a time.
#pragma once
#include <cstdint>
#include <string>
#include <string_view>

#include "core/bytes/data_buffer.h"
#include "crypto/secret.h"

namespace tolvane {

class SocksServer {
 public:
  // With a name or a password, clients must give both. SOCKS 4 knows no passwords.
  SocksServer(std::string_view user, std::string_view password) : m_user(user), m_password(password) {}

  enum class Step : uint8_t { NeedsMore, Connects, Refused };
  // Takes from `received` what belongs to the handshake, and appends the answer. Once the client asks for a connection,
  // host() and port() tell where to, and the answer is that of reply().
  Step feed(DataBuffer& received, DataBuffer& answer);
  // The code is that of an SSH server that refused to open the channel.
  void reply(bool isConnected, uint32_t refusalCode, DataBuffer& answer) const;

  const std::string& host() const { return m_host; }
  uint16_t port() const { return m_port; }

 private:
  enum class Stage : uint8_t { Begin, Login, Request };

  bool wantsLogin() const { return !m_user.isEmpty() || !m_password.isEmpty(); }
  Step takeGreeting(std::string_view& rest, DataBuffer& answer);
  Step takeLogin(std::string_view& rest, DataBuffer& answer);
  Step takeRequest(std::string_view& rest, DataBuffer& answer);
  Step takeOldRequest(std::string_view& rest, DataBuffer& answer);
  void answerRequest(uint8_t code, DataBuffer& answer) const;

  SecretText m_user, m_password;
  Stage m_stage = Stage::Begin;
  bool m_isOld = false;  // SOCKS 4
  std::string m_host;
  uint16_t m_port = 0;
};

}  // namespace tolvane
