/*
 * Computes X25519 key agreement and Ed25519 signatures modulo p = 2^255 - 19. Multiples of the
 * base point come from tables for the Edwards form, eight lanes at a time where the processor has
 * them, while a peer's X25519 value goes through the Montgomery ladder. A scalar is first clamped
 * or reduced modulo L, then made odd and cut into signed odd digits that pick table entries.
 * Verification handles public data and may take variable time. What lasts between calls is built
 * on first use and only read afterwards.
 */
#include "crypto/curves/curve25519.h"

#include <cstdlib>
#include <initializer_list>

#include "crypto/curves/field25519.h"
#include "crypto/curves/ladder_lanes.h"
#include "crypto/curves/residue.h"
#include "crypto/curves/residue_lanes.h"
#include "crypto/curves/scalar_digits.h"
#include "crypto/hash/sha.h"

namespace tolvane {
namespace {

using Field = Field25519;
using Product = Product25519;
using Number = FixedNumber<4>;
constexpr size_t kSize = sizeof(Number);

// The Edwards form -x^2 + y^2 = 1 + d x^2 y^2, its base point, and the order L of that point.
constexpr Field kD(Number::fromHex("52036CEE2B6FFE738CC740797779E89800700A4D4141D8AB75EB4DCA135978A3"));
constexpr Field kTwiceD(Number::fromHex("2406D9DC56DFFCE7198E80F2EEF3D13000E0149A8283B156EBD69B9426B2F159"));
constexpr Field kRootOfMinusOne(Number::fromHex("2B8324804FC1DF0B2B4D00993DFBD7A72F431806AD2FE478C4EE1B274A0EA0B0"));
constexpr Product kBaseX(Number::fromHex("216936D3CD6E53FEC0A4E231FDD6DC5C692CC7609525A7B2C9562D608F25D51A"));
constexpr Product kBaseY(Number::fromHex("6666666666666666666666666666666666666666666666666666666666666658"));
// (p + 1) / 2, the inverse of 2: twice 2^254 - 9 is 2^255 - 18, which is p + 1 and so 1 modulo p.
constexpr Field kHalf(Number::fromHex("3FFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFF7"));
constexpr FixedModulus<4> kOrder("1000000000000000000000000000000014DEF9DEA2F79CD65812631A5CF5D3ED");
using Scalar = Residue<kOrder>;
constexpr int kScalarBits = 255;
// One bit more than a clamped scalar has, because madeOdd can add L: a k just under 2^255 grows
// past 2^255 but stays below 2^256.
constexpr int kWindows = windowsFor<kBaseWindowBits>(kScalarBits + 1);

// Numbers travel with their lowest byte first, as they lie in memory.
Number load(const void* bytes) {
  Number number;
  memcpy(&number, bytes, kSize);
  return number;
}
void store(uint8_t* bytes, const Number& number) { memcpy(bytes, &number, kSize); }

Number withoutTopBit(Number number) {
  number[3] &= Field::kLow63;
  return number;
}

// A private key is a multiple of 8 with exactly 255 bits.
Number clamped(const void* bytes) {
  // A lowest byte FF becomes F8; a highest byte FF becomes 7F, and 00 becomes 40. The factor 8
  // cancels any part of small order in a peer's point, and the set bit 254 gives all keys the same
  // length.
  Number k = withoutTopBit(load(bytes));
  k[0] &= ~Limb(7);
  k[3] |= Limb(1) << 62;
  return k;
}

// A point as additions want their second one, brought to z = 1/2, which saves them a step.
struct alignas(16) Addend {
  // The opposite of (x, y) is (-x, y), so y + x and y - x change places and t changes its sign.
  // The mask selects without a branch, as the digit behind it can be secret.
  Addend negatedIf(Limb mask) const {
    return {Field::select(mask, yMinusX, yPlusX), Field::select(mask, yPlusX, yMinusX), Field::select(mask, -t2d, t2d)};
  }
  Field yPlusX, yMinusX, t2d;
};

// Stands for (x / z, y / z), with t = x y / z. The formulas (RFC 8032, 5.1.4) hold for all points without exception.
struct Point {
  static Point neutral() { return {Product::zero(), Product::one(), Product::one(), Product::zero()}; }
  static Point from(const Product& x, const Product& y) { return {x, y, Product::one(), x * y}; }
  // Leaves z out: whoever adds the result has to supply twice this z, unless toAffine has made it
  // 1/2.
  Addend addend() const { return {y + x, y - x, t * kTwiceD}; }
  Addend toAffine(const Field& zInverse) const {
    // For the affine point (x, y) this gives x / 2 and y / 2 with z = 1/2. Its t is (x / 2)(y / 2)
    // / (1/2) = x y / 2, the old t times the same scale.
    const Field scale = zInverse * kHalf;
    return Point{x * scale, y * scale, Product::zero(), t * scale}.addend();
  }

