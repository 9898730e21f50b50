/*
 * Connects a socket to a SOCKS4 or SOCKS5 proxy and has the proxy open the way to a target host
 * and port. One SocksTalk object serves a single attempt: the target is checked first, then the
 * proxy is connected, and then messages and answers follow each other strictly in turn. Requests
 * are built in m_message, which send empties. Answers land in m_answer, where the next receive
 * overwrites them. After success the next byte on the socket is the target's.
 */
#include <string>

#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "net/connection/cls_tcp.h"
#include "net/connection/proxy_connect.h"
#include "net/socket/host_resolver.h"
#include "net/socket/tolvane_socket.h"
#include "platform/ip_address.h"
#include "text/host_name.h"

namespace tolvane {

namespace {

// The settings are copied first: scripts may change them while a call waits.
class SocksTalk {
 public:
  SocksTalk(int version, TolvaneSocket& socket, _clsTcp& settings, MaxWait maxWait, SocketParams& sp, LogBase& log)
      : m_version(version), m_socket(socket), m_settings(settings), m_maxWait(maxWait), m_sp(sp), m_log(log) {
    settings.getSocksHostnameAnsi(m_proxyHost);
    settings.getSocksUsernameAnsi(m_user);
    settings.getSocksPasswordAnsi(m_password);
    m_proxyPort = settings.m_socksPort;
    // During a SOCKS5 login this buffer holds the password.
    m_message.setSecureFlag(true);
  }

  bool connect4(std::string_view host, uint32_t port);
  bool connect5(std::string_view host, uint32_t port);

 private:
  // Only the first "#" is replaced, so a text should hold one at most. Callers return the result
  // as their own failure.
  bool fail(const char* what) {  // where "#" stands for the protocol
    StringBuffer text(what);
    text.replaceFirstOccurrence("#", m_version == 4 ? "SOCKS4" : "SOCKS5");
    return refuse(text.getString(), m_log);
  }
  bool fail(const char* what, const char* tag, uint32_t value) {
    m_log.LogDataUint32(tag, value);
    return fail(what);
  }
  void logProxy(bool withUser) {
    m_log.LogDataSb("socksHostname", m_proxyHost);
    m_log.LogDataLong("socksPort", m_proxyPort);
    if (withUser) m_log.LogDataSb("socksUsername", m_user);
  }
  bool begin(uint32_t targetPort);
  bool connectToProxy();
  bool send(const char* failure);
  bool receive(size_t n, const char* failure);
  bool login();
  bool readBoundAddress();

