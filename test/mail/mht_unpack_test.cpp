// Web archives become files, and the page finds them.
#include "mail/mht/mht_unpack.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <iterator>
#include <map>
#include <string>

#include "core/bytes/data_buffer.h"
#include "core/log/log_base.h"
#include "io/temp_dir.h"

namespace tolvane {
namespace {

namespace fs = std::filesystem;

struct Unpacked {
  // What unpackMime returned.
  bool isComplete;
  std::string page;
  std::map<std::string, std::string> files;  // without the page
};

class MhtUnpack : public testing::Test {
 protected:
  // Builds an archive of the page and the parts, unpacks it and reads back what lies on the disk.
  // The settings of m_unpack stay as the test made them, also for later runs.
  Unpacked run(const std::string& parts, const std::string& page, const std::string& pageFields = "") {
    // The fields of the page follow "text/html" directly, so pageFields has to begin with ";" for
    // a parameter or with a line break for a new field.
    const std::string mime = "Content-Type: multipart/related; boundary=b\r\n\r\n--b\r\nContent-Type: text/html" +
                             pageFields + "\r\n\r\n" + page + "\r\n" + parts + "--b--\r\n";
    // A new number for each run keeps files of earlier runs out of the result. Neither folder is
    // made here, as unpacking has to do that.
    const fs::path folder = fs::path(m_folder.path) / std::to_string(++m_count) / "out";
    m_unpack.m_unpackDir.setFromUtf8(folder.c_str());
    m_unpack.m_htmlFilename.setFromUtf8("page.html");
    LogNull log;
    Unpacked found{m_unpack.unpackMime(mime, false, nullptr, log), "", {}};
    // The search starts one level above the target, so a file that was written beside it is found
    // too and gets a name that begins with "..".
    for (const auto& entry : fs::recursive_directory_iterator(folder.parent_path())) {
      if (!entry.is_regular_file()) continue;
      // Read as binary, so that bytes and line ends are compared as they were written.
      std::ifstream file(entry.path(), std::ios::binary);
      const std::string text{std::istreambuf_iterator<char>(file), {}};
      const std::string name = entry.path().lexically_relative(folder);
      (name == "page.html" ? found.page : found.files[name]) = text;
    }
    return found;
  }

  static std::string part(const std::string& fields, const std::string& body) {
    return "--b\r\n" + fields + "\r\n\r\n" + body + "\r\n";
  }

