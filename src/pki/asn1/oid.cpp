#include "pki/asn1/oid.h"

#include "core/bytes/data_buffer.h"
#include "core/string/string_buffer.h"

namespace tolvane {

// Arcs made of a UUID have 128 bits.
using Arc = unsigned __int128;

static void appendArc(Arc arc, StringBuffer& out) {
  char digits[40];
  char* p = digits + sizeof digits;
  do {
    *--p = char('0' + int(arc % 10));
    arc /= 10;
  } while (arc);
  out.appendN(p, size_t(digits + sizeof digits - p));
}

bool oidToText(std::string_view octets, StringBuffer& out, bool relative) {
  if (octets.empty() || (octets.back() & 0x80)) return false;
  const uint32_t start = out.getSize();
  bool first = true;
  Arc arc = 0;
  for (const char c : octets) {
    if (arc >> 121) {
      out.truncateTo(start);
      return false;
    }
    arc = arc << 7 | (c & 0x7F);
    if (c & 0x80) continue;
    if (first && !relative) {
      const unsigned top = arc < 80 ? unsigned(arc) / 40 : 2;
      out.appendChar(char('0' + top));
      arc -= top * 40;
    }
    if (!first || !relative) out.appendChar('.');
    appendArc(arc, out);
    first = false;
    arc = 0;
  }
  return true;
}

static void skipBlanks(std::string_view& text) {
  while (!text.empty() && (text[0] == ' ' || text[0] == '\t')) text.remove_prefix(1);
}

static bool readArc(std::string_view& text, Arc& arc) {
  skipBlanks(text);
  if (!text.empty() && text[0] == '+') text.remove_prefix(1);
  arc = 0;
  size_t digits = 0;
  for (; digits < text.size() && text[digits] >= '0' && text[digits] <= '9'; digits++) {
    if (__builtin_mul_overflow(arc, Arc(10), &arc)) return false;
    if (__builtin_add_overflow(arc, Arc(text[digits] - '0'), &arc)) return false;
  }
  text.remove_prefix(digits);
  return digits > 0;
}

bool oidFromText(std::string_view text, DataBuffer& out) {
  static constexpr std::string_view kSpace = " \t\r\n\v\f";
  static constexpr size_t kMaxOctets = 511;
  const size_t from = text.find_first_not_of(kSpace);
  if (from == text.npos) return false;
  text = text.substr(from, text.find_last_not_of(kSpace) - from + 1);

  char octets[kMaxOctets];
  size_t size = 0;
  const auto append = [&](Arc value) {
    int shift = 0;
    while (value >> shift >= 0x80) shift += 7;
    for (; shift >= 0; shift -= 7) {
      if (size == kMaxOctets) return false;
      octets[size++] = char(unsigned(value >> shift & 0x7F) | (shift ? 0x80 : 0));
    }
    return true;
  };
  Arc first, arc;
  if (!readArc(text, first) || text.empty() || text[0] != '.') return false;
  text.remove_prefix(1);
  if (first > 2 || !readArc(text, arc) || (first < 2 && arc > 39) || arc + 80 < arc || !append(first * 40 + arc))
    return false;
  for (skipBlanks(text); !text.empty(); skipBlanks(text)) {
    if (text[0] != '.') return false;
    text.remove_prefix(1);
    if (!readArc(text, arc) || !append(arc)) return false;
  }
  return out.append(octets, size);
}

}  // namespace tolvane
