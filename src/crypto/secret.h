// Buffers for keys and what they are made from: wiped whenever they let memory go.
#pragma once
#include <string_view>

#include "core/bytes/data_buffer.h"
#include "core/string/string_buffer.h"

namespace tolvane {

class SecretBytes : public DataBuffer {
 public:
  explicit SecretBytes(std::string_view bytes = {}) {
    setSecureFlag(true);
    append(bytes);
  }
};

class SecretText : public StringBuffer {
 public:
  explicit SecretText(std::string_view text = {}) {
    setSecureFlag(true);
    append(text);
  }
};

}  // namespace tolvane
