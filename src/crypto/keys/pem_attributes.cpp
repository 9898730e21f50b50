#include "crypto/keys/pem_attributes.h"

#include "core/string_buffer.h"
#include "crypto/keys/key_text.h"

namespace tolvane {

using namespace keytext;

bool readPemAttributes(std::string_view text, const char* title, std::vector<PemAttribute>& out) {
  const size_t titleEnd = std::min(text.find_first_of("\r\n"), text.size());
  if (!StringBuffer(trimmedView(text.substr(0, titleEnd))).equalsIgnoreCase(title)) return false;
  const size_t start = text.find_first_not_of("\r\n", titleEnd);
  if (start == text.npos) return true;
  const size_t boundary = text.find("---", start);
  if (boundary == text.npos) return false;
  text = text.substr(start, boundary - start);

  StringBuffer lower(text);
  lower.toLowerCase();
  for (const char* follower : {"key attributes", "subject=/", "issuer=/"}) {
    const size_t at = lower.view().find(follower);
    if (at == text.npos) continue;
    text = text.substr(0, at);
    break;
  }
  while (!text.empty()) {
    std::string_view line = takeLine(text);
    if (line.find(':') == line.npos) continue;
    const std::string_view name = trimmedView(takeUntil(":", line));
    out.push_back({std::string(name), std::string(trimmedView(line))});
  }
  return true;
}

}  // namespace tolvane
