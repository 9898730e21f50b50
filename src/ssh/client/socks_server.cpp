#include "ssh/client/socks_server.h"

#include "core/string/cstring.h"
#include "platform/ip_address.h"

namespace tolvane {
namespace {

constexpr uint8_t kVersion4 = 4, kVersion5 = 5, kConnect = 1;
constexpr uint8_t kNoLogin = 0, kPassword = 2, kNoneFits = 0xFF;
constexpr uint8_t kIpv4 = 1, kName = 3, kIpv6 = 4;
constexpr uint8_t kGranted = 0, kFailed = 1, kNotAllowed = 2, kRefused = 5, kNoCommand = 7, kNoAddressType = 8;
constexpr uint8_t kGranted4 = 90, kFailed4 = 91;

// Takes fields from the front; false while they have not all come.
class Fields {
 public:
  explicit Fields(std::string_view rest) : m_rest(rest) {}
  bool bytes(size_t n, std::string_view& out) {
    if (m_rest.size() < n) return false;
    out = m_rest.substr(0, n);
    m_rest.remove_prefix(n);
    return true;
  }
  bool byte(uint8_t& out) {
    std::string_view one;
    if (!bytes(1, one)) return false;
    out = uint8_t(one[0]);
    return true;
  }
  bool counted(std::string_view& out) {  // with its length in front
    uint8_t n;
    return byte(n) && bytes(n, out);
  }
  bool ended(std::string_view& out) {  // with a zero behind
    const size_t n = m_rest.find('\0');
    if (n == m_rest.npos) return false;
    std::string_view zero;
    return bytes(n, out) && bytes(1, zero);
  }
  bool port(uint16_t& out) {
    uint8_t high, low;
    if (!byte(high) || !byte(low)) return false;
    out = uint16_t(high << 8 | low);
    return true;
  }
  std::string_view rest() const { return m_rest; }

 private:
  std::string_view m_rest;
};

bool isSame(std::string_view a, std::string_view b) {
  return constantTimeEquals(a.data(), a.size(), b.data(), b.size());
}

}  // namespace

SocksServer::Step SocksServer::feed(DataBuffer& received, DataBuffer& answer) {
  for (;;) {
    std::string_view rest = received.view();
    if (rest.empty()) return Step::NeedsMore;
    const Stage before = m_stage;
    Step step = Step::Refused;
    if (m_stage == Stage::Login) {
      step = takeLogin(rest, answer);
    } else if (m_stage == Stage::Request) {
      step = takeRequest(rest, answer);
    } else if (rest[0] == kVersion4) {
      step = takeOldRequest(rest, answer);
    } else if (rest[0] == kVersion5) {
      step = takeGreeting(rest, answer);
    }
    received.removeHead(received.getSize() - uint32_t(rest.size()));
    if (step != Step::NeedsMore || m_stage == before) return step;
  }
}

SocksServer::Step SocksServer::takeGreeting(std::string_view& rest, DataBuffer& answer) {
  Fields fields(rest);
  uint8_t version;
  std::string_view methods;
  if (!fields.byte(version) || !fields.counted(methods)) return Step::NeedsMore;
  rest = fields.rest();
  const bool canLogIn = methods.find(char(kPassword)) != methods.npos;
  const bool canDoWithout = !wantsLogin() && methods.find(char(kNoLogin)) != methods.npos;
  const uint8_t method = canDoWithout ? kNoLogin : canLogIn ? kPassword : kNoneFits;
  answer.appendChar(kVersion5);
  answer.appendChar(method);
  m_stage = method == kPassword ? Stage::Login : Stage::Request;
  return method == kNoneFits ? Step::Refused : Step::NeedsMore;
}

SocksServer::Step SocksServer::takeLogin(std::string_view& rest, DataBuffer& answer) {
  constexpr uint8_t kLoginVersion = 1;
  Fields fields(rest);
  uint8_t version;
  std::string_view user, password;
  if (!fields.byte(version) || !fields.counted(user) || !fields.counted(password)) return Step::NeedsMore;
  rest = fields.rest();
  const bool isUser = isSame(user, m_user.view()), isPassword = isSame(password, m_password.view());
  const bool isWelcome = version == kLoginVersion && (!wantsLogin() || (isUser && isPassword));
  answer.appendChar(kLoginVersion);
  answer.appendChar(isWelcome ? 0 : 1);
  m_stage = Stage::Request;
  return isWelcome ? Step::NeedsMore : Step::Refused;
}

SocksServer::Step SocksServer::takeRequest(std::string_view& rest, DataBuffer& answer) {
  Fields fields(rest);
  uint8_t version, command, reserved, type;
  std::string_view address;
  if (!fields.byte(version) || !fields.byte(command) || !fields.byte(reserved) || !fields.byte(type))
    return Step::NeedsMore;
  const bool isKnown = type == kIpv4 || type == kIpv6 || type == kName;
  if (version != kVersion5 || !isKnown) {
    answerRequest(version != kVersion5 ? kFailed : kNoAddressType, answer);
    return Step::Refused;
  }
  if (!(type == kName ? fields.counted(address) : fields.bytes(type == kIpv4 ? 4 : 16, address)) ||
      !fields.port(m_port))
    return Step::NeedsMore;
  m_host = type == kName ? std::string(address) : ipAddressText(address);
  rest = fields.rest();
  if (command == kConnect && !m_host.empty()) return Step::Connects;
  answerRequest(command == kConnect ? kFailed : kNoCommand, answer);
  return Step::Refused;
}

SocksServer::Step SocksServer::takeOldRequest(std::string_view& rest, DataBuffer& answer) {
  m_isOld = true;
  Fields fields(rest);
  uint8_t version, command;
  std::string_view address, user, name;
  if (!fields.byte(version) || !fields.byte(command) || !fields.port(m_port) || !fields.bytes(4, address) ||
      !fields.ended(user))
    return Step::NeedsMore;
  const bool hasName = address.starts_with(std::string_view("\0\0\0", 3)) && address[3] != 0;  // SOCKS 4a
  if (hasName && !fields.ended(name)) return Step::NeedsMore;
  m_host = hasName ? std::string(name) : ipAddressText(address);
  rest = fields.rest();
  const bool isWelcome = m_password.isEmpty() && (m_user.isEmpty() || isSame(user, m_user.view()));
  if (command == kConnect && isWelcome && !m_host.empty()) return Step::Connects;
  answerRequest(kFailed4, answer);
  return Step::Refused;
}

void SocksServer::answerRequest(uint8_t code, DataBuffer& answer) const {
  // The address of our end is not known here, and clients don't ask.
  if (m_isOld) {
    answer.appendChar(0);
    answer.appendChar(code);
    answer.appendCharN(0, 6);
  } else {
    for (const uint8_t byte : {kVersion5, code, uint8_t{0}, kIpv4}) answer.appendChar(byte);
    answer.appendCharN(0, 6);
  }
}

void SocksServer::reply(bool isConnected, uint32_t refusalCode, DataBuffer& answer) const {
  constexpr uint32_t kProhibited = 1, kConnectFailed = 2;  // in SSH
  if (m_isOld) return answerRequest(isConnected ? kGranted4 : kFailed4, answer);
  answerRequest(isConnected                     ? kGranted
                : refusalCode == kProhibited    ? kNotAllowed
                : refusalCode == kConnectFailed ? kRefused
                                                : kFailed,
                answer);
}

}  // namespace tolvane
