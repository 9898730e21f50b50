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

std::string sentHostName(std::string_view name) {
  if (is7bit(name.data(), name.size())) return std::string(name);
  const bool hasDot = name.starts_with('.');
  const std::string ascii = comparableHostName(name.substr(hasDot));
  return ascii.empty() ? std::string(name) : (hasDot ? "." : "") + ascii;
}

std::string_view withoutBrackets(std::string_view host) {
  return host.starts_with('[') && host.ends_with(']') ? host.substr(1, host.size() - 2) : host;
}

}  // namespace tolvane
