#include "binding/frame/wrap.h"
#include "core/classes/cls_bin_data.h"
#include "ssh/client/cls_ssh.h"
#include "ssh/scp/cls_scp.h"

namespace tolvane::binding {

struct JsScp : Bind<ClsScp> {
  static constexpr Row rows[] = {
      prop<&ClsScp::get_AbortCurrent, &ClsScp::put_AbortCurrent>("AbortCurrent"),
      prop<&ClsScp::get_HeartbeatMs, &ClsScp::put_HeartbeatMs>("HeartbeatMs"),
      prop<&ClsScp::get_PercentDoneScale, &ClsScp::put_PercentDoneScale>("PercentDoneScale"),
      prop<&ClsScp::get_SyncedFiles, &ClsScp::put_SyncedFiles>("SyncedFiles"),
      prop<&ClsScp::get_SyncMustMatch, &ClsScp::put_SyncMustMatch>("SyncMustMatch"),
      prop<&ClsScp::get_SyncMustMatchDir, &ClsScp::put_SyncMustMatchDir>("SyncMustMatchDir"),
      prop<&ClsScp::get_SyncMustNotMatch, &ClsScp::put_SyncMustNotMatch>("SyncMustNotMatch"),
      prop<&ClsScp::get_SyncMustNotMatchDir, &ClsScp::put_SyncMustNotMatchDir>("SyncMustNotMatchDir"),
      prop<&ClsScp::get_UncommonOptions, &ClsScp::put_UncommonOptions>("UncommonOptions"),
      prop<&ClsScp::get_UnixPermOverride, &ClsScp::put_UnixPermOverride>("UnixPermOverride"),
      method<&ClsScp::DownloadBd>("DownloadBd"),
      method<&ClsScp::DownloadBinary>("DownloadBinary"),
      method<&ClsScp::DownloadBinaryEncoded>("DownloadBinaryEncoded"),
      method<&ClsScp::DownloadFile>("DownloadFile"),
      method<&ClsScp::DownloadString>("DownloadString"),
      method<&ClsScp::SyncTreeDownload>("SyncTreeDownload"),
      method<&ClsScp::SyncTreeUpload>("SyncTreeUpload"),
      method<&ClsScp::UploadBd>("UploadBd"),
      method<&ClsScp::UploadBinary>("UploadBinary"),
      method<&ClsScp::UploadBinaryEncoded>("UploadBinaryEncoded"),
      method<&ClsScp::UploadFile>("UploadFile"),
      method<&ClsScp::UploadString>("UploadString"),
      method<&ClsScp::UseSsh>("UseSsh"),
  };
};
static const Register<JsScp> registration("Scp");

}  // namespace tolvane::binding
