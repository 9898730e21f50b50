/*
 * Moves bytes over a Socket2 whichever transport it has: an SSH channel, a TLS channel or the
 * plain socket. Receiving runs under m_receiveTurn and sending under m_sendTurn, so one thread can
 * read while another writes. The turns are nested, as when readSource calls receiveAny and that
 * calls receiveBytes, so the holder must be able to take its turn again. m_readAhead holds bytes
 * that were put back, and m_sourceBuffer holds what was received for readSource but not handed out
 * yet. Methods called from pipelines get _qxIoParams and reach the rest through CallParams.
 */
#include <string.h>

#include <algorithm>

#include "compress/deflate.h"
#include "core/log/refuse.h"
#include "net/connection/performance_mon.h"
#include "net/connection/socket2.h"
#include "net/tls/tls_channel.h"
#include "net/tls/tls_endpoint.h"
#include "platform/system.h"

namespace tolvane {

// Pipelines know less about their calls than connections do.
namespace {
// Provides the SocketParams for a call that was given only _qxIoParams. If io is a SocketParams
// itself, the conversion yields that very object and results land in it directly. Otherwise m_own
// serves, with the monitor of io, and the destructor carries the time-out and closed flags back.
// Other results in m_own are lost, so they must be looked at while this object lives.
class CallParams {
 public:
  explicit CallParams(_qxIoParams& io) : m_io(io), m_own(io.m_monitor) {}
  CallParams(const CallParams&) = delete;
  CallParams& operator=(const CallParams&) = delete;
  ~CallParams() {
    // If io was a SocketParams, m_own was never used, and neither flag is passed on.
    if (m_own.m_timedOut) m_io.setTimedOut();
    if (m_own.m_connectionClosed) m_io.setConnectionClosed();
  }
  operator SocketParams&() { return m_io.isSocketParams() ? static_cast<SocketParams&>(m_io) : m_own; }

