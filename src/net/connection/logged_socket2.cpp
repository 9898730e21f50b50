#include "net/connection/logged_socket2.h"

#include "net/connection/cls_tls.h"
#include "platform/file_api.h"
#include "platform/system.h"

namespace tolvane {

LoggedSocket2::~LoggedSocket2() = default;

// ---- the log of bytes ----

void LoggedSocket2::logToFile(const XString& path) { m_logPath.copyFromX(path); }

void LoggedSocket2::recordBytes(const void* data, uint32_t n) {
  if (!data || n == 0 || m_logPath.isEmpty()) return;
  FileOpen how;
  how.write = how.append = true;
  how.missing = FileOpen::Missing::Create;
  how.mode = 0600;  // logins pass here
  const int file = openFile(nativePath(m_logPath.getUtf8()).c_str(), how);
  if (file == kNoFile) return;
  writeFile(file, data, n);
  closeFile(file);
}

void LoggedSocket2::mark(Direction direction) {
  static constexpr std::string_view kMarkers[] = {"", "\r\n---- Sending ----\r\n", "\r\n---- Received ----\r\n",
                                                  "\r\n---- Not Connected ----\r\n"};
  if (std::exchange(m_lastDirection, direction) != direction)
    recordBytes(kMarkers[direction].data(), uint32_t(kMarkers[direction].size()));
}

bool LoggedSocket2::letGoIfLost(LogBase& log) {
  if (m_connection && m_connection->isConnected(true, log)) return false;
  m_connection = {};
  mark(kNotConnected);
  return true;
}

// ---- the connection ----

bool LoggedSocket2::connect(std::string_view host, uint32_t port, bool tls, _clsTls& settings, MaxWait idleTimeout,
                            SocketParams& sp, LogBase& log) {
  m_connection = Socket2::createNew();
  if (m_connection->socket2Connect(host, port, tls, settings, idleTimeout, sp, log)) return true;
  m_connection = {};
  return false;
}

void LoggedSocket2::close(bool closeSocket, bool sendCloseNotify, MaxWait maxWait, ProgressMonitor* monitor,
                          LogBase& log, bool force) {
  if (!m_connection) return;
  const bool plain = !m_connection->isTls() && !m_connection->isSshTunnel();
  m_connection->sockClose(closeSocket, sendCloseNotify, plain ? MaxWait::ms(5) : maxWait, monitor, log, force);
  m_connection = {};
}

bool LoggedSocket2::isConnected(bool checkChannel, LogBase& log) {
  return m_connection && m_connection->isConnected(checkChannel, log);
}

// ---- sending ----

bool LoggedSocket2::recordSent(bool sent, const void* data, uint32_t n, LogBase& log) {
  if (!sent) {
    letGoIfLost(log);
    return false;
  }
  mark(kSending);
  recordBytes(data, n);
  return true;
}

bool LoggedSocket2::sendBytesThrottled(const void* data, uint32_t n, uint32_t chunk, MaxWait maxWait, _clsTcp& settings,
                                       SocketParams& sp, LogBase& log) {
  if (n == 0) return true;
  if (!m_connection) return false;
  m_connection->setBandwidthThrottleUp(settings.m_bandwidthThrottleUp);
  return recordSent(m_connection->sendBytesReportPartial(data, n, chunk, maxWait, sp, log), data, n, log);
}

bool LoggedSocket2::_writeBytes(const void* bytes, uint32_t n, _qxIoParams& io, LogBase& log) {
  if (n == 0) return true;
  if (!m_connection) return false;
  mark(kSending);
  recordBytes(bytes, n);
  return m_connection->_writeBytes(bytes, n, io, log);
}

// ---- receiving ----

DataBufferView* LoggedSocket2::getReadAheadBuffer() {
  return m_connection ? m_connection->getReadAheadBuffer() : nullptr;
}

bool LoggedSocket2::readMoreForMatch(DataBuffer& out, uint32_t maxBytes, MaxWait maxWait, bool& endOfData,
                                     _qxIoParams& io, LogBase& log) {
  const uint32_t before = out.getSize();
  if (!m_connection || !m_connection->readMoreForMatch(out, maxBytes, maxWait, endOfData, io, log)) return false;
  if (out.getSize() > before) mark(kReceived);
  recordBytes(out.getDataAt(before), out.getSize() - before);
  return true;
}

bool LoggedSocket2::isConnectedForMatch(LogBase& log) { return isConnected(true, log); }

// ---- options ----

void LoggedSocket2::setKeepAlive(bool on) {
  if (m_connection) m_connection->setKeepAlive(on);
}
void LoggedSocket2::setBandwidthThrottleDown(uint32_t bytesPerSecond) {
  if (m_connection) m_connection->setBandwidthThrottleDown(bytesPerSecond);
}
void LoggedSocket2::setBandwidthThrottleUp(uint32_t bytesPerSecond) {
  if (m_connection) m_connection->setBandwidthThrottleUp(bytesPerSecond);
}
void LoggedSocket2::enableTransferRateMonitor(bool on) {
  if (m_connection) m_connection->enableTransferRateMonitor(on);
}
void LoggedSocket2::beginTransferRateChunk(bool receive) {
  if (m_connection) m_connection->beginTransferRateChunk(receive);
}
void LoggedSocket2::endTransferRateChunk(bool receive, ProgressMonitor* monitor) {
  if (m_connection) m_connection->endTransferRateChunk(receive, monitor);
}
void LoggedSocket2::logSocketOptions(LogBase& log) const {
  if (m_connection) m_connection->logSocketOptions(log);
}
bool LoggedSocket2::getTlsSessionInfo(TlsSessionInfo& out) {
  return m_connection && m_connection->getTlsSessionInfo(out);
}

}  // namespace tolvane
