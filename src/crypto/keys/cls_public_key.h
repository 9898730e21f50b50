// The public class PublicKey: one public key, read and written in every usual form. Any thread may call it.
//
// The short form of an RSA key is PKCS#1, that of a curve key names the curve; the long form of both is the
// SubjectPublicKeyInfo, in which a curve is spelled out. Most programs want RSA keys long and curve keys short.
#pragma once
#include "core/call/cls_base.h"
#include "crypto/keys/public_key.h"

namespace tolvane {

/// A public key, in all usual forms. An Ed25519 key has no other than PEM and DER.
/// - Most programs want RSA keys with `shortForm` false, and keys of curves with true: it names the curve, where the
///   long form spells it out.
class ClsPublicKey : public ClsBase {
 public:
  static ClsPublicKey* createNew();  // null when memory runs out

  /// The size of the key in bits.
  int32_t get_KeySize();
  /// `rsa`, `dsa`, `ecc`, `ed25519` or `empty`.
  void get_KeyType(XString& out);

  /// Reads a key from base64.
  bool LoadBase64(const XString& text);
  /// Reads a key from bytes.
  bool LoadFromBinary(const DataBuffer& der);
  /// Reads a key from PEM, JWK, XML or base64.
  bool LoadFromString(const XString& text);
  /// Reads a key from a file in any form.
  bool LoadFromFile(const XString& path);

  /// The key as bytes. `shortForm` gives RSA keys without their type.
  bool GetDer(bool shortForm, DataBuffer& out);
  /// The key as encoded text. `shortForm` gives RSA keys without their type.
  bool GetEncoded(bool shortForm, const XString& encoding, XString& out);
  /// The key as JWK.
  bool GetJwk(XString& out);
  /// The fingerprint of the key as JWK, with a hash such as `sha256`.
  bool GetJwkThumbprint(const XString& hashName, XString& out);
  /// The key as PEM. `shortForm` gives RSA keys without their type.
  bool GetPem(bool shortForm, XString& out);
  /// The key as XML.
  bool GetXml(XString& out);
  /// Writes the key to a file, as DER.
  bool SaveDerFile(bool shortForm, const XString& path);
  /// Writes the key to a PEM file.
  bool SavePemFile(bool shortForm, const XString& path);
  /// Writes the key to an XML file.
  bool SaveXmlFile(const XString& path);

  // For other classes. Each takes the lock.
  bool copyPublicKeyTo(_qxPublicKey& holder, LogBase& log);
  bool getDer(DataBuffer& out, LogBase& log);  // the short form
  bool loadAnyDer(const DataBuffer& der, LogBase& log);

 private:
  _qxPublicKey m_key;
};

}  // namespace tolvane
