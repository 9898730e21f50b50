/*
 * Checks how StringBuffer writes text for JSON, URLs and hexadecimal dumps, how it reads JSON and
 * hexadecimal back, and how it fills templates from a map. The encoders change the buffer itself,
 * while the decoders write to a target that the caller passes in; hexDecodeTo adds to what that
 * target already holds.
 */
#include <gtest/gtest.h>

#include <string>

#include "core/bytes/data_buffer.h"
#include "core/lists/arrays.h"
#include "core/lists/hash_map.h"
#include "core/string/string_buffer.h"

using namespace tolvane;

TEST(StringEncode, EscapesJson) {
  StringBuffer sb("a\t\001\"\xC3\xA9/\\\xE2\""), out;
  EXPECT_TRUE(sb.jsonEscape());
  EXPECT_STREQ(sb.getString(), "a\\t\\u0001\\\"\xC3\xA9/\\\\\xE2\\\"");  // a lone lead byte hides no quote
  EXPECT_TRUE(StringBuffer::jsonUnescape(sb.getString(), sb.getSize(), out));
  EXPECT_STREQ(out.getString(), "a\t\001\"\xC3\xA9/\\\xE2\"");

  const struct {
    const char* text;
    const char* plain;
  } kCases[] = {{"\\u00e9", "\xC3\xA9"},
                {"\\x", ""},
                {"\\u41", "41"},
                {"a\\", "a"},
                {"\\uD83D\\uDE00!", "\xF0\x9F\x98\x80!"},
                {"\\uD83D\\n", "\xED\xA0\xBD\n"},
                {"\\/\\b\\f\\r", "/\b\f\r"}};
  for (auto& c : kCases) {
    out.clear();
    EXPECT_TRUE(StringBuffer::jsonUnescape(c.text, strlen(c.text), out));
    EXPECT_STREQ(out.getString(), c.plain) << c.text;
  }
  out.clear();
  // The first argument asks for the comma before the pair; the value is escaped on the way in.
  out.appendJsonPair(true, "n", "a\"b");
  EXPECT_STREQ(out.getString(), ",\"n\":\"a\\\"b\"");
}

TEST(StringEncode, EncodesForUrls) {
  // The encoders differ in which of / & = % : they keep, and only the two form encoders write a
  // space as a plus. A percent sign becomes %25 only in percentEncodeUnreserved and
  // formEncodeNoEquals.
  const struct {
    bool (StringBuffer::*encode)();
    const char* after;
  } kCases[] = {{&StringBuffer::percentEncodeUnreserved, "a%20b%2F%C3%A9%26%3D%25%3A%2B~"},
                {&StringBuffer::percentEncodePath, "a%20b/%C3%A9%26%3D%:%2B~"},
                {&StringBuffer::percentEncodeUrl, "a%20b/%C3%A9&=%%3A%2B~"},
                {&StringBuffer::percentEncodeLoose, "a%20b/%C3%A9%26=%:%2B~"},
                {&StringBuffer::formEncode, "a+b/%C3%A9&=%:%2B~"},
                {&StringBuffer::formEncodeNoEquals, "a+b/%C3%A9%26%3D%25:%2B~"}};
  for (auto& c : kCases) {
    StringBuffer sb("a b/\xC3\xA9&=%:+~");
    EXPECT_TRUE((sb.*c.encode)());
    EXPECT_STREQ(sb.getString(), c.after);
  }
}

TEST(StringEncode, WritesAndReadsHexadecimal) {
  std::string bytes;
  for (int i = 0; i < 18; ++i) bytes += char(i);
  StringBuffer sb;
  sb.appendHexData(bytes.data(), 18);
  // Bytes stand in pairs, sixteen to a row. A line break replaces the space after a full row,
  // while a last short row keeps its space.
  EXPECT_STREQ(sb.getString(), "0001 0203 0405 0607 0809 0A0B 0C0D 0E0F\n1011 ");

  DataBuffer db;
  // An odd first digit is a byte of its own, so "ABC" gives 0A BC.
  EXPECT_TRUE(StringBuffer("ABC").hexDecodeTo(db));
  EXPECT_TRUE(StringBuffer("4g").hexDecodeTo(db));
  // Separators are skipped even between the two digits of one byte: "3\t4" is 0x34.
  EXPECT_TRUE(StringBuffer(" 01:02\r\n3\t4 -A-b").hexDecodeTo(db));
  EXPECT_EQ(db.view(), "\x0A\xBCp\1\2\x34\xAB");
}

TEST(StringEncode, FillsTemplates) {
  _qxHashMap map;
  map.insertString("name", "J\"o");
  // An unknown variable becomes nothing, but braces without a dollar sign or without an end stay
  // as text.
  const char* text = "Hi {$name}, {$j.name}! {$other} {x} {$open";
  StringBuffer plain(text), json(text);
  plain.substituteVariables(map, 0);
  EXPECT_STREQ(plain.getString(), "Hi J\"o, J\"o!  {x} {$open");
  json.substituteVariables(map, 22);
  EXPECT_STREQ(json.getString(), "Hi J\\\"o, J\\\"o!  {x} {$open");
}
