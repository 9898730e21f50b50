/*
 * Checks elliptic curves from the bottom up: arithmetic modulo primes and orders, multiplication
 * of points, then keys, signatures and their encodings. Results are compared with mp_int, with a
 * vector file or with a second way to the same point. Much of it aims at inputs that random
 * numbers hardly ever meet, such as values next to a carry, scalars that make the last addition a
 * doubling, and numbers out of range. Some tests are repeated under a CpuMask, to run them with
 * different sets of processor features.
 */
#include "core/log/log_base.h"
#include "crypto/curves/ec_engine.h"
#include "crypto/curves/ecc_key.h"
#include "crypto/curves/field521.h"
#include "crypto/curves/residue.h"
#include "crypto/dsa/signature_pair.h"
#include "crypto/random/prng.h"
#include "processors.h"
#include "vectors.h"

using namespace tolvane;

namespace {

LogNull noLog;
_qxPrngR250 prng;
constexpr const CurveParameters* kCurves[] = {&kSecp192r1, &kSecp256r1, &kSecp384r1, &kSecp521r1, &kSecp256k1};
constexpr uint8_t kHash[32] = {0xF1, 2, 3};

std::string hex(const DataBuffer& bytes) { return ::hex(bytes.getData(), bytes.getSize()); }

mp_int number(std::string_view hex) {
  mp_int result;
  mp_int::loadRadixString(result, std::string(hex).c_str(), 16);
  return result;
}

// 1: valid, 0: not valid, -1: an error.
int verdict(const _qxEccKey& key, std::string_view signature, const uint8_t* hash = kHash) {
  bool valid;
  return key.eccVerifyHash(signature.data(), signature.size(), hash, 32, valid, noLog) ? valid : -1;
}
int verdict(const _qxEccKey& key, const SignaturePair& signature) {
  DataBuffer raw;
  EXPECT_TRUE(signature.writeRaw(key.m_curve.m_size, raw));
  return verdict(key, raw.view());
}

// Inside, R holds a number times 2^kInnerShift, in digits of twice kEdge bits.
template <const auto& kModulus, class R = Residue<kModulus>, int kInnerShift = 64 * R::N, int kEdge = 32>
void checkResidues() {
  mp_int m, wanted, got;
  m.setLimbs(kModulus.value.limb, R::N);
  // Numbers whose inner form is at an edge: there the rare carries are.
  mp_int rInverse;
  mp_int::setPowerOfTwo(rInverse, kInnerShift);
  mp_int::invMod(rInverse, m, rInverse);
  std::vector<mp_int> values;
  for (int bit = 0; bit < kModulus.bits; bit += kEdge) {
    for (const int below : {0, 1}) {
      // With 4 limbs and bit 64, got is 2^64 or 2^64 - 1, the latter a full lowest limb. The value
      // stored is got / 2^256 modulo m, so that R holds just got inside. The second value does the
      // same for m - got.
      mp_int::setPowerOfTwo(got, bit);
      mp_int::subDigit(got, uint64_t(below), got);
      mp_int::mulMod(got, rInverse, m, values.emplace_back());
      mp_int::sub(m, got, got);
      mp_int::mulMod(got, rInverse, m, values.emplace_back());
    }
  }
  const auto residue = [](const mp_int& value) {
    typename R::Number limbs;
    value.toLimbs(limbs.limb, R::N);
    return R::from(limbs);
  };
  const auto matches = [&](const R& result, auto operation, const mp_int& a, const mp_int& b) {
    // For a difference the result can be negative: mod then brings it into the range from 0 to m -
    // 1 before the comparison.
    operation(a, b, wanted);
    mp_int::mod(wanted, m, wanted);
    got.setLimbs(result.value().limb, R::N);
    return mp_int::compare(wanted, got) == 0;
  };
  for (const mp_int& a : values) {
    const R x = residue(a);
    ASSERT_TRUE(matches(x.squared(), mp_int::mul, a, a));
    ASSERT_TRUE((x.halved().twice() - x).maskIfZero());
    // Zero is among the values, from bit 0 with below = 1, and has no inverse.
    ASSERT_TRUE(a.isZero() || matches(x.inverse(), mp_int::invMod, a, m));
    for (const mp_int& b : values) {
      ASSERT_TRUE(matches(x + residue(b), mp_int::add, a, b));
      ASSERT_TRUE(matches(x - residue(b), mp_int::sub, a, b));
      ASSERT_TRUE(matches(x * residue(b), mp_int::mul, a, b));
      // Results that go on without being reduced.
      const R y = residue(b);
      // (x + y)(x - y) - x^2 + y^2 is 0 for all x and y: with 5 and 3 it is 16 - 25 + 9.
      ASSERT_TRUE(((x + y) * (x - y) - x.squared() + (-y).squared()).maskIfZero());
    }
  }
}

constexpr FixedModulus<3> kP192(kSecp192r1.p);
constexpr FixedModulus<4> kP256(kSecp256r1.p), kN256(kSecp256r1.n);
constexpr FixedModulus<6> kP384(kSecp384r1.p);
constexpr FixedModulus<9> kP521(kSecp521r1.p), kN521(kSecp521r1.n);

}  // namespace

