/*
 * Converts literal, generated and randomly damaged texts with EncodingConvert and compares bytes,
 * return value and the flag for unconvertible input with tables, with the system's iconv or with a
 * second run. Most tests go through convert(), which builds a new converter for each call, so that
 * no setting carries over from one row to the next. EncodingStream is measured against the same
 * helper: its pieces must add up to what a single call gives. The two GB 18030 tests need an iconv
 * that knows this encoding and stop at once without it.
 */
#include "text/encoding_convert.h"

#include <gtest/gtest.h>
#include <iconv.h>

#include <random>
#include <string>
#include <vector>

#include "core/bytes/cpu.h"
#include "core/bytes/data_buffer.h"
#include "core/log/log_base.h"
#include "text/encoding_stream.h"
#include "text/utf.h"

using namespace tolvane;
using namespace std::string_literals;

namespace {

// Outcome of one conversion, compared as a whole. The defaults describe a clean success, so a row
// that lists only bytes also demands a true result and no unconvertible flag.
struct Converted {
  std::string bytes;
  bool result = true;
  bool unconvertible = false;
  bool operator==(const Converted&) const = default;
};

// GoogleTest finds this by argument-dependent lookup and calls it when a comparison fails.
// Hexadecimal keeps NULs and broken sequences readable: "A\x81" prints as 41 81.
void PrintTo(const Converted& c, std::ostream* out) {
  for (unsigned char b : c.bytes) *out << "0123456789ABCDEF"[b >> 4] << "0123456789ABCDEF"[b & 15] << ' ';
  *out << (c.result ? "true" : "false") << (c.unconvertible ? ", unconvertible" : "");
}

// Runs one conversion with a new converter. The buffer starts with "kept", which must survive
// because output is appended, and these four bytes are cut off before the result is returned.
// Action 0 is set explicitly even when a row names none, and it differs from what an untouched
// converter does.
Converted convert(uint32_t from, uint32_t to, const std::string& text, uint32_t action = 0,
                  const std::string& error = {}, uint32_t alternative = 0) {
  LogNull log;
  DataBuffer out;
  out.appendStr("kept");
  EncodingConvert convert;
  convert.setErrorAction(action);
  convert.setErrorBytes(error.data(), int(error.size()));
  convert.setAltToCodePage(alternative);
  const bool result = convert.EncConvert(from, to, text.data(), text.size(), out, log);
  EXPECT_EQ(out.view().substr(0, 4), "kept");
  return {std::string(out.view().substr(4)), result, convert.hasUnconvertible()};
}

// U+1F600 lies beyond the 16-bit range: four bytes in UTF-8, the surrogate pair D83D DE00 in
// UTF-16.
constexpr char kEmoji[] = "\xF0\x9F\x98\x80";

}  // namespace

// The same four characters, U+0041, U+00E9, U+20AC and U+1F600, stand in six forms, and each form
// is converted to each, itself included, which makes 36 pairs. They need one, two, three and four
// bytes in UTF-8, so each sequence length is met.
TEST(EncodingConvert, BetweenUnicodeForms) {
  const struct {
    uint32_t codePage;
    // A std::string with the s suffix, because the UTF-16 and UTF-32 forms contain NULs at which a
    // plain C string would end.
    std::string bytes;
  } forms[] = {
      {65001, "A\xC3\xA9\xE2\x82\xAC\xF0\x9F\x98\x80"},
      {1200, "A\0\xE9\0\xAC\x20\x3D\xD8\x00\xDE"s},
      {1201, "\0A\0\xE9\x20\xAC\xD8\x3D\xDE\0"s},
      {12000, "A\0\0\0\xE9\0\0\0\xAC\x20\0\0\x00\xF6\x01\0"s},
      {12001, "\0\0\0A\0\0\0\xE9\0\0\x20\xAC\0\x01\xF6\0"s},
      {65000, "A+AOkgrNg93gA-"},
  };
  for (const auto& from : forms) {
    for (const auto& to : forms) {
      EXPECT_EQ(convert(from.codePage, to.codePage, from.bytes), (Converted{to.bytes}))
          << from.codePage << " " << to.codePage;
    }
  }
}

