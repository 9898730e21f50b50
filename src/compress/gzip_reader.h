// Reads what scripts hand over as gzip data: any number of members with other bytes around them, or data of Unix
// compress in their place. What can be decoded is handed over, but only whole and intact data gives true.
// An object serves one input, on one thread.
#pragma once
#include "compress/gzip_stream.h"

namespace tolvane {

class GzipReader {
 public:
  GzipReader(_qxIoParams& io, LogBase& log) : m_io(io), m_log(log) {}

  bool gunzipSource(DataSource& source, _qxOutput& out);
  bool gunzipDb(const DataBuffer& in, DataBuffer& out);  // appends
  bool examine(DataSource& source);                      // the first header alone

  const std::optional<GzipHeader>& header() const { return m_decoder.header(); }  // the last one so far

 private:
  bool feed(DataSource& source, _qxOutput& out);

  _qxIoParams& m_io;
  LogBase& m_log;
  GzipDecoder m_decoder;
};

// The other encoding of XFDL forms: zlib streams, each behind its two lengths. Appends.
bool inflateAscGzip(const DataBuffer& in, DataBuffer& out, LogBase& log);

}  // namespace tolvane
