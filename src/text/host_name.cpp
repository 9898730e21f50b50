#include "text/host_name.h"

#include <algorithm>

#include "core/log/log_base.h"
#include "core/string/cstring.h"
#include "core/string/xstring.h"
#include "text/punycode.h"

namespace tolvane {

std::string comparableHostName(std::string_view name) {
  constexpr size_t kLongestName = 1024;  // also in UTF-8; Punycode takes quadratic time
  if (name.ends_with('.')) name.remove_suffix(1);
  if (name.size() > kLongestName || name.find('\0') != std::string_view::npos) return {};
  std::string result;
  for (size_t start = 0; start <= name.size();) {
    const std::string_view label = name.substr(start, name.find('.', start) - start);
    if (label.empty()) return {};
    if (start) result += '.';
    start += label.size() + 1;
    if (is7bit(label.data(), label.size())) {
      result += label;
      continue;
    }
    XString letters, encoded;
    LogNull log;
    letters.setFromUtf8N(label.data(), label.size());
    letters.toLowerCase();
    if (!punycodeEncode(letters, encoded, log)) return {};
    result.append("xn--").append(encoded.view());
  }
  std::ranges::transform(result, result.begin(), asciiLower);
  return result;
}

// Keyboards of East Asia write letters and dots of double width, and what is copied from a page may bring characters
// that nobody sees. What else has double width stays as it is: a "/" or "@" would part the name.
static std::string withoutWidth(std::string_view name) {
  std::string plain;
  for (size_t i = 0; i < name.size(); ++i) {
    const auto byte = [&](size_t at) { return i + at < name.size() ? uint32_t(uint8_t(name[i + at])) : 0; };
    const uint32_t letter = byte(0) >> 4 == 0xE ? (byte(0) & 15) << 12 | (byte(1) & 63) << 6 | (byte(2) & 63) : 0;
    const bool isDot = letter == 0x3002 || letter == 0xFF61;
    const bool isUnseen = letter == 0x200B || letter == 0x2060 || letter == 0xFEFF;
    const char narrow = isDot ? '.' : letter > 0xFF00 && letter < 0xFF5F ? char(letter - 0xFEE0) : ' ';
    const bool isNarrowed = isAsciiAlnum(narrow) || narrow == '-' || narrow == '.';
    if (!isUnseen) plain += isNarrowed ? narrow : name[i];
    if (isUnseen || isNarrowed) i += 2;
  }
  return plain;
}

std::string sentHostName(std::string_view name) {
  if (is7bit(name.data(), name.size())) return std::string(name);
  const std::string plain = withoutWidth(name);
  const bool hasDot = plain.starts_with('.');
  const std::string ascii = comparableHostName(std::string_view(plain).substr(hasDot));
  return ascii.empty() ? std::string(name) : (hasDot ? "." : "") + ascii;
}

std::string_view withoutBrackets(std::string_view host) {
  return host.starts_with('[') && host.ends_with(']') ? host.substr(1, host.size() - 2) : host;
}

}  // namespace tolvane
