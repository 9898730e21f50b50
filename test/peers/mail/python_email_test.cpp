// Messages exchanged with Python's mail package: we read what it writes, and it reads what we write.
#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>

#include "core/lists/arrays.h"
#include "core/log/log_base.h"
#include "mail/mime/email_address.h"
#include "mail/mime/mime_message.h"

namespace tolvane {
namespace {

namespace fs = std::filesystem;

LogNull quiet;

std::string contentOf(const fs::path& path) {
  std::ifstream file(path, std::ios::binary);
  return {std::istreambuf_iterator<char>(file), {}};
}

// The same lines as mail_peer.py writes.
void describe(const MimeMessage2& part, int depth, std::string& out) {
  // A part without a type is plain text, as MIME prescribes.
  const std::string type = *part.getContentType() ? part.getContentType() : "text/plain";
  // The filename wins, and the name in the content type is used only when there is none.
  const char* const name = *part.getFilename() ? part.getFilename() : part.contentType().m_name.getString();
  out += std::string(size_t(depth) * 2, ' ') + type + "|" + name;
  const bool isText = type.starts_with("text/");
  // Only a leaf gets a third column. A part with children is described by the lines below it, and
  // an attached message by its type and name alone.
  if (part.getNumParts() == 0 && !type.starts_with("message/")) {
    StringBuffer text;
    const std::string_view body = part.getBodyRef().view();
    if (isText) {
      text.append(body);
      text.toLF();
    }
    if (isText && !part.isAttachment()) {
      while (text.lastChar() == '\n') text.shorten(1);
      // Line ends at the close of a body are dropped and the others written as a backslash and an
      // n, so that a part stays on one line.
      text.replaceAllOccurrences("\n", "\\n");
    } else {
      // Has to be a copy: for a text attachment the view points into text, which is cleared next
      // and then receives the hex digits. Such an attachment is thus compared with plain LF line
      // ends, other data byte by byte.
      const std::string bytes(isText ? text.view() : body);
      text.clear();
      DataBuffer::hexEncodeToSb(reinterpret_cast<const uint8_t*>(bytes.data()), bytes.size(), false, text);
      text.toLowerCase();
    }
    out += "|" + std::string(text.view());
  }
  out += "\n";
  for (int i = 0; i < part.getNumParts(); ++i) describe(*part.getPart(i), depth + 1, out);
}

std::string describe(const MimeMessage2& message) {
  StringBuffer subject;
  message.getDecodedHeaderField("Subject", subject, quiet);
  std::string out = std::string(subject.view()) + "\n";
  ExtPtrArray people;
  // The array deletes the address objects that the calls below put into it.
  people.ownsObjects = true;
  // Both fields go into one list, so the sender comes before the recipients, one line each.
  for (const char* field : {"From", "To"}) message.getAddressListField(field, people, quiet);
  for (int i = 0; i < people.getSize(); ++i) {
    const auto& person = static_cast<const _qxEmailAddress&>(*people.elementAt(i));
    out += std::string(person.m_friendlyName.view()) + "|" + std::string(person.m_address.view()) + "\n";
  }
  describe(message, 0, out);
  return out;
}

bool runPeer(const char* what, const fs::path& folder) {
  const fs::path script = fs::path(TEST_DATA) / "../peers/mail/mail_peer.py";
  return std::system(("python3 " + script.string() + " " + what + " " + folder.string()).c_str()) == 0;
}

TEST(PythonEmail, ReadsAndWritesTheSame) {
  const fs::path folder = fs::temp_directory_path() / ("tolvane_mail_" + std::to_string(getpid()));
  // A folder inside the other keeps our messages apart from Python's; the loop over the outer one
  // skips it for lack of the extension.
  const fs::path ours = folder / "ours";
  fs::create_directories(ours);
  ASSERT_TRUE(runPeer("make", folder));
  int count = 0;
  for (const auto& entry : fs::directory_iterator(folder)) {
    if (entry.path().extension() != ".eml") continue;
    const std::string name = entry.path().stem().string(), expected = contentOf(folder / (name + ".txt"));
    const std::string text = contentOf(entry.path());
    MimeMessage2 message;
    ASSERT_TRUE(message.loadMimeComplete(text, false, StringBuffer(), false, quiet));
    EXPECT_EQ(describe(message), expected) << name;
    // Written anew, in a header charset of its own, and after a change that turns all bodies into 7-bit ones
    for (const char* charset : {"", "utf-8", "windows-1252", "iso-2022-jp"}) {
      // The changes add up in one message object. Message 3 is written as 3.eml, 3utf-8.eml,
      // 3windows-1252.eml and 3iso-2022-jp.eml, and only the first is written before the bodies
      // become 7-bit.
      if (*charset) message.setCharsetName(charset, quiet);
      DataBuffer written;
      message.getMimeTextDb(written, false, quiet);
      written.saveToFileUtf8((ours / (name + charset + ".eml")).c_str(), &quiet);
      message.make7bitSafe(quiet);
      ++count;
    }
  }
  // 18 messages in 4 versions each.
  EXPECT_EQ(count, 72);
  ASSERT_TRUE(runPeer("describe", ours));
  for (const auto& entry : fs::directory_iterator(ours)) {
    if (entry.path().extension() != ".txt") continue;
    const std::string name = entry.path().stem().string();
    // The leading digits name the original: "3utf-8" gives "3", and for a plain "3" nothing else
    // is found, so the whole name is taken.
    const std::string number = name.substr(0, name.find_first_not_of("0123456789"));
    EXPECT_EQ(contentOf(entry.path()), contentOf(folder / (number + ".txt"))) << name;
    // Counted down to 0 at the end, so that a message for which Python wrote no description is
    // noticed.
    --count;
  }
  EXPECT_EQ(count, 0);
  // Not reached when an assertion ends the test early, so the files then stay behind.
  fs::remove_all(folder);
}

}  // namespace
}  // namespace tolvane
