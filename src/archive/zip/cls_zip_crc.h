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

class ClsZipCrc : public ClsBase {
 public:
  static ClsZipCrc* createNew();  // null when memory runs out

  void BeginStream();
  void MoreData(const DataBuffer& bytes);
  uint32_t EndStream();  // more may follow

  // These leave the stream alone.
  uint32_t CalculateCrc(const DataBuffer& bytes);
  uint32_t CrcBd(ClsBinData* bytes);
  uint32_t CrcSb(ClsStringBuilder* text, const XString& charset);
  uint32_t CrcString(const XString& text, const XString& charset);
  uint32_t FileCrc(const XString& path, ProgressEvent* events);  // 0 when it cannot be read
  bool ToHex(int32_t crc, XString& out);

 private:
  ZipCRC m_stream;
};

}  // namespace tolvane
