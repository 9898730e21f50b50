// The public class ZipEntry: a handle on one entry of a Zip object. It names the entry by its id, so it follows changes
// and outlives the Zip object. Without an entry it gives empty values, and its methods fail. Any thread may call it.
#pragma once
#include <functional>
#include <memory>

#include "core/call/cls_base.h"
#include "core/string/xstring.h"

namespace tolvane {

class ClsBinData;
class ClsDateTime;
class ClsStream;
class ClsStringBuilder;
class ProgressEvent;
class ZipEntryBase;
class ZipSystem;

class ClsZipEntry : public ClsBase {
 public:
  // Null when memory runs out.
  static ClsZipEntry* createNew();
  static ClsZipEntry* createForEntry(std::shared_ptr<ZipSystem> system, uint64_t id);

  void get_Comment(XString& out);
  void put_Comment(const XString& text);
  int32_t get_CompressedLength();  // -1 from 4 GiB on
  int64_t get_CompressedLength64();
  int32_t get_CompressionLevel();
  void put_CompressionLevel(int32_t level);  // this and the method: not for entries that are compressed already
  int32_t get_CompressionMethod();           // 0 stored, 8 deflate, 12 bzip2, 14 LZMA, 98 PPMd
  void put_CompressionMethod(int32_t method);
  int32_t get_Crc();
  int32_t get_EncryptionKeyLen();
  int32_t get_EntryID();
  int32_t get_EntryType();                 // 0 in an archive, 1 a file, 2 in memory, 4 a directory
  void get_FileDateTimeStr(XString& out);  // as in a mail header
  void put_FileDateTimeStr(const XString& text);
  void get_FileName(XString& out);
  void put_FileName(const XString& name);
  void get_FileNameHex(XString& out);
  bool get_IsAesEncrypted() { return get_EncryptionKeyLen() != 0; }
  bool get_IsDirectory();
  bool get_TextFlag();
  void put_TextFlag(bool on);
  int32_t get_UncompressedLength();
  int64_t get_UncompressedLength64();
  ClsDateTime* GetDt();
  void SetDt(ClsDateTime* time);

  // Afterwards the entry lies in memory.
  bool AppendData(const DataBuffer& bytes, ProgressEvent* events);
  bool AppendString(const XString& text, const XString& charset, ProgressEvent* events);
  bool ReplaceData(const DataBuffer& bytes);
  bool ReplaceString(const XString& text, const XString& charset);

  // Line ends: 1 makes them LF, 2 CR LF. A BinData or StringBuilder is added to.
  bool Inflate(DataBuffer& out, ProgressEvent* events);
  bool UnzipToBd(ClsBinData* out, ProgressEvent* events);
  bool UnzipToStream(ClsStream* out, ProgressEvent* events);
  bool UnzipToString(int32_t lineEnds, const XString& charset, XString& out, ProgressEvent* events);
  bool UnzipToSb(int32_t lineEnds, const XString& charset, ClsStringBuilder* out, ProgressEvent* events);
  bool Extract(const XString& directory, ProgressEvent* events);
  bool ExtractInto(const XString& directory, ProgressEvent* events);  // without its path

  // The bytes as they lie in the archive.
  bool Copy(DataBuffer& out);
  bool CopyToBase64(XString& out);
  bool CopyToHex(XString& out);

  ClsZipEntry* NextEntry();
  ClsZipEntry* NextMatchingEntry(const XString& pattern);

  uint64_t id() const { return m_id; }

 private:
  ClsZipEntry(std::shared_ptr<ZipSystem> system, uint64_t id) : m_system(std::move(system)), m_id(id) {}

  std::shared_ptr<const ZipEntryBase> find() const;
  std::shared_ptr<const ZipEntryBase> findOrTell(LogBase& log) const;
  template <class Get>
  auto ask(Get get) const;
  void change(const std::function<void(ZipEntryBase&)>& change);
  ClsZipEntry* next(const char* pattern) const;
  bool withReader(ProgressEvent* events, LogBase& log, auto read);
  bool inflate(DataBuffer& out, ProgressEvent* events, LogBase& log);
  bool unzipToText(const XString& charset, XString& out, ProgressEvent* events, LogBase& log);
  bool append(const DataBuffer& bytes, ProgressEvent* events, LogBase& log);
  bool replaceEntryData(DataBuffer& bytes, LogBase& log);
  bool copyStoredData(DataBuffer& out, LogBase& log);
  bool inflateToBaseDir(const char* method, const XString& directory, bool withoutPath, ProgressEvent* events);

  const std::shared_ptr<ZipSystem> m_system;  // null: the handle names nothing
  const uint64_t m_id;
};

}  // namespace tolvane
