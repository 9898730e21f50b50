/*
 * Checks how header fields are read, changed and written, for mail and for HTTP, and how a content
 * type value is parsed and rebuilt. Small helpers turn a header into one flat string, so that a
 * case is an input with the text expected of it. Reading goes through loadMimeHeaderText, writing
 * through addField and getMimeHeader. Table cases start from a fresh header, because the code page
 * found in one text would otherwise be there for the next. The tests for changes and for HTTP
 * requests keep one header throughout, so there the order of steps matters.
 */
#include "mail/mime/mime_header.h"

#include <gtest/gtest.h>

#include "core/bytes/data_buffer.h"
#include "core/log/log_base.h"
#include "mail/mime/content_type.h"
#include "text/charset.h"

namespace tolvane {
namespace {

LogNull quiet;

// Joins the fields in stored order. The bar also follows the last one, so a field with an empty
// value still shows, as "D=|", while a header without fields gives an empty string.
std::string fields(const MimeHeader& header) {
  std::string all;
  for (int i = 0; i < header.getNumFields(); ++i) {
    all += std::string(header.fieldAt(i)->name().view()) + "=" + std::string(header.fieldAt(i)->value().view()) + "|";
  }
  return all;
}

// With code page 0 the loader has to find the charset itself; another value tells it what to
// assume, as FindsTheCharset shows.
std::string loaded(std::string_view text, uint32_t codePage = 0) {
  MimeHeader header;
  header.loadMimeHeaderText(text, nullptr, codePage, StringBuffer(), quiet);
  return fields(header);
}

// The result has no line end after the field, so a line feed found in it comes from the name, the
// value or the folding.
std::string written(std::string_view name, const char* value, uint32_t codePage = 0, bool email = false) {
  MimeHeader header;
  header.m_control.m_emailHeader = email;
  header.addField(name, value, false, quiet);
  StringBuffer out;
  header.getMimeHeader(out, {.codePage = codePage}, quiet);
  return std::string(out.view());
}

// The texts hold the same two fields, the second continued on a line that starts with a blank:
// line end and blank become one space, "2 3". "\r\r\n" has to count as a single line end, or the
// header would stop after A. The "From me" line in front gives no field, and nothing after the
// empty line is read as one.
TEST(MimeHeader, ReadsAnyLineEnds) {
  for (const std::string_view text :
       {"A: 1\r\nB: 2\r\n 3\r\n\r\nbody: x", "A: 1\nB: 2\n 3\n\nbody: x", "A: 1\rB: 2\r 3\r\rbody: x",
        "A: 1\r\r\nB: 2\r\r\n 3\r\r\n\r\r\nbody: x", "A: 1\nB: 2\r\n 3\r\n\r\nbody: x", "From me\nA: 1\nB: 2\n 3"}) {
    EXPECT_EQ(loaded(text), "A=1|B=2 3|") << text;
  }
}

TEST(MimeHeader, ReadsFields) {
  // A line without a colon or without a name is skipped, and bytes that don't fit a name become
  // dashes. Of several Content-Type fields the first stays, while Received may repeat. The blank
  // between two encoded words goes, the one next to plain text stays, and an encoded line end is
  // dropped. In parameters the decoded text is quoted again: =22x=22=3B_y becomes \"x\"; y inside
  // quotes, so its semicolon can't start a parameter. Numbered pieces join where the first one
  // stood.
  const std::pair<std::string_view, std::string_view> cases[] = {
      {"Subject:   a \n", "Subject=a|"},
      {"no field\nA : 1\n: 2\n\t\nX Y\"\x01: 3", "A=1|X-Y--=3|"},
      {"Received: 1\nContent-Type: a/b\nreceived: 2\nContent-type: c/d\nContent-Type:",
       "Received=1|Content-Type=a/b|received=2|"},
      {"Subject: =?utf-8?Q?=C3=BC_a=0D=0AX:?= =?iso-8859-1?B?/A==?=", "Subject=ü aX:ü|"},
      {"Subject: =?us-ascii?Q?=C3=BC?= =?utf-8?Q?a?= b =?utf-8?Q?=FC?=", "Subject=üa b ü|"},
      {"Subject: =?utf-8?Q?=", "Subject==?utf-8?Q?=|"},
      {"Subject: =? =?utf-8?Q?a?= b =?utf-8?Q?c", "Subject==? a b =?utf-8?Q?c|"},
      {"To: =?utf-8?Q?=C3=BC?= <a@b>", "To==?utf-8?Q?=C3=BC?= <a@b>|"},  // until the addresses are read
      {"Content-Disposition: a; filename=\"=?utf-8?Q?=22x=22=3B_y?=\"",
       "Content-Disposition=a; filename=\"\\\"x\\\"; y\"|"},
      {"Content-Disposition: a; filename==?utf-8?Q?x=3B_y=3D?=; z=1",
       "Content-Disposition=a; filename=\"x; y=\"; z=1|"},
      {"Content-Disposition: a; filename*0=\"=?utf-8?B?w7w=?=\"; size=1;\n filename*1=\"=?utf-8?B?w6Q=?=\"",
       "Content-Disposition=a; filename=\"üä\"; size=1|"},
  };
  for (const auto& [text, expected] : cases) EXPECT_EQ(loaded(text), expected) << text;
}

TEST(MimeHeader, FindsTheCharset) {
  // The column known is the code page handed in, found the one the header keeps. A known one wins:
  // the bytes FC DF give 1252 when nothing is known, but 28591 when that was passed. Otherwise a
  // charset named further on counts too, even in another field or after the empty line, and the
  // letters GBK inside a body must not be taken for one.
  const struct {
    std::string_view text, subject;
    uint32_t known, found;
  } cases[] = {
      {"Subject: Gr\xFC\xDF", "Grüß", 0, 1252},
      {"Subject: Grüß", "Grüß", 0, 65001},
      {"Subject: Gr\xFC\xDF", "Grüß", 28591, 28591},
      {"Subject: \xF0\xF0\nX: charset=windows-1251\n\n", "рр", 0, 1251},
      {"Subject: \xC4\xE3\xBA\xC3\n\nContent-Type: text/plain; charset=GB2312", "你好", 0, 936},
      {"Subject: Se\xF1or\n\nContent-Type: text/plain; charset=iso-8859-1", "Señor", 0, 28591},
      {"Subject: S\xE3o\n\nContent-Type: text/plain; charset=windows-1252", "São", 0, 1252},
      {"Subject: Se\xF1or\n\nContent-Type: text/plain; charset=\"iso-8859-1\"\n\nabGBKcd", "Señor", 0, 28591},
      {"Subject: \xFE\nContent-Type: text/plain; charset=iso-8859-9", "ş", 0, 28599},
      {"Subject: \x1B$B$\"\x1B(B!", "あ!", 0, 65001},
      {"Subject: Grüß\nFrom: =?iso-8859-1?Q?J=FCrgen?= <a@b>", "Grüß", 0, 28591},  // one word says nothing of the rest
  };
  for (const auto& c : cases) {
    MimeHeader header;
    header.loadMimeHeaderText(c.text, nullptr, c.known, StringBuffer(), quiet);
    // The lookup ignores case, as the texts write "Subject".
    EXPECT_EQ(header.valueOf("subject"), c.subject);
    EXPECT_EQ(header.m_codePage, c.found) << c.subject;
  }
}

TEST(MimeHeader, NothingAddsALine) {
  for (const char* name : {"Subject", "To", "From", "Content-Type", "X-A", "Received", "Content-Location"}) {
    for (const char* value :
         {"a@b\r\nBcc: x@y", "=?utf-8?Q?x?= <a@b>\nBcc: x@y", "=?utf-8?Q?x=0D=0ABcc:_x?= ü <a@b>"}) {
      for (const bool email : {false, true}) {
        // The name, the value and the encoded words each try to bring in a line end, with and
        // without m_emailHeader, since the two ways of writing must both hold.
        const std::string text = written(name, value, 1252, email);
        // Folding may break a line, so a line feed is fine when a blank follows. One at the very
        // end fails as well, because text[text.size()] is the null character. Without ++at the
        // search would find the same line feed again.
        for (size_t at = 0; (at = text.find('\n', at)) != text.npos; ++at) EXPECT_EQ(text[at + 1], ' ') << text;
      }
    }
  }
  // Each byte that can't stand in a name turns into one dash: CR and LF give the first two, colon
  // and blank the other two. An empty name writes nothing at all.
  EXPECT_EQ(written("A\r\nB: x", "1"), "A--B--x: 1");
  EXPECT_EQ(written("", "1"), "");
}

TEST(MimeHeader, WritesFields) {
  // With "X: " these letters fill 69 bytes. " 90123456" brings the line to 78, and one more digit
  // makes 79 and forces a break. In the quoted case the line would be 81 bytes long, and it breaks
  // after the closing quote at 73, not at the blank inside. User-Agent stays on one line of 88.
  const std::string words(66, 'a');
  // The code page is a preference: text that doesn't fit moves to another charset, ő from 1252 to
  // iso-8859-2 and 日 to utf-8. In an address only the name is encoded, and the domain becomes its
  // xn-- form.
  const struct {
    const char* name;
    std::string value;
    uint32_t codePage;
    std::string expected;
  } cases[] = {
      {"Subject", "Grüße", 65001, "Subject: =?utf-8?B?R3LDvMOfZQ==?="},
      {"Subject", "Grüße", 1252, "Subject: =?windows-1252?Q?Gr=FC=DFe?="},
      {"Subject", "ő", 1252, "Subject: =?iso-8859-2?Q?=F5?="},
      {"Subject", "日", 1252, "Subject: =?utf-8?Q?=E6=97=A5?="},
      {"Subject", "“ü”", 28591, "Subject: =?windows-1252?Q?=93=FC=94?="},
      {"Subject", "日", 932, "Subject: =?shift_jis?B?k/o=?="},
      // What only Windows has in these charsets, and what would become something similar
      {"Subject", "日①", 932, "Subject: =?utf-8?B?5pel4pGg?="},
      {"Subject", "日①", 50220, "Subject: =?utf-8?B?5pel4pGg?="},
      {"Subject", "你镕", 936, "Subject: =?utf-8?B?5L2g6ZWV?="},
      {"Subject", "똠", 949, "Subject: =?utf-8?B?65ig?="},
      {"Subject", "€", 950, "Subject: =?utf-8?B?4oKs?="},
      {"Subject", "€", 28598, "Subject: =?utf-8?Q?=E2=82=AC?="},
      {"Subject", "¥5", 932, "Subject: =?utf-8?B?wqU1?="},
      {"From", "Jürgen <j@a.test>", 1252, "From: =?windows-1252?Q?J=FCrgen?= <j@a.test>"},
      {"To", "Jürgen <ü@bücher.test>", 1252, "To: =?windows-1252?Q?J=FCrgen?= <ü@xn--bcher-kva.test>"},
      {"Content-Type", "text/plain; charset=\"utf-8\"; name=a b; x=1;  y=\"\"", 0,
       "Content-Type: text/plain; charset=utf-8; name=\"a b\"; x=1; y=\"\""},
      {"Content-Type", "a/b; name=\"\\\"x\\\"; y=\\\\\"", 0, "Content-Type: a/b; name=\"\\\"x\\\"; y=\\\\\""},
      {"Content-Disposition", "attachment; filename=\"ü.txt\"", 65001,
       "Content-Disposition: attachment; filename=\"=?utf-8?B?w7wudHh0?=\""},
      {"Content-Disposition", "attachment; filename=\"\\\"ü\\\"\"", 28591,
       "Content-Disposition: attachment; filename=\"=?iso-8859-1?Q?=22=FC=22?=\""},
      {"Content-Location", "http://a/ü?x=a-b", 0, "Content-Location: http://a/%C3%BC?x=a-b"},
      // 78 bytes fit; then the last blank that does breaks, but for quoted ones
      {"X", words + " 90123456", 0, "X: " + words + " 90123456"},
      {"X", words + " 901234567", 0, "X: " + words + "\r\n 901234567"},
      {"X", "\"" + words + " 9\" 1234567", 0, "X: \"" + words + " 9\"\r\n 1234567"},
      {"User-Agent", words + " 901234567", 0, "User-Agent: " + words + " 901234567"},
  };
  for (const auto& c : cases) EXPECT_EQ(written(c.name, c.value.c_str(), c.codePage), c.expected);
}

TEST(MimeHeader, ChangesFields) {
  MimeHeader header;
  header.loadMimeHeaderText("A: 1\nB: 2\na: 3\nC: 4", quiet);
  // The first match takes the new value and the new spelling of the name, and the later "a: 3"
  // goes.
  header.replaceField("a", "5", quiet);
  EXPECT_EQ(fields(header), "a=5|B=2|C=4|");
  // A value of blanks removes the field, whereas the next call keeps D with an empty value and
  // puts it in front.
  header.replaceField("b", " ", quiet);
  header.replaceFieldEx("D", "", true, true, quiet);
  header.appendField("C", "6", quiet);
  EXPECT_EQ(fields(header), "D=|a=5|C=4|C=6|");
  header.collapseMultiple("c", quiet);
  header.moveFieldToEnd("D");
  // The line end in the replacement must not reach the value, which stays "4,6".
  header.replaceInValues("4", "4\r\n", quiet);
  EXPECT_EQ(fields(header), "a=5|C=4,6|D=|");
  header.removeFieldsWithPrefix("D");
  header.replaceField("Content-Type", "Multipart/Mixed", quiet);
  StringBuffer boundary, again;
  EXPECT_TRUE(header.getAddBoundary(boundary, quiet));
  EXPECT_EQ(boundary.getSize(), 36u);
  // The second call has to return the boundary made by the first, or parts already written with it
  // would no longer match the header.
  EXPECT_TRUE(header.getAddBoundary(again, quiet));
  EXPECT_EQ(boundary.view(), again.view());
  header.removeNonContentFields();
  EXPECT_EQ(header.getNumFields(), 1);
  EXPECT_FALSE(header.getFieldAttribute("Content-Type", "charset", again));
}

// Requests: what browsers send first comes first, and no value is changed.
TEST(MimeHeader, WritesHttpRequests) {
  MimeHeader header;
  header.m_control.m_plainValues = true;
  // Holds what mail output would change: a letter outside ASCII, something that looks like an
  // encoded word, and more bytes than fit on a line.
  const std::string longValue = "ü, =?utf-8?Q?x?=; " + std::string(100, 'x') + " y";
  header.appendField("X-A", longValue.c_str(), quiet);
  for (const char* name :
       {"Content-Type", "Connection", "Cookie", "Content-Length", "Accept", "User-Agent", "Referer"}) {
    header.appendField(name, "1", quiet);
  }
  const std::string x = "X-A: " + longValue + "\r\n";
  StringBuffer out;
  // The cookie line passed in takes the early place after Referer, while the header's own Cookie
  // field comes last. Content-Type and Content-Length don't appear with these arguments.
  header.getMimeHeaderHttp1(out, 0, true, false, "Cookie: 2\r\n", quiet);
  EXPECT_EQ(out.view(),
            "User-Agent: 1\r\nAccept: 1\r\nAccept-Encoding: gzip\r\nReferer: 1\r\nCookie: 2\r\nConnection: 1\r\n" + x +
                "Cookie: 1\r\n");
  out.clear();
  // Here only User-Agent, Accept and Connection move to the front; the others keep the order in
  // which they were added.
  header.getMimeHeaderHttp2(out, 0, {.contentLength = true}, quiet);
  EXPECT_EQ(out.view(),
            "User-Agent: 1\r\nAccept: 1\r\nConnection: 1\r\n" + x + "Content-Type: 1\r\nCookie: 1\r\nReferer: 1\r\n");
  out.clear();
  // The three extra texts are told apart by their digits: the second and third come out before the
  // first, all between Referer and Cookie.
  header.getMimeHeaderHttp3(out, 0, "1\r\n", "2\r\n", "3\r\n", quiet);
  EXPECT_EQ(out.view(),
            "User-Agent: 1\r\nAccept: 1\r\nReferer: 1\r\n2\r\n3\r\n1\r\nCookie: 1\r\nConnection: 1\r\n" + x);
}

TEST(ContentType, ReadsAndWrites) {
  // Known parameters come out in a fixed order, whatever the order read, and a word without a
  // value, such as flag, is dropped. An unquoted value loses its blanks, "a b" to "ab", a quoted
  // one keeps them. The € is split as E2 82 and AC over two pieces, so they must be joined before
  // the charset is applied. A percent sign in a piece without the star stays as it is.
  const std::pair<const char*, const char*> cases[] = {
      {"Multipart/Mixed;boundary=aBc", "multipart/mixed; boundary=\"aBc\""},
      {"text/plain\r\n charset=UTF-8", "text/plain; charset=utf-8; format=flowed"},
      {"text/plain; format=fixed; delsp=yes; delsp=no", "text/plain; format=\"fixed\"; delsp=\"yes\"; delsp=\"no\""},
      {"a/b; name=a b; x=\"a b\"", "a/b; name=\"ab\"; x=\"a b\""},
      {"a/b; name=\"x\\\"; y=1\"", "a/b; name=\"x\\\"; y=1\""},
      {"a/b; name*0*=utf-8''%E2%82; name*1*=%AC", "a/b; name=\"€\""},
      {"a/b; name*0=\"100% b\"; name*1=\" c\"", "a/b; name=\"100% b c\""},
      {"multipart/mixed; boundary*0=\"b b\"; boundary*1=b", "multipart/mixed; boundary=\"b bb\""},
      {"text/html; charset*=us-ascii''koi8-r", "text/html; charset=koi8-r"},
      {"application/x-pkcs7-mime; smime-type=Signed-Data; MicAlg=SHA1; flag; protocol=\"X\"",
       "application/x-pkcs7-mime; protocol=\"x\"; micalg=sha1; smime-type=signed-data"},
      {"application/x; micalg=\"a; b=c\"", "application/x; micalg=\"a; b=c\""},
      {"multipart/report; type=\"text/html\"; report-type=a", "multipart/report; report-type=\"a\""},
  };
  for (const auto& [value, expected] : cases) {
    _qxContentType type;
    // The charset is kept outside the content type, so the same object has to go from loading to
    // building.
    _qxCharset charset;
    StringBuffer out;
    type.loadFromHeaderValue(value, charset, quiet);
    type.buildHeaderValue(out, charset, false, false);
    EXPECT_EQ(out.view(), expected);
  }
}

}  // namespace
}  // namespace tolvane
