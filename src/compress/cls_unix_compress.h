// The public class UnixCompress: files, bytes and text to and from the .Z format. What is no .Z data is read as gzip
// data. Any thread may call it.
#pragma once
#include "core/call/cls_base.h"

namespace tolvane {

class ProgressEvent;

/// Files and data of the old program compress (`.Z`).
class ClsUnixCompress : public ClsBase {
 public:
  static ClsUnixCompress* createNew();  // null when memory runs out

  // From file to file, the output may be a directory.
  /// Compresses a file.
  bool CompressFile(const XString& inPath, const XString& outPath, ProgressEvent* events);
  /// Compresses a file into memory.
  bool CompressFileToMem(const XString& inPath, DataBuffer& out, ProgressEvent* events);
  /// Compresses bytes.
  bool CompressMemory(const DataBuffer& in, DataBuffer& out);
  /// Compresses bytes into a file.
  bool CompressMemToFile(const DataBuffer& in, const XString& outPath);
  /// Compresses a text in the given charset, behind its byte-order mark if it has one. `no-bom-utf-8` leaves that out.
  bool CompressString(const XString& text, const XString& charset, DataBuffer& out);
  /// Compresses a text into a file.
  bool CompressStringToFile(const XString& text, const XString& charset, const XString& outPath);

  /// Decompresses a file.
  bool UncompressFile(const XString& inPath, const XString& outPath, ProgressEvent* events);
  /// Decompresses a file into memory.
  bool UncompressFileToMem(const XString& inPath, DataBuffer& out, ProgressEvent* events);
  /// Decompresses a file that holds text in the given charset.
  bool UncompressFileToString(const XString& inPath, const XString& charset, XString& out, ProgressEvent* events);
  /// Decompresses bytes.
  bool UncompressMemory(const DataBuffer& in, DataBuffer& out);
  /// Decompresses bytes into a file.
  bool UncompressMemToFile(const DataBuffer& in, const XString& outPath);
  /// Decompresses text in the given charset.
  bool UncompressString(const DataBuffer& in, const XString& charset, XString& out);
  /// Extracts a compressed Tar archive into a folder. `noAbsolute` keeps absolute paths inside of it.
  bool UnTarZ(const XString& path, const XString& directory, bool noAbsolute, ProgressEvent* events);

 private:
  bool run(bool packed, const auto& in, auto& out, ProgressEvent* events, auto code);
  bool compress(const auto& in, auto& out, ProgressEvent* events);
  bool compressText(const XString& text, const XString& charset, auto& out);
  bool uncompress(const auto& in, auto& out, const char* failure, ProgressEvent* events);
  bool uncompressText(const auto& in, const XString& charset, XString& out, const char* failure, ProgressEvent* events);
};

}  // namespace tolvane