// Each row is one conversion with its complete outcome. A character that the target lacks gives
// false with the flag set. Damaged input gives true with the flag set, except in the row from
// 65001 to 12000, which expects false. Half a unit at the end of UTF-16 can give false without the
// flag.
TEST(EncodingConvert, Rules) {
  const struct {
    uint32_t from, to;
    std::string text;
    Converted expected;
    // As the rows show, 0 leaves the character out, 1 writes errorBytes, 2 writes a hexadecimal
    // reference such as &#x20AC;, 6 writes the character in the alternative code page, 7 copies
    // the source bytes, and 8 turns a bad byte into a unit of the target, 81 becoming 81 00 in
    // 1200.
    uint32_t action = 0;
    std::string errorBytes = {};
    uint32_t alternative = 0;
  } cases[] = {
      // Nothing to convert, and what is never converted
      {1252, 1252, "\x81", {"\x81"}},
      {0, 65001, "\xE9", {"\xE9"}},
      {1252, 0, "\xE9", {"\xE9"}},
      {1252, 65001, "%PDF-1.\xE9", {"%PDF-1.\xE9"}},
      {1, 65001, "QQ==", {"", false}},
      {1252, 20000, "A", {"", false}},
      // Byte-order marks
      {1200, 65001, "\xFE\xFF\0A"s, {"A"}},
      {1201,
       65001,
       "\xFF\xFE"
       "A\0"s,
       {"A"}},
      {12000, 1252, "\0\0\xFE\xFF\0\0\0A"s, {"A"}},
      {65001,
       1252,
       "\xEF\xBB\xBF"
       "A",
       {"A"}},
      {65001, 1252, "\xEF\xBB\xBF", {""}},
      // A second code of a character, as other programs write it
      {932, 65001, "\x87\x90\xEE\xE0\xFA\x4A", {"≒髙Ⅰ"}},
      {65001, 932, "≒髙Ⅰ", {"\x81\xE0\xFB\xFC\x87\x54"}},
      {950, 65001, "\xA2\xA4\xA2\xCC", {"═十"}},
      {51932, 65001, "\xAD\xF0\xAD\xF5", {"≒√"}},
      // What a page lacks, in a whole character each time
      {65001, 28591, "A\xE2\x82\xAC", {"A\x80"}},
      {65001, 28597, "A\xE4\xB8\x80", {"A", false, true}},
      {1200, 1252, "\x00\x4E"s, {"?", false, true}, 1, "?"},
      {65001, 1252, "<"s + kEmoji + ">", {"<?>", false, true}, 1, "?"},
      {1200, 20127, "\xAC\x20", {"&#x20AC;", false, true}, 2},
      {65001, 1252, "<"s + kEmoji + ">", {"<&#x1F600;>", false, true}, 2},
      {932, 1252, "\x88\x9F", {"&#x4E9C;", false, true}, 2},
      {65001, 1252, "<"s + kEmoji + ">", {"<"s + kEmoji + ">", false, true}, 6, "", 65001},
      {65001, 1252, "<"s + kEmoji + ">", {"<"s + kEmoji + ">", false, true}, 7},
      // Bytes that are no text: never a failure, always flagged
      {1252,
       65001,
       "A\x81"
       "B",
       {"AB", true, true}},
      {1252,
       65001,
       "A\x81"
       "B",
       {"A\x81"
        "B",
        true, true},
       7},
      {1252,
       65001,
       "A\x81"
       "B",
       {"A&#xFFFD;B", true, true},
       2},
      {1252,
       1251,
       "A\x81"
       "B",
       {"A(none)B", true, true},
       1,
       "(none)"},
      {1252, 1200, "A\x81", {"A\0"s, true, true}},
      {1252, 1200, "A\x81", {"A\0\x81\0"s, true, true}, 8},
      {1252,
       1200,
       "\x81"
       "A",
       {"?\0A\0"s, true, true},
       1,
       "?"},
      {1252,
       1201,
       "\x81"
       "A",
       {"\0&\0#\0x\0F\0F\0F\0D\0;\0A"s, true, true},
       2},
      {932,
       65001,
       "A\x81\x20"
       "B",
       {"A B", true, true}},
      {932,
       65001,
       "A\x81\x20"
       "B",
       {"A?B", true, true},
       1,
       "?"},
      {932, 65001, "A\x81", {"A", true, true}},
      {20127,
       65001,
       "A\xC3\xA9"
       "B",
       {"AB", true, true}},
      {20127, 1252, "A\xE9", {"A\xE9"}},
      // Malformed UTF-8: a byte at a time, and the next character survives
      {65001, 1252, "\xC3(\xC3\xA9", {"(\xE9", true, true}},
      {65001, 1252, "\xC0\xAF\xE0\x80\xAF\xF4\x90\x80\x80.", {".", true, true}},
      {65001, 1252, "a\xE2\x82", {"a??", true, true}, 1, "?"},
      {65001, 12000, "a\x80", {"a\0\0\0"s, false, true}},
      // Surrogates: alone they keep their three-byte form
      {1200,
       65001,
       "\x00\xD8"
       "A\0"s,
       {"\xED\xA0\x80"
        "A"}},
      {65001,
       1200,
       "\xED\xA0\x80"
       "A",
       {"\x00\xD8"
        "A\0"s}},
      // Half a unit at the end
      {1200, 65001, "A\0B"s, {"A", false}},
      {1200, 1252, "A\0B"s, {"A"}},
      {1200, 1252, "A", {"", false}},
      {1201, 65001, "\0AB"s, {"A"}},
      // Beyond Unicode
      {12000, 65001, "A\0\0\0\0\0\x11\0B\0\0\0"s, {"AB", true, true}},
      // Arabic: digits become ASCII where a page has no others, and turn round in Mac texts
      {1200, 1256, "\x61\x06\xF2\x06", {"12"}},
      {10004, 65001, "\xB1\xB2", {"21"}},
      {10004,
       65001,
       "\xC7\xB1\xB2\xC8",
       {"\xD8\xA7"
        "21"
        "\xD8\xA8"}},
      // The seven-bit encodings
      {50220,
       65001,
       "\x1B$B0!\x1B(BA",
       {"\xE4\xBA\x9C"
        "A"}},
      {65001,
       50220,
       "\xE4\xBA\x9C"
       "A",
       {"\x1B$B0!\x1B(BA"}},
      {65001, 50220, "\xE4\xBA\x9C\xC3\xA9", {"\x1B$B0!\x1B(B?", false, true}, 1, "?"},
      {65001, 50220, "a\xEE\x80\x80", {"a", false, true}},  // user-defined
      {50225,
       65001,
       "\x1B$)C\x0E"
       "0!\x0F"
       "A",
       {"\xEA\xB0\x80"
        "A"}},
      {65001,
       50225,
       "\xEA\xB0\x80",
       {"\x1B$)C\x0E"
        "0!\x0F"}},
      {65001, 50225, "a\xEB\x98\xA0", {"\x1B$)Ca", false, true}},  // only in the larger Korean page
  };
  for (const auto& c : cases) {
    // Wrapping the input in Converted borrows PrintTo, so a failure shows the source text in
    // hexadecimal too; the "true" printed behind it has no meaning there.
    EXPECT_EQ(convert(c.from, c.to, c.text, c.action, c.errorBytes, c.alternative), c.expected)
        << c.from << " to " << c.to << ", action " << c.action << ": " << testing::PrintToString(Converted{c.text});
  }
}

