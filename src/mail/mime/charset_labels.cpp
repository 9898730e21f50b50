#include "mail/mime/charset_labels.h"

#include <algorithm>

#include "text/unicode.h"

namespace tolvane {

bool isFalselyUtf8(std::string_view bytes) {
  if (isValidUtf8(bytes.data(), bytes.size(), uint32_t(bytes.size()))) return false;
  for (size_t i = 0; i < bytes.size(); ++i) {
    const uint8_t first = uint8_t(bytes[i]);
    const size_t length = first >= 0xF0 ? 4 : first >= 0xE0 ? 3 : 2;
    if (first < 0xC2 || length > bytes.size() - i) continue;
    if (isLegalUtf8(reinterpret_cast<const uint8_t*>(bytes.data()) + i, int(length))) return false;
  }
  return true;
}

uint32_t labelFor(uint32_t codePage, std::string_view bytes) {
  constexpr uint32_t kLatin1 = 28591, kWindowsLatin1 = 1252;
  const auto isControl = [](char c) { return uint8_t(c) >= 0x80 && uint8_t(c) < 0xA0; };
  return codePage == kLatin1 && std::any_of(bytes.begin(), bytes.end(), isControl) ? kWindowsLatin1 : codePage;
}

}  // namespace tolvane
