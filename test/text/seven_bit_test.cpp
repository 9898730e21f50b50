// The encodings that keep to seven bits: ISO-2022-JP, ISO-2022-KR and the two forms of UTF-7.
#include <gtest/gtest.h>

#include <string>

#include "core/bytes/data_buffer.h"
#include "core/log/log_base.h"
#include "text/encoding_convert.h"
#include "text/iso2022.h"
#include "text/utf7.h"

using namespace tolvane;
using namespace std::string_literals;

namespace {

using Transform = void (*)(const void*, size_t, DataBuffer&);

// Copies the output with its length, so zero bytes in it would count in the comparison too.
std::string run(Transform transform, const std::string& text) {
  DataBuffer out;
  transform(text.data(), text.size(), out);
  return std::string(out.view());
}

// Fits the encoder to Transform, the one function type that the table holds; what lands in out is
// all that gets compared.
void toJp(const void* p, size_t n, DataBuffer& out) { Japanese::shiftJisToIso2022Jp(p, n, out); }
void toKr(const void* p, size_t n, DataBuffer& out) { Korean::eucKrToIso2022Kr(p, n, out); }

}  // namespace

// The texts switch character sets by escape sequences: after ESC $ B two bytes make a character,
// after ESC ( B one does. In the first row "0!" is 30 21, which Shift_JIS writes as 88 9F. The
// Korean form names its set once at the start, by ESC $ ) C, and then turns it on and off with 0E
// and 0F; "0!" there is B0 A1 with the high bits taken off. Half a character at the end gives no
// output.
TEST(SevenBit, Iso2022) {
  const struct {
    Transform transform;
    // The literals are split where the next letter would otherwise be read as a further hex digit
    // of the escape before it.
    std::string from, to;
  } cases[] = {
      {Japanese::iso2022JpToShiftJis, "\x1B$B0!\x1B(BA",
       "\x88\x9F"
       "A"},
      {Japanese::iso2022JpToShiftJis, "\x1B$B$\"\r\n$\"", "\x82\xA0\r\n$\""},  // a line end ends the mode
      {Japanese::iso2022JpToShiftJis, "\x1B(I1", "\xB1"},
      {Japanese::iso2022JpToShiftJis,
       "\x0E"
       "1\x0F"
       "1",
       "\xB1"
       "1"},
      {Japanese::iso2022JpToShiftJis, "\x1B$By!|{", "\xFA\x5C\x81\xCA"},
      {Japanese::iso2022JpToShiftJis, "\x1B\x1B$", ""},
      {Japanese::iso2022JpToShiftJis, "\x1B$B0", ""},
      {toJp,
       "\x88\x9F"
       "A",
       "\x1B$B0!\x1B(BA"},
      {toJp, "\x88\x9F\r\n", "\x1B$B0!\x1B(B\r\n"},
      {toJp, "\xFA\x80", "\x1B$ByD\x1B(B"},
      {toJp, "\xFC\x4B", "\x1B$B|n\x1B(B"},
      {toJp, "\xB6\xDE\xCA\xDF\xB1\xDE", "\x1B$B%,%Q%\"!+\x1B(B"},  // voice marks join where they can
      {toJp, "\xB3\xDE", "\x1B$B%t\x1B(B"},
      {toJp,
       "a\xF0\x40\xFA\x4A\x80"
       "b\x88",
       "ab"},  // without a form
      {Korean::iso2022KrToEucKr,
       "\x1B$)C\x0E"
       "0!\x0F"
       "A\x1B.",
       "\xB0\xA1"
       "A."},
      {Korean::iso2022KrToEucKr,
       "\x0E"
       "0",
       ""},
      {toKr,
       "\xB0\xA1"
       "A",
       "\x1B$)C\x0E"
       "0!\x0F"
       "A"},
      {toKr,
       "\x8C\x63"
       "A\xFF",
       "\x1B$)CA"},
      {toKr, "", ""},
  };
  // The input is printed with its escapes, since control bytes such as ESC would garble the
  // message.
  for (const auto& c : cases) EXPECT_EQ(run(c.transform, c.from), c.to) << testing::PrintToString(c.from);
}

