/*
 * Does the arithmetic of ECDSA and ECDH, with one Engine per curve behind the common interface
 * EcEngine. Numbers arrive in the wide EcNumber, are cut to the limbs of the curve and go through
 * Jacobian coordinates, which put off the costly division to the end. Secret scalars are made odd
 * and split into signed odd digits, so that no digit stands for infinity, which the additions
 * can't take. When signing, signatureR runs first and may change the nonce; signatureS needs the
 * changed one.
 */
#include "crypto/curves/ec_engine.h"

#include <cstdlib>

#include "crypto/curves/field521.h"
#include "crypto/curves/residue.h"
#include "crypto/curves/residue_lanes.h"
#include "crypto/curves/scalar_digits.h"

namespace tolvane {
namespace {

template <class Field>
struct alignas(16) AffinePoint {
  AffinePoint negatedIf(Limb mask) const { return {x, Field::select(mask, -y, y)}; }
  Field x, y;
};

// Stands for (x / z^2, y / z^3); z is 0 at infinity.
template <class Field, bool kIsKoblitz>
struct alignas(16) JacobianPoint {
  using Affine = AffinePoint<Field>;

  static JacobianPoint from(const Affine& point) { return {point.x, point.y, Field::one()}; }
  Affine toAffine(const Field& zInverse) const {
    const Field square = zInverse.squared();
    return {x * square, y * (square * zInverse)};
  }
  JacobianPoint negatedIf(Limb mask) const { return {x, Field::select(mask, -y, y), z}; }

  [[gnu::noinline, gnu::flatten]] JacobianPoint doubled() const {
    // slope is 3 x^2 + a z^4 and xyy4 is 4 x y^2. yy4 is 4 y^2, so half its square is the 8 y^4
    // that the formula subtracts.
    const Field y2 = y.twice(), yy4 = y2.squared(), third = thirdOfSlope();
    const Field slope = third.twice() + third, xyy4 = x * yy4;
    const Field newX = slope.squared() - xyy4.twice();
    return {newX, slope * (xyy4 - newX) - yy4.squared().halved(), y2 * z};
  }

  // In additions neither point may be at infinity.
  [[gnu::noinline]] JacobianPoint plus(const JacobianPoint& other) const {
    // Each point is scaled by the other's z^2 and z^3, which brings both to z1 z2. A point at
    // infinity would make that 0 and lose the other point.
    const Field zz = z.squared(), otherZz = other.z.squared();
    const Field zzz = zz * z, otherZzz = otherZz * other.z;
    return plusScaled(x * otherZz, y * otherZzz, other.x * zz, other.y * zzz, z * other.z);
  }
  [[gnu::noinline, gnu::flatten]] JacobianPoint plus(const Affine& other) const {
    const Field zz = z.squared(), otherYz = other.y * z;
    return plusScaled(x, y, other.x * zz, otherYz * zz, z);
  }

  // The sum with another point and the difference, without y. Both have the same z: that of this point times this one.
  struct Neighbours {
    Field sumX, differenceX, z;
  };
  [[gnu::noinline, gnu::flatten]] Neighbours neighbours(const Affine& other) const {
    // Negating the other point turns y2 - y1 into -(y2 + y1) and leaves dx as it is, so sum and
    // difference share all but one square.
    const Field zz = z.squared(), otherY = other.y * zz * z, dx = other.x * zz - x, dx2 = dx.squared();
    const Field common = dx2 * dx + (x * dx2).twice();
    return {(otherY - y).squared() - common, (otherY + y).squared() - common, dx};
  }

  Field x, y, z;

 private:
  // (3 x^2 + a z^4) / 3
  [[gnu::always_inline]] Field thirdOfSlope() const {
    // a is 0 on the Koblitz curve and -3 on the others, where 3 x^2 - 3 z^4 splits into 3 (x -
    // z^2)(x + z^2).
    if constexpr (kIsKoblitz) return x.squared();
    const Field zz = z.squared();
    return (x - zz) * (x + zz);
  }

