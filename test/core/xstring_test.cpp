/*
 * Puts text into an XString in one encoding and reads it in another, to pin down conversion,
 * comparison, editing and wiping. What the ANSI calls give depends on a code page shared by the
 * whole process, so tests that need a certain one hold an AnsiCodePage while they run.
 */
#include "core/string/xstring.h"

#include <gtest/gtest.h>

#include <string>

#include "core/log/log_base.h"
#include "platform/system.h"
#include "text/charset.h"

using namespace tolvane;

namespace {

// The process's ANSI code page for the length of a scope.
struct AnsiCodePage {
  // Members are initialized before the body runs, so m_before gets the old page before the new one
  // is set.
  explicit AnsiCodePage(int codePage) : m_before(getAnsiCodePage()) { setAnsiCodePage(codePage); }
  ~AnsiCodePage() { setAnsiCodePage(m_before); }
  int m_before;
};

constexpr char kMixed[] = "a\xC3\xA9\xE2\x82\xAC\xF0\x9F\x98\x80z";  // one, two, three, four bytes, one

}  // namespace

// One value goes through all forms and comes back.
TEST(XString, KeepsTheTextInEveryForm) {
  for (int codePage : {65001, 1252, 932}) {
    AnsiCodePage ansi(codePage);
    for (const char* text : {"", "plain", kMixed, "\xE3\x81\x82", "%PDF-1.4 \xC3\xA9"}) {
      XString s(text), utf16;
      // The size is in bytes, so half of it is the index of the closing zero unit.
      EXPECT_EQ(s.getUtf16()[s.getSizeUtf16() / 2], 0);
      utf16.setFromUtf16N(s.getUtf16(), s.getSizeUtf16() / 2);
      EXPECT_EQ(utf16.isEmpty(), !*text);
      EXPECT_STREQ(utf16.getUtf8(), text);
      EXPECT_TRUE(utf16.equalsX(s));
    }
  }
  // Six UTF-16 units of two bytes: the four-byte character needs a surrogate pair.
  XString s(kMixed);
  EXPECT_EQ(s.getSizeUtf16(), 12u);
}

TEST(XString, KnowsWhatTheAnsiFormLacks) {
  XString s(kMixed);
  EXPECT_STREQ(s.getAnsi(), kMixed);

  AnsiCodePage western(1252);
  // Windows-1252 has E9 and 80 for the second and third character but nothing for the fourth,
  // which is left out.
  s.setFromUtf8(kMixed);
  EXPECT_STREQ(s.getAnsi(), "a\xE9\x80z");
  s.setFromAnsi("\xC9\xD7\x80");
  EXPECT_STREQ(s.getUtf8(), "\xC3\x89\xC3\x97\xE2\x82\xAC");
}

// Where ANSI text is UTF-8, bytes that are no UTF-8 come from old Western files and servers.
TEST(XString, ReadsOldBytesAsWestern) {
  XString s;
  s.setFromAnsi("caf\xE9");
  EXPECT_STREQ(s.getUtf8(), "caf\xC3\xA9");
  s.setFromUtf8("x");
  s.getUtf16();
  s.appendAnsi("\xE9");
  EXPECT_STREQ(s.getUtf8(), "x\xC3\xA9");
}

TEST(XString, SkipsByteOrderMarksOfBytesOnly) {
  XString s;
  // A mark given as text stays: it makes four units with abc, and the conversion to utf-16be
  // yields one mark, not two.
  s.setFromUtf8("\uFEFFabc");
  EXPECT_STREQ(s.getUtf8(), "\uFEFFabc");
  EXPECT_EQ(s.getSizeUtf16(), 8u);
  DataBuffer wide;
  EXPECT_TRUE(s.getConverted("utf-16be", wide));
  EXPECT_EQ(wide.view(), std::string_view("\xFE\xFF\0a\0b\0c", 8));
  s.clear();
  const uint16_t mark[] = {0xFEFF, 'a'}, none[] = {0, 'a'};
  // A mark alone adds nothing, and a zero unit ends the text even where the count goes on.
  EXPECT_TRUE(s.appendUtf16N(mark, 1) && s.appendUtf16N(none, 2) && s.isEmpty());
  EXPECT_TRUE(s.appendUtf16N(mark, 2));
  EXPECT_STREQ(s.getUtf8(), "a");
  DataBuffer db;
  db.appendStr("\xEF\xBB\xBFtaken");
  s.takeUtf8Db(db);
  EXPECT_STREQ(s.getUtf8(), "taken");
}

