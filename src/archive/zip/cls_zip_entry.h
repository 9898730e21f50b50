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

/// An entry of a Zip archive.
class ClsZipEntry : public ClsBase {
 public:
  // Null when memory runs out.
  static ClsZipEntry* createNew();
  static ClsZipEntry* createForEntry(std::shared_ptr<ZipSystem> system, uint64_t id);

  /// The comment of the entry.
  void get_Comment(XString& out);
  void put_Comment(const XString& text);
  /// Its size in the archive; -1 from 2 GB on.
  int32_t get_CompressedLength();
  /// Its size in the archive.
  int64_t get_CompressedLength64();
  /// From 0, no compression, to 9, the smallest. What must be stored as it is needs `CompressionMethod` 0.
  int32_t get_CompressionLevel();
  void put_CompressionLevel(int32_t level);  // this and the method: not for entries that are compressed already
  /// 0 stored, 8 deflate, 12 bzip2, 14 LZMA, 98 PPMd.
  int32_t get_CompressionMethod();
  void put_CompressionMethod(int32_t method);
  /// The checksum of its data, as `ZipCrc` gives it.
  int32_t get_Crc();
  /// The bits of its AES key; 0: no AES.
  int32_t get_EncryptionKeyLen();
  /// A number that stays the same when other entries come and go.
  int32_t get_EntryID();
  /// 0 in an opened archive, 1 a file on disk, 2 in memory, 4 a folder.
  int32_t get_EntryType();
  /// When it was last changed, such as `Tue, 20 Jan 2026 10:00:00 GMT`.
  void get_FileDateTimeStr(XString& out);
  void put_FileDateTimeStr(const XString& text);
  /// Its name in the archive, with the folders.
  void get_FileName(XString& out);
  void put_FileName(const XString& name);
  /// The bytes of its name in hex.
  void get_FileNameHex(XString& out);
  /// Whether it is encrypted by AES.
  bool get_IsAesEncrypted() { return get_EncryptionKeyLen() != 0; }
  /// Whether it is a folder.
  bool get_IsDirectory();
  /// Whether it is marked as text.
  bool get_TextFlag();
  void put_TextFlag(bool on);
  /// The size of its data; -1 from 2 GB on.
  int32_t get_UncompressedLength();
  /// The size of its data.
  int64_t get_UncompressedLength64();
  /// When it was last changed.
  ClsDateTime* GetDt();
  /// Sets when it was last changed.
  void SetDt(ClsDateTime* time);

  // Afterwards the entry lies in memory.
  /// Appends bytes to its data.
  bool AppendData(const DataBuffer& bytes, ProgressEvent* events);
  /// Appends text to its data.
  bool AppendString(const XString& text, const XString& charset, ProgressEvent* events);
  /// Replaces its data by bytes.
  bool ReplaceData(const DataBuffer& bytes);
  /// Replaces its data by text.
  bool ReplaceString(const XString& text, const XString& charset);

  // Line ends: 1 makes them LF, 2 CR LF. A BinData or StringBuilder is added to.
  /// Its data.
  bool Inflate(DataBuffer& out, ProgressEvent* events);
  /// Appends its data to a `BinData`.
  bool UnzipToBd(ClsBinData* out, ProgressEvent* events);
  /// Writes its data into a stream.
  bool UnzipToStream(ClsStream* out, ProgressEvent* events);
  /// Its text in the given charset. `lineEnds`: 0 as they are, 1 LF, 2 CR LF.
  bool UnzipToString(int32_t lineEnds, const XString& charset, XString& out, ProgressEvent* events);
  /// Appends its text to a `StringBuilder`. `lineEnds`: 0 as they are, 1 LF, 2 CR LF.
  bool UnzipToSb(int32_t lineEnds, const XString& charset, ClsStringBuilder* out, ProgressEvent* events);
  /// Extracts it into a folder, with its path.
  bool Extract(const XString& directory, ProgressEvent* events);
  /// Extracts it into a folder, without its path.
  bool ExtractInto(const XString& directory, ProgressEvent* events);

  /// The bytes as they lie in the archive, for `Zip.AppendCompressed`; where `CompressionMethod` is 0, for `AppendData`.
  bool Copy(DataBuffer& out);
  /// The same as `Copy`, in base64.
  bool CopyToBase64(XString& out);
  /// The same as `Copy`, in hex.
  bool CopyToHex(XString& out);

  /// The next entry.
  ClsZipEntry* NextEntry();
  /// The next entry that fits the pattern.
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
