#include "archive/tar/cls_tar.h"
#include "binding/frame/wrap.h"

namespace tolvane::binding {

struct JsTar : Bind<ClsTar> {
  static constexpr Row rows[] = {
      prop<&ClsTar::get_CaptureXmlListing, &ClsTar::put_CaptureXmlListing>("CaptureXmlListing"),
      prop<&ClsTar::get_Charset, &ClsTar::put_Charset>("Charset"),
      prop<&ClsTar::get_DirMode, &ClsTar::put_DirMode>("DirMode"),
      prop<&ClsTar::get_DirPrefix, &ClsTar::put_DirPrefix>("DirPrefix"),
      prop<&ClsTar::get_FileMode, &ClsTar::put_FileMode>("FileMode"),
      prop<&ClsTar::get_GroupId, &ClsTar::put_GroupId>("GroupId"),
      prop<&ClsTar::get_GroupName, &ClsTar::put_GroupName>("GroupName"),
      prop<&ClsTar::get_HeartbeatMs, &ClsTar::put_HeartbeatMs>("HeartbeatMs"),
      prop<&ClsTar::get_MatchCaseSensitive, &ClsTar::put_MatchCaseSensitive>("MatchCaseSensitive"),
      prop<&ClsTar::get_MustMatch, &ClsTar::put_MustMatch>("MustMatch"),
      prop<&ClsTar::get_MustNotMatch, &ClsTar::put_MustNotMatch>("MustNotMatch"),
      prop<&ClsTar::get_NoAbsolutePaths, &ClsTar::put_NoAbsolutePaths>("NoAbsolutePaths"),
      prop<&ClsTar::get_NumDirRoots>("NumDirRoots"),
      prop<&ClsTar::get_PercentDoneScale, &ClsTar::put_PercentDoneScale>("PercentDoneScale"),
      prop<&ClsTar::get_ScriptFileMode, &ClsTar::put_ScriptFileMode>("ScriptFileMode"),
      prop<&ClsTar::get_SuppressOutput, &ClsTar::put_SuppressOutput>("SuppressOutput"),
      prop<&ClsTar::get_MatchCaseSensitive, &ClsTar::put_MatchCaseSensitive>("UntarCaseSensitive"),
      prop<&ClsTar::get_UntarDebugLog, &ClsTar::put_UntarDebugLog>("UntarDebugLog"),
      prop<&ClsTar::get_UntarDiscardPaths, &ClsTar::put_UntarDiscardPaths>("UntarDiscardPaths"),
      prop<&ClsTar::get_UntarFromDir, &ClsTar::put_UntarFromDir>("UntarFromDir"),
      prop<&ClsTar::get_UntarMaxCount, &ClsTar::put_UntarMaxCount>("UntarMaxCount"),
      prop<&ClsTar::get_UserId, &ClsTar::put_UserId>("UserId"),
      prop<&ClsTar::get_UserName, &ClsTar::put_UserName>("UserName"),
      prop<&ClsTar::get_WriteFormat, &ClsTar::put_WriteFormat>("WriteFormat"),
      prop<&ClsTar::get_XmlListing, &ClsTar::put_XmlListing>("XmlListing"),
      method<&ClsTar::AddDirRoot>("AddDirRoot"),
      method<&ClsTar::AddDirRoot2>("AddDirRoot2"),
      method<&ClsTar::AddFile>("AddFile"),
      method<&ClsTar::AddFile2>("AddFile2"),
      method<&ClsTar::CreateDeb>("CreateDeb"),
      method<&ClsTar::GetDirRoot>("GetDirRoot"),
      method<&ClsTar::ListXml>("ListXml"),
      method<&ClsTar::Untar>("Untar"),
      method<&ClsTar::UntarBz2>("UntarBz2"),
      method<&ClsTar::UntarFirstMatchingToMemory>("UntarFirstMatchingToMemory"),
      method<&ClsTar::UntarFromMemory>("UntarFromMemory"),
      method<&ClsTar::UntarGz>("UntarGz"),
      method<&ClsTar::UntarZ>("UntarZ"),
      taskStatus<&ClsTar::VerifyTar>("VerifyTar"),
      method<&ClsTar::WriteTar>("WriteTar"),
      method<&ClsTar::WriteTarBz2>("WriteTarBz2"),
      method<&ClsTar::WriteTarGz>("WriteTarGz"),
  };
};
static const Register<JsTar> registration("Tar");

}  // namespace tolvane::binding
