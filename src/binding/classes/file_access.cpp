#include "binding/frame/wrap.h"
#include "core/classes/cls_bin_data.h"
#include "core/classes/cls_string_builder.h"
#include "io/cls_file_access.h"
#include "text/cls_date_time.h"

namespace tolvane::binding {

struct JsFileAccess : Bind<ClsFileAccess> {
  static constexpr Row rows[] = {
      prop<&ClsFileAccess::get_CurrentDir>("CurrentDir"),
      prop<&ClsFileAccess::get_EndOfFile>("EndOfFile"),
      prop<&ClsFileAccess::get_FileOpenError>("FileOpenError"),
      prop<&ClsFileAccess::get_FileOpenErrorMsg>("FileOpenErrorMsg"),
      method<&ClsFileAccess::AppendAnsi>("AppendAnsi"),
      method<&ClsFileAccess::AppendBd>("AppendBd"),
      method<&ClsFileAccess::AppendSb>("AppendSb"),
      method<&ClsFileAccess::AppendText>("AppendText"),
      method<&ClsFileAccess::AppendUnicodeBOM>("AppendUnicodeBOM"),
      method<&ClsFileAccess::AppendUtf8BOM>("AppendUtf8BOM"),
      method<&ClsFileAccess::DirAutoCreate>("DirAutoCreate"),
      method<&ClsFileAccess::DirCreate>("DirCreate"),
      method<&ClsFileAccess::DirDelete>("DirDelete"),
      method<&ClsFileAccess::DirEnsureExists>("DirEnsureExists"),
      call<&ClsFileAccess::FileClose>("FileClose"),
      answer<&ClsFileAccess::FileContentsEqual>("FileContentsEqual"),
      method<&ClsFileAccess::FileCopy>("FileCopy"),
      method<&ClsFileAccess::FileDelete>("FileDelete"),
      answer<&ClsFileAccess::FileExists>("FileExists"),
      method<&ClsFileAccess::FileExists3>("FileExists3"),
      method<&ClsFileAccess::FileOpen>("FileOpen"),
      method<&ClsFileAccess::FileRead>("FileRead"),
      method<&ClsFileAccess::FileReadBd>("FileReadBd"),
      method<&ClsFileAccess::FileRename>("FileRename"),
      method<&ClsFileAccess::FileSeek>("FileSeek"),
      count<&ClsFileAccess::FileSize>("FileSize"),
      method<&ClsFileAccess::FileType>("FileType"),
      method<&ClsFileAccess::FileWrite>("FileWrite"),
      method<&ClsFileAccess::FileWriteBd>("FileWriteBd"),
      method<&ClsFileAccess::GenBlockId>("GenBlockId"),
      method<&ClsFileAccess::GetDirectoryName>("GetDirectoryName"),
      method<&ClsFileAccess::GetExtension>("GetExtension"),
      method<&ClsFileAccess::GetFileName>("GetFileName"),
      method<&ClsFileAccess::GetFileNameWithoutExtension>("GetFileNameWithoutExtension"),
      method<&ClsFileAccess::GetFileTime>("GetFileTime"),
      method<&ClsFileAccess::GetLastModified>("GetLastModified"),
      method<&ClsFileAccess::GetNumBlocks>("GetNumBlocks"),
      method<&ClsFileAccess::GetTempFilename>("GetTempFilename"),
      method<&ClsFileAccess::OpenForAppend>("OpenForAppend"),
      method<&ClsFileAccess::OpenForRead>("OpenForRead"),
      method<&ClsFileAccess::OpenForReadWrite>("OpenForReadWrite"),
      method<&ClsFileAccess::OpenForWrite>("OpenForWrite"),
      method<&ClsFileAccess::ReadBinaryToEncoded>("ReadBinaryToEncoded"),
      method<&ClsFileAccess::ReadBlock>("ReadBlock"),
      method<&ClsFileAccess::ReadEntireFile>("ReadEntireFile"),
      method<&ClsFileAccess::ReadEntireTextFile>("ReadEntireTextFile"),
      method<&ClsFileAccess::ReassembleFile>("ReassembleFile"),
      lookup<&ClsFileAccess::ReplaceStrings>("ReplaceStrings"),
      method<&ClsFileAccess::SetCurrentDir>("SetCurrentDir"),
      answer<&ClsFileAccess::SetFileTimes>("SetFileTimes"),
      answer<&ClsFileAccess::SetLastModified>("SetLastModified"),
      method<&ClsFileAccess::SplitFile>("SplitFile"),
      method<&ClsFileAccess::SymlinkCreate>("SymlinkCreate"),
      method<&ClsFileAccess::SymlinkTarget>("SymlinkTarget"),
      method<&ClsFileAccess::TreeDelete>("TreeDelete"),
      method<&ClsFileAccess::WriteEntireFile>("WriteEntireFile"),
      method<&ClsFileAccess::WriteEntireTextFile>("WriteEntireTextFile"),
  };
};
static const Register<JsFileAccess> registration("FileAccess");

}  // namespace tolvane::binding
