// The holder of one key of any kind (RSA, DSA, elliptic curve, Ed25519), public or private, and the one place where key
// files of all forms are recognised and written. A holder belongs to one owner.
#pragma once
#include <memory>

#include "core/bytes/data_buffer.h"
#include "core/string/string_buffer.h"
#include "core/string/xstring.h"
#include "crypto/curves/curve25519.h"
#include "crypto/curves/ecc_key.h"
#include "crypto/dsa/dsa.h"
#include "crypto/rsa/rsa_key.h"

namespace tolvane {

class _qxPublicKey : public NonRefCountedObj {
 public:
  enum Type { kEmpty = 0, kRsa = 1, kDsa = 2, kEcc = 3, kEd25519 = 5 };

  static _qxPublicKey* createNew();  // null when memory runs out
  void clear();
  bool copyFromPubKey(const _qxPublicKey& other, LogBase& log);
  bool createKeyOfType(int type);

  int getKeyType() const;
  const char* getKeyTypeName() const;  // for scripts: "rsa", "dsa", "ecc", "ed25519" or "empty"
  bool isRsa() const { return m_rsa != nullptr; }
  bool isDsa() const { return m_dsa != nullptr; }
  bool isEcc() const { return m_ecc != nullptr; }
  bool isEd25519() const { return m_ed25519 != nullptr; }
  bool isEmpty() const { return getKeyType() == kEmpty; }
  bool isPrivateKey() const;
  int getBitLength() const;

  // The key itself, or null; it stays in the holder.
  rsa_key* getRsaKey() const { return m_rsa.get(); }
  dsa_key* getDsaKey() const { return m_dsa.get(); }
  _qxEccKey* getEccKey() const { return m_ecc.get(); }
  _qxEd25519* getEd25519Key() const { return m_ed25519.get(); }
  bool copyRsaTo(rsa_key& key) const;
  bool copyDsaTo(dsa_key& key) const;
  bool copyEccTo(_qxEccKey& key) const;

  bool getFingerprint(StringBuffer& out, LogBase& log) const;  // the MD5 form of SSH
  bool keyAttributesText(StringBuffer& out, LogBase& log) const;
  bool setKeyAttributes(const char* text, LogBase& log);

  // Readers replace the key; a failure leaves the holder empty. privateKey tells which key of a PEM text is wanted.
  bool loadAnyFormat(bool privateKey, const DataBuffer& bytes, LogBase& log);
  bool loadAnyString(bool privateKey, const XString& text, LogBase& log);
  bool loadAnyDer(const DataBuffer& der, LogBase& log);
  // The rounds that are left for the keys of one text, as in PbePassword (pki/pkcs12/pkcs12_kdf.h).
  bool loadAnyDerPw(const DataBuffer& bytes, const XString& password, LogBase& log, int64_t* roundsLeft = nullptr);
  bool loadAnyAsn(Asn1& node, LogBase& log);
  bool loadAnyJwk(const StringBuffer& json, LogBase& log);
  bool loadAnyXml(const StringBuffer& xml, LogBase& log);
  bool loadPvk(const DataBuffer& file, const XString& password, LogBase& log);
  bool loadEccPublicRaw(const DataBuffer& point, LogBase& log);
  bool loadPem(bool privateKey, const XString& text, LogBase& log);
  bool loadPem2(bool privateKey, const XString& password, const XString& text, LogBase& log);
  // A short text may be the name of a file, whose content then replaces it: never pass on text from a peer.
  bool loadOpenSshPublicKey(XString& text, XString& comment, LogBase& log);
  bool loadRfc4716PublicKey(XString& text, XString& comment, LogBase& log);
  // The public half is computed from the private one: the one that is given does not count.
  bool setEd25519Key(const uint8_t* public32, const uint8_t* private32, const char* comment);

  // Writers. Those of PEM append, the others empty the output first. The short form of an RSA key is PKCS#1, that of
  // a curve key names the curve. An Ed25519 key has only the forms in DER and PEM, one each.
  bool toPubKeyDer(bool shortForm, DataBuffer& out, LogBase& log) const;
  bool toPrivKeyDer(bool traditional, DataBuffer& out, LogBase& log) const;
  bool toPublicKeyPem(bool shortForm, StringBuffer& out, LogBase& log) const;
  bool toPrivateKeyPem(bool traditional, StringBuffer& out, LogBase& log) const;
  bool toPubKeyJwk(bool thumbprintOrder, StringBuffer& out, LogBase& log) const;
  bool toPrivKeyJwk(StringBuffer& out, LogBase& log) const;
  bool toPubKeyXml(StringBuffer& out, LogBase& log) const;
  bool toPrivKeyXml(StringBuffer& out, LogBase& log) const;
  bool toPrivateKeyEncryptedPem(bool traditional, const XString& password, int cipherId, int keyBits, int ivLength,
                                StringBuffer& out, LogBase& log) const;
  bool toPkcs8EncryptedDer(const XString& password, int cipherId, int keyBits, int ivLength, DataBuffer& out,
                           LogBase& log) const;
  bool toJksProtectedKey(const XString& password, DataBuffer& out, LogBase& log) const;
  bool getJwkThumbprint(const char* hashName, StringBuffer& out, LogBase& log) const;  // RFC 7638
  // The private form of a private key, the public form of a public one.
  bool toDer(bool flag, DataBuffer& out, LogBase& log) const;
  bool toPem(bool flag, StringBuffer& out, LogBase& log) const;
  bool toXml(StringBuffer& out, LogBase& log) const;

  // Appends a block, on a line of its own. Each line of the headers ends with CR LF.
  static void derToPem(const char* label, const DataBuffer& der, StringBuffer& out, const char* headers = nullptr);
  // The key of an encrypted PEM block in the older OpenSSL form.
  static bool setOpenSshPassword(const XString& password, DataBuffer& key, const DataBuffer& iv, LogBase& log);

  StringBuffer m_comment;  // of a key from an OpenSSH file

 private:
  _qxKeyBase* getKeyBase() const;  // null for Ed25519 and for no key
  bool keepIf(bool loaded);
  bool loadBareAsn(Asn1& sequence, LogBase& log);
  bool loadWrappedAsn(Asn1& sequence, Asn1& algorithm, LogBase& log);
  bool loadEd25519Asn(Asn1& sequence, LogBase& log);
  bool checkPrivate(LogBase& log) const;

  std::unique_ptr<rsa_key> m_rsa;  // at most one of the four is set
  std::unique_ptr<dsa_key> m_dsa;
  std::unique_ptr<_qxEccKey> m_ecc;
  std::unique_ptr<_qxEd25519> m_ed25519;
};

}  // namespace tolvane
