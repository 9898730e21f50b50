// E-mails exchanged with Python's mail package and with OpenSSL: they read what we write, and we read what they write.
#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "core/log/log_base.h"
#include "mail/email_support.h"
#include "pki/certstore/trusted_roots.h"
#include "pki/cms/cms_envelope.h"
#include "pki/cms/cms_sign.h"

namespace tolvane {
namespace {

namespace fs = std::filesystem;

LogNull quiet;

// Gives each test a folder named after the process, in which the shell commands run and through
// which messages are exchanged. It is removed with all its contents when the test ends, even after
// a failed assertion.
class EmailPeers : public testing::Test {
 protected:
  EmailPeers() : folder(fs::temp_directory_path() / ("tolvane_email_" + std::to_string(getpid()))) {
    fs::create_directories(folder);
  }
  ~EmailPeers() override { fs::remove_all(folder); }

  bool run(const std::string& commands) const {
    // set -e makes the first failing command fail the whole run, though in a pipe only the last
    // command counts. The error output goes to the file errors, which each run starts anew, so it
    // has to be read before the next run.
    return std::system(("set -e; cd " + folder.string() + "; exec 2>errors; " + commands).c_str()) == 0;
  }
  bool describe(const char* what) const {
    // Has to be absolute, because run changes to the folder before python3 looks for the script.
    const std::string script = fs::absolute(TEST_DATA "/../peers/mail/mail_peer.py").string();
    return run("python3 " + script + " " + what + " .");
  }
  std::string content(const std::string& name) const {
    std::ifstream file(folder / name, std::ios::binary);
    // A file that does not exist reads as an empty string, so it shows up as a difference in the
    // comparison and not as an error here.
    return {std::istreambuf_iterator<char>(file), {}};
  }
  void save(Email2& email, const std::string& name) const {
    // The temporary stream is closed at the end of the statement, so a command started next finds
    // the complete file.
    std::ofstream(folder / name, std::ios::binary) << mimeOf(email);
  }

