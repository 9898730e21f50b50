/*
 * Checks X25519 and Ed25519 against a vector file, then with inputs built to be refused, and last
 * the field arithmetic. The field checks compute each result a second time with mp_int and compare
 * the two modulo the prime. They run with the processor's features as found and again with all of
 * them masked, on the same edge values.
 */
#include "crypto/curves/curve25519.h"

#include "crypto/bignum/mp_int.h"
#include "crypto/curves/field25519.h"
#include "vectors.h"

using namespace tolvane;

TEST(Curve25519, AgreesWithAnotherProgram) {
  for (const auto& row : readVectors("curve25519.txt")) {
    // Ed25519 signs with both halves, secret and public. X25519 reads the first 32 bytes only.
    const Bytes key = unhex(row[1] + row[2]);
    uint8_t publicKey[32], result[64];
    if (row[0] == "x25519") {
      x25519PublicKey(key.data(), publicKey);
      EXPECT_TRUE(x25519SharedSecret(key.data(), unhex(row[3]).data(), result));
    } else {
      Bytes text = message(row[3]);
      ed25519PublicKey(key.data(), publicKey);
      EXPECT_TRUE(ed25519Sign(text.data(), text.size(), key.data(), result));
      EXPECT_TRUE(ed25519Verify(text.data(), text.size(), result, publicKey));
      text.push_back(0);
      EXPECT_FALSE(ed25519Verify(text.data(), text.size(), result, publicKey));
    }
    EXPECT_EQ(row[2], hex(publicKey, 32));
    EXPECT_EQ(row[4], hex(result, row[4].size() / 2));
  }
}

TEST(Curve25519, ValuesOfSmallOrderGiveNoSecret) {
  const std::string ones(60, 'f');
  uint8_t key[32] = {5}, secret[32];
  for (const std::string& peer : {std::string("00"), std::string("01"), "ec" + ones + "7f", "ed" + ones + "7f"}) {
    Bytes bytes = unhex(peer);
    // The texts are little-endian: "00" and "01" are filled up with zeros to 0 and 1, the long
    // ones are p - 1 and p.
    bytes.resize(32);
    EXPECT_FALSE(x25519SharedSecret(key, bytes.data(), secret)) << peer;
  }
}

TEST(Curve25519, SignaturesCannotBeChangedOrMadeWithoutAKey) {
  uint8_t key[64] = {7}, signature[64];
  ed25519PublicKey(key, key + 32);
  ed25519Sign("a", 1, key, signature);
  FixedNumber<4> s;
  memcpy(&s, signature + 32, 32);
  // This is L, the order of the base point. S + L fulfils the same equation as S, so only a check
  // that S is below L can refuse it.
  addTo(s, FixedNumber<4>::fromHex("1000000000000000000000000000000014DEF9DEA2F79CD65812631A5CF5D3ED"));
  memcpy(signature + 32, &s, 32);
  EXPECT_FALSE(ed25519Verify("a", 1, signature, key + 32)) << "S + L";

  // R is the neutral point and S is 0: that fits whenever the hash is a multiple of the key's order.
  const uint8_t forged[64] = {1};
  const std::string ones(60, 'f');
  for (const std::string& small : {std::string("01"), std::string("00"), "ec" + ones + "7f", "ee" + ones + "7f"}) {
    Bytes publicKey = unhex(small);
    publicKey.resize(32);
    // "00" is a point of order 4, and about one hash in four is a multiple of that. With twenty
    // texts some are nearly certain to fit the equation.
    for (uint8_t text = 0; text < 20; ++text) EXPECT_FALSE(ed25519Verify(&text, 1, forged, publicKey.data())) << small;
  }
}

// Random keys never reach the second carries.
static void checkFieldEdges() {
  using Number = FixedNumber<4>;
  const Limb all = ~Limb(0);
  std::vector<Number> edges = {{{0}},
                               {{1}},
                               {{37}},
                               {{38}},
                               Field25519::kPrime,
                               {{0, 0, 0, Limb(1) << 63}},
                               {{4095, 0, 0, Limb(1) << 63}},
                               {{0, 0, 0, all}}};
  // 2^256 is 38 modulo p, so a carry out of the top comes back as 38. With below at most 37,
  // adding 38 carries once more.
  for (const Limb below : {0, 1, 36, 37, 38}) edges.push_back({{all - below, all, all, all}});
  const auto big = [](const Number& number) {
    mp_int result;
    result.setLimbs(number.limb, 4);
    return result;
  };
  // True below 2^255 + 4096, where subtractFrom returns a borrow. The edge with 4095 is the
  // largest that passes.
  const auto isProduct = [](Number a) { return subtractFrom(a, {{4096, 0, 0, Limb(1) << 63}}); };
  const auto expect = [&](Field25519 result, auto operation, const Number& a, const Number& b) {
    mp_int wanted;
    operation(big(a), big(b), wanted);
    mp_int::mod(wanted, big(Field25519::kPrime), wanted);
    EXPECT_EQ(0, mp_int::compare(wanted, big(result.value()))) << a[0] << " " << b[0];
  };
  for (const Number& a : edges) {
    const Field25519 x(a);
    expect(x.squared(), mp_int::mul, a, a);
    expect(x.timesPlus(121665, Field25519::zero()), mp_int::mul, a, {{121665}});
    for (const Number& b : edges) {
      expect(x + Field25519(b), mp_int::add, a, b);
      expect(x - Field25519(b), mp_int::sub, a, b);
      expect(x * Field25519(b), mp_int::mul, a, b);
      if (isProduct(a) && isProduct(b)) {
        expect(Product25519(a) + Product25519(b), mp_int::add, a, b);
        expect(Product25519(a) - Product25519(b), mp_int::sub, a, b);
      }
    }
  }
}

TEST(Curve25519, FieldIsRightAtItsEdges) {
  checkFieldEdges();
  const CpuMask portable(0);
  checkFieldEdges();
}
