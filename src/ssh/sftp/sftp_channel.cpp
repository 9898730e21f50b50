#include "ssh/sftp/sftp_channel.h"

#include "core/log/refuse.h"

namespace tolvane {

bool SftpChannel::send(const void* bytes, uint32_t n, SocketParams& sp, LogBase& log) {
  SshReadParams params;
  m_transport->initReadParams(params);
  return m_transport->sendChannelData(m_number, bytes, n, params, sp, log);
}

bool SftpChannel::receive(DataBuffer& out, MaxWait maxSilence, SocketParams& sp, LogBase& log) {
  SshReadParams params;
  params.m_idleTimeout = maxSilence;
  params.m_out = &out;
  if (m_transport->readChannelData(m_number, params, sp, log)) return true;
  if (params.m_receivedEof) log.LogInfo("Received EOF..");
  if (params.m_receivedClose) log.LogInfo("Received Close");
  return params.m_channelGone && !params.m_disconnected ? refuse("Channel no longer exists.", log) : false;
}

}  // namespace tolvane