  // Only additions read t: a doubling that is followed by another can leave it out.
  Point doubled(bool withT = true) const {
    // Reads no t, so it can follow a doubling made without one. Both forms of plus do read t and
    // must not be given such a point.
    const Product xx = x.squared(), yy = y.squared(), zz = z.squared(), sum2 = (x + y).squared();
    const Field h = xx + yy, g = xx - yy, e = h - sum2, f = zz + zz + g;
    return {e * f, g * h, f * g, withT ? e * h : Product::zero()};
  }
  Point plus(const Addend& other) const { return plusScaled(other, z); }
  Point plus(const Addend& other, const Field& twiceOtherZ) const { return plusScaled(other, z * twiceOtherZ); }
  Point plus(const Point& other) const { return plus(other.addend(), other.z + other.z); }

  Number encoded() const {
    const Field zInverse = z.inverse();
    Number number = (y * zInverse).value();
    // y is below 2^255 and leaves the top bit free. The lowest bit of x tells x from -x, since p
    // is odd and so one of x and p - x is even, the other odd.
    number[3] |= (x * zInverse).value()[0] << 63;
    return number;
  }

  Product x, y, z, t;

 private:
  Point plusScaled(const Addend& other, const Product& d) const {
    const Product a = (y - x) * other.yMinusX, b = (y + x) * other.yPlusX, c = t * other.t2d;
    const Field e = b - a, f = d - c, g = d + c, h = b + a;
    return {e * f, g * h, f * g, e * h};
  }
};

const Addend* baseMultiples(int window) {
  static const auto* const table = new auto(baseTable<kBaseWindowBits, Addend>(Point::from(kBaseX, kBaseY), kWindows));
  return table->data() + window * kMultiples<kBaseWindowBits>;
}

// For an even k, k + L gives the same multiple of the base point.
Number madeOdd(Number k) {
  // L is odd, so an even k turns odd, as the odd digits of digitAt need it. Either 0 or L is
  // added, without a branch on the secret bit.
  addTo(k, Number::select(limbs::maskIf(k[0] & 1), Number{}, kOrder.value));
  return k;
}

// Eight points, with the additions of Point.
constexpr FixedModulus<4> kPrime("7FFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFED");
using FieldLanes = ResidueLanes<kPrime>;
using LaneMultiples = LaneTable<FieldLanes, 3>;  // each the three numbers of an Addend
struct PointLanes {
  TOLVANE_LANES static PointLanes neutral() {
    return {FieldLanes::zero(), FieldLanes::one(), FieldLanes::one(), FieldLanes::zero()};
  }
  TOLVANE_LANES PointLanes plus(const LaneMultiples::Entry& addend) const {
    const auto& [yPlusX, yMinusX, t2d] = addend.coordinate;
    return plusScaled(yPlusX, yMinusX, t2d, z);
  }
  // The moved sums have their own z and a plain t, so the factors 2 z and 2 d are multiplied in
  // here; table entries already contain them.
  TOLVANE_LANES PointLanes plusMoved(int distance, const FieldLanes& twiceD) const {
    const FieldLanes otherX = x.moved(distance), otherY = y.moved(distance), otherZ = z.moved(distance);
    return plusScaled((otherY + otherX).carried(), (otherY - otherX).lifted(), t.moved(distance) * twiceD,
                      (otherZ + otherZ).carried() * z);
  }
  TOLVANE_LANES void replaceIf(__mmask8 lanes, const PointLanes& other) {
    x.replaceIf(lanes, other.x);
    y.replaceIf(lanes, other.y);
    z.replaceIf(lanes, other.z);
    t.replaceIf(lanes, other.t);
  }
  FieldLanes x, y, z, t;

