/*
 * Decodes the character references in UTF-8 text and, the other way round, writes characters as
 * numeric references. The decoders share one scan, appendDecoding, which copies plain text and
 * hands over at each ampersand; a decoder appends the character and returns the length it used up.
 * The scan goes on behind that length, so a result isn't decoded again: "&amp;lt;" becomes "&lt;"
 * and stays so. The name tables are built on first use and not changed or freed afterwards, which
 * lets threads share them.
 */
#include "docs/html/html_entities.h"

#include <algorithm>
#include <charconv>
#include <unordered_map>

#include "core/string/cstring.h"
#include "core/string/entity_names.h"
#include "core/string/first_of.h"
#include "text/utf.h"

namespace tolvane {

namespace {

// Bounds the search for ";" to ten characters, with the "&" and the ";" themselves. A longer name
// added to a table would not be found unless this grows with it.
constexpr size_t kLongestName = std::string_view("thetasym").size();
constexpr size_t kMostDigits = 6;
constexpr char32_t kNoBreakSpace = 0xA0, kLastCharacter = 0x10FFFF;

using NameTable = std::unordered_map<std::string_view, char32_t>;

// The keys are views, so the names must live as long as the program, as literals do. As emplace
// keeps an entry that exists, the names written out here win over the same names in the lists.
const NameTable& namedCharacters() {
  static const NameTable& table = *[] {
    auto* names = new NameTable{{"quot", '"'}, {"amp", '&'},  {"lt", '<'},     {"gt", '>'},     {"apos", '\''},
                                {"emsp", ' '}, {"ensp", ' '}, {"thinsp", ' '}, {"Aelig", 0xC6}, {"aElig", 0xE6}};
    // The place in the list gives the character, so the list must be in order and without gaps:
    // the entry at index 9 gets 0xA9.
    char32_t latin = kNoBreakSpace;
    for (const char* name : entities::kLatinNames) names->emplace(name, latin++);
    for (const auto& [character, name] : entities::kWindows) {
      // An entry without a name still has to stand in the table, because decodeNumber finds
      // entries by their place.
      if (name) names->emplace(name, character);
    }
    names->erase("nbsp");  // has rules of its own
    return names;
  }();
  return table;
}

// What HTML 4 names beyond Windows-1252: Greek letters, arrows and the signs of mathematics.
const NameTable& namedSymbols() {
  // clang-format off
  static const NameTable& table = *new NameTable{
      {"zwnj", 0x200C}, {"zwj", 0x200D}, {"lrm", 0x200E}, {"rlm", 0x200F}, {"fnof", 0x192},
      {"Alpha", 0x391}, {"Beta", 0x392}, {"Gamma", 0x393}, {"Delta", 0x394}, {"Epsilon", 0x395},
      {"Zeta", 0x396}, {"Eta", 0x397}, {"Theta", 0x398}, {"Iota", 0x399}, {"Kappa", 0x39A}, {"Lambda", 0x39B},
      {"Mu", 0x39C}, {"Nu", 0x39D}, {"Xi", 0x39E}, {"Omicron", 0x39F}, {"Pi", 0x3A0}, {"Rho", 0x3A1},
      {"Sigma", 0x3A3}, {"Tau", 0x3A4}, {"Upsilon", 0x3A5}, {"Phi", 0x3A6}, {"Chi", 0x3A7}, {"Psi", 0x3A8},
      {"Omega", 0x3A9}, {"alpha", 0x3B1}, {"beta", 0x3B2}, {"gamma", 0x3B3}, {"delta", 0x3B4}, {"epsilon", 0x3B5},
      {"zeta", 0x3B6}, {"eta", 0x3B7}, {"theta", 0x3B8}, {"iota", 0x3B9}, {"kappa", 0x3BA}, {"lambda", 0x3BB},
      {"mu", 0x3BC}, {"nu", 0x3BD}, {"xi", 0x3BE}, {"omicron", 0x3BF}, {"pi", 0x3C0}, {"rho", 0x3C1},
      {"sigmaf", 0x3C2}, {"sigma", 0x3C3}, {"tau", 0x3C4}, {"upsilon", 0x3C5}, {"phi", 0x3C6}, {"chi", 0x3C7},
      {"psi", 0x3C8}, {"omega", 0x3C9}, {"thetasym", 0x3D1}, {"upsih", 0x3D2}, {"piv", 0x3D6}, {"prime", 0x2032},
      {"Prime", 0x2033}, {"oline", 0x203E}, {"frasl", 0x2044}, {"image", 0x2111}, {"weierp", 0x2118},
      {"real", 0x211C}, {"alefsym", 0x2135}, {"larr", 0x2190}, {"uarr", 0x2191}, {"rarr", 0x2192}, {"darr", 0x2193},
      {"harr", 0x2194}, {"crarr", 0x21B5}, {"lArr", 0x21D0}, {"uArr", 0x21D1}, {"rArr", 0x21D2}, {"dArr", 0x21D3},
      {"hArr", 0x21D4}, {"forall", 0x2200}, {"part", 0x2202}, {"exist", 0x2203}, {"empty", 0x2205}, {"nabla", 0x2207},
      {"isin", 0x2208}, {"notin", 0x2209}, {"ni", 0x220B}, {"prod", 0x220F}, {"sum", 0x2211}, {"minus", 0x2212},
      {"lowast", 0x2217}, {"radic", 0x221A}, {"prop", 0x221D}, {"infin", 0x221E}, {"ang", 0x2220}, {"and", 0x2227},
      {"or", 0x2228}, {"cap", 0x2229}, {"cup", 0x222A}, {"int", 0x222B}, {"there4", 0x2234}, {"sim", 0x223C},
      {"cong", 0x2245}, {"asymp", 0x2248}, {"ne", 0x2260}, {"equiv", 0x2261}, {"le", 0x2264}, {"ge", 0x2265},
      {"sub", 0x2282}, {"sup", 0x2283}, {"nsub", 0x2284}, {"sube", 0x2286}, {"supe", 0x2287}, {"oplus", 0x2295},
      {"otimes", 0x2297}, {"perp", 0x22A5}, {"sdot", 0x22C5}, {"lceil", 0x2308}, {"rceil", 0x2309},
      {"lfloor", 0x230A}, {"rfloor", 0x230B}, {"lang", 0x27E8}, {"rang", 0x27E9}, {"loz", 0x25CA}, {"spades", 0x2660},
      {"clubs", 0x2663}, {"hearts", 0x2665}, {"diams", 0x2666}};
  // clang-format on
  return table;
}

// storeUtf8 returns the place behind the last byte that it wrote, so the difference is the length.
// Callers check beforehand that a number is a character.
void appendCharacter(char32_t c, std::string& out) {
  uint8_t bytes[4];
  out.append(reinterpret_cast<const char*>(bytes), size_t(utf::storeUtf8(bytes, c) - bytes));
}

// "&#" and its digits at the start of a text.
struct Number {
  // The text must begin with "&#", which is skipped unseen. "&#x41;" gives value 65, digits 2 and
  // length 6, with the ";" counted. Without the ";" the length ends behind the last digit.
  explicit Number(std::string_view text) {
    const bool hex = text.size() > 2 && asciiLower(text[2]) == 'x';
    const char* const first = text.data() + 2 + hex;
    const auto [stop, error] = std::from_chars(first, text.end(), value, hex ? 16 : 10);
    digits = size_t(stop - first);
    isClosed = stop != text.end() && *stop == ';';
    length = size_t(stop - text.data()) + isClosed;
    // Surrogates and numbers above 0x10FFFF have no UTF-8 form. A number too big for 32 bits is
    // told by the error alone, because from_chars then leaves the value at 0.
    isCharacter = error != std::errc::result_out_of_range && value <= kLastCharacter && !utf::isHighSurrogate(value) &&
                  !utf::isLowSurrogate(value);
  }

