#include "crypto/keys/pem_attributes.h"

#include "crypto/keys/key_text.h"

namespace tolvane {

using namespace keytext;

// Only at the start of a line: a friendly name may have these words in it.
static bool endsAttributes(std::string_view line) {
  static constexpr std::string_view kFollowers[] = {"---", "Key Attributes", "subject=", "issuer="};
  return std::ranges::any_of(kFollowers, [&](std::string_view start) { return beginsNoCase(line, start); });
}

bool readPemAttributes(std::string_view text, const char* title, std::vector<PemAttribute>& out) {
  if (!sameNoCase(trimmedView(takeUntil("\r\n", text)), title)) return false;
  if (text.find_first_not_of("\r\n") == text.npos) return true;
  if (text.find("---") == text.npos) return false;
  while (!text.empty()) {
    std::string_view line = trimmedView(takeLine(text));
    if (endsAttributes(line)) break;
    if (line.find(':') == line.npos) continue;
    const std::string_view name = trimmedView(takeUntil(":", line));
    out.push_back({std::string(name), std::string(trimmedView(line))});
  }
  return true;
}

}  // namespace tolvane
