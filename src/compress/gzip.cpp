// The gzip operations of TolvaneDeflate.
#include "compress/deflate.h"
#include "compress/file_pair.h"
#include "compress/gzip_format.h"
#include "core/log/log_base.h"
#include "core/log/refuse.h"
#include "io/file_sys.h"
#include "io/staged_file.h"

namespace tolvane {

bool TolvaneDeflate::buildGzipHeader(DataBuffer& out, const GzipHeader& header, LogBase& log) {
  std::string bytes;
  return header.appendTo(bytes, log) && out.append(bytes);
}

bool TolvaneDeflate::writeDefaultGzipHeader(DataBuffer& out, LogBase& log) { return buildGzipHeader(out, {}, log); }

bool TolvaneDeflate::appendGzipTrailer(DataBuffer& out, uint32_t crc, uint64_t length) {
  return out.appendUint32_le(crc) && out.appendUint32_le(uint32_t(length));
}

bool TolvaneDeflate::gzipSource(DataSource& source, int level, _qxOutput& out, const GzipHeader& header,
                                _qxIoParams& io, LogBase& log) {
  LogContextExitor context(log, "gzipSource");
  std::string bytes;
  if (!header.appendTo(bytes, log) || !out.writeBytes(bytes.data(), bytes.size(), io, log))
    return refuse("Failed to write gzip header to output", log);
  uint32_t crc = 0;
  uint64_t length = 0;
  if (!deflateSourceWithCrc(source, level, out, crc, length, io, log))
    return refuse("Failed to deflate to output", log);
  return out.writeUInt64Le(crc | length << 32, io, log);
}

bool TolvaneDeflate::gzipDb(const DataBuffer& in, int level, DataBuffer& out, LogBase& log, ProgressMonitor* monitor) {
  MemoryDataSource source;
  source.initializeMemSource(in.getData(), in.getSize());
  OutputDataBuffer sink(out);
  _qxIoParams io(monitor);
  return gzipSource(source, level, sink, {}, io, log);
}

bool TolvaneDeflate::gzipFile(const char* inPath, const char* outPath, ProgressMonitor* monitor, LogBase& log) {
  FilePair files;
  if (!files.open(inPath, outPath, log)) return false;
  XString path, name;
  path.setFromUtf8(inPath);
  FileSys::getFinalPathPart(path, name);
  GzipHeader header;
  header.filename = name.getUtf8();
  if (int64_t created, accessed, modified; files.input.getFileTimes(created, accessed, modified))
    header.time = uint32_t(modified);
  _qxIoParams io(monitor);
  return gzipSource(files.input, kDefaultLevel, files.output, header, io, log);
}

uint32_t TolvaneDeflate::consumeGzipHeader(DataSource& source, uint32_t waitMs, _qxIoParams& io, LogBase& log) {
  static constexpr GzipHeaderParser::Messages kMessages = {
      "Failed to read 1st 10 bytes.",     "Failed to read XLEN",    "Failed to read extra field",
      "Failed to read original filename", "Failed to read comment", "Failed to read CRC"};
  LogContextExitor context(log, "consumeGzipHeader");
  GzipHeaderParser parser;
  return parser.read(source, waitMs, io, kMessages, log) ? uint32_t(parser.size()) : 0;
}

bool TolvaneDeflate::unGzipDb(const DataBuffer& in, DataBuffer& out, LogBase& log, ProgressMonitor* monitor) {
  LogContextExitor context(log, "unGzipSource");
  out.clear();
  MemoryDataSource source;
  source.initializeMemSource(in.getData(), in.getSize());
  _qxIoParams io(monitor);
  if (!consumeGzipHeader(source, 0, io, log)) return false;
  DataBuffer rest;
  rest.borrowData(const_cast<uint8_t*>(source.remainingData()), uint32_t(source.remainingSize()));
  return inflateDb(false, rest, out, false, io, log);
}

static bool unGzipSource(DataSource& source, _qxOutput& out, _qxIoParams& io, LogBase& log, InflateReport* report) {
  LogContextExitor context(log, "unGzipSource");
  return TolvaneDeflate::consumeGzipHeader(source, 0, io, log) &&
         TolvaneDeflate::inflateFromSource(false, source, out, false, io, 0, log, report);
}

bool TolvaneDeflate::unGzipFile(const char* inPath, const char* outPath, LogBase& log, ProgressMonitor* monitor) {
  FilePair files;
  _qxIoParams io(monitor);
  return files.open(inPath, outPath, log) && unGzipSource(files.input, files.output, io, log, nullptr);
}

bool TolvaneDeflate::inPlaceUnGzipFile(const char* path, int64_t beginIndex, LogBase& log, ProgressMonitor* monitor) {
  LogContextExitor context(log, "inPlaceUnGzipFile");
  const XString name(path);
  FileDataSource input;
  StagedFile output;
  if (!input.openDataSourceFile(name, log)) return false;
  if (!output.begin(name, name, log)) return refuse("Failed to open temp file for ungzip.", log);
  log.LogDataX("ungzipTempFile", output.path());
  if (beginIndex) log.LogDataInt64("gzBeginIndex", beginIndex);
  _qxIoParams io(monitor);
  InflateReport report;
  if (!input.copyNToOutput(output, beginIndex, io, 0, log) || !unGzipSource(input, output, io, log, &report) ||
      !report.checkFinished(log))
    return refuse("Failed to unGzip output file", log);
  return output.commit(log) || refuse("Failed to move temp file to destination", log);
}

}  // namespace tolvane
