// The encoding modes and their holder, uuencode and Punycode.
#include <gtest/gtest.h>

#include <string>

#include "core/bytes/data_buffer.h"
#include "core/lists/arrays.h"
#include "core/log/log_base.h"
#include "text/cls_encode.h"
#include "text/punycode.h"
#include "text/uu.h"

using namespace tolvane;
using namespace std::string_literals;

// Case and hyphens do not matter in a name, and several names can share a mode, so the way back
// yields one fixed name: "us-ascii" and "utf-8" both give 6, shown as "ansi". Unknown and empty
// names give 0, which is shown as "base64".
TEST(EncodingModes, Names) {
  const struct {
    const char* name;
    int mode;
    const char* shown;
  } cases[] = {
      {"Base64", 1, "base64"},
      {"base-64", 1, "base64"},
      {"BASE64_MIME", 24, "base64_mime"},
      {"quoted-printable", 2, "qp"},
      {"hexLower", 25, "hexlower"},
      {"us-ascii", 6, "ansi"},
      {"ascii85", 0, "base64"},
      {"thumbprint", 18, "fingerprint"},
      {"url_rfc3986", 13, "url_rfc3986"},
      {"modbase64", 10, "modBase64"},
      {"utf-8", 6, "ansi"},
      {"", 0, "base64"},
      {"base32", 7, "base32"},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(encodingModeFromName(c.name), c.mode) << c.name;
    EXPECT_STREQ(encodingModeName(c.mode), c.shown);
  }
}

TEST(EncodingModes, BothWays) {
  // Nine bytes chosen to tell the modes apart: FB FF produces the "+" and "/" in which the base64
  // alphabets differ, and the space, the comma and the non-ASCII letter separate the URL forms.
  // Mode "decimal" reads all nine as one big-endian number, "declist" each byte by itself.
  const std::string bytes = "\xFB\xFF caf\xC3\xA9,";
  const struct {
    const char *mode, *text;
  } cases[] = {
      {"base64", "+/8gY2Fmw6ks"},
      {"base64_mime", "+/8gY2Fmw6ks\r\n"},
      {"modBase64", "-_8gY2Fmw6ks"},
      {"base64url", "-_8gY2Fmw6ks"},
      {"qp", "=FB=FF caf=C3=A9,"},
      {"hex", "FBFF20636166C3A92C"},
      {"hexlower", "fbff20636166c3a92c"},
      {"fingerprint", "fb:ff:20:63:61:66:c3:a9:2c"},
      {"url", "%FB%FF%20caf%C3%A9,"},
      {"url_rfc2396", "%FB%FF%20caf%C3%A9%2C"},
      {"url_rfc3986", "%FB%FF%20caf%C3%A9%2C"},
      {"url_oauth", "%FB%FF%20caf%C3%A9%2C"},
      {"base32", "7P7SAY3BM3B2SLA="},
      {"decimal", "4648516565450010896684"},
      {"declist", "251,255,32,99,97,102,195,169,44"},
      {"uu", "begin 644 file.dat\r\n)^_\\@8V%FPZDL\r\n`\r\nend\r\n"},
  };
  LogNull log;
  for (const auto& c : cases) {
    _clsEncode encode;
    encode.put_EncodingMode(XString(c.mode));
    DataBuffer in, out;
    in.append(bytes);
    XString text("Kept ");
    // With true the output is appended, with false it replaces. The second call is needed to
    // remove "Kept " from the text, which would otherwise be decoded along with it.
    EXPECT_TRUE(encode.encodeBinary(in, text, true, log)) << c.mode;
    EXPECT_EQ(text.view(), "Kept "s + c.text) << c.mode;
    EXPECT_TRUE(encode.encodeBinary(in, text, false, log));
    out.appendStr("old");
    EXPECT_TRUE(encode.decodeBinary(text, out, true, log)) << c.mode;
    EXPECT_EQ(out.view(), "old" + bytes) << c.mode;
    EXPECT_TRUE(encode.decodeBinary(text, out, false, log)) << c.mode;
    EXPECT_EQ(out.view(), bytes) << c.mode;
  }
}

// The text is converted to the charset before it is encoded: U+00E9 is the single byte E9 in
// windows-1252, hence "6Q", but C3 A9 in utf-8, hence "w6k=". Only "q" and "b" name the charset in
// their output.
TEST(EncodingModes, Text) {
  const struct {
    const char *mode, *charset, *text, *encoded;
  } cases[] = {
      {"base64url", "windows-1252", "\xC3\xA9", "6Q"}, {"q", "utf-8", "a, \xC3\xA9", "=?utf-8?Q?a=2C_=C3=A9?="},
      {"b", "utf-8", "\xC3\xA9", "=?utf-8?B?w6k=?="},  {"json", "utf-8", "a\"\n", "a\\\"\\n"},
      {"ansi", "utf-8", "\xC3\xA9", "\xC3\xA9"},
  };
  LogNull log;
  for (const auto& c : cases) {
    _clsEncode encode;
    encode.put_EncodingMode(XString(c.mode));
    XString encoded, back("x");
    EXPECT_TRUE(encode.encodeString(XString(c.text), XString(c.charset), false, encoded, log)) << c.mode;
    EXPECT_EQ(encoded.view(), c.encoded) << c.mode;
    EXPECT_TRUE(encode.decodeString(encoded, XString(c.charset), true, back, log)) << c.mode;
    EXPECT_EQ(back.view(), "x"s + c.text) << c.mode;
  }
}