// Every length around the steps of the fast paths and of the blocks, with a pair of surrogates that wanders through.
TEST(EncodingConvert, LongTexts) {
  for (const uint32_t codePage : {1200u, 1201u, 12000u, 936u}) {
    // With 4094 letters in front, the four bytes of the emoji take offsets 4094 to 4097 and
    // straddle 4096. With 4095, the UTF-16 form has its high surrogate at byte 8190 and its low
    // one at 8192, so the way back is cut between the two.
    for (size_t length : {15, 16, 17, 63, 64, 4093, 4094, 4095, 4096, 4097, 8191, 8192, 20000}) {
      std::string text(length, 'x');
      // For 936 an ideograph of two bytes takes the place of the emoji, so a character of more
      // than one byte still moves across the boundaries.
      text += codePage == 936 ? "\xE4\xBA\x9C" : kEmoji;
      // Text has to follow the wandering character, otherwise a converter that loses its place
      // after a boundary could still pass.
      text.append(40, 'y').append("\xC3\xA9");
      const Converted there = convert(65001, codePage, text);
      EXPECT_TRUE(there.result);
      EXPECT_EQ(convert(codePage, 65001, there.bytes).bytes, text) << codePage << " " << length;
    }
  }
}

// Three calls fill one buffer: UTF-16BE gives FE FF 00 41, an unknown charset name falls back to
// UTF-8 with its mark, EF BB BF 41, and 28605 has no mark and adds 41 alone.
TEST(EncodingConvert, Preambles) {
  LogNull log;
  DataBuffer out;
  EncodingConvert convert;
  EXPECT_TRUE(convert.convertToCharsetWithPreamble(65001, "utf-16be", "A", 1, out, log));
  EXPECT_TRUE(convert.convertToCharsetWithPreamble(65001, "no such", "A", 1, out, log));
  EXPECT_TRUE(convert.EncConvertWithPreamble(1252, 28605, "A", 1, out, log));
  EXPECT_EQ(out.view(),
            "\xFE\xFF\0A\xEF\xBB\xBF"
            "AA"s);
}