TEST(XString, TakesItselfAsArgument) {
  XString s("ab");
  s.appendX(s);
  EXPECT_STREQ(s.getUtf8(), "abab");
  // The argument points into the string's own buffer, so the text must be read before it is
  // overwritten: abab from its second byte is bab.
  s.setFromUtf8(s.getUtf8() + 1);
  EXPECT_STREQ(s.getUtf8(), "bab");
  s.setFromUtf8(s.getAnsi() + 1);
  s.prependUtf8(s.getAnsi());
  EXPECT_STREQ(s.getUtf8(), "abab");
  EXPECT_TRUE(s.copyFromX(s));
  EXPECT_STREQ(s.getUtf8(), "abab");
}

TEST(XString, ConvertsInAndOut) {
  const struct {
    const char* charset;
    std::string_view bytes;  // of kMixed
    // False when a character was lost; an unknown charset counts as whole, since the bytes come
    // out as UTF-8.
    bool whole;
  } kCases[] = {{"utf-8", kMixed, true},
                {"utf-16", {"a\0\xE9\0\xAC\x20\x3D\xD8\x00\xDEz\0", 12}, true},
                {"windows-1252", "a\xE9\x80z", false},
                {"no such charset", kMixed, true}};
  for (auto& c : kCases) {
    const XString s(kMixed);
    XString back;
    DataBuffer out;
    EXPECT_EQ(s.getConverted(c.charset, out), c.whole) << c.charset;
    EXPECT_EQ(out.view(), c.bytes) << c.charset;
    if (!c.whole) continue;
    EXPECT_TRUE(back.appendFromCharsetDb(out, c.charset));
    EXPECT_TRUE(back.equalsX(s)) << c.charset;
  }
  const XString hex("41 42");
  DataBuffer out;
  // Refusals add nothing to out and successes append, so the last check sees AB from the hex
  // digits, then the mark FF FE and x.
  EXPECT_FALSE(hex.getConverted_cp(37, out));
  EXPECT_FALSE(hex.getConvertedMaybePreamble("no such charset", true, out));
  EXPECT_TRUE(XString("4142").getConverted("hex", out));
  EXPECT_TRUE(XString("x").getConvertedMaybePreamble("utf-16", true, out));
  EXPECT_EQ(out.view(), std::string_view("AB\xFF\xFEx\0", 6));

  XString s("abc");
  DataBuffer empty, utf16;
  // Empty input is a success that leaves the old text in place.
  EXPECT_TRUE(s.takeDbWithCharset(empty, "utf-8"));
  EXPECT_STREQ(s.getUtf8(), "abc");
  LogNull log;
  utf16.append("\xFF\xFEx\0", 4);  // the bytes know better than the caller
  EXPECT_TRUE(s.setFromDb_cp(65001, utf16, &log));
  EXPECT_STREQ(s.getUtf8(), "x");
}

TEST(XString, ComparesWithoutCase) {
  const XString s("St\xC3\x89phane \xD0\x96 K");
  EXPECT_TRUE(s.equalsIgnoreCaseUtf8("sT\xC3\xA9PHANE \xD0\xB6 k"));
  EXPECT_FALSE(s.equalsIgnoreCaseUtf8("sT\xC3\xA9PHANE \xD0\xB6 \xE2\x84\xAA"));  // the sign for kelvin
  EXPECT_TRUE(s.beginsWithUtf8("ST\xC3\xA9", true));
  EXPECT_FALSE(s.beginsWithUtf8("ST\xC3\xA9", false));
  EXPECT_TRUE(s.endsWithUtf8("\xD0\xB6 k", true));
  EXPECT_FALSE(s.endsWithUtf8(nullptr, true));
  EXPECT_TRUE(s.endsWithStr(nullptr));
  // The text holds only the last two bytes of the three-byte prefix and must not match it.
  EXPECT_FALSE(XString("\xBC\x81").beginsWithUtf8("\xEF\xBC\x81", true));
  EXPECT_TRUE(s.equalsIgnoreCaseX(XString("st\xC3\xA9phane \xD0\x96 k")));
}

