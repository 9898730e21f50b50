/*
 * Reads the "name: value" lines between a title line and the next "---" in PEM text.
 */
#include "crypto/pem_attributes.h"

#include "core/string_buffer.h"

namespace tolvane {

static std::string trimmed(std::string_view text) {
  StringBuffer copy(text);
  copy.trimWhitespace();
  return std::string(copy.view());
}

// Appends to `out` without emptying it. False means another title, or text after the title without
// a "---"; a title with nothing after it is true.
bool readPemAttributes(std::string_view text, const char* title, std::vector<PemAttribute>& out) {
  const size_t titleEnd = std::min(text.find_first_of("\r\n"), text.size());
  if (!StringBuffer(trimmed(text.substr(0, titleEnd))).equalsIgnoreCase(title)) return false;
  const size_t start = text.find_first_not_of("\r\n", titleEnd);
  if (start == text.npos) return true;
  const size_t boundary = text.find("---", start);
  if (boundary == text.npos) return false;
  text = text.substr(start, boundary - start);

  StringBuffer lower(text);
  lower.toLowerCase();
  // The first of these found in list order ends the attributes, even if another stands earlier.
  for (const char* follower : {"key attributes", "subject=/", "issuer=/"}) {
    const size_t at = lower.view().find(follower);
    if (at == text.npos) continue;
    text = text.substr(0, at);
    break;
  }
  while (!text.empty()) {
    const std::string_view line = text.substr(0, text.find('\n'));
    text.remove_prefix(std::min(line.size() + 1, text.size()));
    const size_t colon = line.find(':');
    // Splits at the first colon, so "a: b:c" gives "a" and "b:c"; lines without one are skipped.
    if (colon != line.npos) out.push_back({trimmed(line.substr(0, colon)), trimmed(line.substr(colon + 1))});
  }
  return true;
}

}  // namespace tolvane