  fs::path folder;
};

TEST_F(EmailPeers, PythonReadsWhatWeHaveRead) {
  ASSERT_TRUE(describe("make"));
  // Python's descriptions are taken into memory first, because the second call of describe writes
  // files of the same names.
  std::vector<std::pair<std::string, std::string>> expected;
  for (const auto& entry : fs::directory_iterator(folder)) {
    if (entry.path().extension() == ".eml")
      expected.emplace_back(entry.path().filename(), content(entry.path().stem().string() + ".txt"));
  }
  // Guards against a folder without messages, for which the loops below would pass without
  // comparing anything.
  ASSERT_EQ(expected.size(), 18u);
  for (const bool forEveryServer : {false, true}) {
    for (const auto& [name, text] : expected) {
      // The second round loads what the first one saved, so the messages have been rewritten twice
      // when Python describes them again, the second time with newly chosen transfer encodings.
      const Email2::Part email = load(content(name));
      if (forEveryServer) email->chooseTransferEncodings(quiet);
      save(*email, name);
    }
    ASSERT_TRUE(describe("describe"));
    // Dropping the four characters of ".eml" leads from the message to its description.
    for (const auto& [name, text] : expected)
      EXPECT_EQ(content(name.substr(0, name.size() - 4) + ".txt"), text) << name;
  }
}

TEST_F(EmailPeers, PythonReadsWhatWeBuild) {
  const TestEmail email;
  email->setFromText("\"Müller, Jörg\" <joerg@x.test>", quiet);
  // Quotes, a comma, a backslash at the end and a name that looks like an address need quoting in
  // the header; Python has to give each back as it was.
  const char* const people[] = {"Doe, \"JD\"", "日本 太郎", "x\\", "a@b.test", "😀 ok"};
  std::string expected = "Über „alles“ – " + std::string(100, 'x') + " 日本\nMüller, Jörg|joerg@x.test\n";
  // The subject is the first line of the expected text. Its 100 x's alone exceed the 75 characters
  // that one encoded word may have.
  email->setHeaderField("Subject", expected.substr(0, expected.find('\n')).c_str(), false, quiet);
  for (const char* name : people) {
    email->addRecipient(Email2::kTo, name, "to@x.test", quiet);
    expected += std::string(name) + "|to@x.test\n";
  }
  // A lone dot and a line that starts with "From" mean something to SMTP and to mailbox files, and
  // have to arrive unchanged. The description keeps a body on one line, so its line ends are
  // expected as a backslash and an n.
  setBody(*email, "Grüße\n.\nFrom me", "text/plain");
  addAlternative(*email, "<p>Hi</p>", "text/html");
  DataBuffer data;
  // The length is given because the data starts with a zero byte. The description shows it in hex,
  // 00ff0d0a, so a changed line end would be noticed.
  data.append("\0\xFF\r\n", 4);
  Email2* const image =
      email->addRelatedPart(Email2::createRelatedWithContentId(email->common(), "ü.png", nullptr, data, quiet), quiet);
  // Two blanks of indentation stand for each level. The picture belongs to the HTML text, so both
  // sit in a multipart/related inside the alternative; its name is asked for and not assumed.
  expected +=
      "multipart/mixed|\n  multipart/alternative|\n    text/plain||Grüße\\n.\\nFrom me\n    multipart/related|\n"
      "      text/html||<p>Hi</p>\n      image/png|" +
      std::string(image->getNameParam()) + "|00ff0d0a\n";
  for (const char* name : {"6\" pipe; a=b.pdf", "日本語の名前.pdf", "a\\b.pdf"}) {
    // No type is passed, so application/pdf has to follow from the name x.pdf. The difficult name
    // is set only afterwards, on the attachment added last.
    email->addDataAttachment("x.pdf", nullptr, 0, data, nullptr, quiet);
    email->getAttachments(quiet).back()->setFilename(name, quiet);
    expected += std::string("  application/pdf|") + name + "|00ff0d0a\n";
  }
  save(*email, "a.eml");
  ASSERT_TRUE(describe("describe"));
  EXPECT_EQ(content("a.txt"), expected);
}

TEST_F(EmailPeers, OpenSslReadsWhatWeSignAndEncrypt) {
  // The certificate signs itself, so it can serve as its own CA file below. Its address is that of
  // the sender and the recipient, and the key travels in a PKCS #12 file with an empty password.
  ASSERT_TRUE(
      run("openssl req -x509 -newkey rsa:2048 -nodes -keyout key -out cert -subj /CN=joe/emailAddress=joe@x.test "
          "-days 2; openssl pkcs12 -export -in cert -inkey key -passout pass: -out pfx"));
  const Ref<SystemCerts> certs(new SystemCerts);
  DataBuffer pfx;
  pfx.append(content("pfx"));
  ASSERT_TRUE(certs->addPfxSource(pfx, XString(""), nullptr, quiet));

  void (*const builds[])(Email2&) = {
      [](Email2& e) { setBody(e, "Grüße\n\nend \n", "text/plain"); },
      [](Email2& e) { setBody(e, "t", "text/plain"), addAlternative(e, "<p>ü", "text/html"); },
      [](Email2& e) {
        setBody(e, "t", "text/plain");
        DataBuffer bytes;
        bytes.append("a\nb\0", 4);
        e.addDataAttachment("a.txt", nullptr, 0, bytes, nullptr, quiet);
        // The string is split after \xDF because a hex escape takes all hex digits that follow it
        // and would swallow the e.
        e.attachMessage(
            "Subject: s\n\nGr\xFC\xDF"
            "e\n",
            quiet);
      },
  };
  for (const auto build : builds) {
    const TestEmail email;
    build(*email);
    email->setFromText("Joe <joe@x.test>", quiet);
    email->setHeaderField("Subject", "Grüße", false, quiet);
    email->addRecipient(Email2::kTo, "", "joe@x.test", quiet);
    email->setMicalg("sha256", quiet);
    // Taken from a reloaded copy, so that two parsed messages are compared and not a parsed one
    // with a built one.
    const std::string shape = shapeOf(*reload(*email));

    // By index: 0 has a detached signature, 1 carries its content inside the signature, 2 is
    // encrypted only, and 3 is number 0 encrypted. The last one is built separately, after
    // layers[0] is known to exist.
    Email2::Part layers[] = {email->createMultipartSigned({}, "smime.p7s", *certs, quiet),
                             email->createSignedData({}, "smime.p7m", *certs, quiet),
                             email->createPkcs7Mime({}, "smime.p7m", *certs, quiet), nullptr};
    for (int i = 0; i < 3; ++i) ASSERT_TRUE(layers[i]) << i;
    layers[3] = layers[0]->createPkcs7Mime({}, "smime.p7m", *certs, quiet);
    for (int i = 0; i < 4; ++i) {
      save(*layers[i], "mail");
      // For number 3 openssl only takes off the encryption; the signature inside is checked by our
      // own load below.
      EXPECT_TRUE(run(i < 2 ? "openssl cms -verify -in mail -CAfile cert -out text"
                            : "openssl cms -decrypt -in mail -recip cert -inkey key -out text"))
          << i << content("errors");
      const Email2::Part read = load(content("mail"), certs.get());
      EXPECT_EQ(shapeOf(*read), shape) << i;
      EXPECT_EQ(read->getSubject(), "Grüße");
      const _qxEmailCommon& found = read->common();
      EXPECT_TRUE(found.m_receivedSecure) << i;
      EXPECT_EQ(found.m_decrypted, i >= 2) << i;
      EXPECT_EQ(found.m_signaturesValid, i != 2) << i;
      // The counts are compared with a bool, so they must be exactly 1 or 0. Only number 2 has no
      // signature, and numbers 2 and 3 have one encrypted layer each.
      EXPECT_EQ(found.m_numPartsSigned, i != 2) << i;
      EXPECT_EQ(found.m_numPartsEncrypted, i >= 2) << i;
      EXPECT_EQ(found.m_signerCerts.size(), size_t(i != 2));
    }
    // One letter less, and nothing is valid.
    std::string forged = mimeOf(*layers[0]);
    // The first blank line ends the header of the message. The search goes on four characters
    // later, and one character after the second blank line is removed.
    forged.erase(forged.find("\r\n\r\n", forged.find("\r\n\r\n") + 4) + 4, 1);
    EXPECT_FALSE(load(forged, certs.get())->common().m_signaturesValid);
  }
}

TEST_F(EmailPeers, WeReadWhatOpenSslSignsAndEncrypts) {
  // The doubled backslashes leave the escapes to printf, which turns \303\274 and \303\237 into
  // the UTF-8 bytes of ü and ß. The body thus starts with the "Grüße" that the loop looks for.
  ASSERT_TRUE(
      run("openssl req -x509 -newkey rsa:2048 -nodes -keyout key -out cert -subj /CN=joe -days 2;"
          "openssl pkcs12 -export -in cert -inkey key -passout pass: -out pfx;"
          "printf 'Content-Type: text/plain; charset=utf-8\\r\\n\\r\\nGr\\303\\274\\303\\237e\\r\\n\\r\\nEnd' > part"));
  const Ref<SystemCerts> certs(new SystemCerts);
  DataBuffer pfx;
  pfx.append(content("pfx"));
  ASSERT_TRUE(certs->addPfxSource(pfx, XString(""), nullptr, quiet));
  struct {
    const char* command;
    // Separate, because they do not imply each other: a message altered after signing is still
    // read but not valid, an encrypted one is read without any signature, and the GCM one is
    // expected to stay unread.
    bool isRead, isValid, isDecrypted;
  } const cases[] = {
      {"-sign -in part -signer cert -inkey key", true, true, false},
      {"-sign -in part -signer cert -inkey key -crlfeol", true, true, false},
      {"-sign -in part -signer cert -inkey key | tr -d '\\r'", true, true, false},
      {"-sign -in part -signer cert -inkey key -nodetach", true, true, false},
      {"-encrypt -aes-256-cbc -in part cert", true, false, true},
      {"-encrypt -des3 -in part -recip cert -keyopt rsa_padding_mode:oaep", true, false, true},
      {"-encrypt -aes-256-gcm -in part cert", false, false, false},
      {"-sign -in part -signer cert -inkey key | sed s/End/Und/", true, false, false},
  };
  for (const auto& each : cases) {
    ASSERT_TRUE(run(std::string("openssl cms ") + each.command + " > mail")) << content("errors");
    const Email2::Part email = load(content("mail"), certs.get());
    EXPECT_EQ(email->getEffectiveBodyData().starts_with("Grüße"), each.isRead) << each.command;
    EXPECT_EQ(email->common().m_signaturesValid, each.isValid) << each.command;
    EXPECT_EQ(email->common().m_decrypted, each.isDecrypted) << each.command;
  }
}

// Anybody can sign a message with a certificate for somebody else's address.
TEST_F(EmailPeers, AMessageDoesNotSayWhoseCertificateItBrings) {
  ASSERT_TRUE(run(
      "openssl req -x509 -newkey rsa:2048 -nodes -keyout key -out cert -subj /CN=x/emailAddress=boss@x.test -days 2;"
      "echo hello > part; openssl cms -sign -in part -signer cert -inkey key > mail"));
  const Ref<SystemCerts> certs(new SystemCerts);
  // Valid means only that the signature fits the content, which a self-made certificate achieves
  // too.
  ASSERT_TRUE(load(content("mail"), certs.get())->common().m_signaturesValid);
  const TestEmail email;
  email->addRecipient(Email2::kTo, "", "boss@x.test", quiet);
  // Encrypting needs an acceptable certificate for the recipient; null means that there is none.
  const auto isEncrypted = [&] { return email->createPkcs7Mime({}, "smime.p7m", *certs, quiet) != nullptr; };
  EXPECT_FALSE(isEncrypted());

  const Ref<Certificate> cert = Certificate::createFromFile((folder / "cert").c_str(), nullptr, quiet);
  // Being self-signed, the certificate can be its own root. It is not added to certs here, so the
  // one that came with the message is now accepted.
  setTrustedRoots({Ref<TolvaneX509>(&cert->x509())}, true);
  EXPECT_TRUE(isEncrypted());
  setTrustedRoots({}, false);
  // Trust is judged anew at each call: without the root the same certificate is refused again.
  EXPECT_FALSE(isEncrypted());
  // A certificate added by hand needs no trusted root.
  ASSERT_TRUE(certs->addCertificate_2(cert.get(), quiet));  // the user knows better
  EXPECT_TRUE(isEncrypted());
}

}  // namespace
}  // namespace tolvane