 private:
  // Only a reference, so io has to outlive this object.
  _qxIoParams& m_io;
  SocketParams m_own;
};
}  // namespace

// ---- receiving ----

bool Socket2::receiveSome(DataBuffer& out, uint32_t maxBytes, MaxWait maxWait, SocketParams& sp, LogBase& log) {
  // maxBytes binds only the plain socket at the end. SSH and TLS append what they deliver, which
  // can be more, so callers with a hard limit must cut it themselves.
  if (hasSshTransport()) return receiveFromChannel(*getSshTransport(), out, maxWait, sp, log);
  if (const auto tls = tlsChannel()) {
    bool renegotiated = false, ended = false;
    return tls->scReceiveBytes(out, maxWait, true, renegotiated, ended, sp, log);
  }
  // The room is reserved before anything arrives, hence the cap of 1 MiB: a maxBytes of 5,000,000
  // asks for 1,048,576.
  uint32_t count = std::min(maxBytes, 1u << 20);
  uint8_t* const room = out.getAppendPtr(count);
  if (!room) {
    sp.m_otherFailure = true;
    return refuse("Unable to allocate memory for reading the socket.", "bufSize", count, log);
  }
  const bool received = m_socket->receiveBytes(room, count, maxWait, sp, log);
  // By now count is what really arrived. It is added even when the receive failed, so that bytes
  // from before the error are kept.
  return out.addToSize(count) && received;
}

// Receives once, under the receive turn. True does not promise data: out may be as long as before,
// which is why receiveAny loops around this.
bool Socket2::receiveBytes(DataBuffer& out, uint32_t maxBytes, MaxWait maxWait, SocketParams& sp, LogBase& log) {
  sp.clearResults();
  const TurnScope turn(m_receiveTurn, maxWait, sp, log);
  if (!turn) return false;
  // The caller may pass a buffer that is partly filled, so only the growth is counted, after a
  // failure too.
  const uint32_t before = out.getSize();
  const bool received = receiveSome(out, maxBytes, maxWait, sp, log);
  m_receivedCount += out.getSize() - before;
  return received;
}

// A TLS peer may send messages without data. At the end of an SSH channel there is none either.
bool Socket2::receiveAny(DataBuffer& out, uint32_t maxBytes, MaxWait maxWait, SocketParams& sp, LogBase& log) {
  const uint32_t before = out.getSize();
  do {
    // maxWait applies to each round anew and not to the loop as a whole.
    if (!receiveBytes(out, maxBytes, maxWait, sp, log)) return false;
  } while (out.getSize() == before && !sp.m_sshChannelEof && !sp.m_sshChannelClosed);
  return true;
}

// Streams what arrives into out without collecting it in memory first. It returns nothing: the
// outcome is in sp and writeFailed. total is added to and never reset, so a caller can carry it
// through several calls.
void Socket2::receiveToOutput(_qxOutput& out, uint64_t maxBytes, uint32_t chunk, PerformanceMon* rateMonitor,
                              bool& writeFailed, uint32_t& bytesPerSecond, uint64_t& total, MaxWait maxWait,
                              SocketParams& sp, LogBase& log) {
  sp.clearResults();
  const TurnScope turn(m_receiveTurn, maxWait, sp, log);
  writeFailed = false;
  if (!turn) return;
  const uint64_t before = total;
  if (const auto tls = tlsChannel()) {
    tls->s2_ReadMax2Output(out, maxBytes, maxWait, rateMonitor, writeFailed, bytesPerSecond, total, sp, log);
  } else if (!hasSshTransport()) {
    m_socket->receiveToOutput(out, maxBytes, chunk, rateMonitor, writeFailed, bytesPerSecond, total, maxWait, sp, log);
  } else {
    channelToOutput(out, maxBytes, rateMonitor, writeFailed, total, maxWait, sp, log);
  }
  m_receivedCount += total - before;
}

void Socket2::channelToOutput(_qxOutput& out, uint64_t maxBytes, PerformanceMon* rateMonitor, bool& writeFailed,
                              uint64_t& total, MaxWait maxWait, SocketParams& sp, LogBase& log) {
  DataBuffer piece;
  if (rateMonitor) rateMonitor->beginPerformanceChunk();
  for (uint64_t received = 0; !writeFailed && (maxBytes == 0 || received < maxBytes);) {
    piece.clear();
    // The end of the channel can arrive together with the last data. It is only noted here, and
    // the loop is left after that piece has been written.
    const bool goesOn = receiveSome(piece, 65536, maxWait, sp, log) && !sp.m_sshChannelEof && !sp.m_sshChannelClosed;
    // A piece can overshoot the limit. With maxBytes 100,000, 90,000 received and a piece of
    // 32,768, the first 10,000 are written and the other 22,768 are put back. They are copied
    // before the piece is shortened.
    if (maxBytes != 0 && piece.getSize() > maxBytes - received) {
      const auto wanted = uint32_t(maxBytes - received);
      pushBackReadAhead(piece.getDataAt(wanted), piece.getSize() - wanted);
      piece.setDataSize(wanted);
    }
    received += piece.getSize();
    total += piece.getSize();
    if (rateMonitor) rateMonitor->updatePerformance(piece.getSize(), sp.m_monitor);
    writeFailed = !out.writeDb(piece, sp, log);
    if (!goesOn) break;
  }
  if (rateMonitor) rateMonitor->endPerformanceChunk(sp.m_monitor);
}

// For TLS a look at the socket is not enough: data may wait in the channel while the socket is
// silent, and what the socket has may be no data at all. So each round asks the channel first and
// waits on the socket afterwards.
bool Socket2::waitReadable(MaxWait maxWait, SocketParams& sp, LogBase& log) {
  if (hasSshTransport()) return getSshTransport()->waitReadable(getSshChannelNum(), maxWait, sp, log);
  const auto tls = tlsChannel();
  if (!tls) return m_socket->waitReadableSocket(maxWait, sp, log);
  sp.clearResults();
  const Deadline end(maxWait);
  do {
    // Another reader has the turn, and the channel must not be touched without it. The state of
    // the socket beneath is then the whole answer.
    if (!m_receiveTurn.take({})) return tls->endpoint().waitReadable(end.left(), sp, log);
    const auto waiting = tls->lookForData();
    m_receiveTurn.giveBack();
    if (waiting != SChannelTolvane::Waiting::Nothing) return true;
    // What is there may be for a handshake in another thread, which wants the locks of this call to go on.
  } while (tls->endpoint().waitReadable(end.left(), sp, log) && !end.isOver());
  return false;
}

// Looks without waiting. False can mean an error as well as no data.
bool Socket2::pollDataAvailable(SocketParams& sp, LogBase& log) { return waitReadable(MaxWait::none(), sp, log); }

// ---- what was read ahead ----

void Socket2::pushBackReadAhead(const void* bytes, uint32_t n) { m_readAhead.append(bytes, n); }

void Socket2::takeReadAhead(DataBuffer& out) {
  // Copying and clearing happen under one lock, so the buffer cannot change between the two steps.
  const CritSecExitor lock(&m_readAhead);
  out.appendView(m_readAhead);
  m_readAhead.clear();
}

void Socket2::clearReadAhead() { m_readAhead.clear(); }

// ---- sending ----

bool Socket2::sendBytes2(const void* data, uint32_t n, uint32_t chunk, bool noWait, MaxWait maxWait, uint32_t& sent,
                         SocketParams& sp, LogBase& log) {
  // Set before anything can fail, because callers read it after a false result to see whether a
  // part got out.
  sent = 0;
  sp.clearResults();
  // Keeps the bytes of two sending threads from mixing. With noWait even the turn is not waited
  // for.
  const TurnScope turn(m_sendTurn, noWait ? MaxWait::none() : maxWait, sp, log);
  if (!turn) return false;
  bool ok;
  if (hasSshTransport()) {
    ok = sendWithinLimit(data, n, noWait ? MaxWait::none() : maxWait, sp, log);
    // On the SSH route it is all or nothing: after a failure sent stays 0, even if some pieces
    // have left, and sendAllWithRetry therefore does not try again.
    if (ok) sent = n;
  } else if (const auto tls = tlsChannel()) {
    ok = tls->scSendBytes(static_cast<const uint8_t*>(data), n, noWait ? MaxWait::none() : maxWait, sent, sp, log);
  } else {
    ok = m_socket->sendBytes(data, n, chunk, noWait, maxWait, sent, sp, log);
  }
  if (!ok || !sp.abortCheck(log)) return ok;
  // The bytes are out and sent says so, yet an abort still makes the call fail.
  sp.m_aborted = true;
  return refuse("Socket SendBytes2 aborted by application.", log);
}

bool Socket2::sendDataBuffer(const DataBuffer& data, uint32_t chunk, bool noWait, MaxWait maxWait, uint32_t& sent,
                             SocketParams& sp, LogBase& log) {
  return sendBytes2(data.getData(), data.getSize(), chunk, noWait, maxWait, sent, sp, log);
}

// For callers that need every byte delivered. The wait is raised to 3 seconds if it is shorter, so
// 500 ms becomes 3000. Nothing to send is a success that leaves sp untouched.
bool Socket2::sendBytesChecked(const void* data, uint32_t n, MaxWait maxWait, SocketParams& sp, LogBase& log) {
  if (n == 0) return true;
  uint32_t sent;
  const bool ok = sendBytes2(data, n, 2048, false, maxWait.atLeast(MaxWait::ms(3000)), sent, sp, log);
  // This can still be false with all bytes sent, namely after an abort.
  if (sent == n) return ok;
  log.LogDataUint32("numBytesToSend", n);
  return refuse("Did not send all of the bytes.", "numActuallySent", sent, log);
}

static void logPartialSend(uint32_t sent, uint32_t n, LogBase& log) {
  log.LogError("Timeout after partial send.");
  log.LogDataUint32("numBytesSent", sent);
  log.LogDataUint32("numBytesUnsent", n - sent);
}

bool Socket2::sendBytesReportPartial(const void* data, uint32_t n, uint32_t chunk, MaxWait maxWait, SocketParams& sp,
                                     LogBase& log) {
  uint32_t sent;
  if (sendBytes2(data, n, chunk, false, maxWait, sent, sp, log)) return true;
  // Only a pure time-out is reported this way. After other errors the counts would suggest that
  // waiting longer might have helped.
  if (sent != 0 && sp.isTimeoutOnly()) logPartialSend(sent, n, log);
  return false;
}

// A short time-out gets a second chance once a part has left.
bool Socket2::sendAllWithRetry(const void* data, uint32_t n, uint32_t chunk, MaxWait maxWait, SocketParams& sp,
                               LogBase& log) {
  uint32_t sent;
  if (sendBytes2(data, n, chunk, false, maxWait, sent, sp, log)) return true;
  // With nothing sent, or after an error other than a time-out, a second try is not made.
  if (sent == 0 || !sp.isTimeoutOnly()) return false;
  logPartialSend(sent, n, log);
  // From 1500 ms on the first wait was long enough. With 1000 ms, 10,000 bytes and 4,096 of them
  // sent, the second call starts at byte 4,096 and has another 1000 ms for the remaining 5,904.
  if (maxWait >= MaxWait::ms(1500)) return false;
  uint32_t rest;
  return sendBytes2(static_cast<const uint8_t*>(data) + sent, n - sent, chunk, false, maxWait, rest, sp, log);
}

// Lets a pipeline write to the connection. The interface has no wait of its own, so the idle
// time-out is used.
bool Socket2::_writeBytes(const void* bytes, uint32_t n, _qxIoParams& io, LogBase& log) {
  CallParams call(io);
  return sendAllWithRetry(bytes, n, 4096, m_idleTimeout, call, log);
}

// totalSent can span several sources, while the speed counts only the bytes since sentBefore. For
// example, 500 of 2,000 expected bytes give 25 percent, and if they took 250 ms from a start at
// zero, the speed is 2,000 bytes per second.
void Socket2::SendFigures::add(uint32_t n, int64_t startMs, uint64_t sentBefore) {
  totalSent += n;
  // An unknown total stays at 0 percent instead of dividing by zero, and the doubles keep the
  // product from overflowing.
  percentDone = totalExpected == 0 ? 0 : uint32_t(double(totalSent) * 100 / double(totalExpected));
  // Within the first millisecond nothing can be computed, so the earlier speed stays.
  if (const int64_t elapsed = monotonicMs() - startMs; elapsed > 0)
    bytesPerSecond = uint32_t(double(totalSent - sentBefore) * 1000 / double(elapsed));
}

// Reads a block, sends it, brings the figures up to date and then asks for an abort and calls the
// callback, until the source ends or a step fails. figures continues from the values it comes
// with, so several sources can share one total.
bool Socket2::sendOnSocketFromSource(DataSource& source, uint64_t expectedSize, MaxWait maxWait,
                                     PerformanceMon* rateMonitor, bool reportProgress, SendFigures& figures,
                                     DataBuffer* lastBytes, _qxSendOnSocketCb* callback, SocketParams& sp,
                                     LogBase& log) {
  const LogContextExitor context(log, "sendOnSocketFromSource", log.m_verboseLogging);
  const auto tell = [&](const std::string& text) {
    if (reportProgress && sp.m_monitor) sp.m_monitor->progressInfo("SendOnSocketFromSource", text.c_str());
  };
  DataBuffer block;
  // The block fits the source within bounds: 1,000 expected bytes give a block of 4,000, 50,000
  // give 50,000, and 10,000,000 give 2,000,000. Zero means an unknown size and gives 65,535.
  const auto size = expectedSize == 0 ? 65535u : uint32_t(std::clamp<uint64_t>(expectedSize, 4000, 2000000));
  if (!block.ensureBuffer(size)) return refuse("Failed to allocate send buffer.", log);
  const int64_t start = monotonicMs();
  const uint64_t sentBefore = figures.totalSent;
  if (rateMonitor) rateMonitor->beginPerformanceChunk();
  bool ok = true, aborted = false;
  while (ok && !source.endOfStream()) {
    uint32_t n = 0;
    bool ended = false;
    ok = source.readSourcePM(block.getData(), size, n, ended, sp, maxWait, log);
    // A read that succeeds with no bytes ends the loop while ok is still true, so it counts as
    // finished.
    if (!ok || n == 0) break;
    tell(std::to_string(n) + " bytes");
    ok = sendAllWithRetry(block.getData(), n, n, maxWait, sp, log);
    if (!ok) break;
    if (rateMonitor) rateMonitor->updatePerformance(n, sp.m_monitor);
    if (lastBytes) {
      lastBytes->clear();
      // Keeps the last 16 bytes of this block: bytes 84 to 99 of 100. A block of 5 gives just
      // those 5, with nothing added from the block before.
      lastBytes->append(block.getData() + n - std::min(n, 16u), std::min(n, 16u));
    }
    figures.add(n, start, sentBefore);
    // Asked after the figures were updated, so they include the block that had left before the
    // abort.
    aborted = sp.abortCheck(log);
    ok = !aborted && (!callback || callback->onChunkSent(sp, log));
  }
  // Every way out of the loop leads here, so the measurement begun above is always ended.
  if (rateMonitor) rateMonitor->endPerformanceChunk(sp.m_monitor);
  if (aborted) sp.m_aborted = true;
  if (!ok)
    log.LogError(aborted ? "Socket send aborted by heartbeat callback" : "Failed to send on socket from source.");
  tell(ok ? "Finished, success=1" : aborted ? "Aborted by application callback." : "Failed.");
  return ok;
}

bool Socket2::deflateFromSource(DataSource& source, SocketParams& sp, LogBase& log) {
  BufferedOutput buffered;
  buffered.setSink(this);
  if (!TolvaneDeflate::deflateFromSource(true, source, buffered, TolvaneDeflate::kDefaultLevel, sp, log))
    return refuse("deflateFromSource failed.", log);
  // The buffer still holds the tail of the compressed data. Without this the peer would get a
  // cut-off stream.
  return buffered.flushToSink(sp.m_monitor, log);
}

// ---- as a source, and as a reader up to a match ----

bool Socket2::readSource(void* out, uint32_t maxBytes, uint32_t& numRead, bool& endOfStream, _qxIoParams& io,
                         MaxWait maxWait, LogBase& log) {
  numRead = 0;
  endOfStream = false;
  // A call without room for data fails before the turn is taken and before sp is reset.
  if (!out || maxBytes == 0) return false;
  CallParams call(io);
  SocketParams& sp = call;
  sp.clearResults();
  const TurnScope turn(m_receiveTurn, maxWait, sp, log);
  // The connection is read only when the buffer is empty. If 10,000 bytes arrive for a maxBytes of
  // 4,000, the caller gets 4,000 and 6,000 wait for the next calls. The result is ignored on
  // purpose: bytes that came before an error are still delivered.
  if (turn && m_sourceBuffer.isEmpty()) receiveAny(m_sourceBuffer, 65536, maxWait, sp, log);
  // With no data to give, a time-out ends the stream for the caller just as a closed connection
  // does. The flags in sp tell them apart.
  if (!turn || m_sourceBuffer.isEmpty()) {
    sp.logSocketResults("receiveBytesFailure", log);
    endOfStream = true;
    return false;
  }
  numRead = std::min(maxBytes, m_sourceBuffer.getSize());
  memcpy(out, m_sourceBuffer.getData(), numRead);
  m_sourceBuffer.removeHead(numRead);
  endOfStream = sp.hasAnyError();
  return true;
}

// Hands over what m_sourceBuffer holds, all of it and without touching the connection, even if
// that is more than maxBytes. Only with an empty buffer does it receive, straight into out.
bool Socket2::_readSourceDb(DataBuffer& out, bool& endOfStream, _qxIoParams& io, uint32_t maxBytes, MaxWait maxWait,
                            LogBase& log) {
  endOfStream = false;
  CallParams call(io);
  SocketParams& sp = call;
  sp.clearResults();
  const TurnScope turn(m_receiveTurn, maxWait, sp, log);
  if (turn && !m_sourceBuffer.isEmpty()) {
    const bool ok = out.appendDb(m_sourceBuffer);
    m_sourceBuffer.clear();
    return ok;
  }
  const uint32_t before = out.getSize();
  // At least 4,096 bytes are asked for, so a small maxBytes does not lead to many tiny reads, and
  // out can grow by more than the caller named.
  const bool ok = turn && receiveAny(out, std::max(maxBytes, 4096u), maxWait, sp, log);
  if (!ok && log.m_verboseLogging) sp.logSocketResults("_readSourceDb", log);
  endOfStream = out.getSize() == before;
  return ok;
}

bool Socket2::endOfStream() {
  LogNull noLog;
  // Bytes that are still buffered keep the stream open, even when the peer has gone already.
  return m_sourceBuffer.isEmpty() && !isConnected(true, noLog);
}

bool Socket2::readMoreForMatch(DataBuffer& out, uint32_t maxBytes, MaxWait maxWait, bool& endOfData, _qxIoParams& io,
                               LogBase& log) {
  endOfData = false;
  CallParams call(io);
  SocketParams& sp = call;
  // No wait means that something must be there already. Once it is, the read gets 30 seconds,
  // since the first bytes of a message can arrive well before its end.
  if (maxWait.isNone()) {
    if (!pollDataAvailable(sp, log)) return false;
    maxWait = MaxWait::ms(30000);
  }
  if (!receiveAny(out, maxBytes, maxWait, sp, log)) return false;
  // At the end of an SSH channel receiveAny succeeds without data. This flag tells the matching
  // reader that no more will come.
  endOfData = sp.m_sshChannelEof;
  return true;
}

bool Socket2::isConnectedForMatch(LogBase& log) { return isConnected(true, log); }

}  // namespace tolvane