// Bytes of the process's own code page, UTF-8, may come from anywhere.
TEST(EncodingConvert, FromAnsi) {
  LogNull log;
  DataBuffer out;
  EXPECT_TRUE(EncodingConvert().EncConvertFromAnsi(28605, "\xC3\xA9\xE2\x82\xAC", 5, out, log));
  // A lone E9 at the end is not valid UTF-8, yet the call succeeds and the byte arrives as the two
  // bytes of U+00E9 instead of being dropped.
  EXPECT_TRUE(EncodingConvert().EncConvertFromAnsi(65001, "caf\xE9", 4, out, log));
  EXPECT_EQ(out.view(),
            "\xE9\xA4"
            "caf\xC3\xA9");
}

// What GB 18030 has beyond 936 takes four bytes. The system's converter knows some more characters for user-defined
// ones.
TEST(EncodingConvert, FourByteCodes) {
  const iconv_t converter = iconv_open("UTF-8", "GB18030");
  ASSERT_NE(converter, iconv_t(-1));
  int differences = 0;
  // Numbers the four-byte codes in order, 1,587,600 in all. The first 40,000 are tried one by one,
  // the rest in steps of 997 to keep the test short.
  for (uint32_t code = 0; code < 126 * 10 * 126 * 10; code += code < 40000 ? 1 : 997) {
    // The bytes are mixed-radix digits with 126, 10, 126 and 10 values. Code 251976 gives 19, 9,
    // 123 and 6, hence 94 39 FC 36, which is U+1F600.
    std::string bytes = {char(0x81 + code / 12600), char('0' + code / 1260 % 10), char(0x81 + code / 10 % 126),
                         char('0' + code % 10)};
    char utf8[4], *in = bytes.data(), *to = utf8;
    size_t inLeft = bytes.size(), left = sizeof utf8;
    // iconv returns 0 only when the whole input was converted without substitution, and -1 for a
    // code it does not know.
    const bool known = iconv(converter, &in, &inLeft, &to, &left) == 0;
    const Converted found = convert(936, 65001, bytes);
    // Counts a code that just one of the two converters knows as well as one that both know but
    // map differently. The view needs both pointers, since utf8 has no terminating NUL.
    differences += found.unconvertible == known || (known && found.bytes != std::string_view(utf8, to));
  }
  iconv_close(converter);
  // An exact number, so that a mapping gained or lost in either converter shows. It depends on the
  // tables of the system's iconv too.
  EXPECT_EQ(differences, 19);
  // The two-byte code D6 D0 behind the four-byte one proves that exactly four bytes were consumed.
  EXPECT_EQ(convert(936, 1200, "a\x94\x39\xFC\x36\xD6\xD0"), (Converted{"a\0\x3D\xD8\x00\xDE\x2D\x4E"s}));
}

