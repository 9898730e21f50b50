// RSA encryption with keys given as DER.
#include "crypto/rsa/rsa.h"

namespace tolvane {

// Loads an RSA key from DER and decrypts one big-endian block with it as the private key; a key
// that fails to load stops the call before decryption.
bool Rsa2::decryptWithKeyDer(const DataBuffer& privateKeyDer, bool oaep, int oaepHash, int mgfHash, const void* label,
                             size_t labelLen, const DataBuffer& in, DataBuffer& out, LogBase& log) {
  rsa_key key;
  return key.loadRsaDer(privateKeyDer, log) &&
         decrypt(in.getData(), in.getSize(), label, labelLen, oaepHash, mgfHash, oaep ? kOaep : kPkcs1OrInvented, false,
                 key, kPrivateKey, true, out, log);
}

}  // namespace tolvane
