/*
 * Checks keys derived from passwords, and encryption under such keys, against fixed results. Three
 * encryption schemes with different parameters are wrapped in one function type, so a single loop
 * can encrypt each row, compare the bytes and decrypt them again. The last test looks at what is
 * logged when a parameter is refused or replaced.
 */
#include "crypto/password/pkcs5.h"

#include <functional>

#include "core/bytes/data_buffer.h"
#include "core/log/log_base.h"
#include "crypto/cipher/cipher.h"
#include "vectors.h"

using namespace tolvane;

namespace {

// Keeps errors and notices alike, because a call that succeeds may also have something to say, as
// the change to RC2 below does.
struct LastEntry : LogBase {
  bool LogError(const char* text) override { return last = text, true; }
  bool LogInfo(const char* text) override { return last = text, true; }
  std::string last;
};

struct Db : DataBuffer {
  explicit Db(const Bytes& bytes) { append(bytes.data(), bytes.size()); }
  explicit Db(const char* text) { appendStr(text); }
};

std::string hexOf(const DataBuffer& db) { return hex(db.getData(), db.getSize()); }

}  // namespace

TEST(Pkcs5, KeysFromPasswords) {
  LogNull log;
  const Db salt("saltsalt"), password("password");
  DataBuffer key, same;
  ASSERT_TRUE(Pkcs5::Pbkdf2Text("password", "sha256", salt, 4096, 40, key, log));
  EXPECT_EQ(hexOf(key), "662303fd5b832012ccf2b4fd665164726f2f3b8e0f1f68edbe9b07eace29c2f5823ae3a3143af5ef");
  ASSERT_TRUE(Pkcs5::Pbkdf2(password, "hmac-SHA-256", salt, 4096, 40, same, log));
  EXPECT_EQ(hexOf(same), hexOf(key));
  // Zero rounds are treated as one, so both calls must give the same key.
  Pkcs5::Pbkdf2(password, "sha1", salt, 0, 20, key, log);
  Pkcs5::Pbkdf2(password, "sha1", salt, 1, 20, same, log);
  EXPECT_EQ(hexOf(same), hexOf(key));
  // A length of 0 is no error; it empties the buffer, which still held 20 bytes from the call
  // before.
  EXPECT_TRUE(Pkcs5::Pbkdf2(password, "sha1", salt, 1, 0, key, log));
  EXPECT_TRUE(key.isEmpty());

  // PBKDF1 cannot give more than one digest, so 20 bytes asked of MD5 yield 16 and the call still
  // succeeds. A shorter request gets the front of the same digest.
  ASSERT_TRUE(Pkcs5::Pbkdf1("password", "md5", salt, 3, 20, key));  // all that one digest gives
  EXPECT_EQ(hexOf(key), "75071699c61da456a8e98e68221277e2");
  Pkcs5::Pbkdf1("password", "md5", salt, 3, 5, key);
  EXPECT_EQ(hexOf(key), "75071699c6");
}

