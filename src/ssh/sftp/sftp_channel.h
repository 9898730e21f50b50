// The channel of an SSH connection that carries an SFTP session.
#pragma once
#include "ssh/sftp/sftp_stream.h"
#include "ssh/transport/transport.h"

namespace tolvane {

class SftpChannel : public SftpLink {
 public:
  SftpChannel(Ref<SshTransport> transport, uint32_t number) : m_transport(std::move(transport)), m_number(number) {}
  ~SftpChannel() override { m_transport->releaseChannel(m_number); }

  bool send(const void* bytes, uint32_t n, SocketParams& sp, LogBase& log) override;
  bool receive(DataBuffer& out, MaxWait maxSilence, SocketParams& sp, LogBase& log) override;
  void note(const char* prefix, const char* text) override { m_transport->sessionLogAppend(prefix, text, "\r\n"); }

 private:
  const Ref<SshTransport> m_transport;
  const uint32_t m_number;
};

}  // namespace tolvane
