// The arithmetic of one named curve, on numbers of fixed length. Keys and signatures are in crypto/curves/ecc_key.h.
// Any thread may call an engine. All but isOnCurve and verify run in constant time.
#pragma once
#include "crypto/curves/ec_parameters.h"
#include "crypto/curves/fixed_number.h"

namespace tolvane {

using EcNumber = FixedNumber<9>;  // room for the longest curve; the limbs that a curve doesn't need are 0
struct EcCoordinates {
  EcNumber x, y;
};

bool needsSignByte(const EcNumber& number);  // in DER; for public numbers

// Scalars (k, d, r, s) lie from 1 to n - 1, and points on the curve. No product is then the point at infinity.
// e is the hash as a number that has no more bits than n.
class EcEngine {
 public:
  static const EcEngine& of(const CurveParameters& curve);

  virtual bool isOnCurve(const EcCoordinates& point) const = 0;  // for any two numbers
  virtual EcCoordinates multiplyBase(const EcNumber& k) const = 0;
  virtual EcCoordinates multiply(const EcNumber& k, const EcCoordinates& point) const = 0;

  // The halves of an ECDSA signature with the nonce k. Either can come out as 0. Where r would need a sign byte, k is
  // replaced by a nonce beside it, if that helps; only secp256k1 has no need of this.
  virtual EcNumber signatureR(EcNumber& k) const = 0;
  virtual EcNumber signatureS(const EcNumber& k, const EcNumber& r, const EcNumber& d, const EcNumber& e) const = 0;
  virtual bool verify(const EcNumber& r, const EcNumber& s, const EcNumber& e, const EcCoordinates& key) const = 0;

  const EcNumber order;  // n
  const size_t orderBits;

 protected:
  constexpr EcEngine(std::string_view n, size_t bits) : order(EcNumber::fromHex(n)), orderBits(bits) {}
  ~EcEngine() = default;
};

}  // namespace tolvane
