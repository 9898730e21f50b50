// Reads the first PEM block of a text, whatever its label. An object has one owner and wipes what it held.
// Texts with several blocks, and keys: crypto/keys/pem_keys.h.
#pragma once
#include "core/string/string_buffer.h"

namespace tolvane {

class PemCoder {
 public:
  PemCoder() { m_content.setSecureFlag(true); }

  bool loadPemSb(std::string_view text, LogBase& log);
  const StringBuffer& label() const { return m_label; }
  bool getPemBody(DataBuffer& out) const;  // replaces out; false when there are no bytes

 private:
  StringBuffer m_label;
  StringBuffer m_content;  // header lines, if any, and base64
};

}  // namespace tolvane
