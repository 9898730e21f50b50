// DSA: keys, their file forms, and signatures of a hash that the caller computed. A key belongs to one owner.
#pragma once
#include "core/bytes/data_buffer.h"
#include "crypto/bignum/mp_int.h"
#include "crypto/keys/key_base.h"

namespace tolvane {

class dsa_key : public _qxKeyBase {
 public:
  static dsa_key* createNew();  // null when memory runs out
  void clear();
  bool copyFrom(const dsa_key& other);
  uint32_t getBitLength() const { return uint32_t(mp_int::countBits(p)); }
  bool isPrivate() const { return keyType == 1; }
  bool computePublicValue(LogBase& log);  // y from x; refuses a group that is unfit to compute in

  // Readers replace the key.
  bool loadAnyXml(ClsXml& xml, LogBase& log);
  bool loadDsaPkcs1Asn(Asn1& node, LogBase& log);
  bool loadDsaPkcs8Asn(Asn1& node, LogBase& log);  // PKCS#8 or SubjectPublicKeyInfo

  // Writers. Those of PEM append, the others empty the output first.
  bool toDsaPkcs1PrivateKeyDer(DataBuffer& out, LogBase& log) const;
  bool toDsaPkcs8PrivateKeyDer(DataBuffer& out, LogBase& log) const;
  bool toDsaPkcs8PublicKeyDer(DataBuffer& out, LogBase& log) const;
  bool toDsaPrivateKeyPem(bool traditional, StringBuffer& out, LogBase& log) const;
  bool toDsaPublicKeyPem(StringBuffer& out, LogBase& log) const;
  bool toXml(bool privateKey, StringBuffer& out, LogBase& log) const;

  uint32_t keyType = 1;     // 1: private, 0: public
  uint32_t groupSize = 20;  // of q in bytes, as asked for; the real length of q counts
  mp_int p, q, g;
  mp_int y, x;  // the public and the private value
};

// Keys. Sizes are in bytes, numbers in hexadecimal.
bool dsaMakeKey(uint32_t groupSize, uint32_t modulusSize, dsa_key& key, LogBase& log);
bool dsaMakeKeyFromParams(const DataBuffer& paramsDer, uint32_t groupSize, dsa_key& key, LogBase& log);
bool DsaDerToKeyParams(const DataBuffer& paramsDer, dsa_key& key, LogBase& log);
bool dsaSetKeyExplicit(uint32_t groupSize, const char* p, const char* q, const char* g, const char* x, dsa_key& key,
                       LogBase& log);
bool dsaSetPubKeyExplicit(uint32_t groupSize, const char* p, const char* q, const char* g, const char* y, dsa_key& key,
                          LogBase& log);
bool dsaVerifyKey(const dsa_key& key, LogBase& log);

// Signatures: as two numbers, as DER, or as r and s in the length of q.
bool dsaSignHashRaw(const void* hash, size_t hashLen, mp_int& r, mp_int& s, const dsa_key& key, LogBase& log);
bool dsaSignHashDer(const void* hash, size_t hashLen, const dsa_key& key, DataBuffer& out, LogBase& log);
bool dsaSignHashRs(const void* hash, size_t hashLen, const dsa_key& key, DataBuffer& out, LogBase& log);
// True when the check ran; the verdict is in valid.
bool dsaVerifyHashRaw(const mp_int& r, const mp_int& s, const void* hash, size_t hashLen, const dsa_key& key,
                      bool& valid, LogBase& log);
bool verifyDsaSigAsn(const void* sig, size_t sigLen, const void* hash, size_t hashLen, const dsa_key& key, bool& valid,
                     LogBase& log);
// The verdict for a signature in SSH or raw form, over a SHA-1 hash or over data that are hashed here.
bool dssVerifySig(const dsa_key& key, const void* sig, size_t sigLen, bool isHash, const void* data, size_t dataLen,
                  LogBase& log);

bool sshDssFingerprint(const dsa_key& key, StringBuffer& out);
bool toDsaKeyValueXml(const dsa_key& key, bool publicOnly, StringBuffer& out, LogBase& log);

}  // namespace tolvane