  // The sum of this point, (x1, y1), and another, both brought to the same z. Opposite points give z = 0 by themselves.
  [[gnu::always_inline]] JacobianPoint plusScaled(const Field& x1, const Field& y1, const Field& x2, const Field& y2,
                                                  const Field& commonZ) const {
    const Field dx = x2 - x1, dy = y2 - y1;
    // Equal points meet only in the last step of a multiplication, and only for a handful of scalars next to n.
    if (limbs::reveal(dx.maskIfZero() & dy.maskIfZero())) return doubled();
    const Field dx2 = dx.squared(), dy2 = dy.squared();
    const Field dx3 = dx2 * dx, scaledX = x1 * dx2, scaledY = y1 * dx3;
    const Field newX = dy2 - dx3 - scaledX.twice();
    return {newX, dy * (scaledX - newX) - scaledY, commonZ * dx};
  }
};

// Eight points, with the additions of JacobianPoint. No point may be added to itself.
template <class Field>
struct JacobianLanes {
  [[gnu::noinline]] TOLVANE_LANES JacobianLanes plus(const Field& otherX, const Field& otherY) const {
    const Field zz = z * z;
    return plusScaled(x, y, otherX * zz, otherY * z * zz, z);
  }
  [[gnu::noinline]] TOLVANE_LANES JacobianLanes plus(const JacobianLanes& other) const {
    const Field zz = z * z, otherZz = other.z * other.z;
    return plusScaled(x * otherZz, y * other.z * otherZz, other.x * zz, other.y * z * zz, z * other.z);
  }
  TOLVANE_LANES JacobianLanes moved(int distance) const {
    return {x.moved(distance), y.moved(distance), z.moved(distance)};
  }
  TOLVANE_LANES void replaceIf(__mmask8 lanes, const JacobianLanes& other) {
    x.replaceIf(lanes, other.x);
    y.replaceIf(lanes, other.y);
    z.replaceIf(lanes, other.z);
  }
  Field x, y, z;

 private:
  TOLVANE_LANES static JacobianLanes plusScaled(const Field& x1, const Field& y1, const Field& x2, const Field& y2,
                                                const Field& commonZ) {
    // Equal points would give dx = 0 and so z = 0 instead of the double; unlike JacobianPoint,
    // nothing here tests for them.
    const Field dx = (x2 - x1).lifted(), dy = (y2 - y1).lifted();
    const Field dx2 = dx * dx, dx3 = dx2 * dx, scaledX = x1 * dx2;
    const Field newX = (dy * dy - dx3 - scaledX - scaledX).reduced();
    return {newX, (dy * (scaledX - newX).lifted() - y1 * dx3).reduced(), commonZ * dx};
  }
};

template <const CurveParameters& kCurve>
class Engine final : public EcEngine {
  // Limbs of 8 bytes, rounded up: the 66 bytes of secp521r1 need (66 + 7) / 8 = 9.
  static constexpr int N = (kCurve.size + 7) / 8;
  static constexpr FixedModulus<N> kPrime{kCurve.p}, kOrder{kCurve.n};
  static constexpr int kWindows = windowsFor<kBaseWindowBits>(kOrder.bits);
  using Number = FixedNumber<N>;
  using Field = std::conditional_t<kPrime.bits == 521, Field521, Residue<kPrime>>;
  using Scalar = Residue<kOrder>;
  using Affine = AffinePoint<Field>;
  using Point = JacobianPoint<Field, kCurve.isKoblitz>;

 public:
  constexpr Engine() : EcEngine(kCurve.n, kOrder.bits) {}

  bool isOnCurve(const EcCoordinates& point) const override {
    // The formulas for adding and doubling don't use b, so multiply can't notice a point off the
    // curve; a foreign one has to pass this test first. Coordinates from p upward are refused, not
    // reduced.
    if (!isBelowPrime(point.x) || !isBelowPrime(point.y)) return false;
    static constexpr Number b = Number::fromHex(kCurve.b);
    const auto [x, y] = enter(point);
    const Field ax = kCurve.isKoblitz ? Field::zero() : -(x.twice() + x);
    return (x.squared() * x + ax + Field::from(b) - y.squared()).maskIfZero();
  }

