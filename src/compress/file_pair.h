// Where a codec that a script has called reads and writes: two files, or files and memory. One thread at a time.
//
// Of damaged data a new file keeps what could be decoded, and one that was there before stays as it was. None may be the
// input.
#pragma once
#include <optional>
#include <string>

#include "io/data_source.h"
#include "io/staged_file.h"

namespace tolvane {

// Creates the output, or begins to replace it, unless it is the input, which may be null.
bool createOutputFile(StagedFile& output, const char* outPath, const char* inPath, LogBase& log);
bool endOutputFile(StagedFile& output, bool ok, LogBase& log);  // whether all has succeeded

// The output path as it is; when it is a directory, the file in it that is named after the input, with the extension
// added or, when that is empty, with its own taken off.
std::string outputPathFor(const XString& inPath, const XString& outPath, const char* extension);

struct FilePair {
  // The input first: when it is missing, the output stays as it was.
  bool open(const char* inPath, const char* outPath, LogBase& log) {
    return input.openDataSourceFileUtf8(inPath, log) && createOutputFile(output, outPath, inPath, log);
  }

  bool end(bool ok, LogBase& log) { return endOutputFile(output, ok, log); }

  FileDataSource input;
  StagedFile output;
};

// Each end is a file, named by its path, or bytes. The input is opened first.
class CodecEnds {
 public:
  bool openInput(const XString& path, LogBase& log);
  bool openInput(const DataBuffer& bytes, LogBase& log);
  bool openOutput(const XString& path, LogBase& log);
  bool openOutput(DataBuffer& bytes, LogBase& log);
  bool end(bool ok, LogBase& log) { return m_memoryOutput ? ok : m_files.end(ok, log); }
  // Takes the room that decompressed data mostly needs at once: a large block that grows has to be moved.
  void expectDecompressed(LogBase& log);

  DataSource& input() { return m_inPath ? static_cast<DataSource&>(m_files.input) : m_memoryInput; }
  _qxOutput& output() { return m_memoryOutput ? static_cast<_qxOutput&>(*m_memoryOutput) : m_files.output; }
  // Before it is read.
  int64_t inputSize(LogBase& log) {
    return m_inPath ? m_files.input.getFileSize64(log) : int64_t(m_memoryInput.remainingSize());
  }

 private:
  const char* m_inPath = nullptr;
  FilePair m_files;
  MemoryDataSource m_memoryInput;
  DataBuffer* m_outBytes = nullptr;
  std::optional<OutputDataBuffer> m_memoryOutput;
};

}  // namespace tolvane