TEST(Ecc, ResiduesAreRightAtTheirEdges) {
  checkResidues<kP192>();
  checkResidues<kN521>();
  // Field521 holds the number itself, hence the shift of 0, in digits of 58 bits.
  checkResidues<kP521, Field521, 0, 29>();
  for (const uint32_t features : {~0u, 0u}) {
    const CpuMask mask(features);
    checkResidues<kP256>();
    checkResidues<kN256>();
    checkResidues<kP384>();
  }
}

TEST(Ecc, InversesOfAllLengths) {
  for (int bytes = 1; bytes < 140; ++bytes) {
    mp_int m, a, wanted, got;
    do {
      // invMod comes last in the condition: it is reached only with an odd m and an a below it,
      // and leaves the wanted inverse. If a shares a factor with m there is none, and both are
      // drawn again.
      mp_int::setRandomBytes(m, bytes);
    } while (!m.isOdd() || !mp_int::setRandomBelow(a, m) || mp_int::invMod(a, m, wanted));
    std::vector<Limb> limbs(m.limbCount());
    a.toLimbs(limbs.data(), limbs.size());
    // Source and result are the same array, in which a is padded to the length of m.
    invertMod(limbs.data(), limbs.data(), m.limbs(), limbs.size());
    got.setLimbs(limbs.data(), limbs.size());
    EXPECT_EQ(0, mp_int::compare(wanted, got)) << bytes;
  }
}

TEST(Ecc, PointsAndSecretsAgreeWithAnotherProgram) {
  for (const auto& row : readVectors("curves.txt")) {
    _qxEccKey key, peer;
    DataBuffer point, secret;
    // A row holds the curve, a private number, its public point, the peer's point and the shared
    // secret.
    ASSERT_TRUE(key.generateNewKey2_ecc(row[0].c_str(), row[1].c_str(), "hex", noLog));
    key.exportPublicPoint(point, noLog);
    EXPECT_EQ(row[2], hex(point));
    point.clear();
    point.appendEncoded(row[3].c_str(), "hex").anyway();
    ASSERT_TRUE(peer.loadSshPubKey(row[0].c_str(), point, noLog));
    EXPECT_TRUE(key.sharedSecret(peer, secret, noLog));
    EXPECT_EQ(row[4], hex(secret));
  }
}

// Next to n a point is added to itself in the last step. k and n - k give the same x.
TEST(Ecc, ScalarsNextToTheOrder) {
  for (const CurveParameters* curve : kCurves) {
    const EcEngine& engine = EcEngine::of(*curve);
    const EcCoordinates base = engine.multiplyBase({{1}});
    for (Limb small = 1; small <= 66; ++small) {
      EcNumber k = engine.order;
      // n - small times the base point is the opposite of small times it, with the same x but
      // another y. So only x is compared.
      subtractFrom(k, {{small}});
      const EcNumber wanted = engine.multiplyBase({{small}}).x;
      for (const EcCoordinates& got : {engine.multiplyBase(k), engine.multiply(k, base)}) {
        EXPECT_EQ(0, memcmp(&wanted, &got.x, sizeof wanted)) << curve->name << " " << small;
      }
    }
  }
}

