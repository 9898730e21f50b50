// Where a codec that a script has called reads and writes: two files, or files and memory. One thread at a time.
//
// Outputs are plain files, not staged ones: of damaged data they keep what could be decoded. So none may be the input.
#pragma once
#include <optional>
#include <string>

#include "io/data_source.h"
#include "io/output.h"

namespace tolvane {

// Creates or replaces the output, unless that would empty the input, which may be null.
bool createOutputFile(OutputFile& output, const char* outPath, const char* inPath, LogBase& log);

// The output path as it is; when it is a directory, the file in it that is named after the input, with the extension
// added or, when that is empty, with its own taken off.
std::string outputPathFor(const XString& inPath, const XString& outPath, const char* extension);

struct FilePair {
  // The input first: when it is missing, the output stays as it was.
  bool open(const char* inPath, const char* outPath, LogBase& log) {
    return input.openDataSourceFileUtf8(inPath, log) && createOutputFile(output, outPath, inPath, log);
  }

  FileDataSource input;
  OutputFile output;
};

// Each end is a file, named by its path, or bytes. The input is opened first.
class CodecEnds {
 public:
  bool openInput(const XString& path, LogBase& log);
  bool openInput(const DataBuffer& bytes, LogBase& log);
  bool openOutput(const XString& path, LogBase& log);
  bool openOutput(DataBuffer& bytes, LogBase& log);
  // Takes the room that decompressed data mostly needs at once: a large block that grows has to be moved.
  void expectDecompressed(LogBase& log);

  DataSource& input() { return m_inPath ? static_cast<DataSource&>(m_files.input) : m_memoryInput; }
  _qxOutput& output() { return m_memoryOutput ? static_cast<_qxOutput&>(*m_memoryOutput) : m_files.output; }
  int64_t inputFileSize(LogBase& log) { return m_inPath ? m_files.input.getFileSize64(log) : 0; }

 private:
  const char* m_inPath = nullptr;
  FilePair m_files;
  MemoryDataSource m_memoryInput;
  DataBuffer* m_outBytes = nullptr;
  std::optional<OutputDataBuffer> m_memoryOutput;
};

}  // namespace tolvane
