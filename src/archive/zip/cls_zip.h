// The public class Zip: one archive as a list of entries, which a script opens or begins, changes, extracts and writes.
// Nothing touches the archive's file before a method that writes. Any thread may call it.
#pragma once
#include <memory>
#include <string>
#include <vector>

#include "core/call/cls_base.h"
#include "core/lists/arrays.h"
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

/// Zip archives: add files and data, then `WriteZip`; or `OpenZip`, then `Unzip`.
/// - Of a link, what it leads to is packed, folders as well. One that another program has packed as such comes out as a
///   file that holds its path.
/// - Access rights are not kept: a program that comes out has to be made executable again.
/// - What is added under the name of an entry stands beside that entry: delete the old one first.
/// - While `WriteZip` runs, the entries refuse changes. Afterwards the old `ZipEntry` objects name nothing: ask for new
///   ones.
class ClsZip : public ClsBase {
 public:
  static ClsZip* createNew();  // null when memory runs out
  ~ClsZip() override;

  /// The folder that relative paths to add start from.
  void get_AppendFromDir(XString& out);
  void put_AppendFromDir(const XString& text);
  /// `GetEntryByName` looks at the letter case.
  bool get_CaseSensitive();
  void put_CaseSensitive(bool on);
  /// It is only stored: files here have no mark that tells whether they were backed up.
  bool get_ClearArchiveAttribute();
  void put_ClearArchiveAttribute(bool on);
  /// Extracted files can be written, whatever the archive says.
  bool get_ClearReadOnlyAttr();
  void put_ClearReadOnlyAttr(bool on);
  /// The comment of the archive.
  void get_Comment(XString& out);
  void put_Comment(const XString& text);
  /// The password for reading encrypted entries. `EncryptPassword` is tried, too.
  void get_DecryptPassword(XString& out);
  void put_DecryptPassword(const XString& password);
  /// Files are added without their folders. Of several with one name, all but the first get a number.
  bool get_DiscardPaths();
  void put_DiscardPaths(bool on);
  /// The bits of the AES key: 128, as at first, 192 or 256.
  int32_t get_EncryptKeyLength();
  void put_EncryptKeyLength(int32_t bits);
  /// The password for writing. It encrypts nothing until `Encryption` or `PasswordProtect` is set.
  void get_EncryptPassword(XString& out);
  void put_EncryptPassword(const XString& password);
  /// The path that `WriteZip` writes to.
  void get_FileName(XString& out);
  void put_FileName(const XString& text);
  /// Passes over files that may not be read, as at first.
  bool get_IgnoreAccessDenied();
  void put_IgnoreAccessDenied(bool on);
  /// The code page of names that are not marked as UTF-8.
  int32_t get_OemCodePage();
  void put_OemCodePage(int32_t codePage);
  /// Extracting replaces files that are there, as at first. The methods of `ZipEntry` always do.
  bool get_OverwriteExisting();
  void put_OverwriteExisting(bool on);
  /// Is put before the names of files that are added.
  void get_PathPrefix(XString& out);
  void put_PathPrefix(const XString& text);
  /// The charset of passwords in the old encryption.
  void get_PwdProtCharset(XString& out);
  void put_PwdProtCharset(const XString& text);
  /// Where an archive is written before it replaces itself.
  void get_TempDir(XString& out);
  void put_TempDir(const XString& text);
  /// Marks the entries as text. Their bytes stay as they are.
  bool get_TextFlag();
  void put_TextFlag(bool on);
  /// New entries are compressed by `ZipxDefaultAlg`. Not all programs can read them.
  bool get_Zipx();
  void put_Zipx(bool on);
  // Once it is set, it also holds for the entries of an opened archive, but for those that are encrypted no worse.
  /// 4: entries are encrypted by AES when the archive is written; 0: new ones are not, while those of an opened archive
  /// stay as they are. Set `EncryptPassword`, too. Opening an archive that holds data sets it to what that has.
  int32_t get_Encryption();
  void put_Encryption(int32_t number);
  /// Encrypts entries in the old way, which all programs read and anybody can break. Better set `Encryption`.
  bool get_PasswordProtect();
  void put_PasswordProtect(bool on);
  /// `deflate`, `bzip2`, `lzma` or `ppmd`.
  void get_ZipxDefaultAlg(XString& out);
  void put_ZipxDefaultAlg(const XString& name);
  /// The number of entries that are files.
  int32_t get_FileCount();
  /// The number of entries, files and folders.
  int32_t get_NumEntries();
  int64_t heapBytes() const override;
  /// Whether the archive has errors. One that has any does not open.
  bool get_HasZipFormatErrors() { return false; }

