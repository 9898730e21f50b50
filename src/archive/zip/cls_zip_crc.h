// The public class ZipCrc: the CRC-32 of Zip and gzip, over bytes, texts, files or a stream of pieces. Any thread may
// call it.
#pragma once
#include "core/bytes/checksum.h"
#include "core/call/cls_base.h"
#include "core/string/xstring.h"

namespace tolvane {

class ClsBinData;
class ClsStringBuilder;
class ProgressEvent;

/// The checksum CRC-32, as Zip uses it. Half of the numbers are negative: `crc >>> 0` is what other programs show.
class ClsZipCrc : public ClsBase {
 public:
  ClsZipCrc() {
    m_heartbeatMs = 100;  // scripts cannot set it, but may have an AbortCheck
  }
  static ClsZipCrc* createNew();  // null when memory runs out

  /// Begins the checksum of data that comes in pieces.
  void BeginStream();
  /// Adds a piece.
  void MoreData(const DataBuffer& bytes);
  /// The checksum of all pieces so far.
  uint32_t EndStream();

  // These leave the stream alone.
  /// The checksum of bytes.
  uint32_t CalculateCrc(const DataBuffer& bytes);
  /// The checksum of a `BinData`.
  uint32_t CrcBd(ClsBinData* bytes);
  /// The checksum of the text in a `StringBuilder`.
  uint32_t CrcSb(ClsStringBuilder* text, const XString& charset);
  /// The checksum of a text.
  uint32_t CrcString(const XString& text, const XString& charset);
  /// The checksum of a file; 0 when it can't be read.
  uint32_t FileCrc(const XString& path, ProgressEvent* events);
  /// A checksum as 8 digits in hex.
  bool ToHex(int32_t crc, XString& out);

 private:
  ZipCRC m_stream;
};

}  // namespace tolvane