// What Python writes for the same texts.
TEST(SevenBit, WholeTexts) {
  // The rows are checked both ways, so they hold the very form that the encoder chooses. In the
  // last one, ü and ß are 00FC 00DF, hence "APwA3w", and the hyphen must stay, because the "e"
  // behind it would otherwise be read as base64.
  const struct {
    uint32_t codePage;
    std::string utf8, encoded;
  } cases[] = {
      {50220,
       "\xE6\x97\xA5\xE6\x9C\xAC\xE8\xAA\x9E\xE3\x83\x86\xE3\x82\xB9\xE3\x83\x88, abc\x0D\x0A\xE6\x94\xB9\xE8\xA1\x8C",
       "\x1B$BF|K\\8l%F%9%H\x1B(B, abc\x0D\x0A\x1B$B2~9T\x1B(B"},
      {50225, "\xED\x95\x9C\xEA\xB5\xAD\xEC\x96\xB4 \xEC\x8B\x9C\xED\x97\x98 abc",
       "\x1B$)C\x0EGQ19>n\x0F \x0E=CGh\x0F abc"},
      {52936, "a~b \xE4\xB8\xAD\xE6\x96\x87, abc\x0A\xE6\x94\xB9", "a~~b ~{VPND~}, abc\x0A~{8D~}"},
      {51932, "\xE6\x97\xA5\xE6\x9C\xAC\xE8\xAA\x9E\xEF\xBE\x83\xEF\xBD\xBD\xEF\xBE\x84",
       "\xC6\xFC\xCB\xDC\xB8\xEC\x8E\xC3\x8E\xBD\x8E\xC4"},
      {65000,
       "Gr\xC3\xBC\xC3\x9F"
       "e, \xE4\xB8\x96\xE7\x95\x8C",
       "Gr+APwA3w-e, +ThZ1TA-"},
  };
  LogNull log;
  for (const auto& c : cases) {
    DataBuffer encoded, decoded;
    EXPECT_TRUE(EncodingConvert().EncConvert(65001, c.codePage, c.utf8.data(), c.utf8.size(), encoded, log));
    EXPECT_EQ(encoded.view(), c.encoded);
    EXPECT_TRUE(EncodingConvert().EncConvert(c.codePage, 65001, c.encoded.data(), c.encoded.size(), decoded, log));
    EXPECT_EQ(decoded.view(), c.utf8);
  }
}

TEST(SevenBit, Utf7) {
  // The mailbox form of IMAP opens a run with & in place of + and keeps printable characters out
  // of runs. So "é+é&" is a single run in UTF-7, "+AOkAKwDpACY-", while the mailbox form closes
  // its run before the plus and opens a new one behind it.
  const struct {
    std::string utf8, utf7, mailbox;
  } cases[] = {
      {"Hi Mom -\xE2\x98\xBA-!", "Hi Mom -+Jjo--+ACE-", "Hi Mom -&Jjo--!"},
      {"A+B", "A+-B", "A+B"},
      {"&", "+ACY-", "&-"},
      {"\xC3\xA9", "+AOk-", "&AOk-"},
      {"\xC3\xA9+\xC3\xA9&", "+AOkAKwDpACY-", "&AOk-+&AOk-&-"},
      {"Entw\xC3\xBCrfe/~x\\", "Entw+APw-rfe/+AH4-x+AFw-", "Entw&APw-rfe/~x\\"},
      {"\xF0\x9F\x98\x80", "+2D3eAA-", "&2D3eAA-"},
  };
  LogNull log;
  for (const auto& c : cases) {
    DataBuffer utf16, utf7, mailbox, back, backFromMailbox;
    EncodingConvert().EncConvert(65001, 1200, c.utf8.data(), c.utf8.size(), utf16, log).anyway();
    EXPECT_TRUE(utf16ToUtf7(utf16.getData(), utf16.getSize(), utf7));
    EXPECT_EQ(utf7.view(), c.utf7);
    EXPECT_TRUE(utf7ToUtf16(utf7.getData(), utf7.getSize(), back));
    EXPECT_TRUE(back.equals(utf16));
    EXPECT_TRUE(utf16ToImapUtf7(utf16, mailbox));
    EXPECT_EQ(mailbox.view(), c.mailbox);
    EXPECT_TRUE(imapUtf7ToUtf16(mailbox, backFromMailbox));
    EXPECT_TRUE(backFromMailbox.equals(utf16));
  }
  // Malformed texts return false but still yield the units that could be read. "+AOl-" holds 18
  // bits: 16 make 00E9, and the two left over are 01, not zero, so it is malformed. "+AOk" leaves
  // 00 and may end without its hyphen. In "+AO!" 12 bits are too few for a unit and are dropped.
  const struct {
    // The suffix s on the units keeps their zero bytes, at which a plain literal would end.
    std::string utf7, units;
    bool wellFormed;
  } odd[] = {
      {"+AOk", "\xE9\0"s, true},      {"+", "", false}, {"+AOl-", "\xE9\0"s, false}, {"+AO!", "!\0"s, false},
      {"a\xE9", "a\0\xE9\0"s, false},
  };
  for (const auto& c : odd) {
    DataBuffer units;
    EXPECT_EQ(utf7ToUtf16(c.utf7.data(), c.utf7.size(), units), c.wellFormed) << c.utf7;
    EXPECT_EQ(units.view(), c.units) << c.utf7;
  }
}
