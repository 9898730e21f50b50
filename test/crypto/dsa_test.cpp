/*
 * Makes small DSA keys and checks that their signatures are accepted, and that forged signatures,
 * numbers out of range and unfit keys are not. Each test starts with a new key from SetUp, with a
 * q of 20 bytes and a p of 64, and some replace it by one of another size. verdict keeps a wrong
 * signature apart from input on which the check itself fails.
 */
#include "crypto/dsa/dsa.h"

#include <gtest/gtest.h>

#include "core/log/log_base.h"
#include "crypto/dsa/signature_pair.h"
#include "crypto/hash/sha.h"
#include "crypto/keys/ssh_wire.h"
#include "pki/asn1/asn1.h"

using namespace tolvane;

namespace {

class Dsa : public testing::Test {
 protected:
  void SetUp() override { ASSERT_TRUE(dsaMakeKey(20, 64, key, log)); }

  // 1: valid, 0: not valid, -1: an error.
  int verdict(const SignaturePair& signature) {
    bool valid;
    return dsaVerifyHashRaw(signature.r, signature.s, hash, sizeof hash, key, valid, log) ? valid : -1;
  }

  LogNull log;
  dsa_key key;
  const uint8_t hash[32] = {0xF1, 2, 3};
};

}  // namespace

TEST_F(Dsa, NewKeysHaveTheSizesAskedFor) {
  for (const auto& [group, modulus] : {std::pair{16u, 17u}, {20u, 128u}, {33u, 64u}}) {
    ASSERT_TRUE(dsaMakeKey(group, modulus, key, log));
    EXPECT_EQ(int(8 * group), mp_int::countBits(key.q));
    EXPECT_EQ(8 * modulus, key.getBitLength());
    EXPECT_TRUE(dsaVerifyKey(key, log));
  }
  for (const auto& [group, modulus] : {std::pair{16u, 16u}, {15u, 128u}, {20u, 532u}}) {
    EXPECT_FALSE(dsaMakeKey(group, modulus, key, log));
  }
}

// A few signatures with short nonces give the key away.
TEST_F(Dsa, NoncesHaveTheLengthOfQ) {
  ASSERT_TRUE(dsaMakeKey(32, 64, key, log));
  key.groupSize = 20;  // as after loading
  mp_int r, s, k, h;
  ASSERT_TRUE(dsaSignHashRaw(hash, sizeof hash, r, s, key, log));
  mp_int::loadUnsignedBytes(h, hash, sizeof hash);
  // From s = (h + x r) / k follows k = (h + x r) / s modulo q, which gives back the nonce.
  mp_int::mul(key.x, r, k);
  mp_int::add(k, h, k);
  mp_int::invMod(s, key.q, s);
  mp_int::mulMod(k, s, key.q, k);
  // A nonce of 20 bytes would have 160 bits at most. One drawn below the 256-bit q has 200 or
  // fewer with a chance of about 2^-55.
  EXPECT_GT(mp_int::countBits(k), 200);
}

TEST_F(Dsa, OldSignaturesOverTheWholeHashStayValid) {
  mp_int h;
  mp_int::loadUnsignedBytes(h, hash, sizeof hash);
  mp_int::mod(h, key.q, h);
  uint8_t reduced[20];
  mp_int::toPaddedBytes(h, reduced, sizeof reduced);
  SignaturePair signature;
  // The 20 bytes are as long as q and are signed whole. verdict then passes all 32 bytes of the
  // hash, whose leftmost 160 bits are another number.
  ASSERT_TRUE(dsaSignHashRaw(reduced, sizeof reduced, signature.r, signature.s, key, log));
  EXPECT_EQ(1, verdict(signature));
}

TEST_F(Dsa, ForgeriesAndUnfitKeysAreRefused) {
  const mp_int one(1);
  EXPECT_EQ(0, verdict({one, one}));
  for (const SignaturePair& outOfRange : {SignaturePair{mp_int(), one}, {one, mp_int()}, {key.q, one}, {one, key.q}}) {
    EXPECT_EQ(-1, verdict(outOfRange));
  }
  mp_int huge;
  mp_int::setPowerOfTwo(huge, 16384);
  mp_int::addDigit(huge, 1, huge);
  for (auto [member, value] : {std::pair{&key.g, one}, {&key.y, one}, {&key.g, key.p}, {&key.p, huge}}) {
    mp_int::exchange(*member, value);
    EXPECT_EQ(-1, verdict({one, one}));
    EXPECT_FALSE(dsaVerifyKey(key, log));
    // The first exchange left the old number in value, so this one restores the key for the next
    // pair.
    mp_int::exchange(*member, value);
  }
}

TEST_F(Dsa, RawAndSshSignatures) {
  for (const uint32_t groupSize : {16, 20, 32}) {
    ASSERT_TRUE(dsaMakeKey(groupSize, 64, key, log));
    uint8_t digest[20];
    _qxSha1::digestBytes("text", 4, digest);
    DataBuffer raw, blob;
    ASSERT_TRUE(dsaSignHashRs(digest, sizeof digest, key, raw, log));
    // With a q of 16 bytes both halves are still 20 bytes long, which makes 40.
    EXPECT_EQ(groupSize == 32 ? 64u : 40u, raw.getSize());
    EXPECT_TRUE(dssVerifySig(key, raw.getData(), raw.getSize(), true, digest, sizeof digest, log));
    sshPutString("ssh-dss", blob);
    sshPutString(raw.view(), blob);
    EXPECT_TRUE(dssVerifySig(key, blob.getData(), blob.getSize(), false, "text", 4, log));
    EXPECT_FALSE(dssVerifySig(key, blob.getData(), blob.getSize(), false, "test", 4, log));
    EXPECT_FALSE(dssVerifySig(key, blob.getData(), blob.getSize() - 1, false, "text", 4, log));
  }
}

TEST_F(Dsa, Pkcs8WithBareBytesOfXIsRead) {
  DataBuffer der, bare;
  ASSERT_TRUE(key.toDsaPkcs8PrivateKeyDer(der, log));
  const DecodedAsn node(der.view(), log);
  mp_int::appendUnsignedBytes(key.x, bare);
  for (int i = 0; i < 2; ++i) {
    dsa_key loaded;
    ASSERT_TRUE(loaded.loadDsaPkcs8Asn(*node, log));
    EXPECT_EQ(0, mp_int::compare(key.y, loaded.y));
    // Part 2 is the octet string with the private key, at first an INTEGER. The second round finds
    // the bytes of x alone in it. This form doesn't store y, so an equal y shows that x was read
    // right.
    node->getAsnPart(2)->setAsnContent(bare.getData(), bare.getSize());
  }
}
