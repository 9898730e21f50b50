// What a conversion between text and bytes has kept. Whoever calls one has to look: a text without some of its letters
// is another text, and a key that did not decode is no key.
//
//   if (const Kept kept = text.getConverted(charset, bytes); !kept) return refuse(kept, charset, log);
#pragma once
#include <concepts>
#include <cstdint>

namespace tolvane {

class [[nodiscard]] Kept {
 public:
  constexpr Kept(std::same_as<bool> auto all) : m_lost(all ? 0 : kUnknown) {}
  // All but what the charset lacks; this is the first such character.
  static constexpr Kept allBut(char32_t character) {
    Kept kept(false);
    kept.m_lost = character;
    return kept;
  }

  constexpr operator bool() const { return m_lost == 0; }
  constexpr char32_t firstLost() const { return m_lost == kUnknown ? 0 : m_lost; }  // 0 when none is known
  constexpr void anyway() const {}  // here a loss does no harm

 private:
  static constexpr uint32_t kUnknown = UINT32_MAX;  // no such charset, no memory, or nothing that could be decoded
  uint32_t m_lost;
};

}  // namespace tolvane
