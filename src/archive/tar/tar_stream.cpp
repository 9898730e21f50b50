/*
 * Decodes a gzip, bzip2 or LZW source and feeds the plain bytes, as they come, to the extractor.
 * The object is itself the output of the codec, so each decoded piece goes through _writeBytes
 * into the parser. Whatever way decoding ends, the extractor is closed once and its answer is the
 * result.
 */
#include "archive/tar/tar_stream.h"

#include "compress/bzip2.h"
#include "compress/gzip_reader.h"
#include "compress/lzw.h"
#include "core/log/refuse.h"

namespace tolvane {

StreamingUntar::StreamingUntar(const UntarOptions& options, ProgressMonitor* monitor, LogBase& log)
    : m_extractor(TarParser::Mode::Stream, options, monitor, log), m_io(monitor), m_log(log) {}

bool StreamingUntar::_writeBytes(const void* bytes, uint32_t n, _qxIoParams&, LogBase& log) {
  return m_extractor.feed({static_cast<const char*>(bytes), n}) || refuse("StreamingUntarNext failed.", log);
}

// The end of the archive is checked only after the codec succeeded, but close runs in both cases,
// because it settles what was extracted so far.
bool StreamingUntar::FinishStreamingUntar(bool decoded, Failures failures) {
  if (!decoded && !m_failed) m_log.LogError(failures.decoding);
  if (m_extractor.close(decoded && m_extractor.finish())) return true;
  if (decoded) m_log.LogError(failures.extracting);
  return false;
}

bool StreamingUntar::unTarGz(DataSource& source, const char* prefix, Failures failures) {
  constexpr MaxWait kWait = MaxWait::ms(30000);
  GzipHeaderParser parser;
  // The header is read here only to keep it. The decoder parses it again, hence the seek back to 0
  // below.
  if (!parser.read(source, kWait, m_io, kCutGzipHeader, m_log, prefix)) return m_extractor.close(false);
  m_log.LogInfo("GZip header OK.");
  m_gzipHeader = std::move(parser.header);
  return FinishStreamingUntar(source.seekSource(0, m_log) && GzipReader(m_io, m_log).gunzipSource(source, *this),
                              failures);
}

bool StreamingUntar::unTarBz2(DataSource& source) {
  TolvaneBzip2 bzip2;
  return FinishStreamingUntar(bzip2.decompressSource(source, *this, m_log, m_io.m_monitor) && bzip2.wasComplete(m_log),
                              {"Invalid bzip2 data.", "Untar failed, possible corrupt .bz2 file."});
}

bool StreamingUntar::unTarZ(DataSource& source, const char* decodingFailure) {
  return FinishStreamingUntar(TolvaneLzw::decompressSource(source, *this, true, m_io, m_log),
                              {decodingFailure, "Untar failed, possible corrupt .Z file."});
}

}  // namespace tolvane
