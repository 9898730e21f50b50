/*
 * Tests the text encodings of binary data: Base64, quoted-printable, Base32, Base58 and a form
 * with 43 digits. Small helpers wrap each call, check that it succeeds and return the result as a
 * string, so most checks are one comparison. Expected values come from tables, from round trips
 * over sample(), or from command-line programs run by pipeThrough(), which therefore have to be
 * installed.
 */
#include "text/content_coding.h"

#include <gtest/gtest.h>

#include <functional>
#include <string>

#include "core/bytes/cpu.h"
#include "core/bytes/data_buffer.h"
#include "core/log/log_base.h"
#include "core/string/string_buffer.h"
#include "io/output.h"

using namespace tolvane;
using namespace std::string_literals;

namespace {

// The buffer starts with five characters that are cut off again at the end, so an encoder that
// replaced the text instead of appending to it would give a wrong result.
std::string encoded(const std::function<bool(StringBuffer&)>& encode) {
  StringBuffer out("kept ");
  EXPECT_TRUE(encode(out));
  return std::string(out.view().substr(5));
}

std::string decoded(const std::function<bool(DataBuffer&)>& decode) {
  DataBuffer out;
  EXPECT_TRUE(decode(out));
  return std::string(out.view());
}

std::string base64(const std::string& bytes) {
  return encoded([&](StringBuffer& out) { return ContentCoding::encodeBase64NoCrlf(bytes.data(), bytes.size(), out); });
}
std::string fromBase64(const std::string& text) {
  return decoded([&](DataBuffer& out) { return ContentCoding::decodeBase64(text.data(), text.size(), out); });
}
std::string quoted(const std::string& text, uint32_t lineLength = 76) {
  ContentCoding coding;
  coding.setLineLength(lineLength);
  return encoded([&](StringBuffer& out) { return coding.encodeQuotedPrintable(text.data(), text.size(), out); });
}
std::string fromQuoted(const std::string& text) {
  return decoded([&](DataBuffer& out) { return ContentCoding().decodeQuotedPrintable(text.data(), text.size(), out); });
}

// All byte values, in a length that ends anywhere in a group.
std::string sample(size_t length) {
  std::string bytes(length, '\0');
  // As 167 is odd, each full run of 256 bytes holds every value once, and i / 256 shifts the next
  // run. The bytes begin 0, 167, 78, and byte 256 is 1.
  for (size_t i = 0; i < length; i++) bytes[i] = char(i * 167 + i / 256);
  return bytes;
}

// What a program makes of some input.
std::string pipeThrough(const std::string& command, const std::string& input) {
  // The process number keeps test programs that run at the same time from sharing the file.
  const std::string path = testing::TempDir() + "tolvane_text_" + std::to_string(getpid());
  FILE* file = fopen(path.c_str(), "wb");
  fwrite(input.data(), 1, input.size(), file);
  fclose(file);
  std::string output;
  FILE* pipe = popen((command + " < " + path).c_str(), "r");
  char block[4096];
  // Appended by count, so zero bytes in the output survive.
  for (size_t n; (n = fread(block, 1, sizeof block, pipe)) > 0;) output.append(block, n);
  EXPECT_EQ(pclose(pipe), 0) << command;
  remove(path.c_str());
  return output;
}

}  // namespace

TEST(Base64, AllLengthsOnEveryPath) {
  const std::string all = sample(400);
  std::string plain;  // what the path without vectors writes
  // Zero has to come first: its round fills plain, which the round with all features is then
  // compared with.
  for (const uint32_t features : {0u, ~0u}) {
    const CpuMask mask(features);
    std::string joined;
    for (size_t n = 0; n <= all.size(); n++) {
      const std::string bytes = all.substr(0, n), text = base64(bytes);
      joined += text;
      EXPECT_EQ(fromBase64(text), bytes) << n;
      // Decoding ends at the padding sign, so what follows it must not change the result.
      EXPECT_EQ(fromBase64(text + "=!"), bytes) << n;
    }
    if (plain.empty()) plain = joined;
    EXPECT_EQ(joined, plain);
  }
  // FB FF FE splits into the six-bit values 62, 63, 63 and 62, which covers both characters that
  // the URL form replaces.
  EXPECT_EQ(base64("\xFB\xFF\xFEsure."), "+//+c3VyZS4=");
  EXPECT_EQ(encoded([](StringBuffer& out) { return ContentCoding::encodeBase64Url("\xFB\xFF", 2, out); }), "-_8=");
}

