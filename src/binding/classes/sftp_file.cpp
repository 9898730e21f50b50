#include "binding/frame/wrap.h"
#include "ssh/sftp/cls_sftp_dir.h"
#include "text/cls_date_time.h"

namespace tolvane::binding {

struct JsSFtpFile : Bind<ClsSFtpFile> {
  static constexpr Row rows[] = {
      prop<&ClsSFtpFile::get_CreateTimeStr>("CreateTimeStr"),
      prop<&ClsSFtpFile::get_Filename>("Filename"),
      prop<&ClsSFtpFile::get_FileType>("FileType"),
      prop<&ClsSFtpFile::get_Gid>("Gid"),
      prop<&ClsSFtpFile::get_Group>("Group"),
      prop<&ClsSFtpFile::get_IsAppendOnly>("IsAppendOnly"),
      prop<&ClsSFtpFile::get_IsArchive>("IsArchive"),
      prop<&ClsSFtpFile::get_IsCaseInsensitive>("IsCaseInsensitive"),
      prop<&ClsSFtpFile::get_IsCompressed>("IsCompressed"),
      prop<&ClsSFtpFile::get_IsDirectory>("IsDirectory"),
      prop<&ClsSFtpFile::get_IsEncrypted>("IsEncrypted"),
      prop<&ClsSFtpFile::get_IsHidden>("IsHidden"),
      prop<&ClsSFtpFile::get_IsImmutable>("IsImmutable"),
      prop<&ClsSFtpFile::get_IsReadOnly>("IsReadOnly"),
      prop<&ClsSFtpFile::get_IsRegular>("IsRegular"),
      prop<&ClsSFtpFile::get_IsSparse>("IsSparse"),
      prop<&ClsSFtpFile::get_IsSymLink>("IsSymLink"),
      prop<&ClsSFtpFile::get_IsSync>("IsSync"),
      prop<&ClsSFtpFile::get_IsSystem>("IsSystem"),
      prop<&ClsSFtpFile::get_LastAccessTimeStr>("LastAccessTimeStr"),
      prop<&ClsSFtpFile::get_LastModifiedTimeStr>("LastModifiedTimeStr"),
      prop<&ClsSFtpFile::get_Owner>("Owner"),
      prop<&ClsSFtpFile::get_Permissions>("Permissions"),
      prop<&ClsSFtpFile::get_Size32>("Size32"),
      prop<&ClsSFtpFile::get_Size64>("Size64"),
      prop<&ClsSFtpFile::get_SizeStr>("SizeStr"),
      prop<&ClsSFtpFile::get_Uid>("Uid"),
      method<&ClsSFtpFile::GetCreateDt>("GetCreateDt"),
      method<&ClsSFtpFile::GetLastAccessDt>("GetLastAccessDt"),
      method<&ClsSFtpFile::GetLastModifiedDt>("GetLastModifiedDt"),
  };
};
static const Register<JsSFtpFile> registration("SFtpFile", Log::Hidden);

}  // namespace tolvane::binding
