// The public class PrivateKey: one private key, read and written in every usual form, also under a password. Any thread
// may call it.
//
// "Pkcs1" stands for the traditional form of each kind of key: PKCS#1, the DSA sequence, SEC1. The loaders go by the
// content, not by their name. They take no public key, and a failed one leaves no key.
#pragma once
#include "core/call/cls_base.h"
#include "crypto/keys/public_key.h"

namespace tolvane {

class ClsBinData;
class ClsPublicKey;

/// A private key, RSA, DSA, of a curve or Ed25519, in all usual forms. An Ed25519 key has no other than PEM and DER.
class ClsPrivateKey : public ClsBase {
 public:
  enum Hint { kJwk = 0, kPkcs1 = 2, kPkcs8 = 3, kPem = 4, kXml = 5, kAnyFormat = 6 };  // what the caller expects

  static ClsPrivateKey* createNew();  // null when memory runs out

  /// The size of the key in bits.
  int32_t get_BitLength();
  /// `rsa`, `dsa`, `ecc`, `ed25519` or `empty`.
  void get_KeyType(XString& out);
  /// The cipher of encrypted forms: `aes128`, `aes192`, `aes256`, or `3des`, as at first and for every other name.
  void get_Pkcs8EncryptAlg(XString& out);
  void put_Pkcs8EncryptAlg(const XString& name);

  // Loading: cls_private_key_load.cpp.
  /// Reads a key in any form. The password counts for encrypted ones.
  bool LoadAnyFormat(ClsBinData* bytes, const XString& password);
  /// Reads an encrypted key from PEM.
  bool LoadEncryptedPem(const XString& pem, const XString& password);
  /// Reads an encrypted key from a PEM file.
  bool LoadEncryptedPemFile(const XString& path, const XString& password);
  /// Reads a key from JWK.
  bool LoadJwk(const XString& json);
  /// Reads a key from PEM. A short text such as `key.pem` names a file.
  bool LoadPem(const XString& pem);
  /// Reads a key from a PEM file.
  bool LoadPemFile(const XString& path);
  /// Reads a key in its older form, from bytes.
  bool LoadPkcs1(const DataBuffer& der);
  /// Reads a key in its older form, from a file.
  bool LoadPkcs1File(const XString& path);
  /// Reads a key in the form PKCS#8, from bytes.
  bool LoadPkcs8(const DataBuffer& der);
  /// Reads an encrypted key from bytes.
  bool LoadPkcs8Encrypted(const DataBuffer& der, const XString& password);
  /// Reads an encrypted key from a file.
  bool LoadPkcs8EncryptedFile(const XString& path, const XString& password);
  /// Reads a key in the form PKCS#8, from a file.
  bool LoadPkcs8File(const XString& path);
  /// Reads a key from XML.
  bool LoadXml(const XString& xml);
  /// Reads a key from an XML file.
  bool LoadXmlFile(const XString& path);

  /// The key as JWK.
  bool GetJwk(XString& out);
  /// The fingerprint of the key as JWK, with a hash such as `sha256`.
  bool GetJwkThumbprint(const XString& hashName, XString& out);
  /// The key in its older form, as bytes.
  bool GetPkcs1(DataBuffer& out);
  /// The key in its older form, as encoded text.
  bool GetPkcs1ENC(const XString& encoding, XString& out);
  /// The key in its older form, as PEM.
  bool GetPkcs1Pem(XString& out);
  /// The key in the form PKCS#8, as bytes.
  bool GetPkcs8(DataBuffer& out);
  /// The key in the form PKCS#8, as encoded text.
  bool GetPkcs8ENC(const XString& encoding, XString& out);
  /// The encrypted key as bytes.
  bool GetPkcs8Encrypted(const XString& password, DataBuffer& out);
  /// The encrypted key as encoded text.
  bool GetPkcs8EncryptedENC(const XString& encoding, const XString& password, XString& out);
  /// The encrypted key as PEM.
  bool GetPkcs8EncryptedPem(const XString& password, XString& out);
  /// The key in the form PKCS#8, as PEM.
  bool GetPkcs8Pem(XString& out);
  /// The key as XML.
  bool GetXml(XString& out);
  /// The public key that belongs to it.
  ClsPublicKey* GetPublicKey();

  /// Writes the key to a PEM file, in the form PKCS#8.
  bool SavePemFile(const XString& path);
  /// Writes the key to a file, in its older form.
  bool SavePkcs1File(const XString& path);
  /// Writes the encrypted key to a file.
  bool SavePkcs8EncryptedFile(const XString& password, const XString& path);
  /// Writes the encrypted key to a PEM file.
  bool SavePkcs8EncryptedPemFile(const XString& password, const XString& path);
  /// Writes the key to a file, in the form PKCS#8.
  bool SavePkcs8File(const XString& path);
  /// Writes the key to a PEM file in its older form, despite the name.
  bool SavePkcs8PemFile(const XString& path);
  /// Writes the key to an XML file.
  bool SaveXmlFile(const XString& path);

  // For other classes. Each takes the lock.
  bool copyKeyTo(_qxPublicKey& holder, LogBase& log);
  bool getPrivateKeyDer(DataBuffer& out, LogBase& log);  // the traditional form
  bool getJwkText(XString& out, LogBase& log);
  bool getXmlText(XString& out, LogBase& log);
  bool toJksProtectedKey(const XString& password, DataBuffer& out, LogBase& log);
  bool matchesPubKey(const DataBuffer& publicKeyDer, LogBase& log);
  // With the hints kPem and kXml a short text is taken for the name of a file: never pass on text from a peer.
  bool loadPrivateKey(std::string_view bytes, const XString& password, int hint, LogBase& log);
  bool loadAnyDer(const DataBuffer& der, LogBase& log);
  bool loadFromKeyHolder(const _qxPublicKey& holder, LogBase& log);
  bool loadJwk(const XString& json, LogBase& log) { return loadPrivateKey(json.view(), XString(), kJwk, log); }

  // "aes128", "aes192", "aes256" or "3des", which an empty name means too. False for others.
  static bool pkcs8EncryptParams(const XString& name, int& cipherId, int& keyBits, int& ivLength, LogBase& log);

 private:
  bool readAnyForm(const DataBuffer& bytes, const XString& password, int hint, LogBase& log);
  bool loadInFrame(const char* method, std::string_view bytes, const XString& password, Hint hint);
  bool keepIfPrivate(bool loaded, LogBase& log);
  bool readKeyFile(const XString& path, DataBuffer& out, LogBase& log);
  bool loadBinaryForms(const DataBuffer& bytes, const XString& password, int hint, LogBase& log);
  bool toEncryptedDer(const XString& password, DataBuffer& out, LogBase& log) const;
  bool toEncryptedPem(const XString& password, StringBuffer& out, LogBase& log) const;
  bool getPem(const char* method, bool traditional, XString& out);
  bool getEncodedDer(const char* method, bool traditional, const XString& encoding, XString& out);
  bool savePem(const char* method, bool traditional, const XString& path);
  bool saveDer(const char* method, bool traditional, const XString& path);

  XString m_pkcs8EncryptAlg{"3des"};
  _qxPublicKey m_key;
};

}  // namespace tolvane
