// Strings and buffers beside std::string.
#include <string>

#include "bench.h"
#include "core/bytes/data_buffer.h"
#include "core/string/cstring.h"
#include "core/string/string_buffer.h"

using namespace tolvane;

// Compares building, replacing and searching of texts with what the standard library offers. The
// building tests start from an empty object in each turn, so growing and freeing are part of the
// time. The replacing tests instead keep one text per side and change it there and back, which
// leaves it as it was for the next turn. The searches use a separate copy that is never changed.
int main() {
  bench::compare(
      "short texts / std::string", 0,
      [] {
        StringBuffer sb;
        sb.append("Content-Type: ");
        sb.append("text/plain");
        sb.append("\r\n");
        bench::keep(sb);
      },
      [] {
        std::string s;
        s.append("Content-Type: ");
        s.append("text/plain");
        s.append("\r\n");
        bench::keep(s);
      });
  const std::pair<const char*, size_t> sizes[] = {{"10 KB", 10000}, {"1 MB", 1000000}, {"100 MB", 100000000}};
  for (const auto& size : sizes) {
    const size_t total = size.second;
    char name[60];
    snprintf(name, sizeof name, "words, %s / std::string", size.first);
    bench::compare(
        name, double(total),
        [=] {
          StringBuffer sb;
          // The literal is ten bytes long and the totals are multiples of ten, so exactly total
          // bytes are written.
          for (size_t n = 0; n < total; n += 10) sb.append("ten bytes ");
          bench::keep(sb);
        },
        [=] {
          std::string s;
          for (size_t n = 0; n < total; n += 10) s.append("ten bytes ");
          bench::keep(s);
        });
    snprintf(name, sizeof name, "single bytes, %s / std::string", size.first);
    bench::compare(
        name, double(total),
        [=] {
          DataBuffer db;
          // The cast keeps the low eight bits, so the values run from 0 to 255 and start again.
          for (size_t n = 0; n < total; ++n) db.appendChar(uint8_t(n));
          bench::keep(db);
        },
        [=] {
          std::string s;
          for (size_t n = 0; n < total; ++n) s.push_back(char(n));
          bench::keep(s);
        });
    snprintf(name, sizeof name, "blocks, %s / std::string", size.first);
    char block[1400] = {};
    bench::compare(
        name, double(total),
        [&] {
          DataBuffer db;
          // The last block may go past total: for 10000 bytes, 8 blocks make 11200. Both sides
          // write the same amount.
          for (size_t n = 0; n < total; n += sizeof block) db.append(block, sizeof block);
          bench::keep(db);
        },
        [&] {
          std::string s;
          for (size_t n = 0; n < total; n += sizeof block) s.append(block, sizeof block);
          bench::keep(s);
        });
  }

  std::string text;
  while (text.size() < 1000000) text += "The quick brown fox jumps over the lazy dog. ";
  const StringBuffer sb(text);
  // There and back, so that both sides change a text that they keep.
  StringBuffer ours(text);
  std::string theirs(text);
  // Copies the pieces between the matches into a new string. In the first sentence fox is found at
  // 16, so 16 bytes and the new word are appended and from becomes 19. Text put in is not searched
  // again. find must not be empty, or from would stand still.
  const auto replaceAll = [&theirs](std::string_view find, std::string_view with) {
    std::string out;
    out.reserve(theirs.size());
    size_t from = 0;
    for (size_t at; (at = theirs.find(find, from)) != theirs.npos; from = at + find.size())
      out.append(theirs, from, at - from).append(with);
    // Adds what follows the last match; without a match, from is 0 and this is the whole text.
    theirs = std::move(out.append(theirs, from));
  };
  // Counted twice, as each turn goes through the text two times.
  bench::compare(
      "replacing / std::string", 2.0 * double(text.size()),
      [&] {
        ours.replaceAllOccurrences("fox", "badger");
        ours.replaceAllOccurrences("badger", "fox");
      },
      [&] {
        replaceAll("fox", "badger");
        replaceAll("badger", "fox");
      });
  // The text has a lazy dog but no cat, so neither side can stop before the end.
  bench::compare(
      "search without case / strcasestr", double(text.size()),
      [&] { bench::keep(sb.containsSubstringNoCase("LAZY CAT")); },
      [&] { bench::keep(strcasestr(text.c_str(), "LAZY CAT")); });
}
