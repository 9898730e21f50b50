#include "pki/pkcs12/unshrouded_key.h"

#include "crypto/hash/hash_registry.h"

namespace tolvane {

UnshroudedKey2* UnshroudedKey2::createNewObject() { return new (std::nothrow) UnshroudedKey2; }

UnshroudedKey2* UnshroudedKey2::clone(LogBase& log) const {
  std::unique_ptr<UnshroudedKey2> copy(createNewObject());
  return copy && copy->bagAttrs.copyFrom(bagAttrs) && copy->key.copyFromPubKey(key, log) ? copy.release() : nullptr;
}

bool UnshroudedKey2::makeLocalKeyId(LogBase& log) {
  DataBuffer der;
  if (!key.toPubKeyDer(true, der, log)) return false;
  bagAttrs.localKeyId.clear();
  hashBytesToDb(der.getData(), der.getSize(), kHashMd5, bagAttrs.localKeyId);
  return true;
}

}  // namespace tolvane
