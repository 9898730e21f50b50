// The public class Zip: one archive as a list of entries, which a script opens or begins, changes, extracts and writes.
// Nothing touches the archive's file before a method that writes. Any thread may call it.
#pragma once
#include <memory>
#include <string>
#include <vector>

#include "core/lists/arrays.h"
#include "core/call/cls_base.h"
#include "core/string/xstring.h"

namespace tolvane {

class ClsBinData;
class ClsStringArray;
class ClsZipEntry;
class ProgressEvent;
class ZipEntryBase;
class ZipSystem;
struct ZipListener;
struct ZipSelection;
struct ZipSettings;
struct qxFileInfo;

class ClsZip : public ClsBase {
 public:
  static ClsZip* createNew();  // null when memory runs out
  ~ClsZip() override;

  void get_AppendFromDir(XString& out);  // where relative paths to add begin
  void put_AppendFromDir(const XString& text);
  bool get_CaseSensitive();  // for GetEntryByName
  void put_CaseSensitive(bool on);
  bool get_ClearArchiveAttribute();
  void put_ClearArchiveAttribute(bool on);
  bool get_ClearReadOnlyAttr();
  void put_ClearReadOnlyAttr(bool on);
  void get_Comment(XString& out);
  void put_Comment(const XString& text);
  void get_DecryptPassword(XString& out);
  void put_DecryptPassword(const XString& password);
  bool get_DiscardPaths();  // files are added without their directories
  void put_DiscardPaths(bool on);
  int32_t get_EncryptKeyLength();  // of AES: 128 at first, 192 or 256
  void put_EncryptKeyLength(int32_t bits);
  void get_EncryptPassword(XString& out);  // encrypts nothing until Encryption or PasswordProtect is set
  void put_EncryptPassword(const XString& password);
  void get_FileName(XString& out);
  void put_FileName(const XString& text);
  bool get_IgnoreAccessDenied();
  void put_IgnoreAccessDenied(bool on);
  int32_t get_OemCodePage();  // of names that are not marked as UTF-8
  void put_OemCodePage(int32_t codePage);
  bool get_OverwriteExisting();
  void put_OverwriteExisting(bool on);
  void get_PathPrefix(XString& out);  // put before the names of files that are added
  void put_PathPrefix(const XString& text);
  void get_PwdProtCharset(XString& out);  // of the password of the traditional encryption
  void put_PwdProtCharset(const XString& text);
  void get_TempDir(XString& out);
  void put_TempDir(const XString& text);
  bool get_TextFlag();  // marks the entries as text; their bytes stay
  void put_TextFlag(bool on);
  bool get_Zipx();  // new entries are compressed by ZipxDefaultAlg
  void put_Zipx(bool on);
  // Once it is set, it also holds for the plain entries of an opened archive. Encrypted ones stay as they are.
  int32_t get_Encryption();  // 4 is AES. The traditional one is told by PasswordProtect, and reads as 0 here
  void put_Encryption(int32_t number);
  bool get_PasswordProtect();
  void put_PasswordProtect(bool on);
  void get_ZipxDefaultAlg(XString& out);  // "deflate", "bzip2", "lzma" or "ppmd"
  void put_ZipxDefaultAlg(const XString& name);
  int32_t get_FileCount();  // the entries that are no directories
  int32_t get_NumEntries();
  int64_t heapBytes() const override;
  bool get_HasZipFormatErrors() { return false; }  // an archive that has any does not open

  void SetCompressionLevel(int32_t level);    // 0 stores the present entries for good
  void SetPassword(const XString& password);  // for both directions
  void AddNoCompressExtension(const XString& extension);
  bool IsNoCompressExtension(const XString& extension);
  void RemoveNoCompressExtension(const XString& extension);  // "*": all

  // ---- Opening and writing. Opening sets Comment and the encryption to those of the archive. ----

  bool NewZip(const XString& path);
  bool OpenZip(const XString& path, ProgressEvent* events);
  bool OpenBd(ClsBinData* bytes);
  bool OpenFromByteData(const DataBuffer& bytes);
  bool OpenFromMemory(const DataBuffer& bytes);
  void CloseZip();
  // Writes the file and opens it. A program in front of the opened archive stays there, a file that OpenZip could not
  // read is not replaced, and the entries refuse changes meanwhile.
  bool WriteZip(ProgressEvent* events);
  bool WriteZipAndClose(ProgressEvent* events);
  bool WriteBd(ClsBinData* out, ProgressEvent* events);  // appends
  bool WriteToMemory(DataBuffer& out, ProgressEvent* events);
  bool QuickAppend(const XString& path, ProgressEvent* events);  // adds these entries to the archive at the path

  // ---- Adding and removing ----

