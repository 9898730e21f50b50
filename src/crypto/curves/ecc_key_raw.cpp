// Elliptic-curve keys as bare numbers and points, and as SSH sends them.
#include "core/log/refuse.h"
#include "crypto/curves/ec_parameters.h"
#include "crypto/curves/ecc_key.h"
#include "crypto/keys/ssh_wire.h"

namespace tolvane {

// Bare bytes tell their curve by the size of a coordinate alone.
static const char* nistCurveOfSize(size_t size) {
  for (const CurveParameters* curve : {&kSecp256r1, &kSecp384r1, &kSecp521r1}) {
    // The sizes are 32, 48 and 66 bytes, all different, so a match is unambiguous; secp256k1 also
    // has 32 and could not be told apart here.
    if (curve->size == size) return curve->name;
  }
  return nullptr;
}

bool _qxEccKey::loadEccPrivateRaw(const DataBuffer& k, bool secp256k1, LogBase& log) {
  const LogContextExitor context(log, "loadEccPrivateRaw");
  clear();
  // secp256k1 and P-256 both have 32 bytes, so the flag decides between them. With another size it
  // has no effect: 48 bytes give P-384 either way.
  const char* curve = secp256k1 && k.getSize() == kSecp256k1.size ? kSecp256k1.name : nistCurveOfSize(k.getSize());
  if (!curve) return refuse("Invalid ECC key size.", log);
  if (!mp_int::loadUnsignedBytes(m_k, k.getData(), k.getSize())) return refuse("Failed to parse K", log);
  // Both the curve and m_k have to be in place before genPubKey, which derives the public point
  // from them.
  if (!m_curve.loadCurveByName(curve, log) || !genPubKey(log))
    return refuse("Failed to generate EC public key from private.", log);
  m_keyType = 1;
  return true;
}

bool _qxEccKey::_loadEccPublicRaw(const DataBuffer& point, LogBase& log) {
  const LogContextExitor context(log, "_loadEccPublicRaw");
  clear();
  if (point.isEmpty()) return false;
  // A leading 4 marks an uncompressed point in SEC 1: x and y follow in full length.
  if (point.firstByte() != 4) return refuse("Not a raw ECC public key.", log);
  log.LogDataUint32("szRawPublicKey", point.getSize());
  // The marker makes the length odd, and the division drops it: 65 / 2 = 32 gives P-256 and 133 /
  // 2 = 66 gives P-521. An even length is refused.
  const char* curve = point.getSize() % 2 ? nistCurveOfSize(point.getSize() / 2) : nullptr;
  return curve ? loadSshPubKey(curve, point, log) : refuse("Invalid ECC public key size.", log);
}

bool _qxEccKey::loadSshPubKey(const char* curveName, const DataBuffer& point, LogBase& log) {
  const LogContextExitor context(log, "loadSshPubKey");
  clear();
  return m_curve.loadCurveByName(curveName, log) &&
         (m_pub.loadEccPoint(point, m_curve, log) || refuse("Failed to load ECC point.", log));
}

bool _qxEccKey::loadPrivateFromPuttySsh(const char* curveName, const DataBuffer& k, const DataBuffer& point,
                                        LogBase& log) {
  const LogContextExitor context(log, "loadPrivateFromPuttySsh");
  clear();
  if (!m_curve.loadCurveByName(curveName, log)) return false;
  if (k.isEmpty() || !mp_int::loadUnsignedBytes(m_k, k.getData(), k.getSize()))
    return refuse("Failed to parse private key bytes", log);
  if (!m_pub.loadEccPoint(point, m_curve, log)) return refuse("Failed to load ECC point", log);
  m_keyType = 1;
  return true;
}

// P-256 is nistp256 in SSH, so its key type reads ecdsa-sha2-nistp256.
static std::string sshKeyType(const _qxEccCurve& curve) { return std::string("ecdsa-sha2-") + curve.sshCurveName(); }

bool _qxEccKey::toSshPublicKeyBlob(DataBuffer& out, LogBase& log) const {
  out.clear();
  DataBuffer point;
  // The order is that of the SSH wire format: key type, curve name, point, each as a string of its
  // own. If the point cannot be exported, out stays empty.
  return exportPublicPoint(point, log) && sshPutString(sshKeyType(m_curve), out) &&
         sshPutString(m_curve.sshCurveName(), out) && sshPutString(point.view(), out);
}

bool _qxEccKey::sshFingerprint(StringBuffer& out, LogBase& log) const {
  out.clear();
  DataBuffer blob;
  return toSshPublicKeyBlob(blob, log) && sshFingerprintText(sshKeyType(m_curve), getBitLength(), blob.view(), out);
}

}  // namespace tolvane
