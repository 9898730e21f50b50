// An RSA key, public or private, and its file forms. A key belongs to one owner.
#pragma once
#include <new>

#include "crypto/bignum/mp_int.h"
#include "crypto/keys/key_base.h"
#include "crypto/secret.h"

namespace tolvane {

class rsa_key : public _qxKeyBase {
 public:
  static rsa_key* createNew() { return new (std::nothrow) rsa_key; }  // null when memory runs out
  void clear() {
    keyType = 0;
    allowsOnlyPss = false;
    for (mp_int* number : {&e, &n, &d, &p, &q, &dP, &dQ, &qInv}) mp_int::zero(*number);
    otherPrimes.clear();
    clearKeyAttributes();
  }
  bool copyFrom(const rsa_key& other);
  void dropPrivateNumbers();  // leaves the public key
  static bool isRsaOid(const StringBuffer& oid);
  uint32_t getModulusBitLen() const { return uint32_t(mp_int::countBits(n)); }  // 0: no key is loaded
  bool isPrivate() const { return keyType == 1; }

  // Readers replace the key. Where the private numbers of a JWK or XML key are incomplete, it becomes a public key.
  bool loadRsaDer(const DataBuffer& der, LogBase& log);
  bool rsa_loadAnyAsn(Asn1& node, LogBase& log);
  bool loadRsaPkcs1Asn(Asn1& node, LogBase& log);
  bool loadRsaPkcs8Asn(Asn1& node, LogBase& log);  // PKCS#8 or SubjectPublicKeyInfo
  bool loadAnyJwk(ClsJsonObject& json, LogBase& log);
  bool loadAnyXml(ClsXml& xml, LogBase& log);

  // Writers. Those of DER, JWK and XML empty the output first, those of PEM append.
  bool hasTwoPrimes(LogBase& log) const;  // else only DER and PEM can hold the private key
  bool toRsaPkcs1PrivateKeyDer(DataBuffer& out, LogBase& log) const;
  bool toRsaPkcs1PublicKeyDer(DataBuffer& out, LogBase& log) const;
  bool toRsaPkcs8PrivateKeyDer(DataBuffer& out, LogBase& log) const;
  bool toRsaPkcs8PublicKeyDer(DataBuffer& out, LogBase& log) const;
  bool toRsaPrivateKeyPem(bool pkcs1, StringBuffer& out, LogBase& log) const;
  bool toRsaPublicKeyPem(bool pkcs1, StringBuffer& out, LogBase& log) const;
  bool toRsaPrivateKeyJwk(StringBuffer& out, LogBase& log) const;
  bool toRsaPublicKeyJwk(bool thumbprintOrder, StringBuffer& out, LogBase& log) const;
  bool toRsaPrivateKeyXml(StringBuffer& out, LogBase& log) const;
  bool toRsaPublicKeyXml(StringBuffer& out, LogBase& log) const;

  uint32_t keyType = 0;        // 1: private, all numbers are set; 0: public, only e and n are
  bool allowsOnlyPss = false;  // as the file of the key says; PKCS#1, JWK and XML cannot tell
  mp_int e, n;
  mp_int d, p, q;
  mp_int dP, dQ, qInv;  // d mod p - 1, d mod q - 1, 1/q mod p
  // Those beyond p and q, with their numbers, as PKCS#1 has them. Hardly any key has more than two, and most file forms
  // have no place for them.
  SecretBytes otherPrimes;
};

}  // namespace tolvane