// The results are those of Java's own providers and of OpenSSL.
TEST(Pkcs5, EncryptionAsOthersDoIt) {
  LogNull log;
  const Bytes eight = {1, 2, 3, 4, 5, 6, 7, 8}, twice = {1, 2, 3, 4, 1, 2, 3, 4};
  const Db iv(message("[16]"));
  using Scheme = std::function<bool(bool, const DataBuffer&, int, const DataBuffer&, DataBuffer&)>;
  const Scheme java = [&](bool encrypt, const DataBuffer& salt, int rounds, const DataBuffer& in, DataBuffer& out) {
    return Pkcs5::PbeWithMd5AndTripleDes(encrypt, "secret", salt, rounds, in, out, log);
  };
  const auto pbes1 = [&](const char* hash, int cipher) -> Scheme {
    // The hash name and the cipher are captured by value, since the parameters are gone by the
    // time the scheme runs. The log outlives the table and can be held by reference.
    return [=, &log](bool encrypt, const DataBuffer& salt, int rounds, const DataBuffer& in, DataBuffer& out) {
      return encrypt ? Pkcs5::Pbes1Encrypt("secret", hash, cipher, salt, rounds, in, out, log)
                     : Pkcs5::Pbes1Decrypt("secret", hash, cipher, 64, salt, rounds, in, out, log);
    };
  };
  const auto pbes2 = [&](const char* hash, int cipher, int bits) -> Scheme {
    return [=, &log, &iv](bool encrypt, const DataBuffer& salt, int rounds, const DataBuffer& in, DataBuffer& out) {
      // Both functions have the same signature, so the direction merely selects which one gets the
      // arguments.
      return (encrypt ? Pkcs5::Pbes2Encrypt : Pkcs5::Pbes2Decrypt)("secret", hash, cipher, bits, 0, salt, rounds, iv,
                                                                   in, out, log);
    };
  };
  // The lengths show the padding: 12 bytes grow to 16 with an 8-byte block, while exactly 16 grow
  // to 24, because a full last block is followed by a whole block of padding. Key wrap adds 8
  // bytes, turning 24 into 32.
  const struct {
    const char* name;
    Scheme scheme;
    Bytes salt;
    int rounds;
    Bytes text;
    const char* expected;
  } rows[] = {
      {"Java", java, eight, 20, message("a sealed key"), "b802711900a65964f968d0ae4db1d3e3"},
      {"Java, whole blocks", java, eight, 1, message("exactly 16 bytes"),
       "f42291f825c013c4349df23d4d59dd4c313f803a5ccccfe2"},
      {"old Java, equal halves", java, twice, 1, message("a sealed key"), "31fabe54b26d195d84f166510a13f95d"},
      {"MD5 and DES", pbes1("md5", kCipherDes), eight, 1000, message("a private key"),
       "3b1d5a8072e5ac8c64e3944c48fd6884"},
      {"SHA-1 and RC2", pbes1("sha1", kCipherRc2), eight, 1000, message("a private key"),
       "c9836d2fa825d0bdfebe9467c0290d67"},
      {"AES-256", pbes2("sha256", kCipherAes, 256), eight, 1000, message("a private key"),
       "bc786e928fe5656c3b3e76851cb8cec5"},
      {"key wrap", pbes2("sha512", Pkcs5::kPbes2KeyWrap, 128), eight, 1000, message("[24]"),
       "8f6ea135a07f91add8f25a3bc35e3fbdf5badb5c364cf4242b5e53a1f30249c7"},
  };
  for (const auto& row : rows) {
    const Db salt(row.salt), text(row.text);
    DataBuffer sealed, opened;
    // Something is already in the buffer, so the comparison fails if the scheme appends to its
    // output instead of replacing it.
    sealed.appendChar('x');
    EXPECT_TRUE(row.scheme(true, salt, row.rounds, text, sealed)) << row.name;
    EXPECT_EQ(hexOf(sealed), row.expected) << row.name;
    EXPECT_TRUE(row.scheme(false, salt, row.rounds, sealed, opened)) << row.name;
    EXPECT_EQ(hexOf(opened), hexOf(text)) << row.name;
  }
}

TEST(Pkcs5, SaysWhatIsWrong) {
  LastEntry log;
  // This salt has 16 bytes: too long for the first call, which wants 8, and long enough to serve
  // as the initialization vector in the second.
  const Db salt("0123456789abcdef"), text("text");
  DataBuffer out, other;
  EXPECT_FALSE(Pkcs5::PbeWithMd5AndTripleDes(true, "pw", salt, 1, text, out, log));
  EXPECT_EQ(log.last, "Salt must be 8 bytes.");
  EXPECT_FALSE(Pkcs5::Pbes2Encrypt("pw", "sha1", 99, 128, 0, salt, 1, salt, text, out, log));
  EXPECT_EQ(log.last, "Encryption algorithm ID is invalid for PBES2 encrypt");
  // AES is not possible in PBES1, yet the call succeeds: it logs a notice and goes on with RC2.
  // Encrypting again with RC2 by name must therefore give the same bytes.
  EXPECT_TRUE(Pkcs5::Pbes1Encrypt("pw", "sha1", kCipherAes, salt, 1, text, out, log));
  EXPECT_EQ(log.last, "Using RC2.  Underlying decryption algorithm for PBES1 must be either DES or RC2.");
  Pkcs5::Pbes1Encrypt("pw", "sha1", kCipherRc2, salt, 1, text, other, log);
  EXPECT_EQ(hexOf(out), hexOf(other));
}
