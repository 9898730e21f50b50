// A channel on which the server runs its "scp": bytes and lines in both directions. It is closed when the object goes,
// whatever has happened. One thread at a time.
#pragma once
#include <string>
#include <string_view>

#include "core/bytes/data_buffer.h"
#include "ssh/transport/transport.h"

namespace tolvane {

class DataSource;
class _qxOutput;

class ScpChannel {
 public:
  explicit ScpChannel(Ref<SshTransport> transport) : m_transport(std::move(transport)) {}
  ScpChannel(const ScpChannel&) = delete;
  ScpChannel& operator=(const ScpChannel&) = delete;
  virtual ~ScpChannel();

  bool run(std::string_view command, SocketParams& sp, LogBase& log);  // the bytes for the server's shell
  bool finish(SocketParams& sp, LogBase& log);                         // until both sides have closed

  virtual bool send(std::string_view bytes, SocketParams& sp, LogBase& log);
  bool sendFrom(DataSource& source, int64_t& left, SocketParams& sp, LogBase& log);  // so many bytes
  bool readByte(uint8_t& byte, SocketParams& sp, LogBase& log);
  bool readLine(std::string& line, SocketParams& sp, LogBase& log);  // without its end
  // So many bytes, also when they can't be written.
  bool readTo(_qxOutput& out, int64_t n, bool& isWritten, SocketParams& sp, LogBase& log);
  void logErrors(LogBase& log);  // what the program has complained of

 protected:
  virtual bool receive(DataBuffer& out, SocketParams& sp, LogBase& log);  // appends what comes first

 private:
  bool fill(SocketParams& sp, LogBase& log);

  const Ref<SshTransport> m_transport;
  uint32_t m_number = kNoSshChannel;
  DataBuffer m_in;
  uint32_t m_at = 0;
};

}  // namespace tolvane
