// What a POP3 server sends: lists, and the lines of a message.
#include <cstdlib>

#include "core/bytes/data_buffer.h"
#include "fuzz.h"
#include "mail/pop3/pop3_text.h"

using namespace tolvane;

FUZZ(pop3_list, const uint8_t* data, size_t size) {
  std::string_view list(reinterpret_cast<const char*>(data), size), word;
  int32_t number;
  readListed(list, number, word);
  while (nextListed(list, number, word)) {
    // A listed word must be one unbroken, non-empty word with a number that is not negative. As
    // its size, -1 is the lowest value allowed.
    if (number < 0 || word.empty() || word.find_first_of(" \t\r\n") != word.npos || listedSize(word) < -1) abort();
  }
}

FUZZ(pop3_message, const uint8_t* data, size_t size) {
  DataBuffer lines;
  lines.append(data, size);
  std::string expected;
  for (size_t i = 0; i < size; ++i) {
    // A dot is dropped if it starts a line and another dot follows: "..a" becomes ".a", and "..."
    // becomes "..". A single dot at the very end stays, as nothing follows it.
    const bool isAdded = data[i] == '.' && (i == 0 || data[i - 1] == '\n') && i + 1 < size && data[i + 1] == '.';
    if (!isAdded) expected += char(data[i]);
  }
  removeAddedDots(lines);
  // The simple loop above is the measure for the in-place removal.
  if (lines.view() != expected) abort();
}
