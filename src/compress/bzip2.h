// bzip2 for the rest of the module: whole sources, buffers and files, or a stream in steps (begin, any number of more,
// end). Results are appended to the output. One thread at a time may use an object.
//
// Data that was cut short gives what could be decoded, with true; whoever must know asks wasComplete afterwards.
#pragma once
#include <memory>

#include "io/data_source.h"
#include "io/output.h"

namespace tolvane {

class Bzip2Decoder;
class Bzip2Encoder;

class TolvaneBzip2 {
 public:
  TolvaneBzip2();
  ~TolvaneBzip2();

  bool compressSource(DataSource& in, _qxOutput& out, LogBase& log, ProgressMonitor* monitor);
  bool decompressSource(DataSource& in, _qxOutput& out, LogBase& log, ProgressMonitor* monitor);
  bool compressDb(const DataBuffer& in, DataBuffer& out, LogBase& log, ProgressMonitor* monitor);
  bool decompressDb(const DataBuffer& in, DataBuffer& out, LogBase& log, ProgressMonitor* monitor);

  // The sized form: a magic number and the length of the data before one stream. These replace the output.
  static bool compressWithHeader(const DataBuffer& in, DataBuffer& out);
  static bool decompressWithHeader(const DataBuffer& in, DataBuffer& out);

  bool beginCompressSource(DataSource& in, _qxOutput& out, LogBase& log, ProgressMonitor* monitor);
  bool moreCompressSource(DataSource& in, _qxOutput& out, LogBase& log, ProgressMonitor* monitor);
  bool endCompress(_qxOutput& out, LogBase& log, ProgressMonitor* monitor);
  bool beginCompressDb(const DataBuffer& in, DataBuffer& out, LogBase& log, ProgressMonitor* monitor);
  bool moreCompressDb(const DataBuffer& in, DataBuffer& out, LogBase& log, ProgressMonitor* monitor);
  bool endCompressDb(DataBuffer& out, LogBase& log, ProgressMonitor* monitor);

  // Begin and more hand out every block that is whole, so the end has nothing to add.
  bool beginDecompressSource(DataSource& in, _qxOutput& out, LogBase& log, ProgressMonitor* monitor);
  bool moreDecompressSource(DataSource& in, _qxOutput& out, LogBase& log, ProgressMonitor* monitor);
  bool beginDecompressDb(const DataBuffer& in, DataBuffer& out, LogBase& log, ProgressMonitor* monitor);
  bool endDecompress(LogBase& log);

  // Whether the last decompression reached the end of a stream, or had no input at all. If not, the log says so.
  bool wasComplete(LogBase& log) const;

 private:
  using SourceOperation = bool (TolvaneBzip2::*)(DataSource&, _qxOutput&, LogBase&, ProgressMonitor*);
  bool onBuffers(SourceOperation operation, const DataBuffer& in, DataBuffer& out, LogBase& log,
                 ProgressMonitor* monitor);
  bool writeCoded(_qxOutput& out, LogBase& log, ProgressMonitor* monitor);
  bool failDecoding(int32_t status, LogBase& log);
  bool abandon(const char* why, LogBase& log);  // the stream that is open
  void endStream();
  uint8_t* buffers();

  std::unique_ptr<Bzip2Encoder> m_encoder;  // at most one of the two
  std::unique_ptr<Bzip2Decoder> m_decoder;
  std::unique_ptr<uint8_t[]> m_buffers;
  uint64_t m_bytesIn = 0;  // of the last decompression
  bool m_streamEnded = false;
};

}  // namespace tolvane
