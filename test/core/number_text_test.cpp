#include "core/string/number_text.h"

#include <gtest/gtest.h>

#include "core/bytes/byte_order.h"
#include "core/string/string_buffer.h"

using namespace tolvane;

namespace {

TEST(NumberText, ReadsDecimals) {
  struct Case {
    const char* text;
    int32_t value;
    uint32_t consumed;
    uint32_t asUnsigned;
  } cases[] = {
      {" \t-0042x", -42, 7, 0},
      {"+7", 7, 2, 7},
      {"", 0, 0, 0},
      {"\n5", 0, 0, 0},
      {"4294967295", -1, 10, 4294967295},
      {"4294967297", 1, 10, 1},
      {"-2147483648", INT32_MIN, 11, 0},
  };
  for (const Case& c : cases) {
    uint32_t consumed = 99;
    EXPECT_EQ(parseDecimalIntLen(c.text, consumed), c.value) << c.text;
    EXPECT_EQ(consumed, c.consumed) << c.text;
    EXPECT_EQ(parseUnsigned(c.text), c.asUnsigned) << c.text;
  }
  uint32_t consumed;
  EXPECT_EQ(parseDecimalIntN(" -00123", 3, consumed), -1);
  EXPECT_EQ(consumed, 5u);
  EXPECT_EQ(parseDecimalInt(nullptr), 0);
}

TEST(NumberText, ReadsNumbersWithinBounds) {
  const char text[] = "\r\n -1234 56";
  int64_t value;
  EXPECT_EQ(parseInt64Bounded(text, text + 6, value), text + 7);
  EXPECT_EQ(value, -123);
  EXPECT_EQ(parseInt64Bounded(text, text + 2, value), nullptr);
  uint32_t u;
  EXPECT_EQ(parseUint32Bounded(text, text + 10, u), nullptr);
  EXPECT_EQ(parseUint32Bounded(text + 8, text + 10, u), text + 11);
  EXPECT_EQ(u, 56u);
}

TEST(NumberText, ReadsHexadecimalAndOctal) {
  struct Case {
    const char* text;
    int32_t value;
  } cases[] = {{"FFFFFFFF", INT32_MAX},
               {"7fffffff", INT32_MAX},
               {"-1", -1},
               {" \n0x1Fg", 31},
               {"0xg", 0},
               {"g", 0},
               {"", 0},
               {"ffffffffffffffffffffff", INT32_MAX},
               {"-ffffffffffffffffff", INT32_MIN}};
  for (const Case& c : cases) EXPECT_EQ(parseHexInt(c.text), c.value) << c.text;
  uint32_t consumed;
  EXPECT_EQ(parseHexN("  1a2b", 3, consumed), 0x1a2);
  EXPECT_EQ(consumed, 5u);
  EXPECT_EQ(parseHexN("123456789", 9, consumed), 0x12345678);
  EXPECT_EQ(parseOctalLen("6448", consumed), 420);
  EXPECT_EQ(consumed, 3u);
  EXPECT_EQ(parseOctalToken64("  77777777777 x"), 8589934591u);
}

TEST(NumberText, Reads64BitsUpToTheLimits) {
  struct Case {
    const char* text;
    int64_t value;
  } cases[] = {{" -9223372036854775808", INT64_MIN},
               {"-9223372036854775809", INT64_MIN},
               {"9223372036854775807", INT64_MAX},
               {"99999999999999999999", INT64_MAX},
               {"12ab", 12},
               {"x", 0}};
  for (const Case& c : cases) EXPECT_EQ(parseInt64(c.text), c.value) << c.text;
}

TEST(NumberText, WritesNumbers) {
  char buf[70];
  auto text = [&](auto&& write) {
    write();
    return std::string(buf);
  };
  EXPECT_EQ(text([&] { EXPECT_EQ(intToDecimalString(INT32_MIN, buf), 11u); }), "-2147483648");
  EXPECT_EQ(text([&] { u32ToHexMinLower(0, buf); }), "0");
  EXPECT_EQ(text([&] { u32ToHexMinLower(0x10, buf); }), "10");
  EXPECT_EQ(text([&] { u32ToHexMinUpper(0xFFFFFFFF, buf); }), "FFFFFFFF");
  EXPECT_EQ(text([&] { u32ToHexLower(0xAB, buf); }), "000000ab");
  EXPECT_EQ(text([&] { u16ToHexUpper(0xAB, buf); }), "00AB");
  EXPECT_EQ(text([&] { toOctalString(420, 7, buf); }), "0000644");
  EXPECT_EQ(text([&] { toOctalString(0, 1, buf); }), "0");
  EXPECT_EQ(text([&] { toOctalString(0xFFFFFFFF, 99, buf); }), "37777777777");
  EXPECT_EQ(text([&] { int64ToRadix(255, buf, 16); }), "ff");
  EXPECT_EQ(text([&] { int64ToRadix(-42, buf, 10); }), "-42");
  EXPECT_EQ(text([&] { int64ToRadix(0, buf, 8); }), "0");
  StringBuffer out("n=");
  appendInt64Decimal(INT64_MIN, out);
  EXPECT_STREQ(out.getString(), "n=-9223372036854775808");
}

TEST(NumberText, CutsTo32Bits) {
  EXPECT_EQ(toInt32OrZero(2147483647), 2147483647);
  EXPECT_EQ(toInt32OrZero(2147483648), 0);
  EXPECT_EQ(toInt32OrZero(INT32_MIN), 0);
  EXPECT_EQ(toUint32OrMinusOne(4294967295), 4294967295u);
  EXPECT_EQ(toUint32OrMinusOne(4294967296), 0xFFFFFFFFu);
}

TEST(ByteOrder, ReadsWhatItWrites) {
  const uint8_t bytes[] = {1, 2, 3, 4, 5, 6, 7, 8};
  EXPECT_EQ(readUint32(false, bytes), 0x01020304u);
  EXPECT_EQ(readUint32(true, bytes), 0x04030201u);
  EXPECT_EQ(readUint16(false, nullptr), 0);
  for (bool little : {false, true}) {
    uint8_t out[8];
    writeUint64(little, readUint64(little, bytes), out);
    EXPECT_EQ(memcmp(out, bytes, 8), 0);
  }
}

TEST(ByteOrder, ReadsLengthPrefixedFields) {
  const uint8_t bytes[] = {0, 0, 0, 2, 'o', 'k', 0xFF, 0xFF, 0xFF, 0xFF, 1};
  const uint8_t *cursor = bytes, *data;
  uint32_t remaining = sizeof bytes, length;
  readLengthPrefixed(cursor, remaining, data, length);
  EXPECT_EQ(data, bytes + 4);
  EXPECT_EQ(length, 2u);
  readLengthPrefixed(cursor, remaining, data, length);  // says more than there is
  EXPECT_EQ(data, nullptr);
  EXPECT_EQ(remaining, 1u);
  readLengthPrefixed(cursor, remaining, data, length);
  EXPECT_EQ(data, nullptr);
  EXPECT_EQ(cursor, bytes + 10);
}

}  // namespace