// A line starts with its byte count plus 32, so "#" means 3 and "M" the full 45; 46 bytes
// therefore need a second line that starts with "!". "Cat" splits into the six-bit values 16, 54,
// 5 and 52, which plus 32 give "0V%T". Zero appears both as a space and as a backtick, and
// decoding must accept either.
TEST(Uu, Encoding) {
  const struct {
    std::string bytes, lines;
  } cases[] = {
      {"Cat", "#0V%T\r\n"},
      {"\0\0\0"s, "# ```\r\n"},
      {std::string(46, 'a'),
       "M" + std::string("86%A").append("86%A86%A86%A86%A86%A86%A86%A86%A86%A86%A86%A86%A86%A86%A") + "\r\n!80``\r\n"},
  };
  for (const auto& c : cases) {
    DataBuffer data, back;
    data.append(c.bytes);
    StringBuffer text, mode, name;
    // A blank mode and an empty name are replaced by 644 and file.dat.
    Uu::uuencode(data, " ", "", text);
    EXPECT_EQ(text.view(), "begin 644 file.dat\r\n" + c.lines + "`\r\nend\r\n");
    EXPECT_TRUE(Uu::uudecode(text.getString(), back, mode, name));
    EXPECT_EQ(back.view(), c.bytes);
  }
}

// The begin line may follow other text and be written in capitals; the leading zero of the mode is
// dropped and the name may contain spaces. Without both mode and name nothing is found, whereas a
// missing end line does no harm.
TEST(Uu, Decoding) {
  const struct {
    const char* text;
    bool found;
    const char *bytes, *mode, *name;
  } cases[] = {
      {"hello\nBEGIN 0644 my file.txt\n#0V%T\n`\nend\n", true, "Cat", "644", "my file.txt"},
      {"begin 644\n#0V%T\n", false, "", "", ""},
      {"begin x y\n", false, "", "", ""},
      {"begin 644 a\n#0V%T\nend\n#0V%T\n", true, "Cat", "644", "a"},  // no line that ends the data
      {"begin 644 a\n!80\n", true, "a", "644", "a"},                  // trailing spaces were cut
      {"begin 644 a\nM", true, "\0", "644", "a"},
  };
  for (const auto& c : cases) {
    DataBuffer out;
    StringBuffer mode, name;
    EXPECT_EQ(Uu::uudecode(c.text, out, mode, name), c.found) << c.text;
    if (!c.found) continue;
    // Compares as C strings, up to the first NUL, so the row with "\0" looks at no byte behind it.
    EXPECT_STREQ(std::string(out.view()).c_str(), c.bytes) << c.text;
    EXPECT_EQ(mode.view(), c.mode);
    EXPECT_EQ(name.view(), c.name);
  }
  DataBuffer out;
  Uu uu;
  // With false the data lines may stand alone, without a begin line; with true the same kind of
  // input is refused.
  EXPECT_TRUE(uu.uudecodeKeepName("#0V%T\n#0V%T\n", false, out));
  EXPECT_EQ(out.view(), "CatCat");
  EXPECT_FALSE(uu.uudecodeKeepName("#0V%T\n", true, out));
}

// The last hyphen separates the ASCII characters from the digits, which is why "abc" gets one at
// its end and "-x-" keeps its own. In "bcher-kva" the digits 10, 21 and 0 make 10 + 21 * 35 = 745,
// which is (252 - 128) * 6 + 1: U+00FC goes to position 1. No "xn--" is added at this level.
TEST(Punycode, BothWays) {
  const struct {
    const char *text, *encoded;
  } cases[] = {
      {"b\xC3\xBC"
       "cher",
       "bcher-kva"},
      {"abc", "abc-"},
      {"\xE4\xBB\x96\xE4\xBB\xAC\xE4\xB8\xBA\xE4\xBB\x80\xE4\xB9\x88\xE4\xB8\x8D\xE8\xAF\xB4\xE4\xB8\xAD\xE6\x96\x87",
       "ihqwcrb4cv8a8dqg056pqjye"},
      {"Pro\xC4\x8Dprost\xC4\x9Bnemluv\xC3\xAD\xC4\x8D"
       "esky",
       "Proprostnemluvesky-uyb24dma41a"},
      {"3\xE5\xB9\xB4"
       "B\xE7\xB5\x84\xE9\x87\x91\xE5\x85\xAB\xE5\x85\x88\xE7\x94\x9F",
       "3B-ww4c5e180e575a65lsy2b"},
      {"\xF0\x9F\x98\x80"
       "a",
       "a-iv3s"},
      {"-x-\xC3\xA9", "-x--dma"},
  };
  LogNull log;
  for (const auto& c : cases) {
    XString encoded, text;
    EXPECT_TRUE(punycodeEncode(XString(c.text), encoded, log));
    EXPECT_EQ(encoded.view(), c.encoded);
    EXPECT_TRUE(punycodeDecode(encoded, text, log)) << c.encoded;
    EXPECT_EQ(text.view(), c.text);
  }
  // Bad digits, a number that is cut off, too large ones, and surrogates
  for (const char* bad : {"-kva", "a%b", "\xC3\xA9-a", "bcher-kv", "99999999", "a-99999999", "ib9b"}) {
    // Starts with content to show that a refused input leaves the target untouched, even if
    // decoding had already got some way.
    XString text("same");
    EXPECT_FALSE(punycodeDecode(XString(bad), text, log)) << bad;
    EXPECT_EQ(text.view(), "same");
  }
}
