// Small changes to texts in which an address is sought.
#pragma once
#include <string>
#include <string_view>

#include "core/string/finder.h"
#include "core/string/replace.h"
#include "core/string/text_view.h"

namespace tolvane {

inline bool has(std::string_view text, std::string_view part) { return findText(text, part) != text.npos; }
inline bool hasNoCase(std::string_view text, std::string_view part) { return findNoCase(text, part) != text.npos; }

inline void removeAll(std::string& text, std::string_view set) {
  std::erase_if(text, [set](char c) { return set.find(c) != set.npos; });
}
inline void removeFirst(std::string& text, std::string_view part) {
  if (const size_t i = text.find(part); i != text.npos) text.erase(i, part.size());
}
inline std::string trimmed(std::string_view text) { return std::string(trimmedView(text)); }

// A sign that some programs write in the place of "@", and one for "_".
inline void undoUtf7(std::string& address) {
  replaceAll(address, "+AEA-", "@");
  replaceAll(address, "+AF8-", "_");
}

}  // namespace tolvane
