// The public class Bz2: files and bytes to and from bzip2 data. Any thread may call it.
//
// Data that is cut short or altered gives false, and the output holds what could be decoded.
#pragma once
#include "core/call/cls_base.h"

namespace tolvane {

class ProgressEvent;

class ClsBz2 : public ClsBase {
 public:
  static ClsBz2* createNew();  // null when memory runs out

  bool CompressFile(const XString& inPath, const XString& outPath, ProgressEvent* events);
  bool CompressFileToMem(const XString& inPath, DataBuffer& out, ProgressEvent* events);
  bool CompressMemToFile(const DataBuffer& in, const XString& outPath, ProgressEvent* events);
  bool CompressMemory(const DataBuffer& in, DataBuffer& out, ProgressEvent* events);
  bool UncompressFile(const XString& inPath, const XString& outPath, ProgressEvent* events);
  bool UncompressFileToMem(const XString& inPath, DataBuffer& out, ProgressEvent* events);
  bool UncompressMemToFile(const DataBuffer& in, const XString& outPath, ProgressEvent* events);
  bool UncompressMemory(const DataBuffer& in, DataBuffer& out, ProgressEvent* events);

 private:
  enum class Way : uint8_t { Compress, Uncompress };
  bool run(const char* method, Way way, const auto& in, auto& out, ProgressEvent* events);
};

}  // namespace tolvane
