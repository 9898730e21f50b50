// The character references of HTML. What is no known reference stays as it is written. Safe from any thread.
#pragma once
#include <cstdint>
#include <string>
#include <string_view>

namespace tolvane {

// What becomes of "&nbsp;". The numbers are those of the Nbsp property; every other one keeps it.
enum class Nbsp : int32_t { kSpace = 0, kCharacter = 1, kRemoved = 2, kKept = 3 };

// Appends a page's UTF-8 text with its named and numeric references decoded, each once. A number needs no ";".
void appendDecodedHtml(std::string_view text, Nbsp nbsp, std::string& out, bool withSymbols = true);

// Appends the text with its numeric references decoded: those of at most six digits that end with ";".
void appendDecodedNumbers(std::string_view text, std::string& out);

// Appends the text with the names decoded of symbols and Greek letters, such as "&alpha;", "&rarr;" and "&le;".
void appendDecodedSymbols(std::string_view text, std::string& out);

// Appends the UTF-8 text with every character beyond ASCII as a numeric reference.
void appendAsReferences(std::string_view text, bool hex, std::string& out);

}  // namespace tolvane
