// Crypt2: encryption and decryption of streams.
#include <algorithm>

#include "core/log/refuse.h"
#include "crypto/cipher/factory.h"
#include "io/cls_stream.h"
#include "pki/crypt2/cls_crypt2.h"
#include "pki/crypt2/crypt2_arguments.h"

namespace tolvane {

bool ClsCrypt2::cryptSource(Direction direction, uint64_t room, const ReadPiece& read, const WritePiece& write,
                            LogBase& log) {
  // Reading and writing report progress, and the script may use this object meanwhile. So what belongs to this message is
  // in the object only while a piece is made, and the tag again at the end. A message that the script has in pieces goes
  // on afterwards.
  struct Message {
    explicit Message(ClsCrypt2& crypt) : object(crypt) { tag.copyFrom(object.m_symmetric.m_authTag); }
    ~Message() { object.m_symmetric.m_authTag.copyFrom(tag); }
    void enter() {
      exchange();
      object.m_symmetric.m_authTag.copyFrom(tag);
    }
    void leave() {
      exchange();
      tag.copyFrom(object.m_symmetric.m_authTag);
    }
    void exchange() {
      object.m_run.swap(run);
      object.m_saltedSettings.swap(salted);
    }
    ClsCrypt2& object;
    std::unique_ptr<Run> run;
    std::unique_ptr<_qxSymSettings> salted;
    DataBuffer tag;
  } message(*this);
  constexpr uint32_t kSaltedHeader = 16;  // must lie within the first piece
  SecretBytes waiting, result;
  if (takesWholeMessagesOnly()) waiting.ensureBuffer(room);  // a secret that grows is copied and wiped
  for (Piece piece{true, false}; !piece.isLast;) {
    if (!read(waiting, piece.isLast)) return false;
    const bool isTooShort = waiting.isEmpty() || (piece.isFirst && waiting.getSize() < kSaltedHeader);
    if (!piece.isLast && (isTooShort || takesWholeMessagesOnly())) continue;
    // A message of one piece is a run too, so that the form of the result does not depend on its size.
    if (piece.isLast && m_symmetric.m_cipherMode == kModeAead && !takesWholeMessagesOnly()) piece.isFirst = false;
    message.enter();
    const bool ok = crypt(direction, piece, waiting, result, log);
    message.leave();
    if (!ok || (!result.isEmpty() && !write(result))) return false;
    waiting.clear();
    piece.isFirst = false;
  }
  return true;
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