  // Must start at 0: from_chars doesn't set it when there are no digits or too many.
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
    if (length == 0) out += '&';
    // Moves on by at least one, so the loop comes to an end. In "&&lt;" the first "&" is left as
    // text and the scan resumes right behind it, which gives "&<".
    p = ampersand + std::max<size_t>(length, 1);
  }
}

size_t decodeNumber(std::string_view text, std::string& out) {
  const Number number(text);
  // "&#;" and "&#xD800;" stay as written. A missing ";" is no obstacle here: "&#65 b" becomes "A
  // b".
  if (number.digits == 0 || !number.isCharacter) return 0;
  if (number.value == 0) return number.length;  // a NUL is dropped
  // Pages that write &#151; mean the dash of Windows-1252, and browsers show it.
  const bool isWindowsByte = number.value >= 0x80 && number.value < kNoBreakSpace;
  // The table starts at 0x80, so 151 takes the entry at index 23. Numbers from 0xA0 on are the
  // characters themselves.
  appendCharacter(isWindowsByte ? entities::kWindows[number.value - 0x80].character : number.value, out);
  return number.length;
}

size_t decodeName(std::string_view text, Nbsp nbsp, bool withSymbols, std::string& out) {
  const size_t semicolon = text.substr(0, kLongestName + 2).find(';');
  if (semicolon == text.npos) return 0;
  const std::string_view name = text.substr(1, semicolon - 1);
  if (name == "nbsp") {
    // Removal appends nothing but still returns the length of the reference, 6, so it disappears.
    // With a return of 0 it would stay in the text.
    if (nbsp == Nbsp::kSpace || nbsp == Nbsp::kCharacter) {
      appendCharacter(nbsp == Nbsp::kSpace ? ' ' : kNoBreakSpace, out);
    } else if (nbsp != Nbsp::kRemoved) {
      return 0;
    }
  } else {
    // Letters and signs decode whatever withSymbols says; it decides only on names found in the
    // second table. Case counts in both: "Alpha" and "alpha" are different characters.
    auto found = namedCharacters().find(name);
    if (found == namedCharacters().end()) {
      found = namedSymbols().find(name);
      if (!withSymbols || found == namedSymbols().end()) return 0;
    }
    appendCharacter(found->second, out);
  }
  return semicolon + 1;
}

}  // namespace