  /// From 0, no compression, to 9, the smallest; 6 at first.
  void SetCompressionLevel(int32_t level);  // 0 stores the present entries for good
  /// The password for reading and writing.
  void SetPassword(const XString& password);
  /// Files with this ending are stored without compression.
  void AddNoCompressExtension(const XString& extension);
  /// Whether files with this ending are stored without compression.
  bool IsNoCompressExtension(const XString& extension);
  /// Files with this ending are compressed again; `*`: all.
  void RemoveNoCompressExtension(const XString& extension);

  // ---- Opening and writing. Opening sets Comment and the encryption to those of the archive. ----

  /// Begins an empty archive, for a path that `WriteZip` will write to.
  bool NewZip(const XString& path);
  /// Opens an archive.
  bool OpenZip(const XString& path, ProgressEvent* events);
  /// Opens an archive in a `BinData`. `FileName` stays as it is.
  bool OpenBd(ClsBinData* bytes);
  /// Opens an archive in memory. `FileName` stays as it is.
  bool OpenFromByteData(const DataBuffer& bytes);
  /// Opens an archive in memory. `FileName` stays as it is.
  bool OpenFromMemory(const DataBuffer& bytes);
  /// Closes the archive.
  void CloseZip();
  /// Writes the archive to `FileName` and goes on with it. A program in front of an opened archive stays. A file that
  /// `OpenZip` could not read, or that others have changed since, is not replaced: begin with `NewZip` if it shall be.
  bool WriteZip(ProgressEvent* events);
  /// Writes the archive to `FileName` and closes it.
  bool WriteZipAndClose(ProgressEvent* events);
  /// Appends the archive to a `BinData`.
  bool WriteBd(ClsBinData* out, ProgressEvent* events);
  /// The archive as bytes.
  bool WriteToMemory(DataBuffer& out, ProgressEvent* events);
  /// Adds these entries to the archive at the path, without writing it anew. Where it has one of the same name, most
  /// programs go on extracting that.
  bool QuickAppend(const XString& path, ProgressEvent* events);

  // ---- Adding and removing ----

  /// Adds bytes.
  ClsZipEntry* AppendData(const XString& name, const DataBuffer& bytes);
  /// Adds the bytes of a `BinData`.
  ClsZipEntry* AppendBd(const XString& name, ClsBinData* bytes);
  /// Adds a text in UTF-8.
  ClsZipEntry* AppendString(const XString& name, const XString& text);
  /// Adds a text in the given charset.
  ClsZipEntry* AppendString2(const XString& name, const XString& text, const XString& charset);
  /// Adds data that is given as encoded text.
  ClsZipEntry* AppendDataEncoded(const XString& name, const XString& encoding, const XString& encoded);
  // These three take raw deflate data.
  /// Adds data that is compressed already (raw deflate), as `ZipEntry.Copy` gives it.
  ClsZipEntry* AppendCompressed(const XString& name, const DataBuffer& deflated);
  /// The same as `AppendCompressed`, from base64. Plain data in base64 goes to `AppendDataEncoded`.
  ClsZipEntry* AppendBase64(const XString& name, const XString& encoded);
  /// The same as `AppendCompressed`, from hex. Plain data in hex goes to `AppendDataEncoded`.
  ClsZipEntry* AppendHex(const XString& name, const XString& encoded);
  /// Adds an empty entry, to be filled.
  ClsZipEntry* AppendNew(const XString& name);
  /// Adds an empty entry at the end, whatever the index.
  ClsZipEntry* InsertNew(const XString& name, int32_t index);
  /// Adds an empty folder.
  ClsZipEntry* AppendNewDir(const XString& name);
  /// Adds the entries of another archive.
  bool AppendZip(const XString& path);
  /// Removes an entry. The archive on disk changes with the next `WriteZip`.
  bool DeleteEntry(ClsZipEntry* entry);

