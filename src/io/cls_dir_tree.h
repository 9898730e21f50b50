// The public class DirTree: a cursor that shows the files and directories of a tree one by one, breadth-first.
// Directories that cannot be read are passed over. Any thread may call it.
#pragma once
#include <optional>

#include "core/call/cls_base.h"
#include "core/string/xstring.h"
#include "io/dir_walk.h"

namespace tolvane {

/// Walks through the files and folders below a folder.
class ClsDirTree : public ClsBase {
 public:
  static ClsDirTree* createNew();

  /// The folder to walk through.
  void get_BaseDir(XString& out);
  void put_BaseDir(const XString& path);  // kept as a full path
  /// Goes into folders, too, as at first.
  bool get_Recurse() { return m_recurse; }
  void put_Recurse(bool on) { m_recurse = on; }

  /// Goes to the first one; false when there is none.
  bool BeginIterate();
  /// Goes to the next one; false when there is none.
  bool AdvancePosition();

  /// Whether the walk has ended.
  bool get_DoneIterating();
  /// The whole path of the file or folder.
  void get_FullPath(XString& out);
  /// The same as `FullPath`, in a form of Windows for long paths.
  void get_FullUncPath(XString& out) { get_FullPath(out); }
  /// The path below `BaseDir`.
  void get_RelativePath(XString& out);
  /// Whether it is a folder.
  bool get_IsDirectory();
  /// The size of the file, right only below 2 GB: ask `FileSize64`.
  int32_t get_FileSize32();
  /// The size of the file.
  int64_t get_FileSize64();

 private:
  ClsDirTree();
  bool advance();

  XString m_baseDir;
  std::atomic<bool> m_recurse{true};
  std::optional<DirectoryWalk> m_walk;
  const DirectoryWalk::Entry* m_entry = nullptr;
};

}  // namespace tolvane
