#include "binding/frame/wrap.h"
#include "core/classes/cls_bin_data.h"
#include "crypto/keys/cls_private_key.h"
#include "crypto/keys/cls_public_key.h"
#include "crypto/rsa/cls_rsa.h"
#include "pki/cert/cls_cert.h"

namespace tolvane::binding {

struct JsRsa : Bind<ClsRsa> {
  static constexpr Row rows[] = {
      prop<&ClsRsa::get_Charset, &ClsRsa::put_Charset>("Charset"),
      prop<&ClsRsa::get_EncodingMode, &ClsRsa::put_EncodingMode>("EncodingMode"),
      prop<&ClsRsa::get_LittleEndian, &ClsRsa::put_LittleEndian>("LittleEndian"),
      prop<&ClsRsa::get_NoUnpad, &ClsRsa::put_NoUnpad>("NoUnpad"),
      prop<&ClsRsa::get_NumBits>("NumBits"),
      prop<&ClsRsa::get_OaepHash, &ClsRsa::put_OaepHash>("OaepHash"),
      prop<&ClsRsa::get_OaepMgfHash, &ClsRsa::put_OaepMgfHash>("OaepMgfHash"),
      prop<&ClsRsa::get_OaepPadding, &ClsRsa::put_OaepPadding>("OaepPadding"),
      method<&ClsRsa::DecryptBd>("DecryptBd"),
      method<&ClsRsa::DecryptBytes>("DecryptBytes"),
      method<&ClsRsa::DecryptBytesENC>("DecryptBytesENC"),
      method<&ClsRsa::DecryptString>("DecryptString"),
      method<&ClsRsa::DecryptStringENC>("DecryptStringENC"),
      method<&ClsRsa::EncryptBd>("EncryptBd"),
      method<&ClsRsa::EncryptBytes>("EncryptBytes"),
      method<&ClsRsa::EncryptBytesENC>("EncryptBytesENC"),
      method<&ClsRsa::EncryptString>("EncryptString"),
      method<&ClsRsa::EncryptStringENC>("EncryptStringENC"),
      method<&ClsRsa::ExportPrivateKey>("ExportPrivateKey"),
      method<&ClsRsa::ExportPrivateKeyObj>("ExportPrivateKeyObj"),
      method<&ClsRsa::ExportPublicKey>("ExportPublicKey"),
      method<&ClsRsa::ExportPublicKeyObj>("ExportPublicKeyObj"),
      method<&ClsRsa::GenerateKey>("GenerateKey"),
      method<&ClsRsa::ImportPrivateKey>("ImportPrivateKey"),
      method<&ClsRsa::ImportPrivateKeyObj>("ImportPrivateKeyObj"),
      method<&ClsRsa::ImportPublicKey>("ImportPublicKey"),
      method<&ClsRsa::ImportPublicKeyObj>("ImportPublicKeyObj"),
      method<&ClsRsa::OpenSslSignBd>("OpenSslSignBd"),
      method<&ClsRsa::OpenSslSignBytes>("OpenSslSignBytes"),
      method<&ClsRsa::OpenSslSignBytesENC>("OpenSslSignBytesENC"),
      method<&ClsRsa::OpenSslSignString>("OpenSslSignString"),
      method<&ClsRsa::OpenSslSignStringENC>("OpenSslSignStringENC"),
      method<&ClsRsa::OpenSslVerifyBd>("OpenSslVerifyBd"),
      method<&ClsRsa::OpenSslVerifyBytes>("OpenSslVerifyBytes"),
      method<&ClsRsa::OpenSslVerifyBytesENC>("OpenSslVerifyBytesENC"),
      method<&ClsRsa::OpenSslVerifyString>("OpenSslVerifyString"),
      method<&ClsRsa::OpenSslVerifyStringENC>("OpenSslVerifyStringENC"),
      method<&ClsRsa::SetX509Cert>("SetX509Cert"),
      answer<&ClsRsa::SignBd>("SignBd"),
      method<&ClsRsa::SignBytes>("SignBytes"),
      method<&ClsRsa::SignBytesENC>("SignBytesENC"),
      method<&ClsRsa::SignHash>("SignHash"),
      method<&ClsRsa::SignHashENC>("SignHashENC"),
      method<&ClsRsa::SignString>("SignString"),
      method<&ClsRsa::SignStringENC>("SignStringENC"),
      method<&ClsRsa::SnkToXml>("SnkToXml"),
      method<&ClsRsa::VerifyBd>("VerifyBd"),
      answer<&ClsRsa::VerifyBytes>("VerifyBytes"),
      answer<&ClsRsa::VerifyBytesENC>("VerifyBytesENC"),
      answer<&ClsRsa::VerifyHash>("VerifyHash"),
      answer<&ClsRsa::VerifyHashENC>("VerifyHashENC"),
      method<&ClsRsa::VerifyPrivateKey>("VerifyPrivateKey"),
      answer<&ClsRsa::VerifyString>("VerifyString"),
      answer<&ClsRsa::VerifyStringENC>("VerifyStringENC"),
  };
};
static const Register<JsRsa> registration("Rsa");

}  // namespace tolvane::binding
