// Makes a cipher from its id. Any thread may call it.
#pragma once
#include <memory>

#include "crypto/cipher/cipher.h"

namespace tolvane {

std::unique_ptr<_qxCrypt> createNewCrypt(int id);  // without a key; null for an id that has no cipher

}  // namespace tolvane
