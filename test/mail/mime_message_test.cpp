/*
 * Checks whole messages: how text is cut into a tree of parts, how bodies and file names come to
 * UTF-8, and how the tree is written back as bytes, as a string or as XML. The helpers load a text
 * and flatten the tree into one string, so that structure and content are compared at once.
 * Several tests write a message, load the result and compare the two shapes, which shows that
 * nothing was lost even where the bytes differ. Others change a part through its setters, search
 * the tree or save bodies to disk. The last one covers the lookup of content types by file
 * extension.
 */
#include "mail/mime/mime_message.h"

#include <gtest/gtest.h>

#include <filesystem>

#include "core/lists/arrays.h"
#include "core/log/log_base.h"
#include "core/string/cstring.h"
#include "core/string/xstring.h"
#include "mail/mime/content_type_table.h"
#include "mail/mime/mime_limits.h"

namespace tolvane {
namespace {

LogNull quiet;

// "multipart/mixed[text/plain(abc) image/gif(...)]"
std::string shape(const MimeMessage2& part) {
  std::string out = part.getContentType();
  // A part without children shows its body, so a multipart in which no part was found gives
  // "multipart/mixed(...)" with round brackets. A part without a content type starts directly with
  // the bracket.
  if (part.getNumParts() == 0) return out + "(" + std::string(part.getBodyRef().view()) + ")";
  for (int i = 0; i < part.getNumParts(); ++i) out += (i ? " " : "[") + shape(*part.getPart(i));
  return out + "]";
}

void load(MimeMessage2& message, std::string_view text, bool asString = false) {
  // The fourth argument is true only for a string with bytes above 127. ASSERT_TRUE needs a
  // function that returns void, and on failure it leaves only this helper, so the calling test
  // goes on.
  ASSERT_TRUE(
      message.loadMimeComplete(text, asString, StringBuffer(), asString && !is7bit(text.data(), text.size()), quiet));
}

std::string shapeOf(std::string_view text, bool asString = false) {
  MimeMessage2 message;
  load(message, text, asString);
  return shape(message);
}

std::string bytesOf(MimeMessage2& message) {
  DataBuffer out;
  message.getMimeTextDb(out, false, quiet);
  return std::string(out.view());
}

std::string withLineEnds(std::string text, std::string_view lineEnd) {
  // The step over the inserted line end is needed: the one in "\r\n" contains a line feed itself,
  // which would be found and replaced again without end.
  for (size_t at = 0; (at = text.find('\n', at)) != text.npos; at += lineEnd.size()) text.replace(at, 1, lineEnd);
  return text;
}

// Ends with the empty line, so a body can follow directly; further header fields have to stand in
// front of it.
const std::string kMixed = "Content-Type: multipart/mixed; boundary=b\n\n";

TEST(MimeMessage, ReadsAnyLineEnds) {
  // Preamble and epilogue belong to no part, and the line end before a boundary belongs to the
  // boundary, so the first body ends in "two". The second part starts with an empty line and
  // therefore has no type. Whatever line end was read, the bodies come out with "\r\n".
  const std::string text = "From me\nSubject: x\n" + kMixed +
                           "preamble\n--b\nContent-Type: text/plain\n\none\n\ntwo\n--b\n\nno header\n--b--\nepilogue\n";
  for (const std::string_view lineEnd : {"\r\n", "\n", "\r", "\r\r\n"}) {
    for (const bool asString : {false, true}) {
      EXPECT_EQ(shapeOf(withLineEnds(text, lineEnd), asString),
                "multipart/mixed[text/plain(one\r\n\r\ntwo) (no header)]")
          << lineEnd.size() << asString;
    }
  }
}

TEST(MimeMessage, CutsBodiesIntoParts) {
  // Blanks may follow a boundary, but "--bb" is not the boundary b, neither as plain text nor as
  // the boundary of an inner multipart. A missing end line closes the last part at the end of the
  // text. Parts with neither header nor body are left out, and a body without a boundary stays
  // whole.
  const std::pair<std::string, std::string> cases[] = {
      {"--b \t\none\n--bb\ntwo\n--b\nthree", "multipart/mixed[(one\r\n--bb\r\ntwo) (three)]"},
      {"--b\n\n1--b\n\n2\n--b--\n--b\n\n3\n--b",
       "multipart/mixed[(1) (2) (3)]"},  // a line end is missing, or an end is early
      {"--b\n\n--b\n--b--", "multipart/mixed()"},
      {"nothing\n", "multipart/mixed(nothing\r\n)"},
      {"--b\nContent-Type: multipart/x; boundary=bb\n\n--bb\n\n1\n--bb--\n--b--", "multipart/mixed[multipart/x[(1)]]"},
  };
  for (const auto& [body, expected] : cases) EXPECT_EQ(shapeOf(kMixed + body), expected) << body;
  // The unquoted value starts with an equals sign and contains a blank, and both belong to the
  // boundary.
  EXPECT_EQ(shapeOf("Content-Type: multipart/x; boundary==_alternative 1\n\n--=_alternative 1\n\n1"),
            "multipart/x[(1)]");
  // Bytes keep the line ends of a text as long as anything around it has the right ones.
  EXPECT_EQ(shapeOf("Content-Type: multipart/x; boundary=b\r\n\r\n--b\r\n\r\n1\n2\r\n--b--"), "multipart/x[(1\n2)]");
  // The length is given because the text contains a null byte, at which a plain literal would end.
  // The expected body is the last two bytes with the lone line feed unchanged, unlike "nothing\n"
  // above, which gets "\r\n".
  const std::string_view binary("X: 1\n\n\0\n", 8);
  EXPECT_EQ(shapeOf(binary), "(" + std::string(binary.substr(6)) + ")");
}

TEST(MimeMessage, FindsTheBodyWithoutAnEmptyLine) {
  // A line without a colon doesn't end the header as long as a field follows, so "broken" is
  // passed over and X is still read. "This is the text" has a colon but blanks before it, which
  // makes it the start of the body. Text that never looks like a header is all body.
  const std::pair<std::string_view, std::string_view> cases[] = {
      {"Subject: a\n b\nbroken\nX: 1\nThis is the text: it goes on.\nX", "(This is the text: it goes on.\nX)"},
      {"Subject: a\nX: 1", "()"},
      {"hello", "(hello)"},
      {"hello,\n\nthis is no header.", "(hello,\r\n\r\nthis is no header.)"},
      {"", "()"},
  };
  for (const auto& [text, body] : cases) EXPECT_EQ(shapeOf(text), body) << text;
}

TEST(MimeMessage, BringsTextToUtf8) {
  // The column charset is the name reported after loading, which can differ from the one declared.
  // Byte 93 is no printable character in iso-8859-1, so that text is taken as windows-1252, while
  // FC alone keeps the declared name. Without a declared charset the name stays empty, though the
  // body is still converted. HTML and XML may name theirs in the body. Images and attachments keep
  // their bytes, and no charset is reported.
  const struct {
    std::string header, body, expected, charset;
  } cases[] = {
      {"text/plain; charset=iso-8859-1", "\xFC", "ü", "iso-8859-1"},
      {"text/plain; charset=iso-8859-1", "\x93\xFC", "“ü", "windows-1252"},
      {"text/plain; charset=iso-8859-1|quoted-printable", "it=92s =FC=\n", "it’s ü", "windows-1252"},
      {"text/plain; charset=shift_jis|base64", "k/o=", "日", "shift_jis"},
      {"text/plain; charset=us-ascii", "ü", "ü", "us-ascii"},
      {"text/plain", "\xFC", "ü", ""},
      {"text/plain|quoted-printable", std::string(9000, 'a') + "=FC", std::string(9000, 'a') + "ü", ""},
      {"text/plain; charset=utf-16|base64", "/v8A/A==", "ü", "unicode"},
      {"text/plain; charset=utf-16", "abc", "abc", "unicode"},
      {"text/html", "<meta charset=windows-1251>\xC0", "<meta charset=windows-1251>А", "windows-1251"},
      {"application/xml", "<?xml version='1.0' encoding='iso-8859-2'?>\xE8",
       "<?xml version='1.0' encoding='iso-8859-2'?>č", "iso-8859-2"},
      {"image/png; charset=utf-8", "\xFC", "\xFC", ""},
      {"text/plain; charset=utf-8\nContent-Disposition: Attachment", "\xFC", "\xFC", ""},
  };
  for (const auto& c : cases) {
    const size_t bar = c.header.find('|');
    // What stands after the bar becomes the transfer encoding. Without a bar substr(0, npos) takes
    // the whole entry, which may itself hold a further header line, as the last case does.
    std::string text = "Content-Type: " + c.header.substr(0, bar) + "\n";
    if (bar != c.header.npos) text += "Content-Transfer-Encoding: " + c.header.substr(bar + 1) + "\n";
    MimeMessage2 message;
    load(message, text + "\n" + c.body);
    EXPECT_EQ(message.getBodyRef().view(), c.expected) << c.header;
    EXPECT_STREQ(message.getCharsetName(), c.charset.c_str()) << c.header;
  }
}

// As Outlook and Gmail, Apple Mail and Python, Thunderbird, older programs, and nodemailer write a name.
TEST(MimeMessage, ReadsTheFileNamesOfMailPrograms) {
  // When both forms are there, filename* wins over the plain one. Numbered pieces without a star
  // are still decoded if they begin with a charset, but "50% A" has none and keeps its percent
  // sign. The backslashes of a Windows path stay. The literal with the raw bytes is split after
  // \xDF, because the e that follows would be read as another hex digit.
  const std::pair<std::string, const char*> cases[] = {
      {"filename=\"=?iso-8859-1?Q?Gr=FC=DFe?=\n\t=?iso-8859-1?Q?_an_alle.pdf?=\"", "Grüße an alle.pdf"},
      {"filename=\"Gr__e an alle.pdf\"; filename*=utf-8''Gr%C3%BC%C3%9Fe%20an%20alle.pdf", "Grüße an alle.pdf"},
      {"filename*0*=UTF-8''Gr%C3%BC%C3%9Fe%20an;\n filename*1*=%20alle.pdf", "Grüße an alle.pdf"},
      {"filename*0=UTF-8''Gr%C3%BC%C3%9Fe%20an;\n filename*1=%20alle.pdf", "Grüße an alle.pdf"},
      {"filename*0=\"50% A\";\n filename*1=\"ll's.pdf\"", "50% All's.pdf"},
      {"filename=\"Gr\xFC\xDF"
       "e an alle.pdf\"",
       "Grüße an alle.pdf"},
      {"filename=\"C:\\My Files\\a.pdf\"; size=1", "C:\\My Files\\a.pdf"},
      {"filename=\"=?UTF-8?Q?=22neu=22=3B_x=3D1=2Epdf?=\"", "\"neu\"; x=1.pdf"},
      {"filename=\"=?iso-8859-1?Q?\\\"=FC\\\"?=\"", "\"ü\""},
  };
  for (const auto& [parameter, expected] : cases) {
    MimeMessage2 message;
    load(message, "Content-Type: application/pdf\nContent-Disposition: attachment;\n " + parameter + "\n\nx");
    EXPECT_STREQ(message.getFilename(), expected) << parameter;
    EXPECT_TRUE(message.isAttachment());
    message.setFilename(expected, quiet);  // comes back as it was given
    EXPECT_STREQ(message.getFilename(), expected);
  }
}

TEST(MimeMessage, WritesWhatItRead) {
  const std::string part = "Content-Type: text/plain; charset=iso-8859-1\r\nContent-Transfer-Encoding: ";
  // Written just as the writer would do it, so the output can be compared byte for byte. The
  // base64 body is followed by two line ends, one of its own and one that belongs to the boundary.
  const std::string text =
      "Subject: a\r\nContent-Type: multipart/mixed; boundary=\"b-b\"\r\n\r\n"
      "--b-b\r\n" +
      part +
      "8bit\r\n\r\n\xFC\r\n"
      "--b-b\r\n" +
      part +
      "quoted-printable\r\n\r\n=FC\r\n"
      "--b-b\r\nContent-Type: image/gif; name=\"a \\\"b\\\".gif\"\r\nContent-Transfer-Encoding: "
      "base64\r\n\r\nAP8=\r\n\r\n"
      "--b-b\r\nContent-Type: text/csv; name=\"a.csv\"\r\nContent-Transfer-Encoding: quoted-printable\r\n\r\na=FC\r\n"
      "--b-b\r\n\r\nno header\r\n"
      "--b-b--\r\n";
  MimeMessage2 message;
  load(message, text);
  EXPECT_EQ(bytesOf(message), text);
  // A string may be written in UTF-8: letters in other charsets stand encoded in it, and what is no text in base64.
  message.getPart(2)->setTransferEncoding("binary", quiet);
  StringBuffer string;
  message.getMimeTextSb(string, false, quiet);
  EXPECT_TRUE(is7bit(string.getString(), string.getSize()));
  EXPECT_NE(string.findSubstring("base64\r\n\r\nAP8="), nullptr);
  // Base64 was used for the string alone; the part itself must keep the encoding set above.
  // make7bitSafe, in contrast, changes the message, so that its bytes are 7-bit from then on.
  EXPECT_STREQ(message.getPart(2)->getTransferEncoding(), "binary");
  EXPECT_EQ(shapeOf(string.view(), true), shape(message));
  message.make7bitSafe(quiet);
  // The pointer comes from a temporary string, which lives until the whole expression ends, and
  // the size from a second one, so both calls must write the same bytes.
  EXPECT_TRUE(is7bit(bytesOf(message).data(), bytesOf(message).size()));
  EXPECT_EQ(shapeOf(bytesOf(message)), shape(message));
}

// A signature holds for the very bytes that were sent.
TEST(MimeMessage, KeepsSignedBytes) {
  // Spelled so that writing it anew would show: lower case name, two blanks after the colon, none
  // after the semicolon or after "X:", and a blank and an empty line at the end.
  const std::string signedPart = "content-type:  text/plain;charset=UTF-8\r\nX:1\r\n\r\nText \r\n\r\n";
  for (const std::string protocol : {"application/pgp-signature", "application/pkcs7-signature"}) {
    const std::string text = "Content-Type: multipart/signed; protocol=\"" + protocol +
                             "\"; boundary=b\r\n\r\n--b\r\n" + signedPart + "\r\n--b\r\nContent-Type: " + protocol +
                             "\r\n\r\nx\r\n--b\r\n\r\nlist\r\n--b--\r\n";
    MimeMessage2 message;
    load(message, text);
    EXPECT_EQ(message.getPart(0)->received().text, signedPart);
    // Compares from the first empty line on, as the header of the outer message isn't covered by
    // the signature and may be written differently.
    const auto bodyOf = [](const std::string& whole) { return whole.substr(whole.find("\r\n\r\n")); };
    EXPECT_EQ(bodyOf(bytesOf(message)), bodyOf(text));
    message.getPart(0)->setBodyRaw("new", 3);
    // The two sides must agree: as long as the message counts as signed, the received bytes go out
    // and the new body doesn't show; once it no longer does, the new body has to appear.
    EXPECT_EQ(bytesOf(message).find("new") == std::string::npos, message.isMultipartSigned());
  }
}

TEST(MimeMessage, TakesHostileMessages) {
  std::string nested, many = kMixed, headers;
  // Each level opens another multipart inside the one before. Levels beyond the limit must not be
  // followed, and the message cut off there still has to survive being written and read again.
  for (int i = 0; i < 100000; ++i) {
    const std::string b = "b" + std::to_string(i);
    nested += "Content-Type: multipart/x; boundary=" + b + "\n\n--" + b + "\n";
  }
  for (int i = 0; i < 1000000; ++i) many += "--b\nx\n";
  for (int i = 0; i < 1000000; ++i) headers += i % 2 ? "Content-Type: a/b\n" : "X: 1\n";
  MimeMessage2 message;
  load(message, nested);
  int depth = 0;
  // Goes down the first children until getPart returns null; the assignment in the condition is
  // intended.
  for (const MimeMessage2* part = &message; (part = part->getPart(0));) ++depth;
  EXPECT_EQ(depth, kMostMimeLevels);
  EXPECT_EQ(shapeOf(bytesOf(message)), shape(message));
  load(message, many);
  EXPECT_EQ(message.getNumParts(), 0);
  // Too many parts leave the body whole instead of losing some. Each of the million repeats has 6
  // bytes and two line feeds, which become "\r\n", so 8 bytes each and 8000000 in all.
  EXPECT_EQ(message.getBodyRef().getSize(), 8000000u);
  load(message, headers);
  EXPECT_EQ(message.getNumHeaderFields(), kMostMimeFields);
}

TEST(MimeMessage, SettersKeepTheHeaderInStep) {
  // The same part goes through the whole test, so what one setter leaves behind shows in the later
  // headers, such as the boundary in the text/plain ones.
  MimeMessage2 part;
  const auto header = [&part] {
    StringBuffer text;
    part.getHeaderText(text, quiet);
    return std::string(text.view());
  };
  part.setFilename("a \"b\".txt", quiet);
  EXPECT_EQ(header(), "Content-Disposition: attachment; filename=\"a \\\"b\\\".txt\"");
  EXPECT_STREQ(part.getFilename(), "a \"b\".txt");
  EXPECT_TRUE(part.isAttachment());
  // A null disposition removes the field, which is why the next header starts with Content-Type.
  part.setDisposition(nullptr, nullptr, quiet);
  part.setContentTypeAll({.type = "application/pkcs7-mime", .micalg = "sha-256", .smimeType = "signed-data"}, quiet);
  EXPECT_EQ(header(), "Content-Type: application/pkcs7-mime; micalg=\"sha-256\"; smime-type=\"signed-data\"");
  EXPECT_TRUE(part.isSignedData());
  part.setBoundary("b\r\nc", quiet);
  // The line end is dropped from the boundary, since it could otherwise begin a new field.
  EXPECT_STREQ(part.contentType().m_boundary.getString(), "bc");
  EXPECT_TRUE(part.setBodyFromPlainText(XString("abc"), quiet));
  EXPECT_EQ(header(), "Content-Type: text/plain; boundary=bc; format=flowed\r\nContent-Transfer-Encoding: 7bit");
  part.setCharsetName("iso-8859-1", quiet);
  // The charset just set can't hold this character, so the setter has to move to utf-8, and the
  // encoding changes from 7bit to 8bit with it.
  part.setBodyFromPlainText(XString("日"), quiet);
  EXPECT_EQ(header(),
            "Content-Type: text/plain; charset=utf-8; boundary=bc; format=flowed\r\nContent-Transfer-Encoding: 8bit");
  // Setting the field by its name must also reach the value that getContentId returns.
  part.setHeaderField("Content-ID", "<x>", quiet);
  EXPECT_STREQ(part.getContentId(), "<x>");
}

TEST(MimeMessage, FindsParts) {
  MimeMessage2 message, *parent = nullptr;
  load(message, kMixed +
                    "--b\nContent-Type: multipart/alternative; boundary=c\n\n--c\n\n1\n"
                    "--c\nContent-Type: text/html\n\n2\n--c--\n--b\nContent-Type: text/html\n\n3\n--b--");
  // The search goes into the first part before it looks at the second, so it finds the HTML body 2
  // inside the alternative and not 3, which lies higher up.
  EXPECT_EQ(shape(*message.findHtmlBody()), "text/html(2)");
  EXPECT_EQ(shape(*message.findPartByContentType("Text/HTML", &parent)), "text/html(2)");
  // The parent is the multipart that directly holds the part found, not the message.
  EXPECT_EQ(parent, message.getPart(0));
  EXPECT_EQ(message.findPartById(parent->getPart(1)->getObjectId()), parent->getPart(1));
  StringBuffer structure;
  message.getStructure(true, structure);
  // The part without a content type is listed as text-plain here, although shape gives it no type.
  EXPECT_EQ(structure.view(),
            "<multipart-mixed>\r\n    <multipart-alternative>\r\n        <text-plain />\r\n        <text-html />\r\n"
            "    </multipart-alternative>\r\n    <text-html />\r\n</multipart-mixed>\r\n");
}

TEST(MimeMessage, ComesBackFromXml) {
  MimeMessage2 message;
  // The values are chosen for what XML has trouble with: angle brackets, "]]>" and "&amp;" inside
  // bodies, and the bytes 01 and FF. The To field holds two addresses, because "<e@e>" stands
  // inside a quoted name behind an escaped quote.
  load(message,
       "Subject: =?utf-8?Q?=C3=BC_<b>?=\nReturn-Path: <>\nTo: \"x\\\" <e@e>, \" <a@b>, c@d\n"
       "X-Long: " +
           std::string(70, 'x') +
           " y z\nContent-Type: multipart/x; boundary=\"b\"\n\n"
           "--b\nContent-Type: text/plain; charset=iso-8859-1; name*=utf-8''%C3%BC\n"
           "Content-Transfer-Encoding: quoted-printable\n\n=FC ]]> &amp;\n\n"
           "--b\nContent-Type: text/plain\n\n <x>]]>\n\n"
           "--b\nContent-Type: application/x\nContent-Transfer-Encoding: 8bit\n\na\x01\xFF\n--b--");
  StringBuffer xml;
  ASSERT_TRUE(message.getMimeXmlString(xml, quiet));
  const MimeMessage2::Part read = MimeMessage2::createFromXml(xml.view(), "mime_message", false, quiet);
  ASSERT_TRUE(read);
  EXPECT_EQ(shape(*read), shape(message));
  for (const char* name : {"Subject", "Return-Path", "X-Long"}) {
    EXPECT_EQ(read->header().valueOf(name), message.header().valueOf(name));
  }
  EXPECT_STREQ(read->getPart(0)->contentType().m_name.getString(), "ü");
  ExtPtrArray to;
  to.ownsObjects = true;
  read->getAddressListField("To", to, quiet);
  EXPECT_EQ(to.getSize(), 2);
  // A line end in a value adds no field.
  const char* const hostile =
      "<m><header><subject>a\nBcc: x@y</subject><to><address><addr>a@b\nX: "
      "1</addr><name>n</name></address></to></header>"
      "<body/></m>";
  // Only the subject and the To field may result, although both values contain a line that looks
  // like a field.
  EXPECT_EQ(MimeMessage2::createFromXml(hostile, "m", false, quiet)->getNumHeaderFields(), 2);
  std::string deep;
  // Opens 1000 levels and closes none; the reader has to refuse this by returning no message.
  for (int i = 0; i < 1000; ++i) deep += "<subpart><m><header/><body>";
  EXPECT_FALSE(MimeMessage2::createFromXml("<m><header/><body>" + deep, "m", false, quiet));
}

TEST(MimeMessage, SavesBodiesInsideTheDirectory) {
  const std::filesystem::path dir = std::filesystem::temp_directory_path() / "tolvane_mime_test";
  // A failed assertion leaves the test before the cleanup at its end, so files of an earlier run
  // may still be here.
  std::filesystem::remove_all(dir);
  std::filesystem::create_directory(dir);
  MimeMessage2 message;
  std::string text = kMixed;
  // The second name loses its directory and then meets the first one, so it gets a number before
  // its first dot: a_1.b.gif. From ".." no name remains, and the position of the part, counted
  // from 1, gives part_3.dat. Slash and backslash both separate directories, which leaves y of the
  // last name.
  for (const char* name : {"a.b.gif", "../a.b.gif", "..", "/x\\y"}) {
    text += std::string("--b\nContent-Disposition: attachment; filename=\"") + name + "\"\n\n" + name + "\n";
  }
  load(message, text + "--b--");
  ExtPtrArraySb paths;
  paths.ownsObjects = true;
  EXPECT_TRUE(message.saveBodiesToDir(dir.c_str(), paths, quiet));
  const char* const expected[] = {"a.b.gif", "a_1.b.gif", "part_3.dat", "y"};
  // Has to stop the test on a different count, since the loop reads four paths.
  ASSERT_EQ(paths.getSize(), 4);
  for (int i = 0; i < 4; ++i) {
    EXPECT_EQ(paths.getStringPtr(i), (dir / expected[i]).string());
    EXPECT_TRUE(std::filesystem::exists(dir / expected[i]));
  }
  std::filesystem::remove_all(dir);
}

TEST(ContentTypeTable, KnowsExtensions) {
  // The two lookups are checked side by side because they can't replace each other: for an unknown
  // extension contentTypeForExtension gives an empty string, lookupExtensionContentType a general
  // type. Both ignore the case of the extension, as PDF shows.
  const struct {
    const char *extension, *named, *loaded;
  } cases[] = {{"PDF", "application/pdf", "application/pdf"},
               {"cdf", "application/x-cdf", "application/x-cdf"},
               {"sh", "application/x-h", "application/x-sh"},
               {"avx", "video/x-rad-screenplay", "video/x-rad-screenplay"},
               {"Z", "application/x-compress", "application/x-compress"},
               {"none", "", "application/octet-stream"}};
  for (const auto& c : cases) {
    StringBuffer named;
    contentTypeForExtension(c.extension, named);
    EXPECT_EQ(named.view(), c.named);
    EXPECT_STREQ(lookupExtensionContentType(c.extension), c.loaded);
  }
}

}  // namespace
}  // namespace tolvane
