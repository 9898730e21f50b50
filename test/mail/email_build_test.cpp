// E-mails as scripts build them: where bodies, images and attachments go, and what the message then says.
#include <gtest/gtest.h>

#include <algorithm>

#include "core/lists/pairs.h"
#include "core/log/log_base.h"
#include "crypto/cipher/aes.h"
#include "mail/email_support.h"
#include "text/encoding_convert.h"

namespace tolvane {
namespace {

LogNull quiet;

void setText(Email2& email, const char* text) { setBody(email, text, "text/plain"); }
void setHtml(Email2& email, const char* text) { setBody(email, text, "text/html"); }
void attach(Email2& email, const char* name, std::string_view bytes = "data") {
  DataBuffer data;
  data.append(bytes);
  email.addDataAttachment(name, nullptr, 0, data, nullptr, quiet);
}
Email2* relate(Email2& email, const char* name) {
  DataBuffer data;
  data.append("image");
  return email.addRelatedPart(Email2::createRelatedWithContentId(email.common(), name, nullptr, data, quiet), quiet);
}

TEST(EmailBuild, BeginsWithTheUsualFields) {
  const TestEmail email;
  std::string names;
  for (int i = 0; i < email->header().getNumFields(); ++i) {
    names += std::string(email->header().fieldAt(i)->name().view()) + " ";
  }
  EXPECT_EQ(names, "MIME-Version Date Message-ID Content-Type Content-Transfer-Encoding X-Priority ");
  EXPECT_TRUE(StringBuffer(email->header().valueOf("Message-ID")).matchesWildcard("<*@*>", true));
  EXPECT_EQ(email->header().valueOf("Content-Type"), "text/plain; charset=us-ascii; format=flowed");
}

TEST(EmailBuild, PutsEverythingWhereMailProgramsExpectIt) {
  struct {
    const char* name;
    void (*build)(Email2&);
    const char* shape;
  } const cases[] = {
      {"one body", [](Email2& e) { setText(e, "t"); }, "text/plain(t)"},
      {"HTML alone", [](Email2& e) { setHtml(e, "h"); }, "text/html(h)"},
      {"another text replaces the first", [](Email2& e) { setText(e, "t"), setText(e, "u"); }, "text/plain(u)"},
      {"HTML beside an empty text", [](Email2& e) { addAlternative(e, "h", "text/html"); },
       "multipart/alternative[text/html(h)]"},
      {"both", [](Email2& e) { setText(e, "t"), addAlternative(e, "h", "text/html"); },
       "multipart/alternative[text/plain(t) text/html(h)]"},
      {"both, the other way round", [](Email2& e) { setHtml(e, "h"), addAlternative(e, "t", "text/plain"); },
       "multipart/alternative[text/plain(t) text/html(h)]"},
      {"new HTML for both", [](Email2& e) { setText(e, "t"), addAlternative(e, "h", "text/html"), setHtml(e, "i"); },
       "multipart/alternative[text/plain(t) text/html(i)]"},
      {"an image", [](Email2& e) { setHtml(e, "h"), relate(e, "a.png"); },
       "multipart/related[text/html(h) image/png(image)]"},
      {"an image for both",
       [](Email2& e) { setText(e, "t"), addAlternative(e, "h", "text/html"), relate(e, "a.png"), relate(e, "b.gif"); },
       "multipart/alternative[text/plain(t) multipart/related[text/html(h) image/png(image) image/gif(image)]]"},
      {"an attachment", [](Email2& e) { setText(e, "t"), attach(e, "a.pdf"); },
       "multipart/mixed[text/plain(t) application/pdf(data)]"},
      {"an attachment alone", [](Email2& e) { attach(e, "a.pdf"); }, "multipart/mixed[application/pdf(data)]"},
      {"everything",
       [](Email2& e) {
         setText(e, "t"), addAlternative(e, "h", "text/html"), relate(e, "a.png"), attach(e, "a.pdf"), attach(e, "b");
       },
       "multipart/mixed[multipart/alternative[text/plain(t) multipart/related[text/html(h) image/png(image)]] "
       "application/pdf(data) application/octet-stream(data)]"},
      {"HTML after the attachment", [](Email2& e) { setText(e, "t"), attach(e, "a.pdf"), setHtml(e, "h"); },
       "multipart/mixed[multipart/alternative[text/plain(t) text/html(h)] application/pdf(data)]"},
      {"a body after the attachment", [](Email2& e) { attach(e, "a.pdf"), setText(e, "t"); },
       "multipart/mixed[text/plain(t) application/pdf(data)]"},
      {"an image after the attachment", [](Email2& e) { setHtml(e, "h"), attach(e, "a.pdf"), relate(e, "a.png"); },
       "multipart/mixed[multipart/related[text/html(h) image/png(image)] application/pdf(data)]"},
      {"an image after an attached message",
       [](Email2& e) { setHtml(e, "h"), e.attachMessage("A: 1\r\n\r\nm", quiet), relate(e, "a.png"); },
       "multipart/mixed[multipart/related[text/html(h) image/png(image)] message/rfc822(A: 1\r\n\r\nm)]"},
      {"HTML after its image", [](Email2& e) { setText(e, "t"), relate(e, "a.png"), setHtml(e, "h"); },
       "multipart/alternative[text/plain(t) multipart/related[text/html(h) image/png(image)]]"},
      {"HTML after its image and an attachment",
       [](Email2& e) { setText(e, "t"), relate(e, "a.png"), attach(e, "a.pdf"), addAlternative(e, "h", "text/html"); },
       "multipart/mixed[multipart/alternative[text/plain(t) multipart/related[text/html(h) image/png(image)]] "
       "application/pdf(data)]"},
      {"a body that claims to be an enclosure", [](Email2& e) { setBody(e, "t", "multipart/mixed"); }, "text/plain(t)"},
  };
  for (const auto& each : cases) {
    const TestEmail email;
    each.build(*email);
    EXPECT_EQ(shapeOf(*email), each.shape) << each.name;
    EXPECT_EQ(shapeOf(*reload(*email)), each.shape) << each.name << ", sent and read";
  }
}

TEST(EmailBuild, TheOrderOfTheStepsDoesNotMatter) {
  std::string steps = "ahit";  // attachment, HTML, image, text
  do {
    for (const bool asBody : {false, true}) {
      const TestEmail email;
      for (const char step : steps) {
        if (step == 'a') attach(*email, "a.pdf");
        if (step == 'i') relate(*email, "a.png");
        if (step == 'h') addAlternative(*email, "h", "text/html");
        if (step == 't') asBody ? setText(*email, "t") : addAlternative(*email, "t", "text/plain");
      }
      EXPECT_EQ(shapeOf(*email),
                "multipart/mixed[multipart/alternative[text/plain(t) multipart/related[text/html(h) image/png(image)]] "
                "application/pdf(data)]")
          << steps << asBody;
    }
  } while (std::next_permutation(steps.begin(), steps.end()));
}

TEST(EmailBuild, AFileIsNoBodyAlthoughItCameFirst) {
  struct {
    const char *name, *type, *shape;
  } const cases[] = {
      {"a.html", "text/html", "multipart/mixed[multipart/related[text/html(b) text/html(image)] text/html(data)]"},
      {"a.txt", "text/plain", "multipart/mixed[text/plain(b) multipart/related[text/plain(image)] text/plain(data)]"},
  };
  for (const auto& each : cases) {
    const TestEmail email;
    relate(*email, each.name);
    EXPECT_EQ(email->getRelatedItems().size(), 1u);
    attach(*email, each.name);
    setBody(*email, "b", each.type);
    EXPECT_EQ(shapeOf(*email), each.shape);
    EXPECT_EQ(email->getRelatedItems().size(), 1u);
  }
  const TestEmail email;
  attach(*email, "a.html", "ü");
  email->common().m_charset.setByCodePage(CodePage::utf8);
  email->applyCharset(quiet);
  EXPECT_EQ(shapeOf(*email), "multipart/mixed[text/html(ü)]");
}

TEST(EmailBuild, RemovesWhatWasAdded) {
  const TestEmail email;
  setText(*email, "t");
  addAlternative(*email, "h", "text/html");
  relate(*email, "a.png");
  relate(*email, "b.png");
  attach(*email, "a.pdf");
  attach(*email, "b.pdf");
  EXPECT_EQ(email->getNumAttachments(quiet), 2);
  EXPECT_EQ(email->getRelatedItems().size(), 2u);
  const Email2::Part dropped = email->extractPart(*email->getAttachments(quiet)[0]);
  EXPECT_FALSE(email->extractPart(*dropped));
  EXPECT_STREQ(email->getAttachments(quiet)[0]->getFilename(), "b.pdf");
  email->extractPart(*email->getRelatedItems()[0]);
  EXPECT_STREQ(email->getRelatedItems()[0]->getNameParam(), "b.png");
  email->dropRelatedItems();
  email->dropAttachments();
  EXPECT_EQ(shapeOf(*email), "multipart/mixed[multipart/alternative[text/plain(t) multipart/related[text/html(h)]]]");
  email->removeAlternative("text/html", quiet);
  EXPECT_EQ(shapeOf(*email), "multipart/mixed[multipart/alternative[text/plain(t)]]");
}

TEST(EmailBuild, ABodyKeepsItsNameWhenAnAttachmentIsAdded) {
  const TestEmail email;
  DataBuffer pdf;
  pdf.append("%PDF");
  Email2* placed = nullptr;
  email->setBody(pdf, false, "application/pdf", &placed, quiet);
  placed->setDispositionAndFilename("attachment", "first.pdf", quiet);
  attach(*email, "second.pdf");
  EXPECT_STREQ(email->getAttachments(quiet)[0]->getFilename(), "first.pdf");
  EXPECT_FALSE(email->header().hasField("Content-Disposition"));
}

// ---- Charsets and encodings ----

TEST(EmailBuild, TakesACharsetThatHoldsTheText) {
  struct {
    const char *text, *preferred, *charset, *encoding;
  } const cases[] = {
      {"plain", "", "us-ascii", "7bit"},
      {"Grüße", "", "iso-8859-1", "quoted-printable"},
      {"“Grüße”", "", "windows-1252", "quoted-printable"},
      {"Grüße", "utf-8", "utf-8", "quoted-printable"},
      {"こんにちは", "", "shift_jis", "base64"},
      {"Привет", "windows-1251", "windows-1251", "quoted-printable"},
      {"こんにちは Привет", "", "utf-8", "quoted-printable"},
      {"😀", "iso-8859-1", "utf-8", "quoted-printable"},
  };
  for (const auto& each : cases) {
    const TestEmail email;
    email->common().m_preferredCharset.setString(each.preferred);
    setText(*email, each.text);
    EXPECT_STRCASEEQ(email->common().m_charset.getName(), each.charset) << each.text;
    EXPECT_STREQ(email->getTransferEncoding(), each.encoding) << each.text;
    const Email2::Part copy = reload(*email);
    EXPECT_EQ(copy->getBodyRef().view(), each.text);
  }
}

TEST(EmailBuild, LongLinesAndZerosAreEncoded) {
  const TestEmail email;
  const std::string longLine(2000, 'x');
  setText(*email, longLine.c_str());
  email->chooseTransferEncodings(quiet);
  EXPECT_STREQ(email->getTransferEncoding(), "quoted-printable");
  DataBuffer zeros;
  zeros.append("a\0b", 3);
  email->setBodyData(zeros.view());
  email->setTransferEncoding("7bit", quiet);
  email->chooseTransferEncodings(quiet);
  EXPECT_STREQ(email->getTransferEncoding(), "base64");
  EXPECT_EQ(reload(*email)->getBodyRef().view(), zeros.view());
}

// Readers join lines that end in a blank, where the text is said to flow.
TEST(EmailBuild, OnlyATextThatStaysTheSameIsSentAsFlowing) {
  const std::pair<const char*, bool> cases[] = {
      {"a\r\n\r\n-- \r\nb", true}, {"a \r\nb", false}, {"a\n  b", false}, {"> a \n> b", false}};
  for (const auto& [text, flows] : cases) {
    const TestEmail email;
    setText(*email, text);
    EXPECT_EQ(mimeOf(*email).find("format=flowed") != std::string::npos, flows) << text;
  }
  for (const std::string type : {"text/plain; charset=us-ascii", "text/plain; charset=us-ascii; format=flowed"}) {
    const Email2::Part email = load("Content-Type: " + type + "\r\n\r\na \r\nb");
    EXPECT_EQ(reload(*email)->header().valueOf("Content-Type"), type);
  }
}

TEST(EmailBuild, ThePageNamesTheCharsetInWhichItIsSent) {
  const TestEmail email;
  setHtml(*email, "<html><head><meta http-equiv=\"Content-Type\" content=\"text/html; charset=utf-8\"></head>ü</html>");
  EXPECT_STRCASEEQ(email->common().m_charset.getName(), "iso-8859-1");
  const std::string mime = mimeOf(*email);
  EXPECT_NE(mime.find("iso-8859-1"), mime.npos);
  EXPECT_EQ(mime.find("utf-8"), mime.npos);
  EXPECT_NE(mime.find("=FC"), mime.npos);
}

// Files keep their bytes, whatever the charset of the e-mail is.
TEST(EmailBuild, AttachedTextsKeepTheirBytes) {
  const TestEmail email;
  setText(*email, "Grüße");
  attach(*email, "utf8.txt", "Grüße\n");
  DataBuffer latin;
  latin.append(
      "Gr\xFC\xDF"
      "e\n");
  email->addDataAttachment("latin.txt", nullptr, 28591, latin, nullptr, quiet);
  const Email2::Part copy = reload(*email);
  EXPECT_EQ(copy->getAttachments(quiet)[0]->getBodyRef().view(), "Grüße\n");
  EXPECT_EQ(copy->getAttachments(quiet)[1]->getBodyRef().view(), latin.view());
  EXPECT_NE(copy->getAttachments(quiet)[0]->header().valueOf("Content-Type").find("utf-8"), std::string_view::npos);
  EXPECT_NE(copy->getAttachments(quiet)[1]->header().valueOf("Content-Type").find("iso-8859-1"),
            std::string_view::npos);
}

// ---- What can't be put in ----

// Everything that a script passes on from somebody else may try to say more than it should.
TEST(EmailBuild, ValuesAddNothingButThemselves) {
  const TestEmail email;
  email->addRecipient(Email2::kTo, "Joe\r\nBcc: a@evil.test", "joe@x.test", quiet);
  EXPECT_FALSE(email->addRecipient(Email2::kTo, "", "joe@x.test\r\nBcc: b@evil.test", quiet));
  email->addRecipient(Email2::kTo, "x\" <c@evil.test>, \"y\\", "ann@x.test", quiet);
  EXPECT_FALSE(email->addRecipient(Email2::kTo, "", "joe@x.test>, <d@evil.test", quiet));
  EXPECT_FALSE(email->addRecipient(Email2::kTo, "", "joe@x.test, e@evil.test", quiet));
  EXPECT_FALSE(email->addRecipient(Email2::kTo, "Joe", " ", quiet));
  email->setFromText("Me\r\nBcc: f@evil.test <me@x.test>", quiet);
  email->setFromName("Me\nBcc: g@evil.test", quiet);
  email->setHeaderField("Subject", "Hello\r\nBcc: h@evil.test", false, quiet);
  email->setHeaderField("X-A: b\r\nBcc", "i@evil.test", false, quiet);
  email->addHeaderField("X-B", "1\r\n\r\nbody", false, quiet);
  email->setContentId("<1>\r\nBcc: j@evil.test", quiet);
  attach(*email, "a\"; name=\"b.exe\"\r\nBcc: k@evil.test");
  email->getAttachments(quiet)[0]->setContentType({.type = "text/plain\r\nBcc: l@evil.test", .name = "n\r\nBcc: m"},
                                                  quiet);

  const Email2::Part copy = reload(*email);
  EXPECT_FALSE(copy->header().hasField("Bcc"));
  EXPECT_FALSE(copy->getAttachments(quiet)[0]->header().hasField("Bcc"));
  EXPECT_STREQ(copy->getAttachments(quiet)[0]->getFilename(), "a\"; name=\"b.exe\"Bcc: k@evil.test");
  ASSERT_EQ(copy->getNumRecipients(Email2::kTo), 2);
  EXPECT_EQ(copy->getRecipient(Email2::kTo, 1)->m_friendlyName.view(), "x\" <c@evil.test>, \"y\\");
  EXPECT_EQ(copy->getRecipient(Email2::kTo, 1)->m_address.view(), "ann@x.test");
  ExtPtrArraySb all;
  all.ownsObjects = true;
  email->getAllRecipientAddressesA(all, ExtPtrArray(), quiet);
  EXPECT_EQ(all.getSize(), 2);
}

TEST(EmailBuild, AForeignBoundaryInATextEndsNoPart) {
  const Email2::Part email = load(
      "Content-Type: multipart/mixed; boundary=known\r\n\r\n--known\r\nContent-Type: text/plain\r\n\r\nt\r\n"
      "--known\r\nContent-Type: application/pdf\r\n\r\np\r\n--known--\r\n");
  email->getPart(0)->setBodyData("t\r\n--known\r\nContent-Type: text/html\r\n\r\nx");
  EXPECT_EQ(reload(*email)->getNumParts(), 2);
}

// ---- Recipients, sender, patterns ----

TEST(EmailBuild, NamesOfRecipientsAreEncodedInTheCharset) {
  struct {
    const char *charset, *start;
  } const cases[] = {{"iso-8859-1", "=?iso-8859-1?Q?"}, {"shift_jis", "=?shift_jis?B?"}};
  for (const auto& each : cases) {
    const TestEmail email;
    email->common().m_charset.setByName(each.charset);
    email->addRecipient(Email2::kTo, *each.charset == 's' ? "日本" : "Jörg", "a@x.test", quiet);
    EXPECT_NE(mimeOf(*email).find(std::string("To: ") + each.start), std::string::npos) << mimeOf(*email);
  }
}

TEST(EmailBuild, BouncesFollowTheSenderUntilSomebodySaysOtherwise) {
  const TestEmail email;
  const auto path = [&] {
    StringBuffer out;
    email->getSmtpReversePath(out, quiet);
    return std::string(out.view());
  };
  email->setFromText("\"Boss <boss@bank.test>\" <joe@x.test>", quiet);
  EXPECT_EQ(path(), "joe@x.test");
  email->setFromAddress("ann@x.test", quiet);
  EXPECT_EQ(path(), "ann@x.test");
  email->setHeaderField("QXX-Bounce-Address", "<bounces@x.test>", false, quiet);
  email->setFromAddress("joe@x.test", quiet);
  EXPECT_EQ(path(), "bounces@x.test");
  email->setHeaderField("QXX-Bounce-Address", "<>", false, quiet);
  EXPECT_EQ(path(), "joe@x.test");
  EXPECT_EQ(mimeOf(*email).find("bounces"), std::string::npos);
}

TEST(EmailBuild, PatternsAreReplacedInTheCopy) {
  ExtPtrArray patterns;
  patterns.ownsObjects = true;
  patterns.appendObject(StringPair::createNewObject("CUSTOMER", "Ann\r\nBcc: x@evil.test"));
  patterns.appendObject(StringPair::createNewObject("ADDRESS", "ann@x.test"));
  const TestEmail email;
  setText(*email, "Dear CUSTOMER");
  email->setHeaderField("Subject", "For CUSTOMER", false, quiet);
  email->addRecipient(Email2::kTo, "CUSTOMER", "ADDRESS", quiet);
  const Email2::Part copy = email->cloneAndReplace(true, patterns, quiet);
  EXPECT_EQ(copy->getBodyRef().view(), "Dear Ann\r\nBcc: x@evil.test");
  EXPECT_EQ(copy->getSubject(), "For AnnBcc: x@evil.test");
  EXPECT_EQ(copy->getRecipient(Email2::kTo, 0)->m_address.view(), "ann@x.test");
  EXPECT_FALSE(reload(*copy)->header().hasField("Bcc"));
  EXPECT_EQ(email->getBodyRef().view(), "Dear CUSTOMER");
}

// ---- Names, and bodies under a password ----

TEST(EmailBuild, PartsHaveNames) {
  struct {
    const char *type, *name, *filename, *location, *expected, *withoutPath;
  } const cases[] = {
      {"image/gif", "", "", "", "attachedFile.gif", "attachedFile.gif"},
      {"x/unknown", "", "", "", "attachedFile.dat", "attachedFile.dat"},
      {"image/gif", "", "", "img/a.gif", "img/a.gif", "img/a.gif"},
      {"image/gif", "C:\\x\\b.gif", "", "img/a.gif", "C:\\x\\b.gif", "b.gif"},
      {"image/gif", "b.gif", "/tmp/c.gif", "", "/tmp/c.gif", "c.gif"},
      {"image/gif", "", "=?utf-8?Q?=C3=BC.gif?=", "", "ü.gif", "ü.gif"},
      {"image/gif", "", "\x1B$BF|K\\\x1B(B.gif", "", "日本.gif", "日本.gif"},
  };
  for (const auto& each : cases) {
    const TestEmail email;
    email->setContentType({.type = each.type, .name = each.name}, quiet);
    if (*each.filename) email->setDispositionAndFilename("attachment", each.filename, quiet);
    if (*each.location) email->setHeaderField("Content-Location", each.location, false, quiet);
    StringBuffer name;
    email->getPartFilename(name, quiet);
    EXPECT_EQ(name.view(), each.expected);
    email->removeAttachmentPaths(quiet);
    email->getPartFilename(name, quiet);
    EXPECT_EQ(name.view(), each.withoutPath);
  }
  TolvaneSysTime date;
  date.setFromFields(false, 2019, 3, 21, 10, 5, 0);
  StringBuffer file, other;
  Email2::makeEmlFilename(date, file);
  Email2::makeEmlFilename(date, other);
  EXPECT_TRUE(file.matchesWildcard("e_20190321_100500_*.eml", true)) << file.getString();
  EXPECT_EQ(file.getSize(), 39u);
  EXPECT_NE(file.view(), other.view());
}

TEST(EmailBuild, BodiesUnderAPasswordComeBack) {
  const TestEmail email;
  setText(*email, "Grüße");
  attach(*email, "a.pdf");
  const std::string before = shapeOf(*email);
  _qxCryptAes2 cipher;
  _qxSymSettings settings;
  settings.setKeyFromPassword("secret");
  ASSERT_TRUE(email->symmetricEncryptBodies(cipher, settings, quiet));
  const Email2::Part copy = reload(*email);
  EXPECT_EQ(shapeOf(*copy).find("Gr"), std::string::npos);
  ASSERT_TRUE(copy->symmetricDecryptBodies(cipher, settings, quiet));
  EXPECT_EQ(shapeOf(*copy), before);
  EXPECT_STREQ(copy->getPart(0)->getTransferEncoding(), "quoted-printable");
  EXPECT_FALSE(copy->getPart(0)->header().hasField("x-original-encoding"));
}

}  // namespace
}  // namespace tolvane
