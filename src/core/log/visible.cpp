#include "core/log/visible.h"

#include <algorithm>

#include "core/string/cstring.h"

namespace tolvane {

static void appendHex(char kind, uint8_t byte, std::string& out) {
  out.append({'\\', kind});
  if (kind == 'u') out += "00";
  out += kHexUpper[byte >> 4];
  out += kHexUpper[byte & 15];
}

std::string_view visible(std::string_view text, std::string& scratch) {
  if (std::ranges::all_of(text, [](char c) { return c >= ' ' && c <= '~'; })) return text;
  scratch.clear();
  for (size_t at = 0; at < text.size();) {
    const std::string_view rest = text.substr(at);
    const size_t length = size_t(wellFormedUtf8At(rest.data(), rest.size()));
    const char c = rest[0];
    if (length == 2 && c == '\xC2' && uint8_t(rest[1]) < 0xA0) {
      appendHex('u', uint8_t(rest[1]), scratch);
    } else if (length || (c >= ' ' && c <= '~')) {
      scratch += rest.substr(0, std::max<size_t>(length, 1));
    } else if (c == '\n' || c == '\r' || c == '\t') {
      scratch.append({'\\', c == '\n' ? 'n' : c == '\r' ? 'r' : 't'});
    } else {
      appendHex('x', uint8_t(c), scratch);
    }
    at += std::max<size_t>(length, 1);
  }
  return scratch;
}

}  // namespace tolvane
