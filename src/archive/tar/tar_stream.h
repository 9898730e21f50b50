// Extracts a compressed Tar archive while it is being decoded, so that it is never there as a whole. Compressed data
// that is cut or damaged gives false; the files so far stay. An object serves one archive, on one thread.
#pragma once
#include "archive/tar/tar_read.h"
#include "compress/gzip_format.h"
#include "io/data_source.h"
#include "io/output.h"

namespace tolvane {

class StreamingUntar : private _qxOutput {
 public:
  // What the log says when the codec fails, and when the archive does.
  struct Failures {
    const char* decoding;
    const char* extracting;
  };

  StreamingUntar(const UntarOptions& options, ProgressMonitor* monitor, LogBase& log);

  // The first member must begin the source. Complaints about its header begin with the prefix.
  bool unTarGz(DataSource& source, const char* prefix, Failures failures);
  bool unTarBz2(DataSource& source);
  bool unTarZ(DataSource& source, const char* decodingFailure);

  const std::optional<GzipHeader>& gzipHeader() const { return m_gzipHeader; }  // of the first member

 private:
  bool _writeBytes(const void* bytes, uint32_t n, _qxIoParams& io, LogBase& log) override;
  bool FinishStreamingUntar(bool decoded, Failures failures);

  TarExtractor m_extractor;
  _qxIoParams m_io;
  LogBase& m_log;
  std::optional<GzipHeader> m_gzipHeader;
};

}  // namespace tolvane