TEST(Base64, ReadsWhatItCan) {
  const struct {
    std::string text, bytes;
  } cases[] = {
      {"QU\r\nJD", "ABC"},    {"QQ==QUJD", "A"},    {"Q", ""},        {"", ""},
      {"Q\xFFU-_.JD", "ABC"}, {"QUI\0QUJD"s, "AB"}, {"QUJDQ", "ABC"},
  };
  // Foreign characters are skipped, while "=" and a zero byte end the text. A single character
  // left over holds only six bits and yields no byte, so "QUJDQ" gives just "ABC".
  for (const auto& c : cases) EXPECT_EQ(fromBase64(c.text), c.bytes) << c.text;
  // White space at any place of a long text
  const std::string bytes = sample(300), text = base64(bytes);
  // Steps of 7 reach every position in a group of four: 0, 3, 2, 1 and so on.
  for (size_t at = 0; at < text.size(); at += 7)
    EXPECT_EQ(fromBase64(std::string(text).insert(at, " \n")), bytes) << at;
  EXPECT_TRUE(ContentCoding::isBase64Text("QUJD\r\n+/= ", 10));
  EXPECT_FALSE(ContentCoding::isBase64Text("QU-D", 4));
  EXPECT_TRUE(ContentCoding::isUtf16LeBase64Text("\xFF\xFEQ\0Q\0", 6));
}

TEST(Base64, Lines) {
  const auto lines = [](size_t n, uint32_t lineLength) {
    ContentCoding coding;
    coding.setLineLength(lineLength);
    // Zero bytes encode as "A", which makes the expected lines easy to write.
    const std::string bytes(n, '\0');
    return encoded([&](StringBuffer& out) { return coding.encodeBase64(bytes.data(), n, out); });
  };
  // 57 bytes fill exactly 76 characters, and a full last line is followed by an empty one.
  EXPECT_EQ(lines(57, 76), std::string(76, 'A') + "\r\n\r\n");
  EXPECT_EQ(lines(58, 76), std::string(76, 'A') + "\r\nAA==\r\n");
  // A line length of 0 still breaks lines, here after 12 characters or 9 bytes.
  EXPECT_EQ(lines(10, 0), std::string(12, 'A') + "\r\nAA==\r\n");
  EXPECT_EQ(lines(0, 76), "");
}

// An octet string in PEM form, with the last line short, full and just begun.
TEST(Base64, OpensslReadsPemLines) {
  // A PEM line of 64 characters holds 48 bytes, so these lengths lie around one and two full
  // lines.
  for (const size_t length : {3, 46, 47, 48, 49, 50, 95, 96, 97}) {
    // Tag 4, then the length in one byte. That short form reaches 127, and the longest content
    // here is 95.
    const std::string der = "\x04" + std::string(1, char(length - 2)) + std::string(length - 2, 'x');
    const std::string body =
        encoded([&](StringBuffer& out) { return ContentCoding::encodePemLines(der.data(), der.size(), out); });
    const std::string pem = "-----BEGIN DATA-----\r\n" + body + "-----END DATA-----\r\n";
    EXPECT_EQ(pipeThrough("openssl asn1parse -noout -out /dev/stdout", pem), der) << length;
  }
}

// Each row must hold in both directions. A line has room for 75 characters before the "=" of a
// soft break, and an escape is not split: after 73 letters "=E9" moves to the next line. The F
// after "=FF" is escaped because the decoder takes "=FFFFFF3D" for one sign-extended byte.
TEST(QuotedPrintable, Rules) {
  const struct {
    std::string text, encoded;
  } cases[] = {
      {".x\r\n.", "=2Ex\r\n=2E"},
      {"From me", "=46rom me"},
      {"Fro", "Fro"},
      {"a \r\nb\t", "a=20\r\nb=09"},
      {"\n\r", "=0A=0D"},
      {"a=b\xE9", "a=3Db=E9"},
      {"a b", "a b"},
      {"\377FFFF3D", "=FF=46FFF3D"},
      {std::string(80, 'a'), std::string(75, 'a') + "=\r\naaaaa"},
      {std::string(75, 'a') + "\r\n", std::string(75, 'a') + "\r\n"},
      {std::string(73, 'a') + "\xE9", std::string(73, 'a') + "=\r\n=E9"},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(quoted(c.text), c.encoded);
    EXPECT_EQ(fromQuoted(c.encoded), c.text);
  }
  // Read in one direction only, since encoding the result would not give the text back. A lone
  // line feed becomes CR LF and loses the blanks before it, whereas blanks before CR LF stay.
  // Broken escapes are kept as they are.
  const std::pair<std::string, std::string> lenient[] = {
      {"a=\r\nb", "ab"},
      {"a= \t\nb", "ab"},
      {"a=4", "a=4"},
      {"x=zz", "x=zz"},
      {"a  \nb", "a\r\nb"},
      {"  \r\nb", "  \r\nb"},
      {"=c3=A0\n", "\xC3\xA0\r\n"},
      {"\xC3\xA0\n\xC3\xBD\n", "\xC3\xA0\r\n\xC3\xBD\r\n"},
      {"=FFFFFFE9", "\xE9"},
      {"a\0b"s, "a"},
      {"=", ""},
  };
  for (const auto& [text, bytes] : lenient) EXPECT_EQ(fromQuoted(text), bytes) << text;
  DataBuffer out;
  // Empty input is refused, so it cannot be a row above, where decoded() expects success.
  EXPECT_FALSE(ContentCoding().decodeQuotedPrintable("", 0, out));
}

