// The names that HTML has for the upper half of Windows-1252, for all who read or write entities.
#pragma once
#include <cstdint>

namespace tolvane::entities {

// The entities of U+00A0 to U+00FF.
inline constexpr const char* kLatinNames[] = {
    "nbsp",   "iexcl",  "cent",   "pound",  "curren", "yen",    "brvbar", "sect",   "uml",    "copy",   "ordf",
    "laquo",  "not",    "shy",    "reg",    "macr",   "deg",    "plusmn", "sup2",   "sup3",   "acute",  "micro",
    "para",   "middot", "cedil",  "sup1",   "ordm",   "raquo",  "frac14", "frac12", "frac34", "iquest", "Agrave",
    "Aacute", "Acirc",  "Atilde", "Auml",   "Aring",  "AElig",  "Ccedil", "Egrave", "Eacute", "Ecirc",  "Euml",
    "Igrave", "Iacute", "Icirc",  "Iuml",   "ETH",    "Ntilde", "Ograve", "Oacute", "Ocirc",  "Otilde", "Ouml",
    "times",  "Oslash", "Ugrave", "Uacute", "Ucirc",  "Uuml",   "Yacute", "THORN",  "szlig",  "agrave", "aacute",
    "acirc",  "atilde", "auml",   "aring",  "aelig",  "ccedil", "egrave", "eacute", "ecirc",  "euml",   "igrave",
    "iacute", "icirc",  "iuml",   "eth",    "ntilde", "ograve", "oacute", "ocirc",  "otilde", "ouml",   "divide",
    "oslash", "ugrave", "uacute", "ucirc",  "uuml",   "yacute", "thorn",  "yuml",
};

// The characters of the Windows-1252 bytes 80 to 9F.
struct WindowsCharacter {
  // The Unicode code point. The five bytes to which Windows-1252 gives no character (81, 8D, 8F,
  // 90, 9D) stand for themselves, so a lookup yields a value for every byte of the range.
  uint16_t character;
  // Null where the table has no name: for those five, and also for U+0192, U+017D and U+017E,
  // which are real characters. Check it before use.
  const char* name;
};
// The position is the byte less 0x80: 0x85 is entry 5, U+2026 "hellip". So the order must stay and
// no gap may be left out. The code points do not ascend, so the way back from character to byte
// needs a search through the entries.
inline constexpr WindowsCharacter kWindows[] = {
    {0x20AC, "euro"},   {0x0081, nullptr},  {0x201A, "sbquo"},  {0x0192, nullptr}, {0x201E, "bdquo"},
    {0x2026, "hellip"}, {0x2020, "dagger"}, {0x2021, "Dagger"}, {0x02C6, "circ"},  {0x2030, "permil"},
    {0x0160, "Scaron"}, {0x2039, "lsaquo"}, {0x0152, "OElig"},  {0x008D, nullptr}, {0x017D, nullptr},
    {0x008F, nullptr},  {0x0090, nullptr},  {0x2018, "lsquo"},  {0x2019, "rsquo"}, {0x201C, "ldquo"},
    {0x201D, "rdquo"},  {0x2022, "bull"},   {0x2013, "ndash"},  {0x2014, "mdash"}, {0x02DC, "tilde"},
    {0x2122, "trade"},  {0x0161, "scaron"}, {0x203A, "rsaquo"}, {0x0153, "oelig"}, {0x009D, nullptr},
    {0x017E, nullptr},  {0x0178, "Yuml"},
};

}  // namespace tolvane::entities
