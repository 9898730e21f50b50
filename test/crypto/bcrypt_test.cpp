/*
 * Checks the password hashes, salts and derived keys of _qxBcrypt against vector files and against
 * each other. Hashing goes through hashOf, which ties success to a non-empty output and can hand
 * back the last error.
 */
#include "crypto/password/bcrypt.h"

#include "core/bytes/data_buffer.h"
#include "core/log/log_base.h"
#include "vectors.h"

using namespace tolvane;

namespace {

// Remembers the last error.
struct LastError : LogBase {
  bool LogError(const char* text) override {
    last = text;
    return true;
  }
  std::string last;
};

std::string hashOf(const std::string& password, const char* salt, std::string* error = nullptr) {
  LastError log;
  // Starts with old text, since a failed call must leave out empty and not as it was.
  StringBuffer out("old");
  const bool ok = _qxBcrypt().bcryptHash(password.c_str(), salt, out, log);
  EXPECT_EQ(ok, out.getSize() != 0);
  if (error) *error = log.last;
  return out.getString();
}

}  // namespace

TEST(Bcrypt, Vectors) {
  // A row has the salt, the password in hex and the hash.
  for (const auto& row : readVectors("bcrypt.txt")) {
    const Bytes password = unhex(row[1]);
    const std::string text(password.begin(), password.end());
    EXPECT_EQ(hashOf(text, row[0].c_str()), row[2]);
    EXPECT_EQ(hashOf(text, row[2].c_str()), row[2]);  // a hash is its own salt
    // Changes the password at byte 71 at the latest, as bcrypt reads only the first 72 bytes.
    EXPECT_NE(hashOf(text.substr(0, 70) + "?", row[2].c_str()), row[2]);
  }
}

TEST(Bcrypt, NewHashesVerify) {
  _qxBcrypt bcrypt;
  LogNull log;
  StringBuffer a, b;
  bcrypt.m_prefix.setString("$2b$");
  // 4 is the lowest cost that is accepted, and two hashes of one password differ by their random
  // salts.
  ASSERT_TRUE(bcrypt.hashPassword("pw", 4, a, log));
  ASSERT_TRUE(bcrypt.hashPassword("pw", 4, b, log));
  // Seven characters of prefix and cost, 22 of salt and 31 of hash; a salt alone is the first 29.
  EXPECT_EQ(a.getSize(), 60u);
  EXPECT_TRUE(a.beginsWith("$2b$04$"));
  EXPECT_STRNE(a.getString(), b.getString());
  EXPECT_EQ(hashOf("pw", a.getString()), a.getString());
  ASSERT_TRUE(bcrypt.generateSalt(10, a, log));
  EXPECT_EQ(a.getSize(), 29u);
  EXPECT_TRUE(a.beginsWith("$2b$10$"));
}

TEST(Bcrypt, RefusesBadSalts) {
  // The password is empty for all rows, so the errors about salts show that the salt is checked
  // first. The last salt is good, and only there the password is blamed.
  const std::pair<const char*, const char*> rows[] = {
      {"$2a$06", "salt is too short."},
      {"$1a$06$DCq7YPn5Rq63x1Lad4cll.", "The salt version is invalid.  Must begin with $2"},
      {"$2x$06$DCq7YPn5Rq63x1Lad4cll.", "The salt revision version is invalid.  Must equal 'a' or 'b'"},
      {"$2a$006$DCq7YPn5Rq63x1Lad4cll.", "The number of rounds is missing."},
      {"$2a$06$DCq7YPn5Rq63x1Lad4cll", "salt is too short.."},
      {"$2a$03$DCq7YPn5Rq63x1Lad4cll.", "Number of rounds must be between 4 and 31 inclusive."},
      {"$2a$32$DCq7YPn5Rq63x1Lad4cll.", "Number of rounds must be between 4 and 31 inclusive."},
      {"$2a$06$DCq7YPn5Rq63x1L*d4cll.", "Salt must be 16 bytes."},
      {"$2$06$DCq7YPn5Rq63x1Lad4cll.", "The password is empty."},
  };
  for (const auto& [salt, expected] : rows) {
    std::string error;
    EXPECT_EQ(hashOf("", salt, &error), "") << salt;
    EXPECT_EQ(error, expected) << salt;
  }
}

TEST(Bcrypt, KeysOfProtectedFiles) {
  LogNull log;
  _qxBcrypt bcrypt;
  DataBuffer key;
  // Password, salt, rounds and the key in hex, which has two digits for each byte to derive.
  for (const auto& row : readVectors("bcrypt_pbkdf.txt")) {
    ASSERT_TRUE(bcrypt.bcryptPbkdf(row[0].data(), row[0].size(), row[1].data(), row[1].size(),
                                   uint32_t(std::stoul(row[2])), uint32_t(row[3].size() / 2), key, log));
    EXPECT_EQ(hex(key.getData(), key.getSize()), row[3]);
  }
  EXPECT_FALSE(bcrypt.bcryptPbkdf("", 0, "salt", 4, 1, 32, key, log));
  EXPECT_FALSE(bcrypt.bcryptPbkdf("pw", 2, "salt", 4, 0, 32, key, log));
  EXPECT_FALSE(bcrypt.bcryptPbkdf("pw", 2, "salt", 4, 1, 1025, key, log));
}
