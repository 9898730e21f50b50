/*
 * Checks a formatter and a scanner that take pointers to their values and follow rules of their
 * own, not those of printf and scanf. The letter in the format decides how many bytes are read or
 * written at a pointer, so it has to fit the type behind it.
 */
#include "core/string/format.h"

#include <gtest/gtest.h>

#include "core/string/string_buffer.h"

using namespace tolvane;

namespace {

template <class Value>
std::string format1(const char* format, Value value, uint32_t size = 40) {
  // One byte more than the formatter is told about; it must still be # afterwards.
  std::string buf(size + 1, '#');
  safeSprintf1(buf.data(), size, format, &value);
  EXPECT_EQ(buf[size], '#') << "wrote past the buffer: " << format;
  return buf.c_str();
}

TEST(Format, FillsAndCutsFields) {
  // Width pads only after a 0, and then before the sign, so -5 gives "0-5". It also cuts: 123 in
  // %2d gives "12". The size includes the terminating zero: "a00012" needs 7, and with 6 the last
  // digit is lost.
  const struct {
    const char* format;
    int32_t value;
    uint32_t size;
    const char* result;
  } cases[] = {
      {"%03d", -5, 40, "0-5"},
      {"%02x", 255, 40, "ff"},
      {"%2d", 123, 40, "12"},
      {"%5d", 42, 40, "42"},
      {"<%X>", 0xAB, 40, "<AB>"},
      {"%q", 1, 40, "q"},
      {"%%d", 1, 40, "0"},
      {"%", 1, 40, ""},
      {"a%05d", 12, 4, "a00"},
      {"a%05d", 12, 7, "a00012"},
      {"a%05d", 12, 6, "a0001"},
      {"%9999999999d", 1, 40, "1"},
      {"%099999999999d", 1, 5, "0000"},
      {"ab", 1, 1, ""},
      {"abc", 1, 3, "ab"},
  };
  for (auto& c : cases) EXPECT_EQ(format1(c.format, c.value, c.size), c.result) << c.format << " in " << c.size;
}

TEST(Format, CutsTexts) {
  char buf[8] = "#######";
  safeSprintf1(buf, 4, "%s", "abcdef");
  EXPECT_STREQ(buf, "abc");
  safeSprintf1(buf, 8, "%03s", "abcdef");
  EXPECT_STREQ(buf, "abc");
  // With size 0 not even a terminating zero is written, so the old text stays.
  safeSprintf1(buf, 0, "%s", "x");
  EXPECT_STREQ(buf, "abc");
}

TEST(Format, TakesTheWidthOfEachArgumentFromItsLetter) {
  // The 0xFFFF and 0xFF behind the values would show up in the result if %w read more than 16 bits
  // or %b more than 8.
  const uint16_t year = 2024, rest[] = {7, 0xFFFF};
  const uint8_t byte[] = {9, 0xFF};
  const uint32_t u = 4000000000;
  char buf[80];
  safeSprintf5(buf, sizeof buf, "%04w-%02w %b %u %s", &year, rest, byte, &u, "end");
  EXPECT_STREQ(buf, "2024-07 9 4000000000 end");
}

TEST(Scan, StoresValues) {
  int32_t a = -1, b = -1;
  EXPECT_EQ(safeSscanf2("0930", "%02d%02d", &a, &b), 2);
  EXPECT_EQ(a * 100 + b, 930);
  StringBuffer name("old");
  uint32_t mode = 0;
  EXPECT_EQ(safeSscanf2("begin 644", "begin %o %s", &mode, &name), 1);
  // Octal 644 is 6 * 64 + 4 * 8 + 4 = 420.
  EXPECT_EQ(mode, 420u);
  EXPECT_EQ(safeSscanf2("begin 644\t my file", "begin %o %s", &mode, &name), 2);
  EXPECT_STREQ(name.getString(), "my");
  // Without a width %s ends at white space; with one it takes blanks too, here all seven
  // characters of "my file".
  EXPECT_EQ(safeSscanf2("begin 644 my file", "begin %o %7s", &mode, &name), 2);
  EXPECT_STREQ(name.getString(), "my file");
  struct {
    uint8_t value, after;
  } byte{0, 77};
  EXPECT_EQ(safeSscanf1("300", "%b", &byte.value), 1);
  // The low 8 bits stay: 300 - 256 = 44. The byte behind must not be touched.
  EXPECT_EQ(byte.value, 44);
  EXPECT_EQ(byte.after, 77);
}

TEST(Scan, StopsAtWhatDoesNotFit) {
  // The sign does not count towards the width, so %1d reads -7. Without a digit "abc" stores 0
  // although the count is 0, while an empty text leaves the 5 alone.
  const struct {
    const char *text, *format;
    int count, value;
  } cases[] = {
      {"-7", "%1d", 1, -7}, {"abc", "%d", 0, 0}, {"", "%d", 0, 5},     {"x1", "y%d", 0, 5},
      {"%1", "%%%d", 0, 5}, {"10", "%2o", 0, 5}, {"  1", " %d", 1, 1}, {"1f", "%x", 1, 31},
  };
  for (auto& c : cases) {
    int32_t value = 5;
    EXPECT_EQ(safeSscanf1(c.text, c.format, &value), c.count) << c.text;
    EXPECT_EQ(value, c.value) << c.text;
  }
}

}  // namespace