TEST(XString, FindsWholeWordsInEveryScript) {
  XString s("caf\xC3\xA9 caf \xD0\xB4\xD0\xB0 \xD0\xB4\xD0\xB0\xD0\xB0, caf_");
  // Only the lone caf counts: the accented letter and the underscore are word characters, so the
  // first and the last word stay.
  EXPECT_EQ(s.replaceWholeWordCp(XString("caf"), XString("x"), 1252), 1u);
  EXPECT_TRUE(s.containsWholeWordCp(XString("CAF\xC3\xA9"), false, 1252));
  EXPECT_FALSE(s.containsWholeWordCp(XString("CAF\xC3\xA9"), true, 1252));
  EXPECT_STREQ(s.getUtf8(), "caf\xC3\xA9 x \xD0\xB4\xD0\xB0 \xD0\xB4\xD0\xB0\xD0\xB0, caf_");
}

// shortenNumChars counts UTF-16 units, of which kMixed has six: three less drops z and the
// surrogate pair, two less cuts the pair and leaves its first half as ED A0 BD. The last row
// writes its result into the string it reads from.
TEST(XString, Edits) {
  const struct {
    int line;
    const char* text;
    void (*change)(XString&);
    const char* after;
  } kCases[] = {
      {__LINE__, "\xC3\x89T\xC3\x89 \xD0\x96", [](XString& s) { s.toLowerCase(); }, "\xC3\xA9t\xC3\xA9 \xD0\xB6"},
      {__LINE__, "\xC3\xA9t\xC3\xA9 \xD0\xB6\xF0\x9F\x98\x80", [](XString& s) { s.toUpperCase(); },
       "\xC3\x89T\xC3\x89 \xD0\x96\xF0\x9F\x98\x80"},
      {__LINE__, "abcd", [](XString& s) { s.shortenNumChars(2); }, "ab"},
      {__LINE__, "abcd", [](XString& s) { s.shortenNumChars(9); }, ""},
      {__LINE__, kMixed, [](XString& s) { s.shortenNumChars(3); }, "a\xC3\xA9\xE2\x82\xAC"},
      {__LINE__, kMixed, [](XString& s) { s.shortenNumChars(2); }, "a\xC3\xA9\xE2\x82\xAC\xED\xA0\xBD"},
      {__LINE__, "a-b-c", [](XString& s) { s.chopAtLastChar('-'); }, "a-b"},
      {__LINE__, "caf\xC3\xA9", [](XString& s) { s.replaceChar('\xE9', 'e'); }, "cafe"},
      {__LINE__, "to: <x> y", [](XString& s) { s.extractBetween("to:", "<", ">", s); }, "x"},
  };
  for (auto& c : kCases) {
    XString s(c.text);
    c.change(s);
    EXPECT_STREQ(s.getUtf8(), c.after) << "line " << c.line;
  }
  AnsiCodePage western(1252);
  XString s;
  s.setFromAnsi("\xC9\xD7");
  s.toLowerCase();
  EXPECT_STREQ(s.getAnsi(), "\xE9\xF7");
}

TEST(XString, WipesSecrets) {
  XBurnAfterUsing s;
  s.setFromUtf8("secret");
  // The pointers are read after clear, so it must overwrite all three buffers in place and keep
  // them allocated.
  const char* utf8 = s.getUtf8();
  const char* ansi = s.getAnsi();
  const uint16_t* utf16 = s.getUtf16();
  s.clear();
  for (int i = 0; i < 6; ++i) EXPECT_EQ(utf8[i] | ansi[i] | utf16[i], 0);
}
