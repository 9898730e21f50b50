/*
 * Turns the references of HTML into UTF-8, and characters into references. Both decoders run
 * through appendDecoding(), which copies what stands between ampersands and asks a callback about
 * each "&": one callback knows names and takes numbers without a semicolon, the other takes closed
 * numbers alone. Decoded output is not read again, so "&amp;lt;" becomes "&lt;".
 */
#include "docs/html_entities.h"

#include <algorithm>
#include <charconv>
#include <unordered_map>

#include "core/cstring.h"
#include "core/entity_names.h"
#include "core/first_of.h"
#include "text/utf.h"

namespace tolvane {

namespace {

// With "&" and ";" this makes eight bytes, the most that decodeName() searches; "&thinsp;" just
// fits.
constexpr size_t kLongestName = 6;
constexpr size_t kMostDigits = 6;
constexpr char32_t kNoBreakSpace = 0xA0, kLastCharacter = 0x10FFFF;

using NameTable = std::unordered_map<std::string_view, char32_t>;

const NameTable& namedCharacters() {
  // Built at the first call and never destroyed, so it can still be used while other static
  // objects are being destroyed.
  static const NameTable& table = *[] {
    auto* names = new NameTable{{"quot", '"'}, {"amp", '&'},  {"lt", '<'},     {"gt", '>'},     {"apos", '\''},
                                {"emsp", ' '}, {"ensp", ' '}, {"thinsp", ' '}, {"Aelig", 0xC6}, {"aElig", 0xE6}};
    char32_t latin = kNoBreakSpace;
    // The names must stand in the order of their characters from 0xA0 on. emplace() keeps an entry
    // that exists, so the ones above win.
    for (const char* name : entities::kLatinNames) names->emplace(name, latin++);
    for (const auto& [character, name] : entities::kWindows) {
      if (name) names->emplace(name, character);
    }
    // The parser passes these on; the decoder of strings knows them.
    for (const char* name : {"nbsp", "brvbar", "hellip", "permil", "Scaron", "scaron"}) names->erase(name);
    return names;
  }();
  return table;
}

void appendCharacter(char32_t c, std::string& out) {
  uint8_t bytes[4];
  out.append(reinterpret_cast<const char*>(bytes), size_t(utf::storeUtf8(bytes, c) - bytes));
}

// "&#" and its digits at the start of a text.
struct Number {
  // The text must begin with "&#". For "&#x41;z" the value is 65, digits is 2 and length is 6.
  explicit Number(std::string_view text) {
    const bool hex = text.size() > 2 && asciiLower(text[2]) == 'x';
    const char* const first = text.data() + 2 + hex;
    const auto [stop, error] = std::from_chars(first, text.end(), value, hex ? 16 : 10);
    digits = size_t(stop - first);
    isClosed = stop != text.end() && *stop == ';';
    length = size_t(stop - text.data()) + isClosed;
    // from_chars() leaves the value at 0 when a number is too large, so the error has to be tested
    // as well.
    isCharacter = error != std::errc::result_out_of_range && value <= kLastCharacter && !utf::isHighSurrogate(value) &&
                  !utf::isLowSurrogate(value);
  }

  uint32_t value = 0;
  size_t digits, length;
  bool isClosed, isCharacter;
};

// `decode` gets the text from an "&" on, appends what that stands for and gives its length; 0 leaves it.
template <class Decode>
void appendDecoding(std::string_view text, std::string& out, Decode decode) {
  for (const char* p = text.begin();;) {
    const char* const ampersand = firstOf<'&'>(p, text.end());
    out.append(p, size_t(ampersand - p));
    if (ampersand == text.end()) return;
    const size_t length = decode(std::string_view(ampersand, text.end()));
    // A callback that gives 0 must have appended nothing, or the "&" would land behind its output.
    if (length == 0) out += '&';
    p = ampersand + std::max<size_t>(length, 1);
  }
}

size_t decodeNumber(std::string_view text, std::string& out) {
  const Number number(text);
  // The value is 0 also when there are no digits, so "&#;" stays as written.
  if (number.value == 0 || !number.isCharacter) return 0;
  // Pages that write &#151; mean the dash of Windows-1252, and browsers show it.
  const bool isWindowsByte = number.value >= 0x80 && number.value < kNoBreakSpace;
  // The table begins at 0x80: 151 is 0x97 and takes the row 0x17, which is 23.
  appendCharacter(isWindowsByte ? entities::kWindows[number.value - 0x80].character : number.value, out);
  return number.length;
}

size_t decodeName(std::string_view text, Nbsp nbsp, std::string& out) {
  const size_t semicolon = text.substr(0, kLongestName + 2).find(';');
  if (semicolon == text.npos) return 0;
  const std::string_view name = text.substr(1, semicolon - 1);
  if (name == "nbsp") {
    if (nbsp == Nbsp::kSpace || nbsp == Nbsp::kCharacter) {
      appendCharacter(nbsp == Nbsp::kSpace ? ' ' : kNoBreakSpace, out);
    } else if (nbsp != Nbsp::kRemoved) {
      return 0;
    }
  } else {
    const auto found = namedCharacters().find(name);
    // After a miss the caller goes on right behind the "&", so in "&a&lt;" the second reference is
    // still decoded.
    if (found == namedCharacters().end()) return 0;
    appendCharacter(found->second, out);
  }
  return semicolon + 1;
}

}  // namespace

void appendDecodedHtml(std::string_view text, Nbsp nbsp, std::string& out) {
  appendDecoding(text, out, [&](std::string_view rest) {
    return rest.starts_with("&#") ? decodeNumber(rest, out) : decodeName(rest, nbsp, out);
  });
}

void appendDecodedNumbers(std::string_view text, std::string& out) {
  appendDecoding(text, out, [&](std::string_view rest) -> size_t {
    if (!rest.starts_with("&#")) return 0;
    const Number number(rest);
    // Leading zeros count as digits: "&#0000065;" has seven and is left as it is.
    if (!number.isClosed || number.digits > kMostDigits || !number.isCharacter) return 0;
    // "&#0;" disappears here, whereas decodeNumber() leaves it standing.
    if (number.value) appendCharacter(number.value, out);
    return number.length;
  });
}

void appendAsReferences(std::string_view text, bool hex, std::string& out) {
  const auto* const end = reinterpret_cast<const uint8_t*>(text.end());
  for (const auto* p = reinterpret_cast<const uint8_t*>(text.begin()); p < end;) {
    uint32_t c = *p;
    // At least one byte is passed each time, so malformed input cannot hold the loop.
    p += std::max(utf::readUtf8(p, end, c), 1);
    if (c < 0x80) {
      // ASCII is copied unescaped, "&" and "<" included; a caller that writes markup has to escape
      // these itself.
      out += char(c);
    } else {
      // Ten places hold the largest uint32_t in decimal, so to_chars() has room for whatever c is.
      char digits[10];
      out.append(hex ? "&#x" : "&#").append(digits, std::to_chars(digits, std::end(digits), c, hex ? 16 : 10).ptr) +=
          ';';
    }
  }
}

}  // namespace tolvane
