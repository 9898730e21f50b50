// Characters in texts of any script: how many there are, which make up words, and which differ in case only. Any thread.
#pragma once
#include <cstdint>
#include <string_view>

namespace tolvane {

class StringBuffer;

std::string_view firstCharacter(std::string_view utf8);  // all of its bytes; empty for an empty text
uint32_t countUtf16Units(std::string_view utf8);         // the length that a script sees

// Letters, marks, digits and "_". No words are told apart in scripts that put no spaces between them.
bool isWordCharacter(uint32_t c);
// Whether such a character begins at p, or ends there.
bool wordGoesOnAt(const char* p, const char* end);
bool wordGoesOnBefore(const char* begin, const char* p);

// The next character of a text, its small letter where that is one UTF-16 unit. A byte that is no UTF-8 stands for
// itself. The texts are equal but for their case when all of these are equal.
uint32_t nextFolded(const char*& p, const char* end);
bool appendFolded(std::string_view text, StringBuffer& out);  // all of them, to be compared as bytes
// Whether the part is in the text, in any case. Not for an empty part.
bool containsFolded(std::string_view text, std::string_view part);

}  // namespace tolvane
