// New elliptic-curve keys, ECDSA and ECDH.
#include "crypto/curves/ecc_key.h"

#include <new>

#include "core/log/refuse.h"
#include "crypto/curves/ec_engine.h"
#include "crypto/dsa/signature_pair.h"
#include "crypto/random/prng.h"
#include "crypto/secret.h"
#include "text/decode_key.h"

namespace tolvane {
namespace {

using Secret = Wiped<EcNumber>;
constexpr size_t kLimbs = std::size(EcNumber{}.limb);
constexpr size_t kKoblitzHashSize = 32;
constexpr int kMaxAttempts = 200;  // at worst every second one fails: only a broken generator gets here

// Throws when memory runs out, so callers can use the result inside an expression without a test.
mp_int toMpInt(const EcNumber& number) {
  mp_int result;
  if (!result.setLimbs(number.limb, kLimbs)) throw std::bad_alloc();
  return result;
}

// For a number that is known to fit.
EcNumber toNumber(const mp_int& value) {
  EcNumber number{};
  value.toLimbs(number.limb, kLimbs);
  return number;
}

// True from 1 to n - 1. Both masks are joined with & before reveal, so only the final verdict
// becomes known, not which of the two tests a secret number failed.
bool isScalar(const EcEngine& engine, const EcNumber& k) {
  return limbs::reveal(limbs::maskIfBelow(k.limb, engine.order.limb, kLimbs) & ~k.maskIfZero());
}

const EcEngine* engineOf(const _qxEccCurve& curve, LogBase& log) {
  if (curve.m_parameters) return &EcEngine::of(*curve.m_parameters);
  log.LogError("The ECC key is empty.");
  return nullptr;
}

// A number outside 1 to n - 1 is replaced by its remainder, which belongs to the same public point
// because n times the base point is the point at infinity. So n + 5 acts as 5, while a multiple of
// n has no usable remainder and is refused.
bool privateScalar(const EcEngine& engine, const mp_int& k, Secret& out, LogBase& log) {
  if (k.toLimbs(out.limb, kLimbs) && isScalar(engine, out)) return true;
  mp_int reduced;
  if (mp_int::mod(k, toMpInt(engine.order), reduced) == 0 && !reduced.isZero())
    return reduced.toLimbs(out.limb, kLimbs);
  return refuse("The private key is 0 modulo the order of the curve.", log);
}

// Evenly from 1 to n - 1.
bool drawScalar(const EcEngine& engine, _qxPrng& prng, Secret& out, LogBase& log) {
  // Rounded up to whole bytes: an order of 521 bits takes 66.
  const uint32_t size = uint32_t(engine.orderBits + 7) / 8;
  SecretBytes bytes;
  for (int attempt = 0; attempt < kMaxAttempts; ++attempt) {
    bytes.clear();
    if (!prng.genRandom(size, bytes, log) || bytes.getSize() != size) return false;
    // Clears the bits above the order's length, in the first byte because the number is
    // big-endian. For 521 bits the shift is 528 - 521 = 7 and the mask 1. Without it nearly every
    // draw for such an order would be too large.
    bytes.getData()[0] &= uint8_t(0xFF >> (8 * size - engine.orderBits));
    limbs::loadBytes(out.limb, kLimbs, bytes.getData(), size);
    // A draw out of range is thrown away and not reduced, since a remainder would make small
    // numbers more likely than others.
    if (isScalar(engine, out)) return true;
  }
  return false;
}

// A point of another curve would give a private key away piece by piece, and make signatures forgeable.
bool pointOnCurve(const EcEngine& engine, const _qxEccPoint& point, EcCoordinates& out, LogBase& log) {
  if (point.m_x.toLimbs(out.x.limb, kLimbs) && point.m_y.toLimbs(out.y.limb, kLimbs) && engine.isOnCurve(out)) {
    return true;
  }
  return refuse("The public point is not on the curve.", log);
}

// s and n - s are equally valid. Users of secp256k1 want the lower one. On the other curves neither number of a
// signature needs a sign byte in DER, which some readers can't do with. False when another nonce has to be tried.
bool signWithNonce(const CurveParameters& curve, Secret& k, const Secret& d, const EcNumber& e, SignaturePair& out) {
  const EcEngine& engine = EcEngine::of(curve);
  // This may replace k, so it has to run before signatureS, which must get the same nonce that r
  // came from.
  const EcNumber r = engine.signatureR(k);
  if (r.maskIfZero() || (!curve.isKoblitz && needsSignByte(r))) return false;
  EcNumber s = engine.signatureS(k, r, d, e), negated = engine.order;
  // s becomes part of the signature, so the tests below may branch on it.
  limbs::publish(s.limb, kLimbs);
  if (s.maskIfZero()) return false;
  // negated is now n - s. With n = 13 and s = 9 it is 4, which secp256k1 takes as the lower one.
  subtractFrom(negated, s);
  if (curve.isKoblitz ? limbs::compare(negated.limb, s.limb, kLimbs) < 0 : needsSignByte(s)) s = negated;
  // Negating doesn't always help. On P-256 an s of 248 bits needs a sign byte, and n - s then has
  // 256 bits and needs one too.
  if (!curve.isKoblitz && needsSignByte(s)) return false;
  out = {toMpInt(r), toMpInt(s)};
  return true;
}

}  // namespace

_qxEccKey* _qxEccKey::createNew() { return new (std::nothrow) _qxEccKey; }

void _qxEccKey::clear() {
  m_keyType = 0;
  m_curve.clear();
  m_pub.clear();
  mp_int::zero(m_k);
  clearKeyAttributes();
}

bool _qxEccKey::copyFrom(const _qxEccKey& other) {
  if (this == &other) return true;
  m_keyType = other.m_keyType;
  m_curve.copyFrom(other.m_curve);
  m_pub.copyFrom(other.m_pub);
  copyKeyAttributes(other);
  return mp_int::copy(other.m_k, m_k) == 0;
}

void _qxEccKey::getJwkCurveName(StringBuffer& out) const {
  if (m_curve.m_parameters) out.append(m_curve.m_parameters->jwkName);
}

bool _qxEccKey::exportPublicPoint(DataBuffer& out, LogBase& log) const {
  return m_pub.exportEccPoint(m_curve.m_size, out, log);
}

bool _qxEccKey::generateNewKey_ecc(const char* curveName, _qxPrng& prng, LogBase& log) {
  const LogContextExitor context(log, "generateNewKey_ecc");
  // Clearing first means that a failure before m_keyType is set leaves a key that doesn't count as
  // private.
  clear();
  if (!m_curve.loadCurveByName(curveName, log)) return refuse("Failed to load curve by name.", log);
  Secret k;
  if (!drawScalar(*engineOf(m_curve, log), prng, k, log)) return refuse("Failed to generate random private key.", log);
  m_k = toMpInt(k);
  m_keyType = 1;
  return genPubKey(log);
}

bool _qxEccKey::generateNewKey2_ecc(const char* curveName, const char* encodedK, const char* encoding, LogBase& log) {
  const LogContextExitor context(log, "generateNewKey2_ecc");
  clear();
  if (!m_curve.loadCurveByName(curveName, log)) return false;
  SecretBytes k;
  // The decoded number may be longer than the order; genPubKey reduces it.
  if (!decodeKey(encodedK, encoding, k, log) || !mp_int::loadUnsignedBytes(m_k, k.getData(), k.getSize())) {
    return refuse("Failed to decode K.", log);
  }
  m_keyType = 1;
  return genPubKey(log);
}

// Leaves m_keyType alone: setting it is up to the caller.
bool _qxEccKey::genPubKey(LogBase& log) {
  const LogContextExitor context(log, "genPubKey");
  const EcEngine* engine = engineOf(m_curve, log);
  Secret k;
  if (!engine || !privateScalar(*engine, m_k, k, log)) return false;
  const EcCoordinates point = engine->multiplyBase(k);
  // Stores the scalar that was really used, so that a number which had to be reduced is kept and
  // exported in its reduced form.
  m_k = toMpInt(k);
  m_pub.m_x = toMpInt(point.x);
  m_pub.m_y = toMpInt(point.y);
  m_pub.m_z = mp_int(1);
  return true;
}

// Draws a fresh nonce for each attempt until signWithNonce accepts one. A nonce must never serve
// two different hashes, because the two signatures together would reveal the private key.
bool _qxEccKey::eccSignHash(const void* hash, size_t hashLen, _qxPrng& prng, bool asn, DataBuffer& out,
                            LogBase& log) const {
  const LogContextExitor context(log, "eccSignHash");
  out.clear();
  if (log.m_verboseLogging) {
    log.LogDataLong("bAsn", asn);
    log.LogDataInt64("inlen", int64_t(hashLen));
  }
  const CurveParameters* curve = m_curve.m_parameters;
  if (curve && curve->isKoblitz && hashLen != kKoblitzHashSize) return refuse("secp256k1 must use SHA256", log);
  if (!curve || !isPrivate()) return refuse("Must be a private key.", log);
  const EcEngine& engine = EcEngine::of(*curve);
  mp_int e;
  // Only as many leading bits as the order has are used: of a 64-byte hash on P-256, the first 32
  // bytes. This also keeps e small enough for toNumber.
  if (!hash || !hashLen || !leftmostBits(hash, hashLen, engine.orderBits, e)) return refuse("Failed to get e", log);
  Secret d, k;
  if (!privateScalar(engine, m_k, d, log)) return false;

  SignaturePair signature;
  // A failing generator ends the loop at once and shares the refusal below with running out of
  // attempts.
  for (int attempt = 0; attempt < kMaxAttempts && drawScalar(engine, prng, k, log); ++attempt) {
    if (!signWithNonce(*curve, k, d, toNumber(e), signature)) continue;
    if (!asn) return signature.writeRaw(curve->size, out);
    if (!signature.writeDer(out)) return refuse("Failed to encode final ASN.1", log);
    if (log.m_verboseLogging) log.LogDataUint32("eccAsnSigLen", out.getSize());
    return true;
  }
  return refuse("Failed to generate random nonce.", log);
}

bool _qxEccKey::unpackDsaSig(const void* sig, size_t sigLen, mp_int& r, mp_int& s, LogBase& log) {
  if (log.m_verboseLogging) log.LogDataInt64("siglen", int64_t(sigLen));
  const std::string_view bytes(static_cast<const char*>(sig), sigLen);
  // The length alone selects the form. Raw signatures are two numbers of equal length, such as 2 *
  // 32 = 64 or 2 * 66 = 132 bytes; other lengths are read as DER.
  const bool isRaw = sigLen == 48 || sigLen == 64 || sigLen == 96 || sigLen == 128 || sigLen == 132;
  SignaturePair signature;
  if (!(isRaw ? signature.readRaw(bytes) : signature.readDer(bytes, log))) return false;
  // Assigned only after a complete read, so a failure leaves the caller's numbers as they were.
  r = std::move(signature.r);
  s = std::move(signature.s);
  return true;
}

bool _qxEccKey::eccVerifyHash(const void* sig, size_t sigLen, const void* hash, size_t hashLen, bool& valid,
                              LogBase& log) const {
  const LogContextExitor context(log, "eccVerifyHash");
  valid = false;
  if (!sig || !sigLen || !hash || !hashLen) return refuse("null inputs.", log);
  const EcEngine* engine = engineOf(m_curve, log);
  if (!engine) return false;
  const bool isKoblitz = m_curve.m_parameters->isKoblitz;
  SignaturePair signature;
  if (!unpackDsaSig(sig, sigLen, signature.r, signature.s, log))
    return refuse("Failed to unpack ASN.1 DSA/ECC signature.", log);
  // A number out of range is a failed call on most curves, but on secp256k1 the call succeeds with
  // valid left false. A public point that is not on the curve also ends that way, on every curve.
  const bool isInRange = signature.isInRange(toMpInt(engine->order));
  if (!isInRange && !isKoblitz)
    return refuse("r and s must lie between 0 and the order of the curve.", "EccVerifyError", 1, log);
  mp_int e;
  if (!leftmostBits(hash, hashLen, engine->orderBits, e)) return false;
  EcCoordinates point;
  // The order matters: the range test comes before toNumber, which doesn't report a number that is
  // too long, and verify expects scalars in range and a point on the curve.
  valid = isInRange && pointOnCurve(*engine, m_pub, point, log) &&
          engine->verify(toNumber(signature.r), toNumber(signature.s), toNumber(e), point);
  if (isKoblitz) log.LogDataLong("sigValid", valid);
  return true;
}

bool _qxEccKey::sharedSecret(const _qxEccKey& peer, DataBuffer& out, LogBase& log) const {
  const LogContextExitor context(log, "sharedSecret");
  out.clear();
  if (!isPrivate()) return refuse("Must be a private key.", log);
  // Curves are told apart by the address of their parameters. Two keys without a curve count as
  // equal here and are stopped by engineOf below.
  if (m_curve.m_parameters != peer.m_curve.m_parameters) {
    log.LogError("ECC curves are different");
    log.LogDataSb("privKeyCurve", m_curve.m_name);
    log.LogDataSb("pubKeyCurve", peer.m_curve.m_name);
    return false;
  }
  const EcEngine* engine = engineOf(m_curve, log);
  Secret k;
  EcCoordinates point;
  if (!engine || !privateScalar(*engine, m_k, k, log) || !pointOnCurve(*engine, peer.m_pub, point, log)) return false;
  // Wiped as a whole, since y is as secret as x.
  const Wiped<EcCoordinates> product = engine->multiply(k, point);
  uint8_t* secret = out.getAppendPtr(m_curve.m_size);
  if (!secret) return false;
  // Keeps leading zeros, so on P-256 the result has 32 bytes even when x is smaller. Both sides
  // have to feed the same bytes into whatever derives keys from it.
  limbs::storeBytes(secret, m_curve.m_size, product.x.limb, kLimbs);
  return out.addToSize(m_curve.m_size);
}

}  // namespace tolvane
