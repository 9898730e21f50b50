// The public class UnixCompress: files, bytes and text to and from the .Z format. What is no .Z data is read as gzip
// data. Any thread may call it.
#pragma once
#include "core/call/cls_base.h"

namespace tolvane {

class ProgressEvent;

class ClsUnixCompress : public ClsBase {
 public:
  static ClsUnixCompress* createNew();  // null when memory runs out

  // From file to file, the output may be a directory.
  bool CompressFile(const XString& inPath, const XString& outPath, ProgressEvent* events);
  bool CompressFileToMem(const XString& inPath, DataBuffer& out, ProgressEvent* events);
  bool CompressMemory(const DataBuffer& in, DataBuffer& out);
  bool CompressMemToFile(const DataBuffer& in, const XString& outPath);
  // A charset that has a byte-order mark gets it, unless its name begins with "no-bom-".
  bool CompressString(const XString& text, const XString& charset, DataBuffer& out);
  bool CompressStringToFile(const XString& text, const XString& charset, const XString& outPath);

  bool UncompressFile(const XString& inPath, const XString& outPath, ProgressEvent* events);
  bool UncompressFileToMem(const XString& inPath, DataBuffer& out, ProgressEvent* events);
  bool UncompressFileToString(const XString& inPath, const XString& charset, XString& out, ProgressEvent* events);
  bool UncompressMemory(const DataBuffer& in, DataBuffer& out);
  bool UncompressMemToFile(const DataBuffer& in, const XString& outPath);
  bool UncompressString(const DataBuffer& in, const XString& charset, XString& out);
  bool UnTarZ(const XString& path, const XString& directory, bool noAbsolute, ProgressEvent* events);  // in archive/

 private:
  bool run(const auto& in, auto& out, ProgressEvent* events, auto code);
  bool compress(const auto& in, auto& out, ProgressEvent* events);
  bool compressText(const XString& text, const XString& charset, auto& out);
  bool uncompress(const auto& in, auto& out, const char* failure, ProgressEvent* events);
  bool uncompressText(const auto& in, const XString& charset, XString& out, const char* failure, ProgressEvent* events);
};

}  // namespace tolvane
