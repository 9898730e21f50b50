/*
 * Turns four-byte codes into characters and back by arithmetic over a sorted table of runs.
 * Reading searches kRuns by code and writing searches it by character, which works because both
 * columns ascend. From kFirstBeyond on, codes and characters go in step without a table.
 * readGb18030Code and writeGb18030Code put the exceptions of GB 18030 on top, and these two must
 * stay each other's inverse; readFourByteCode knows nothing of the exceptions.
 */
#include "text/gb18030.h"

#include <algorithm>
#include <iterator>

namespace tolvane {

namespace {

// The codes count through the characters below U+10000 that have no shorter code. A run goes on up to the next one.
struct Run {
  // The first code of a run and its character. {0, 0x80} before {36, 0xA5} means that codes 0 to
  // 35 are U+0080 to U+00A3, and that U+00A4 is left out.
  uint16_t code, character;
};
// clang-format off
constexpr Run kRuns[] = {
    {0, 0x80}, {36, 0xA5}, {38, 0xA9}, {45, 0xB2}, {50, 0xB8}, {81, 0xD8}, {89, 0xE2}, {95, 0xEB}, {96, 0xEE},
    {100, 0xF4}, {103, 0xF8}, {104, 0xFB}, {105, 0xFD}, {109, 0x102}, {126, 0x114}, {133, 0x11C}, {148, 0x12C},
    {172, 0x145}, {175, 0x149}, {179, 0x14E}, {208, 0x16C}, {306, 0x1CF}, {307, 0x1D1}, {308, 0x1D3}, {309, 0x1D5},
    {310, 0x1D7}, {311, 0x1D9}, {312, 0x1DB}, {313, 0x1DD}, {341, 0x1FA}, {428, 0x252}, {443, 0x262}, {544, 0x2C8},
    {545, 0x2CC}, {558, 0x2DA}, {741, 0x3A2}, {742, 0x3AA}, {749, 0x3C2}, {750, 0x3CA}, {805, 0x402}, {819, 0x450},
    {820, 0x452}, {7922, 0x2011}, {7924, 0x2017}, {7925, 0x201A}, {7927, 0x201E}, {7934, 0x2027}, {7943, 0x2031},
    {7944, 0x2034}, {7945, 0x2036}, {7950, 0x203C}, {8062, 0x20AD}, {8148, 0x2104}, {8149, 0x2106}, {8152, 0x210A},
    {8164, 0x2117}, {8174, 0x2122}, {8236, 0x216C}, {8240, 0x217A}, {8262, 0x2194}, {8264, 0x219A}, {8374, 0x2209},
    {8380, 0x2210}, {8381, 0x2212}, {8384, 0x2216}, {8388, 0x221B}, {8390, 0x2221}, {8392, 0x2224}, {8393, 0x2226},
    {8394, 0x222C}, {8396, 0x222F}, {8401, 0x2238}, {8406, 0x223E}, {8416, 0x2249}, {8419, 0x224D}, {8424, 0x2253},
    {8437, 0x2262}, {8439, 0x2268}, {8445, 0x2270}, {8482, 0x2296}, {8485, 0x229A}, {8496, 0x22A6}, {8521, 0x22C0},
    {8603, 0x2313}, {8936, 0x246A}, {8946, 0x249C}, {9046, 0x254C}, {9050, 0x2574}, {9063, 0x2590}, {9066, 0x2596},
    {9076, 0x25A2}, {9092, 0x25B4}, {9100, 0x25BE}, {9108, 0x25C8}, {9111, 0x25CC}, {9113, 0x25D0}, {9131, 0x25E6},
    {9162, 0x2607}, {9164, 0x260A}, {9218, 0x2641}, {9219, 0x2643}, {11329, 0x2E82}, {11331, 0x2E85}, {11334, 0x2E89},
    {11336, 0x2E8D}, {11346, 0x2E98}, {11361, 0x2EA8}, {11363, 0x2EAB}, {11366, 0x2EAF}, {11370, 0x2EB4},
    {11372, 0x2EB8}, {11375, 0x2EBC}, {11389, 0x2ECB}, {11682, 0x2FFC}, {11686, 0x3004}, {11687, 0x3018},
    {11692, 0x301F}, {11694, 0x302A}, {11714, 0x303F}, {11716, 0x3094}, {11723, 0x309F}, {11725, 0x30F7},
    {11730, 0x30FF}, {11736, 0x312A}, {11982, 0x322A}, {11989, 0x3232}, {12102, 0x32A4}, {12336, 0x3390},
    {12348, 0x339F}, {12350, 0x33A2}, {12384, 0x33C5}, {12393, 0x33CF}, {12395, 0x33D3}, {12397, 0x33D6},
    {12510, 0x3448}, {12553, 0x3474}, {12851, 0x359F}, {12962, 0x360F}, {12973, 0x361B}, {13738, 0x3919},
    {13823, 0x396F}, {13919, 0x39D1}, {13933, 0x39E0}, {14080, 0x3A74}, {14298, 0x3B4F}, {14585, 0x3C6F},
    {14698, 0x3CE1}, {15583, 0x4057}, {15847, 0x4160}, {16318, 0x4338}, {16434, 0x43AD}, {16438, 0x43B2},
    {16481, 0x43DE}, {16729, 0x44D7}, {17102, 0x464D}, {17122, 0x4662}, {17315, 0x4724}, {17320, 0x472A},
    {17402, 0x477D}, {17418, 0x478E}, {17859, 0x4948}, {17909, 0x497B}, {17911, 0x497E}, {17915, 0x4984},
    {17916, 0x4987}, {17936, 0x499C}, {17939, 0x49A0}, {17961, 0x49B8}, {18664, 0x4C78}, {18703, 0x4CA4},
    {18814, 0x4D1A}, {18962, 0x4DAF}, {19043, 0x9FA6}, {33469, 0xE76C}, {33470, 0xE7C8}, {33471, 0xE7E7},
    {33484, 0xE815}, {33485, 0xE819}, {33490, 0xE81F}, {33497, 0xE827}, {33501, 0xE82D}, {33505, 0xE833},
    {33513, 0xE83C}, {33520, 0xE844}, {33536, 0xE856}, {33550, 0xE865}, {37845, 0xF92D}, {37921, 0xF97A},
    {37948, 0xF996}, {38029, 0xF9E8}, {38038, 0xF9F2}, {38064, 0xFA10}, {38065, 0xFA12}, {38066, 0xFA15},
    {38069, 0xFA19}, {38075, 0xFA22}, {38076, 0xFA25}, {38078, 0xFA2A}, {39108, 0xFE32}, {39109, 0xFE45},
    {39113, 0xFE53}, {39114, 0xFE58}, {39115, 0xFE67}, {39116, 0xFE6C}, {39265, 0xFF5F}, {39394, 0xFFE6},
};
// clang-format on
constexpr uint32_t kCodesInRuns = 39420;

// It is written 90 30 81 30: (0x90 - 0x81) * 12600 = 189000, with zero for the other three bytes.
constexpr uint32_t kFirstBeyond = 189000;  // the code of U+10000, from which on there are no gaps

// The pair that once stood for a character of the user has become that of U+1E3F, whose code has become the user's.
constexpr Run kExchanged = {7457, 0xE7C7};

// These characters need more than 16 bits, so they don't fit into a Run.
constexpr struct {
  uint16_t code;
  uint32_t character;
} kPairsBeyond[] = {{0xFE51, 0x20087}, {0xFE52, 0x20089}, {0xFE53, 0x200CC},
                    {0xFE6C, 0x215D7}, {0xFE76, 0x2298F}, {0xFE91, 0x241FE}};

}  // namespace

uint32_t readFourByteCode(const uint8_t* p, const uint8_t* end) {
  // The length is tested first, as the two other tests read all four bytes. Both halves have the
  // same shape, a lead byte and a digit.
  if (size_t(end - p) < kFourByteCode || !beginsFourByteCode(p) || !beginsFourByteCode(p + 2)) return 0;
  // A number whose places count 126, 10, 126 and 10 values. 81 30 84 36 gives 3 * 10 + 6 = 36,
  // which is U+00A5.
  const uint32_t code = ((p[0] - 0x81u) * 10 + p[1] - '0') * 1260 + (p[2] - 0x81u) * 10 + p[3] - '0';
  // The limit 0xFFFFF makes U+10FFFF the last character.
  if (code >= kFirstBeyond) return code - kFirstBeyond <= 0xFFFFF ? 0x10000 + code - kFirstBeyond : 0;
  // The last run ends with code 39419, 25 after U+FFE6, which is U+FFFF. From there to
  // kFirstBeyond no code has a character.
  if (code >= kCodesInRuns) return 0;
  // There is always a run before the one found, because the first begins at code 0.
  const Run& run = *std::prev(std::ranges::upper_bound(kRuns, code, {}, &Run::code));
  return run.character + code - run.code;
}

// The pairs are tried first, then four bytes. When nothing fits, size is left at 4 and says
// nothing about the input.
uint32_t readGb18030Code(const uint8_t* p, const uint8_t* end, size_t& size) {
  size = 2;
  for (const auto& [code, character] : kPairsBeyond) {
    if (end - p >= 2 && code == (p[0] << 8 | p[1])) return character;
  }
  size = kFourByteCode;
  const uint32_t character = readFourByteCode(p, end);
  // By its run {820, 0x452}, code 7457 would be 0x452 + 6637 = U+1E3F; here it stands for U+E7C7
  // instead.
  return character == 0x1E3F ? kExchanged.character : character;
}

size_t writeGb18030Code(uint32_t character, uint8_t* out) {
  for (const auto& [code, beyond] : kPairsBeyond) {
    if (character != beyond) continue;
    out[0] = uint8_t(code >> 8);
    out[1] = uint8_t(code);
    return 2;
  }
  // Right only from U+10000 on; for smaller characters one of the branches below replaces it.
  uint32_t code = kFirstBeyond + character - 0x10000;
  if (character == kExchanged.character) {
    code = kExchanged.code;
  } else if (character < 0x10000) {
    const Run* const next = std::ranges::upper_bound(kRuns, character, {}, &Run::character);
    // ASCII lies before the first run and has no code here.
    if (next == std::begin(kRuns)) return 0;
    code = next[-1].code + character - next[-1].character;
    // A code that reaches the next run shows that the character is in a gap. U+00A4 would get 36,
    // which belongs to U+00A5, so the answer is 0.
    if (code >= (next == std::end(kRuns) ? kCodesInRuns : next->code)) return 0;
  }
  // Takes the number apart into the places that readFourByteCode puts together. U+10FFFF has code
  // 1237575 and becomes E3 32 9A 35.
  out[0] = uint8_t(0x81 + code / 12600);
  out[1] = uint8_t('0' + code / 1260 % 10);
  out[2] = uint8_t(0x81 + code / 10 % 126);
  out[3] = uint8_t('0' + code % 10);
  return kFourByteCode;
}

}  // namespace tolvane
