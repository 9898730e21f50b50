// An elliptic-curve key, public or private: ECDSA, ECDH and the key's file forms. A key belongs to one owner.
#pragma once
#include "core/bytes/data_buffer.h"
#include "crypto/curves/ec_curve.h"
#include "crypto/curves/ec_point.h"
#include "crypto/keys/key_base.h"

namespace tolvane {

class _qxPrng;

class _qxEccKey : public _qxKeyBase {
 public:
  static _qxEccKey* createNew();  // null when memory runs out
  void clear();
  bool copyFrom(const _qxEccKey& other);
  bool isPrivate() const { return m_keyType == 1; }
  uint32_t getBitLength() const { return m_curve.m_size * 8; }
  void getJwkCurveName(StringBuffer& out) const;                // appends "P-256" and so on
  bool exportPublicPoint(DataBuffer& out, LogBase& log) const;  // appends 04, x, y

  bool generateNewKey_ecc(const char* curveName, _qxPrng& prng, LogBase& log);
  bool generateNewKey2_ecc(const char* curveName, const char* encodedK, const char* encoding, LogBase& log);
  bool genPubKey(LogBase& log);  // from the private number

  // A signature is a DER sequence of r and s, or both in the curve's length. The hash of secp256k1 has 32 bytes.
  bool eccSignHash(const void* hash, size_t hashLen, _qxPrng& prng, bool asn, DataBuffer& out, LogBase& log) const;
  // True when the check ran; the verdict is in valid.
  bool eccVerifyHash(const void* sig, size_t sigLen, const void* hash, size_t hashLen, bool& valid, LogBase& log) const;
  static bool unpackDsaSig(const void* sig, size_t sigLen, mp_int& r, mp_int& s, LogBase& log);
  // The x coordinate in the curve's length. Refuses a point that is not on the curve.
  bool sharedSecret(const _qxEccKey& peer, DataBuffer& out, LogBase& log) const;

  // Readers replace the key.
  bool loadEccDer(const DataBuffer& der, LogBase& log);
  bool loadAnyEccAsn(Asn1& node, LogBase& log);
  bool loadEccPrivateDer(Asn1& node, const char* curveOid, LogBase& log);
  bool loadEccPublicAsn(Asn1& bitString, const char* curveOid, LogBase& log);
  bool loadEccPrivateRaw(const DataBuffer& k, bool secp256k1, LogBase& log);
  bool _loadEccPublicRaw(const DataBuffer& point, LogBase& log);
  bool loadAnyJwk(ClsJsonObject& json, LogBase& log);
  bool loadAnyXml(ClsXml& xml, LogBase& log);
  bool loadSshPubKey(const char* curveName, const DataBuffer& point, LogBase& log);
  bool loadPrivateFromPuttySsh(const char* curveName, const DataBuffer& k, const DataBuffer& point, LogBase& log);

  // Writers. Those of PEM append, the others empty the output first.
  bool toEccPkcs1PrivateKeyDer(DataBuffer& out, LogBase& log) const;
  bool toEccPkcs8PrivateKeyDer(DataBuffer& out, LogBase& log) const;
  bool toEccPrivateKeyPem(bool traditional, StringBuffer& out, LogBase& log) const;
  bool toEccPrivateKeyJwk(StringBuffer& out, LogBase& log) const;
  bool toEccPrivateKeyXml(StringBuffer& out, LogBase& log) const;
  bool toPublicKeyDer_shortFmt(DataBuffer& out, LogBase& log) const;  // names the curve
  bool toPublicKeyDer(DataBuffer& out, LogBase& log) const;           // spells out the curve's numbers
  bool toEccPublicKeyJwk(bool thumbprintOrder, StringBuffer& out, LogBase& log) const;
  bool toEccPublicKeyXml(StringBuffer& out, LogBase& log) const;
  bool toEccPublicKeyXmlDSig(StringBuffer& out, LogBase& log) const;
  bool toSshPublicKeyBlob(DataBuffer& out, LogBase& log) const;
  bool sshFingerprint(StringBuffer& out, LogBase& log) const;

  int32_t m_keyType = 0;  // 1: private, 0: public
  _qxEccCurve m_curve;
  _qxEccPoint m_pub;
  mp_int m_k;  // the private number; 0 in a public key
};

}  // namespace tolvane
