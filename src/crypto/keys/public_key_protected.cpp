// The key holder: keys under a password. The schemes lie a layer above, in pki/.
#include "core/log/refuse.h"
#include "crypto/keys/public_key.h"
#include "crypto/secret.h"
#include "pki/asn1/der_reader.h"
#include "pki/jks/key_protector.h"
#include "pki/pkcs12/pkcs8.h"
#include "pki/pkcs12/pvk.h"

namespace tolvane {

// The bare private number of P-256 or secp256k1, of P-384 or of P-521. Many such numbers begin like some ASN.1 value;
// hardly any is a sequence of exactly its own length.
static bool looksLikeScalar(const DataBuffer& bytes) {
  if (bytes.getSize() == 32) return true;
  DerReader reader(bytes.view());
  DerItem sequence;
  return (bytes.getSize() == 48 || bytes.getSize() == 66) &&
         !(reader.read(AsnTag::Sequence, sequence) && reader.atEnd());
}

bool _qxPublicKey::loadAnyDerPw(const DataBuffer& bytes, const XString& password, LogBase& log, int64_t* roundsLeft) {
  clear();
  if (looksLikeScalar(bytes)) {
    const bool secp256k1 = password.equalsIgnoreCaseAscii("bitcoin") || password.equalsIgnoreCaseAscii("secp256k1");
    return keepIf(createKeyOfType(kEcc) && m_ecc->loadEccPrivateRaw(bytes, secp256k1, log));
  }
  LogNull quiet;
  const DecodedAsn node(bytes.view(), quiet);
  if (!node) return false;
  if (!isEncryptedPkcs8(*node)) return loadAnyAsn(*node, log);
  int failPoint;
  if (pkcs8AsnToKey(*node, {password, PbePassword::kStandard, roundsLeft}, *this, failPoint, log)) return true;
  log.LogDataLong("failPoint", failPoint);
  return false;
}

bool _qxPublicKey::loadPvk(const DataBuffer& file, const XString& password, LogBase& log) {
  clear();
  SecretBytes der;
  return pvkToDer(file, password, der, log) && loadAnyDer(der, log);
}

bool _qxPublicKey::toPkcs8EncryptedDer(const XString& password, int cipherId, int keyBits, int ivLength,
                                       DataBuffer& out, LogBase& log) const {
  out.clear();
  SecretBytes der;
  if (password.isEmpty()) return refuse("The password is empty, so the key would be open to all.", log);
  return toPrivKeyDer(false, der, log) && getPkcs8Encrypted(der, password, cipherId, keyBits, ivLength, out, log);
}

bool _qxPublicKey::toJksProtectedKey(const XString& password, DataBuffer& out, LogBase& log) const {
  const LogContextExitor context(log, "toJksProtectedKey");
  out.clear();
  SecretBytes der;
  if (toPrivKeyDer(false, der, log)) return encapsulateJks(der, password, out, log);
  return refuse("Failed to get PKCS8 bytes.", log);
}

}  // namespace tolvane
