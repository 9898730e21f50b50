#include "binding/frame/wrap.h"
#include "core/classes/cls_bin_data.h"
#include "crypto/keys/cls_private_key.h"
#include "mail/dkim/cls_dkim.h"

namespace tolvane::binding {

struct JsDkim : Bind<ClsDkim> {
  static constexpr Row rows[] = {
      prop<&ClsDkim::get_AbortCurrent, &ClsDkim::put_AbortCurrent>("AbortCurrent"),
      prop<&ClsDkim::get_DkimAlg, &ClsDkim::put_DkimAlg>("DkimAlg"),
      prop<&ClsDkim::get_DkimBodyLengthCount, &ClsDkim::put_DkimBodyLengthCount>("DkimBodyLengthCount"),
      prop<&ClsDkim::get_DkimCanon, &ClsDkim::put_DkimCanon>("DkimCanon"),
      prop<&ClsDkim::get_DkimDomain, &ClsDkim::put_DkimDomain>("DkimDomain"),
      prop<&ClsDkim::get_DkimHeaders, &ClsDkim::put_DkimHeaders>("DkimHeaders"),
      prop<&ClsDkim::get_DkimSelector, &ClsDkim::put_DkimSelector>("DkimSelector"),
      prop<&ClsDkim::get_DomainKeyAlg, &ClsDkim::put_DomainKeyAlg>("DomainKeyAlg"),
      prop<&ClsDkim::get_DomainKeyCanon, &ClsDkim::put_DomainKeyCanon>("DomainKeyCanon"),
      prop<&ClsDkim::get_DomainKeyDomain, &ClsDkim::put_DomainKeyDomain>("DomainKeyDomain"),
      prop<&ClsDkim::get_DomainKeyHeaders, &ClsDkim::put_DomainKeyHeaders>("DomainKeyHeaders"),
      prop<&ClsDkim::get_DomainKeySelector, &ClsDkim::put_DomainKeySelector>("DomainKeySelector"),
      prop<&ClsDkim::get_HeartbeatMs, &ClsDkim::put_HeartbeatMs>("HeartbeatMs"),
      prop<&ClsDkim::get_VerifyInfo>("VerifyInfo"),
      method<&ClsDkim::DkimSign>("DkimSign"),
      method<&ClsDkim::DkimVerify>("DkimVerify"),
      method<&ClsDkim::DomainKeySign>("DomainKeySign"),
      method<&ClsDkim::DomainKeyVerify>("DomainKeyVerify"),
      method<&ClsDkim::LoadPublicKey>("LoadPublicKey"),
      method<&ClsDkim::LoadPublicKeyFile>("LoadPublicKeyFile"),
      method<&ClsDkim::NumDkimSigs>("NumDkimSigs"),
      method<&ClsDkim::NumDomainKeySigs>("NumDomainKeySigs"),
      method<&ClsDkim::PrefetchPublicKey>("PrefetchPublicKey"),
      method<&ClsDkim::SetDkimPrivateKey>("SetDkimPrivateKey"),
      method<&ClsDkim::SetDomainKeyPrivateKey>("SetDomainKeyPrivateKey"),
  };
};
static const Register<JsDkim> registration("Dkim");

}  // namespace tolvane::binding
