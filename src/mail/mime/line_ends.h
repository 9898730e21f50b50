// Lines of mail, which end in CR LF, in LF, in CR, or, where it was converted twice, in CR CR LF. Any thread.
#pragma once
#include <cstddef>
#include <string>
#include <string_view>

namespace tolvane {

class DataBuffer;

// How long the line end is that begins here; 0 when there is none.
size_t lineEndLength(std::string_view text);

// Goes through the lines of a text: `line` comes without its end.
class LineReader {
 public:
  explicit LineReader(std::string_view text) : m_rest(text) {}
  bool next();
  std::string_view line;
  std::string_view rest() const { return m_rest; }  // what is still to come

 private:
  std::string_view m_rest;
};

// Where the line in front of the first empty line ends, or npos. The second one is for lines that end in CR alone.
size_t findBlankLine(std::string_view text);
size_t findBlankCrLine(std::string_view text);

// The line before a message in a mailbox file. "From : a@b.test" is a field.
bool isMailboxLine(std::string_view line);

// What ends a field, for one reader or another. None of it may come into one from outside.
constexpr bool breaksLine(char c) { return c == '\r' || c == '\n' || c == 0; }
std::string withoutLineEnds(std::string_view text);

// Whether a line is longer than servers promise to leave alone.
bool hasLongLine(std::string_view text);

// Whether the text stays as it is for readers that let lines flow. They join one that ends in a blank with the next one,
// but for the mark above a signature, and drop a blank at the start of a line.
bool staysWhenFlowing(std::string_view text);

// Appends the text with CR LF at the end of each line.
bool appendWithCrlf(std::string_view text, DataBuffer& out);

}  // namespace tolvane