  TempDir m_folder;
  int m_count = 0;
  MhtmlUnpack m_unpack;
};

// A page that names its charset gets no such mark added, so it can be compared as a whole.
const std::string kUtf8 = "<meta charset=\"utf-8\">";

TEST_F(MhtUnpack, ThePageRefersToTheFiles) {
  for (const char* folder : {"parts", "."}) {
    m_unpack.m_partsDir.setFromUtf8(folder);
    m_unpack.m_partsUrlPath.setFromUtf8(folder);
    // With "." the parts lie beside the page, and their addresses have no folder in front.
    const std::string before = *folder == '.' ? "" : "parts/";
    // Both logos want the name logo.gif, so the second gets a number. The query isn't part of the
    // file name, but it counts when addresses are compared, after "&amp;" is read as "&".
    // "/logo.gif" is completed with the address of the page.
    const Unpacked found =
        run(part("Content-Type: image/gif\r\nContent-Location: http://a.test/x/logo.gif?a=1&b=2", "one") +
                part("Content-Type: image/gif\r\nContent-Location: http://a.test/logo.gif", "two") +
                part("Content-Type: image/png\r\nContent-ID: <3@a>", "three") +
                part("Content-Type: text/css\r\nContent-Location: cid:css-4@mhtml.blink", "four") +
                part("Content-Type: text/plain; name=\"page.html\"", "five"),
            kUtf8 +
                "<img src=\"http://a.test/x/logo.gif?a=1&amp;b=2\"><img src = \"http://a.test/logo.gif\"><img "
                "SRC='/logo.gif'><b background=cid:3@a><link href=\"cid:css-4@mhtml.blink\"><i "
                "style=\"background:url(cid:3@a)\"><a href=\"http://a.test/other\">",
            "\r\nContent-Location: http://a.test/x/page.html");
    EXPECT_TRUE(found.isComplete);
    std::string image, style;
    for (const auto& [name, text] : found.files) {
      if (text == "three") image = name;
      if (text == "four") style = name;
    }
    // This part has just a Content-ID, so its name is made up and its ending comes from the type.
    EXPECT_TRUE(image.starts_with(before + "qxContent_") && image.ends_with(".png")) << image;
    EXPECT_TRUE(style.ends_with(".css")) << style;
    EXPECT_EQ(found.files.at(before + "logo.gif"), "one");
    EXPECT_EQ(found.files.at(before + "logo_1.gif"), "two");
    // Only when the parts share the folder with the page does "page.html" clash and give way.
    EXPECT_EQ(found.files.at(before + (*folder == '.' ? "page_2.html" : "page.html")), "five");
    const std::string one = before + "logo.gif", two = before + "logo_1.gif";
    // Quotes stay as they were, also where there are none. The link to an address outside the
    // archive isn't touched.
    EXPECT_EQ(found.page, kUtf8 + "<img src=\"" + one + "\"><img src =\"" + two + "\"><img SRC='" + two +
                              "'><b background=" + image + "><link href=\"" + style + "\"><i style=\"background:url(" +
                              image + ")\"><a href=\"http://a.test/other\">");
  }
}

// A page may say from where its addresses count. The files lie beside it now, and its links lead where they led.
TEST_F(MhtUnpack, TheBaseOfThePage) {
  const std::string image = part("Content-Type: image/gif\r\nContent-Location: http://a.test/i/a.gif", "1");
  struct {
    const char *page, *written;
  } const cases[] = {
      {"<base target=x><base href=\"http://a.test/i/\"><img src=\"a.gif\"><a href='q?a=1&amp;b'><a href=\"#x\">",
       "<base target=x><base href=\"\"><img src=\"a.gif\"><a href='http://a.test/i/q?a=1&amp;b'><a href=\"#x\">"},
      {"<base href=\"/i/\"><p style=\"background:url(a.gif)\">", "<base href=\"\"><p style=\"background:url(a.gif)\">"},
      {"<base href=\"/i/\"><script>location.href = next;</script>",
       "<base href=\"\"><script>location.href = next;</script>"},
      {"<img src=\"../i/a.gif\"><a href=\"q\">", "<img src=\"a.gif\"><a href=\"q\">"},
      {"<script>x = \"<img src=/i/a.gif>\"</script>", "<script>x = \"<img src=a.gif>\"</script>"},
  };
  for (const auto& [page, written] : cases) {
    EXPECT_EQ(run(image, kUtf8 + page, "\r\nContent-Location: http://a.test/x/page.html").page, kUtf8 + written);
  }
}

TEST_F(MhtUnpack, StylesReferToTheFiles) {
  const std::string image = part("Content-Type: image/gif\r\nContent-Location: http://a.test/a(1).gif", "1");
  // The name holds brackets, and a closing one could end the url( ) too early, so they are written
  // as %28 and %29. The third quote is how one looks inside an attribute.
  for (const std::string quote : {"\"", "'", "&quot;"}) {
    const std::string page = run(image, kUtf8 + "url(" + quote + "http://a.test/a(1).gif" + quote + ")").page;
    EXPECT_EQ(page, kUtf8 + "url(" + quote + "a%281%29.gif" + quote + ")");
  }
}

TEST_F(MhtUnpack, NothingLeavesTheDirectory) {
  // With rewriting on, file names are chosen anew and each part finds a place. With it off, parts
  // keep the paths they ask for: "sub/fine.txt" is written without its query, and the result is
  // incomplete.
  for (const bool rewrite : {true, false}) {
    m_unpack.m_rewriteHtml = rewrite;
    const Unpacked found =
        run(part("Content-Type: a/b\r\nContent-Location: ../../evil", "1") +
                part("Content-Type: a/b; name=\"../evil\"\r\nContent-Location: /etc/x", "2") +
                part("Content-Type: a/b; name=\"..\"\r\nContent-Location: a/../../evil", "3") +
                part("Content-Type: a/b; name=\"x\\\" onload=\\\"y\"\r\nContent-Location: sub/fine.txt?x#y", "4"),
            kUtf8 + "<img src=\"../../evil\">");
    for (const auto& [name, text] : found.files) EXPECT_FALSE(name.starts_with("..")) << name;
    // A quote in the name of a part must not end an attribute of the page and start another.
    EXPECT_EQ(found.page.find("onload"), std::string::npos);
    EXPECT_EQ(found.isComplete, rewrite);
    EXPECT_EQ(found.files.count("sub/fine.txt"), rewrite ? 0U : 1U);
  }
}

TEST_F(MhtUnpack, ThePageKeepsItsCharset) {
  struct {
    const char *type, *page, *written;
  } const cases[] = {
      {"; charset=windows-1252", "<meta charset=\"windows-1252\">\xFC", "<meta charset=\"windows-1252\">\xFC"},
      {"; charset=koi8-r", "<meta charset=\"utf-8\">\xC1", "<meta charset=\"utf-8\">\xD0\xB0"},
      {"; charset=utf-8", "<meta charset=\"utf-8\">\xC3\xBC", "<meta charset=\"utf-8\">\xC3\xBC"},
  };
  for (const auto& [type, page, written] : cases) EXPECT_EQ(run("", page, type).page, written) << type;
  // This page names no charset itself, so the one from the header is added to it.
  const std::string marked = run("", "<html><head></head><body>\xC3\xBC", "; charset=utf-8").page;
  EXPECT_NE(marked.find("charset=utf-8"), std::string::npos) << marked;
  m_unpack.m_keepWholeHtml = false;
  // Just what stands inside the body is kept, without the head and the body tag.
  EXPECT_EQ(run("", "<html><head><title>t</title></head><body a=\"b\">x<p></body></html>").page, "x<p>");
}

}  // namespace
}  // namespace tolvane
