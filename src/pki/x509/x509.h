// One X.509 certificate: its bytes as they were read, and where each field lies in them. Whatever is signed, hashed,
// pinned or compared is a slice of those bytes. Once loaded it never changes, so any number of threads may read it.
//
// Text outputs are replaced, and empty when the result is false. Names as text: x509_names.h.
#pragma once
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/object/object.h"
#include "core/object/ref.h"
#include "pki/x509/x509_names.h"

namespace tolvane {

class ClsXml;
class SystemCerts;
class TolvaneSysTime;
class XString;
class _qxPublicKey;

inline constexpr OidBytes kOidServerAuth("1.3.6.1.5.5.7.3.1"), kOidClientAuth("1.3.6.1.5.5.7.3.2"),
    kOidCodeSigning("1.3.6.1.5.5.7.3.3"), kOidSecureEmail("1.3.6.1.5.5.7.3.4"), kOidTimeStamping("1.3.6.1.5.5.7.3.8");
inline constexpr OidBytes kOidKeyUsage("2.5.29.15"), kOidSubjectAltName("2.5.29.17"), kOidBasicConstraints("2.5.29.19"),
    kOidExtKeyUsage("2.5.29.37");

// The tags of the entries of a subjectAltName.
enum AltNameTag : uint32_t {
  kAltOtherName = 0,
  kAltEmail = 1,
  kAltDnsName = 2,
  kAltDirectoryName = 4,
  kAltUri = 6,
  kAltIpAddress = 7
};

struct X509Extension {
  std::string_view oid, value;  // the octets of each
  bool critical = false;
};

// The certificates of a PKCS#7 bundle, as slices of it, which are appended. False when it is no bundle.
bool certsOfPkcs7(std::string_view bundle, std::vector<std::string_view>& out);

// A digest as text, by the names that scripts give: "sha256", "base64". False for an unknown encoding.
bool encodeDigestOf(std::string_view bytes, const char* hashName, const char* encodingName, XString& out);

std::string keyIdentity(const _qxPublicKey& key);  // bytes that are the same for both halves of a pair

bool derAsXml(std::string_view der, StringBuffer& out, LogBase& log);  // replaces out

class TolvaneX509 : public RefCountedObject {
 public:
  // The certificate at the start of the bytes, or none.
  static Ref<TolvaneX509> loadX509Der(std::string_view bytes, LogBase& log);
  // Also the first one of a PKCS#7 bundle. The repository, which may be null, gets all of a bundle.
  static Ref<TolvaneX509> loadX509DerAlt(std::string_view bytes, SystemCerts* repository, LogBase& log);

  // Slices, which live as long as the object.
  std::string_view der() const { return m_der; }
  std::string_view serial() const { return m_serial; }    // the content of the INTEGER, with its leading zero
  std::string_view issuer() const { return m_issuer; }    // the whole Name
  std::string_view subject() const { return m_subject; }  // the same
  std::string_view getSpkiDer() const { return m_spki; }
  std::string_view keyAlgorithm() const { return m_keyAlgorithm; }  // the octets of the identifier
  // For DSA and elliptic curves the SubjectPublicKeyInfo, else only the key in it. loadAnyDer reads both.
  std::string_view x509_getPublicKey() const;
  std::string_view subjectKeyId() const { return m_subjectKeyId; }      // empty when there is none
  std::string_view authorityKeyId() const { return m_authorityKeyId; }  // the same
  std::optional<std::string_view> getExtensionDer(std::string_view oidOctets) const;
  std::vector<X509Extension> extensions() const;
  DerReader altNames() const;  // reads the entries of subjectAltName

