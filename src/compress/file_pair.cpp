/*
 * Opens the two ends of a codec's work and settles what becomes of the output. An opened input
 * file leaves its path in m_inPath, which openOutput needs to refuse an output that is the same
 * file, so the input has to come first. File output is staged: endOutputFile commits it on success
 * and otherwise keeps the part written so far. Memory output has no such step.
 */
#include "compress/file_pair.h"

#include <algorithm>

#include "core/log/log_base.h"
#include "io/file_sys.h"

namespace tolvane {

bool createOutputFile(StagedFile& output, const char* outPath, const char* inPath, LogBase& log) {
  if (inPath && FileSys::isSameFile(inPath, outPath)) {
    log.LogError("The output file is the input file.");
    log.LogData("path", outPath);
    return false;
  }
  return output.begin(XString(outPath), XString(inPath ? inPath : ""), log);
}

bool endOutputFile(StagedFile& output, bool ok, LogBase& log) {
  if (ok) return output.commit(log);
  output.keepPart();
  return false;
}

std::string outputPathFor(const XString& inPath, const XString& outPath, const char* extension) {
  bool failed = false;
  if (outPath.isEmpty() || !FileSys::IsExistingDirectory(outPath, failed)) return outPath.getUtf8();
  XString name;
  FileSys::getFinalPathPart(inPath, name);
  *extension ? name.appendUtf8(extension) : name.chopAtLastChar('.');
  return FileSys::joinName(outPath.getUtf8(), name.getUtf8());
}

bool CodecEnds::openInput(const XString& path, LogBase& log) {
  // Keeps a pointer, not a copy: path must stay alive and unchanged while this object is used.
  m_inPath = path.getUtf8();
  m_files.input.m_progressByBytes = true;
  if (m_files.input.openDataSourceFile(path, log)) return true;
  if (m_files.input.m_fileNotFound) log.LogError("File does not exist.");
  return false;
}

bool CodecEnds::openInput(const DataBuffer& bytes, LogBase&) {
  m_memoryInput.m_progressByBytes = true;
  m_memoryInput.initializeMemSource(bytes.getData(), bytes.getSize());
  return true;
}

bool CodecEnds::openOutput(const XString& path, LogBase& log) {
  return createOutputFile(m_files.output, path.getUtf8(), m_inPath, log);
}

bool CodecEnds::openOutput(DataBuffer& bytes, LogBase&) {
  m_memoryOutput.emplace(bytes);
  m_outBytes = &bytes;
  return true;
}

void CodecEnds::expectDecompressed(LogBase& log) {
  constexpr uint64_t kUsualRatio = 3, kLarge = 4 << 20, kLargestGuess = 256 << 20;
  // 2 MiB of input asks for 6 MiB, 1 MiB gives 3 MiB and so nothing, and 100 MiB is held to 256
  // MiB.
  const uint64_t size = kUsualRatio * uint64_t(inputSize(log));
  if (m_outBytes && size >= kLarge) m_outBytes->ensureBuffer(std::min(size, kLargestGuess));
}

}  // namespace tolvane
