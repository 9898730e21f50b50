// RSA encryption with keys given as DER.
#include "core/log/refuse.h"
#include "crypto/keys/public_key.h"
#include "crypto/rsa/rsa.h"

namespace tolvane {

bool Rsa2::simpleEncrypt(const DataBuffer& publicKeyDer, int oaepHash, int mgfHash, bool pkcs1, const DataBuffer& in,
                         DataBuffer& out, LogBase& log) {
  const LogContextExitor context(log, "simpleEncrypt");
  _qxPublicKey holder;
  if (!holder.loadAnyDer(publicKeyDer, log)) return refuse("Invalid public key.", log);
  const rsa_key* key = holder.getRsaKey();
  if (!key) return refuse("Not an RSA key.", log);
  return encrypt(in.getData(), in.getSize(), nullptr, 0, oaepHash, mgfHash, pkcs1 ? kPkcs1 : kOaep, *key, kPublicKey,
                 true, out, log);
}

bool Rsa2::decryptWithKeyDer(const DataBuffer& privateKeyDer, bool oaep, int oaepHash, int mgfHash, const void* label,
                             size_t labelLen, const DataBuffer& in, DataBuffer& out, LogBase& log) {
  rsa_key key;
  return key.loadRsaDer(privateKeyDer, log) &&
         decrypt(in.getData(), in.getSize(), label, labelLen, oaepHash, mgfHash, oaep ? kOaep : kPkcs1OrInvented, false,
                 key, kPrivateKey, true, out, log);
}

}  // namespace tolvane
