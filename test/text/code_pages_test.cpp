#include "text/code_pages.h"

#include <gtest/gtest.h>
#include <iconv.h>

#include <sstream>
#include <string>

using namespace tolvane;

namespace {

// The character that the system's converter sees in a code; 0 when it is none, or several.
uint16_t systemDecodes(iconv_t converter, uint32_t code) {
  char bytes[2] = {char(code >> 8), char(code)}, out[8];
  char *in = code < 256 ? bytes + 1 : bytes, *to = out;
  size_t inLeft = code < 256 ? 1 : 2, outLeft = sizeof out;
  iconv(converter, nullptr, nullptr, nullptr, nullptr);
  const bool whole = iconv(converter, &in, &inLeft, &to, &outLeft) == 0;
  iconv(converter, nullptr, nullptr, &to, &outLeft);  // what waited for a combining character
  return whole && outLeft == sizeof out - 2 ? uint16_t(uint8_t(out[0]) | uint8_t(out[1]) << 8) : 0;
}

}  // namespace

// Code page, its name in the system's converter, and how many codes differ: the euro sign at 0x80, user-defined
// characters, codes that two characters share, and places where the vendors disagree.
constexpr char kPages[] =
    "37 IBM037 0 437 CP437 0 500 IBM500 0 737 CP737 0 775 CP775 0 850 CP850 0 852 CP852 0 855 CP855 0 "
    "857 CP857 3 858 CP858 0 860 CP860 0 861 CP861 0 862 CP862 0 863 CP863 0 864 CP864 7 865 CP865 0 "
    "866 CP866 0 869 CP869 9 870 IBM870 1 874 CP874 31 875 CP875 3 932 CP932 0 936 CP936 2149 "
    "949 CP949 188 950 BIG5 5809 1026 IBM1026 2 1047 IBM1047 0 1140 IBM1140 0 1141 IBM1141 0 1142 IBM1142 0 "
    "1143 IBM1143 0 1144 IBM1144 0 1145 IBM1145 0 1146 IBM1146 0 1147 IBM1147 0 1148 IBM1148 0 "
    "1149 IBM1149 0 1250 CP1250 0 1251 CP1251 0 1252 CP1252 0 1253 CP1253 0 1254 CP1254 0 1255 CP1255 0 "
    "1256 CP1256 0 1257 CP1257 0 1258 CP1258 0 1361 JOHAB 300 10000 MACINTOSH 3 10007 MAC-CYRILLIC 2 "
    "10029 MAC-CENTRALEUROPE 0 20106 DIN_66003 0 20107 SEN_850200_B 4 20108 NS_4551-1 2 20127 ASCII 0 "
    "20273 IBM273 0 20277 IBM277 0 20278 IBM278 2 20280 IBM280 0 20284 IBM284 0 20285 IBM285 1 "
    "20290 IBM290 98 20297 IBM297 0 20420 IBM420 1 20423 IBM423 6 20424 IBM424 2 20866 KOI8-R 0 "
    "20871 IBM871 2 20880 IBM880 11 20905 IBM905 4 21025 IBM1025 0 21866 KOI8-U 2 28591 ISO-8859-1 32 "
    "28592 ISO-8859-2 1 28593 ISO-8859-3 1 28594 ISO-8859-4 1 28595 ISO-8859-5 1 28596 ISO-8859-6 1 "
    "28597 ISO-8859-7 1 28598 ISO-8859-8 1 28599 ISO-8859-9 1 28603 ISO-8859-13 0 28605 ISO-8859-15 0 "
    "38598 ISO-8859-8 0 51932 EUC-JP-MS 1990 51949 EUC-KR 189 ";

TEST(CodePages, AgreeWithTheSystem) {
  std::istringstream pages(kPages);
  uint32_t codePage;
  std::string name;
  int expected;
  while (pages >> codePage >> name >> expected) {
    const CodePageTable* const table = codePageTable(codePage);
    ASSERT_TRUE(table) << codePage;
    const iconv_t converter = iconv_open("UTF-16LE", name.c_str());
    ASSERT_NE(converter, iconv_t(-1)) << name;
    int differences = 0;
    for (uint32_t code = 1; code < (table->multiByte ? 65536u : 256u); code++) {
      if (table->multiByte && code >= 0x80 && code < 0x8000) continue;
      const uint16_t unit = table->decode[code];
      differences += unit != systemDecodes(converter, code);
      // What a character is encoded as has to mean that character.
      const uint16_t bytes = table->encode[unit];
      EXPECT_EQ(table->decode[bytes < 256 ? bytes : __builtin_bswap16(bytes)], unit) << codePage << " " << code;
    }
    iconv_close(converter);
    EXPECT_EQ(differences, expected) << codePage;
  }
}
