// The charset that a text names is not always the one it is in.
#pragma once
#include <cstdint>
#include <string_view>

namespace tolvane {

class DataBuffer;
class LogBase;

// True when the text has letters above 7F and none of them is UTF-8: many writers call a text UTF-8 that is in Latin-1.
bool isFalselyUtf8(std::string_view bytes);

// The code page to name for bytes that were converted to the given one. Curly quotes and their like come out as the
// bytes of Windows, which are control characters to whoever reads Latin-1 by the letter.
uint32_t labelFor(uint32_t codePage, std::string_view bytes);

// From UTF-8 to the charset that a text shall be sent in; the code page becomes the one to name. False when the charset
// lacks a character. What Windows has added to the charsets of East Asia counts as missing: readers that know these by
// their standards show something else in its place.
bool convertForMail(std::string_view utf8, uint32_t& codePage, DataBuffer& out, LogBase& log);

// The name of a charset as others know it; `name` is ours.
const char* labelOf(uint32_t codePage, const char* name);

}  // namespace tolvane
