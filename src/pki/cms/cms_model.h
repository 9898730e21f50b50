// A CMS (PKCS#7) message that was read, from DER or BER, and what can be done with it: verify it, open it, take its
// data. New messages are made in cms_sign.h and cms_envelope.h. An object belongs to one thread at a time.
//
//   Pkcs7 message;
//   if (!message.loadPkcs7Der(bytes, nullptr, Pkcs7::kSignedData, certs, log)) return false;
//   return message.verifyOpaque(content, *certs, log);
//
// Everything here is a slice of the loaded bytes, WHICH MUST STAY AS THEY ARE while the message is in use. So what a
// signature is found to cover is what was hashed. Verification proves that the key of a certificate signed; whether the
// certificate deserves trust is for the caller to ask (certstore/trusted_roots.h).
#pragma once
#include <span>
#include <vector>

#include "crypto/secret.h"
#include "pki/cms/cms_algorithms.h"
#include "pki/x509/certificate.h"

namespace tolvane {

struct PbePassword;

inline constexpr OidBytes kOidPkcs7Data("1.2.840.113549.1.7.1"), kOidPkcs7SignedData("1.2.840.113549.1.7.2"),
    kOidPkcs7EnvelopedData("1.2.840.113549.1.7.3"), kOidPkcs7EncryptedData("1.2.840.113549.1.7.6");

using CertList = std::span<const Ref<Certificate>>;

// How a message names a certificate: by issuer and serial number, or by the identifier of its key.
struct CertIdentifier {
  bool read(DerReader& reader);  // the next item
  bool names(const TolvaneX509& cert) const;
  bool hasSerialOf(const TolvaneX509& cert) const;

  std::string serialNumber() const;  // upper-case hexadecimal
  std::string issuerCN() const;
  std::string issuerDN() const;  // the values alone
  std::string subjectKeyIdentifier() const { return base64Of(keyId); }

  std::string_view issuer, serial, keyId;
};

struct CmsAttribute {
  std::string_view oid;
  DerItem value;  // the first one
  bool hasOneValue;
};

struct SignerInfo {
  bool read(const DerItem& sequence, LogBase& log);
  const DerItem* onlyValueOf(std::string_view oid, AsnTag tag) const;  // null unless there is exactly one

  bool isWellFormed = false;  // any other is no signer; it only keeps its place in the count
  CertIdentifier certId;
  AlgorithmIdentifier digestAlgorithm, signatureAlgorithm;
  std::string_view signedAttributes;  // the whole item; empty when there is none
  std::vector<CmsAttribute> attributes;
  std::string_view contentType, messageDigest, signingTime;  // from the attributes; the time is YYMMDDhhmmssZ
  std::string_view signature;
};

struct Pkcs7_SignedData {
  bool read(const DerItem& sequence, LogBase& log);

  std::vector<AlgorithmIdentifier> digestAlgorithms;
  std::string_view contentType;
  DerItem content;  // for appendOctets; nothing in a detached signature
  std::vector<std::string_view> certificates;
  std::vector<SignerInfo> signerInfos;
};

struct RecipientInfo {
  bool read(const DerItem& sequence, LogBase& log);

  CertIdentifier certId;
  AlgorithmIdentifier keyEncryptionAlgorithm;
  std::string_view encryptedKey;
};

struct Pkcs7_EnvelopedData {
  bool read(const DerItem& sequence, LogBase& log);

  std::vector<RecipientInfo> recipientInfos;  // those whose key is transported; other kinds are passed over
  AlgorithmIdentifier contentEncryptionAlgorithm;
  DerItem encryptedContent;
};

// A signer as verification found it.
struct CheckedSigner {
  Ref<Certificate> cert;
  std::string signingTime;  // YYMMDDhhmmssZ, or empty
};

class Pkcs7 {
 public:
  enum Type { kNone, kData, kSignedData, kEnvelopedData, kSignedAndEnvelopedData, kDigestedData, kEncryptedData };

  // ---- cms_reader.cpp ----

  // The password, which may be null, opens encrypted data at once. A content of version 0 that comes without its
  // wrapping is taken to be of the hinted type. The repository gets those certificates of a signed message that it does
  // not know; without one they are ignored, also in verification. Signed-and-enveloped and digested data are refused,
  // and so is the GOST digest. After a failure the object is empty.
  bool loadPkcs7Der(std::string_view bytes, const PbePassword* password, Type hint, SystemCerts* repository,
                    LogBase& log);
  void clear();
  Type type() const { return m_type; }
  void getData(DataBuffer& out, LogBase& log) const;      // of data and encrypted data; replaces out
  bool signerDigestAt(int index, DataBuffer& out) const;  // the signature value; counts all signers of the message

  // The first step of loading: the type, and the item inside the wrapping.
  static bool readContentInfo(std::string_view bytes, Type hint, Type& type, DerItem& content, LogBase& log);

  // ---- cms_verify.cpp. A report goes to the log's JSON, under "pkcs7.verify". ----

  // True when a signer is proven and no signer's digest disagrees with the content.
  bool verifyDetachedSignature(DataSource& content, SystemCerts& repository, LogBase& log);
  // These replace `out` by the content, ALSO WHEN THEY FAIL.
  bool verifyOpaque(DataBuffer& out, SystemCerts& repository, LogBase& log);
  // The same as a slice, of the loaded bytes or of this object: it needs both, and ends with the next verification.
  bool verifyOpaque(std::string_view& out, SystemCerts& repository, LogBase& log);
  // From now on only these certificates count as signers, unless the list is empty.
  void expectSigners(CertList certs) { m_expectedSigners.assign(certs.begin(), certs.end()); }

  // After success the proven signers alone; after a failure all whose certificate was found.
  const std::vector<CheckedSigner>& signers() const { return m_signers; }

  // ---- cms_decrypt.cpp. These replace `out`, which is empty after a failure. ----

  // As the recipient that names the certificate, or else as the last one.
  bool unEnvelopeWithKey(const TolvaneX509& cert, const DataBuffer& privateKeyDer, DataBuffer& out, LogBase& log) const;
  // As the first recipient whose private key the repository has.
  bool unEnvelopeEncrypted(SystemCerts& repository, DataBuffer& out, DataBuffer& certDer, LogBase& log) const;

 private:
  bool loadContent(const DerItem& content, const PbePassword* password, LogBase& log);
  bool pkcs7_passwordDecrypt(const DerItem& content, const PbePassword* password, LogBase& log);
  void extractCertsFromSignedData(SystemCerts& repository, LogBase& log);
  bool isSigned(const char* otherwise, LogBase& log) const;
  bool verifySignature(DataSource& content, SystemCerts& repository, LogBase& log);

  Type m_type = kNone;
  SecretBytes m_data;
  DataBuffer m_joinedContent;  // of signed data that came in pieces
  Pkcs7_SignedData m_signed;
  Pkcs7_EnvelopedData m_enveloped;
  std::vector<Ref<Certificate>> m_messageCerts, m_expectedSigners;
  std::vector<CheckedSigner> m_signers;
};

}  // namespace tolvane
