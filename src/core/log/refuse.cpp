#include "core/log/refuse.h"

#include "core/string/string_buffer.h"
#include "text/utf.h"

namespace tolvane {

bool refuse(Kept kept, std::string_view charset, LogBase& log) {
  log.LogDataSb("charset", StringBuffer(charset));
  if (!kept.firstLost()) return refuse("The text cannot be written in this charset.", log);
  char letter[5] = {};
  utf::storeUtf8(reinterpret_cast<uint8_t*>(letter), kept.firstLost());
  return refuse("The charset lacks a letter of the text.", "letter", letter, log);
}

}  // namespace tolvane
