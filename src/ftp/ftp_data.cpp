// Data connections: one for each transfer, passive or active, in the clear or under TLS.
#include "ftp/ftp_data.h"

#include <algorithm>

#include "core/call/percent_paused.h"
#include "core/call/set_for_now.h"
#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "net/socket/address_text.h"
#include "net/socket/tolvane_socket.h"
#include "platform/ip_address.h"
#include "platform/system.h"

namespace tolvane {

bool _qxFtp2::protect(SocketParams& sp, LogBase& log) {
  char wanted = 0;
  if (m_dataProtection == Private || (m_dataProtection == AsControl && m_hadTls)) wanted = 'P';
  if (m_dataProtection == Clear && m_hadTls) wanted = 'C';
  if (wanted == 'P' && !m_hadTls) {
    return refuse("DataProtection is \"private\", but the control connection has no TLS.", log);
  }
  if (wanted == 0 || wanted == m_protection) return true;
  m_protection = 0;
  if (!command("PBSZ 0", sp, log)) return false;
  if (!accepted(wanted == 'P' ? "PROT P" : "PROT C", sp, log)) {
    return refuse("The FTP server refuses the protection of data connections.", log);
  }
  m_protection = wanted;
  return true;
}

bool _qxFtp2::sendType(char type, SocketParams& sp, LogBase& log) {
  if (type == m_type) return true;
  m_type = 0;
  if (!accepted(type == 'A' ? "TYPE A" : "TYPE I", sp, log)) return false;
  m_type = type;
  return true;
}

bool _qxFtp2::setType(char type, SocketParams& sp, LogBase& log) {
  m_type = 0;
  if (!sendType(type, sp, log)) return false;
  m_wantedType = type;
  return true;
}

bool _qxFtp2::setModeZ(SocketParams& sp, LogBase& log) {
  if (!accepted("MODE Z", sp, log)) return false;
  m_modeZ = true;
  return true;
}

// ---- connecting ----

bool _qxFtp2::connectPassive(Transfer& transfer, SocketParams& sp, LogBase& log) {
  const Ref<Socket2> control = m_control;
  if (!control) return refuse("Not connected.", log);
  // The peer of the control connection: a name may lead to another machine by now. A proxy looks for itself.
  StringBuffer host;
  uint32_t controlPort = 0, port = 0;
  const bool viaProxy =
      m_settings.hasHttpProxy() || (m_settings.m_socksVersion != 0 && !m_settings.m_socksHostname.isEmpty());
  if (viaProxy || !control->getPeerName(host, controlPort)) control->getConnectedHostname(host);
  std::string target(host.view());
  if (m_useEpsv || m_isIpv6) {
    if (!command("EPSV", sp, log)) return false;
    if (m_lastReply.code == 229) port = parseExtendedPassive(m_lastReply.message());
    if (port == 0 && (m_isIpv6 || m_lastReply.ok()))
      return refuse("The FTP server opens no port for the data.", "reply", m_lastReply.text.c_str(), log);
  }
  if (port == 0) {
    std::string address;
    if (!command("PASV", sp, log)) return false;
    if (m_lastReply.code != 227 || !parsePassive(m_lastReply.message(), address, port))
      return refuse("The FTP server opens no port for the data.", "reply", m_lastReply.text.c_str(), log);
    // A server behind a router often tells an address that only its own network knows.
    StringBuffer peer;
    uint32_t peerPort;
    const bool reachable = !isUnroutableIpv4(address.c_str()) ||
                           (control->getPeerName(peer, peerPort) && isUnroutableIpv4(peer.getString()));
    if (!m_passiveUseHostAddr && reachable) target = address;
  }
  transfer.data = Socket2::createNew();
  applyCertRequirements(*transfer.data);
  sp.m_tcpNoDelay = false;
  XString version, cipherSuite;  // what the settings tell is about the control connection
  m_settings.get_TlsVersion(version);
  m_settings.get_TlsCipherSuite(cipherSuite);
  const bool connected = transfer.data->socket2Connect(target, port, false, m_settings, m_idleTimeout, sp, log);
  m_settings.setNegotiated(version.getUtf8(), cipherSuite.getUtf8());
  if (connected) return true;
  sp.logSocketResults("dataConnect", log);
  log.LogData("dataHost", target.c_str());
  return refuse("Failed to connect to the data port of the FTP server.", "dataPort", port, log);
}

bool _qxFtp2::listenActive(Transfer& transfer, SocketParams& sp, LogBase& log) {
  const Ref<Socket2> control = m_control;
  StringBuffer own;
  uint32_t port = 0;
  if (!control || !control->getSockName(own, port, log)) return refuse("Not connected.", log);
  std::string address(own.view());
  if (!m_forcedAddress.empty() && !sameNoCase(m_forcedAddress, "control")) address = m_forcedAddress;
  const std::string ip = ipAddressBytes(address.c_str());
  if (ip.size() != (m_isIpv6 ? 16u : 4u))
    return refuse("Not an address for an active data connection.", "address", address.c_str(), log);
  transfer.listener = Socket2::createNew();
  {
    const SetForNow family(m_settings.m_preferIpv6, m_isIpv6);
    const StringBuffer before(m_settings.m_clientIpAddress.view());
    m_settings.m_clientIpAddress.setString(m_bindForcedAddress ? address : std::string());
    const uint32_t first = std::min(m_activePortStart, 65535u), last = std::min(m_activePortEnd, 65535u);
    port = 0;
    const bool listens = first == 0 && last == 0 ? transfer.listener->bindAndListen(m_settings, port, 5, sp, log)
                                                 : transfer.listener->bindAndListenPortRange(
                                                       m_settings, first, std::max(first, last), 5, port, log);
    m_settings.m_clientIpAddress.setStringSb(before);
    if (!listens) return refuse("Failed to listen for the data connection.", log);
  }
  std::string line;
  if (m_isIpv6) {
    line = "EPRT |2|" + address + "|" + std::to_string(port) + "|";
  } else {
    std::replace(address.begin(), address.end(), '.', ',');
    line = "PORT " + address + "," + std::to_string(port / 256) + "," + std::to_string(port % 256);
  }
  return accepted(line, sp, log) || refuse("The FTP server refuses an active data connection.", log);
}

bool _qxFtp2::acceptActive(Transfer& transfer, SocketParams& sp, LogBase& log) {
  const Ref<Socket2> control = m_control;
  StringBuffer server, caller;
  uint32_t port;
  if (!control || !control->getPeerName(server, port)) return refuse("Not connected.", log);
  const std::string expected = ipAddressBytes(server.getString());
  for (const Deadline end(m_idleTimeout); !end.isOver();) {
    const MaxWait left = end.left().atLeast(MaxWait::ms(100));
    const Ref<Socket2> data = transfer.listener->acceptNextConnectionHB(false, m_settings, false, left, sp, log);
    if (!data) break;
    if (data->getPeerName(caller, port) && ipAddressBytes(caller.getString()) == expected) {
      applyCertRequirements(*data);
      transfer.data = data;
      transfer.listener = {};
      return true;
    }
    log.LogDataSb("strangerAtDataPort", caller);  // anybody can reach the port
    LogNull noLog;
    data->sockClose(true, false, {}, nullptr, noLog, true);
  }
  sp.logSocketResults("acceptDataConnection", log);
  return refuse("The FTP server did not connect to the data port.", log);
}

bool _qxFtp2::secureData(Transfer& transfer, SocketParams& sp, LogBase& log) {
  StringBuffer host;
  if (const Ref<Socket2> control = m_control) control->getConnectedHostname(host);
  const SetForNow quiet(m_settings.m_quietTlsLogging, true);
  int32_t protocol = m_settings.m_sslProtocol;
  if (m_limitOldServers && m_greeting.text.find("Microsoft") != m_greeting.text.npos &&
      (protocol == kSslDefault || protocol == kTls10OrHigher || protocol == kTls11OrHigher)) {
    protocol = kTls10OrLower;
  }
  const SetForNow limit(m_settings.m_sslProtocol, protocol);
  sp.m_tlsSession = &m_tlsSession;  // many servers take no other
  const bool secured = transfer.data->convertToTls(host.view(), m_settings, m_idleTimeout, sp, log);
  sp.m_tlsSession = nullptr;
  if (!secured) sp.logSocketResults("dataTls", log);
  return secured || refuse("The TLS handshake of the data connection failed.", log);
}

// ---- one transfer ----

bool _qxFtp2::beginTransfer(Transfer& transfer, std::string_view line, char type, int64_t start, SocketParams& sp,
                            LogBase& log) {
  if (!m_control) return refuse("Not connected.", log);
  if (!isOneLine(line, log)) return false;
  if (!protect(sp, log) || !sendType(type, sp, log)) return false;
  if (!(m_passive ? connectPassive(transfer, sp, log) : listenActive(transfer, sp, log))) return false;
  if (start != 0 && (!command("REST " + std::to_string(start), sp, log) || m_lastReply.code != 350)) {
    return refuse("The FTP server can't resume transfers.", log);
  }
  if (!send({line}, sp, log) || !readReply(m_readTimeout, sp, log)) return false;
  if (!m_lastReply.isProvisional()) {
    transfer.refused = true;
    return false;
  }
  transfer.begun = true;
  transfer.announced = parseAnnouncedSize(m_lastReply.message());
  return (transfer.data || acceptActive(transfer, sp, log)) && (m_protection != 'P' || secureData(transfer, sp, log));
}

bool _qxFtp2::endTransfer(Transfer& transfer, bool moved, SocketParams& sp, LogBase& log) {
  const bool aborted = sp.m_aborted;
  if (transfer.data) {
    const PercentPaused paused(sp.m_monitor);
    log.pushNullLogging(true);  // but it knows of aborts
    const bool answered =
        transfer.data->sockClose(true, true, MaxWait::ms(moved ? 3000 : 100), sp.m_monitor, log, !moved);
    log.popNullLogging();
    if (transfer.sends && transfer.data->isTls()) transfer.endsOddly = !answered;
    transfer.data = {};
  }
  transfer.listener = {};
  if (!transfer.begun || !m_control) return false;
  if (aborted || sp.abortCheck(log)) {  // some servers say nothing then
    SocketParams patient;
    LogNull noLog;
    readFinalReply(MaxWait::ms(3000), patient, noLog);
    if (m_protection == 'P') closeQuietly();  // servers that want its TLS session again would refuse all transfers
    sp.m_aborted = true;
    return refuse("Aborted by application.", log);
  }
  if (!readFinalReply(m_readTimeout, sp, log)) return false;
  if (m_lastReply.ok()) return moved;
  return refuse("The FTP server reports that the transfer failed.", "reply", m_lastReply.text.c_str(), log);
}

}  // namespace tolvane