 private:
  [[gnu::noinline]] TOLVANE_LANES PointLanes plusScaled(const FieldLanes& yPlusX, const FieldLanes& yMinusX,
                                                        const FieldLanes& t2d, const FieldLanes& d) const {
    const FieldLanes a = (y - x).lifted() * yMinusX, b = (y + x).carried() * yPlusX, c = t * t2d;
    const FieldLanes e = (b - a).lifted(), f = (d - c).lifted(), g = (d + c).carried(), h = (b + a).carried();
    return {e * f, g * h, f * g, e * h};
  }
};

// Each lane sums up every eighth window.
[[gnu::noinline]] TOLVANE_LANES Point baseTimesInLanes(const Number& oddK) {
  static const LaneMultiples* const table = new LaneMultiples(
      baseTable<kLaneWindowBits, Addend>(Point::from(kBaseX, kBaseY), windowsFor<kLaneWindowBits>(kScalarBits + 1)),
      [](const Addend& multiple, int number) {
        return (number == 0 ? multiple.yPlusX : number == 1 ? multiple.yMinusX : multiple.t2d).value();
      });
  static const Number d = kTwiceD.value();
  PointLanes sum = PointLanes::neutral();
  for (int round = 0; round < table->rounds(); ++round) {
    LaneMultiples::Entry multiple;
    const __mmask8 negative = table->pick(round, oddK, multiple);
    auto& [yPlusX, yMinusX, t2d] = multiple.coordinate;
    const FieldLanes before = yPlusX;
    yPlusX.replaceIf(negative, yMinusX);
    yMinusX.replaceIf(negative, before);
    t2d.negateIf(negative);
    sum.replaceIf(table->lanesOf(round), sum.plus(multiple));
  }
  const FieldLanes twiceD = FieldLanes::all(d);
  // Eight sums become four, then two, then one: lane 0 gathers two lanes after distance 4, four
  // after 2 and all eight after 1. So one Number per coordinate is enough to store.
  for (const int distance : {4, 2, 1}) sum = sum.plusMoved(distance, twiceD);
  Number x[1], y[1], z[1], t[1];
  sum.x.store(x);
  sum.y.store(y);
  sum.z.store(z);
  sum.t.store(t);
  return {Product(x[0]), Product(y[0]), Product(z[0]), Product(t[0])};
}

template <bool kIsPublic = false>
Point baseTimes(const Number& k) {
  const Wiped<Number> scalar = madeOdd(k);
  if (hasLanes()) return baseTimesInLanes(scalar);
  Point sum = Point::neutral();
  for (int window = 0; window < kWindows; ++window) {
    // No doublings are needed, as each window has its own row of multiples, scaled for its place.
    // A direct read makes the address depend on the digit, so kIsPublic must stay false for secret
    // scalars.
    const OddDigit digit = digitAt<kBaseWindowBits>(scalar, window, kWindows);
    const Addend* multiples = baseMultiples(window);
    sum = sum.plus(
        (kIsPublic ? multiples[digit.index] : pickMultiple<kMultiples<kBaseWindowBits>>(multiples, digit.index))
            .negatedIf(digit.negative));
  }
  return sum;
}

// s B - k A, in variable time.
Point baseTimesMinus(const Number& s, const Number& k, Point a) {
  Addend odd[kOddMultiples];
  Field twiceZ[kOddMultiples];
  const Point twice = a.doubled();
  for (int i = 0; i < kOddMultiples; ++i) {
    if (i) a = twice.plus(odd[i - 1], twiceZ[i - 1]);
    odd[i] = a.addend();
    twiceZ[i] = a.z + a.z;
  }
  const SparseDigits digits(k);
  Point sum = Point::neutral();
  for (int i = digits.count; i-- > 0;) {
    // Entry i holds (2 i + 1) A, so the digits 5 and -5 both use index 2, which is 5 A. Positive
    // digits take the negated entry because k A is subtracted. After a digit 0, t is needed only
    // at i = 0, where the addition of s B follows.
    const int digit = digits.digit[i], index = std::abs(digit) / 2;
    sum =
        digit ? sum.doubled().plus(odd[index].negatedIf(limbs::maskIf(digit > 0)), twiceZ[index]) : sum.doubled(i == 0);
  }
  return sum.plus(baseTimes<true>(s));
}

Product squaredTimes(Product x, int count) {
  while (count--) x = x.squared();
  return x;
}

// x^((p - 5) / 8) = x^(2^252 - 3). onesN is x to the power that is written as N one bits.
Product powerForRoot(const Field& x) {
  // ones2 is x^3, ones4 is x^(3 * 4 + 3) = x^15, ones5 is x^31. At the end 250 one bits are
  // shifted by two and 1 is added: 4 (2^250 - 1) + 1 = 2^252 - 3.
  const Product ones2 = x.squared() * x, ones4 = squaredTimes(ones2, 2) * ones2, ones5 = ones4.squared() * x;
  const Product ones10 = squaredTimes(ones5, 5) * ones5, ones20 = squaredTimes(ones10, 10) * ones10;
  const Product ones25 = squaredTimes(ones20, 5) * ones5, ones50 = squaredTimes(ones25, 25) * ones25;
  const Product ones100 = squaredTimes(ones50, 50) * ones50, ones200 = squaredTimes(ones100, 100) * ones100;
  return squaredTimes(squaredTimes(ones200, 50) * ones50, 2) * x;
}

bool isBelow(Number a, const Number& b) { return subtractFrom(a, b); }

// RFC 8032, 5.1.3. Also refuses the eight points of small order, for which one signature can fit all messages.
bool decodePublicKey(const Number& encoded, Point& point) {
  if (!isBelow(withoutTopBit(encoded), Field::kPrime)) return false;
  const Product y(withoutTopBit(encoded)), yy = y.squared();
  const Field u = yy - Field::one(), v = yy * kD + Field::one();
  // The curve gives x^2 = u / v. With this x and u not 0, v x^2 is u times (u v)^((p - 1) / 4), a
  // fourth root of 1. If that is 1, x is right; if it is -1, the root of -1 as a factor corrects
  // x; otherwise no point has this y.
  Product x = u * powerForRoot(u * v);
  const Field vxx = v * x.squared();
  if (!(vxx - u).maskIfZero()) {
    if (!(vxx + u).maskIfZero()) return false;
    x = x * kRootOfMinusOne;
  }
  // The top bit asks for an odd or even x. x = 0 can't be made odd, but it occurs just for y = 1
  // and y = -1, which the last line refuses.
  if ((x.value()[0] & 1) != encoded[3] >> 63) x = Product((-x).value());
  point = Point::from(x, y);
  // Three doublings make 8 times the point, which is the neutral one, with x = 0, for each point
  // of small order.
  return !point.doubled().doubled().doubled().x.maskIfZero();
}

using Digest = Wiped<FixedNumber<8>>;
struct Piece {
  const void* bytes;
  size_t size;
};

Digest sha512(std::initializer_list<Piece> pieces) {
  _qxSha2 hash(512);
  for (const Piece& piece : pieces) hash.AddData(piece.bytes, piece.size);
  Digest digest;
  hash.FinalDigest(reinterpret_cast<uint8_t*>(digest.limb));
  return digest;
}

Scalar challenge(const uint8_t* r, const uint8_t* publicKey, const void* message, size_t messageLen) {
  return Scalar::fromWide(sha512({{r, kSize}, {publicKey, kSize}, {message, messageLen}}).limb);
}

}  // namespace

// The table of the Edwards form is four times faster than the ladder; u = (1 + y) / (1 - y) leads back.
void x25519PublicKey(const uint8_t privateKey[32], uint8_t publicKey[32]) {
  // The divisor z - y is 0 just for the neutral point, which a clamped key can't reach: it is 8 m
  // with m below 2^252, and L is greater than that.
  const Point point = baseTimes(Wiped<Number>(clamped(privateKey)));
  store(publicKey, ((point.z + point.y) * (point.z - point.y).inverse()).value());
}

// The Montgomery ladder of RFC 7748, 5: the coordinate x / z of k times the point with the coordinate u.
static Product ladder(const Number& k, const Product& u) {
  constexpr uint32_t kA24 = 121665;
  if (hasLanes()) {
    Wiped<Number> x, z;
    LadderLanes::run(k, u.value(), kScalarBits, x, z);
    return Field(x) * Field(z).inverse();
  }
  // The two points always differ by the one with coordinate u, which is what lets the addition
  // work without y. (1 : 0) is the neutral point.
  Product x2 = Product::one(), z2 = Product::zero(), x3 = u, z3 = Product::one();
  Limb lastBit = 0;
  for (int i = kScalarBits; i-- > 0;) {
    // The sum is the same whichever point comes first: only the one to double has to be chosen.
    const Limb bit = bitsAt(k, i, 1), swap = limbs::maskIf(bit ^ lastBit);
    lastBit = bit;
    const Field a = x2 + z2, b = x2 - z2, c = x3 + z3, d = x3 - z3;
    const Product da = d * a, cb = c * b;
    const Product aa = Field::select(swap, c, a).squared(), bb = Field::select(swap, d, b).squared();
    const Field e = aa - bb, difference2 = (da - cb).squared();
    x3 = (da + cb).squared();
    x2 = aa * bb;
    z2 = e * e.timesPlus(kA24, aa);
    z3 = u * difference2;
  }
  return x2 * z2.inverse();  // the last bit is 0, so nothing is left to swap
}

bool x25519SharedSecret(const uint8_t privateKey[32], const uint8_t peerPublicKey[32], uint8_t secret[32]) {
  const Wiped<Number> k = clamped(privateKey);
  const Wiped<Number> result = ladder(k, Product(withoutTopBit(load(peerPublicKey)))).value();
  store(secret, result);
  // The secret has been written even when it is 0, so the caller must check the result before
  // using it.
  return !limbs::reveal(result.maskIfZero());
}

void ed25519PublicKey(const uint8_t seed[32], uint8_t publicKey[32]) {
  store(publicKey, baseTimes(Wiped<Number>(clamped(sha512({{seed, kSize}}).limb))).encoded());
}

bool ed25519Sign(const void* message, size_t messageLen, const uint8_t privateKey[64], uint8_t signature[64]) {
  if (!message && messageLen) return false;
  const Digest expanded = sha512({{privateKey, kSize}});
  const Wiped<Scalar> key = Scalar::from(Wiped<Number>(clamped(expanded.limb)));
  // The nonce comes from the second half of the hash and the message. No random source is needed,
  // and the same key and message give the same signature again.
  const Wiped<Scalar> nonce = Scalar::fromWide(sha512({{expanded.limb + 4, kSize}, {message, messageLen}}).limb);
  // R waits here until key and message have been read for the last time, so the signature may
  // overlap them in memory.
  uint8_t r[kSize];
  store(r, baseTimes(Wiped<Number>(nonce.value())).encoded());
  // S = challenge * key + nonce modulo L. The public half of privateKey is hashed as given; if it
  // doesn't belong to the seed, the signature won't verify.
  store(signature + kSize, (challenge(r, privateKey + kSize, message, messageLen) * key + nonce).value());
  memcpy(signature, r, kSize);
  return true;
}

bool ed25519Verify(const void* message, size_t messageLen, const uint8_t signature[64], const uint8_t publicKey[32]) {
  const Number s = load(signature + kSize);
  Point key;
  // S + L would fit as well as S, so S has to be below L to keep a signature from having a second
  // form.
  if ((!message && messageLen) || !isBelow(s, kOrder.value) || !decodePublicKey(load(publicKey), key)) return false;
  // For a valid signature s B - k A is R again. Comparing encodings spares decoding R and refuses
  // any other spelling of it.
  const Number r = baseTimesMinus(s, challenge(signature, publicKey, message, messageLen).value(), key).encoded();
  return memcmp(&r, signature, kSize) == 0;
}

}  // namespace tolvane
