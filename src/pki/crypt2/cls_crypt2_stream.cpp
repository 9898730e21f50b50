// Crypt2: encryption and decryption of streams.
#include <algorithm>
#include <utility>

#include "core/log/refuse.h"
#include "crypto/cipher/factory.h"
#include "io/cls_stream.h"
#include "pki/crypt2/cls_crypt2.h"
#include "pki/crypt2/crypt2_arguments.h"

namespace tolvane {

// A stream may tell its end only after its last bytes. Padding is added and removed with the last piece, which must
// not be empty: so where there is padding, a byte always waits for the next piece.
bool ClsCrypt2::pump(Direction direction, ClsStream& stream, ProgressMonitor* monitor, LogBase& log) {
  constexpr uint32_t kSaltedHeader = 16;  // must lie within the first piece
  const auto cipher = createNewCrypt(m_cipherId);
  const bool isPadded = cipher && cipher->usesPadding(m_symmetric);
  const int64_t length = direction == Direction::Decrypt ? stream.get_Length() : -1;
  _qxIoParams io(monitor);
  SecretBytes waiting, result;
  Piece piece{true, false};
  for (int64_t total = 0; !piece.isLast;) {
    const uint32_t before = waiting.getSize();
    if (!stream.readSourceChunk(waiting, piece.isLast, io, log)) return false;
    const uint32_t numRead = waiting.getSize() - before;
    if (total == 0 && log.m_verboseLogging) log.LogDataUint32("firstChunkSize", numRead);
    total += numRead;
    if (length > 0 && total >= length) piece.isLast = true;
    if (monitor && monitor->consumeProgress(numRead, log)) return refuse("Aborted by the application.", log);

    uint32_t ready = waiting.getSize();
    if (piece.isLast) {
      if (log.m_verboseLogging)
        log.LogInfo(piece.isFirst ? "Received last chunk (first chunk is last chunk)." : "Received last chunk.");
      if (total == 0 && !m_symmetric.isAeadMode()) return true;  // even nothing has a tag
    } else {
      if (ready == 0 || takesWholeMessagesOnly() || (isPadded && total <= kSaltedHeader)) continue;
      if (isPadded) ready--;
    }
    DataBuffer input;
    lend(waiting.view().substr(0, ready), input);
    // A message of one piece is a run too, so that the form of the result does not depend on its size.
    if (piece.isFirst && piece.isLast && m_symmetric.m_cipherMode == kModeAead && !takesWholeMessagesOnly()) {
      m_run.reset();
      piece.isFirst = false;
    }
    if (!crypt(direction, piece, input, result, log)) return false;
    if (!result.isEmpty() && !stream.writeToSink(result.getData(), result.getSize(), io, log)) return false;
    waiting.removeHead(ready);
    piece.isFirst = false;
  }
  return true;
}

bool ClsCrypt2::cryptStream(Direction direction, ClsStream* stream, ProgressEvent* events, LogBase& log) {
  if (!checkObjectArg(stream, log)) return false;
  if (!stream->startRunning()) return refuse("Stream already running.", log);
  const int64_t size = std::max<int64_t>(stream->get_Length(), 0);
  if (direction == Direction::Decrypt) log.LogDataInt64("streamSize", size);
  ProgressMonitorPtr progress(events, m_heartbeatMs, m_percentDoneScale, size);
  stream->prepareStreamBufs();
  _qxIoParams io(progress.getPm());
  std::unique_ptr<Run> ofPieces = std::exchange(m_run, nullptr);  // a message in pieces goes on after the stream
  const bool ok = stream->endRun(pump(direction, *stream, progress.getPm(), log), io, log);
  m_run = std::move(ofPieces);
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
