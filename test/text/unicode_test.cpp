/*
 * Checks UTF-8 validation, the encoding of one code point, case mapping of UTF-16 units and
 * conversion between UTF-8 and UTF-16. The first three compare against fixed values. The last
 * generates its texts, converts them with the processor's features and then with none, and asks
 * that both agree.
 */
#include "text/unicode.h"

#include <gtest/gtest.h>

#include <string>

#include "core/bytes/cpu.h"
#include "core/bytes/data_buffer.h"
#include "core/log/log_base.h"
#include "text/encoding_convert.h"

using namespace tolvane;
using namespace std::string_literals;

TEST(Unicode, Utf8Checks) {
  // The check is looser than the standard: overlong C0 80, the surrogate ED A0 80 and F4 90 80 80,
  // which lies above U+10FFFF, pass. Missing or stray continuation bytes and the lead byte F8 do
  // not.
  const struct {
    std::string text;
    bool valid;
  } cases[] = {{"A\x7F", true},
               {"\xC3(", false},
               {"\xE2\x82", false},
               {"\xC0\x80", true},
               {"\xE2\x82\xAC", true},
               {"\xE2(\xA1", false},
               {"\xF0\x9F\x98\x80", true},
               {"\x80", false},
               {"\xED\xA0\x80", true},
               {"\xF8\x80\x80\x80\x80", false},
               {"\xF4\x90\x80\x80", true}};
  for (const auto& c : cases) {
    EXPECT_EQ(isValidUtf8(c.text.data(), c.text.size()), c.valid) << c.text;
    // A hundred letters in front push the same bytes away from the start, where code that takes
    // long ASCII runs in blocks would meet them.
    EXPECT_EQ(isValidUtf8((std::string(100, 'a') + c.text).data(), 100 + c.text.size()), c.valid) << c.text;
  }
  // A limit of 2 ends the check before the bad third byte.
  EXPECT_TRUE(isValidUtf8("AB\xFF", 3, 2));
  EXPECT_TRUE(isValidUtf8(nullptr, 0));
}

TEST(Unicode, OneCharacter) {
  uint8_t bytes[4];
  uint32_t count;
  // A value beyond Unicode becomes U+FFFD, and the call still returns true.
  EXPECT_TRUE(utf8EncodeCodePoint(0x200000, bytes, count));
  EXPECT_EQ(std::string(bytes, bytes + count), "\xEF\xBF\xBD");
  for (uint32_t c : {0x41u, 0xE9u, 0x20ACu, 0x1F600u, 0x10FFFFu}) {
    utf8EncodeCodePoint(c, bytes, count);
    EXPECT_TRUE(isLegalUtf8(bytes, int(count)));
  }
}

TEST(Unicode, Case) {
  const uint16_t lower[][2] = {{'A', 'a'},       {'_', '_'},       {0xC9, 0xE9},    {0xD7, 0xD7},
                               {0xA0, 0xA0},     {0xDF, 0xDF},     {0x130, 0x69},   {0x416, 0x436},
                               {0x10A0, 0x2D00}, {0xFF21, 0xFF41}, {0xFFFF, 0xFFFF}};
  for (const auto& [from, to] : lower) EXPECT_EQ(toLower16(from), to) << from;
  // One unit maps to one unit: U+00FF goes to U+0178, outside Latin-1, and U+0390, which has no
  // single capital, stays as it is.
  const uint16_t upper[][2] = {{'z', 'Z'},     {0xFF, 0x178},  {0xF7, 0xF7},     {0xB5, 0x39C},
                               {0x390, 0x390}, {0x3C2, 0x3A3}, {0x10D0, 0x10D0}, {0, 0}};
  for (const auto& [from, to] : upper) EXPECT_EQ(toUpper16(from), to) << from;
}

// The vector paths and the plain ones, over texts that mix all lengths of characters with errors.
TEST(Unicode, BothPathsAgree) {
  // The order counts: the first four pieces are valid, and a round draws from the first 1 to 12,
  // so texts of up to four kinds must survive the way there and back unchanged.
  static const char* const pieces[] = {"a",
                                       "hello, world. ",
                                       "\xC3\xA9",
                                       "\xD0\x96\xD0\xB8",
                                       "\xE6\x97",
                                       "\xE6\x97\xA5",
                                       "\xF0\x9F\x98\x80",
                                       "\xED\xA0\x80",
                                       "\xC0\xAF",
                                       "\xF4\x90\x80\x80",
                                       "\x80",
                                       "\xE0\x80\xAF"};
  LogNull log;
  uint32_t random = 1;
  for (int round = 0; round < 3000; round++) {
    std::string text;
    const int kinds = 1 + round % 12;
    while (text.size() < 300) text += pieces[((random = random * 1103515245 + 12345) >> 16 & 0x7FFF) % uint32_t(kinds)];
    DataBuffer fast, fastBack, plain, plainBack;
    const auto convert = [&](DataBuffer& units, DataBuffer& back) {
      EncodingConvert().EncConvert(65001, 1200, text.data(), text.size(), units, log).anyway();
      EncodingConvert().EncConvert(1200, 65001, units.getData(), units.getSize(), back, log).anyway();
    };
    convert(fast, fastBack);
    // The mask of 0 lasts from here to the end of the round, so the two calls of convert must stay
    // on either side of it.
    const CpuMask mask(0);
    convert(plain, plainBack);
    ASSERT_TRUE(fast.equals(plain)) << testing::PrintToString(text);
    ASSERT_TRUE(fastBack.equals(plainBack)) << testing::PrintToString(text);
    if (kinds <= 4) {
      EXPECT_EQ(fastBack.view(), text);
    }
  }
}
