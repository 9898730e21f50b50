#include "ssh/client/terminal_text.h"

#include <algorithm>

#include "core/string/cstring.h"
#include "text/char_boundary.h"

namespace tolvane {

constexpr char kEscape = '\x1b', kBell = '\x07';

// Where the sequence that begins the text ends; npos when the rest is still to come.
static size_t endOfSequence(std::string_view text) {
  if (text.size() < 2) return text.npos;
  if (text[1] == '[') {
    const auto last =
        std::find_if(text.begin() + 2, text.end(), [](char c) { return uint8_t(c) >= 0x40 && uint8_t(c) <= 0x7E; });
    return last == text.end() ? text.npos : size_t(last - text.begin()) + 1;
  }
  if (text[1] != ']') return 2;
  for (size_t i = 2; i < text.size(); ++i) {
    if (text[i] == kBell) return i + 1;
    if (text[i] == kEscape && i + 1 < text.size() && text[i + 1] == '\\') return i + 2;
  }
  return text.npos;
}

size_t sizeOfWholeText(int codePage, std::string_view bytes) {
  constexpr size_t kLongest = 4096;  // what goes on for longer is no sequence
  const size_t size =
      sizeOfWholeCharacters(uint32_t(codePage), reinterpret_cast<const uint8_t*>(bytes.data()), bytes.size());
  for (size_t at = 0; (at = bytes.find(kEscape, at)) < size;) {
    const size_t length = endOfSequence(bytes.substr(at, size - at));
    if (length == bytes.npos) return size - at <= kLongest ? at : size;
    at += length;
  }
  return size;
}

void removeEscapeSequences(StringBuffer& text) {
  if (text.view().find(kEscape) == std::string_view::npos) return;
  StringBuffer kept;
  for (std::string_view rest = text.view(); !rest.empty();) {
    const size_t plain = std::min(rest.find(kEscape), rest.size());
    kept.append(rest.substr(0, plain));
    rest.remove_prefix(plain);
    rest.remove_prefix(std::min(endOfSequence(rest), rest.size()));
  }
  text.takeSb(kept);
}

void replaceCarets(StringBuffer& text) {
  StringBuffer out;
  const std::string_view from = text.view();
  for (size_t i = 0; i < from.size(); ++i) {
    const char next = i + 1 < from.size() ? asciiUpper(from[i + 1]) : '\0';
    const bool isControl = from[i] == '^' && next >= '?' && next <= '_';
    out.appendChar(isControl ? char(next ^ 0x40) : from[i]);
    i += isControl;
  }
  text.takeSb(out);
}

}  // namespace tolvane
