#include "binding/frame/wrap.h"
#include "crypto/keys/cls_private_key.h"
#include "crypto/keys/cls_public_key.h"
#include "pki/cert/cls_cert.h"
#include "pki/cert/cls_cert_chain.h"
#include "pki/jks/cls_java_key_store.h"
#include "pki/pem/cls_pem.h"
#include "pki/pkcs12/cls_pfx.h"

namespace tolvane::binding {

struct JsPem : Bind<ClsPem> {
  static constexpr Row rows[] = {
      prop<&ClsPem::get_AppendMode, &ClsPem::put_AppendMode>("AppendMode"),
      prop<&ClsPem::get_HeartbeatMs, &ClsPem::put_HeartbeatMs>("HeartbeatMs"),
      prop<&ClsPem::get_NumCerts>("NumCerts"),
      prop<&ClsPem::get_NumCrls>("NumCrls"),
      prop<&ClsPem::get_NumCsrs>("NumCsrs"),
      prop<&ClsPem::get_NumPrivateKeys>("NumPrivateKeys"),
      prop<&ClsPem::get_NumPublicKeys>("NumPublicKeys"),
      prop<&ClsPem::get_PrivateKeyFormat, &ClsPem::put_PrivateKeyFormat>("PrivateKeyFormat"),
      prop<&ClsPem::get_PublicKeyFormat, &ClsPem::put_PublicKeyFormat>("PublicKeyFormat"),
      method<&ClsPem::AddCert>("AddCert"),
      method<&ClsPem::AddItem>("AddItem"),
      method<&ClsPem::AddPrivateKey>("AddPrivateKey"),
      method<&ClsPem::AddPrivateKey2>("AddPrivateKey2"),
      method<&ClsPem::AddPublicKey>("AddPublicKey"),
      method<&ClsPem::Clear>("Clear"),
      method<&ClsPem::GetCert>("GetCert"),
      method<&ClsPem::GetEncodedItem>("GetEncodedItem"),
      method<&ClsPem::GetPrivateKey>("GetPrivateKey"),
      method<&ClsPem::GetPublicKey>("GetPublicKey"),
      method<&ClsPem::LoadP7b>("LoadP7b"),
      method<&ClsPem::LoadP7bFile>("LoadP7bFile"),
      method<&ClsPem::LoadPem>("LoadPem"),
      method<&ClsPem::LoadPemFile>("LoadPemFile"),
      method<&ClsPem::RemoveCert>("RemoveCert"),
      method<&ClsPem::RemovePrivateKey>("RemovePrivateKey"),
      method<&ClsPem::ToJks>("ToJks"),
      method<&ClsPem::ToPem>("ToPem"),
      method<&ClsPem::ToPemEx>("ToPemEx"),
      method<&ClsPem::ToPfx>("ToPfx"),
  };
};
static const Register<JsPem> registration("Pem");

}  // namespace tolvane::binding