  // Expects k from 1 to n - 1: 0 leads to infinity, which has no x and y to return.
  EcCoordinates multiplyBase(const EcNumber& k) const override { return leave(baseTimes(narrow(k))); }

  EcCoordinates multiply(const EcNumber& k, const EcCoordinates& point) const override {
    constexpr int kCount = kMultiples<kPointWindowBits>, kPointWindows = windowsFor<kPointWindowBits>(kOrder.bits);
    Point multiples[kCount];
    multiples[0] = Point::from(enter(point));
    const Point twice = multiples[0].doubled();
    // multiples[i] is 2 i + 1 times the point. The digits are odd, so even multiples aren't
    // needed.
    for (int i = 1; i < kCount; ++i) multiples[i] = multiples[i - 1].plus(twice);
    const OddScalar scalar(narrow(k));
    const auto multipleFor = [&](int window) {
      const OddDigit digit = digitAt<kPointWindowBits>(scalar.k, window, kPointWindows);
      return pickMultiple<kCount>(multiples, digit.index).negatedIf(digit.negative ^ scalar.negative);
    };
    // Starts with the highest window because infinity can't be added to. Five doublings then move
    // the sum up by one window of five bits before the next multiple joins.
    Point sum = multipleFor(kPointWindows - 1);
    for (int window = kPointWindows - 2; window >= 0; --window) {
      static_assert(kPointWindowBits == 5);
      sum = sum.doubled().doubled().doubled().doubled().doubled().plus(multipleFor(window));
    }
    return leave(sum);
  }

  // On most curves every second r needs a sign byte. Then k + 1, k - 1, k + 2 and k - 2 are tried, which share the
  // multiplication and the division with k. Which of them it is tells nothing about the nonce: it follows from the
  // points alone, and whoever has the signature can compute these. Next to 0 and n all of them give r = 0.
  EcNumber signatureR(EcNumber& k) const override {
    const Point point = baseTimes(narrow(k));
    if constexpr (kCurve.isKoblitz) return publicR(point.x, point.z.inverse());
    static const Affine once = toAffine(basePoint()), twice = toAffine(basePoint().doubled());
    const auto near = point.neighbours(once), far = point.neighbours(twice);
    const Field inverse = (point.z * near.z * far.z).inverse();
    // One inversion serves three denominators. The full z of a neighbour is point.z * near.z or
    // point.z * far.z, so inverse * far.z is 1 / (point.z * near.z), and a further factor near.z
    // leaves 1 / point.z.
    const Field ofNear = inverse * far.z, ofFar = inverse * near.z, ofPoint = ofNear * near.z;
    const Field* const x[] = {&point.x, &near.sumX, &near.differenceX, &far.sumX, &far.differenceX};
    const Field* const zInverse[] = {&ofPoint, &ofNear, &ofNear, &ofFar, &ofFar};
    EcNumber r;
    size_t i = 0;
    while (needsSignByte(r = publicR(*x[i], *zInverse[i])) && i + 1 < std::size(x)) ++i;
    // For i = 0 to 4 the distance is 0, 1, 1, 2, 2: odd i means k + 1 or k + 2, even i means k, k
    // - 1 or k - 2. k changes in place because s has to be made with the nonce that belongs to r.
    // If all five need a sign byte, the last one is used.
    const EcNumber distance{{(i + 1) / 2}};
    i % 2 ? addTo(k, distance) : subtractFrom(k, distance);
    return r;
  }

  EcNumber signatureS(const EcNumber& k, const EcNumber& r, const EcNumber& d, const EcNumber& e) const override {
    // s = (r d + e) / k modulo n, with k as signatureR left it.
    const Wiped<Scalar> nonce = Scalar::from(k.limb), inverse = nonce.inverse(), key = Scalar::from(d.limb);
    const Wiped<Scalar> sum = Scalar::from(r.limb) * key + Scalar::from(e.limb);
    return widen(sum * inverse);
  }

