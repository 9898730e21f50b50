/*
 * Codes whole inputs to and from bzip2, where each end is either a file or a memory buffer. The
 * public methods only name themselves and pick a direction; run does the work for all of them. It
 * opens both ends, streams one into the other under a progress monitor, then closes them with the
 * result.
 */
#include "compress/cls_bz2.h"

#include "compress/bzip2.h"
#include "compress/file_pair.h"

namespace tolvane {

// Gives null when the allocation fails, so check the result before use.
ClsBz2* ClsBz2::createNew() { return new (std::nothrow) ClsBz2; }

// Each pairing of path and buffer types gets its own instance of this template.
bool ClsBz2::run(const char* method, Way way, const auto& in, auto& out, ProgressEvent* events) {
  MethodFrame frame(*this, method);
  frame.quiet();
  CodecEnds ends;
  // An input that fails to open ends the call before the output is touched.
  if (!ends.openInput(in, m_log) || !ends.openOutput(out, m_log)) return false;
  if (way == Way::Uncompress) ends.expectDecompressed(m_log);
  ProgressMonitorPtr progress(events, m_heartbeatMs, m_percentDoneScale, ends.inputSize(m_log));
  TolvaneBzip2 bzip2;
  // Decompressing without an error is not enough: wasComplete, asked only after that success, must
  // agree too.
  const bool coded =
      way == Way::Compress
          ? bzip2.compressSource(ends.input(), ends.output(), m_log, progress.getPm())
          : bzip2.decompressSource(ends.input(), ends.output(), m_log, progress.getPm()) && bzip2.wasComplete(m_log);
  // Runs after failed coding as well, and its answer, not `coded`, becomes the result.
  const bool ok = ends.end(coded, m_log);
  if (ok) progress.consumeRemaining(m_log);
  return ok;
}

bool ClsBz2::CompressFile(const XString& inPath, const XString& outPath, ProgressEvent* events) {
  return run("CompressFile", Way::Compress, inPath, outPath, events);
}

bool ClsBz2::CompressFileToMem(const XString& inPath, DataBuffer& out, ProgressEvent* events) {
  return run("CompressFileToMem", Way::Compress, inPath, out, events);
}

bool ClsBz2::CompressMemToFile(const DataBuffer& in, const XString& outPath, ProgressEvent* events) {
  return run("CompressMemToFile", Way::Compress, in, outPath, events);
}

bool ClsBz2::CompressMemory(const DataBuffer& in, DataBuffer& out, ProgressEvent* events) {
  return run("CompressMemory", Way::Compress, in, out, events);
}

bool ClsBz2::UncompressFile(const XString& inPath, const XString& outPath, ProgressEvent* events) {
  return run("UncompressFile", Way::Uncompress, inPath, outPath, events);
}

bool ClsBz2::UncompressFileToMem(const XString& inPath, DataBuffer& out, ProgressEvent* events) {
  return run("UncompressFileToMem", Way::Uncompress, inPath, out, events);
}

bool ClsBz2::UncompressMemToFile(const DataBuffer& in, const XString& outPath, ProgressEvent* events) {
  return run("UncompressMemToFile", Way::Uncompress, in, outPath, events);
}

bool ClsBz2::UncompressMemory(const DataBuffer& in, DataBuffer& out, ProgressEvent* events) {
  return run("UncompressMemory", Way::Uncompress, in, out, events);
}

}  // namespace tolvane
