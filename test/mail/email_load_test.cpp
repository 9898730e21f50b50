// E-mails as they come in: what their parts are, and what is made of them.
#include <gtest/gtest.h>

#include "core/log/log_base.h"
#include "mail/email_support.h"
#include "mail/mime/mime_message.h"
#include "text/encoding_convert.h"

namespace tolvane {
namespace {

// One log for all tests here, since nearly every mail call asks for one. The tests judge results,
// not what is logged.
LogNull quiet;

// Expects text with bare LF. Stepping on by 2 skips the pair just written; otherwise the same LF
// would be found again and the loop would never end. Text that already has CRLF would come out as
// CR CR LF, so each message goes through here once.
std::string crlf(std::string text) {
  for (size_t at = 0; (at = text.find('\n', at)) != text.npos; at += 2) text.replace(at, 1, "\r\n");
  return text;
}

// The building blocks below are joined with LF and converted as a whole. They all use the boundary
// b, so an enclosure around them must declare b, and one nested inside takes c.
const std::string kMixed = "Content-Type: multipart/mixed; boundary=b\n\n";
// In MIME the line break before a delimiter belongs to the delimiter. The body of kText is
// therefore "t" without a line end, which is why the shapes below say text/plain(t).
const std::string kText = "--b\nContent-Type: text/plain\n\nt\n", kHtml = "--b\nContent-Type: text/html\n\nh\n",
                  kEnd = "--b--\n";

// A shape writes an enclosure as type[parts] and a single part as type(body). Most rows are mended
// while loading; the rows "no file in a text" and the digest guard against mending too much or
// choosing the wrong default type, as a part of a digest without a type is a message and not a
// text.
TEST(EmailLoad, MendsWhatProgramsSend) {
  struct {
    const char* name;
    std::string mime;
    const char* shape;
  } const cases[] = {
      {"nothing but an attachment",
       "Subject: s\nContent-Type: application/pdf\nContent-Disposition: attachment; filename=a.pdf\n\np",
       "multipart/mixed[text/plain() application/pdf(p)]"},
      {"text and HTML as two texts", kMixed + kText + kHtml + kEnd,
       "multipart/alternative[text/plain(t) text/html(h)]"},
      {"the same with an attachment", kMixed + kText + kHtml + "--b\nContent-Type: application/pdf\n\np\n" + kEnd,
       "multipart/mixed[multipart/alternative[text/plain(t) text/html(h)] application/pdf(p)]"},
      {"a file in a text", "\nHi\nbegin 644 a.txt\n#0V%T\n`\nend\nbye\n",
       "multipart/mixed[text/plain(Hi\r\nbye\r\n) text/plain(Cat)]"},
      {"no file in a text", "Content-Type: text/plain\n\nbegin 1\nbegin 644x\n",
       "text/plain(begin 1\r\nbegin 644x\r\n)"},
      {"a digest whose parts name no type",
       "Content-Type: multipart/digest; boundary=b\n\n--b\n\nSubject: 1\n\nx\n" + kEnd,
       "multipart/digest[message/rfc822(Subject: 1\r\n\r\nx)]"},
      {"a file for two systems",
       kMixed +
           "--b\nContent-Type: multipart/appledouble; boundary=c\n\n--c\nContent-Type: application/applefile\n\nr\n"
           "--c\nContent-Type: image/gif; name=a.gif\n\ng\n--c--\n" +
           kEnd,
       "multipart/mixed[image/gif(g)]"},
      {"a PDF that claims to be a page",
       kMixed + "--b\nContent-Type: text/html\nContent-Disposition: attachment; filename=a.PDF\n\np\n" + kEnd,
       "multipart/mixed[application/pdf(p)]"},
  };
  for (const auto& each : cases) EXPECT_EQ(shapeOf(*load(crlf(each.mime))), each.shape) << each.name;
  const Ref<_qxEmailCommon> common(new _qxEmailCommon);
  const Ref<SystemCerts> certs(new SystemCerts);
  const std::string fetched = crlf(cases[0].mime);
  // The way in by POP3 must mend the same message in the same way as load does.
  EXPECT_EQ(shapeOf(*Email2::createFromPop3(*common, fetched, true, *certs, quiet)), cases[0].shape);
}

// Whatever charset a text arrives in, its body is held as UTF-8, while m_charset keeps the one for
// sending. For both UTF-16 rows that is utf-8, not the charset they came in. The HTML row names no
// charset, so it has to be recognized from its bytes; its length of 16 is given because the first
// zero byte would otherwise end the string.
TEST(EmailLoad, TextsBecomeUtf8AndAreSentInTheirCharset) {
  struct {
    const char *head, *charset;
    std::string body;
    const char* text;
  } const cases[] = {
      {"Content-Type: text/plain; charset=koi8-r\r\n\r\n", "koi8-r", "\xF0\xF2\xE9", "ПРИ"},
      {"Content-Type: text/plain\r\n\r\n", "utf-8", "Grüße", "Grüße"},
      {"Content-Type: text/html\r\n\r\n", "utf-8", std::string("<\0b\0>\0\xFC\0<\0/\0b\0>\0", 16), "<b>ü</b>"},
      {"Content-Type: text/plain; charset=utf-16\r\nContent-Transfer-Encoding: base64\r\n\r\n", "utf-8", "//5hAPwA",
       "aü"},
  };
  for (const auto& each : cases) {
    const Email2::Part email = load(each.head + each.body);
    EXPECT_EQ(email->getBodyRef().view(), each.text) << each.head;
    EXPECT_STREQ(email->common().m_charset.getName(), each.charset) << each.head;
    // Writing the mail and reading it again proves that the body was converted back into the
    // charset that the header names. A mismatch between the two would garble the text only on this
    // second reading.
    EXPECT_EQ(reload(*email)->getBodyRef().view(), each.text) << each.head;
  }
}

// The counterpart to the test above: a text part that is a file must not be converted to UTF-8,
// even when it names a charset. Each row gives another sign of a file: a Content-ID, a
// Content-Location or a file name.
TEST(EmailLoad, FilesKeepTheirBytes) {
  // Chosen so that a conversion shows: the bytes FC and DF are not valid UTF-8 here, A4 means
  // different characters in ISO-8859-1 and ISO-8859-15, and the single LF would reveal a change of
  // line ends.
  const std::string file = "Gr\xFC\xDF\n\xA4", related = "Content-Type: multipart/related; boundary=b\n\n";
  const struct {
    const char* name;
    std::string enclosure, fields;
  } cases[] = {
      {"a style sheet", related, "Content-Type: text/css; charset=iso-8859-1\nContent-ID: <1>\n"},
      {"a text in a frame", related, "Content-Type: text/plain; name=a.txt\nContent-Location: a.txt\n"},
      {"a text that is shown", kMixed,
       "Content-Type: text/plain; charset=iso-8859-15\nContent-Disposition: inline; filename=a.txt\n"},
      {"a document with its charset in it", kMixed,
       "Content-Type: application/xml\nContent-Disposition: inline; filename=a.xml\n"},
  };
  for (const auto& each : cases) {
    // The line feed of the file is written as =0A, so crlf leaves it alone and only the line ends
    // of the message change.
    const std::string mime = each.enclosure + kHtml + "--b\n" + each.fields +
                             "Content-Transfer-Encoding: quoted-printable\n\nGr=FC=DF=0A=A4\n" + kEnd;
    const Email2::Part email = load(crlf(mime)), copy = reload(*email);
    for (const Email2* const part : {email.get(), copy.get()}) {
      EXPECT_EQ(part->getPart(1)->getBodyRef().view(), file) << each.name;
      // The page at index 0 stays the only form of the body. A file that counted as a text would
      // make this 2.
      EXPECT_EQ(part->getAlternatives().size(), 1u) << each.name;
    }
  }
  // This style sheet has no name, no Content-ID and no transfer encoding, so its type and its
  // place in a related enclosure are all that mark it as a file. The raw byte must survive writing
  // as well.
  const Email2::Part nameless =
      load(crlf(related + kHtml + "--b\nContent-Type: text/css; charset=iso-8859-1\n\n\xFC\n" + kEnd));
  EXPECT_EQ(reload(*nameless)->getPart(1)->getBodyRef().view(), "\xFC");
  // Scripts may have the whole message as a string.
  const Ref<_qxEmailCommon> common(new _qxEmailCommon);
  const Ref<SystemCerts> certs(new SystemCerts);
  // Here the whole message is a UTF-8 string, although the part declares iso-8859-1. The ü takes
  // two bytes in this string and must end up as the single byte FC, as the file would have had it.
  const std::string inString = kMixed + kText +
                               "--b\nContent-Type: text/plain; charset=iso-8859-1\nContent-Disposition: inline; "
                               "filename=a.txt\n\nGrü\n" +
                               kEnd;
  const Email2::Part email = Email2::createFromMimeText(*common, crlf(inString), true, *certs, quiet);
  EXPECT_EQ(email->getPart(1)->getBodyRef().view(), "Gr\xFC");
}

// Encoded words have to be decoded after the address list is split. Decoded first, the sender's
// name would supply an address in angle brackets ahead of the real one.
TEST(EmailLoad, NamesCannotBringAddressesOfTheirOwn) {
  const Email2::Part email = load(
      "From: =?utf-8?B?Qm9zcyA8Ym9zc0BiYW5rLnRlc3Q+?= <x@evil.test>\r\n"
      "To: =?utf-8?Q?J=C3=B6rg=2C_a@b.test?= <joerg@x.test>, ann@x.test\r\n\r\n");
  EXPECT_EQ(email->from().m_address.view(), "x@evil.test");
  EXPECT_EQ(email->from().m_friendlyName.view(), "Boss <boss@bank.test>");
  // The =2C in the first name is an encoded comma. If it counted as a separator, the list would
  // give three recipients instead of two.
  ASSERT_EQ(email->getNumRecipients(Email2::kTo), 2);
  EXPECT_EQ(email->getRecipient(Email2::kTo, 0)->m_address.view(), "joerg@x.test");
}

// In POP3 a line that begins with a dot is sent with a second one, and a lone dot ends the
// message. So "..a" becomes ".a" and "..x" becomes ".x", while ".y", which was not doubled, stays
// whole.
TEST(EmailLoad, WhatAServerSendsSteersNothing) {
  const Ref<_qxEmailCommon> common(new _qxEmailCommon);
  const Ref<SystemCerts> certs(new SystemCerts);
  const Email2::Part email = Email2::createFromPop3(
      *common, "..a: b\r\nQXX-FileDistList: /etc/passwd\r\nqxz-size: 1\r\nSubject: s\r\n\r\n..x\r\n.y\r\n.\r\n", true,
      *certs, quiet);
  // Four fields come in and two remain, ".a" and Subject. The QXX- and QXZ- fields are dropped on
  // this way in, in capitals or not, whereas load does act on such fields, as SizesAreEstimated
  // shows.
  EXPECT_EQ(email->header().getNumFields(), 2);
  EXPECT_TRUE(email->header().hasField(".a"));
  EXPECT_EQ(email->getBodyRef().view(), ".x\r\n.y\r\n");
}

// ---- Parts ----

TEST(EmailLoad, TellsAttachmentsFromBodies) {
  // inMixed is the verdict on the part inside an enclosure, alone the verdict on the part by
  // itself. They differ for a PNG without a file name, which counts as attached in the enclosure
  // but not by itself. For a named text the transfer encoding can decide: base64 makes it a file,
  // quoted-printable leaves it a body.
  struct {
    const char *type, *fields;
    bool inMixed, alone;
  } const cases[] = {
      {"text/plain", "", false, false},
      {"text/plain", "Content-Disposition: ATTACHMENT\n", true, true},
      {"application/pdf", "", true, true},
      {"image/png", "Content-Disposition: inline\n", true, false},
      {"image/png", "Content-Disposition: inline; filename=a.png\n", true, true},
      {"image/x-tiff-tiff", "Content-Disposition: inline\n", true, true},
      {"image/png", "", true, false},
      {"image/png", "Content-Disposition: file; filename=a.png\n", true, true},
      {"text/plain; name=a.txt", "Content-Transfer-Encoding: base64\n", true, true},
      {"text/plain; name=a.txt", "Content-Transfer-Encoding: quoted-printable\n", false, false},
      {"text/plain; name=a.PEM", "", true, true},
      {"message/rfc822", "", false, false},
      {"message/rfc822", "Content-Disposition: attachment; filename=a.MHT\n", true, true},
  };
  for (const auto& each : cases) {
    const std::string part = std::string("Content-Type: ") + each.type + "\n" + each.fields + "\nx\n";
    const Email2::Part mixed = load(crlf(kMixed + "--b\n" + part + kEnd));
    // The count is compared with a bool, so true demands exactly one attachment, not at least one.
    EXPECT_EQ(mixed->getNumAttachments(quiet), each.inMixed) << part;
    EXPECT_EQ(mixed->getPart(0)->isEmailAttachment(false, quiet), each.alone) << part;
  }
  // Whatever follows the bodies is attached.
  EXPECT_EQ(
      load(crlf(kMixed + "--b\nContent-Type: multipart/alternative; boundary=c\n\n--c\n\na\n--c--\n" + kText + kEnd))
          ->getNumAttachments(quiet),
      1);
}

// Without a name or a disposition, this part is an attachment by its type alone, as in the row for
// application/pdf above.
const std::string kFile = "--b\nContent-Type: application/pdf\n\np\n";

TEST(EmailLoad, FindsWhatOtherProgramsShow) {
  // Pages that a file separates are read as one, so "h" and "i" give "hi". FC and DF do not form
  // UTF-8, so that body is read as Latin-1, while "ü" followed by FF has a valid character and
  // keeps its bytes. The literal is split before the "e" because that letter is a hex digit and
  // would be taken into the escape.
  struct {
    const char* name;
    std::string mime;
    const char *text, *html;
    int numAttachments;
  } const cases[] = {
      {"an enclosure that nobody knows", "Content-Type: multipart/x-any; boundary=b\n\n" + kText + kFile + kEnd, "t",
       "", 1},
      {"a report in two forms",
       "Content-Type: multipart/report; boundary=b\n\n--b\nContent-Type: multipart/alternative; "
       "boundary=c\n\n--c\n\nt\n"
       "--c\nContent-Type: text/html\n\nh\n--c--\n" +
           kEnd,
       "t", "h", 0},
      {"a page that a file cuts in two", kMixed + kHtml + kFile + "--b\nContent-Type: text/html\n\ni\n" + kEnd, "",
       "hi", 1},
      {"a page that is shown below the text",
       kMixed + kText + "--b\nContent-Type: text/html\nContent-Disposition: inline; filename=a.html\n\nh\n" + kEnd, "t",
       "", 1},
      {"a page with the text of a list", kMixed + kHtml + kText + kEnd, "", "h", 0},
      {"a page as a file above the text",
       kMixed + "--b\nContent-Type: text/html\nContent-Disposition: attachment; filename=a.html\n\nh\n" + kText + kEnd,
       "t", "", 1},
      {"a signed text with a page",
       "Content-Type: multipart/alternative; boundary=b\n\n--b\nContent-Type: multipart/signed; "
       "boundary=c\n\n--c\n\nt\n"
       "--c\nContent-Type: application/pgp-signature\n\ns\n--c--\n" +
           kHtml + kEnd,
       "t", "h", 1},
      {"half a type", "Content-Type: text\n\nt", "t", "", 0},
      {"Latin-1 that is called UTF-8",
       "Content-Type: text/plain; charset=utf-8\n\nGr\xFC\xDF"
       "e",
       "Grüße", "", 0},
      {"UTF-8 with a wrong byte", "Content-Type: text/plain; charset=utf-8\n\nü\xFF", "ü\xFF", "", 0},
  };
  for (const auto& each : cases) {
    const Email2::Part email = load(crlf(each.mime));
    StringBuffer text, html;
    email->getPlainTextBody(text, quiet);
    email->getHtmlBody(html, quiet);
    EXPECT_EQ(text.view(), each.text) << each.name;
    EXPECT_EQ(html.view(), each.html) << each.name;
    EXPECT_EQ(email->getNumAttachments(quiet), each.numAttachments) << each.name;
  }
}

// What the readers return as the body is what a new body replaces. In the second row "h" and "i"
// are read as one page, so both go and a single "n" stands in their place. A text below the
// message, such as a list's footer, stays, and a lone picture gets an enclosure with the new text
// in front of it.
TEST(EmailLoad, ANewBodyReplacesWhatIsReadAndNothingElse) {
  struct {
    const char* name;
    std::string mime;
    const char *type, *shape;
  } const cases[] = {
      {"a list's text below the message",
       kMixed +
           "--b\nContent-Type: multipart/mixed; boundary=c\n\n--c\n\nt\n--c\nContent-Type: application/pdf\n\np\n"
           "--c--\n--b\n\nlist\n" +
           kEnd,
       "text/plain", "multipart/mixed[multipart/mixed[text/plain(n) application/pdf(p)] text/plain(list)]"},
      {"a page that a file cuts in two", kMixed + kHtml + kFile + "--b\nContent-Type: text/html\n\ni\n" + kEnd,
       "text/html", "multipart/mixed[text/html(n) application/pdf(p)]"},
      {"nothing but a picture", "Content-Type: image/png\n\np", "text/plain",
       "multipart/mixed[text/plain(n) image/png(p)]"},
  };
  for (const auto& each : cases) {
    const Email2::Part email = load(crlf(each.mime));
    setBody(*email, "n", each.type);
    EXPECT_EQ(shapeOf(*email), each.shape) << each.name;
  }
}

TEST(EmailLoad, WhatIsAddedBelongsToTheMessageAndNotToTheTextOfAList) {
  // list closes the outer enclosure after a footer without a type, which is plain text by default.
  // inner is the start of a nested enclosure, to which each row adds the subtype and the boundary
  // c.
  const std::string list = "--b\n\nlist\n" + kEnd, inner = "--b\nContent-Type: multipart/";
  const struct {
    std::string mime;
    const char *withHtml, *withImage;
  } cases[] = {
      {kMixed + kText + list, "multipart/mixed[multipart/alternative[text/plain(t) text/html(n)] text/plain(list)]",
       "multipart/mixed[multipart/related[text/plain(t) image/png(i)] text/plain(list)]"},
      {kMixed + inner + "mixed; boundary=c\n\n--c\n\nt\n--c\nContent-Type: application/pdf\n\np\n--c--\n" + list,
       "multipart/mixed[multipart/mixed[multipart/alternative[text/plain(t) text/html(n)] application/pdf(p)] "
       "text/plain(list)]",
       "multipart/mixed[multipart/mixed[multipart/related[text/plain(t) image/png(i)] application/pdf(p)] "
       "text/plain(list)]"},
      {kMixed + inner + "signed; boundary=c\n\n--c\n\nt\n--c\nContent-Type: application/pgp-signature\n\ns\n--c--\n" +
           list,
       "multipart/mixed[multipart/alternative[multipart/signed[text/plain(t) application/pgp-signature(s)] "
       "text/html(n)] text/plain(list)]",
       "multipart/mixed[multipart/related[multipart/signed[text/plain(t) application/pgp-signature(s)] image/png(i)] "
       "text/plain(list)]"},
  };
  // In the signed row the new part goes around multipart/signed, never into it, because a change
  // inside would break the signature. In the other rows it joins the text itself, deep in the
  // nested enclosure if need be, and the footer stays outside.
  for (const auto& each : cases) {
    // Loaded twice, since each addition rebuilds the tree and the second would otherwise start
    // from the result of the first.
    const Email2::Part page = load(crlf(each.mime)), shown = load(crlf(each.mime));
    addAlternative(*page, "n", "text/html");
    EXPECT_EQ(shapeOf(*page), each.withHtml);
    DataBuffer image;
    image.append("i");
    shown->addRelatedPart(Email2::createRelatedWithContentId(shown->common(), "i.png", nullptr, image, quiet), quiet);
    EXPECT_EQ(shapeOf(*shown), each.withImage);
  }
}

// Shared by several tests, each of which loads a copy of its own. The page refers to the picture
// by its Content-ID i@x, yet the picture lies outside the alternatives and is marked as an
// attachment. Of the two attached messages only the second has a file name. It is in CRLF already
// and must not go through crlf again.
const std::string kNested = crlf(
    "Subject: s\nContent-Type: multipart/mixed; boundary=b\n\n--b\nContent-Type: multipart/alternative; boundary=c\n\n"
    "--c\nContent-Type: text/plain\n\nt\n--c\nContent-Type: text/html\n\n<img src='cid:i@x'>\n--c--\n--b\n"
    "Content-Type: image/png; name=i.png\nContent-Disposition: attachment; filename=i.png\nContent-ID: "
    "<i@x>\n\ni\n--b\n"
    "Content-Type: message/rfc822\n\nSubject: one\n\n1\n--b\nContent-Type: message/rfc822\n"
    "Content-Disposition: attachment; filename=two.eml\n\nSubject: two\n\n2\n--b--\n");

TEST(EmailLoad, FindsBodiesWhereverTheyAre) {
  const Email2::Part email = load(kNested);
  StringBuffer text;
  EXPECT_TRUE(email->hasPlainTextBody());
  EXPECT_TRUE(email->getPlainTextBody(text, quiet));
  EXPECT_EQ(text.view(), "t");
  EXPECT_EQ(email->getEffectiveBodyData(), "t");
  EXPECT_EQ(email->getAlternatives().size(), 2u);
  // Only the last flag differs from the next call. It decides whether the picture, which is marked
  // as an attachment, is found.
  EXPECT_TRUE(email->getPartsOfType("image/png", false, true).empty());
  EXPECT_EQ(email->getPartsOfType("image/png", false, false).at(0)->getBodyRef().view(), "i");
  text.clear();
  // getTermValue appends: "s" from the subject and then "t" from the body make "st". Hence the
  // clear above, as text still holds the body read before.
  email->getTermValue("SUBJECT", text);
  email->getTermValue("body", text);
  EXPECT_EQ(text.view(), "st");
  EXPECT_EQ(load("Content-Type: image/png\r\n\r\nx")->getEffectiveBodyData(), "");
}

TEST(EmailLoad, ImagesThatTheBodyShowsMoveToIt) {
  const Email2::Part email = load(kNested);
  // With the messages gone, only the alternatives and the picture are left. Once the picture has
  // moved next to the page that shows it, the outer enclosure has a single part, and the expected
  // shape no longer has it.
  email->removeAttachedMessages();
  email->fixRelated(quiet);
  EXPECT_EQ(shapeOf(*email),
            "multipart/alternative[text/plain(t) multipart/related[text/html(<img src='cid:i@x'>) image/png(i)]]");
}

TEST(EmailLoad, AttachedMessagesAreMessagesOfTheirOwn) {
  const Email2::Part email = load(kNested);
  const Ref<SystemCerts> certs(new SystemCerts);
  // Set before an attached message is loaded and checked again after it: reading the inner message
  // must not reset the state of the outer one.
  email->setToBeEncrypted(true);
  ASSERT_EQ(email->getAttachedMessages().size(), 2u);
  // Points into the tree of email, so it is used only before the removals below.
  const Email2* const two = email->getAttachedMessages()[1];
  EXPECT_EQ(two->loadMessage(*certs, quiet)->getSubject(), "two");
  EXPECT_TRUE(email->isToBeEncrypted());
  EXPECT_STREQ(two->getFilename(), "two.eml");
  // Indexes start at 0, so with two messages 2 is just past the end. The call must refuse and
  // remove nothing, which the count of 1 after the next removal confirms.
  EXPECT_FALSE(email->removeAttachedMessage(2));
  EXPECT_TRUE(email->removeAttachedMessage(0));
  EXPECT_EQ(email->getAttachedMessages().size(), 1u);
}

TEST(EmailLoad, ReadsReports) {
  // A delivery status is a block about the message followed by one block for each recipient, with
  // empty lines between them. The second recipient has its address type in capitals and no space
  // after the semicolon, and its last field is folded over two lines.
  const std::string status =
      "Reporting-MTA: dns; x\n\nFinal-Recipient: rfc822; a@x.test\nStatus: 5.1.1\n\nFinal-Recipient: RFC822;b@x.test\n"
      "Status: 5.2.2\nDiagnostic-Code: smtp;\n full\n";
  for (const bool asFile : {false, true}) {  // with LF lines
    const std::string mime =
        "Content-Type: multipart/report; boundary=b\n\n--b\n\nSorry\n--b\n"
        "Content-Type: message/delivery-status\n\n" +
        status + "--b\nContent-Type: message/rfc822\n\nSubject: s\n\n--b--\n";
    const Email2::Part email = load(asFile ? mime : crlf(mime));
    StringBuffer text;
    ExtPtrArraySb people;
    people.ownsObjects = true;
    // The name is matched in any case, and of the two Status fields the first one counts, so the
    // result is 5.1.1 and not 5.2.2.
    EXPECT_TRUE(email->getDeliveryStatusInfo("status", text, quiet));
    EXPECT_EQ(text.view(), "5.1.1");
    // This field is only in the last block, so the search has to go through all of them. The
    // buffer is not cleared in between: the call replaces what it holds, unlike getTermValue.
    EXPECT_TRUE(email->getDeliveryStatusInfo("Diagnostic-Code", text, quiet));
    EXPECT_EQ(text.view(), "smtp; full");
    EXPECT_FALSE(email->getDeliveryStatusInfo("Action", text, quiet));
    EXPECT_TRUE(email->getDsnFinalRecipients(people, quiet));
    ASSERT_EQ(people.getSize(), 2);
    EXPECT_STREQ(people.getStringPtr(0), "a@x.test");
    EXPECT_STREQ(people.getStringPtr(1), "b@x.test");
    ASSERT_EQ(email->getReports(true).size(), 1u);
    EXPECT_TRUE(email->getReports(false)[0]->getBodyRef().view().starts_with("Reporting-MTA"));
  }
}

// ---- What is made of it ----

TEST(EmailLoad, AnswersQuoteWithoutMarkup) {
  const Email2::Part email =
      load(crlf("From: \"<b>Joe</b>\" <joe@x.test>\nTo: ann@x.test\nCc: bob@x.test\nReply-To: no@x.test\nReceived: x\n"
                "Subject: RE: <script>\nDate: Thu, 21 Mar 2019 10:15:00 GMT\nX-Mailer: m\nMessage-ID: <1@x>\n"
                "Content-Type: multipart/alternative; boundary=b\n\n--b\nContent-Type: text/plain\n\n1 < 2\n" +
                kHtml + kEnd));
  // Both conversions change the mail they are called on, so they work on clones. The last check of
  // the test makes sure that the original kept its subject.
  const Email2::Part reply = email->clone_v3(false, quiet), forward = email->clone_v3(false, quiet);
  reply->convertToReply(quiet);
  forward->convertToForward(quiet);
  EXPECT_EQ(reply->getSubject(), "RE: RE: <script>");
  EXPECT_EQ(forward->getSubject(), "FW: RE: <script>");
  // The answer goes to the sender in From alone. Neither Reply-To nor Cc adds a recipient, and a
  // forwarded mail starts without any.
  ASSERT_EQ(reply->getNumRecipients(Email2::kTo), 1);
  EXPECT_EQ(reply->getRecipient(Email2::kTo, 0)->m_address.view(), "joe@x.test");
  EXPECT_EQ(forward->getNumRecipients(Email2::kTo) + forward->getNumRecipients(Email2::kCc), 0);
  EXPECT_EQ(reply->getPlainTextAlternative()->getBodyRef().view(),
            "-----Original Message-----\r\nFrom: \"<b>Joe</b>\" <joe@x.test>\r\nSent: Thu, 21 Mar 2019 10:15:00 GMT\r\n"
            "To: ann@x.test\r\nCC: bob@x.test\r\nSubject: RE: <script>\r\n\r\n1 < 2");
  // The plain text quotes the fields as they are, but in HTML the brackets in the name and the
  // subject must be escaped. Otherwise the sender's <b> and <script> would become markup in the
  // answer.
  EXPECT_EQ(
      reply->getHtmlAlternative()->getBodyRef().view(),
      "<p>-----Original Message-----<br>From: &quot;&lt;b&gt;Joe&lt;/b&gt;&quot; &lt;joe@x.test&gt;<br>"
      "Sent: Thu, 21 Mar 2019 10:15:00 GMT<br>To: ann@x.test<br>CC: bob@x.test<br>Subject: RE: &lt;script&gt;<p>h");
  // These fields describe the old mail and its way here. Left in, they would present the answer as
  // sent by somebody else.
  for (const char* name : {"From", "Reply-To", "Received", "Cc", "X-Mailer"}) {
    EXPECT_FALSE(reply->header().hasField(name)) << name;
  }
  EXPECT_NE(reply->header().valueOf("Message-ID"), "<1@x>");
  EXPECT_EQ(email->getSubject(), "RE: <script>");
}

TEST(EmailLoad, TheXmlFormHoldsEverything) {
  const Email2::Part email = load(kNested + "\r\n");
  email->addRecipient(Email2::kBcc, "Bob", "bob@x.test", quiet);
  // XML 1.0 does not allow the character 01, so this body cannot be written into the XML as plain
  // text. The comparison of shapes below includes the bodies and shows that it comes back
  // unchanged.
  email->getPart(0)->getPart(0)->setBodyData("a\x01 ü");
  StringBuffer xml;
  ASSERT_TRUE(email->getEmailXmlText(true, xml, quiet));
  const MimeMessage2::Part mime = MimeMessage2::createFromXml(xml.view(), "mime_message", false, quiet);
  // Stops the test here, since mime is dereferenced below.
  ASSERT_TRUE(mime);
  const Ref<_qxEmailCommon> common(new _qxEmailCommon);
  const Ref<SystemCerts> certs(new SystemCerts);
  const Email2::Part copy = Email2::createFromMimeObject(*common, *mime, true, false, *certs, quiet);
  EXPECT_EQ(shapeOf(*copy), shapeOf(*email));
  EXPECT_EQ(copy->getRecipient(Email2::kBcc, 0)->m_address.view(), "bob@x.test");
}

// A signature holds for bytes. Everything around them may change.
TEST(EmailLoad, SignedPartsKeepTheirBytes) {
  // Written in a way that a writer would hardly repeat: a lowercase name without a space, a line
  // folded with a tab, and spaces at a line end. No transfer encoding is declared, so =20 is
  // literal text. Writing the part anew from its parsed form would show at once.
  const std::string part =
      "content-type:text/plain;\r\n\tcharset=\"utf-8\"\r\n\r\nodd   \r\n=20Gr\xC3\xBC\xC3\x9F"
      "e";
  const Email2::Part email = load(
      "Subject: s\r\nContent-Type: multipart/signed; protocol=\"application/pgp-signature\"; "
      "boundary=b\r\n\r\n--b\r\n" +
      part + "\r\n--b\r\nContent-Type: application/pgp-signature\r\n\r\nsignature\r\n--b--\r\n");
  // Looks for the part with its delimiters directly around it, so that one byte more or less at
  // either end fails too.
  const auto isWhole = [&](Email2& written) { return mimeOf(written).find("--b\r\n" + part + "\r\n--b") != part.npos; };
  email->setHeaderField("Subject", "new", false, quiet);
  // The part has 8-bit characters and trailing spaces, which would be reasons to encode it. As it
  // is signed, it has to be left out of the choice.
  email->chooseTransferEncodings(quiet);
  EXPECT_TRUE(isWhole(*email));
  EXPECT_TRUE(isWhole(*email->clone_v3(true, quiet)));
  DataBuffer pdf;
  email->addDataAttachment("a.pdf", nullptr, 0, pdf, nullptr, quiet);
  EXPECT_TRUE(isWhole(*email));
  EXPECT_EQ(email->getEffectiveBodyData(), "odd   \r\n=20Grüße");
  // The attachment has put a new enclosure around the signed one, so the text is now one level
  // deeper. Setting its body gives up the kept bytes, and the part is written from its new
  // content.
  email->getPart(0)->getPart(0)->setBodyData("new");
  EXPECT_FALSE(isWhole(*email));
}

TEST(EmailLoad, SizesAreEstimated) {
  // Only the header was fetched here, so the size has to come from the field and not from what is
  // in memory.
  const Email2::Part header = load("QXZ-HeaderOnly: true\r\nQXZ-Size: 123456\r\n\r\n");
  EXPECT_EQ(header->getEmailSize(quiet), 123456);
  const Email2::Part email = load(kNested);
  const int64_t real = int64_t(mimeOf(*email).size());
  // The estimate may be off by a fifth either way: for a mail of 600 bytes, anything from 480 to
  // 720 will do.
  EXPECT_NEAR(double(email->getEmailSize(quiet)), double(real), double(real) / 5);
}

}  // namespace
}  // namespace tolvane
