#include <algorithm>

#include "http/message/header_line.h"
#include "http/message/url_object.h"
#include "http/socket/socket_call.h"
#include "net/socket/address_text.h"
#include "net/socket/dns_cache.h"
#include "net/socket/wake_on_lan.h"
#include "platform/system.h"

namespace tolvane {

// ---- names and messages without a connection ----

bool ClsSocket::DnsLookup(const XString& host, int32_t maxWaitMs, XString& out, ProgressEvent* events) {
  SocketCall call(selected(), "DnsLookup", events);
  call.log.LogDataX("domain", host);
  call.log.LogDataLong("maxWaitMs", maxWaitMs);
  return call.done(Socket2::dnsLookup(host.view(), MaxWait::ofScript(maxWaitMs), call.sp, call.log, out));
}

void ClsSocket::DnsCacheClear() {
  MethodFrame frame(*this, "DnsCacheClear");
  frame.quiet();
  clearDnsCache();
}

void ClsSocket::get_MyIpAddress(XString& out) { out.setFromUtf8(getMyIpAddress().c_str()); }

bool ClsSocket::SendWakeOnLan(const XString& macHex, int32_t port, const XString& broadcastIp) {
  MethodFrame frame(*this, "SendWakeOnLan");
  frame.quiet();
  return sendWakeOnLan(macHex, port, broadcastIp, XString(), frame.log);
}

bool ClsSocket::SendWakeOnLan2(const XString& macHex, int32_t port, const XString& broadcastIp,
                               const XString& passwordHex) {
  MethodFrame frame(*this, "SendWakeOnLan2");
  frame.quiet();
  return sendWakeOnLan(macHex, port, broadcastIp, passwordHex, frame.log);
}

bool ClsSocket::BuildHttpGetRequest(const XString& url, XString& out) {
  const Ref<ClsSocket> self = selected();
  MethodFrame frame(*self, "BuildHttpGetRequest");
  UrlObject parts;
  if (!parts.loadUrl(url.view(), frame.log)) return false;
  StringBuffer path, host, text("GET ");
  parts.getPathWithQuery(path);
  UrlObject::appendHost(parts.m_host.view(), parts.m_port, parts.m_ssl ? 443 : 80, host);
  text.append(requestLineText(path.view()));
  text.append(
      " HTTP/1.1\r\nAccept: text/html,application/xhtml+xml,application/xml;q=0.9,*/*;q=0.8\r\nConnection: "
      "keep-alive\r\n"
      "User-Agent: Mozilla/5.0 (Windows NT 6.3; WOW64; rv:49.0) Gecko/20100101 Firefox/49.0\r\n"
      "Accept-Language: en-us,en;q=0.5\r\n");
  appendHeaderLine("Host", host.view(), text);
  text.appendCRLF();
  return frame.done(out.setFromSbUtf8(text));
}

// ---- time ----

void ClsSocket::StartTiming() {
  choose(&ClsSocket::m_startTime, monotonicMs());
  write(m_startTime, monotonicMs());
}

int32_t ClsSocket::get_ElapsedSeconds() {
  const int64_t start = chosen(&ClsSocket::m_startTime);
  return start == 0 ? 0 : int32_t((monotonicMs() - start) / 1000);
}

// ---- the connection's state ----

bool ClsSocket::get_IsConnected() {
  const Ref<Socket2> connection = selected()->getSocket2();
  LogNull noLog;
  return connection && connection->isConnected(true, noLog);
}

void ClsSocket::get_LocalIpAddress(XString& out) {
  LogNull noLog;
  out.clear();
  if (const Ref<Socket2> connection = selected()->getSocket2()) connection->getLocalIpAddress(out, noLog);
}

int32_t ClsSocket::get_LocalPort() {
  LogNull noLog;
  const Ref<Socket2> connection = selected()->getSocket2();
  return connection ? int32_t(connection->getLocalPort(noLog)) : 0;
}

void ClsSocket::get_RemoteIpAddress(XString& out) {
  out.clear();
  if (const Ref<Socket2> connection = selected()->getSocket2()) connection->getRemoteIpAddress(out);
}

int32_t ClsSocket::get_RemotePort() {
  const Ref<Socket2> connection = selected()->getSocket2();
  return connection ? int32_t(connection->getRemotePort()) : 0;
}

int64_t ClsSocket::get_ReceivedCount() {
  const Ref<Socket2> connection = selected()->getSocket2();
  return connection ? int64_t(connection->getReceivedCount()) : 0;
}

void ClsSocket::put_ReceivedCount(int64_t n) {
  if (const Ref<Socket2> connection = selected()->getSocket2())
    connection->setReceivedCount(uint64_t(std::max<int64_t>(n, 0)));
}

bool ClsSocket::get_Ssl() {
  const Ref<ClsSocket> self = selected();
  const Ref<Socket2> connection = self->getSocket2();
  const bool hasPeer = connection && !connection->isListening() && !connection->isSocketInvalid();
  return hasPeer ? connection->isTls() : self->read(self->m_ssl);
}

// ---- settings that count at once ----

void ClsSocket::put_KeepAlive(bool on) {
  choose(&ClsSocket::m_keepAlive, on);
  if (const Ref<Socket2> connection = selected()->getSocket2ToSet()) connection->setKeepAlive(on);
}

void ClsSocket::put_MaxReadIdleMs(int32_t ms) {
  choose(&ClsSocket::m_maxReadIdle, MaxWait::ofScript(ms));
  if (const Ref<Socket2> connection = selected()->getSocket2ToSet()) connection->setIdleTimeout(MaxWait::ofScript(ms));
}

void ClsSocket::put_SoSndBuf(int32_t bytes) {
  _clsTls::put_SoSndBuf(bytes);
  LogNull noLog;
  if (const Ref<Socket2> connection = getSocket2ToSet()) connection->setSendBufferSize(uint32_t(bytes), noLog);
}

void ClsSocket::put_SoRcvBuf(int32_t bytes) {
  _clsTls::put_SoRcvBuf(bytes);
  LogNull noLog;
  if (const Ref<Socket2> connection = getSocket2ToSet()) connection->setRecvBufferSize(uint32_t(bytes), noLog);
}

void ClsSocket::put_BandwidthThrottleUp(int32_t bytesPerSecond) {
  const Ref<ClsSocket> self = selected();
  self->_clsTls::put_BandwidthThrottleUp(bytesPerSecond);
  if (const Ref<Socket2> connection = self->getSocket2ToSet())
    connection->setBandwidthThrottleUp(uint32_t(bytesPerSecond));
}

void ClsSocket::put_BandwidthThrottleDown(int32_t bytesPerSecond) {
  const Ref<ClsSocket> self = selected();
  self->_clsTls::put_BandwidthThrottleDown(bytesPerSecond);
  if (const Ref<Socket2> connection = self->getSocket2ToSet())
    connection->setBandwidthThrottleDown(uint32_t(bytesPerSecond));
}

// ---- logs ----

void ClsSocket::chosen(XString ClsSocket::*member, XString& out) {
  const Ref<ClsSocket> socket = selected();
  socket->read(socket.get()->*member, out);
}

void ClsSocket::choose(XString ClsSocket::*member, const XString& value) {
  const Ref<ClsSocket> socket = selected();
  socket->write(socket.get()->*member, value);
}

void ClsSocket::get_SessionLog(XString& out) {
  const Ref<ClsSocket> self = selected();
  XString encoding;
  self->read(self->m_sessionLogEncoding, encoding);
  StringBuffer text;
  self->m_sessionLog.render(encoding.getUtf8(), text);
  out.setFromSbUtf8(text);
}

void ClsSocket::ClearSessionLog() { selected()->m_sessionLog.clear(); }

void ClsSocket::get_LastErrorText(XString& out) { selected()->_clsTls::get_LastErrorText(out); }
void ClsSocket::get_LastErrorXml(XString& out) { selected()->_clsTls::get_LastErrorXml(out); }
void ClsSocket::get_LastErrorHtml(XString& out) { selected()->_clsTls::get_LastErrorHtml(out); }
bool ClsSocket::SaveLastError(const XString& path) { return selected()->_clsTls::SaveLastError(path); }
bool ClsSocket::get_VerboseLogging() { return selected()->_clsTls::get_VerboseLogging(); }
void ClsSocket::put_VerboseLogging(bool on) { selected()->_clsTls::put_VerboseLogging(on); }
void ClsSocket::get_DebugLogFilePath(XString& out) { selected()->_clsTls::get_DebugLogFilePath(out); }
void ClsSocket::put_DebugLogFilePath(const XString& path) { selected()->_clsTls::put_DebugLogFilePath(path); }

}  // namespace tolvane
