// The LZW coding of .Z files, as the compress program writes and reads it. With the magic bytes it is a whole file;
// without them the flags byte comes first. Results are appended to the output. Any thread may call these.
#pragma once
#include "io/data_source.h"
#include "io/output.h"

namespace tolvane {

class TolvaneLzw {
 public:
  static bool compressSource(DataSource& in, _qxOutput& out, bool withMagic, _qxIoParams& io, LogBase& log);
  // The format has no end mark and no checksum. Data that stops in the middle of a code was cut short for certain: it
  // gives what could be decoded, and false.
  static bool decompressSource(DataSource& in, _qxOutput& out, bool withMagic, _qxIoParams& io, LogBase& log);

  // Without the magic bytes. Nothing in, nothing out.
  static bool compressDb(const DataBuffer& in, DataBuffer& out, _qxIoParams& io, LogBase& log);
  static bool decompressDb(const DataBuffer& in, DataBuffer& out, _qxIoParams& io, LogBase& log);
};

}  // namespace tolvane
