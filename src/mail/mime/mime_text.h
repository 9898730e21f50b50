// A message as a text for scripts. Its bytes come back from it, whatever charsets it has: what scripts fetch as text and
// hand on is the message that it was.
//
// The letters of a part are read in the charset that its header names. Where that would lose something, a byte above 7F
// becomes a character from U+EF80 on, which means nothing to anybody else. Any thread.
#pragma once
#include <string_view>

namespace tolvane {

class DataBuffer;
class XString;

bool mimeToText(DataBuffer& mime, XString& out);  // takes the bytes; replaces what out holds
bool standsForBytes(std::string_view text);       // holds such characters
// Replaces what out holds. Text that a script has written itself leaves in the charset that it names; a part with letters
// which that lacks becomes UTF-8, and says so.
bool textToMime(std::string_view text, DataBuffer& out);

}  // namespace tolvane
