#include <gtest/gtest.h>

#include "core/string/string_buffer.h"
#include "string_changes.h"

using namespace tolvane;

TEST(Markup, DecodesAndEscapes) {
  using Sb = StringBuffer;
  const auto utf8 = [](Sb& s) { return s.decodeHtmlEntitiesUtf8(), 0; };
  const auto ansi = [](Sb& s) { return s.decodeHtmlEntitiesAnsi(), 0; };
  const auto keep = [](Sb& s) { return int(s.escapeMarkupKeepEntities()); };
  const StringChange kCases[] = {
      {__LINE__, "a&nbsp;b &eacute;&yuml;&Yuml;", utf8, "a b \xC3\xA9\xC3\xBF\xC5\xB8", 0},
      {__LINE__, "&#150;&#233;&#255;&#256;&#0;", utf8, "\xE2\x80\x93\xC3\xA9\xC3\xBF&#256;&#0;", 0},
      {__LINE__, "&#x41;&#X41;&#xe9;&#0233;", utf8, "A&#X41;\xC3\xA9\xC3\xA9", 0},
      {__LINE__, "&amp;lt;&amp;#65;&amp;amp;", utf8, "<A&", 0},
      {__LINE__, "&#65x&#66", utf8, "AB", 0},
      {__LINE__, "& &; &unknown; &eacute", utf8, "& &; &unknown; &eacute", 0},
      {__LINE__, "&euro;&ensp;&fnof;&#8364;&eacute;", ansi, "\x80 &fnof;\x80\xE9", 0},
      {__LINE__, "x&amp;lt;&lt;&apos;", [](Sb& s) { return int(s.decodeXmlEntities(1)); }, "x&lt;<'", 3},
      {__LINE__, "&amp;lt;", [](Sb& s) { return int(s.decodeLtGtAmp()); }, "&lt;", 1},
      {__LINE__, "<a href=\"x\">&", [](Sb& s) { return s.escapeXmlChars(), 0; }, "&lt;a href=&quot;x&quot;&gt;&amp;",
       0},
      {__LINE__, "<&<&", [](Sb& s) { return int(s.escapeMarkupFrom(2)); }, "<&&lt;&amp;", 1},
      {__LINE__, "a &amp; b &#169; c & d &copy; &Ntilde; &AMP;", keep,
       "a &amp; b &#169; c &amp; d &copy; &amp;Ntilde; &amp;AMP;", 3},
      {__LINE__, "\xA0\x83'\"\x80\xE9", [](Sb& s) { return s.encodeHtmlEntitiesAnsi(), 0; },
       "\xA0\x83&apos;&quot;&euro;&eacute;", 0},
  };
  expectChanges(kCases);
}

TEST(Markup, WritesElements) {
  StringBuffer sb;
  const char* names[] = {"a", nullptr, "b"};
  const char* values[] = {"1", "no", "2"};
  EXPECT_TRUE(sb.appendXmlElement("t", "", 3, names, values));
  EXPECT_TRUE(sb.appendXmlElement("t", "x<&amp;", 0, nullptr, nullptr));
  EXPECT_STREQ(sb.getString(), "<t a=\"1\" b=\"2\" /><t>x&lt;&amp;</t>");
}
