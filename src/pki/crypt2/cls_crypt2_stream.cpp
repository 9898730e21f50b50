// Crypt2: encryption and decryption of streams.
#include <algorithm>
#include <utility>

#include "core/log/refuse.h"
#include "crypto/cipher/factory.h"
#include "io/cls_stream.h"
#include "pki/crypt2/cls_crypt2.h"
#include "pki/crypt2/crypt2_arguments.h"

namespace tolvane {

bool ClsCrypt2::cryptPieces(Direction direction, uint64_t room, const ReadPiece& read, const WritePiece& write,
                            LogBase& log) {
  constexpr uint32_t kSaltedHeader = 16;  // must lie within the first piece
  SecretBytes waiting, result;
  if (takesWholeMessagesOnly()) waiting.ensureBuffer(room);  // a secret that grows is copied and wiped
  for (Piece piece{true, false}; !piece.isLast;) {
    if (!read(waiting, piece.isLast)) return false;
    const bool isTooShort = waiting.isEmpty() || (piece.isFirst && waiting.getSize() < kSaltedHeader);
    if (!piece.isLast && (isTooShort || takesWholeMessagesOnly())) continue;
    // A message of one piece is a run too, so that the form of the result does not depend on its size.
    if (piece.isFirst && piece.isLast && m_symmetric.m_cipherMode == kModeAead && !takesWholeMessagesOnly()) {
      m_run.reset();
      piece.isFirst = false;
    }
    if (!crypt(direction, piece, waiting, result, log) || (!result.isEmpty() && !write(result))) return false;
    waiting.clear();
    piece.isFirst = false;
  }
  return true;
}

bool ClsCrypt2::cryptSource(Direction direction, uint64_t room, const ReadPiece& read, const WritePiece& write,
                            LogBase& log) {
  // A message that the script has in pieces goes on afterwards.
  auto run = std::exchange(m_run, nullptr);
  auto salted = std::exchange(m_saltedSettings, nullptr);
  const bool ok = cryptPieces(direction, room, read, write, log);
  m_run = std::move(run);
  m_saltedSettings = std::move(salted);
  return ok;
}

bool ClsCrypt2::pump(Direction direction, ClsStream& stream, ProgressMonitor* monitor, LogBase& log) {
  const int64_t length = direction == Direction::Decrypt ? stream.get_Length() : -1;
  _qxIoParams io(monitor);
  int64_t total = 0;
  const auto read = [&](DataBuffer& waiting, bool& isLast) {
    const uint32_t before = waiting.getSize();
    if (!stream.readSourceChunk(waiting, isLast, io, log)) return false;
    const uint32_t numRead = waiting.getSize() - before;
    const bool isFirst = total == 0;
    if (isFirst && log.m_verboseLogging) log.LogDataUint32("firstChunkSize", numRead);
    total += numRead;
    if (length > 0 && total >= length) isLast = true;
    if (isLast && log.m_verboseLogging)
      log.LogInfo(isFirst ? "Received last chunk (first chunk is last chunk)." : "Received last chunk.");
    return !(monitor && monitor->consumeProgress(numRead, log)) || refuse("Aborted by the application.", log);
  };
  const auto write = [&](const DataBuffer& result) {
    return stream.writeToSink(result.getData(), result.getSize(), io, log);
  };
  return cryptSource(direction, 0, read, write, log);
}

bool ClsCrypt2::cryptStream(Direction direction, ClsStream* stream, ProgressEvent* events, LogBase& log) {
  if (!checkObjectArg(stream, log)) return false;
  if (!stream->startRunning(log)) return false;
  const int64_t size = std::max<int64_t>(stream->get_Length(), 0);
  if (direction == Direction::Decrypt) log.LogDataInt64("streamSize", size);
  ProgressMonitorPtr progress(events, m_heartbeatMs, m_percentDoneScale, size);
  stream->prepareStreamBufs();
  _qxIoParams io(progress.getPm());
  const bool ok = stream->endRun(pump(direction, *stream, progress.getPm(), log), io, log);
  if (ok) progress.consumeRemaining(log);
  return ok;
}

bool ClsCrypt2::EncryptStream(ClsStream* stream, ProgressEvent* events) {
  Crypt2Frame frame(*this, "EncryptStream");
  return frame.done(cryptStream(Direction::Encrypt, stream, events, frame.log));
}

bool ClsCrypt2::DecryptStream(ClsStream* stream, ProgressEvent* events) {
  Crypt2Frame frame(*this, "DecryptStream");
  return frame.done(cryptStream(Direction::Decrypt, stream, events, frame.log));
}

}  // namespace tolvane
