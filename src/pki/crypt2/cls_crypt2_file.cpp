// Crypt2: encryption and decryption of files.
#include "core/log/refuse.h"
#include "crypto/cipher/cipher_registry.h"
#include "crypto/cipher/factory.h"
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
  if (!checkCipherAndKey(log) || !input.openDataSourceFile(inPath, log)) return false;
  const int64_t size = input.getFileSize64(log);
  log.LogDataInt64("inFileSize", size);
  ProgressMonitorPtr progress(events, m_heartbeatMs, m_percentDoneScale, size);
  ProgressMonitor* const monitor = progress.getPm();
  input.m_progressByBytes = true;

  StagedFile output;
  if (!output.begin(outPath, inPath, log)) return false;
  const auto inMemory = [&] {
    SecretBytes content, result;
    OutputDataBuffer collector(content);
    if (size > 0) content.ensureBuffer(uint64_t(size) + 1);  // a secret that grows is copied and wiped each time
    return input.copyToOutputPM(collector, nullptr, monitor, log) &&
           crypt(direction, {true, true}, content, result, log) && output.writeDbPM(result, monitor, log);
  };
  const auto inSteps = [&] {
    const auto cipher = createNewCrypt(m_cipherId);
    if (!cipher) return refuse("Cannot use the current encryption method.", log);
    constexpr uint64_t kAll = UINT64_MAX;  // a pipe has no size, and a file may grow
    return direction == Direction::Encrypt
               ? cipher->encryptSourceToOutput(m_symmetric, input, kAll, output, monitor, log)
               : cipher->decryptSourceToOutput(m_symmetric, input, kAll, output, monitor, log);
  };
  if (!(takesWholeMessagesOnly() ? inMemory() : inSteps()) || !output.commit(log)) return false;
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
