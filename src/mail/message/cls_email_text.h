// What the sources of ClsEmail do with the texts that they are given.
#pragma once
#include <string>

#include "core/string/text_view.h"
#include "core/string/xstring.h"

namespace tolvane {

inline std::string trimmed(const XString& text) { return std::string(trimmedView(text.view())); }

}  // namespace tolvane
