// The class Rsa: the key of a certificate. Certificates lie a layer above, in pki/.
#include "core/log/refuse.h"
#include "core/object/ref.h"
#include "crypto/keys/cls_private_key.h"
#include "crypto/keys/cls_public_key.h"
#include "crypto/rsa/cls_rsa.h"
#include "pki/cert/cls_cert.h"

namespace tolvane {

bool ClsRsa::SetX509Cert(ClsCert* cert, bool usePrivateKey) {
  MethodFrame frame(*this, "SetX509Cert");
  LogBase& log = frame.log;
  log.LogDataLong("usePrivateKey", usePrivateKey);
  m_key.clear();  // as each import does
  if (!checkObjectArg(cert, log)) return false;
  if (!usePrivateKey) {
    auto key = Ref<ClsPublicKey>::adopt(cert->exportPublicKey(log));
    return frame.done(key && importPublicKeyObj(*key, log));
  }
  if (!cert->hasPrivateKey(log)) return refuse("Certificate does not have a private key.", log);
  auto key = Ref<ClsPrivateKey>::adopt(cert->exportPrivateKey(log));
  if (!key) return refuse("Cannot export the cert's private key.", log);
  return frame.done(importPrivateKeyObj(*key, log));
}

}  // namespace tolvane
