// A cipher leaves wrong padding where it is, since bare data may have none. The formats that encrypt under a password
// always pad, and there it tells a wrong password, 255 times in 256. Any thread.
#pragma once
#include "core/log/refuse.h"
#include "crypto/cipher/factory.h"

namespace tolvane {

inline bool padsWithPkcs7(int cipherId, const _qxSymSettings& settings) {
  const auto cipher = createNewCrypt(cipherId);
  return cipher && cipher->usesPadding(settings) && settings.m_paddingScheme == 0;
}

// After the last bytes of a message were decrypted. A text that fails is wiped.
inline bool checkPasswordByPadding(uint64_t numDecrypted, DataBuffer& plainText, LogBase& log) {
  if (numDecrypted == 0 || plainText.getSize() < numDecrypted) return true;
  plainText.secureClear();
  return refuse("The decrypted data has no valid padding. The password or a setting is wrong, or the data is damaged.",
                log);
}

}  // namespace tolvane
