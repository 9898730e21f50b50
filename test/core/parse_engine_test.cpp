#include "core/string/parse_engine.h"

#include <gtest/gtest.h>

#include "core/string/string_buffer.h"

using namespace tolvane;

namespace {

// What a capture brings, "|", and what is left.
std::string after(const char* text, auto&& step) {
  ParseEngine engine;
  engine.setString(text);
  StringBuffer out;
  step(engine, out);
  return std::string(out.getString()) + "|" + engine.current();
}

TEST(ParseEngine, CapturesUpToItsStops) {
  using E = ParseEngine;
  using S = StringBuffer;
  const struct {
    const char *text, *result;
    void (*step)(E&, S&);
  } cases[] = {
      {"a,b", "a|,b", [](E& e, S& out) { e.captureToChar(',', out); }},
      {"ab", "ab|", [](E& e, S& out) { e.captureToChar(',', out); }},
      {"ab;=,", "ab;|=,", [](E& e, S& out) { e.captureToNextOf2(",=", out); }},
      {"ab;=,", "ab|;=,", [](E& e, S& out) { e.captureToNextOf4(",=; ", out); }},
      {"abc", "|abc", [](E& e, S& out) { EXPECT_EQ(e.captureToNextChar("", out), 0u); }},
      {"abc", "ab|c", [](E& e, S& out) { EXPECT_EQ(e.captureToNextChar("xc", out), 2u); }},
      {"a\\;b;c", "a\\;b|;c", [](E& e, S& out) { e.captureToNextUnescapedChar(";\"", out); }},
      {"a\\;b;c", "a\\;b|;c", [](E& e, S& out) { e.captureToCharSkippingEscapes(';', out); }},
      {"a\\\\;b", "a\\\\|;b", [](E& e, S& out) { e.captureToCharSkippingEscapes(';', out); }},
      {"a\\", "a\\|", [](E& e, S& out) { e.captureToCharSkippingEscapes(';', out); }},
      {"\"b,'c\"d,e", "\"b,'c\"d|,e", [](E& e, S& out) { e.captureToUnquotedChar(',', out); }},
      {"it's,so", "it's|,so", [](E& e, S& out) { e.captureToUnquotedChar(',', out); }},  // no closing quote
      {"'a''b,c',d", "'a''b|,c',d", [](E& e, S& out) { e.captureToUnquotedCharJis(',', out); }},
      {"\x1b$B%\"%5\x1b(B,\"", "\x1b$B%\"%5\x1b(B|,\"", [](E& e, S& out) { e.captureToUnquotedCharJis(',', out); }},
      {"a<BR>b", "a<BR>|b", [](E& e, S& out) { EXPECT_TRUE(e.captureThroughNoCase("<br>", out)); }},
      {"a<hr>b", "|a<hr>b", [](E& e, S& out) { EXPECT_FALSE(e.captureThroughNoCase("<br>", out)); }},
      {"a(b)c)d", "a(b)c)|d", [](E& e, S& out) { EXPECT_TRUE(e.captureBalanced('(', ')', 1, out)); }},
      {"a(b)c", "a(b)c|", [](E& e, S& out) { EXPECT_FALSE(e.captureBalanced('(', ')', 1, out)); }},
      {"", "|", [](E& e, S& out) { e.captureToUnquotedChar(',', out); }},
  };
  for (auto& c : cases) EXPECT_EQ(after(c.text, c.step), c.result);
}

TEST(ParseEngine, Moves) {
  using E = ParseEngine;
  const struct {
    const char *text, *left;
    bool (*step)(E&);
    bool result;
  } cases[] = {
      {"ab<c>", "<c>", [](E& e) { return e.skipToCharBefore('>', '<'); }, false},
      {"ab>c<", ">c<", [](E& e) { return e.skipToCharBefore('>', '<'); }, true},
      {"ab", "", [](E& e) { return e.skipToCharBefore('>', '<'); }, true},
      {"xx content-Type yy", "content-Type yy", [](E& e) { return e.seekToNoCase("CONTENT-type"); }, true},
      {"a--B--c", "c", [](E& e) { return e.seekPastNoCase("b--"); }, true},
      {"a--B--c", "a--B--c", [](E& e) { return e.seekPast("b--"); }, false},
      {" \t\nab", "ab",
       [](E& e) { return e.skipChars(' ', '\t', '\r', '\n'), e.nextChar() == 'a' && (e.setPosition(3), true); }, true},
      {"  ", "", [](E& e) { return e.skipSetChars(" "), e.atEnd() && e.nextChar() == 0; }, true},
  };
  for (auto& c : cases) {
    E engine;
    engine.setString(c.text);
    EXPECT_EQ(c.step(engine), c.result) << c.text;
    EXPECT_STREQ(engine.current(), c.left);
  }
}

TEST(ParseEngine, ReadsDecimals) {
  ParseEngine engine;
  engine.setString("007x-12");
  int32_t value;
  EXPECT_TRUE(engine.captureDecimal(value));
  EXPECT_EQ(value, 7);
  EXPECT_EQ(engine.nextChar(), 'x');
  EXPECT_FALSE(engine.captureDecimal(value));
  EXPECT_STREQ(engine.current(), "-12");
}

TEST(ParseEngine, ChangesItsText) {
  ParseEngine engine;
  engine.setString("a\rb\rc");
  engine.nextChar();
  engine.nextChar();
  engine.removeCharFromPos('\r');
  engine.appendText("d");
  EXPECT_STREQ(engine.current(), "bcd");
  engine.setString(engine.current());
  EXPECT_STREQ(engine.current(), "bcd");
  EXPECT_FALSE(engine.appendBytes("x", 0));
}

}  // namespace
