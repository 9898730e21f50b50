// The public class Gzip: files, bytes and text to and from gzip data, and the fields of its header. Any thread may
// call it.
//
// Compressing writes the header from the properties; decompressing and examining set them from the last header read.
// Data that is cut or altered gives false, and a file or the output holds what could be decoded.
#pragma once
#include "core/bytes/data_buffer.h"
#include "core/call/cls_base.h"
#include "core/string/xstring.h"
#include "text/sys_time.h"

namespace tolvane {

class ClsBinData;
class ClsDateTime;
class DataSource;
class FileDataSource;
class ProgressEvent;
class _qxOutput;
struct GzipHeader;

/// Gzip files and data.
class ClsGzip : public ClsBase {
 public:
  static ClsGzip* createNew();  // null when memory runs out

  /// The comment in the header.
  void get_Comment(XString& out);
  void put_Comment(const XString& comment);
  /// From 0, no compression, to 9, the smallest; 6 at first.
  int32_t get_CompressionLevel() const { return m_compressionLevel; }
  void put_CompressionLevel(int32_t level);  // 0 to 9
  /// Other data in the header.
  void get_ExtraData(DataBuffer& out);
  void put_ExtraData(const DataBuffer& bytes);
  /// The file name in the header.
  void get_Filename(XString& out);
  void put_Filename(const XString& name);
  /// When the file was last changed, as the header says.
  void get_LastModStr(XString& out);
  void put_LastModStr(const XString& rfc822);
  /// Decompressed files are as new, and don't get the time in the header.
  bool get_UseCurrentDate() const { return m_useCurrentDate; }
  void put_UseCurrentDate(bool on) { m_useCurrentDate = on; }
  /// When the file was last changed, as the header says.
  ClsDateTime* GetDt();
  /// Sets the time in the header.
  bool SetDt(ClsDateTime* time);

  /// Compresses a file. `outPath` may be a folder. `inPath`, as it is given, and the time of the file go into the
  /// header: `CompressFile2` takes another name.
  bool CompressFile(const XString& inPath, const XString& outPath, ProgressEvent* events);
  /// Compresses a file, with another name in the header.
  bool CompressFile2(const XString& inPath, const XString& storedName, const XString& outPath, ProgressEvent* events);
  /// Compresses a file into memory.
  bool CompressFileToMem(const XString& inPath, DataBuffer& out, ProgressEvent* events);
  /// Compresses bytes.
  bool CompressMemory(const DataBuffer& in, DataBuffer& out, ProgressEvent* events);
  /// Compresses bytes into a file.
  bool CompressMemToFile(const DataBuffer& in, const XString& outPath, ProgressEvent* events);
  /// Compresses the bytes of a `BinData`.
  bool CompressBd(ClsBinData* data, ProgressEvent* events);
  /// Compresses a text in the given charset.
  bool CompressString(const XString& text, const XString& charset, DataBuffer& out, ProgressEvent* events);
  /// Compresses a text into a file.
  bool CompressStringToFile(const XString& text, const XString& charset, const XString& outPath, ProgressEvent* events);
  /// Compresses a text and gives encoded text.
  bool CompressStringENC(const XString& text, const XString& charset, const XString& encoding, XString& out);
  /// The same as `CompressStringENC`, without the gzip header.
  bool DeflateStringENC(const XString& text, const XString& charset, const XString& encoding, XString& out);

