// Text as programs write it to a terminal. Any thread may call these.
#pragma once
#include <cstddef>
#include <string_view>

#include "core/string/string_buffer.h"

namespace tolvane {

// How many of the bytes can be read already: without a character or an escape sequence that the end has cut.
size_t sizeOfWholeText(int codePage, std::string_view bytes);

// Colours, titles and whatever else begins with ESC. Text that follows a sequence without an end goes with it.
void removeEscapeSequences(StringBuffer& text);

// "^C" becomes Control-C, for all letters and @ [ \ ] ^ _ ?.
void replaceCarets(StringBuffer& text);

}  // namespace tolvane
