// One connection, with a log of all bytes that pass, in a file. A connection that turns out to be lost is let go at
// once. One thread at a time may use an object.
#pragma once
#include <cstdint>
#include <string_view>

#include "core/string/xstring.h"
#include "net/connection/socket2.h"

namespace tolvane {

class LoggedSocket2 : public _qxOutput, public ReadUntilMatchSrc {
 public:
  ~LoggedSocket2() override;

  // ---- the connection ----
  bool connect(std::string_view host, uint32_t port, bool tls, _clsTls& settings, MaxWait idleTimeout, SocketParams& sp,
               LogBase& log);
  void close(bool closeSocket, bool sendCloseNotify, MaxWait maxWait, ProgressMonitor* monitor, LogBase& log,
             bool force = false);
  const Ref<Socket2>& getConnection() const { return m_connection; }
  bool hasNoConnection() const { return !m_connection; }
  bool isConnected(bool checkChannel, LogBase& log);

  // ---- sending ----
  bool sendBytesThrottled(const void* data, uint32_t n, uint32_t chunk, MaxWait maxWait, _clsTcp& settings,
                          SocketParams& sp, LogBase& log);

  // ---- the log of bytes ----
  void logToFile(const XString& path);  // appended; an empty path ends it. Only the user may read a new file
  void recordBytes(const void* data, uint32_t n);

  // ---- options. Without a connection they do nothing ----
  void setKeepAlive(bool on);
  void setBandwidthThrottleDown(uint32_t bytesPerSecond);
  void setBandwidthThrottleUp(uint32_t bytesPerSecond);
  void enableTransferRateMonitor(bool on);
  void beginTransferRateChunk(bool receive);
  void endTransferRateChunk(bool receive, ProgressMonitor* monitor);
  void logSocketOptions(LogBase& log) const;
  bool getTlsSessionInfo(TlsSessionInfo& out);

  // ---- as a sink, and as a reader up to a match ----
  bool _writeBytes(const void* bytes, uint32_t n, _qxIoParams& io, LogBase& log) override;
  DataBufferView* getReadAheadBuffer() override;
  bool readMoreForMatch(DataBuffer& out, uint32_t maxBytes, MaxWait maxWait, bool& endOfData, _qxIoParams& io,
                        LogBase& log) override;
  bool isConnectedForMatch(LogBase& log) override;

 private:
  enum Direction : uint8_t { kNone, kSending, kReceived, kNotConnected };

  void mark(Direction direction);
  bool letGoIfLost(LogBase& log);
  bool recordSent(bool sent, const void* data, uint32_t n, LogBase& log);

  Ref<Socket2> m_connection;
  Direction m_lastDirection = kNone;
  XString m_logPath;
};

}  // namespace tolvane
