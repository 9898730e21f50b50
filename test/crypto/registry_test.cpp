/*
 * Checks the hash registry against a table of ids, lengths, names and OIDs, then hashes one text
 * through a range of ids. The id links these checks: names, lengths and digest functions must
 * agree on what a number means, and an unknown name or a number without an engine falls back to
 * SHA-1. Further tests cover single digest objects, random UUIDs and the 32-byte key made from a
 * password.
 */
#include "core/bytes/data_buffer.h"
#include "core/string/string_buffer.h"
#include "core/string/xstring.h"
#include "crypto/hash/hash_registry.h"
#include "crypto/hash/md.h"
#include "crypto/hash/sha.h"
#include "crypto/password/password_key.h"
#include "crypto/random/uuid.h"
#include "vectors.h"

using namespace tolvane;

TEST(HashRegistry, Table) {
  const struct {
    int id;
    uint32_t length;
    const char *name, *displayName, *oid;
  } rows[] = {
      {1, 20, "sha1", "SHA-1", "1.3.14.3.2.26"},
      {2, 48, "sha384", "SHA-384", "2.16.840.1.101.3.4.2.2"},
      {3, 64, "sha512", "SHA-512", "2.16.840.1.101.3.4.2.3"},
      {4, 16, "md2", "MD2", "1.2.840.113549.2.2"},
      {5, 16, "md5", "MD5", "1.2.840.113549.2.5"},
      {6, 16, "haval", "HAVAL", ""},
      {7, 32, "sha256", "SHA-256", "2.16.840.1.101.3.4.2.1"},
      {8, 16, "md4", "MD4", ""},
      {9, 16, "ripemd128", "RIPEMD128", ""},
      {10, 20, "ripemd160", "RIPEMD160", "1.3.36.3.2.1"},
      {11, 32, "ripemd256", "RIPEMD256", ""},
      {12, 40, "ripemd320", "RIPEMD320", ""},
      {13, 16, "GOST R 34.11-94", "GOST", ""},
  };
  for (const auto& row : rows) {
    // The buffers are new for each row because hashAlgorithmName appends, so a reused one would
    // still hold the names of earlier rows.
    StringBuffer name, displayName, oid(row.oid);
    EXPECT_EQ(hashDigestLength(row.id), row.length);
    EXPECT_TRUE(hashAlgorithmName(row.id, name));
    EXPECT_STREQ(name.getString(), row.name);
    EXPECT_EQ(hashIdFromExactName(row.name), row.id);
    hashAlgorithmDisplayName(row.id, displayName);
    EXPECT_STREQ(displayName.getString(), row.displayName);
    DataBuffer octets;
    oidFromText(oid.view(), octets);
    const HashAlgorithm* const algorithm = HashAlgorithm::withOid(octets.view());
    // A null result counts as 0, which is also what a row without an OID expects.
    EXPECT_EQ(algorithm ? algorithm->id : 0, *row.oid ? row.id : 0);
  }
  // An unknown id still appends "sha1" and shows the failure only in the return value. The display
  // name further down replaces the old text instead of adding to it.
  StringBuffer text("kept ");
  EXPECT_FALSE(hashAlgorithmName(15, text));
  EXPECT_STREQ(text.getString(), "kept sha1");
  EXPECT_EQ(HashAlgorithm::withId(kHashSha256)->plainName(), "SHA256");
  hashAlgorithmDisplayName(0, text);
  EXPECT_STREQ(text.getString(), "None");
}

// The lenient lookup finds a name inside a longer text, so "rsa-sha512" gives 3, while the exact
// one falls back to 1. The exact lookup in turn knows "md4" and "RipeMD-160", for which the
// lenient one gives 1.
TEST(HashRegistry, NamesAsPeopleWriteThem) {
  const struct {
    const char* name;
    int lenient, exact;
  } rows[] = {{" SHA-1 ", 1, 1},    {"SHA-256", 7, 7}, {"rsa-sha512", 3, 1}, {"Sha 384 Digest", 2, 1},
              {"md4", 1, 8},        {"sha 256", 7, 1}, {"hmac-md5", 5, 1},   {"RipeMD-160", 1, 10},
              {"gost3411", 13, 13}, {"", 1, 1},        {"whirlpool", 1, 1}};
  for (const auto& row : rows) {
    EXPECT_EQ(hashIdFromLooseName(row.name), row.lenient) << row.name;
    EXPECT_EQ(hashIdFromExactName(row.name), row.exact) << row.name;
  }
}