// Sums that are formed from the lowest digit, or in several parts, meet equal points in the last step for a few k = 2 t
// - n only: t is the highest digit of n, or every second one.
static std::vector<EcNumber> scalarsThatDoubleLast(const EcEngine& engine) {
  // With k = 2 t - n, the digits other than those in t add up to k - t = t - n. That gives the
  // same point as t, since n times the base point is neutral, and so the last addition gets two
  // equal points.
  std::vector<EcNumber> scalars;
  for (const int window : {5, 6}) {
    const int count = int(engine.orderBits + window - 1) / window;
    EcNumber everySecond{}, highest{};
    for (int i = 0; i < count; ++i) {
      // Odd digits, between -2^window and 2^window.
      const int position = i * window, last = i == count - 1;
      // The digits times 2^position add up to n. Each but the last takes off 2^window, which the 1
      // in the next digit pays back. With n = 77 and a window of 5, bits 1 to 5 are 6, so the
      // digit is 13 - 32 = -19. Bit 6 gives 3, and 3 * 32 - 19 = 77.
      const int digit = int(2 * bitsAt(engine.order, position + 1, window)) + 1 - (last ? 0 : 1 << window);
      EcNumber term{}, sum = {};
      term[position / 64] = Limb(abs(digit)) << position % 64;
      // A digit can reach into the next limb. From bit 512 on it starts in the ninth limb, the
      // last, and there is no next one to write to.
      if (position % 64 && position < 512) term[position / 64 + 1] = Limb(abs(digit)) >> (64 - position % 64);
      // A negative term wraps modulo 2^576, which comes right again when the terms are added.
      digit < 0 ? subtractFrom(sum, term) : addTo(sum, term);
      if (i % 2) addTo(everySecond, sum);
      if (last) highest = sum;
    }
    for (EcNumber k : {everySecond, highest}) {
      addTo(k, k);
      EcNumber opposite = engine.order;
      subtractFrom(opposite, k);
      subtractFrom(k, engine.order);
      // The top bit shows that 2 t is below n. Then n - 2 t is taken: its points are the opposite
      // ones and meet in the same way.
      scalars.push_back(k[8] >> 63 ? opposite : k);
    }
  }
  return scalars;
}

TEST(Ecc, BothWaysToMultiplyTheBasePointAgree) {
  for (const uint32_t features : {~0u, kWithAvx2, 0u}) {
    const CpuMask mask(features);
    for (const CurveParameters* curve : kCurves) {
      const EcEngine& engine = EcEngine::of(*curve);
      const EcCoordinates base = engine.multiplyBase({{1}});
      // Four built scalars come before the random ones, so an index of 0 to 3 in a failure means
      // one of them.
      std::vector<EcNumber> scalars = scalarsThatDoubleLast(engine);
      for (int i = 0; i < 50; ++i) {
        mp_int k;
        mp_int::setRandomBelow(k, number(curve->n));
        k.toLimbs(scalars.emplace_back().limb, std::size(base.x.limb));
      }
      for (const EcNumber& k : scalars) {
        const EcCoordinates a = engine.multiplyBase(k), b = engine.multiply(k, base);
        EXPECT_EQ(0, memcmp(&a, &b, sizeof a)) << curve->name << " " << features << " " << &k - scalars.data();
      }
    }
  }
}

// k itself or a neighbour of it: r has to be that of the nonce that comes back. Next to 0 there is none.
TEST(Ecc, NoncesGiveWayToNeighboursThatNeedNoSignByte) {
  for (const CurveParameters* curve : kCurves) {
    const EcEngine& engine = EcEngine::of(*curve);
    int replaced = 0;
    for (Limb k = 1; k < 130; ++k) {
      EcNumber nonce{{k}};
      // signatureR can change nonce in place. The point below is therefore computed from what it
      // leaves there, not from k.
      const EcNumber r = engine.signatureR(nonce);
      if (!curve->isKoblitz && k < 3) {
        EXPECT_TRUE(r.maskIfZero());
        continue;
      }
      EcNumber x = engine.multiplyBase(nonce).x, reduced = x;
      // Without a borrow x was at least n, and the reduced number is kept. One subtraction is
      // enough, as p is less than 2 n.
      if (!subtractFrom(reduced, engine.order)) x = reduced;
      EXPECT_EQ(0, memcmp(&x, &r, sizeof r)) << curve->name << " " << k;
      replaced += nonce[0] != k;
    }
    // The Koblitz curve has to keep every k, while on the others at least one of the 127 that
    // remain has to give way.
    EXPECT_EQ(curve->isKoblitz, replaced == 0) << curve->name;
  }
}

TEST(Ecc, PrivateNumbersAreReduced) {
  for (const CurveParameters* curve : kCurves) {
    _qxEccKey key;
    std::string n(curve->n);
    EXPECT_FALSE(key.generateNewKey2_ecc(curve->name, n.c_str(), "hex", noLog));
    EXPECT_FALSE(key.generateNewKey2_ecc(curve->oid, "00", "hex", noLog));
    // With 202 more digits behind it, the number is n * 16^202 + 1, which leaves 1. The public
    // point is then the base point.
    ASSERT_TRUE(key.generateNewKey2_ecc(curve->oid, (n + std::string(200, '0') + "01").c_str(), "hex", noLog));
    EXPECT_EQ(0, mp_int::compareDigit(key.m_k, 1));
    EXPECT_EQ(0, mp_int::compare(key.m_pub.m_x, number(curve->gx)));
  }
}

