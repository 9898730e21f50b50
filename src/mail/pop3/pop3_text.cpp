#include "mail/pop3/pop3_text.h"

#include <algorithm>
#include <charconv>

#include "core/bytes/data_buffer.h"
#include "core/string/finder.h"
#include "core/string/text_view.h"

namespace tolvane {

using std::string_view;

static string_view nextWord(string_view& line) {
  line = trimmedView(line);
  const string_view word = line.substr(0, line.find_first_of(" \t"));
  line.remove_prefix(word.size());
  return word;
}

bool nextListed(string_view& list, int32_t& number, string_view& word) {
  constexpr int32_t kMaxNumber = 4999999;
  while (!list.empty()) {
    const size_t end = std::min(list.find_first_of("\r\n"), list.size());
    string_view line = list.substr(0, end);
    list.remove_prefix(std::min(end + 1, list.size()));
    const string_view digits = nextWord(line);
    const bool isNumber = std::from_chars(digits.data(), digits.data() + digits.size(), number).ec == std::errc();
    word = nextWord(line);
    if (isNumber && number >= 0 && number <= kMaxNumber && !word.empty()) return true;
  }
  return false;
}

bool readListed(string_view reply, int32_t& number, string_view& word) {
  nextWord(reply);
  return nextListed(reply, number, word);
}

int64_t listedSize(string_view word) {
  int64_t size = -1;
  return std::from_chars(word.data(), word.data() + word.size(), size).ec == std::errc() && size >= 0 ? size : -1;
}

void removeAddedDots(DataBuffer& lines) {
  char* const begin = reinterpret_cast<char*>(lines.getData());
  const string_view text = lines.view();
  size_t from = text.starts_with("..") ? 1 : 0, to = 0;
  while (from < text.size()) {
    const size_t at = findText(text, "\n..", from);
    const size_t end = at == text.npos ? text.size() : at + 2;  // behind the first dot
    if (from != to) std::copy(begin + from, begin + end, begin + to);
    to += end - from;
    from = at == text.npos ? end : end + 1;
  }
  lines.setDataSize(uint32_t(to));
}

}  // namespace tolvane