TEST(HashRegistry, EveryNumberDigests) {
  // The array has 64 bytes although SHA-1 fills 20, because the comparison below reads as many
  // bytes as the longest digest has.
  uint8_t sha1[64] = {};
  _qxSha1::digestBytes("abc", 3, sha1);
  for (int id = 0; id <= 17; id++) {
    uint8_t whole[64];
    hashBytes("abc", 3, id, whole);
    DataBuffer appended;
    hashBytesToDb("abc", 3, id, appended);
    EXPECT_EQ(appended.getSize(), hashDigestLength(id));
    EXPECT_TRUE(appended.equalsBytes(whole, hashDigestLength(id))) << id;
    // Ids without an engine must give the SHA-1 digest, and ids with another engine must not, so a
    // wrong fallback shows up in either direction.
    const bool isSha1 = !hashEngineFor(id) || hashEngineFor(id) == &kSha1Engine;
    EXPECT_EQ(appended.equalsBytes(sha1, hashDigestLength(id)), isSha1) << id;
  }
}

TEST(Digests, FormsOfTheirOwn) {
  // The folded SHA-1 of one-time passwords: RFC 2289, seed "TeSt", "This is a test.", count 0.
  _qxSha1 sha1;
  sha1.initialize();
  sha1.process("test", 4);
  // The copy takes over the state with "test" already hashed, so it needs no initialize of its
  // own.
  _qxSha1 copy;
  copy.copyFrom(sha1);
  copy.process("This is a test.", 15);
  uint8_t out[64];
  copy.finalDigestEx(out, true);
  EXPECT_EQ(hex(out, 8), "bb9e6ae1979d8ff4");

  _qxSha2 sha2(384);
  sha2.AddData("abc", 3);
  sha2.FinalDigest(out);
  sha2.FinalDigest(out);  // of nothing: the object begins anew by itself
  EXPECT_EQ(hex(out, 8), "38b060a751ac9638");

  StringBuffer text("x");
  const uint8_t bytes[] = {0x00, 0xAB, 0xFF};
  // The digits are appended after "x", and a length of 0 adds nothing.
  _qxMd5::hexLower(bytes, 3, text);
  _qxMd5::hexLower(bytes, 0, text);
  EXPECT_STREQ(text.getString(), "x00abff");
}

TEST(Uuid, HasItsFormAndIsNew) {
  StringBuffer a, b;
  EXPECT_TRUE(generateRandomUuid(a));
  EXPECT_TRUE(generateRandomUuid(b));
  EXPECT_STRNE(a.getString(), b.getString());
  const std::string text = a.getString();
  ASSERT_EQ(text.size(), 36u);
  for (size_t i = 0; i < 36; i++) {
    const bool dash = i == 8 || i == 13 || i == 18 || i == 23;
    // Position 14 holds the version, 4 for random UUIDs, and position 19 the variant, whose two
    // fixed top bits leave only 8, 9, a or b.
    EXPECT_NE(strchr(dash ? "-" : i == 14 ? "4" : i == 19 ? "89ab" : "0123456789abcdef", text[i]), nullptr) << text;
  }
}

// MD5 of the password, and MD5 of its base64 text.
TEST(PasswordKey, TwoDigests) {
  DataBuffer key;
  // The old byte must be gone afterwards: the result is exactly 16 + 16 bytes, not 33.
  key.appendChar('x');
  passwordToKey32Sz("secret", key);
  EXPECT_EQ(hex(key.getData(), key.getSize()), "5ebe2294ecd0e0f08eab7690d2a6ee699e9962d184ac052cd8cc4bac9633c848");
  passwordToKey32Sz("", key);
  EXPECT_EQ(hex(key.getData(), key.getSize()), "d41d8cd98f00b204e9800998ecf8427ed41d8cd98f00b204e9800998ecf8427e");
}
