// Encoded words and parameter values of mail headers, and the percent-encodings.
#include <gtest/gtest.h>

#include <string>

#include "core/bytes/data_buffer.h"
#include "core/log/log_base.h"
#include "core/string/string_buffer.h"
#include "text/content_coding.h"

using namespace tolvane;
using namespace std::string_literals;

namespace {

// Decodes a header in place within a copy; even the malformed headers of the table must return
// true.
std::string decodeWords(const std::string& text) {
  LogNull log;
  StringBuffer sb(text);
  EXPECT_TRUE(ContentCoding::QB_DecodeToUtf8(sb, log));
  return std::string(sb.view());
}

}  // namespace

// Blanks between two encoded words vanish, those next to plain text stay. An unfinished word is
// dropped up to the end of the header. An unknown charset is read as UTF-8, and a NUL such as =00
// disappears. Neighbouring words must be joined as bytes before the charset is applied: E2 82 and
// AC form one character only together.
TEST(EncodedWords, Decoding) {
  const struct {
    std::string header, text;
  } cases[] = {
      {"plain", "plain"},
      {"=?utf-8?Q?a?= =?utf-8?Q?b?=", "ab"},
      {"x =?utf-8?B?QUJD?= y", "x ABC y"},
      {"Re: =?bad", "Re: "},
      {"Re: =?utf-8?Q?cut", "Re: "},
      {"=?8bit?Q?=C3=A9?=", "\xC3\xA9"},
      {"=?ISO-8859-1?q?caf=E9_=3D=3?=", "caf\xC3\xA9 ==3"},
      {"=?iso-2022-jp?B?GyRCJCIbKEI=?=", "\xE3\x81\x82"},
      {"=?no-such?Q?=C3=A9=00?=", "\xC3\xA9"},
      {"=?utf-8?Q?"
       "?=.",
       "."},
      {"=?utf-8?B?4oI=?= \t=?utf-8?B?rA==?=", "\xE2\x82\xAC"},  // a character that two words share
  };
  for (const auto& c : cases) EXPECT_EQ(decodeWords(c.header), c.text) << c.header;
  DataBuffer raw;
  // The raw form undoes Q and B but converts no charset, so E9 stays a single byte.
  ContentCoding::decodeEncodedWordsRaw(StringBuffer("=?iso-8859-1?Q?caf=E9?= bar"), raw);
  EXPECT_EQ(raw.view(), "caf\xE9 bar");
}

TEST(EncodedWords, Encoding) {
  StringBuffer out;
  ContentCoding coding;
  // A null charset name becomes utf-8. Both calls append to the same buffer, and the comma is
  // escaped as =2C only after the setting below.
  coding.encodeQEncodedWords("a b=c?,", 7, nullptr, out);
  coding.setEncodeCommas(true);
  coding.encodeQEncodedWords("a,b", 3, "x", out);
  EXPECT_EQ(out.view(), "=?utf-8?Q?a_b=3Dc=3F,?==?x?Q?a=2Cb?=");
}

TEST(EncodedWords, Folding) {
  LogNull log;
  const ContentCoding coding;
  std::string text;
  // Characters of two and four bytes alternate, 180 bytes in all, which is too much for a single
  // folded word.
  for (int i = 0; i < 60; i++) text += i % 2 ? "\xF0\x9F\x98\x80" : "\xC3\xA9";
  for (const bool q : {false, true}) {
    for (const bool fold : {false, true}) {
      StringBuffer header;
      if (q) {
        coding.encodeQEncodedWordsFolded(text.data(), text.size(), fold, 65001, "utf-8", header);
      } else {
        coding.encodeBEncodedWordsFolded(text.data(), text.size(), fold, 65001, "utf-8", header, log);
      }
      // Folding puts a line break and a space between words; decoding must remove them again, so
      // the text is the same either way.
      EXPECT_EQ(header.containsSubstring("?=\r\n =?"), fold);
      EXPECT_EQ(decodeWords(std::string(header.view())), text);
    }
  }
  StringBuffer aboutPdf;  // conversions leave alone what begins like this
  text.insert(0, "%PDF-1.4 ");
  coding.encodeBEncodedWordsFolded(text.data(), text.size(), true, 65001, "utf-8", aboutPdf, log);
  EXPECT_EQ(decodeWords(std::string(aboutPdf.view())), text);
  // Plain ASCII and blanks go out unencoded, but a line break forces encoding, since it would
  // otherwise end the header line. A bracket does so only with iso-2022-jp here. Code page 0 with
  // a null charset means utf-8.
  const struct {
    std::string text;
    int codePage;
    const char* charset;
    std::string header;
  } whole[] = {
      {"only ASCII [text] $", 65001, "utf-8", "only ASCII [text] $"},
      {"a\r\n", 65001, "utf-8", "=?utf-8?B?YQ0K?="},
      {"a[", 50220, "iso-2022-jp", "=?iso-2022-jp?B?YVs=?="},
      {" \t", 65001, "utf-8", " \t"},
      {"\xC3\xA9", 0, nullptr, "=?utf-8?B?w6k=?="},
  };
  for (const auto& c : whole) {
    StringBuffer header;
    coding.encodeBEncodedWordsFolded(c.text.data(), c.text.size(), true, c.codePage, c.charset, header, log);
    EXPECT_EQ(header.view(), c.header);
  }
  // Not what its charset says: nothing may get lost
  StringBuffer header;
  // Seventy E9 bytes are not valid UTF-8, so the result is compared in raw form, without a charset
  // conversion that could alter them.
  coding.encodeBEncodedWordsFolded(std::string(70, '\xE9').data(), 70, true, 65001, "utf-8", header, log);
  DataBuffer raw;
  ContentCoding::decodeEncodedWordsRaw(header, raw);
  EXPECT_EQ(raw.view(), std::string(70, '\xE9'));
}