  /// Adds the files that fit the pattern, to be read when the archive is written. A folder stands for all that lies in
  /// it. The relative pattern `docs/*` keeps `docs/` in the names; a folder or an absolute path doesn't.
  bool AppendFiles(const XString& pattern, bool recurse, ProgressEvent* events);
  /// The same as `AppendFiles`. `saveExtraPath` keeps the folders of the full path in the names;
  /// `archiveOnly` leaves nothing out here.
  bool AppendFilesEx(const XString& pattern, bool recurse, bool saveExtraPath, bool archiveOnly, bool includeHidden,
                     bool includeSystem, ProgressEvent* events);
  /// The same as `AppendFiles`, for several patterns.
  bool AppendMultiple(ClsStringArray* patterns, bool recurse, ProgressEvent* events);
  /// Adds one file, or a folder without what lies in it.
  bool AppendOneFileOrDir(const XString& path, bool saveExtraPath, ProgressEvent* events);
  /// Files that fit one of these patterns are not added.
  void SetExclusions(ClsStringArray* patterns);
  /// The patterns of `SetExclusions`.
  ClsStringArray* GetExclusions();
  /// Folders of this name are not added.
  void ExcludeDir(const XString& name);

  // ---- Finding ----

  /// The first entry. `ZipEntry.NextEntry` goes on from there.
  ClsZipEntry* FirstEntry();
  /// The first entry that fits the pattern.
  ClsZipEntry* FirstMatchingEntry(const XString& pattern);
  /// An entry by its `EntryID`.
  ClsZipEntry* GetEntryByID(int32_t id);
  /// An entry by its index.
  ClsZipEntry* GetEntryByIndex(int32_t index);
  /// An entry by its name.
  ClsZipEntry* GetEntryByName(const XString& name);
  /// All entries as XML.
  bool GetDirectoryAsXML(XString& out);

  // ---- Extracting. "Into" drops the paths. The numbers are those of the files written, or -1. ----

  /// Extracts all, however large, into a folder and gives the number of files; -1 also if a name leads out of it.
  int32_t Unzip(const XString& directory, ProgressEvent* events);
  /// Extracts all files into one folder, without theirs, and gives their number, or -1.
  int32_t UnzipInto(const XString& directory, ProgressEvent* events);
  /// Extracts the entries that fit the pattern, and gives their number, or -1.
  int32_t UnzipMatching(const XString& directory, const XString& pattern, bool verbose, ProgressEvent* events);
  /// The same as `UnzipMatching`, without the folders.
  int32_t UnzipMatchingInto(const XString& directory, const XString& pattern, bool verbose, ProgressEvent* events);
  /// Extracts the entries that are newer than the files on disk, or are not there, and gives their number, or -1.
  int32_t UnzipNewer(const XString& directory, ProgressEvent* events);
  /// Extracts all into a folder.
  bool Extract(const XString& directory, ProgressEvent* events);
  /// Extracts all files into one folder, without theirs.
  bool ExtractInto(const XString& directory, ProgressEvent* events);
  /// Extracts the entries that fit the pattern.
  bool ExtractMatching(const XString& directory, const XString& pattern, ProgressEvent* events);
  /// Extracts the entries that are newer than the files on disk, or are not there.
  bool ExtractNewer(const XString& directory, ProgressEvent* events);
  bool ExtractExe(const XString& exePath, const XString& directory, ProgressEvent* events);  // not for scripts
  /// Whether `DecryptPassword` opens the first encrypted entry.
  bool VerifyPassword();
  /// Whether the archive at the path has the old encryption. AES is not seen.
  bool IsPasswordProtected(const XString& path);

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
  bool mayWrite(LogBase& log);
  bool addFile(std::string name, const qxFileInfo& file, ProgressEvent* events);
  bool isExcluded(const std::string& relativePath, LogBase& log) const;
  int32_t unzipCommon(const char* method, const XString& directory, const ZipSelection& selection,
                      ProgressEvent* events);

  const std::shared_ptr<ZipSystem> m_system;  // lives on with the handles on its entries
  std::vector<std::string> m_exclusions;
  ExtPtrArraySb m_excludedDirs;
};

}  // namespace tolvane