  bool verify(const EcNumber& r, const EcNumber& s, const EcNumber& e, const EcCoordinates& key) const override {
    // Expects r and s from 1 to n - 1: s needs an inverse, and publicTimes can't start from a
    // scalar of 0.
    const Scalar w = Scalar::from(s.limb).inverse();
    const Point ofKey = publicTimes((Scalar::from(r.limb) * w).value(), enter(key));
    const Point ofBase = baseTimes<true>((Scalar::from(e.limb) * w).value());
    // When e is 0 modulo n, ofBase is infinity, which plus can't take; the sum is then ofKey
    // alone.
    const Point sum = ofBase.z.maskIfZero() ? ofKey : ofKey.plus(ofBase);
    if (sum.z.maskIfZero()) return false;
    // x modulo n has to be r. Trying r and r + n saves the division by z.
    const Field zz = sum.z.squared();
    // On these curves n is slightly smaller than p, so r + n is a second candidate just when r is
    // below p - n.
    for (EcNumber x = r; isBelowPrime(x); addTo(x, order)) {
      if ((Field::from(x.limb) * zz - sum.x).maskIfZero()) return true;
    }
    return false;
  }

 private:
  static Number narrow(const EcNumber& number) { return Number::from(number.limb); }
  static EcNumber widen(const auto& residue) {
    // Starts at zero, so that limbs beyond the curve's own size hold 0 when isBelowPrime or
    // needsSignByte read the whole number.
    EcNumber number{};
    residue.store(number.limb);
    return number;
  }
  static bool isBelowPrime(EcNumber number) {
    static constexpr EcNumber p = EcNumber::fromHex(kCurve.p);
    return subtractFrom(number, p);
  }
  static Affine enter(const EcCoordinates& point) { return {Field::from(point.x.limb), Field::from(point.y.limb)}; }
  static Affine toAffine(const Point& point) { return point.toAffine(point.z.inverse()); }
  static EcCoordinates leave(const Point& point) {
    const Wiped<Affine> affine = toAffine(point);
    return {widen(affine.x), widen(affine.y)};
  }
  static EcNumber publicR(const Field& x, const Field& zInverse) {
    const EcNumber r = widen(Scalar::from((x * zInverse.squared()).value()));
    limbs::publish(r.limb, std::size(r.limb));
    return r;
  }

  static Point basePoint() { return Point::from(enter({EcNumber::fromHex(kCurve.gx), EcNumber::fromHex(kCurve.gy)})); }
  static const Affine* baseMultiples(int window) {
    static const auto* const table = new auto(baseTable<kBaseWindowBits, Affine>(basePoint(), kWindows));
    return table->data() + window * kMultiples<kBaseWindowBits>;
  }

  // An even k is replaced by n - k, which gives the opposite point.
  struct OddScalar {
    // n is odd, so n - k is odd for an even k: 6 becomes n - 6 with negative all ones, while 7
    // stays and negative is 0. The subtraction runs in both cases, and select chooses without a
    // branch.
    explicit OddScalar(const Number& scalar) : negative(~limbs::maskIf(scalar[0] & 1)) {
      Wiped<Number> opposite;
      subtractNumbers<N>(opposite, kOrder.value, scalar);
      k = Number::select(negative, opposite, scalar);
    }
    Wiped<Number> k;
    Limb negative;
  };

  static constexpr bool kHasLanes = kPrime.bits <= 384;

