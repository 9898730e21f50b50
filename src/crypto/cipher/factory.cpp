/*
 * Maps an algorithm id to a new cipher object. A switch picks the class, and the public function
 * then records the id in the object; a new cipher needs a case here for its id.
 */
#include "crypto/cipher/factory.h"

#include "crypto/cipher/aes.h"
#include "crypto/cipher/arc4.h"
#include "crypto/cipher/blowfish.h"
#include "crypto/cipher/chacha.h"
#include "crypto/cipher/des.h"
#include "crypto/cipher/rc2.h"
#include "crypto/cipher/twofish.h"

namespace tolvane {

static std::unique_ptr<_qxCrypt> make(int id) {
  switch (id) {
    case kCipherAes:
      return std::make_unique<_qxCryptAes2>();
    case kCipherOldBlowfish:
      return std::make_unique<_qxCryptOldBlowfish>();
    case kCipherTwofish:
      return std::make_unique<_qxCryptTwofish>();
    case kCipherNone:
      return std::make_unique<_qxCryptNone>();
    case kCipherBlowfish:
      return std::make_unique<_qxCryptBlowfish>();
    case kCipherDes:
    case kCipherDes2:
      return std::make_unique<_qxCryptDes>();
    case kCipherRc2:
      return std::make_unique<_qxCryptRc2>();
    case kCipherArc4:
      return std::make_unique<_qxCryptArc4>();
    case kCipherChaCha:
    case kCipherChaCha2:
      return std::make_unique<_qxCryptChaCha>();
  }
  return nullptr;
}

std::unique_ptr<_qxCrypt> createNewCrypt(int id) {
  auto cipher = make(id);
  // Two ids share a class for DES and for ChaCha, and the constructor isn't told which was asked
  // for, so the id is put in here.
  if (cipher) cipher->m_algorithmId = id;
  return cipher;
}

}  // namespace tolvane
