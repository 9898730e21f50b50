// The key files of SSH programs. Those in data/crypto/ssh come from ssh-keygen, and from puttygen for the same keys.
#include <gtest/gtest.h>

#include "core/log/log_base.h"
#include "crypto/keys/openssh_key.h"
#include "crypto/keys/pem_keys.h"
#include "crypto/keys/public_key.h"
#include "crypto/keys/putty_key.h"
#include "crypto/keys/ssh_blob.h"
#include "crypto/keys/ssh_key_text.h"
#include "crypto/secret.h"
#include "text/content_coding.h"

namespace tolvane {
namespace {

LogNull quiet;
const XString kPassword("secret");

// A file that fails to load is reported, but the caller goes on with whatever was read, since a
// function that returns a value can't use the ASSERT forms.
std::string fixture(const std::string& name) {
  DataBuffer bytes;
  EXPECT_TRUE(bytes.loadFileUtf8((TEST_DATA "/crypto/ssh/" + name).c_str(), nullptr)) << name;
  return std::string(bytes.view());
}

// Takes the first PEM block only and decodes its base64 body, which gives the binary form that
// loadAnyOpenSshKey expects.
std::string insidePem(const std::string& text) {
  PemBlock block;
  DataBuffer bytes;
  EXPECT_TRUE(PemScanner(text).next(block));
  ContentCoding::decodeBase64(block.body.data(), block.body.size(), bytes);
  return std::string(bytes.view());
}

// Writes the key without a password, which gives a text that can be compared with a fixture. The
// comment contains a line break and a false header line, so a match also shows that a comment
// can't add lines of its own.
std::string puttyText(const _qxPublicKey& key) {
  StringBuffer text;
  EXPECT_TRUE(toPuttyPrivateKey(key, XString(), "a comment\nPrivate-MAC: 00", text, quiet));
  text.toLF();
  return text.getString();
}

TEST(SshKeys, WeWriteWhatTheirToolsWriteForTheSameKey) {
  for (const std::string name : {"rsa", "dsa", "ecdsa", "ed25519"}) {
    SCOPED_TRACE(name);
    _qxPublicKey key, again;
    ASSERT_TRUE(loadAnyOpenSshKey(SecretBytes(insidePem(fixture(name))), kPassword, key, quiet));
    StringBuffer text;
    ASSERT_TRUE(toOpenSshPublicKey(key, key.m_comment.view(), text, quiet));
    // The written line has no line end, but the file does.
    EXPECT_EQ(std::string(text.view()) + "\n", fixture(name + ".pub"));
    EXPECT_EQ(puttyText(key), fixture(name + ".ppk"));

    XString comment;
    // The comment starts with a space and has a letter outside ASCII; both must survive the round
    // trip.
    ASSERT_TRUE(toPuttyPrivateKey(key, kPassword, " ü", text, quiet));
    ASSERT_TRUE(fromPuttyPrivateKey(XString(text.getString()), kPassword, again, comment, quiet));
    // The two keys are compared through their unencrypted text, so the check doesn't depend on how
    // the encrypted one looks.
    EXPECT_EQ(puttyText(again), fixture(name + ".ppk"));
    EXPECT_EQ(comment.view(), " ü");
  }
}

TEST(SshKeys, AreReadAsPemTexts) {
  for (const std::string name : {"rsa", "dsa", "ecdsa", "ed25519"}) {
    _qxPublicKey key;
    ASSERT_TRUE(key.loadPem2(true, kPassword, XString(fixture(name).c_str()), quiet)) << name;
    EXPECT_EQ(puttyText(key), fixture(name + ".ppk"));
    EXPECT_EQ(key.m_comment.view(), "a comment");
  }
  _qxPublicKey key;
  EXPECT_FALSE(key.loadPem2(true, XString("wrong"), XString(fixture("ed25519").c_str()), quiet));
}

TEST(SshKeys, OfOneTextShareOneLimitOfRounds) {
  const SecretBytes file(insidePem(fixture("ed25519")));
  // The budget is passed by pointer and shrinks with each load: 5 rounds become 3, then 1, which
  // is too little for the third call.
  int64_t roundsLeft = 5 * kIterationsPerBcryptRound;  // each takes 2
  _qxPublicKey key;
  EXPECT_TRUE(loadAnyOpenSshKey(file, kPassword, key, quiet, &roundsLeft));
  EXPECT_TRUE(loadAnyOpenSshKey(file, kPassword, key, quiet, &roundsLeft));
  EXPECT_FALSE(loadAnyOpenSshKey(file, kPassword, key, quiet, &roundsLeft));
}

TEST(SshKeys, FilesAndBlobsThatAreCutShortAreRefused) {
  _qxPublicKey key, cut;
  const std::string file = insidePem(fixture("ecdsa"));
  // Tries each proper prefix, from no bytes up to one byte less than the whole.
  for (size_t length = 0; length < file.size(); length++)
    EXPECT_FALSE(loadAnyOpenSshKey(SecretBytes(file.substr(0, length)), XString(), cut, quiet)) << length;
  for (const std::string name : {"rsa", "dsa", "ecdsa", "ed25519"}) {
    XString line(fixture(name + ".pub").c_str()), comment;
    DataBuffer blob;
    ASSERT_TRUE(key.loadOpenSshPublicKey(line, comment, quiet) && keyToPublicKeyBlob(key, blob, quiet)) << name;
    EXPECT_EQ(comment.view(), "a comment");
    for (size_t length = 0; length < blob.getSize(); length++) {
      EXPECT_FALSE(publicKeyBlobsToKey(SecretBytes(blob.view().substr(0, length)), DataBuffer(), true, cut, quiet));
      // The same object is used for each attempt, so this also shows that a refused blob leaves no
      // half-loaded key behind.
      EXPECT_TRUE(cut.isEmpty());
    }
  }
}

TEST(SshKeys, LongCommentsOfRfc4716GoOverSeveralLines) {
  _qxPublicKey key, again;
  XString line(fixture("ecdsa.pub").c_str()), comment;
  ASSERT_TRUE(key.loadOpenSshPublicKey(line, comment, quiet));
  std::string longComment;
  // Each piece has 6 bytes in UTF-8, so the comment comes to 40 * 6 + 3 = 243 bytes, well over the
  // 72 that RFC 4716 allows in a line. It also contains ": ", which separates a header's name from
  // its value.
  for (int i = 0; i < 40; i++) longComment += "äö: ";
  longComment += "end";
  XString text;
  ASSERT_TRUE(toRfc4716PublicKey(key, longComment, text.getUtf8Sb_rw(), quiet));
  // A line broken in the middle of a two-byte letter would make the text invalid here.
  EXPECT_TRUE(text.getUtf8Sb().isValidUtf8());
  ASSERT_TRUE(again.loadRfc4716PublicKey(text, comment, quiet));
  EXPECT_EQ(comment.view(), longComment);
  StringBuffer ours, theirs;
  // Equal fingerprints show that the long header left the key itself intact.
  ASSERT_TRUE(key.getFingerprint(ours, quiet) && again.getFingerprint(theirs, quiet));
  EXPECT_EQ(ours.view(), theirs.view());
}

}  // namespace
}  // namespace tolvane