  // Each lane sums up every eighth window. Then the lanes are added in pairs, and in pairs of pairs. Until there the
  // sums are different numbers, and too small to be equal modulo n.
  [[gnu::noinline]] TOLVANE_LANES static Point baseTimesInLanes(const OddScalar& scalar) {
    using Lanes = ResidueLanes<kPrime>;
    using Table = LaneTable<Lanes, 2>;
    static const Table* const table =
        new Table(baseTable<kLaneWindowBits, Affine>(basePoint(), windowsFor<kLaneWindowBits>(kOrder.bits)),
                  [](const Affine& multiple, int number) { return (number ? multiple.y : multiple.x).value(); });
    JacobianLanes<Lanes> sum;
    for (int round = 0; round < table->rounds(); ++round) {
      typename Table::Entry multiple;
      // Cut to eight bits, scalar.negative is FF or 00 and flips the sign of all lanes or of none.
      const __mmask8 negative = table->pick(round, scalar.k, multiple) ^ __mmask8(scalar.negative);
      auto& [x, y] = multiple.coordinate;
      y.negateIf(negative);
      // The first round sets the sums, as they can't start at infinity. In later rounds a lane
      // without a window keeps its sum.
      if (round == 0) {
        sum = {x, y, Lanes::one()};
      } else {
        sum.replaceIf(table->lanesOf(round), sum.plus(x, y));
      }
    }
    sum = sum.plus(sum.moved(4));
    sum = sum.plus(sum.moved(2));
    // Two folds leave two partial sums in the first two lanes. These can be equal points, so the
    // last addition goes to Point, which tests for that.
    Number x[2], y[2], z[2];
    sum.x.store(x);
    sum.y.store(y);
    sum.z.store(z);
    return Point{Field::from(x[0]), Field::from(y[0]), Field::from(z[0])}.plus(
        Point{Field::from(x[1]), Field::from(y[1]), Field::from(z[1])});
  }

  template <bool kIsPublic = false>
  static Point baseTimes(const Wiped<Number>& k) {
    const OddScalar scalar(k);
    if constexpr (kHasLanes) {
      if (hasLanes()) return baseTimesInLanes(scalar);
    }
    const auto multipleFor = [&](int window) {
      const OddDigit digit = digitAt<kBaseWindowBits>(scalar.k, window, kWindows);
      const Affine* multiples = baseMultiples(window);
      return (kIsPublic ? multiples[digit.index] : pickMultiple<kMultiples<kBaseWindowBits>>(multiples, digit.index))
          .negatedIf(digit.negative ^ scalar.negative);
    };
    Point sum = Point::from(multipleFor(0));
    // Each window has its own row of multiples, already scaled for its place, so the sum needs
    // additions but no doublings.
    for (int window = 1; window < kWindows; ++window) sum = sum.plus(multipleFor(window));
    return sum;
  }

  // Takes variable time, so k must be public. It must not be 0 either, as the sum starts from the
  // highest digit instead of infinity.
  static Point publicTimes(const Number& k, const Affine& base) {
    Point odd[kOddMultiples];
    odd[0] = Point::from(base);
    const Point twice = odd[0].doubled();
    for (int i = 1; i < kOddMultiples; ++i) odd[i] = odd[i - 1].plus(twice);
    const SparseDigits digits(k);
    Point sum = odd[digits.digit[digits.count - 1] / 2];  // the highest digit is positive
    for (int i = digits.count - 1; i-- > 0;) {
      // A digit -3 gives index 1, which holds 3 times the base, and negates it. A digit 0 costs
      // just the doubling.
      const int digit = digits.digit[i];
      sum = digit ? sum.doubled().plus(odd[std::abs(digit) / 2].negatedIf(limbs::maskIf(digit < 0))) : sum.doubled();
    }
    return sum;
  }
};

template <const CurveParameters& kCurve>
constexpr Engine<kCurve> kEngine;

}  // namespace

// Integers in DER are signed, so a number that fills its top byte needs a 0 byte in front: 7F has
// 7 bits and needs none, 80 has 8 bits and does.
bool needsSignByte(const EcNumber& number) { return limbs::bitLength(number.limb, std::size(number.limb)) % 8 == 0; }

const EcEngine& EcEngine::of(const CurveParameters& curve) {
  // Curves are told apart by address, so a copy of a parameter set doesn't match. Whatever isn't
  // one of these four gets the engine of secp256k1.
  if (&curve == &kSecp192r1) return kEngine<kSecp192r1>;
  if (&curve == &kSecp256r1) return kEngine<kSecp256r1>;
  if (&curve == &kSecp384r1) return kEngine<kSecp384r1>;
  if (&curve == &kSecp521r1) return kEngine<kSecp521r1>;
  return kEngine<kSecp256k1>;
}

}  // namespace tolvane
