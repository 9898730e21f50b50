/*
 * Carries the bytes of one remote command over an SSH channel. run opens the channel and starts
 * the command, and the other calls need the number that it stores. Everything that is read passes
 * through m_in, where m_at marks how far it has been consumed, so lines, single bytes and file
 * contents can follow one another in one stream. fill fetches more when the buffer has too little.
 */
#include "ssh/scp/scp_channel.h"

#include <algorithm>

#include "core/log/refuse.h"
#include "crypto/keys/ssh_wire.h"
#include "io/data_source.h"
#include "io/output.h"

namespace tolvane {

constexpr uint32_t kMaxLine = 65536;
constexpr uint32_t kBlock = 262144;

ScpChannel::~ScpChannel() {
  if (m_number == kNoSshChannel) return;
  SocketParams sp;
  LogNull quiet;
  m_transport->sendChannelClose(m_number, sp, quiet);
  m_transport->releaseChannel(m_number);
}

bool ScpChannel::run(std::string_view command, SocketParams& sp, LogBase& log) {
  SshReadParams params;
  m_transport->initReadParams(params);
  SshRoad::OpenFailure failure;
  if (!m_transport->sshTransportOpenChannel(std::make_unique<SshChannel>(), params, failure, sp, log)) {
    log.LogDataSb("reason", failure.reason);
    return false;
  }
  // Stored before the command is requested, so the destructor closes the channel also when the
  // server refuses the command.
  m_number = params.m_channelNum;
  DataBuffer payload;
  return sshPutString(command, payload) &&
         m_transport->sendChannelRequest(m_number, "exec", payload.view(), true, params, sp, log);
}

bool ScpChannel::finish(SocketParams& sp, LogBase& log) {
  SshReadParams params;
  m_transport->initReadParams(params);
  params.m_channelNum = m_number;
  return m_transport->closeChannel(params, sp, log);
}

bool ScpChannel::send(std::string_view bytes, SocketParams& sp, LogBase& log) {
  SshReadParams params;
  m_transport->initReadParams(params);
  return m_transport->sendChannelData(m_number, bytes.data(), uint32_t(bytes.size()), params, sp, log);
}

// n goes down only after a block is sent. On failure it tells how many bytes the server still
// expects.
bool ScpChannel::sendFrom(DataSource& source, int64_t& n, SocketParams& sp, LogBase& log) {
  DataBuffer block;
  if (n > 0 && !block.ensureBuffer(size_t(std::min<int64_t>(n, kBlock)))) return false;
  while (n > 0) {
    uint32_t size = 0;
    bool isEnd = false;
    const uint32_t wanted = uint32_t(std::min<int64_t>(n, kBlock));
    if (!source.readSourcePM(block.getData(), wanted, size, isEnd, sp, MaxWait::hours(), log)) return false;
    if (size == 0) return refuse("The file became shorter while it was sent.", log);
    if (!send({reinterpret_cast<const char*>(block.getData()), size}, sp, log)) return false;
    n -= size;
  }
  return true;
}

bool ScpChannel::receive(DataBuffer& out, SocketParams& sp, LogBase& log) {
  SshReadParams params;
  m_transport->initReadParams(params);
  params.m_out = &out;
  if (m_transport->readChannelData(m_number, params, sp, log)) return true;
  return sp.isTimeoutOnly() ? refuse("SSH read timed out (IdleTimeoutMs).", log) : false;
}

// The consumed head goes first, and the bytes may move: a view into m_in doesn't outlive this
// call.
bool ScpChannel::fill(SocketParams& sp, LogBase& log) {
  m_in.removeHead(m_at);
  m_at = 0;
  return receive(m_in, sp, log);
}

bool ScpChannel::readByte(uint8_t& byte, SocketParams& sp, LogBase& log) {
  if (m_at == m_in.getSize() && !fill(sp, log)) return false;
  byte = m_in.byteAt(m_at++);
  return true;
}

bool ScpChannel::readLine(std::string& line, SocketParams& sp, LogBase& log) {
  line.clear();
  for (;;) {
    const std::string_view rest = m_in.view().substr(m_at);
    const size_t size = rest.find('\n');
    if (size != rest.npos && size <= kMaxLine) {
      line = rest.substr(0, size);
      // With "ab\ncd" unread, the line is "ab" and m_at moves on by 3, to "cd".
      m_at += uint32_t(size) + 1;
      return true;
    }
    if (rest.size() > kMaxLine) return refuse("The server's line is too long.", log);
    if (!fill(sp, log)) {
      // fill has dropped what was consumed, so this is the unfinished line; an empty one means
      // that the stream ended between lines.
      line = m_in.view();
      return false;
    }
  }
}

bool ScpChannel::readTo(_qxOutput& out, int64_t n, bool& isWritten, SocketParams& sp, LogBase& log) {
  isWritten = true;
  while (n > 0) {
    if (m_at == m_in.getSize() && !fill(sp, log)) return false;
    const uint32_t size = uint32_t(std::min<int64_t>(n, m_in.getSize() - m_at));
    // After a failed write the rest is still read and dropped, or the next protocol line would be
    // looked for in the middle of the file.
    if (isWritten) isWritten = out.writeBytes(m_in.getDataAt(m_at), size, sp, log);
    if (sp.m_aborted) return false;
    m_at += size;
    n -= size;
  }
  return true;
}

void ScpChannel::logErrors(LogBase& log) {
  DataBuffer errors;
  m_transport->withChannel(m_number, [&](SshChannel& channel) { errors.takeData(channel.extended); });
  if (!errors.isEmpty()) log.LogData("scp_errors", std::string(errors.view()).c_str());
}

}  // namespace tolvane