TEST(OtherEncodings, Base32Base58Base43) {
  LogNull log;
  const auto to32 = [](const std::string& s) {
    return encoded([&](StringBuffer& out) { return ContentCoding::encodeBase32(s.data(), s.size(), out); });
  };
  const auto from32 = [](const std::string& s) {
    return decoded([&](DataBuffer& out) { return ContentCoding::decodeBase32(s.data(), s.size(), out); });
  };
  const auto to58 = [&](const std::string& s) {
    return encoded([&](StringBuffer& out) { return ContentCoding::encodeBase58(s.data(), s.size(), out, log); });
  };
  const auto from58 = [&](const std::string& s) {
    return decoded([&](DataBuffer& out) { return ContentCoding::decodeBase58(s.c_str(), out, log); });
  };
  const auto to43 = [](const std::string& s) {
    return encoded([&](StringBuffer& out) { return ContentCoding::encodeEda(s.data(), s.size(), out); });
  };
  const auto from43 = [](const std::string& s) {
    return decoded([&](DataBuffer& out) { return ContentCoding::decodeEda(s.data(), s.size(), out); });
  };
  // Every sample but the empty one begins with a zero byte, so the round trips also prove that
  // leading zeros are kept.
  for (size_t n = 0; n < 70; n++) {
    const std::string bytes = sample(n);
    EXPECT_EQ(from32(to32(bytes)), bytes);
    EXPECT_EQ(from58(to58(bytes)), bytes);
    EXPECT_EQ(from43(to43(bytes)), bytes);
  }
  for (const size_t n : {500, 5001, 70000}) {  // which are converted piece by piece
    const std::string bytes = sample(n);
    EXPECT_EQ(from58(to58(bytes)), bytes);
  }
  EXPECT_EQ(to32("abc"), "MFRGG===");
  EXPECT_EQ(from32("mfrgg==="), "abc");
  EXPECT_EQ(from32("MFRGG"), "abc");
  EXPECT_EQ(from32("MFRGGMFRGGMFR"), from32("MFRGGMFRGGMFR==="));
  // Each leading zero byte becomes a "1", the digit for zero, and the value 1 becomes "2".
  EXPECT_EQ(to58("\0\0\1"s), "112");
  EXPECT_EQ(to58("Hello World!"), "2NEpo7TZRRrLZSi2U");
  // 255 is 5 * 43 + 40, and "." is digit 40.
  EXPECT_EQ(to43("\xFF"), "5.");
  // Two bytes take three digits, as 43 * 43 * 43 is 79507 and covers all 65536 values; the zeros
  // in front are kept.
  EXPECT_EQ(to43("\0\1"s), "001");
  DataBuffer out;
  for (const char* text : {"0", "1O", "aI", "l", "a b", "\xC3\xA9"})
    EXPECT_FALSE(ContentCoding::decodeBase58(text, out, log)) << text;
}

TEST(OtherEncodings, IntoASink) {
  LogNull log;
  _qxIoParams io;
  std::string text = sample(250000);
  // sample() by itself never has CR followed by LF, so the real line breaks that quoted-printable
  // keeps are put in here. The size stays the same.
  for (size_t i = 5000; i < text.size(); i += 5000) text.replace(i, 2, "\r\n");
  const ContentCoding coding;
  StringBuffer base64, quoted;
  DataBuffer base64Written, quotedWritten;
  OutputDataBuffer base64Sink(base64Written), quotedSink(quotedWritten);
  coding.encodeBase64(text.data(), text.size(), base64);
  coding.encodeQuotedPrintable(text.data(), text.size(), quoted);
  EXPECT_TRUE(coding.encodeBase64ToOutput(text.data(), text.size(), base64Sink, io, log));
  EXPECT_TRUE(coding.encodeQuotedPrintableToOutput(text.data(), text.size(), quotedSink, io, log));
  // Compared inside EXPECT_TRUE so that a failure does not print the whole texts.
  EXPECT_TRUE(base64Written.view() == base64.view());
  EXPECT_TRUE(quotedWritten.view() == quoted.view());
}

// The same bytes, written by other programs and read by them.
TEST(OtherEncodings, AgreeWithOtherPrograms) {
  // The length leaves one byte over in groups of three and three in groups of five, so both
  // encodings end in padding.
  const std::string bytes = sample(100003);
  EXPECT_EQ(base64(bytes), pipeThrough("base64 -w 0", bytes));
  EXPECT_EQ(encoded([&](StringBuffer& out) { return ContentCoding::encodeBase32(bytes.data(), bytes.size(), out); }),
            pipeThrough("base32 -w 0", bytes));
  ContentCoding coding;
  const std::string lines =
      encoded([&](StringBuffer& out) { return coding.encodeBase64(bytes.data(), bytes.size(), out); });
  EXPECT_EQ(pipeThrough("tr -d '\\r' | openssl base64 -d", lines), bytes);
  EXPECT_EQ(pipeThrough("perl -MMIME::QuotedPrint -0777 -ne 'binmode STDOUT; print decode_qp($_)'", quoted(bytes)),
            bytes);
  // The last argument makes encode_qp escape line feeds as data; otherwise they would come back as
  // CR LF.
  EXPECT_EQ(fromQuoted(pipeThrough("perl -MMIME::QuotedPrint -0777 -ne 'print encode_qp($_, qq(\\r\\n), 1)'", bytes)),
            bytes);
}