// The full form is charset'language'value, with the language often empty. Two apostrophes alone
// are not enough: "it's Ann's" stays as it is. A plus sign is kept, and the default charset serves
// values that name none.
TEST(ParameterValues, Decoding) {
  const struct {
    const char *value, *defaultCharset;
    std::string text, charset;
  } cases[] = {
      {"utf-8''a%20b", nullptr, "a b", "utf-8"},
      {"UTF-8'en'a%20b", nullptr, "a b", "utf-8"},
      {"iso-8859-1''caf%E9", nullptr, "caf\xC3\xA9", "iso-8859-1"},
      {"iso-8859-1'fr'C++ caf%E9", nullptr, "C++ caf\xC3\xA9", "iso-8859-1"},
      {"no-such''%C3%A9", nullptr, "\xC3\xA9", "no-such"},
      {"a%20b", nullptr, "a b", ""},
      {"caf%E9", "windows-1252", "caf\xC3\xA9", ""},
      {"it's Ann's", nullptr, "it's Ann's", ""},
  };
  for (const auto& c : cases) {
    LogNull log;
    // Preset with "old" because a value without a charset must clear it. An unknown name such as
    // "no-such" is still reported.
    StringBuffer out, charset("old");
    EXPECT_TRUE(ContentCoding::decodeStarEncoded(StringBuffer(c.value), c.defaultCharset, out, charset, log));
    EXPECT_EQ(out.view(), c.text) << c.value;
    EXPECT_EQ(charset.view(), c.charset) << c.value;
  }
}

TEST(PercentEncoding, AllForms) {
  using Encode = bool (*)(const void*, size_t, StringBuffer&);
  std::string all;
  // Covers the printable ASCII characters and DEL, code 127, which no form may keep.
  for (int c = 32; c < 128; c++) all += char(c);
  const struct {
    Encode encode;
    std::string kept;
  } forms[] = {
      {ContentCoding::urlEncode, ",-._~"},
      {ContentCoding::percentEncodeRfc3986, "-._~"},
      {ContentCoding::urlEncodeRfc1738, "!$'()*+,-._"},
      {ContentCoding::urlEncodeRfc2396, "!'()*-._~"},
  };
  for (const auto& form : forms) {
    StringBuffer out;
    EXPECT_TRUE(form.encode(all.data(), all.size(), out));
    std::string kept;
    // Collects the punctuation that was left unescaped: a percent sign is skipped with its two
    // digits, and letters and digits are ignored. Both sides are sorted later, so the order in the
    // table is free.
    for (size_t i = 0; i < out.getSize(); i++) {
      const char c = out.charAt(uint32_t(i));
      if (c == '%')
        i += 2;
      else if (!isalnum(uint8_t(c)))
        kept += c;
    }
    std::sort(kept.begin(), kept.end());
    std::string expected = form.kept;
    std::sort(expected.begin(), expected.end());
    EXPECT_EQ(kept, expected);
  }
  StringBuffer text("a b\xC3\xA9");
  EXPECT_TRUE(ContentCoding::urlEncodeSb(text));
  EXPECT_EQ(text.view(), "a%20b%C3%A9");
  EXPECT_TRUE(ContentCoding::urlDecodeSb(text));
  EXPECT_EQ(text.view(), "a b\xC3\xA9");
  // Here "+" means a space, and digits may be in either case. A percent sign without two
  // hexadecimal digits behind it is copied, as in "abc%4".
  for (const auto& [from, to] :
       {std::pair{"a+b%41%4a%6A", "a bAJj"}, {"abc%4", "abc%4"}, {"100% wool%", "100% wool%"}}) {
    DataBuffer out;
    ContentCoding::urlDecodeToDb(from, out);
    EXPECT_EQ(out.view(), to);
  }
}
