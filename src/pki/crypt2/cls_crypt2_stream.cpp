// Crypt2: encryption and decryption of streams.
#include <algorithm>
#include <utility>

#include "core/log/refuse.h"
#include "crypto/cipher/factory.h"
#include "io/cls_stream.h"
#include "pki/crypt2/cls_crypt2.h"
#include "pki/crypt2/crypt2_arguments.h"

namespace tolvane {

bool ClsCrypt2::cryptSource(Direction direction, uint64_t room, const ReadPiece& read, const WritePiece& write,
                            LogBase& log) {
  // Reading and writing report progress, and the script may use this object meanwhile, also with other settings. So
  // what belongs to this message is in the object only while a piece is made, and the tag again at the end. A message
  // that the script has in pieces goes on afterwards.
  struct Message {
    explicit Message(ClsCrypt2& crypt)
        : object(crypt),
          cipherId(crypt.m_cipherId),
          mode(crypt.m_symmetric.m_cipherMode),
          padding(crypt.m_symmetric.m_paddingScheme) {
      tag.copyFrom(object.m_symmetric.m_authTag);
    }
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
      cipherId = object.m_cipherId.exchange(cipherId);
      std::swap(object.m_symmetric.m_cipherMode, mode);
      std::swap(object.m_symmetric.m_paddingScheme, padding);
    }
    ClsCrypt2& object;
    int32_t cipherId;
    uint32_t mode;
    int32_t padding;
    std::unique_ptr<Run> run;
    std::unique_ptr<_qxSymSettings> salted;
    DataBuffer tag;
  } message(*this);
  constexpr uint32_t kSaltedHeader = 16;  // must lie within the first piece
  const bool isWhole = takesWholeMessagesOnly(), isAead = m_symmetric.m_cipherMode == kModeAead;
  SecretBytes waiting, result;
  if (isWhole) waiting.ensureBuffer(room);  // a secret that grows is copied and wiped
  const bool beginsAtOnce = direction == Direction::Encrypt && !isWhole && m_cipherId != kCipherNone;
  if (beginsAtOnce) {  // with the key and the IV of now
    message.enter();
    const bool ok = checkCipherAndKey(direction, log) && beginRun(direction, m_symmetric, log);
    message.leave();
    if (!ok) return false;
  }
  for (Piece piece{!beginsAtOnce, false}; !piece.isLast;) {
    if (!read(waiting, piece.isLast)) return false;
    const bool isTooShort = waiting.isEmpty() || (piece.isFirst && waiting.getSize() < kSaltedHeader);
    if (!piece.isLast && (isTooShort || isWhole)) continue;
    // A message of one piece is a run too, so that the form of the result does not depend on its size.
    if (piece.isLast && isAead && !isWhole) piece.isFirst = false;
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
