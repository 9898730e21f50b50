/*
 * Checks how an algorithm's number, key length and name lead to an object identifier, with a table
 * that one loop runs through.
 */
#include "crypto/cipher/crypto_alg.h"

#include <gtest/gtest.h>

using namespace tolvane;

TEST(CryptoAlg, ObjectIdentifiers) {
  const struct {
    uint32_t id, keyLength;
    const char* name;
    bool isKnown;
    const char* oid;
  } cases[] = {{0x6610, 256, "AES 256", true, "2.16.840.1.101.3.4.1.42"},
               {0x6611, 0, "AES", true, "2.16.840.1.101.3.4.1.42"},
               {0x660E, 128, "aes 128", true, "2.16.840.1.101.3.4.1.2"},
               {0x6801, 128, "rc4", true, "1.2.840.113549.3.4"},
               {0x6801, 128, "RC4X", false, "1.2.840.113549.3.2"},
               {0x6603, 168, "3DES", true, "1.2.840.113549.3.7"},
               {0x8004, 0, "SHA-1", true, "1.3.14.3.2.26"},
               {0x800C, 0, "SHA-256", true, "2.16.840.1.101.3.4.2.1"},
               {0x8009, 0, "HMAC", false, "1.3.14.3.2.26"},
               {0xA400, 1024, "RSA_KEYX", false, ""}};
  for (const auto& c : cases) {
    const CryptoAlg algorithm(c.id, c.keyLength, c.name);
    StringBuffer oid;
    // The answer and the text are checked apart, since a row can expect false and still a text:
    // "HMAC" is not known, yet leaves the same identifier as the SHA-1 row.
    EXPECT_EQ(algorithm.getOid(oid), c.isKnown) << c.name;
    EXPECT_STREQ(oid.getString(), c.oid) << c.name;
  }
}
