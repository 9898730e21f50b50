// Small steps in reading and writing the text of a key file. They work on slices, so that no copy of a key stays
// behind.
#pragma once
#include <algorithm>
#include <string_view>

#include "core/string/text_view.h"
#include "crypto/secret.h"

namespace tolvane::keytext {

inline constexpr std::string_view kBlanks = " \t\r\n";

// What stands before the first of the separators, or all; it and the separator are taken off the text.
inline std::string_view takeUntil(std::string_view separators, std::string_view& text) {
  const std::string_view piece = text.substr(0, text.find_first_of(separators));
  text.remove_prefix(std::min(piece.size() + 1, text.size()));
  return piece;
}

// Without its line end, which is LF or CR LF.
inline std::string_view takeLine(std::string_view& text) {
  std::string_view line = takeUntil("\n", text);
  if (line.ends_with('\r')) line.remove_suffix(1);
  return line;
}

// A line break in a comment would begin a line of the writer's choice in the file.
inline std::string_view firstLine(std::string_view text) { return takeUntil("\r\n", text); }

// PowerShell writes what a program prints in UTF-16. A bare number, which may begin in the same way, is shorter.
inline void toUtf8IfUtf16(DataBuffer& bytes) {
  constexpr uint32_t kLongestNumber = 66;
  if (bytes.getSize() <= kLongestNumber || !bytes.view().starts_with("\xFF\xFE")) return;
  SecretBytes text;
  bytes.utf16LeToUtf8Db(text);
  bytes.secureClear();
  bytes.append(withoutUtf8Mark(text.view()));
}

}  // namespace tolvane::keytext
