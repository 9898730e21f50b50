// One front for several kinds of compression, chosen by a number: for whole buffers, whole files, or a stream in pieces
// (begin, any number of more, end). Output is appended. One thread at a time may use an object.
//
// Decompression is strict: data that is cut short or altered gives what could be decoded, and false. In pieces, the
// end tells.
#pragma once
#include <optional>

#include "compress/bzip2.h"
#include "compress/gzip_stream.h"

namespace tolvane {

class TolvaneCompress {
 public:
  enum Algorithm : uint32_t { kNone, kDeflate, kBzip2, kLzw, kPpmd, kZlib, kGzip };

  bool compressDb(const DataBuffer& in, DataBuffer& out, _qxIoParams& io, LogBase& log);
  bool decompressDb(const DataBuffer& in, DataBuffer& out, _qxIoParams& io, LogBase& log);
  bool compressFile(const XString& inPath, const XString& outPath, _qxIoParams& io, LogBase& log);
  bool decompressFile(const XString& inPath, const XString& outPath, _qxIoParams& io, LogBase& log);

  bool beginCompress(const DataBuffer& in, DataBuffer& out, _qxIoParams& io, LogBase& log);
  bool moreCompress(const DataBuffer& in, DataBuffer& out, _qxIoParams& io, LogBase& log);
  bool endCompress(DataBuffer& out, _qxIoParams& io, LogBase& log);
  bool beginDecompress(const DataBuffer& in, DataBuffer& out, _qxIoParams& io, LogBase& log);
  bool moreDecompress(const DataBuffer& in, DataBuffer& out, _qxIoParams& io, LogBase& log);
  // A small piece can stand for gigabytes, which a sink takes as they come.
  bool beginDecompress(const DataBuffer& in, _qxOutput& out, _qxIoParams& io, LogBase& log);
  bool moreDecompress(const DataBuffer& in, _qxOutput& out, _qxIoParams& io, LogBase& log);
  bool endDecompress(LogBase& log);  // the pieces have given everything

  Algorithm algorithmId = kDeflate;                  // kPpmd only Zip has: every operation fails
  int deflateLevel = TolvaneDeflate::kDefaultLevel;  // streams do not heed it

 private:
  bool refuseAlgorithm(LogBase& log) const;

  // A stream each way may be open at the same time.
  TolvaneDeflate m_deflate;
  TolvaneBzip2 m_bzip2Writer;
  std::optional<TolvaneBzip2> m_bzip2Reader;
  GzipEncoder m_gzipWriter;
  GzipDecoder m_gzipReader;
};

}  // namespace tolvane
