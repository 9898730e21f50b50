#include "binding/frame/wrap.h"
#include "ssh/client/cls_ssh_key.h"

namespace tolvane::binding {

struct JsSshKey : Bind<ClsSshKey> {
  static constexpr Row rows[] = {
      prop<&ClsSshKey::get_Comment, &ClsSshKey::put_Comment>("Comment"),
      prop<&ClsSshKey::get_IsDsaKey>("IsDsaKey"),
      prop<&ClsSshKey::get_IsPrivateKey>("IsPrivateKey"),
      prop<&ClsSshKey::get_IsRsaKey>("IsRsaKey"),
      prop<&ClsSshKey::get_Password, &ClsSshKey::put_Password>("Password"),
      method<&ClsSshKey::FromOpenSshPrivateKey>("FromOpenSshPrivateKey"),
      method<&ClsSshKey::FromOpenSshPublicKey>("FromOpenSshPublicKey"),
      method<&ClsSshKey::FromPuttyPrivateKey>("FromPuttyPrivateKey"),
      method<&ClsSshKey::FromRfc4716PublicKey>("FromRfc4716PublicKey"),
      method<&ClsSshKey::FromXml>("FromXml"),
      method<&ClsSshKey::GenerateDsaKey>("GenerateDsaKey"),
      method<&ClsSshKey::GenerateRsaKey>("GenerateRsaKey"),
      method<&ClsSshKey::GenFingerprint>("GenFingerprint"),
      method<&ClsSshKey::LoadText>("LoadText"),
      method<&ClsSshKey::SaveText>("SaveText"),
      method<&ClsSshKey::ToOpenSshPrivateKey>("ToOpenSshPrivateKey"),
      method<&ClsSshKey::ToOpenSshPublicKey>("ToOpenSshPublicKey"),
      method<&ClsSshKey::ToPuttyPrivateKey>("ToPuttyPrivateKey"),
      method<&ClsSshKey::ToRfc4716PublicKey>("ToRfc4716PublicKey"),
      method<&ClsSshKey::ToXml>("ToXml"),
  };
};
static const Register<JsSshKey> registration("SshKey");

}  // namespace tolvane::binding
