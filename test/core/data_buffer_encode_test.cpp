/*
 * Checks how DataBuffer writes bytes as text and reads them back, how it guesses and converts
 * character sets, and how it fills up blocks and takes the filling off again. Tables fix the exact
 * results; encodings and padding are also run there and back over a range of lengths, so that full
 * and partly filled groups both occur.
 */
#include <gtest/gtest.h>

#include <random>
#include <string>

#include "core/bytes/data_buffer.h"
#include "core/log/log_base.h"
#include "core/string/string_buffer.h"

using namespace tolvane;

TEST(BufferEncode, WritesEveryEncoding) {
  // " HEX " is accepted with its blanks and capitals, but "Thumbprint" further down is not. For
  // decimal the bytes form one number with the highest byte first, so 01 00 gives 256. base64url
  // drops the = signs that modBase64 keeps.
  const struct {
    const char* encoding;
    std::string_view bytes;
    const char* text;
  } kCases[] = {
      {" HEX ", "\xFB\x0A", "FB0A"},   {"hexlower", "\xFB\x0A", "fb0a"}, {"thumbprint", "\xFB\x0A", "fb:0a"},
      {"base64", "\xFB", "+w=="},      {"base64url", "\xFB", "-w"},      {"modBase64", "\xFB", "-w=="},
      {"decimal", {"\1\0", 2}, "256"}, {"declist", "\1\xFF", "1,255"},   {"declist", "", ""},
      {"json", "a\"", "a\\\""},        {"url", "a b", "a%20b"},          {"base32", "f", "MY======"},
      {"ascii", "ab", "ab"},           {"B", "a", "=?utf-8?B?YQ==?="},
  };
  for (auto& c : kCases) {
    DataBuffer db;
    StringBuffer out(">");
    db.append(c.bytes);
    EXPECT_TRUE(db.encodeDB(c.encoding, out)) << c.encoding;
    // The > shows that encodeDB adds to the text that is already there.
    EXPECT_EQ(out.view(), ">" + std::string(c.text)) << c.encoding;
  }
  StringBuffer out("old");
  for (const char* unknown : {"Thumbprint", "none", ""}) {
    EXPECT_FALSE(DataBuffer::encodeBytes(unknown, "a", 1, out)) << unknown;
    // An unknown name also empties the output, so "old" does not survive the first failure.
    EXPECT_EQ(out.getSize(), 0u);
  }
}

TEST(BufferEncode, ReadsWhatItWrote) {
  std::mt19937 random(1);
  for (const char* encoding : {"base64", "base64_mime", "base64url", "modBase64", "base32", "base58", "hex", "hexlower",
                               "fingerprint", "declist", "qp", "url", "eda"}) {
    for (size_t n = 0; n < 70; ++n) {
      std::string bytes;
      while (bytes.size() < n) bytes += char(random());
      StringBuffer text;
      DataBuffer back;
      // A byte in front, to see that decoding appends and does not replace.
      back.appendChar('>');
      ASSERT_TRUE(DataBuffer::encodeBytes(encoding, bytes.data(), n, text)) << encoding;
      ASSERT_TRUE(back.appendEncoded(text.getString(), encoding)) << encoding << " " << text.getString();
      ASSERT_EQ(back.view(), ">" + bytes) << encoding << " " << n;
    }
  }
  DataBuffer db;
  // For a charset name the UTF-8 text is converted: C3 A9 becomes the single byte E9. The number
  // 256 then adds 01 00, three bytes in all.
  EXPECT_TRUE(db.appendEncoded("\xC3\xA9", "windows-1252"));
  EXPECT_TRUE(db.appendEncoded("256", "decimal"));
  EXPECT_EQ(db.view(), std::string_view("\xE9\1\0", 3));
  EXPECT_FALSE(db.appendEncoded("a", "uu"));
  EXPECT_FALSE(db.appendEncoded("a", nullptr));
}