  // Names.
  const std::string& subjectValues() const { return m_subjectValues; }  // "US, Example, Test": the key of all lookups
  const std::string& issuerValues() const { return m_issuerValues; }
  void getDN(bool subject, const NameFormat& format, XString& out, LogBase& log) const;
  bool getSubjectPart(std::string_view oidOctets, XString& out) const;
  bool getIssuerPart(std::string_view oidOctets, XString& out) const;
  bool getEmailAddress(XString& out, LogBase& log) const;  // of the subject, else as getRfc822Name
  std::vector<std::string> emailAddresses() const;         // the same, then all alternative names; in lower case
  bool isForEmail(const XString& address) const;           // one of these, in any case
  // The e-mail address that is the first or second alternative name, else the DNS names joined by commas.
  bool getRfc822Name(XString& out, LogBase& log) const;

  // Numbers and dates.
  int32_t getCertVersion() const { return m_version; }  // 0 without a version field
  void getSerialNumber(XString& out) const;             // upper-case hexadecimal
  bool getSerialDecimal(XString& out) const;
  void getSha1Thumbprint(XString& out) const;
  bool getValidityTime(bool fromDate, TolvaneSysTime& out, LogBase& log) const;
  // Of two certificates for one subject the better one: the one that is valid longest.
  bool isValidLongerThan(const TolvaneX509& other) const { return m_notAfter > other.m_notAfter; }
  bool isExpired() const;  // also when it is not yet valid, and when a date cannot be read

  // Key.
  bool loadPublicKey(_qxPublicKey& key, LogBase& log) const;
  bool hasSameKey(const TolvaneX509& other) const { return x509_getPublicKey() == other.x509_getPublicKey(); }
  std::string getKeyIdentity() const;              // as keyIdentity; empty for a key that cannot be read
  bool allowsOnlyPss() const;                      // of an RSA key
  bool matchesKey(const _qxPublicKey& key) const;  // its public key, or the private one that goes with it
  bool getSpkiFingerprint(const char* hashName, const char* encodingName, XString& out) const;
  bool matchesPinSet(const StringBuffer& pinset, LogBase& log) const;  // "sha256, base64, pin, pin..."

  // Extensions.
  bool getSubjectKeyIdentifier(XString& out) const;  // base64
  bool getAuthorityKeyIdentifier(XString& out) const;
  uint32_t getIntendedKeyUsage() const;                 // the first octet; 0 without the extension
  bool listsPurpose(std::string_view oidOctets) const;  // in the extended key usage
  bool getOcspUrl(XString& out, LogBase& log) const;

  // ASN.1 in XML form: to look at, not to keep.
  bool getXml(XString& out, LogBase& log) const;
  bool getExtensionAsXml(const char* dottedOid, XString& out, LogBase& log) const;
  bool x509ToXmlInfo(ClsXml& parent, LogBase& log) const;  // adds a summary below the node

  // Relations. The first two go by names and key identifiers, which anybody can copy.
  bool isSelfSigned() const;
  bool isIssuedBy(const TolvaneX509& candidate) const;
  bool isSignedBy(const TolvaneX509& issuer, LogBase& log) const;
  // isSignedBy, where a self-signed certificate needs no issuer but must be trusted. Until a list of roots has been
  // activated every root is: whoever checks a peer asks isTrustedRoot (certstore/trusted_roots.h).
  bool verifyCertSignature(const TolvaneX509* issuer, LogBase& log) const;

 private:
  explicit TolvaneX509(std::string_view der) : m_der(der) {}
  const char* parse();  // null, or the field that is wrong
  const char* parseSigned(DerReader fields);
  bool parseKey(const DerItem& spki);
  bool parseExtensions(const DerItem& tagged);

  const std::string m_der;
  std::string_view m_signed, m_innerAlgorithm, m_algorithm, m_algorithmOid, m_signature;
  std::string_view m_serial, m_issuer, m_subject, m_spki, m_keyAlgorithm, m_keyBits;
  std::string_view m_extensions, m_subjectKeyId, m_authorityKeyId;
  std::string m_subjectValues, m_issuerValues;
  std::optional<int64_t> m_notBefore, m_notAfter;  // seconds since 1970
  int32_t m_version = 0;
};

}  // namespace tolvane
