/*
 * Computes the CRC-32 of bytes, texts and files in single calls, or of data that arrives in
 * pieces. The calls for bytes and texts end in crcOf, which runs ZipCRC over one block of memory,
 * while a file is summed by its data source. The stream calls share m_stream and lock the object
 * for one call at a time, so pieces from two threads would mix into one sum.
 */
#include "archive/zip/cls_zip_crc.h"

#include "core/classes/cls_bin_data.h"
#include "core/classes/cls_string_builder.h"
#include "core/log/refuse.h"
#include "io/data_source.h"

namespace tolvane {

static uint32_t crcOf(const DataBuffer& bytes) { return ZipCRC::getCRC(bytes.getData(), bytes.getSize()); }

// The sum covers the bytes of the text in the charset, so one text can have several sums: é is E9
// in iso-8859-1 but C3 A9 in utf-8.
static uint32_t crcOf(const XString& text, const XString& charset, LogBase& log) {
  DataBuffer bytes;
  if (const Kept kept = text.getConverted(charset.getUtf8(), bytes); !kept) {
    // Nothing here can tell a failure, and texts that differ shall not have the same sum.
    refuse(kept, charset.view(), log);
    log.LogInfo("Using utf-8 instead.");
    bytes.clear();
    bytes.append(text.view());
  }
  const uint32_t crc = crcOf(bytes);
  if (log.m_verboseLogging) log.LogDataUint32("crc", crc);
  return crc;
}

ClsZipCrc* ClsZipCrc::createNew() { return new (std::nothrow) ClsZipCrc; }

void ClsZipCrc::BeginStream() {
  const CritSecExitor lock(this);
  m_stream.beginStream();
}

void ClsZipCrc::MoreData(const DataBuffer& bytes) {
  const CritSecExitor lock(this);
  m_stream.moreData(bytes.getData(), bytes.getSize());
}

uint32_t ClsZipCrc::EndStream() {
  const CritSecExitor lock(this);
  return m_stream.endStream();
}

uint32_t ClsZipCrc::CalculateCrc(const DataBuffer& bytes) {
  MethodFrame frame(*this, "CalculateCrc");
  frame.quiet();
  frame.log.LogDataUint32("szInput", bytes.getSize());
  return crcOf(bytes);
}

uint32_t ClsZipCrc::CrcBd(ClsBinData* bytes) {
  MethodFrame frame(*this, "CrcBd");
  if (!checkObjectArg(bytes, frame.log)) return 0;
  frame.quiet();
  DataBuffer copy;
  bytes->GetBinary(copy);
  return crcOf(copy);
}

uint32_t ClsZipCrc::CrcSb(ClsStringBuilder* text, const XString& charset) {
  MethodFrame frame(*this, "CrcSb");
  if (!checkObjectArg(text, frame.log)) return 0;
  frame.quiet();
  XString copy;
  text->GetAsString(copy);
  return crcOf(copy, charset, frame.log);
}

uint32_t ClsZipCrc::CrcString(const XString& text, const XString& charset) {
  MethodFrame frame(*this, "CrcString");
  frame.quiet();
  return crcOf(text, charset, frame.log);
}

uint32_t ClsZipCrc::FileCrc(const XString& path, ProgressEvent* events) {
  MethodFrame frame(*this, "FileCrc");
  FileDataSource file;
  if (!file.openDataSourceFile(path, frame.log)) return 0;
  ProgressMonitorPtr progress(events, m_heartbeatMs, m_percentDoneScale, file.getFileSize64(frame.log));
  file.m_progressByBytes = true;
  uint32_t crc = 0;
  int64_t size = 0;
  // The sum of a read that broke off is dropped. A result of 0 alone does not prove a failure,
  // since the CRC-32 of no bytes is 0 too.
  return frame.done(file.computeCrcAndSize(crc, size, progress.getPm(), frame.log)) ? crc : 0;
}

bool ClsZipCrc::ToHex(int32_t crc, XString& out) {
  out.clear();
  // The 4 bytes of crc give a width of 2 * 4 = 8 digits.
  return out.getUtf8Sb_rw().appendHex(crc, false, 2 * sizeof crc);
}

}  // namespace tolvane