TEST(EncodingConvert, Gb18030BothWays) {
  const iconv_t converter = iconv_open("GB18030", "UTF-8");
  ASSERT_NE(converter, iconv_t(-1));
  // Tries the 16-bit range completely and every 97th character above it; surrogates are skipped
  // because they are not characters and have no valid UTF-8.
  for (char32_t c = 1; c < 0x110000; c += c < 0x10000 ? 1 : 97) {
    if (c >= 0xD800 && c < 0xE000) continue;
    char text[4], code[4], *in = text, *to = code;
    size_t inLeft = size_t(utf::storeUtf8(reinterpret_cast<uint8_t*>(text), c) - reinterpret_cast<uint8_t*>(text));
    size_t left = sizeof code;
    const std::string utf8(text, inLeft);
    const bool known = iconv(converter, &in, &inLeft, &to, &left) == 0;
    const std::string expected(code, to);
    const Converted found = convert(65001, 54936, utf8);
    ASSERT_EQ(found.unconvertible, !known) << std::hex << uint32_t(c);
    // U+FEFF at the start of a text is a byte-order mark and is dropped, so it cannot come through
    // as a character. The check above still covers its flag.
    if (!known || c == 0xFEFF) continue;
    ASSERT_EQ(found.bytes, expected) << std::hex << uint32_t(c);
    ASSERT_EQ(convert(54936, 65001, expected), (Converted{utf8})) << std::hex << uint32_t(c);
  }
  iconv_close(converter);
}

// Without a choice for what cannot be converted, none of it goes unnoticed.
TEST(EncodingConvert, NothingGetsLostInSilence) {
  LogNull log;
  const struct {
    uint32_t from, to;
    std::string text, expected;
    // The first character that could not be written, or 0 if none was. Bad bytes that became
    // U+FFFD do not count as lost.
    char32_t lost;
  } cases[] = {
      {20127, 65001, "j\xF6rg\0"s, "j\uFFFDrg\0"s, 0},
      {65001, 1200, "a\xFF"s, "a\0\xFD\xFF"s, 0},
      {932, 65001, "a\x82"s, "a\uFFFD"s, 0},
      {1252, 65001, "a\0b\xE9\0"s, "a\0b\u00E9\0"s, 0},
      {932, 65001, "\x82\xA0\0b"s, "\u3042\0b"s, 0},
      {1200, 65001, "a\0\0\0b\0"s, "a\0b"s, 0},
      {65001, 28591, "a\u4F60\u597Db", "ab", U'\u4F60'},
      {65001, 932, kEmoji, "", U'\U0001F600'},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(testing::Message() << c.from << " to " << c.to);
    DataBuffer out;
    // No action is set here, unlike in convert(): bad bytes turn into U+FFFD, while characters
    // that the target lacks are left out and reported through Kept. Where two are lost, firstLost
    // names the earlier one, U+4F60 and not U+597D.
    const Kept kept = EncodingConvert().EncConvert(c.from, c.to, c.text.data(), c.text.size(), out, log);
    EXPECT_EQ(out.view(), c.expected);
    EXPECT_EQ(kept, c.lost == 0);
    EXPECT_EQ(kept.firstLost(), c.lost);
  }
  EncodingConvert pages;
  // References are decimal here: 0x738B is 29579. U+00E9 exists in 28591 and is written as the
  // byte E9.
  pages.writeReferences();
  DataBuffer out;
  EXPECT_TRUE(pages.EncConvert(65001, 28591, "\u738B 5\u00E9", 7, out, log));
  EXPECT_EQ(out.view(), "&#29579; 5\xE9");
}

