#include "binding/frame/wrap.h"
#include "core/call/cls_task.h"
#include "ssh/sftp/cls_sftp_dir.h"

namespace tolvane::binding {

struct JsSFtpDir : Bind<ClsSFtpDir> {
  static constexpr Row rows[] = {
      prop<&ClsSFtpDir::get_NumFilesAndDirs>("NumFilesAndDirs"),
      prop<&ClsSFtpDir::get_OriginalPath>("OriginalPath"),
      method<&ClsSFtpDir::GetFilename>("GetFilename"),
      method<&ClsSFtpDir::GetFileObject>("GetFileObject"),
      loadTaskResult(),
  };
};
static const Register<JsSFtpDir> registration("SFtpDir", Log::Hidden);

}  // namespace tolvane::binding
