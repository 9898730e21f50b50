#include "core/string/number_text.h"

#include <gtest/gtest.h>

#include "core/bytes/byte_order.h"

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

TEST(NumberText, ReadsWholeParts) {
  constexpr int64_t kMost = int64_t{1} << 53;
  const struct {
    const char* text;
    int64_t value;
  } cases[] = {{" 4294967297", 4294967297},
               {"-12.9", -12},
               {"1.5e3", 1500},
               {"-1E2", -100},
               {"12eggs", 12},
               {"1e400", kMost},
               {"-1e20", -kMost},
               {"1e-400", 0},
               {"99999999999999999999", kMost},
               {"", 0}};
  for (const auto& c : cases) EXPECT_EQ(wholePartOf(c.text), c.value) << c.text;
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
  EXPECT_EQ(text([&] { int64ToRadix(255, buf, 16); }), "ff");
  EXPECT_EQ(text([&] { int64ToRadix(-42, buf, 10); }), "-42");
  EXPECT_EQ(text([&] { int64ToRadix(0, buf, 8); }), "0");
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

}  // namespace
