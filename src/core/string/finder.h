// Searching in texts. Any thread.
#pragma once
#include <string_view>

#include "core/bytes/simd.h"
#include "core/string/cstring.h"

namespace tolvane {

// As std::string_view::find, which takes quadratic time for some long parts.
inline size_t findText(std::string_view text, std::string_view part, size_t from = 0) {
  if (from > text.size()) return text.npos;
  if (part.empty()) return from;
  const void* found = findBytesIn(text.data() + from, text.size() - from, part.data(), part.size());
  return found ? size_t(static_cast<const char*>(found) - text.data()) : text.npos;
}

// From this length on, texts can be made up that fit nearly everywhere and take too long to refuse.
constexpr size_t kLongNeedle = 64;

// Looks for one short text again and again, 16 places at a step: the rest is compared only where the first and the last
// byte fit.
template <bool kNoCase>
class Finder {
 public:
  explicit Finder(std::string_view needle)
      : m_needle(needle), m_first(needle.front()), m_last(needle.back()) {}  // not empty

  const char* operator()(const char* p, const char* end) const {  // null when absent
    const ptrdiff_t toLast = ptrdiff_t(m_needle.size()) - 1;
    for (; end - p >= toLast + 16; p += 16) {
      for (auto fits = unsigned(_mm_movemask_epi8(m_first.in(p)&m_last.in(p + toLast))); fits; fits &= fits - 1) {
        if (const char* at = p + __builtin_ctz(fits); isAt(at)) return at;
      }
    }
    for (; end - p > toLast; ++p) {
      if (isAt(p)) return p;
    }
    return nullptr;
  }

 private:
  struct Byte {
    explicit Byte(char c)
        : caseBit(_mm_set1_epi8(kNoCase && isAsciiAlpha(c) ? 'a' - 'A' : 0)), wanted(_mm_set1_epi8(c) | caseBit) {}
    __m128i in(const char* p) const {
      const __m128i bytes = _mm_loadu_si128(reinterpret_cast<const __m128i*>(p));
      return _mm_cmpeq_epi8(kNoCase ? bytes | caseBit : bytes, wanted);
    }
    __m128i caseBit, wanted;
  };

  bool isAt(const char* p) const {
    for (const char c : m_needle) {
      if (kNoCase ? asciiLower(*p) != asciiLower(c) : *p != c) return false;
      ++p;
    }
    return true;
  }

  std::string_view m_needle;
  Byte m_first, m_last;
};

}  // namespace tolvane
