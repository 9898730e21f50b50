/*
 * Tests HMAC, the names of MACs and PBKDF2 against vector files and against one another. An
 * HmacKey is built once from a hash id and a key, and an HmacState made from it then takes message
 * after message. The one-call doHMAC(), this kept key and a run of the compressions by hand must
 * all give the same MAC.
 */
#include <algorithm>

#include "core/string/string_buffer.h"
#include "crypto/hash/hash_registry.h"
#include "crypto/hash/hmac.h"
#include "crypto/password/pbkdf2.h"
#include "processors.h"
#include "vectors.h"

using namespace tolvane;

TEST(Hmac, Vectors) {
  for (const auto& row : readVectors("hmacs.txt")) {
    const int id = hashIdFromExactName(row[0].c_str());
    const Bytes key = message(row[1]), data = message(row[2]);
    const std::string name = row[0] + " " + row[1] + " " + row[2];
    uint8_t out[64];
    ASSERT_TRUE(Hmac::doHMAC(data.data(), data.size(), key.data(), key.size(), id, out));
    ASSERT_EQ(hex(out, hashDigestLength(id)), row[3]) << name;

    // In pieces, and a kept key serves several messages.
    const HmacKey kept(id, key.data(), key.size());
    HmacState state(kept);
    // The second pass starts without any reset, so final() must leave the state ready for another
    // message under the same key. For a message of one byte the first half is empty, which
    // update() has to accept.
    for (int i = 0; i < 2; i++) {
      const size_t half = data.size() / 2;
      state.update(data.data(), half);
      state.update(data.data() + half, data.size() - half);
      state.final(out);
      ASSERT_EQ(hex(out, kept.length()), row[3]) << name;
    }
  }
}

// Whoever must hide the length of a message runs the compressions himself, and finishes from the state of his choice.
TEST(Hmac, BlockByBlock) {
  const Bytes secret = message("[20]"), data = message("[40]");
  for (int id : {1, 7, 2}) {
    const HmacKey key(id, secret.data(), secret.size());
    const HashEngine& engine = key.engine();
    Bytes block(engine.blockLength);
    std::copy(data.begin(), data.end(), block.begin());
    block[data.size()] = 0x80;
    // The inner hash has already taken in the padded key, so its length counts too: with a 64-byte
    // pad, (64 + 40) * 8 = 832 bits.
    const uint32_t bits = uint32_t(key.padLength() + data.size()) * 8;
    // Written big-endian from the last byte backwards: 832 is 0x340, so the block ends in 03 40.
    // The bytes between 0x80 and the length are still zero from the construction of the block.
    for (int i = 0; i < 4; i++) block[block.size() - 1 - i] = uint8_t(bits >> 8 * i);
    // Starts from the state that follows the inner key pad, which leaves one block to compress: 40
    // bytes of data, the 0x80 and the length fit in it. finish() then turns the inner digest into
    // the MAC.
    HashChain chain = key.inner();
    engine.compress(chain, block.data(), block.size());
    uint8_t digest[64], mac[64], expected[64];
    hashOutput(engine, chain, digest);
    key.finish(digest, mac);
    Hmac::doHMAC(data.data(), data.size(), secret.data(), secret.size(), id, expected);
    EXPECT_EQ(hex(mac, key.length()), hex(expected, key.length())) << id;
  }
}

// Peers cut the MAC once, at its end: the first 12 bytes of HMAC-SHA-1.
TEST(Hmac, Sha1CutTo96Bits) {
  const Bytes key = message("[20]"), data = message("[100]");
  uint8_t whole[20], cut[20] = {};
  Hmac::sha1Hmac(key.data(), key.size(), data.data(), data.size(), whole);
  EXPECT_TRUE(Hmac::doHMAC(data.data(), data.size(), key.data(), key.size(), 15, cut));
  // Bytes 12 to 19 must keep the zeros they were set to, which shows as 16 hex digits; a longer
  // write would be seen here.
  EXPECT_EQ(hex(cut, 20), hex(whole, 12) + std::string(16, '0'));
  EXPECT_FALSE(Hmac::doHMAC(data.data(), data.size(), key.data(), key.size(), 7, nullptr));
}

TEST(Hmac, NamesOfMacs) {
  // Case, outer spaces and the hyphen make no difference, a short form is enough, and a name that
  // is not known counts as HMAC.
  const std::pair<const char*, int> rows[] = {{" Poly-1305 ", 2}, {"POLY", 2}, {"UMAC", 3},
                                              {"h-mac", 1},       {"xyz", 1},  {"", 1}};
  for (const auto& [name, id] : rows) EXPECT_EQ(macAlgorithmIdFromName(name), id) << name;
  StringBuffer names;
  // Each call appends to the same buffer, so the text below is four names in a row; the unknown id
  // 7 is named hmac as well.
  for (int id : {1, 2, 3, 7}) macAlgorithmName(id, names);
  EXPECT_STREQ(names.getString(), "hmacpoly1305umachmac");
}

// Each row takes the way of several kinds of processor.
TEST(Pbkdf2, Vectors) {
  for (uint32_t allowed : kProcessors) {
    CpuMask mask(allowed);
    for (const auto& row : readVectors("pbkdf2.txt")) {
      const Bytes password = message(row[1]), salt = message(row[2]);
      // One byte more than is asked for, as a guard. A row with 40 hex digits asks for 20 bytes,
      // and the 21st must still read aa afterwards.
      Bytes key(row[4].size() / 2 + 1, 0xAA);
      pbkdf2(hashIdFromExactName(row[0].c_str()), password.data(), password.size(), salt.data(), salt.size(),
             uint32_t(std::stoul(row[3])), key.data(), key.size() - 1);
      ASSERT_EQ(hex(key.data(), key.size()), row[4] + "aa") << row[0] << " " << row[3] << ", features " << allowed;
    }
  }
}
