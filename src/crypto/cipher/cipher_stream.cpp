// Encryption and decryption of messages that arrive in pieces.
#include <algorithm>

#include "core/log/refuse.h"
#include "crypto/cipher/cipher.h"
#include "crypto/secret.h"
#include "io/data_source.h"
#include "io/output.h"

namespace tolvane {

static constexpr uint32_t kTagBytes = 16;

// Starts an AEAD message with its first piece, even an empty one, and lets later pieces pass while
// it is open. Any other state is refused, so nothing can be added to a message that has ended.
bool _qxCrypt::beginIfNew(bool encrypting, _qxCryptContext& context, _qxSymSettings& settings, LogBase& log) {
  if (!settings.isAeadMode()) return true;
  if (context.m_message == MessageState::Idle) return beginMessage(encrypting, context, settings, log);
  if (context.m_message == MessageState::Begun) return true;
  return refuse("The message has already ended.", log);
}

// Passes on as many whole units as there are and keeps the rest. A tag that follows the cipher text must not be
// decrypted, so that many bytes stay back too.
bool _qxCrypt::cryptUnits(bool encrypting, _qxCryptContext& context, _qxSymSettings& settings, const DataBuffer& input,
                          DataBuffer& output, LogBase& log) {
  DataBuffer& pending = context.m_pending;
  const uint8_t* data = input.getData();
  uint32_t length = input.getSize();
  const uint64_t total = uint64_t{pending.getSize()} + length;
  const uint32_t keep = !encrypting && settings.m_cipherMode == kModeAead ? kTagBytes : 0;
  // The comparison keeps the unsigned subtraction from wrapping when there are fewer bytes than
  // the tag has. With units of 16 and 45 bytes in all, encryption can use 32; with a tag kept
  // back, decryption uses (45 - 16) / 16 * 16 = 16.
  uint64_t usable = total > keep ? (total - keep) / m_streamingUnit * m_streamingUnit : 0;
  if (!usable && !encrypting && log.m_verboseLogging) log.LogInfo("Not enough accumulated input for a single block...");
  if (usable && !pending.isEmpty()) {
    // Pending bytes go first, filled up from the input to whole units. With units of 16, 5 pending
    // and 40 new bytes, 11 are added and 16 processed; of the other 29, 16 go straight from the
    // input and 13 become pending. When a tag is kept back, pending may already hold all that is
    // usable, and nothing is added.
    const uint32_t have = pending.getSize(), filled = (have + m_streamingUnit - 1) / m_streamingUnit * m_streamingUnit;
    const uint32_t take = uint32_t(std::min<uint64_t>(usable, filled)), more = take > have ? take - have : 0;
    if (!pending.append(data, more) ||
        !cryptSegment(encrypting, &context, settings, pending.getData(), take, output, log))
      return false;
    pending.removeHead(take);
    data += more, length -= more, usable -= take;
  }
  if (usable) {
    const uint32_t whole = uint32_t(usable);
    if (!cryptSegment(encrypting, &context, settings, data, whole, output, log)) return false;
    data += whole, length -= whole;
  }
  // At most a partial unit and the bytes kept for a tag remain: with units of 16 that is 15 + 16 =
  // 31, which fits in two units.
  return pending.ensureBuffer(2 * m_streamingUnit) && pending.append(data, length);
}

bool _qxCrypt::encryptChunk(_qxCryptContext& context, _qxSymSettings& settings, bool isFinal, const DataBuffer& input,
                            DataBuffer& output, LogBase& log) {
  DataBuffer& pending = context.m_pending;
  if (input.isEmpty() && !settings.isAeadMode() && !isFinal) return true;
  if (m_algorithmId == kCipherNone) return output.appendDb(input);
  if (!beginIfNew(true, context, settings, log)) return false;
  if (!isFinal) return cryptUnits(true, context, settings, input, output, log);
  if (!pending.isEmpty() && !pending.appendDb(input)) return false;
  // The input is copied only if older bytes must go before it; otherwise it is processed where it
  // lies.
  const DataBuffer& last = pending.isEmpty() ? input : pending;
  const bool ok = encryptLast(context, settings, last.getData(), last.getSize(), output, log);
  pending.clear();
  return ok && (settings.m_cipherMode != kModeAead || output.appendDb(settings.m_authTag));
}

// Whether a piece ends the message is known only with the next one, which may be empty.
bool _qxCrypt::holdBackPadding(_qxCryptContext& context, const _qxSymSettings& settings, uint32_t start,
                               DataBuffer& output) const {
  if (!usesPadding(settings)) return true;
  const uint32_t size = output.getSize();
  // Only bytes from start on are looked at, since the caller may have had others in the buffer.
  // The copy is needed because the removed bytes may turn out to be data.
  const SecretBytes end(output.view().substr(size - std::min(m_blockSize, size - start)));
  output.unpad(settings.m_paddingScheme, end.getSize());  // which wipes what it takes away
  // If unpad took 4 bytes off a block of 16, the last 4 of the copy are stored, from offset 16 - 4
  // = 12.
  return context.m_heldBack.append(end.view().substr(end.getSize() - (size - output.getSize())));
}

bool _qxCrypt::decryptChunk(_qxCryptContext& context, _qxSymSettings& settings, bool isFinal, const DataBuffer& input,
                            DataBuffer& output, LogBase& log) {
  const LogContextExitor scope(log, "decryptChunk", log.m_verboseLogging);
  DataBuffer &pending = context.m_pending, &heldBack = context.m_heldBack;
  // With a final empty piece and nothing pending, the bytes held back really were padding, so they
  // are wiped and not put out. If the piece is not final, they stay for the next call.
  if (input.isEmpty() && !settings.isAeadMode() && (!isFinal || pending.isEmpty())) {
    if (isFinal) heldBack.secureClear();
    return true;
  }
  if (m_algorithmId == kCipherNone) return output.appendDb(input);
  if (!beginIfNew(false, context, settings, log)) return false;
  // Taken before the held-back bytes return to the output, so that holdBackPadding can examine
  // them again if this piece yields no new ones.
  const uint32_t start = output.getSize();
  if (!output.appendDb(heldBack)) return false;
  heldBack.secureClear();
  if (!isFinal)
    return cryptUnits(false, context, settings, input, output, log) &&
           holdBackPadding(context, settings, start, output);
  if (!pending.isEmpty() && !pending.appendDb(input)) return false;
  const DataBuffer& last = pending.isEmpty() ? input : pending;
  // cryptUnits never decrypts the last 16 bytes it has seen, so a tag that arrived split over
  // several pieces is whole again here.
  const bool ok = settings.m_cipherMode == kModeAead
                      ? aead_decrypt_last(context, settings, last.getData(), last.getSize(), output, log)
                      : decryptLast(context, settings, last.getData(), last.getSize(), output, log);
  pending.clear();
  return ok;
}

// --- From a source to a sink ----------------------------------------------------------------------------------------

static constexpr uint32_t kStep = 64000;  // whole units of every cipher

// Replaces `out` by the next bytes, up to a step. Nothing is left when it comes back empty.
static bool readStep(DataSource& source, uint64_t& left, DataBuffer& out, ProgressMonitor* progress, LogBase& log) {
  out.clear();
  // A read that gives no bytes is repeated, since an empty result would be taken for the end.
  // Reading stops after the requested total or at the end of the source, whichever comes first.
  while (out.isEmpty() && left && !source.endOfStream()) {
    uint8_t* const room = out.getAppendPtr(kStep);
    if (!room) return refuse("Unable to allocate input buffer.", log);
    uint32_t n = 0;
    if (!source.readSource(room, uint32_t(std::min<uint64_t>(left, kStep)), n, progress, log))
      return refuse("Failed to read next chunk from data source", log);
    out.addToSize(n);
    left -= n;
  }
  return true;
}

// One step is read ahead, so that the last one is known to be the last.
bool _qxCrypt::cryptSource(bool encrypting, _qxSymSettings& settings, DataSource& source, uint64_t totalBytes,
                           _qxOutput& output, ProgressMonitor* progress, LogBase& log) {
  _qxCryptContext context;
  context.loadInitialIv(m_blockSize, settings);
  if (!initCrypt(encrypting, settings, &context, log)) return false;
  DataBuffer steps[2], result;
  uint64_t left = totalBytes;
  if (!readStep(source, left, steps[0], progress, log)) return false;
  if (steps[0].isEmpty() && encrypting && !settings.isAeadMode())  // padding alone
    return encryptAll(settings, steps[0], result, log) && output.writeDbPM(result, progress, log);
  // One buffer is processed while the other holds what follows, and flipping i swaps their roles
  // without a copy. With full reads, 150000 bytes come as 64000, 64000 and 22000, and the empty
  // fourth read marks the third as final.
  for (int i = 0;; i ^= 1) {
    if (!readStep(source, left, steps[i ^ 1], progress, log)) return false;
    const bool isFinal = steps[i ^ 1].isEmpty();
    result.clear();
    if (!(encrypting ? encryptChunk(context, settings, isFinal, steps[i], result, log)
                     : decryptChunk(context, settings, isFinal, steps[i], result, log))) {
      log.LogError(encrypting ? "Failed to encrypt data source to output..."
                              : "Failed to decrypt data source to output...");
      return false;
    }
    // Output leaves step by step, so a later failure returns false after earlier steps have
    // already been written.
    if (!output.writeDbPM(result, progress, log)) return false;
    if (isFinal) return true;
  }
}

bool _qxCrypt::encryptSourceToOutput(_qxSymSettings& settings, DataSource& source, uint64_t totalBytes,
                                     _qxOutput& output, ProgressMonitor* progress, LogBase& log) {
  const LogContextExitor scope(log, "encryptSourceToOutput");
  return cryptSource(true, settings, source, totalBytes, output, progress, log);
}

bool _qxCrypt::decryptSourceToOutput(_qxSymSettings& settings, DataSource& source, uint64_t totalBytes,
                                     _qxOutput& output, ProgressMonitor* progress, LogBase& log) {
  const LogContextExitor scope(log, "decryptSourceToOutput");
  return cryptSource(false, settings, source, totalBytes, output, progress, log);
}

}  // namespace tolvane
