// The bytes under a TLS engine or an SSH transport: a TCP socket of its own, or an inner connection that runs through
// SSH. Any thread may call everything here; one may read while another sends, and a third may close.
#pragma once
#include <cstdint>
#include <memory>
#include <mutex>
#include <string_view>

#include "core/bytes/data_buffer.h"
#include "core/call/io_params.h"
#include "core/call/max_wait.h"
#include "core/object/ref.h"

namespace tolvane {

class Socket2;
class SshRoad;
class TolvaneSocket;
class _clsTcp;
struct SshReadParams;

class TlsEndpoint {
 public:
  TlsEndpoint();
  TlsEndpoint(const TlsEndpoint&) = delete;
  TlsEndpoint& operator=(const TlsEndpoint&) = delete;
  ~TlsEndpoint();

  // ---- who carries the bytes ----
  std::shared_ptr<TolvaneSocket> getOrCreateSocket();  // the inner connection's, if there is one; else never null
  std::shared_ptr<TolvaneSocket> getSocket() const;    // null when there is none
  void setInnerConnection(const Ref<Socket2>& inner);
  void attachSshTransport(const Ref<SshRoad>& transport);  // in a new inner connection, still without a channel
  Ref<Socket2> detachInnerConnection();                    // which the endpoint forgets
  Ref<Socket2> getInnerConnection() const;
  bool hasInnerConnection() const;
  bool openSshChannel(std::string_view host, uint32_t port, SshReadParams& params, SocketParams& sp, LogBase& log);

  // ---- reading ----
  void putBack(std::string_view bytes);  // which come first when somebody reads
  // What one receive brings, maxBytes at most. Appended.
  bool readSome(uint32_t maxBytes, DataBuffer& out, MaxWait maxWait, SocketParams& sp, LogBase& log);

  // ---- sending, in one call where nobody counts or slows the bytes ----
  bool sendBytes(const void* data, uint32_t n, MaxWait maxWait, uint32_t& sent, SocketParams& sp, LogBase& log);
  bool sendDataBuffer(const DataBuffer& data, MaxWait maxWait, uint32_t& sent, SocketParams& sp, LogBase& log);

  // ---- state ----
  bool waitReadable(MaxWait maxWait, SocketParams& sp, LogBase& log);
  bool pollDataAvailable(SocketParams& sp, LogBase& log);
  bool isConnected(LogBase& log);
  bool isSocketInvalid() const;
  bool sendFinOnly(LogBase& log);
  void terminate(MaxWait maxWait, ProgressMonitor* monitor, LogBase& log, bool force);
  void reset();  // closes, and forgets everything. Who is still reading or sending fails

 private:
  mutable std::mutex m_lock;  // for the three that follow
  std::shared_ptr<TolvaneSocket> m_socket;
  Ref<Socket2> m_inner;
  DataBuffer m_pending;  // received, and not asked for yet
};

}  // namespace tolvane
