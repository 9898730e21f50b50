// Deflate for the rest of the module: raw (RFC 1951), in the zlib wrapper (RFC 1950) and as gzip (RFC 1952). Whole
// buffers, files and sources go through the static operations, which any thread may call and which are cheap also for
// thousands of small inputs. An object holds one stream each way for data that comes in pieces; one thread at a time.
//
// Output is appended. Decoding is lenient, as protocols need it: raw and gzip data that ends too early gives what it
// holds, with true, and gzip trailers are not read. An InflateReport tells more; compress/gzip_stream.h is strict.
#pragma once
#include <cstdint>

#include "compress/deflate/deflate_stream.h"
#include "compress/inflate.h"

namespace tolvane {

class ProgressMonitor;
class XString;
struct GzipHeader;

class TolvaneDeflate {
 public:
  static constexpr int kDefaultLevel = ZeeStream::kDefaultLevel;

  // ---- raw deflate and zlib, in one call ----

  static bool deflateFromSource(bool zlib, DataSource& source, _qxOutput& out, int level, _qxIoParams& io,
                                LogBase& log);
  static bool deflateDb(bool zlib, const DataBuffer& in, DataBuffer& out, int level, ProgressMonitor* monitor,
                        LogBase& log);
  static bool deflateFile(bool zlib, const XString& inPath, const XString& outPath, int level, ProgressMonitor* monitor,
                          LogBase& log);
  // Raw, with the CRC-32 and the length of what was read.
  static bool deflateSourceWithCrc(DataSource& source, int level, _qxOutput& out, uint32_t& crc, uint64_t& length,
                                   _qxIoParams& io, LogBase& log);

  // A source that can seek stands right behind the stream afterwards. The report is filled also after a failure.
  static bool inflateFromSource(bool zlib, DataSource& source, _qxOutput& out, bool deflate64, _qxIoParams& io,
                                MaxWait maxWait, LogBase& log, InflateReport* report = nullptr);
  static bool inflateFromSourcePM(bool zlib, DataSource& source, _qxOutput& out, bool deflate64,
                                  ProgressMonitor* monitor, LogBase& log, InflateReport* report = nullptr);
  static bool inflateDb(bool zlib, const DataBuffer& in, DataBuffer& out, bool deflate64, _qxIoParams& io, LogBase& log,
                        InflateReport* report = nullptr);
  static bool inflateDbPM(bool zlib, const DataBuffer& in, DataBuffer& out, bool deflate64, ProgressMonitor* monitor,
                          LogBase& log, InflateReport* report = nullptr);
  static bool inflateFile(bool zlib, const XString& inPath, const XString& outPath, bool deflate64,
                          ProgressMonitor* monitor, LogBase& log, InflateReport* report = nullptr);

  // ---- gzip, one member ----

  static bool buildGzipHeader(DataBuffer& out, const GzipHeader& header, LogBase& log);
  static bool writeDefaultGzipHeader(DataBuffer& out, LogBase& log);
  static bool appendGzipTrailer(DataBuffer& out, uint32_t crc, uint64_t length);
  static bool gzipSource(DataSource& source, int level, _qxOutput& out, const GzipHeader& header, _qxIoParams& io,
                         LogBase& log);
  static bool gzipDb(const DataBuffer& in, int level, DataBuffer& out, LogBase& log, ProgressMonitor* monitor);
  static bool gzipFile(const char* inPath, const char* outPath, ProgressMonitor* monitor, LogBase& log);

  // ---- in pieces; a begin drops the stream before it ----

  bool beginDeflate(const uint8_t* bytes, size_t n, DataBuffer& out, LogBase& log, ProgressMonitor* monitor);
  bool beginDeflateDb(const DataBuffer& in, DataBuffer& out, LogBase& log, ProgressMonitor* monitor);
  bool moreDeflate(const uint8_t* bytes, size_t n, DataBuffer& out, LogBase& log, ProgressMonitor* monitor);
  bool moreDeflateDb(const DataBuffer& in, DataBuffer& out, LogBase& log, ProgressMonitor* monitor);
  bool endDeflate(DataBuffer& out, LogBase& log, ProgressMonitor* monitor);

  // A zlib stream is beginZlibDeflate, any moreDeflate or moreDeflateFlushed, endDeflate and writeAdlerTrailer.
  bool beginZlibDeflate(DataBuffer& out, LogBase& log);
  // The receiver can decode this piece at once, and without the pieces before it.
  bool moreDeflateFlushed(const DataBuffer& in, bool forceStored, DataBuffer& out, LogBase& log,
                          ProgressMonitor* monitor);
  bool writeAdlerTrailer(DataBuffer& out, LogBase& log);

  // Bytes behind the end of the stream are ignored.
  bool beginInflate(bool zlib, const uint8_t* bytes, size_t n, DataBuffer& out, LogBase& log, ProgressMonitor* monitor);
  bool beginInflateDb(bool zlib, const DataBuffer& in, DataBuffer& out, LogBase& log, ProgressMonitor* monitor);
  bool moreInflate(const uint8_t* bytes, size_t n, _qxOutput& out, LogBase& log, ProgressMonitor* monitor);
  bool endInflate();  // false when no stream was open
  // For strict callers, before or after endInflate: whether the stream came to its end, with the right Adler-32.
  bool inflatedCompletely(LogBase& log) const { return m_inflater.checkComplete(log); }

 private:
  bool feed(const uint8_t* bytes, size_t n, DataBuffer& out, const char* abortMessage, LogBase& log,
            ProgressMonitor* monitor);

  ZeeStream m_deflater;
  bool m_zlib = false;
  uint32_t m_adler = 1;
  InflateState m_inflater;
};

}  // namespace tolvane