TEST(BufferCharset, GuessesTheCodePage) {
  // FF FE opens both the UTF-32 and the UTF-16 mark, so the two zeros behind it have to decide
  // between 12000 and 1200. Without a mark, zeros in every other place give 1200 or 1201, but not
  // when the text begins with C3 A9. -1 means no guess.
  const struct {
    std::string_view bytes;
    int codePage;
  } kCases[] = {{{"\xFF\xFE\0\0A\0", 6}, 12000},
                {{"\xFF\xFE"
                  "A\0",
                  4},
                 1200},
                {{"A\0B\0", 4}, 1200},
                {{"\0A", 2}, 1201},
                {{"\xC3\xA9\0a\0b\0c", 8}, -1},
                {"\xEF\xBB\xBF", 65001},
                {"plain text", -1},
                {"", -1}};
  for (auto& c : kCases) {
    DataBuffer db;
    db.append(c.bytes);
    EXPECT_EQ(db.detectObviousCodePage(), c.codePage);
  }
}

TEST(BufferCharset, BringsXmlToUtf8) {
  // An encoding counts in the XML declaration but not as an attribute of an element. The
  // declaration keeps its old name after the conversion, and a UTF-8 mark is removed.
  const struct {
    std::string_view before, after;
  } kCases[] = {
      {"<?xml encoding = \"ISO-8859-1\" ?>\xE9", "<?xml encoding = \"ISO-8859-1\" ?>\xC3\xA9"},
      {"<?xml encoding='windows-1252'?>\x80", "<?xml encoding='windows-1252'?>\xE2\x82\xAC"},
      {"<a encoding=\"iso-8859-1\">\xE9", "<a encoding=\"iso-8859-1\">\xE9"},
      {"\xEF\xBB\xBF<a/>", "<a/>"},
      {{"<\0a\0>\0", 6}, "<a>"},
      {{"\0<\0a\0>", 6}, "<a>"},
  };
  LogNull log;
  for (auto& c : kCases) {
    DataBuffer db;
    db.append(c.before);
    EXPECT_TRUE(db.convertXmlToUtf8(log));
    EXPECT_EQ(db.view(), c.after);
  }
  StringBuffer name;
  EXPECT_TRUE(DataBuffer::getXmlEncoding("<?xml Encoding = 'utf-16'?>", name));
  EXPECT_STREQ(name.getString(), "utf-16");
  // The value has no closing quote, so there is no name to return.
  EXPECT_FALSE(DataBuffer::getXmlEncoding("<?xml encoding=\"", name));
}

TEST(BufferPadding, FillsAndRemoves) {
  for (int scheme = 0; scheme <= 5; ++scheme) {
    for (int block : {8, 16}) {
      for (size_t n = 0; n <= 16; ++n) {
        const std::string plain(n, 'p');
        DataBuffer db;
        db.append(plain);
        const uint32_t added = db.appendPadding(scheme, block);
        const uint32_t rest = uint32_t(block - n % block);
        // With n = 16 and block = 16, rest is 16: schemes 0 and 1 add a whole block, 2 to 4 add
        // nothing. Scheme 5 never adds anything.
        EXPECT_EQ(added, scheme > 4 || (scheme > 1 && rest == uint32_t(block)) ? 0 : rest);
        EXPECT_TRUE(db.unpad(scheme, uint32_t(block)));
        EXPECT_EQ(db.view().substr(0, n), plain);
        // unpad shortens the buffer for schemes 0 and 1; for the others it returns true and leaves
        // the filling in place.
        EXPECT_EQ(db.getSize(), scheme < 2 ? n : n + added);
      }
    }
  }
  // The last byte tells how many to remove, and that many bytes at the end must be equal. In 3 3 2
  // the last two differ, so all three stay; 3 3 3 3 loses three. unpad returns true either way.
  const struct {
    std::string_view bytes;
    uint32_t left;  // after the padding of scheme 0 was taken off
  } kCases[] = {{"\3\3\2", 3}, {"\3\3\3\3", 1}, {"\2\2", 0}, {"a\2\2\2", 2}, {"", 0}};
  for (auto& c : kCases) {
    DataBuffer db;
    db.append(c.bytes);
    EXPECT_TRUE(db.unpad(0, 16));
    EXPECT_EQ(db.getSize(), c.left);
  }
}
