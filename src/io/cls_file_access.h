// The public class FileAccess: one open file, and everything that scripts do with files and directories by their paths.
// Any thread may call it.
#pragma once
#include <string>

#include "core/call/cls_base.h"
#include "core/string/xstring.h"
#include "io/file_handle.h"

namespace tolvane {

class ClsBinData;
class ClsDateTime;
class ClsStringBuilder;

class ClsFileAccess : public ClsBase {
 public:
  static ClsFileAccess* createNew();
  ~ClsFileAccess() override { close(); }

  // ---- the open file ----

  bool get_EndOfFile();
  int32_t get_FileOpenError();  // 0 none, 1 access denied, 2 not found; FileOpenErrorMsg tells the others
  void get_FileOpenErrorMsg(XString& out);

  // The four numbers are the words of the Windows call that opens files. Access: 0x80000000 read, 0x40000000 write.
  // Disposition: 1 a new file, 2 a new or emptied one, 3 one that exists, 4 either, 5 one that exists, emptied.
  bool FileOpen(const XString& path, uint32_t access, uint32_t shareMode, uint32_t disposition, uint32_t attributes);
  bool OpenForAppend(const XString& path);
  bool OpenForRead(const XString& path);
  bool OpenForReadWrite(const XString& path);
  bool OpenForWrite(const XString& path);
  void FileClose();

  bool FileSeek(uint32_t offset, int32_t origin);  // 1: from here, 2: to the end, else from the start
  bool FileRead(uint32_t maxBytes, DataBuffer& out);
  bool FileReadBd(uint32_t maxBytes, ClsBinData* out);
  int32_t GetNumBlocks(int32_t blockSize);
  bool ReadBlock(int32_t index, int32_t blockSize, DataBuffer& out);

  // All of these write at the current position.
  bool FileWrite(const DataBuffer& bytes);
  bool FileWriteBd(ClsBinData* bytes, int32_t offset, int32_t numBytes);  // 0 bytes: up to the end
  bool AppendAnsi(const XString& text);
  bool AppendBd(ClsBinData* bytes);
  bool AppendSb(ClsStringBuilder* text, const XString& charset);
  bool AppendText(const XString& text, const XString& charset);
  bool AppendUnicodeBOM();
  bool AppendUtf8BOM();

  // ---- whole files ----

  bool ReadBinaryToEncoded(const XString& path, const XString& encoding, XString& out);
  bool ReadEntireFile(const XString& path, DataBuffer& out);
  bool ReadEntireTextFile(const XString& path, const XString& charset, XString& out);
  bool WriteEntireFile(const XString& path, const DataBuffer& bytes);
  bool WriteEntireTextFile(const XString& path, const XString& text, const XString& charset, bool withBom);
  bool FileContentsEqual(const XString& path1, const XString& path2);
  int32_t ReplaceStrings(const XString& path, const XString& charset, const XString& find, const XString& replacement);
  // Parts are named prefix1.extension, prefix2.extension and so on.
  bool SplitFile(const XString& path, const XString& prefix, const XString& extension, int32_t partSize,
                 const XString& dir);
  bool ReassembleFile(const XString& dir, const XString& prefix, const XString& extension, const XString& path);

  // ---- paths ----

  void get_CurrentDir(XString& out);
  bool SetCurrentDir(const XString& path);

  bool FileExists(const XString& path);
  int32_t FileExists3(const XString& path);  // -1: the system does not tell
  int32_t FileSize(const XString& path);     // -1 also from 2 GiB on
  int32_t FileType(const XString& path);     // 0 none, 1 file, 2 directory, 3 link, 4 shortcut, 99 other, -1 error
  bool FileCopy(const XString& from, const XString& to, bool failIfExists);
  bool FileDelete(const XString& path);
  bool FileRename(const XString& from, const XString& to);
  bool DirAutoCreate(const XString& filePath);  // the directories that the file would lie in
  bool DirCreate(const XString& path);
  bool DirDelete(const XString& path);
  bool DirEnsureExists(const XString& path);
  bool TreeDelete(const XString& path);
  bool GetTempFilename(const XString& dir, const XString& prefix, XString& out);
  bool SymlinkCreate(const XString& target, const XString& link);
  bool SymlinkTarget(const XString& link, XString& out);

  ClsDateTime* GetFileTime(const XString& path, int32_t which);  // 1: accessed, 2: created, else modified
  ClsDateTime* GetLastModified(const XString& path);
  bool SetFileTimes(const XString& path, ClsDateTime* created, ClsDateTime* accessed, ClsDateTime* modified);
  bool SetLastModified(const XString& path, ClsDateTime* modified);

  bool GetDirectoryName(const XString& path, XString& out);
  bool GetExtension(const XString& path, XString& out);  // ".gz"; a name without a dot as a whole
  bool GetFileName(const XString& path, XString& out);
  bool GetFileNameWithoutExtension(const XString& path, XString& out);
  // The index, padded with zeros.
  bool GenBlockId(int32_t index, int32_t length, const XString& encoding, XString& out);

 private:
  template <class Open>
  bool openWith(const char* method, Open open);
  void close();
  bool read(uint32_t maxBytes, DataBuffer& out, LogBase& log);
  bool write(std::string_view bytes, LogBase& log);
  bool writeText(const XString& text, const XString& charset, LogBase& log);
  int64_t sizeForBlocks(int32_t blockSize, LogBase& log);

  TolvaneHandle m_file;
  std::string m_deleteOnClose;  // its real path, when it was opened so
  bool m_endOfFile = false;
  uint32_t m_openError = 0;
  bool m_hasOpened = false;  // or tried to
};

}  // namespace tolvane
