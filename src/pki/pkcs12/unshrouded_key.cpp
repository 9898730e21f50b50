#include "pki/pkcs12/unshrouded_key.h"

#include "crypto/hash/hash_registry.h"

namespace tolvane {

bool UnshroudedKey2::makeLocalKeyId(LogBase& log) {
  DataBuffer der;
  if (!key.toPubKeyDer(true, der, log)) return false;
  bagAttrs.localKeyId.clear();
  hashBytesToDb(der.getData(), der.getSize(), kHashMd5, bagAttrs.localKeyId);
  return true;
}

}  // namespace tolvane
