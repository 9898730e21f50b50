// The public class DirTree: a cursor that shows the files and directories of a tree one by one, breadth-first.
// Directories that cannot be read are passed over. Any thread may call it.
#pragma once
#include <optional>

#include "core/call/cls_base.h"
#include "core/string/xstring.h"
#include "io/dir_walk.h"

namespace tolvane {

class ClsDirTree : public ClsBase {
 public:
  static ClsDirTree* createNew();

  void get_BaseDir(XString& out);
  void put_BaseDir(const XString& path);  // kept as a full path
  bool get_Recurse() { return m_recurse; }
  void put_Recurse(bool on) { m_recurse = on; }

  bool BeginIterate();  // false when there is no entry
  bool AdvancePosition();

  // The current entry; empty, 0 and false when there is none.
  bool get_DoneIterating();
  void get_FullPath(XString& out);
  void get_FullUncPath(XString& out) { get_FullPath(out); }
  void get_RelativePath(XString& out);
  bool get_IsDirectory();
  int32_t get_FileSize32();  // 0 for a size that does not fit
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
