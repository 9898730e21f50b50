// The gzip operations of TolvaneDeflate.
#include "compress/deflate.h"
#include "compress/file_pair.h"
#include "compress/gzip_format.h"
#include "core/log/log_base.h"
#include "core/log/refuse.h"
#include "io/file_sys.h"

namespace tolvane {

bool TolvaneDeflate::buildGzipHeader(DataBuffer& out, const GzipHeader& header, LogBase& log) {
  std::string bytes;
  // The header is built aside first, so an extra field that is too long leaves out untouched.
  return header.appendTo(bytes, log) && out.append(bytes);
}

bool TolvaneDeflate::writeDefaultGzipHeader(DataBuffer& out, LogBase& log) { return buildGzipHeader(out, {}, log); }

bool TolvaneDeflate::appendGzipTrailer(DataBuffer& out, uint32_t crc, uint64_t length) {
  // Both are little-endian; the length is kept modulo 2^32, so 4294967301 bytes are stored as 5.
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
  // The whole trailer in one write: the CRC fills the low four bytes, which little-endian order
  // puts first, and the shift drops the upper half of the length.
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
  // Just the last part of the path is stored, without directories.
  header.filename = name.getUtf8();
  // When the times cannot be read, time stays unset and the header carries 0.
  if (int64_t created, accessed, modified; files.input.getFileTimes(created, accessed, modified))
    header.time = GzipHeader::timeOf(modified);
  _qxIoParams io(monitor);
  // The result goes through end also on failure, where it decides that the output is kept as a
  // part and not committed.
  return files.end(gzipSource(files.input, kDefaultLevel, files.output, header, io, log), log);
}

}  // namespace tolvane