TEST(Ecc, SignaturesHaveTheirFormAndForgedOnesAreRefused) {
  for (const CurveParameters* curve : kCurves) {
    SCOPED_TRACE(curve->name);
    _qxEccKey key;
    ASSERT_TRUE(key.generateNewKey_ecc(curve->name, prng, noLog));
    const mp_int n = number(curve->n);
    DataBuffer der;
    SignaturePair pair;
    mp_int negated;
    for (int i = 0; i < 20; ++i) {
      ASSERT_TRUE(key.eccSignHash(kHash, 32, prng, true, der, noLog));
      EXPECT_EQ(1, verdict(key, der.view()));
      ASSERT_TRUE(pair.readDer(der.view(), noLog));
      mp_int::sub(n, pair.s, negated);
      // On the Koblitz curve s is the smaller of s and n - s. On the others the top bit of the
      // first byte is free in r and s: a number of 256 bits needs a zero byte before it in DER,
      // one of 255 doesn't.
      EXPECT_TRUE(curve->isKoblitz ? mp_int::compare(pair.s, negated) < 0
                                   : mp_int::countBits(pair.r) % 8 && mp_int::countBits(pair.s) % 8);
    }
    const uint8_t otherHash[32] = {0xF1, 2, 4};
    EXPECT_EQ(0, verdict(key, der.view(), otherHash));
    EXPECT_EQ(-1, verdict(key, std::string(der.view()) + '\0'));
    // n - s goes with the opposite nonce, whose point has the same x. Verification accepts it even
    // on the curve where signing gives out only the smaller s.
    EXPECT_EQ(1, verdict(key, {pair.r, negated}));
    for (const SignaturePair& outOfRange :
         {SignaturePair{mp_int(), pair.s}, {pair.r, mp_int()}, {n, pair.s}, {pair.r, n}}) {
      EXPECT_EQ(curve->isKoblitz ? 0 : -1, verdict(key, outOfRange));
    }

    // r = -e / d makes the two products opposite points.
    mp_int e;
    leftmostBits(kHash, 32, size_t(mp_int::countBits(n)), e);
    // Verification forms (e + r d) / s times the base point. Here e + r d is 0, whatever s is, and
    // the neutral point has no x to compare with r.
    mp_int::invMod(key.m_k, n, pair.r);
    mp_int::mulMod(pair.r, e, n, pair.r);
    mp_int::sub(n, pair.r, pair.r);
    EXPECT_EQ(0, verdict(key, pair));
  }
}

TEST(Ecc, PointsOffTheCurveAreRefused) {
  for (const CurveParameters* curve : kCurves) {
    _qxEccKey key, peer;
    DataBuffer signature, secret;
    key.generateNewKey_ecc(curve->name, prng, noLog);
    key.eccSignHash(kHash, 32, prng, false, signature, noLog);
    // y + 1 leaves the curve. y + p is the same number modulo p but out of range, and 300 digits F
    // make 1200 bits, more than the nine limbs of an EcNumber.
    for (const mp_int& shift : {mp_int(1), number(curve->p), number(std::string(300, 'F'))}) {
      peer.copyFrom(key);
      mp_int::add(peer.m_pub.m_y, shift, peer.m_pub.m_y);
      EXPECT_FALSE(key.sharedSecret(peer, secret, noLog)) << curve->name;
      EXPECT_EQ(0, verdict(peer, signature.view())) << curve->name;
    }
  }
}

TEST(Ecc, KeysComeBackFromEachDerForm) {
  for (const CurveParameters* curve : kCurves) {
    _qxEccKey key, loaded;
    DataBuffer der;
    key.generateNewKey2_ecc(curve->name, "0123", "hex", noLog);
    for (const auto write : {&_qxEccKey::toEccPkcs1PrivateKeyDer, &_qxEccKey::toEccPkcs8PrivateKeyDer,
                             &_qxEccKey::toPublicKeyDer_shortFmt, &_qxEccKey::toPublicKeyDer}) {
      if (curve == &kSecp192r1 && write == &_qxEccKey::toPublicKeyDer) continue;
      ASSERT_TRUE((key.*write)(der, noLog));
      // loaded is used again for each form. The private forms come first, so the 0 wanted after a
      // public one also shows that the old m_k is gone.
      ASSERT_TRUE(loaded.loadEccDer(der, noLog)) << hex(der);
      EXPECT_EQ(curve, loaded.m_curve.m_parameters);
      EXPECT_EQ(0, mp_int::compare(key.m_pub.m_y, loaded.m_pub.m_y));
      EXPECT_EQ(0, mp_int::compareDigit(loaded.m_k, loaded.isPrivate() ? 0x123 : 0));
    }
  }
}
