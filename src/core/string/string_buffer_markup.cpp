// Entities of HTML and XML, of texts in UTF-8 and in Windows-1252.
#include <string.h>

#include "core/string/cstring.h"
#include "core/string/entity_names.h"
#include "core/string/string_buffer.h"

namespace tolvane {

namespace {

using entities::kLatinNames;
using entities::kWindows;

// What lies between "&" and ";", or nothing. No entity here is longer than 8 bytes.
std::string_view entityAt(std::string_view text) {
  const size_t end = text.substr(0, 10).find(';');
  return end == std::string_view::npos ? std::string_view() : text.substr(1, end - 1);
}

// The byte of an entity in Windows-1252, or 0.
uint8_t ansiOfEntity(std::string_view entity) {
  if (entity.empty()) return 0;
  static constexpr struct {
    const char* name;
    char byte;
  } kBasic[] = {{"amp", '&'}, {"lt", '<'}, {"gt", '>'}, {"nbsp", ' '}, {"#x20AC", char(0x80)}};
  static constexpr struct {
    const char* name;
    int character;
  } kSpaces[] = {{"ensp", 8194}, {"emsp", 8195}, {"thinsp", 8201}, {"zwnj", 8204},
                 {"zwj", 8205},  {"lrm", 8206},  {"rlm", 8207}};
  for (auto& row : kBasic) {
    if (entity == row.name) return uint8_t(row.byte);
  }
  int number = 0;
  if (entity.size() > 1 && entity[0] == '#') {
    for (char c : entity.substr(1)) {
      if (!isAsciiDigit(c)) return 0;
      number = number * 10 + c - '0';
    }
  }
  for (auto& row : kSpaces) {
    if (number == row.character || entity == row.name) return ' ';
  }
  for (int i = 0; i < 32; ++i) {
    if (kWindows[i].name && (number == kWindows[i].character || entity == kWindows[i].name)) return uint8_t(0x80 + i);
  }
  for (int i = 1; i < 96; ++i) {
    if (entity == kLatinNames[i]) return uint8_t(0xA0 + i);
  }
  return 0;
}

bool appendAnsi(uint8_t byte, bool utf8, StringBuffer& out) {
  if (!utf8 || byte < 0x80) return out.appendChar(char(byte));
  const uint32_t c = byte < 0xA0 ? kWindows[byte - 0x80].character : byte;
  if (c < 0x800) return out.appendChar2(char(0xC0 | c >> 6), char(0x80 | (c & 0x3F)));
  return out.appendChar3(char(0xE0 | c >> 12), char(0x80 | (c >> 6 & 0x3F)), char(0x80 | (c & 0x3F)));
}

// The number of a reference such as &#233; or &#xE9;, with the byte that follows its digits. 0 when it is none or not
// the number of a byte.
size_t numberAt(std::string_view text, bool hex, uint8_t& byte) {
  const size_t digits = hex ? 3 : 2;
  if (text.size() <= digits || text[1] != '#' || (hex && text[2] != 'x')) return 0;
  uint32_t value = 0;
  size_t i = digits;
  for (; i < text.size(); ++i) {
    const int digit = hexDigitValue(text[i]);
    if (digit < 0 || (!hex && digit > 9)) break;
    value = value > 255 ? value : value * (hex ? 16 : 10) + uint32_t(digit);
  }
  if (value < 1 || value > 255) return 0;
  byte = uint8_t(value);
  return i < text.size() ? i + 1 : i;
}

// As find_first_of, at many bytes a step. A NUL has to follow the text.
size_t findAnyOf(std::string_view text, const char* set, size_t from) {
  for (; from < text.size(); ++from) {
    from += strcspn(text.data() + from, set);
    if (text.data()[from] != 0) return from;
  }
  return text.npos;
}

const char* escapeOf(char c) { return c == '&' ? "&amp;" : c == '<' ? "&lt;" : c == '>' ? "&gt;" : "&quot;"; }

}  // namespace

// Walks over the bytes of a set. replace() appends something else and says how many bytes that stands for, or 0 to keep
// the byte. Returns the number of replacements, 0 when memory runs out.
template <class Replace>
uint32_t StringBuffer::rewrite(size_t start, const char* set, Replace replace) {
  const std::string_view text = view();
  size_t at = findAnyOf(text, set, start), done = 0;
  if (at == std::string_view::npos) return 0;
  StringBuffer result;
  result.setSecureFlag(m_secure);
  if (!result.ensureCapacity(text.size())) return 0;
  uint32_t count = 0;
  for (; at != std::string_view::npos; at = findAnyOf(text, set, at)) {
    if (!result.append(text.substr(done, at - done))) return 0;
    const size_t n = replace(text.substr(at), result);
    count += n != 0;
    done = at + n;
    at += n ? n : 1;
  }
  if (!count || !result.append(text.substr(done))) return 0;
  takeSb(result);
  return count;
}

// ---- Decoding ----

void StringBuffer::decodeHtmlEntities(bool utf8) {
  // Twice, so that &amp;lt; becomes "<". The second pass knows all names.
  rewrite(0, "&", [](std::string_view text, StringBuffer& out) -> size_t {
    const std::string_view entity = entityAt(text);
    const char c = entity == "quot" ? '"' : entity == "apos" ? '\'' : entity == "amp" ? '&' : 0;
    return c && out.appendChar(c) ? entity.size() + 2 : 0;
  });
  rewrite(0, "&", [=](std::string_view text, StringBuffer& out) -> size_t {
    const std::string_view entity = entityAt(text);
    const uint8_t byte = ansiOfEntity(entity);
    return byte && appendAnsi(byte, utf8, out) ? entity.size() + 2 : 0;
  });
  for (bool hex : {true, false}) {
    rewrite(0, "&", [=](std::string_view text, StringBuffer& out) -> size_t {
      uint8_t byte;
      const size_t n = numberAt(text, hex, byte);
      return n && appendAnsi(byte, utf8, out) ? n : 0;
    });
  }
}

void StringBuffer::decodeHtmlEntitiesUtf8() { decodeHtmlEntities(true); }

uint32_t StringBuffer::decodeLtGtAmp() {
  if (!containsChar('&')) return 0;
  return replaceAllOccurrences("&lt;", "<") + replaceAllOccurrences("&gt;", ">") + replaceAllOccurrences("&amp;", "&");
}

// ---- Encoding ----

void StringBuffer::escapeXmlChars() {
  rewrite(0, "&<>\"", [](std::string_view text, StringBuffer& out) { return size_t(out.append(escapeOf(text[0]))); });
}

bool StringBuffer::escapeMarkupFrom(uint32_t start) {
  if (findAnyOf(view(), "&<>", start) == std::string_view::npos) return true;
  return rewrite(start, "&<>",
                 [](std::string_view text, StringBuffer& out) { return size_t(out.append(escapeOf(text[0]))); }) != 0;
}

uint32_t StringBuffer::escapeMarkupKeepEntities() {
  return rewrite(0, "&<>", [](std::string_view text, StringBuffer& out) -> size_t {
    if (text[0] == '&' && text.substr(1, 1) == "#") return 0;
    if (text[0] == '&') {
      const std::string_view entity = entityAt(text);
      for (const char* name : {"amp", "lt", "gt", "quot", "apos", "bull", "OElig", "oelig", "Yuml"}) {
        if (entity == name) return 0;
      }
      for (const char* name : kLatinNames) {
        if (entity != name) continue;
        // These six are escaped like any other text.
        for (const char* escaped : {"brvbar", "laquo", "macr", "Ntilde", "times", "divide"}) {
          if (entity == escaped) return size_t(out.append("&amp;"));
        }
        return 0;
      }
    }
    return size_t(out.append(escapeOf(text[0])));
  });
}

void StringBuffer::encodeHtmlEntitiesAnsi() {
  StringBuffer result;
  result.setSecureFlag(m_secure);
  if (!result.ensureCapacity(m_length)) return;
  for (char c : view()) {
    const uint8_t b = uint8_t(c);
    const char* name = b == '\''  ? "apos"
                       : b < 0x80 ? nullptr
                       : b < 0xA0 ? kWindows[b - 0x80].name
                                  : kLatinNames[b - 0xA0];
    bool ok;
    if (c == '&' || c == '<' || c == '>' || c == '"') {
      ok = result.append(escapeOf(c));
    } else if (name && b != 0xA0) {
      ok = result.append3("&", name, ";");
    } else {
      ok = result.appendChar(c);
    }
    if (!ok) return;
  }
  takeSb(result);
}

}  // namespace tolvane
