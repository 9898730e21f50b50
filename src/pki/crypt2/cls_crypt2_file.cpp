// Crypt2: encryption and decryption of files.
#include <algorithm>

#include "crypto/cipher/cipher_registry.h"
#include "io/data_source.h"
#include "io/staged_file.h"
#include "pki/crypt2/cls_crypt2.h"

namespace tolvane {

bool ClsCrypt2::qxEncDecFile(Direction direction, const XString& inPath, const XString& outPath, ProgressEvent* events,
                             LogBase& log) {
  const LogContextExitor scope(log, "qxEncDecFile");
  StringBuffer method;
  cryptAlgorithmName(m_cipherId, method);
  log.LogDataBracketed("inputFile", inPath.getUtf8());
  log.LogDataBracketed("outputFile", outPath.getUtf8());
  log.LogDataSb("encryptionMethod", method);
  FileDataSource input;
  // The settings and the input are checked before the output is begun, so a missing key or an
  // unreadable input does not touch the output.
  if (!checkCipherAndKey(direction, log) || !input.openDataSourceFile(inPath, log)) return false;
  constexpr uint32_t kStep = 64000;  // whole blocks of every cipher
  const int64_t size = input.getFileSize64(log);
  log.LogDataInt64("inFileSize", size);
  ProgressMonitorPtr progress(events, m_heartbeatMs, m_percentDoneScale, size);
  ProgressMonitor* const monitor = progress.getPm();
  input.m_progressByBytes = true;

  StagedFile output;
  if (!output.begin(outPath, inPath, log)) return false;
  // Adds up to kStep bytes behind those already waiting and reports whether they were the last.
  // False means an error, not the end.
  const auto read = [&](DataBuffer& waiting, bool& isLast) {
    uint8_t* const room = waiting.getAppendPtr(kStep);
    uint32_t numRead = 0;
    if (!room || !input.readSource(room, kStep, numRead, monitor, log)) return false;
    isLast = input.endOfStream();  // a pipe has no size, and a file may grow
    // The bytes were read straight into the spare room and belong to the buffer only once they are
    // added to its size. A read of none is no failure, as with an empty input.
    return numRead == 0 || waiting.addToSize(numRead);
  };
  const auto write = [&](const DataBuffer& result) { return output.writeDbPM(result, monitor, log); };
  // A negative size would become a huge number in the cast, so it counts as 0: a size of -1 gives
  // 64000, and one of 100000 gives 164000. The commit is reached only when the whole input has
  // been processed.
  if (!cryptSource(direction, uint64_t(std::max<int64_t>(size, 0)) + kStep, read, write, log) || !output.commit(log))
    return false;
  // The rest of the progress is reported only after the commit, when the result is in place.
  progress.consumeRemaining(log);
  return true;
}

bool ClsCrypt2::QxEncryptFile(const XString& inPath, const XString& outPath, ProgressEvent* events) {
  Crypt2Frame frame(*this, "QxEncryptFile");
  return frame.done(qxEncDecFile(Direction::Encrypt, inPath, outPath, events, frame.log));
}

bool ClsCrypt2::QxDecryptFile(const XString& inPath, const XString& outPath, ProgressEvent* events) {
  Crypt2Frame frame(*this, "QxDecryptFile");
  return frame.done(qxEncDecFile(Direction::Decrypt, inPath, outPath, events, frame.log));
}

}  // namespace tolvane
