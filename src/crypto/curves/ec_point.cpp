/*
 * Converts points between their X9.63 octets and affine coordinates. Loading resets the point,
 * drops a padding octet and branches on the format byte: a compressed point gets its y from findY,
 * which also proves that it is on the curve, while the longer forms are just split into two
 * halves.
 */
#include "crypto/curves/ec_point.h"

#include "core/log/refuse.h"
#include "crypto/curves/ec_curve.h"
#include "crypto/curves/ec_parameters.h"

namespace tolvane {

static constexpr uint8_t kCompressedEven = 2, kCompressedOdd = 3, kUncompressed = 4, kHybridEven = 6, kHybridOdd = 7;

void _qxEccPoint::copyFrom(const _qxEccPoint& other) { *this = other; }

void _qxEccPoint::clear() { *this = _qxEccPoint(); }

bool _qxEccPoint::exportEccPoint(uint32_t size, DataBuffer& out, LogBase& log) const {
  const LogContextExitor context(log, "exportEccPoint");
  if (size && out.appendChar(kUncompressed) && mp_int::appendPaddedBytes(m_x, size, out) &&
      mp_int::appendPaddedBytes(m_y, size, out)) {
    return true;
  }
  return refuse("The ECC point does not fit its curve.", log);
}

// The prime of each curve leaves 3 modulo 4, so the root of a square is its power (p + 1) / 4.
static bool findY(const mp_int& x, bool isOdd, const CurveParameters& curve, mp_int& y) {
  mp_int p, b, square, exponent, check;
  if (!mp_int::loadRadixString(p, curve.p.data(), 16) || !mp_int::loadRadixString(b, curve.b.data(), 16) ||
      mp_int::compare(x, p) >= 0)
    return false;
  // Computes (x * x - 3) * x + b, without the 3 for secp256k1, and raises it to (p + 1) / 4. With
  // p = 7 the exponent is 2: 2 gives 4, and 4 * 4 leaves 2 again, but 3 gives 2, whose square 4 is
  // not 3, so 3 has no root.
  const bool ok = mp_int::sqrMod(x, p, square) == 0 && (curve.isKoblitz || mp_int::subDigit(square, 3, square) == 0) &&
                  mp_int::mulMod(square, x, p, square) == 0 && mp_int::add(square, b, square) == 0 &&
                  mp_int::mod(square, p, square) == 0 && mp_int::addDigit(p, 1, exponent) == 0 &&
                  mp_int::divPow2(exponent, 2, exponent) == 0 && mp_int::exptModPublic(square, exponent, p, y) == 0 &&
                  mp_int::sqrMod(y, p, check) == 0;
  // p is odd, so y and p - y differ in parity and one of them matches the format byte.
  return ok && mp_int::compare(check, square) == 0 && (y.isOdd() == isOdd || mp_int::sub(p, y, y) == 0);
}

bool _qxEccPoint::loadEccPoint(const DataBuffer& encoded, const _qxEccCurve& curve, LogBase& log) {
  const LogContextExitor context(log, "loadEccPoint");
  clear();
  std::string_view bytes = encoded.view();
  if (bytes.empty()) {
    if (encoded.getData()) log.LogError("dbX963 is empty.");
    return false;
  }
  // A whole encoding has an odd length, 65 for P-256, so an even one that starts with 0 carries an
  // extra octet.
  if (bytes.size() % 2 == 0 && bytes[0] == 0) bytes.remove_prefix(1);  // the first octet of a BIT STRING
  const uint8_t format = uint8_t(bytes[0]);
  if ((format == kCompressedEven || format == kCompressedOdd) && curve.m_parameters &&
      bytes.size() == 1 + curve.m_size) {
    m_z = mp_int(1);
    return (mp_int::loadUnsignedBytes(m_x, &bytes[1], curve.m_size) &&
            findY(m_x, format == kCompressedOdd, *curve.m_parameters, m_y)) ||
           refuse("The compressed ECC point is not on the curve.", log);
  }
  // The division drops the format byte: 65 / 2 is 32.
  const size_t size = bytes.size() / 2;
  const bool isOdd = bytes.size() % 2,
             isKnown = format == kUncompressed || format == kHybridEven || format == kHybridOdd;
  if (isOdd && !isKnown) log.LogError("First byte of ECC point is invalid.");
  if (!isOdd || !isKnown || size == 0) {
    log.LogDataHexDb("eccPoint", encoded);
    return refuse("Invalid ANSI X9.63 ECC point.", log);
  }
  m_format = format;
  m_z = mp_int(1);
  return mp_int::loadUnsignedBytes(m_x, &bytes[1], size) && mp_int::loadUnsignedBytes(m_y, &bytes[1 + size], size);
}

}  // namespace tolvane
