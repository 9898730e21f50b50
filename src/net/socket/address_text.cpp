#include "net/socket/address_text.h"

#include "net/socket/ask_system.h"
#include "platform/dns_query.h"
#include "platform/ip_address.h"

namespace tolvane {

bool isUnroutableIpv4(const char* text) {
  const std::string ip = ipAddressBytes(text);
  if (ip.size() != 4) return false;
  const auto byte = [&](int i) { return uint8_t(ip[size_t(i)]); };
  return ip == std::string("\x7f\0\0\1", 4) || byte(0) == 10 || (byte(0) == 192 && byte(1) == 168) ||
         (byte(0) == 172 && byte(1) >= 16 && byte(1) <= 31);
}

std::string getOfficialHostname(const std::string& name, SocketParams& sp, LogBase& log) {
  const auto found =
      askSystem<std::string>([name](std::string& out) { out = officialHostName(name); }, MaxWait::ms(5000), sp, log);
  return found ? *found : "";
}

std::string getMyIpAddress() {
  // The machine's name often stands for 127.0.1.1. A datagram socket knows its own address once it has a target, and
  // sends nothing. This target belongs to nobody.
  const SocketHandle socket = openUdpSocket(false);
  SocketAddress own;
  const bool found = socket != kNoSocket &&
                     startConnect(socket, {ipAddressBytes("192.0.2.1"), 9}) == ConnectStart::Done &&
                     getSocketName(socket, own);
  if (socket != kNoSocket) closeSocket(socket);
  return found ? ipAddressText(own.ip) : "127.0.0.1";
}

}  // namespace tolvane
