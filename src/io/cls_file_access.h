// The public class FileAccess: one open file, and everything that scripts do with files and directories by their paths.
// Any thread may call it.
#pragma once
#include <atomic>
#include <string>

#include "core/call/cls_base.h"
#include "core/string/xstring.h"
#include "io/file_handle.h"

namespace tolvane {

class ClsBinData;
class ClsDateTime;
class ClsStringBuilder;

/// Files and folders on this machine: read, write, copy, split.
class ClsFileAccess : public ClsBase {
 public:
  static ClsFileAccess* createNew();
  ~ClsFileAccess() override { close(); }

  // ---- the open file ----

  /// Whether the last read has reached the end of the open file.
  bool get_EndOfFile();
  /// Why a file did not open: 0 it did, 1 access denied, 2 no such folder, 7 too many files are open, 3 any other
  /// reason, also no such file.
  int32_t get_FileOpenError();
  /// Why a file did not open, in words.
  void get_FileOpenErrorMsg(XString& out);

  /// Opens a file with the numbers of `CreateFile` on Windows. `OpenForRead` and its like are easier.
  bool FileOpen(const XString& path, uint32_t access, uint32_t shareMode, uint32_t disposition, uint32_t attributes);
  /// Opens a file to write at its end.
  bool OpenForAppend(const XString& path);
  /// Opens a file to read.
  bool OpenForRead(const XString& path);
  /// Opens a file to read and write.
  bool OpenForReadWrite(const XString& path);
  /// Opens an empty file to write. What was in it is lost.
  bool OpenForWrite(const XString& path);
  /// Closes the open file.
  void FileClose();

  /// Moves in the open file: `origin` 0 from the start, 1 from here, 2 from the end.
  bool FileSeek(int64_t offset, int32_t origin);
  /// Reads at most so many bytes from the open file.
  bool FileRead(uint32_t maxBytes, DataBuffer& out);
  /// Reads at most so many bytes from the open file and appends them to a `BinData`.
  bool FileReadBd(uint32_t maxBytes, ClsBinData* out);
  /// How many blocks of this size the open file has.
  int32_t GetNumBlocks(int32_t blockSize);
  /// A block of the open file by its index.
  bool ReadBlock(int32_t index, int32_t blockSize, DataBuffer& out);

  /// Writes bytes to the open file.
  bool FileWrite(const DataBuffer& bytes);
  /// Writes bytes of a `BinData` to the open file, from an offset on; 0 bytes: up to the end.
  bool FileWriteBd(ClsBinData* bytes, int32_t offset, int32_t numBytes);
  /// Writes a text to the open file.
  bool AppendAnsi(const XString& text);
  /// Writes the bytes of a `BinData` to the open file.
  bool AppendBd(ClsBinData* bytes);
  /// Writes the text of a `StringBuilder` to the open file, in the given charset.
  bool AppendSb(ClsStringBuilder* text, const XString& charset);
  /// Writes a text to the open file, in the given charset.
  bool AppendText(const XString& text, const XString& charset);
  /// Writes the byte-order mark of UTF-16 to the open file.
  bool AppendUnicodeBOM();
  /// Writes the byte-order mark of UTF-8 to the open file.
  bool AppendUtf8BOM();

  // ---- whole files ----

  /// The bytes of a file as encoded text.
  bool ReadBinaryToEncoded(const XString& path, const XString& encoding, XString& out);
  /// The bytes of a file.
  bool ReadEntireFile(const XString& path, DataBuffer& out);
  /// The text of a file in the given charset.
  bool ReadEntireTextFile(const XString& path, const XString& charset, XString& out);
  /// Writes bytes to a file, in place of what it holds.
  bool WriteEntireFile(const XString& path, const DataBuffer& bytes);
  /// Writes a text to a file in the given charset, with a byte-order mark if you like.
  bool WriteEntireTextFile(const XString& path, const XString& text, const XString& charset, bool withBom);
  /// Whether two files have the same content.
  bool FileContentsEqual(const XString& path1, const XString& path2);
  /// Replaces a text in a file and gives how often it stood there, or -1.
  int32_t ReplaceStrings(const XString& path, const XString& charset, const XString& find, const XString& replacement);
  /// Splits a file into parts named `prefix1.extension`, `prefix2.extension` and so on.
  bool SplitFile(const XString& path, const XString& prefix, const XString& extension, int32_t partSize,
                 const XString& dir);
  /// Joins the parts that `SplitFile` has made.
  bool ReassembleFile(const XString& dir, const XString& prefix, const XString& extension, const XString& path);