  const int m_version;
  TolvaneSocket& m_socket;
  _clsTcp& m_settings;
  const MaxWait m_maxWait;
  // Leaves no time until connectToProxy sets it, so nothing may be received before that.
  Deadline m_end{MaxWait::none()};  // for all answers together
  SocketParams& m_sp;
  LogBase& m_log;
  StringBuffer m_proxyHost, m_user, m_password;
  int32_t m_proxyPort;
  DataBuffer m_message;  // that is built next
  // The longest answer read in one piece is a domain name, whose length comes in one byte: 255 at
  // most.
  uint8_t m_answer[256];
};

bool SocksTalk::begin(uint32_t targetPort) {
  if (m_proxyPort == 0 || m_proxyHost.isEmpty()) return fail("No # hostname and/or port");
  {
    const LogContextExitor context(m_log, m_version == 4 ? "SOCKS4" : "SOCKS5");
    logProxy(true);
  }
  const std::string proxy = m_proxyHost.getString() + (":" + std::to_string(targetPort));
  if (m_sp.m_monitor) m_sp.m_monitor->progressInfo(m_version == 4 ? "Socks4Connect" : "Socks5Connect", proxy.c_str());
  // The port goes out in 16 bits later, where the cast would turn 65616 into 80.
  return (targetPort != 0 && targetPort <= 65535) || fail("This is no port number.", "port", targetPort);
}

bool SocksTalk::connectToProxy() {
  if (m_socket.connectSocket(m_proxyHost.view(), uint32_t(m_proxyPort), m_settings, m_sp, m_log)) {
    // The clock starts once the proxy is connected, so a slow connect takes nothing from the time
    // for the answers.
    m_end = Deadline(m_maxWait);
    return true;
  }
  logProxy(false);
  return fail("Failed to connect to # server.");
}

bool SocksTalk::send(const char* failure) {
  uint32_t sent;
  const bool ok =
      m_socket.sendBytes(m_message.getData(), m_message.getSize(), 2048, false, m_maxWait, sent, m_sp, m_log);
  // Cleared after a failure too: the next message has to start empty, and this one may have held
  // the password.
  m_message.secureClear();
  return ok || fail(failure);
}

// Fills m_answer from its start with exactly n bytes. Each call gets what is left of the common
// deadline: if the first answer took 4 of 10 seconds, the next has 6.
bool SocksTalk::receive(size_t n, const char* failure) {
  uint32_t received;
  return m_socket.receiveBytesExact(m_answer, uint32_t(n), m_end.left(), received, m_sp, m_log) || fail(failure);
}

// A SOCKS4 request as built here carries an IPv4 address and no name, so the target is looked up
// on this side, before the proxy is connected.
bool SocksTalk::connect4(std::string_view host, uint32_t port) {
  if (!begin(port)) return false;
  StringBuffer address;
  if (!dnsLookup(host, m_settings.m_connectTimeout, m_sp, m_log, address)) {
    // An abort goes before a time-out, and both go before the general lookup failure.
    m_sp.m_failReason = m_sp.m_aborted ? kFailAborted : m_sp.m_timedOut ? kFailDnsTimeout : kFailDnsLookup;
    m_log.LogData("hostname", std::string(host).c_str());
    return fail("DNS lookup of target hostname failed. (for #)");
  }
  const std::string ip = ipAddressBytes(address.getString());
  if (ip.size() != 4) return fail("# knows no IPv6 addresses.");  // it would take the first half for an IPv4 one
  if (!connectToProxy()) return false;
  // Version 4, command 1 for connect, the port with its high byte first, four address bytes, then
  // the user name with a closing zero. Port 80 and user "bob" give 12 bytes: 4 1 0 80, the
  // address, b o b 0.
  m_message.append("\4\1", 2);
  m_message.appendUint16_be(uint16_t(port));
  m_message.append(ip);
  m_message.appendSb(m_user);
  m_message.appendChar(0);
  if (!send("Failed to send connect request to # server.") ||
      !receive(8, "Failed to receive reply to # connect request."))
    return false;
  // The second byte of the reply is the result, and 90 means granted.
  return m_answer[1] == 90 || fail("# connect request denied.", "resultCode", m_answer[1]);
}

// Runs when the server has chosen method 2. A server may name it even if only method 0 was
// offered, so both texts are tested for being empty here.
bool SocksTalk::login() {
  if (m_user.isEmpty()) return fail("# username is empty.");
  if (m_password.isEmpty()) return fail("# password is empty.");
  m_message.appendChar(1);
  for (const StringBuffer* text : {&m_user, &m_password}) {
    // The length goes before each text in one byte, which is enough because connect5 has refused
    // longer ones. "bob" and "pw" give 1 3 b o b 2 p w.
    m_message.appendChar(uint8_t(text->getSize()));
    m_message.appendSb(*text);
  }
  if (!send("Failed to send username/password to # server.") ||
      !receive(2, "Failed to receive username/password reply from # server."))
    return false;
  if (m_answer[1] == 0) return true;
  m_sp.m_failReason = kFailProxyLogin;
  m_log.LogDataSb("username", m_user);
  return fail("# server rejected username/password");
}

// Nobody needs the address from which the proxy connects, but it comes before the target's first byte.
bool SocksTalk::readBoundAddress() {
  // Copied because the receives below overwrite m_answer, while the type still selects the failure
  // text.
  const uint8_t type = m_answer[3];
  if (m_log.m_verboseLogging) m_log.LogDataUint32("responseAddressType", type);
  size_t size = type == 1 ? 4 : type == 4 ? 16 : 0;
  if (type == 3) {
    if (!receive(1, "Failed to receive domain name length from # server.")) return false;
    size = m_answer[0];
  } else if (size == 0) {
    return fail("Invalid response from # server");
  }
  // A domain name of length 0 has no bytes to wait for, so only the port is read. For IPv4, 4 and
  // 2 bytes follow the 4 that connect5 has read, 10 in all.
  return (size == 0 || receive(size, type == 1   ? "Failed to receive IPv4 address from # server."
                                     : type == 4 ? "Failed to receive IPv6 address from # server."
                                                 : "Failed to receive domain name from # server.")) &&
         receive(2, "Failed to receive port reply from # server.");
}

bool SocksTalk::connect5(std::string_view host, uint32_t port) {
  if (!begin(port)) return false;
  StringBuffer target(withoutBrackets(trimmedView(host)));
  if (!target.containsChar('.') && !target.containsChar(':')) {
    StringBuffer address;  // only this network knows such names, so the proxy may not
    // A failed lookup isn't final: the name then goes to the proxy as it is. Only an abort ends
    // the attempt here.
    if (dnsLookup(target.view(), m_maxWait, m_sp, m_log, address)) target.setStringSb(address);
    if (m_sp.m_aborted) return false;
  }
  if (target.isEmpty()) return fail("No target hostname for # connection.");
  const std::string ip = ipAddressBytes(target.getString());
  if (ip.empty() && target.view().find_first_not_of("0123456789.") == std::string_view::npos) {
    m_log.LogDataSb("ipAddress3", target);
    return fail("Invalid # destination IP address");
  }
  // Each of these lengths is sent as one byte, in which 256 would become 0.
  for (const StringBuffer* text : {&target, &m_user, &m_password})
    if (text->getSize() > 255) return fail("A name or password for the # server is longer than 255 bytes.");
  if (!connectToProxy()) return false;

  if (m_user.isEmpty() || m_password.isEmpty()) {
    m_log.LogInfo("No SOCKS5 username and/or password, requesting No-Authentication...");
    m_message.append("\5\1\0", 3);
  } else {
    // The length is given since the text contains a zero byte. It offers two methods, 0 for no
    // login and 2 for username and password, and the server picks one.
    m_message.append("\5\2\0\2", 4);
  }
  if (!send("Failed to send version identifier to # server.") ||
      !receive(2, "Failed to receive method-select reply from # server."))
    return false;
  if (m_answer[1] != 0 && m_answer[1] != 2) return fail("No acceptable # methods", "method", m_answer[1]);
  if (m_answer[1] == 2 && !login()) return false;

  m_message.append("\5\1\0", 3);
  // Type 1 is IPv4, 3 a name with its length in front, 4 IPv6. For example.com and port 443 the
  // request is 5 1 0 3 11, the 11 letters, then 1 187: 18 bytes.
  m_message.appendChar(ip.empty() ? 3 : ip.size() == 4 ? 1 : 4);
  if (ip.empty()) m_message.appendChar(uint8_t(target.getSize()));
  m_message.append(ip.empty() ? target.view() : ip);
  m_message.appendUint16_be(uint16_t(port));
  if (!send("Failed to send connection request to # server.") ||
      !receive(4, "Failed to receive response from # server.."))
    return false;
  if (m_answer[1] != 0) return fail("# server rejected connection request", "status", m_answer[1]);
  return readBoundAddress();
}

}  // namespace

// After a failure the socket may still be connected to the proxy, as nothing here closes it.
bool proxySocks4Connect(TolvaneSocket& socket, std::string_view host, uint32_t port, _clsTcp& settings, MaxWait maxWait,
                        SocketParams& sp, LogBase& log) {
  const LogContextExitor context(log, "socks4Connect");
  return SocksTalk(4, socket, settings, maxWait, sp, log).connect4(host, port);
}

bool proxySocks5Connect(TolvaneSocket& socket, std::string_view host, uint32_t port, _clsTcp& settings, MaxWait maxWait,
                        SocketParams& sp, LogBase& log) {
  const LogContextExitor context(log, "socks5Connect");
  return SocksTalk(5, socket, settings, maxWait, sp, log).connect5(host, port);
}

}  // namespace tolvane