  ClsZipEntry* AppendData(const XString& name, const DataBuffer& bytes);
  ClsZipEntry* AppendBd(const XString& name, ClsBinData* bytes);
  ClsZipEntry* AppendString(const XString& name, const XString& text);
  ClsZipEntry* AppendString2(const XString& name, const XString& text, const XString& charset);
  ClsZipEntry* AppendDataEncoded(const XString& name, const XString& encoding, const XString& encoded);
  // These three take raw deflate data.
  ClsZipEntry* AppendCompressed(const XString& name, const DataBuffer& deflated);
  ClsZipEntry* AppendBase64(const XString& name, const XString& encoded);
  ClsZipEntry* AppendHex(const XString& name, const XString& encoded);
  ClsZipEntry* AppendNew(const XString& name);
  ClsZipEntry* InsertNew(const XString& name, int32_t index);  // at the end, whatever the index
  ClsZipEntry* AppendNewDir(const XString& name);
  bool AppendZip(const XString& path);
  bool DeleteEntry(ClsZipEntry* entry);

  // Files are read when the archive is written. A directory stands for all that lies in it. With saveExtraPath the
  // names keep the directories of the full path.
  bool AppendFiles(const XString& pattern, bool recurse, ProgressEvent* events);
  bool AppendFilesEx(const XString& pattern, bool recurse, bool saveExtraPath, bool archiveOnly, bool includeHidden,
                     bool includeSystem, ProgressEvent* events);
  bool AppendMultiple(ClsStringArray* patterns, bool recurse, ProgressEvent* events);
  bool AppendOneFileOrDir(const XString& path, bool saveExtraPath, ProgressEvent* events);  // not what lies in it
  void SetExclusions(ClsStringArray* patterns);
  ClsStringArray* GetExclusions();
  void ExcludeDir(const XString& name);

  // ---- Finding ----

  ClsZipEntry* FirstEntry();
  ClsZipEntry* FirstMatchingEntry(const XString& pattern);
  ClsZipEntry* GetEntryByID(int32_t id);
  ClsZipEntry* GetEntryByIndex(int32_t index);
  ClsZipEntry* GetEntryByName(const XString& name);
  bool GetDirectoryAsXML(XString& out);

  // ---- Extracting. "Into" drops the paths. The numbers are those of the files written, or -1. ----

  int32_t Unzip(const XString& directory, ProgressEvent* events);
  int32_t UnzipInto(const XString& directory, ProgressEvent* events);
  int32_t UnzipMatching(const XString& directory, const XString& pattern, bool verbose, ProgressEvent* events);
  int32_t UnzipMatchingInto(const XString& directory, const XString& pattern, bool verbose, ProgressEvent* events);
  int32_t UnzipNewer(const XString& directory, ProgressEvent* events);
  bool Extract(const XString& directory, ProgressEvent* events);
  bool ExtractInto(const XString& directory, ProgressEvent* events);
  bool ExtractMatching(const XString& directory, const XString& pattern, ProgressEvent* events);
  bool ExtractNewer(const XString& directory, ProgressEvent* events);
  bool ExtractExe(const XString& exePath, const XString& directory, ProgressEvent* events);  // not for scripts
  bool VerifyPassword();                          // of the first encrypted entry
  bool IsPasswordProtected(const XString& path);  // whether its first file has the traditional encryption

 private:
  struct Walk;
  struct AddPath;

  ClsZip();
  template <class Member, class Value>
  void put(Member ZipSettings::*member, const Value& value);
  ZipListener listener(ProgressEvent* events) const;
  bool openCopy(const char* method, const DataBuffer& bytes);
  ClsZipEntry* handleOn(uint64_t id) const;  // null for 0
  ClsZipEntry* handleOn(const std::shared_ptr<const ZipEntryBase>& entry) const;
  ClsZipEntry* appendDataEntry(const XString& name, DataBuffer& bytes, LogBase& log);
  ClsZipEntry* appendDeflatedEntry(const XString& name, const DataBuffer& deflated, LogBase& log);
  bool appendAll(const char* method, const std::vector<std::string>& patterns, Walk walk);
  bool appendFileEx(const XString& pattern, Walk& walk, LogBase& log);
  bool appendTree(const AddPath& path, Walk& walk, LogBase& log);
  bool appendOneFileOrDir(const AddPath& path, ProgressEvent* events, LogBase& log);
  bool addFile(const std::string& name, const qxFileInfo& file, ProgressEvent* events);
  bool isExcluded(const std::string& relativePath, LogBase& log) const;
  int32_t unzipCommon(const char* method, const XString& directory, const ZipSelection& selection,
                      ProgressEvent* events);

  const std::shared_ptr<ZipSystem> m_system;  // lives on with the handles on its entries
  std::vector<std::string> m_exclusions;
  ExtPtrArraySb m_excludedDirs;
};

}  // namespace tolvane
