// A message as SMTP wants it: every line ends in CR LF, and one that begins with "." has a second one in front. Without
// that the text of a message could end it, and go on with commands. The result comes in pieces, so that no second copy
// of a large message is needed.
//
//   BodyFilter filter(message);
//   while (const size_t n = filter.read(block, sizeof block)) send(block, n);
#pragma once
#include <cstddef>
#include <string_view>

namespace tolvane {

class BodyFilter {
 public:
  static constexpr size_t kSmallestBlock = 16;

  explicit BodyFilter(std::string_view message) : m_rest(message) {}  // lent
  size_t read(char* out, size_t size);                                // 0: there is no more
  bool isAtEnd() const { return m_rest.empty() && m_lineBegins; }

 private:
  std::string_view m_rest;
  bool m_lineBegins = true;
};

}  // namespace tolvane
