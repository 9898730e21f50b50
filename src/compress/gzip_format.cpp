/*
 * Turns a GzipHeader into bytes, reads one back from pieces, and compares a member's trailer with
 * what was decoded. The parser is a state machine: feed gathers the bytes of the current field,
 * and endField stores them and moves on to the next field that the flags announce. It ends in
 * kDone or kNoHeader. read drives feed from a source, and wanted keeps it from taking bytes that
 * belong to the deflate data.
 */
#include "compress/gzip_format.h"

#include <algorithm>

#include "compress/inflate.h"
#include "core/bytes/byte_order.h"
#include "core/log/log_base.h"
#include "io/data_source.h"

namespace tolvane {

enum GzipFlag : uint8_t { kHasCrc = 2, kHasExtra = 4, kHasFilename = 8, kHasComment = 16 };
constexpr uint8_t kDeflateMethod = 8, kOperatingSystem = 11;
constexpr size_t kMethodAt = 2, kFlagsAt = 3, kTimeAt = 4;
constexpr size_t kLongestText = 1 << 20;  // the rest of a longer name or comment is read and dropped

bool GzipHeader::appendTo(std::string& out, LogBase& log) const {
  if (extra.size() > UINT16_MAX) {
    log.LogError("The extra data of a gzip header cannot be longer than 65535 bytes.");
    log.LogDataInt64("extraDataSize", int64_t(extra.size()));
    return false;
  }
  if (!time && log.m_verboseLogging) log.LogInfo("Not including file last-mod time in Gzip");
  const uint8_t flags =
      (extra.empty() ? 0 : kHasExtra) | (filename.empty() ? 0 : kHasFilename) | (comment.empty() ? 0 : kHasComment);
  uint8_t fixed[] = {kGzipSignature[0], kGzipSignature[1], kDeflateMethod, flags, 0, 0, 0, 0, 0, kOperatingSystem};
  writeUint32(true, time.value_or(0), fixed + kTimeAt);
  out.append(reinterpret_cast<const char*>(fixed), sizeof fixed);
  // The length goes low byte first: 300 bytes give 0x2C, 0x01.
  if (!extra.empty()) out.append({char(extra.size()), char(extra.size() >> 8)}).append(extra);
  // c_str() cuts the text at an inner zero byte, which a reader would take for its end.
  if (!filename.empty()) out.append(filename.c_str()).push_back(0);
  if (!comment.empty()) out.append(comment.c_str()).push_back(0);
  return true;
}

static bool hasSignature(const std::string& bytes) { return !memcmp(bytes.data(), kGzipSignature, 2); }

size_t GzipHeaderParser::wanted() const {
  // The end of a text shows only in its zero byte, so it is taken byte by byte.
  if (isText()) return 1;
  return (m_field == kFixedPart ? kFixedSize : m_field == kExtra ? m_extraLength : 2) - m_bytes.size();
}

void GzipHeaderParser::endField() {
  if (m_field == kFixedPart) {
    if (!hasSignature(m_bytes) || m_bytes[kMethodAt] != kDeflateMethod) {
      // m_bytes is left as it is, because logFailure looks there for what was wrong.
      m_field = kNoHeader;
      return;
    }
    m_flags = uint8_t(m_bytes[kFlagsAt]);
    header.time = readUint32(true, &m_bytes[kTimeAt]);
  }
  if (m_field == kExtraLength) m_extraLength = readUint16(true, m_bytes.data());
  if (m_field == kExtra) header.extra = m_bytes;
  if (m_field == kFilename) header.filename = m_bytes.c_str();
  if (m_field == kComment) header.comment = m_bytes.c_str();
  if (m_field == kCrc) storedCrc = readUint16(true, m_bytes.data());
  m_bytes.clear();

  // Indexed by Field. An extra field of length 0 is skipped, and the last entry stops the loop.
  // With flags 8, the fixed part is followed by kFilename: entries 1 and 2 are 0, entry 3 is not.
  const int present[] = {
      true, m_flags & kHasExtra, m_extraLength, m_flags & kHasFilename, m_flags & kHasComment, m_flags & kHasCrc, true};
  do m_field = Field(m_field + 1);
  while (!present[m_field]);
}

size_t GzipHeaderParser::feed(const uint8_t* bytes, size_t n) {
  size_t used = 0;
  while (used < n && m_field < kDone) {
    const size_t piece = std::min(n - used, wanted());
    // Only texts can reach the limit, since an extra field has at most 65535 bytes.
    if (m_bytes.size() < kLongestText) m_bytes.append(reinterpret_cast<const char*>(bytes + used), piece);
    used += piece;
    if (isText() ? bytes[used - 1] == 0 : wanted() == 0) endField();
  }
  return used;
}

bool GzipHeaderParser::read(DataSource& source, MaxWait maxWait, _qxIoParams& io, const Messages& messages,
                            LogBase& log, const char* prefix) {
  uint8_t piece[256];
  for (bool atEnd = false; m_field < kDone && !atEnd && !source.endOfStream();) {
    uint32_t n = 0;
    if (!source.readSourcePM(piece, uint32_t(std::min(wanted(), sizeof piece)), n, atEnd, io, maxWait, log)) break;
    feed(piece, n);
  }
  if (m_field != kDone) logFailure(messages, log, prefix);
  return m_field == kDone;
}

void GzipHeaderParser::logFailure(const Messages& messages, LogBase& log, const char* prefix) const {
  const auto logError = [&](const char* text) { log.LogError((std::string(prefix) + text).c_str()); };
  // Fields before kDone mean that the input ended there; otherwise the fixed part was complete but
  // wrong.
  if (m_field < kDone) {
    logError(messages[m_field]);
  } else if (hasSignature(m_bytes)) {
    logError("Invalid GZip compression method");
    log.LogDataLong("compressionMethod", uint8_t(m_bytes[kMethodAt]));
  } else {
    logError("Invalid GZip ID");
    log.LogDataHex("initialBytes", m_bytes.data(), m_bytes.size());
  }
}

bool checkGzipTrailer(const uint8_t* trailer, const InflateReport& report, LogBase& log) {
  const uint32_t crc = readUint32(true, trailer), size = readUint32(true, trailer + sizeof crc);
  if (crc != report.crc) {
    log.LogError("The CRC-32 of the decompressed data is not the stored one.");
    log.LogHex("storedCrc32", crc);
    log.LogHex("computedCrc32", report.crc);
  }
  // Compared modulo 2^32: after 5 GiB the trailer holds 1 GiB. Both checks run, so the log shows
  // each mismatch.
  if (size != uint32_t(report.bytesOut)) {
    log.LogError("The size of the decompressed data is not the stored one.");
    log.LogDataUint32("storedSize", size);
    log.LogDataInt64("computedSize", int64_t(report.bytesOut));
  }
  return crc == report.crc && size == uint32_t(report.bytesOut);
}

}  // namespace tolvane