  // ---- paths ----

  /// The current folder of the process.
  void get_CurrentDir(XString& out);
  /// Changes the current folder of the process.
  bool SetCurrentDir(const XString& path);

  /// Whether there is such a file or folder.
  bool FileExists(const XString& path);
  /// 1 when there is such a file or folder, 0 when there is none, -1 when the system does not tell.
  int32_t FileExists3(const XString& path);
  /// The size of a file; -1 from 2 GB on, or when there is none.
  int32_t FileSize(const XString& path);
  /// 0 nothing, 1 a file, 2 a folder, 3 a symbolic link, 4 a shortcut of Windows, 99 another thing, -1 nobody knows.
  int32_t FileType(const XString& path);
  /// Copies a file.
  bool FileCopy(const XString& from, const XString& to, bool failIfExists);
  /// Deletes a file.
  bool FileDelete(const XString& path);
  /// Renames or moves a file.
  bool FileRename(const XString& from, const XString& to);
  /// Makes the folders that a file would lie in.
  bool DirAutoCreate(const XString& filePath);
  /// Makes a folder.
  bool DirCreate(const XString& path);
  /// Deletes an empty folder.
  bool DirDelete(const XString& path);
  /// Makes a folder, with those above it, unless it is there.
  bool DirEnsureExists(const XString& path);
  /// Deletes a folder with all that is in it. A path that ends with `.` or `..` is refused.
  bool TreeDelete(const XString& path);
  /// The path of a new file that is not there yet.
  bool GetTempFilename(const XString& dir, const XString& prefix, XString& out);
  /// Makes a symbolic link to a target that is there. A relative one counts from the current folder.
  bool SymlinkCreate(const XString& target, const XString& link);
  /// Where a symbolic link points to.
  bool SymlinkTarget(const XString& link, XString& out);

  /// When a file was read (1), made (2) or changed (any other number).
  ClsDateTime* GetFileTime(const XString& path, int32_t which);
  /// When a file was last changed.
  ClsDateTime* GetLastModified(const XString& path);
  /// Sets when a file was made, read and changed.
  bool SetFileTimes(const XString& path, ClsDateTime* created, ClsDateTime* accessed, ClsDateTime* modified);
  /// Sets when a file was last changed.
  bool SetLastModified(const XString& path, ClsDateTime* modified);

  /// The folder in a path.
  bool GetDirectoryName(const XString& path, XString& out);
  /// The ending in a path, such as `.gz`.
  bool GetExtension(const XString& path, XString& out);
  /// The last part of a path.
  bool GetFileName(const XString& path, XString& out);
  /// The last part of a path, without its ending.
  bool GetFileNameWithoutExtension(const XString& path, XString& out);
  // The index, padded with zeros.
  /// A number with zeros in front, as encoded text, for uploads in blocks.
  bool GenBlockId(int32_t index, int32_t length, const XString& encoding, XString& out);

  int64_t heapBytes() const override { return m_heapBytes; }

 private:
  template <class Open>
  bool openWith(const char* method, Open open);
  void close();
  bool read(uint32_t maxBytes, DataBuffer& out, LogBase& log);
  bool write(std::string_view bytes, LogBase& log);
  bool writeText(const XString& text, const XString& charset, LogBase& log);
  int64_t sizeForBlocks(int32_t blockSize, LogBase& log);

  TolvaneHandle m_file;
  std::atomic<int64_t> m_heapBytes{0};
  std::string m_deleteOnClose;  // its real path, when it was opened so
  bool m_endOfFile = false;
  uint32_t m_openError = 0;
  bool m_hasOpened = false;  // or tried to
};

}  // namespace tolvane