// The text must not lie in out, whose memory may move as it grows.
void appendDecodedHtml(std::string_view text, Nbsp nbsp, std::string& out, bool withSymbols) {
  appendDecoding(text, out, [&](std::string_view rest) {
    return rest.starts_with("&#") ? decodeNumber(rest, out) : decodeName(rest, nbsp, withSymbols, out);
  });
}

void appendDecodedNumbers(std::string_view text, std::string& out) {
  appendDecoding(text, out, [&](std::string_view rest) -> size_t {
    if (!rest.starts_with("&#")) return 0;
    const Number number(rest);
    // Stricter than decodeNumber: "&#65" without its ";" and "&#0000065;" with seven digits stay.
    // There is no detour by Windows-1252 either, so &#151; gives U+0097.
    if (!number.isClosed || number.digits > kMostDigits || !number.isCharacter) return 0;
    if (number.value) appendCharacter(number.value, out);
    return number.length;
  });
}

// Only the second table is asked, so "&amp;", "&eacute;" and numeric references stay as they are.
void appendDecodedSymbols(std::string_view text, std::string& out) {
  appendDecoding(text, out, [&](std::string_view rest) -> size_t {
    const size_t semicolon = rest.substr(0, kLongestName + 2).find(';');
    if (semicolon == rest.npos) return 0;
    const auto found = namedSymbols().find(rest.substr(1, semicolon - 1));
    if (found == namedSymbols().end()) return 0;
    appendCharacter(found->second, out);
    return semicolon + 1;
  });
}

void appendAsReferences(std::string_view text, bool hex, std::string& out) {
  const auto* const end = reinterpret_cast<const uint8_t*>(text.end());
  for (const auto* p = reinterpret_cast<const uint8_t*>(text.begin()); p < end;) {
    uint32_t c = *p;
    // At least one byte is passed, so that bytes which aren't UTF-8 can't hold up the loop.
    p += std::max(utf::readUtf8(p, end, c), 1);
    if (c < 0x80) {
      out += char(c);
    } else {
      // Ten characters hold any 32-bit number in decimal, so to_chars can't run out of room. An
      // "é" gives "&#233;", or "&#xe9;" in hex.
      char digits[10];
      out.append(hex ? "&#x" : "&#").append(digits, std::to_chars(digits, std::end(digits), c, hex ? 16 : 10).ptr) +=
          ';';
    }
  }
}

}  // namespace tolvane
