// Turns one entry back into its bytes: decrypts, decompresses, and checks what came out. For one thread at a time; all
// that it is given is lent.
#pragma once
#include "archive/zip/zip_system.h"
#include "io/output.h"

namespace tolvane {

class WinZipAes;

class ZipEntryReader {
 public:
  ZipEntryReader(const ZipEntryBase& entry, const ZipSettings& settings, ProgressMonitor* monitor, LogBase& log)
      : m_entry(entry), m_settings(settings), m_io(monitor), m_log(log) {}

  // All that can fail before a byte comes: the file or the local header, and the password.
  bool open();
  // After open. The bytes count as progress. Only the end tells whether they were right.
  bool copyTo(_qxOutput& out);

  bool inflateToOutput(_qxOutput& out);   // both steps
  bool inflateToBuffer(DataBuffer& out);  // appends; nothing after a failure

 private:
  uint64_t likelySize() const;
  bool beginTraditional();
  bool givesData(const ZipSettings::Password& bytes);
  bool beginAes(int32_t keyBits);
  bool decode(uint16_t method, _qxOutput& out);
  bool inflate(bool deflate64, _qxOutput& out);
  bool decodePpmd(_qxOutput& out);
  bool decodeLzma(_qxOutput& out);
  bool decodeInMemory(uint16_t method, _qxOutput& out);
  bool refuseMethod(uint16_t method);
  bool checkAuthenticationCode();

  const ZipEntryBase& m_entry;
  const ZipSettings& m_settings;
  _qxIoParams m_io;
  LogBase& m_log;
  ZipContent m_content;                 // of a new entry
  ZipStoredData m_stored;               // of one in an archive
  ZipSettings::Password m_traditional;  // the bytes of the only one to be tried; null: all
  std::unique_ptr<DataTransform> m_cipher;
  WinZipAes* m_aes = nullptr;  // the same, where it is that
};

}  // namespace tolvane