// Texts cut into pieces at every place, and into many small ones.
TEST(EncodingStream, IsAsOneConversion) {
  const std::string utf8 =
      "\xEF\xBB\xBF"
      "Gr\xC3\xBC\xC3\x9F"
      "e\r\n\xE6\x97\xA5\xE6\x9C\xAC, \xF0\x9F\x98\x80 0\xE4\xBA\x9C\xE3\x82\xA2.\r\nend";
  LogNull log;
  for (const uint32_t from : {65001u, 1200u, 1201u, 12000u, 932u, 51932u, 936u, 65000u, 50220u, 1252u}) {
    for (const uint32_t to : {65001u, 1201u, 932u, 50220u}) {
      // Drops the three bytes of the UTF-8 mark unless the source is UTF-8 itself, where the
      // stream has to recognise the mark even when it comes in pieces.
      std::string text = convert(65001, from, from == 65001 ? utf8 : utf8.substr(3)).bytes;
      // 1200 means little-endian, but this text is big-endian behind FE FF. The stream must
      // therefore hold back its first bytes until the mark is complete.
      if (from == 1200) text = "\xFE\xFF" + convert(65001, 1201, utf8).bytes;  // the mark decides
      // Adds four-byte codes next to two-byte ones, and at the end 94 39 followed by a dot, which
      // begins like a four-byte code and breaks off.
      if (from == 936)
        text +=
            "\xD6\xD0"
            "1\x94\x39\xFC\x36\x81\x30\x81\x30\xD6\xD0\x94\x39.";
      const Converted whole = convert(from, to, text);
      for (size_t step = 1; step < text.size(); step++) {
        EncodingConvert settings;
        // Must match what convert() sets; an untouched converter would write U+FFFD for bad bytes
        // and the outputs would differ.
        settings.setErrorAction(0);
        EncodingStream stream(settings, from, to);
        DataBuffer out;
        for (size_t at = 0; at < text.size(); at += step) {
          // The flag marks the last piece. Until then an incomplete character may wait for more
          // bytes; with it, the remainder has to be settled.
          stream.convert(text.data() + at, std::min(step, text.size() - at), at + step >= text.size(), out, log);
        }
        EXPECT_EQ(out.view(), whole.bytes) << from << " to " << to << ", " << step;
        EXPECT_EQ(stream.hasUnconvertible(), whole.unconvertible);
      }
    }
  }
  EncodingConvert settings;
  EncodingStream stream(settings, 1252, 65001);
  DataBuffer out;
  // What begins with %PDF passes unchanged, and the stream has to remember this for later pieces;
  // otherwise each E9 would become C3 A9.
  stream.convert("%PDF", 4, false, out, log);
  stream.convert("-1.4 \xE9", 6, false, out, log);
  stream.convert("\xE9", 1, true, out, log);
  EXPECT_EQ(out.view(), "%PDF-1.4 \xE9\xE9");
}

// Long texts of one or several scripts, whole or with some damage, since vectors leave all that is unusual to others.
TEST(EncodingConvert, EveryProcessorGivesTheSame) {
  // The order matters: a round uses only the first few entries, so low counts give pure ASCII and
  // high ones mix scripts. U+07FF, U+0800 and U+FFFF sit at the limits of the UTF-8 lengths.
  const std::vector<std::string> letters = {"a",      " ",      "é",  "ю", "ё",      "€",
                                            "\u07FF", "\u0800", "日", "ｱ", "\uFFFF", kEmoji};
  const std::vector<std::string> damage = {"\0"s,          "\x80",         "\x81",     "\x98",
                                           "\xC3",         "\xE2\x82",     "\xC1\xBF", "\xE0\x9F\xBF",
                                           "\xED\xA0\x80", "\xF8\x88\x80", "\xD8",     "\x94\x39\xFC\x36"};
  constexpr uint32_t kPages[] = {65001, 1200, 1252, 1251, 37, 932, 51932, 936, 949, 950, 1361, 10001, 20261};
  // A fixed seed makes each run take the same rounds, so the round number in a failure message is
  // enough to repeat it.
  std::mt19937 random(1);
  for (int round = 0; round < 8000; round++) {
    const uint32_t from = kPages[random() % std::size(kPages)], to = kPages[random() % std::size(kPages)];
    const size_t kinds = 1 + random() % letters.size();
    std::string text;
    // Every hundredth round may reach 8999 letters, the others stay below 300.
    for (size_t count = random() % (round % 100 ? 300 : 9000); count > 0; count--) text += letters[random() % kinds];
    text = convert(65001, from, text).bytes;
    // Inserts up to two damaged pieces after the conversion to the source page, so they reach the
    // converter as raw bytes and can split a character.
    for (size_t count = random() % 3; count > 0; count--)
      text.insert(random() % (text.size() + 1), damage[random() % damage.size()]);
    const Converted best = convert(from, to, text, 1, "?");
    // Compared with the unrestricted run above: no features, the SSE pair alone, and all bits
    // below kCpuAvx512, provided that this is a single bit.
    for (const uint32_t features : {0u, uint32_t{kCpuSsse3 | kCpuSse41}, uint32_t{kCpuAvx512 - 1}}) {
      const CpuMask mask(features);
      ASSERT_EQ(convert(from, to, text, 1, "?"), best) << from << " to " << to << ", round " << round;
    }
  }
}
