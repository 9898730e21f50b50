// ARC4. The key stream lies in the context and runs on from call to call, so one object serves any number of streams.
#pragma once
#include "crypto/cipher/cipher.h"

namespace tolvane {

class _qxCryptArc4 : public _qxCrypt {
 public:
  _qxCryptArc4() : _qxCrypt("arc4", kCipherArc4, 1, 1) {}
  bool initCrypt(bool encrypt, _qxSymSettings& settings, _qxCryptContext* context, LogBase& log) override;

 protected:
  bool cryptStream(_qxCryptContext& context, const uint8_t* in, uint8_t* out, size_t length, bool encrypting) override;
};

}  // namespace tolvane
