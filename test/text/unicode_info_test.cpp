/*
 * Checks which charset is suggested for a text, from the scripts counted over its UTF-16 units,
 * the text in UTF-8 and a charset that the caller prefers. Counting comes first, since
 * SuggestCharset is called on the object that holds the counts. A last part looks at the counts
 * alone.
 */
#include "text/unicode_info.h"

#include <gtest/gtest.h>

#include <string>

#include "core/bytes/data_buffer.h"
#include "core/log/log_base.h"
#include "text/charset.h"

using namespace tolvane;

TEST(UnicodeInfo, SuggestsACharset) {
  const struct {
    const char16_t* text;
    // The preferred name wins when the text fits it: Cyrillic keeps windows-1251, but with
    // iso-8859-1 it ends at 28595, just as with an unknown name. Kana beside Han leads to 932, Han
    // alone to 936.
    const char* preferred;
    // 0 means that no charset was set, as for plain ASCII without a preference.
    int codePage;
  } cases[] = {
      {u"", nullptr, 0},
      {u"plain", nullptr, 0},
      {u"plain", "utf-8", 65001},
      {u"\u00E9 \u201Cquoted\u201D\u2122", nullptr, 28591},
      {u"\u0141\u00F3d\u017A", nullptr, 28592},
      {u"\u0219", nullptr, 65001},  // a letter that Central European charsets lack
      {u"5 \u20AC", nullptr, 65001},
      {u"\u3042\u4E9C", nullptr, 932},
      {u"\u3042\u4E9C\u00E9", nullptr, 65001},
      {u"\u4E2D\u6587", nullptr, 936},
      {u"\uD55C\uAE00", nullptr, 949},
      {u"\u0416 \u0424", nullptr, 28595},
      {u"\u0416 \U0001F600", nullptr, 65001},
      {u"\u0416\u03A9", nullptr, 65001},
      {u"\u05D0", nullptr, 28598},
      {u"\u0E01", nullptr, 874},
      {u"\u00E4", "iso-8859-1", 28591},
      {u"\u0416", "iso-8859-1", 28595},
      {u"\u0416", "windows-1251", 1251},
      {u"\u0416", "no-such", 28595},
  };
  LogNull log;
  for (const auto& c : cases) {
    const std::u16string_view text(c.text);
    DataBuffer utf16, utf8;
    // The units go in as they lie in memory and are read as little-endian next, so this presumes a
    // little-endian processor.
    utf16.append(text.data(), text.size() * 2);
    utf16.utf16LeToUtf8Db(utf8);
    UnicodeInfo info;
    info.countScripts(reinterpret_cast<const uint16_t*>(text.data()), text.size());
    _qxCharset charset;
    info.SuggestCharset(charset, c.preferred, utf8, log);
    EXPECT_EQ(charset.getCodePage(), c.codePage) << utf8.view();
  }
  UnicodeInfo info;
  const uint16_t units[] = {'a', 0x20AC, 0x2026, 0x3000, 0xDF};
  info.countScripts(units, 5);
  EXPECT_EQ(info.getCount(UnicodeInfo::kLatin1), 2u);
  EXPECT_EQ(info.getCount(UnicodeInfo::kUnknown), 1u);
  EXPECT_EQ(info.getCount(27), 0u);
}
