#include "binding/frame/wrap.h"
#include "io/cls_dir_tree.h"

namespace tolvane::binding {

struct JsDirTree : Bind<ClsDirTree> {
  static constexpr Row rows[] = {
      prop<&ClsDirTree::get_BaseDir, &ClsDirTree::put_BaseDir>("BaseDir"),
      prop<&ClsDirTree::get_DoneIterating>("DoneIterating"),
      prop<&ClsDirTree::get_FileSize32>("FileSize32"),
      prop<&ClsDirTree::get_FileSize64>("FileSize64"),
      prop<&ClsDirTree::get_FullPath>("FullPath"),
      prop<&ClsDirTree::get_FullUncPath>("FullUncPath"),
      prop<&ClsDirTree::get_IsDirectory>("IsDirectory"),
      prop<&ClsDirTree::get_Recurse, &ClsDirTree::put_Recurse>("Recurse"),
      prop<&ClsDirTree::get_RelativePath>("RelativePath"),
      method<&ClsDirTree::AdvancePosition>("AdvancePosition"),
      method<&ClsDirTree::BeginIterate>("BeginIterate"),
  };
};
static const Register<JsDirTree> registration("DirTree");

}  // namespace tolvane::binding
