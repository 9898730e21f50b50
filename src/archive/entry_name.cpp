/*
 * Turns names from archives into distinct flat file names and into text that XML can hold.
 * FlatNames remembers which path got which name, so a path asked for again gets the same one.
 */
#include "archive/entry_name.h"

#include "core/string/cstring.h"
#include "text/utf.h"

namespace tolvane {

std::string FlatNames::nameFor(std::string name, std::string_view wholePath) {
  // A dot in a folder does not count: "v1.2/read" becomes "v1.2/read_2".
  const size_t dot = finalPart(name).find('.') == name.npos ? name.size() : name.rfind('.');
  std::string own = name;
  // try_emplace leaves a taken name alone and returns its path. The loop ends at a name that is
  // new or already belongs to this path.
  for (int n = 2; m_paths.try_emplace(own, wholePath).first->second != wholePath; ++n)
    own = name.substr(0, dot) + '_' + std::to_string(n) + name.substr(dot);
  return own;
}

static bool isXmlCharacter(uint32_t c) {
  return c < ' ' ? isTextSpace(char(c)) : c < 0xD800 || (c >= 0xE000 && c != 0xFFFE && c != 0xFFFF);
}

std::string asXmlText(std::string_view text) {
  std::string clean;
  while (!text.empty()) {
    const auto* bytes = reinterpret_cast<const uint8_t*>(text.data());
    uint32_t c = 0;
    const int length = utf::readUtf8(bytes, bytes + text.size(), c);
    clean += length > 0 && isXmlCharacter(c) ? text.substr(0, length) : "\uFFFD";
    // At least one byte goes, so invalid input cannot stall the loop.
    text.remove_prefix(std::max(length, 1));
  }
  return clean;
}

}  // namespace tolvane
