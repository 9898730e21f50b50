// Damages a text for tests that compare two readers: up to two strays in it, and now and then its end is cut off.
#pragma once
#include <span>
#include <string>
#include <string_view>

namespace tolvane {

// below(n) draws a number from 0 to n - 1.
template <class Below>
void damage(std::string& text, std::span<const std::string_view> strays, Below below) {
  for (int count = below(3); count > 0; --count) {
    const size_t at = size_t(below(int(text.size())));
    text.replace(at, size_t(below(3)), strays[size_t(below(int(strays.size())))]);
  }
  if (below(8) == 0) text.resize(size_t(below(int(text.size() + 1))));
}

}  // namespace tolvane
