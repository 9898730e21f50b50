/*
 * Checks the decoding of HTML entities and the escaping of markup characters, both done in place,
 * with the table runner that the editing tests use too. The number in a row is what the call
 * returns, or 0 where the lambda discards it.
 */
#include <gtest/gtest.h>

#include "core/string/string_buffer.h"
#include "string_changes.h"

using namespace tolvane;

TEST(Markup, DecodesAndEscapes) {
  using Sb = StringBuffer;
  // A decoded ampersand is read again with what follows, so "&amp;lt;" ends as "<"; decodeLtGtAmp
  // makes one pass and stops at "&lt;". Numbers from 128 to 159 are read as windows-1252, so 150
  // is a dash, and 0 and 256 stay undecoded.
  const auto utf8 = [](Sb& s) { return s.decodeHtmlEntitiesUtf8(), 0; };
  // Returns how many ampersands were escaped. Names are matched by case: "&amp;" is kept, "&AMP;"
  // is not.
  const auto keep = [](Sb& s) { return int(s.escapeMarkupKeepEntities()); };
  const StringChange kCases[] = {
      {__LINE__, "a&nbsp;b &eacute;&yuml;&Yuml;", utf8, "a b \xC3\xA9\xC3\xBF\xC5\xB8", 0},
      {__LINE__, "&#150;&#233;&#255;&#256;&#0;", utf8, "\xE2\x80\x93\xC3\xA9\xC3\xBF&#256;&#0;", 0},
      {__LINE__, "&#x41;&#X41;&#xe9;&#0233;", utf8, "A&#X41;\xC3\xA9\xC3\xA9", 0},
      {__LINE__, "&amp;lt;&amp;#65;&amp;amp;", utf8, "<A&", 0},
      {__LINE__, "&#65x&#66", utf8, "AB", 0},
      {__LINE__, "& &; &unknown; &eacute", utf8, "& &; &unknown; &eacute", 0},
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
