/*
 * Checks how the HTML helper reads and rewrites markup without a full parser: charset
 * declarations, titles, meta tags, single tags, entities and links. Inputs are small, deliberately
 * untidy snippets with odd case, loose quoting, comments and unfinished tags, compared with the
 * exact text expected. Most output buffers are reused from call to call, so a result must replace
 * what the buffer held before. A last test looks up MIME types and file extensions.
 */
#include "docs/html/html_help.h"

#include <gtest/gtest.h>

#include "core/bytes/data_buffer.h"
#include "core/lists/arrays.h"
#include "core/log/log_base.h"
#include "docs/mime_type_table.h"

namespace tolvane {
namespace {

TEST(HtmlHelp, FindsTheCharset) {
  // A wide charset such as utf-16 is reported by the return value and not by name. The cases also
  // show that a ">" in quotes doesn't end a tag, that "<metadata" is no meta tag, that "<!-->" is
  // a whole comment, and that a comment that is never closed hides nothing.
  const struct {
    const char *html, *charset;
    bool sawWide;
  } cases[] = {
      {"<meta name=a content='charset=no>'><META HTTP-EQUIV=Content-Type CONTENT='text/html; Charset=big5; x'>", "big5",
       false},
      {"<meta charset=utf-8/>", "utf-8", false},
      {"<meta http-equiv=content-type content='text/html; a charset = big5 ; x'>", "big5", false},
      {"<meta charset='utf-16'>", "", true},
      {"<?xml version=\"1.0\" encoding=\"koi8-r\"?><meta charset='utf-16'>", "koi8-r", true},
      {"<metadata charset='x'><meta", "", false},
      {"<!--<meta charset=a>--><!--><meta charset=b><!-- <meta charset=c> -->", "b", false},
      {"<!-- x --><!-- <meta charset=a>", "a", false},
  };
  for (const auto& c : cases) {
    // The old text must be gone even when no charset is found.
    StringBuffer charset("old");
    EXPECT_EQ(_qxHtmlHelp::findCharset(c.html, charset), c.sawWide) << c.html;
    EXPECT_EQ(charset.view(), c.charset);
  }
}

TEST(HtmlHelp, DeclaresACharset) {
  const std::string meta = R"(<META http-equiv="Content-Type" content="text/html;charset=x">)";
  // The tags needed around the declaration are added only where they are lacking. "<header>" must
  // not pass for a head, and "<head/>" becomes a full one.
  const std::pair<const char*, std::string> cases[] = {
      {"<header>a", "<html><head>" + meta + "</head><body><header>a</body></html>"},
      {"<HTML><BODY>a</BODY></HTML>", "<HTML><head>" + meta + "</head><BODY>a</BODY></HTML>"},
      {"<html><head/><meta http-equiv=content-type content=a><body></body></html>",
       "<html><head>" + meta + "<body></body></html>"},
  };
  for (const auto& [before, after] : cases) {
    StringBuffer html(before);
    LogNull log;
    // Old declarations go first, so that only the new one remains.
    _qxHtmlHelp::removeCharsetMetaTags(html);
    EXPECT_TRUE(_qxHtmlHelp::addCharsetMetaTag(html, "x", log));
    EXPECT_EQ(html.view(), after);
  }
}

TEST(HtmlHelp, ReadsTheHead) {
  // The first description is empty, so the second one counts. The refresh address has a semicolon
  // of its own, which must not end it because it stands in quotes.
  const char* const html =
      "<TITLE lang=en> T </title><base target=x href=' http:\\\\h/a '><meta name=Description content=''>"
      "<meta name=description content=' d '><meta http-equiv=Refresh content=\"5; URL='/n?a;b'\">";
  StringBuffer out;
  _qxHtmlHelp::getTitle(html, out);
  EXPECT_EQ(out.view(), "T");
  _qxHtmlHelp::getDescription(html, out);
  EXPECT_EQ(out.view(), "d");
  // Without a keywords tag the buffer is emptied, so the description read before doesn't remain in
  // it.
  _qxHtmlHelp::getKeywords(html, out);
  EXPECT_EQ(out.view(), "");
  EXPECT_TRUE(_qxHtmlHelp::getBaseHref(html, out));
  EXPECT_EQ(out.view(), "http://h/a");
  EXPECT_TRUE(_qxHtmlHelp::getMetaRefreshUrl(html, out));
  EXPECT_EQ(out.view(), "/n?a;b");
  EXPECT_TRUE(_qxHtmlHelp::getMetaRefreshUrl("<meta http-equiv=refresh content='0;url=/?a=1&amp;b=2'>", out));
  EXPECT_EQ(out.view(), "/?a=1&b=2");
  // A refresh that names only a delay reloads the same page and has no address to give.
  EXPECT_FALSE(_qxHtmlHelp::getMetaRefreshUrl("<meta http-equiv=refresh content=5>", out));
}

TEST(HtmlHelp, ReadsTags) {
  LogNull log;
  StringBuffer tag, value;
  // The text around the tag is dropped and bare values get quotes, while values already in quotes
  // keep theirs.
  _qxHtmlHelp::cleanTagText("x< IMG lowsrc=a\\b\r\n ismap SRC = 'c\\d'>y", tag, log);
  EXPECT_EQ(tag.view(), "<IMG lowsrc=\"a\\b\" ismap SRC='c\\d'>");
  // The name must match as a whole, or "lowsrc", which comes first, would give its value instead.
  _qxHtmlHelp::getSpacedAttrValue(tag.view(), "src", value);
  EXPECT_EQ(value.view(), "c\\d");
  // The ">" in quotes belongs to the tag, the quote outside a tag is plain text, and the
  // unfinished tag at the end is dropped.
  StringBuffer text("a<b c='>'>d\"<e");
  _qxHtmlHelp::stripTags(text);
  EXPECT_EQ(text.view(), "ad\"");
  DataBuffer bytes;
  // The euro sign is byte 80 in code page 1252. The number without a semicolon, the one with seven
  // digits and the named entity stay as they are, and "&#;" vanishes.
  EXPECT_TRUE(_qxHtmlHelp::decodeHtmlEntities("&#X20AC;&#65 &#;&lt;&#0000065;", bytes, 1252, log));
  EXPECT_EQ(bytes.view(), "\x80&#65 &lt;&#0000065;");
}

TEST(HtmlHelp, SeesThroughDisguisedLinks) {
  _qxHtml html;
  // Percent codes and entities are decoded inside the link only, so "%41" in the text stays.
  // Comment-like tags go, even the unfinished one at the end.
  html.setHtml("%41<!x> https://s.org/p <A href=\"http://bank.com@%65vil&#46;com/x\">HTTP://evil.com, http://local<!");
  html.unSpamify();
  EXPECT_EQ(html.getHtml().view(),
            "%41 https://s.org/p <A href=\"http://bank.com@evil.com/x\">HTTP://evil.com, http://local");
  ExtPtrArraySb domains;
  domains.ownsObjects = true;
  // What stands before "@" in an address is a user name, so the first link leads to evil.com and
  // not to bank.com. Repeated domains are kept, and the http links come before the https one
  // although that stands first in the text.
  html.getLinkedDomains(domains);
  ASSERT_EQ(domains.getSize(), 3);
  EXPECT_STREQ(domains.getStringPtr(0), "http://evil.com");
  EXPECT_STREQ(domains.getStringPtr(1), "http://evil.com");
  EXPECT_STREQ(domains.getStringPtr(2), "https://s.org");
}

// Both lookups ignore case, and an unknown extension gives null, so callers need a default of
// their own.
TEST(MimeTypeTable, TheFirstMatchCounts) {
  EXPECT_STREQ(extensionOfMimeType("Text/HTML"), "html");
  EXPECT_STREQ(mimeTypeOfExtension("CDF"), "application/x-cdf");
  EXPECT_EQ(mimeTypeOfExtension("none"), nullptr);
}

}  // namespace
}  // namespace tolvane
