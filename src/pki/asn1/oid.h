// Object identifiers: as dotted text ("2.5.4.3") and as the content octets of an OBJECT IDENTIFIER.
//
// Code that looks for a known identifier compares octets, and lets the compiler make them:
//
//   static constexpr OidBytes kCommonName("2.5.4.3");
//   if (item.content == kCommonName) ...
#pragma once
#include <cstdint>
#include <string_view>

namespace tolvane {

class DataBuffer;
class StringBuffer;

// Octets to text, which is appended. False, and nothing appended, for octets that are no identifier. `relative` octets
// have no first pair of arcs.
bool oidToText(std::string_view octets, StringBuffer& out, bool relative = false);
// Text to octets, which are appended. White space around the text and before an arc is skipped.
bool oidFromText(std::string_view text, DataBuffer& out);

class OidBytes {
 public:
  consteval OidBytes(const char* text) {  // NOLINT: a text stands for its identifier
    uint64_t arc = 0, first = 0;
    int index = 0;
    for (const char* p = text;; p++) {
      if (*p >= '0' && *p <= '9') {
        arc = arc * 10 + uint64_t(*p - '0');
        continue;
      }
      if (index == 0) {
        first = arc;
      } else {
        append(index == 1 ? first * 40 + arc : arc);
      }
      arc = 0;
      index++;
      if (!*p) break;
    }
  }
  constexpr operator std::string_view() const { return {m_bytes, m_size}; }
  friend constexpr bool operator==(std::string_view octets, const OidBytes& oid) {
    return octets == std::string_view(oid);
  }

 private:
  constexpr void append(uint64_t value) {
    int shift = 0;
    while (value >> shift >= 0x80) shift += 7;
    for (; shift >= 0; shift -= 7) m_bytes[m_size++] = char((value >> shift & 0x7F) | (shift ? 0x80 : 0));
  }
  char m_bytes[23] = {};
  uint8_t m_size = 0;
};

}  // namespace tolvane
