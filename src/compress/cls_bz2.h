// The public class Bz2: files and bytes to and from bzip2 data. Any thread may call it.
//
// Data that is cut short or altered gives false, and the output holds what could be decoded.
#pragma once
#include "core/call/cls_base.h"

namespace tolvane {

class ProgressEvent;

/// Files and data of bzip2.
class ClsBz2 : public ClsBase {
 public:
  static ClsBz2* createNew();  // null when memory runs out

  /// Compresses a file.
  bool CompressFile(const XString& inPath, const XString& outPath, ProgressEvent* events);
  /// Compresses a file into memory.
  bool CompressFileToMem(const XString& inPath, DataBuffer& out, ProgressEvent* events);
  /// Compresses bytes into a file.
  bool CompressMemToFile(const DataBuffer& in, const XString& outPath, ProgressEvent* events);
  /// Compresses bytes.
  bool CompressMemory(const DataBuffer& in, DataBuffer& out, ProgressEvent* events);
  /// Decompresses a file.
  bool UncompressFile(const XString& inPath, const XString& outPath, ProgressEvent* events);
  /// Decompresses a file into memory.
  bool UncompressFileToMem(const XString& inPath, DataBuffer& out, ProgressEvent* events);
  /// Decompresses bytes into a file.
  bool UncompressMemToFile(const DataBuffer& in, const XString& outPath, ProgressEvent* events);
  /// Decompresses bytes.
  bool UncompressMemory(const DataBuffer& in, DataBuffer& out, ProgressEvent* events);

 private:
  enum class Way : uint8_t { Compress, Uncompress };
  bool run(const char* method, Way way, const auto& in, auto& out, ProgressEvent* events);
};

}  // namespace tolvane