  /// Decompresses a file. `outPath` may be a folder; when it is empty, the header names the new file.
  bool UncompressFile(const XString& inPath, const XString& outPath, ProgressEvent* events);
  /// Decompresses a file into memory.
  bool UncompressFileToMem(const XString& inPath, DataBuffer& out, ProgressEvent* events);
  /// Decompresses a file that holds text in the given charset.
  bool UncompressFileToString(const XString& inPath, const XString& charset, XString& out, ProgressEvent* events);
  /// Decompresses bytes.
  bool UncompressMemory(const DataBuffer& in, DataBuffer& out, ProgressEvent* events);
  /// Decompresses bytes into a file.
  bool UncompressMemToFile(const DataBuffer& in, const XString& outPath, ProgressEvent* events);
  /// Decompresses the bytes of a `BinData`. They stay when it fails.
  bool UncompressBd(ClsBinData* data, ProgressEvent* events);
  /// Decompresses text in the given charset.
  bool UncompressString(const DataBuffer& in, const XString& charset, XString& out, ProgressEvent* events);
  /// Decompresses what `CompressStringENC` has made.
  bool UncompressStringENC(const XString& encoded, const XString& charset, const XString& encoding, XString& out);
  /// Decompresses what `DeflateStringENC` has made.
  bool InflateStringENC(const XString& encoded, const XString& charset, const XString& encoding, XString& out);
  /// Extracts a compressed Tar archive into a folder. `noAbsolute` keeps absolute paths inside of it.
  bool UnTarGz(const XString& path, const XString& directory, bool noAbsolute, ProgressEvent* events);
  /// Whether a file begins as gzip data does. The header fills the properties.
  bool ExamineFile(const XString& path);
  /// Whether bytes begin as gzip data does. The header fills the properties.
  bool ExamineMemory(const DataBuffer& in);
  /// Unpacks an XFDL form.
  bool XfdlToXml(const XString& xfdl, XString& out);

  /// Encodes bytes as text, such as base64.
  bool Encode(const DataBuffer& bytes, const XString& encoding, XString& out);
  /// Decodes a text, such as base64.
  bool Decode(const XString& encoded, const XString& encoding, DataBuffer& out);
  /// The bytes of any file.
  bool ReadFile(const XString& path, DataBuffer& out);
  /// Writes bytes to any file.
  bool WriteFile(const XString& path, const DataBuffer& bytes);

 private:
  template <class Work>
  bool withProgress(ProgressEvent* events, int64_t total, Work work);
  using Coder = bool (ClsGzip::*)(const DataBuffer& in, DataBuffer& out, ProgressEvent* events);
  bool rewrite(ClsBinData* data, Coder coder, ProgressEvent* events);
  TolvaneSysTime localLastMod() const;

  bool compress(DataSource& source, int64_t size, _qxOutput& out, ProgressEvent* events);
  bool compressBytes(const DataBuffer& in, _qxOutput& out, ProgressEvent* events);
  bool compressToBuffer(const DataBuffer& in, DataBuffer& out, ProgressEvent* events);
  bool compressToFile(const DataBuffer& in, const XString& outPath, ProgressEvent* events);
  bool compressFile(const XString& inPath, const XString& storedName, const XString& outPath, ProgressEvent* events);
  bool compressOpened(FileDataSource& file, const XString& storedName, _qxOutput& out, ProgressEvent* events);

  void takeProperties(const GzipHeader& header);
  template <class Read>
  bool readMembers(ProgressEvent* events, int64_t size, Read read);
  bool uncompressToBuffer(const DataBuffer& in, DataBuffer& out, ProgressEvent* events);
  bool uncompressFileToBuffer(const XString& inPath, DataBuffer& out, ProgressEvent* events);
  bool uncompressToFile(DataSource& source, int64_t size, const char* inPath, const std::string& outPath,
                        ProgressEvent* events);
  bool examine(DataSource& source);
  bool toText(bool decoded, const DataBuffer& bytes, const XString& charset, const char* failure, XString& out);
  void logSize(const char* tag, const DataBuffer& bytes) { m_log.LogDataUint32(tag, bytes.getSize()); }

  DataBuffer m_extraData;
  XString m_filename, m_comment;
  std::string m_ownComment;  // for all new headers, whatever is read meanwhile
  UnixTimeRec m_lastMod;
  // New headers get what the script has set. Otherwise these properties tell of the last file, which may be a stranger's.
  struct {
    bool filename = false, extraData = false, lastMod = false;
  } m_isSet;
  std::atomic<int32_t> m_compressionLevel{6};
  std::atomic<bool> m_useCurrentDate{false};
};

}  // namespace tolvane
