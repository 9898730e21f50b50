// The public class Gzip: files, bytes and text to and from gzip data, and the fields of its header. Any thread may
// call it.
//
// Compressing writes the header from the properties; decompressing and examining set them from the last header read.
// Data that is cut or altered gives false, and a file or the output holds what could be decoded.
#pragma once
#include "core/call/cls_base.h"
#include "core/bytes/data_buffer.h"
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

class ClsGzip : public ClsBase {
 public:
  static ClsGzip* createNew();  // null when memory runs out

  void get_Comment(XString& out);
  void put_Comment(const XString& comment);
  int32_t get_CompressionLevel() const { return m_compressionLevel; }
  void put_CompressionLevel(int32_t level);  // 0 to 9
  void get_ExtraData(DataBuffer& out);
  void put_ExtraData(const DataBuffer& bytes);
  void get_Filename(XString& out);
  void put_Filename(const XString& name);
  void get_LastModStr(XString& out);
  void put_LastModStr(const XString& rfc822);
  bool get_UseCurrentDate() const { return m_useCurrentDate; }  // a decompressed file does not get the header's time
  void put_UseCurrentDate(bool on) { m_useCurrentDate = on; }
  ClsDateTime* GetDt();
  bool SetDt(ClsDateTime* time);

  // Those that read a file take its name and time into the properties. Their output may be a directory.
  bool CompressFile(const XString& inPath, const XString& outPath, ProgressEvent* events);
  bool CompressFile2(const XString& inPath, const XString& storedName, const XString& outPath, ProgressEvent* events);
  bool CompressFileToMem(const XString& inPath, DataBuffer& out, ProgressEvent* events);
  bool CompressMemory(const DataBuffer& in, DataBuffer& out, ProgressEvent* events);
  bool CompressMemToFile(const DataBuffer& in, const XString& outPath, ProgressEvent* events);
  bool CompressBd(ClsBinData* data, ProgressEvent* events);
  bool CompressString(const XString& text, const XString& charset, DataBuffer& out, ProgressEvent* events);
  bool CompressStringToFile(const XString& text, const XString& charset, const XString& outPath, ProgressEvent* events);
  bool CompressStringENC(const XString& text, const XString& charset, const XString& encoding, XString& out);
  bool DeflateStringENC(const XString& text, const XString& charset, const XString& encoding, XString& out);

  // With an empty output path the file is named by the header, in the current directory, or else after the input.
  bool UncompressFile(const XString& inPath, const XString& outPath, ProgressEvent* events);
  bool UncompressFileToMem(const XString& inPath, DataBuffer& out, ProgressEvent* events);
  bool UncompressFileToString(const XString& inPath, const XString& charset, XString& out, ProgressEvent* events);
  bool UncompressMemory(const DataBuffer& in, DataBuffer& out, ProgressEvent* events);
  bool UncompressMemToFile(const DataBuffer& in, const XString& outPath, ProgressEvent* events);
  bool UncompressBd(ClsBinData* data, ProgressEvent* events);  // unchanged after a failure
  bool UncompressString(const DataBuffer& in, const XString& charset, XString& out, ProgressEvent* events);
  bool UncompressStringENC(const XString& encoded, const XString& charset, const XString& encoding, XString& out);
  bool InflateStringENC(const XString& encoded, const XString& charset, const XString& encoding, XString& out);
  bool UnTarGz(const XString& path, const XString& directory, bool noAbsolute, ProgressEvent* events);  // in archive/
  bool ExamineFile(const XString& path);  // whether it begins as gzip data does
  bool ExamineMemory(const DataBuffer& in);
  bool XfdlToXml(const XString& xfdl, XString& out);  // unpacks an XFDL form: gzip data in base64

  bool Encode(const DataBuffer& bytes, const XString& encoding, XString& out);
  bool Decode(const XString& encoded, const XString& encoding, DataBuffer& out);
  bool ReadFile(const XString& path, DataBuffer& out);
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
  bool openForCompression(FileDataSource& file, const XString& path, const XString& storedName);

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
  UnixTimeRec m_lastMod;
  bool m_lastModSet = false;  // new headers get m_lastMod
  std::atomic<int32_t> m_compressionLevel{6};
  std::atomic<bool> m_useCurrentDate{false};
};

}  // namespace tolvane
