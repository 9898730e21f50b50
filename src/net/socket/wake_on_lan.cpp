/*
 * Builds a Wake-on-LAN packet from a hardware address and an optional password and broadcasts it
 * once as a UDP datagram. sendWakeOnLan checks both hexadecimal texts with appendHexDigits before
 * it opens a socket, so wrong input sends nothing. broadcast() then does the steps on the socket,
 * which is closed afterwards whatever their outcome.
 */
#include "net/socket/wake_on_lan.h"

#include "core/bytes/data_buffer.h"
#include "core/log/refuse.h"
#include "core/string/cstring.h"
#include "core/string/xstring.h"
#include "net/socket/tolvane_socket.h"
#include "platform/ip_address.h"

namespace tolvane {

static bool broadcast(SocketHandle socket, const DataBuffer& packet, const SocketAddress& to, LogBase& log) {
  const auto failed = [&](const char* what) {
    TolvaneSocket::logLastSocketError(nullptr, log);
    return refuse(what, log);
  };
  // A socket that could not be opened is reported here too. Without the option the system refuses
  // to send to a broadcast address.
  if (socket == kNoSocket || !setSocketOption(socket, SocketOption::Broadcast, 1))
    return failed("Failed to set SO_BROADCAST socket option.");
  if (!bindSocket(socket, SocketAddress::any(false))) return failed("Failed to bind socket for Wake on Lan");
  log.LogData("broadcastIpAddress", ipAddressText(to.ip).c_str());
  if (!sendDatagram(socket, packet.getData(), packet.getSize(), to)) return failed("Failed to send Wake on Lan");
  log.LogInfo("Sent Wake on Lan.");
  return true;
}

// Machines, switches and papers put different signs between the pairs, or none.
static bool appendHexDigits(std::string_view text, DataBuffer& out) {
  // The first digit of a pair, or -1 between pairs. Signs are skipped only between pairs: "00-1A"
  // gives the bytes 0x00 and 0x1A, while "0-01A" fails, as does a single digit left at the end.
  int high = -1;
  for (const char c : text) {
    if (high < 0 && std::string_view("-:. ").find(c) != std::string_view::npos) continue;
    const int digit = hexDigitValue(c);
    if (digit < 0) return false;
    if (high >= 0 && !out.appendChar(uint8_t(high << 4 | digit))) return false;
    high = high < 0 ? digit : -1;
  }
  return high < 0;
}

bool sendWakeOnLan(const XString& macHex, int port, const XString& broadcastIp, const XString& passwordHex,
                   LogBase& log) {
  const LogContextExitor context(log, "sendWakeOnLan");
  DataBuffer mac, password, packet;
  if (!appendHexDigits(macHex.view(), mac) || mac.getSize() != 6)
    return refuse("MAC address must be 6 bytes in length", "macAddrHex", macHex, log);
  password.setSecureFlag(true);
  packet.setSecureFlag(true);
  const bool isHex = appendHexDigits(passwordHex.view(), password);
  // Text that holds nothing but separators also gives n = 0 and is refused; only an empty text
  // means that there is no password.
  if (const uint32_t n = password.getSize(); !isHex || (n != 4 && n != 6 && !passwordHex.isEmpty()))
    return refuse("The SecureOn password for the Wake-on-LAN should be 0, 4, or 6 bytes.", "passwordLen", n, log);
  packet.appendCharN(0xFF, 6);
  // 6 + 16 * 6 = 102 bytes so far; the password makes it 106 or 108.
  for (int i = 0; i < 16; ++i) packet.appendDb(mac);
  packet.appendDb(password);

  SocketAddress to{ipAddressBytes(broadcastIp.getUtf8()), uint16_t(port)};
  if (to.ip.size() != 4) to.ip.assign(4, '\xff');  // all that can be reached directly
  const SocketHandle socket = openUdpSocket(false);
  const bool sent = broadcast(socket, packet, to, log);
  if (socket != kNoSocket) closeSocket(socket);
  return sent;
}

}  // namespace tolvane
