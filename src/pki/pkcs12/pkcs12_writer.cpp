// Writes a PFX file in the form that old and new systems all read: certificates in the clear, keys under triple DES, a
// MAC with SHA-1.
#include <vector>

#include "core/log/refuse.h"
#include "crypto/random/random.h"
#include "crypto/secret.h"
#include "pki/asn1/asn1.h"
#include "pki/asn1/der_parts.h"
#include "pki/cms/cms_envelope.h"
#include "pki/pkcs12/pkcs12.h"
#include "pki/pkcs12/pkcs12_kdf.h"

namespace tolvane {

namespace {

constexpr OidBytes kShaAndTripleDes("1.2.840.113549.1.12.1.3");
constexpr OidBytes kX509Certificate("1.2.840.113549.1.9.22.1");
constexpr uint32_t kVersion = 3, kMacIterations = 2000, kMacSaltBytes = 20;

// Builds SEQUENCE { type, [0] { value }, attributes }, the shape shared by the outer content, each
// bag and the value inside a certificate bag, so calls are nested. `value` and `attributes` have
// to be finished DER, as they go in unchanged. Empty attributes add no bytes, which leaves the
// optional field out.
std::string typedValue(std::string_view type, std::string_view value, std::string_view attributes = {}) {
  return der::sequence({der::oid(type), der::tagged(0, {value}), attributes});
}

// The set is built in a node of its own, so if one attribute cannot be added, the half-filled set
// is dropped with it.
bool encodeAttributes(const SafeBagAttributes& attributes, DataBuffer& out, LogBase& log) {
  const auto set = Ref<Asn1>::adopt(Asn1::newSet());
  return set && attributes.addSafeBagAttrsToAsn(*set, log) && set->EncodeToDer(out, false, log);
}

// Changes a copy of the attributes, so the certificate keeps its own localKeyId while the file
// gets the one that appendCertContents chose. An empty ID leaves the attribute out, even if the
// certificate was loaded with one. The lock is held to the end, because the DER is read from the
// same object.
bool appendCertBag(Certificate& cert, std::string_view localKeyId, std::string& bags, LogBase& log) {
  const CritSecExitor lock(&cert);
  SafeBagAttributes shown;
  DataBuffer attributes;
  if (!shown.copyFrom(cert.bagAttributes)) return false;
  shown.localKeyId.clear();
  if (!shown.localKeyId.append(localKeyId) || (shown.hasAttributes() && !encodeAttributes(shown, attributes, log)))
    return false;
  bags += typedValue(kOidCertBag, typedValue(kX509Certificate, der::octets(cert.x509().der())), attributes.view());
  return true;
}

bool shroud(const DataBuffer& keyInfo, const XString& password, std::string& out, LogBase& log) {
  std::string algorithm;
  DataBuffer cipherText;
  if (!passwordEncryptData({password}, kShaAndTripleDes, keyInfo, algorithm, cipherText, log))
    return refuse("Failed to encrypt PKCS8 private key.", log);
  // These are the two parts that isEncryptedPkcs8 looks for. The algorithm is finished DER from
  // passwordEncryptData and must not be wrapped again.
  out = der::sequence({algorithm, der::octets(cipherText.view())});
  return true;
}

bool appendKeyBag(const UnshroudedKey2& key, const XString& password, std::string& bags, LogBase& log) {
  const LogContextExitor context(log, "makePrivateKeySafeBag");
  SecretBytes plainText;
  DataBuffer attributes;
  std::string shrouded;
  if (!key.key.toPrivKeyDer(false, plainText, log)) return refuse("Failed to create PKCS8 formatted private key.", log);
  if (!shroud(plainText, password, shrouded, log) || !encodeAttributes(key.bagAttrs, attributes, log)) return false;
  bags += typedValue(kOidShroudedKeyBag, shrouded, attributes.view());
  return true;
}

bool appendSecretBag(const Pkcs12SecretKey& key, const XString& password, std::string& bags, LogBase& log) {
  const LogContextExitor context(log, "makeSecretSafeBag");
  DataBuffer attributes;
  std::string shrouded;
  if (!shroud(key.info, password, shrouded, log) || !encodeAttributes(key.bagAttrs, attributes, log)) return false;
  // A secret has one layer more than a private key: the shrouded DER goes into an OCTET STRING,
  // beside a type that tells what the octets hold.
  bags += typedValue(kOidSecretBag, typedValue(kOidShroudedKeyBag, der::octets(shrouded)), attributes.view());
  return true;
}

// The file has the last certificate first, but those with keys stay in their order: a store belongs to the first of them.
// Programs take the one with the ID of their key, or the first that fits it: so one that was renewed comes at the end,
// without the ID.
bool appendCertContents(const Pkcs12& pfx, DataBuffer& out, LogBase& log) {
  const LogContextExitor context(log, "writeCertSafeContents");
  TextMap<std::string_view> localKeyIds;
  for (int i = 0; i < pfx.numPrivateKeys(); i++) {
    const UnshroudedKey2& key = *pfx.getPrivateKey(i);
    localKeyIds.emplace(keyIdentity(key.key), key.bagAttrs.localKeyId.view());
  }
  std::vector<Certificate*> withKeys;
  // Filled from the end, so that back() is the earliest certificate with a key. The next loop
  // takes one for each place that held such a certificate: if A and C of A, B, C, D have keys, the
  // bags come out as D, A, B, C. Both loops meet the same certificates, so back() has an entry
  // whenever it is used.
  for (int i = pfx.numCerts(); i-- > 0;)
    if (pfx.getCert(i)->hasPrivateKey()) withKeys.push_back(pfx.getCert(i));
  std::string bags, outdatedBags;
  for (int i = pfx.numCerts(); i-- > 0;) {
    const bool hasKey = pfx.getCert(i)->hasPrivateKey();
    Certificate& cert = hasKey ? *withKeys.back() : *pfx.getCert(i);
    if (hasKey) withKeys.pop_back();
    // Compares objects, not contents: the certificate in front of certsWithKeyOf is the current
    // one, and others with that key are outdated.
    const bool isOutdated = hasKey && pfx.certsWithKeyOf(cert).front().get() != &cert;
    std::string_view localKeyId;
    if (hasKey && !isOutdated) localKeyId = localKeyIds[cert.x509().getKeyIdentity()];
    if (!appendCertBag(cert, localKeyId, isOutdated ? outdatedBags : bags, log))
      return refuse("Failed to create cert SafeBag", log);
  }
  return createDataContentInfoAsn(der::sequence({bags, outdatedBags}), out);
}

// Private and secret keys share one content that is not encrypted again, and `otherBags` are
// encrypted together in a second one. Either is left out if it would be empty.
bool appendKeyContents(const Pkcs12& pfx, std::string_view otherBags, const XString& password, DataBuffer& out,
                       LogBase& log) {
  const LogContextExitor context(log, "writePrivateKeySafeContents");
  log.LogDataLong("numPrivateKeySafeBags", pfx.numPrivateKeys());
  std::string bags;
  for (int i = 0; i < pfx.numPrivateKeys(); i++) {
    if (!appendKeyBag(*pfx.getPrivateKey(i), password, bags, log)) return false;
  }
  for (const auto& key : pfx.secretKeys()) {
    if (!appendSecretBag(*key, password, bags, log)) return false;
  }
  // Each key is encrypted by itself. Some programs expect nothing but certificates in encrypted contents.
  return (bags.empty() || createDataContentInfoAsn(der::sequence({bags}), out)) &&
         (otherBags.empty() ||
          createEncryptedDataAsn({password}, kShaAndTripleDes, SecretBytes(der::sequence({otherBags})), out, log));
}

bool writeAuthenticatedSafe(const Pkcs12& pfx, std::string_view otherBags, const XString& password, std::string& out,
                            LogBase& log) {
  const LogContextExitor context(log, "writeAuthenticatedSafe");
  // Gathers the contents one behind the other, certificates first. Both calls get this same
  // buffer, so they have to append to it and not replace it.
  DataBuffer contents;
  if (!appendCertContents(pfx, contents, log)) return refuse("Failed to create certificate SafeContents", log);
  if (!appendKeyContents(pfx, otherBags, password, contents, log))
    return refuse("Failed to create private key SafeContents", log);
  out = der::sequence({contents.view()});
  return true;
}

}  // namespace

bool Pkcs12::pkcs12ToDb(const XString& password, DataBuffer& out, LogBase& log) const {
  const LogContextExitor context(log, "pkcs12ToDb");
  out.clear();
  if (m_certs.empty() && m_secretKeys.empty()) return refuse("No certificates are contained within this PKCS12.", log);
  if (!checkNoKeyIsLeftOut(log)) return false;
  // The sealed bags are written as they are held, still under the password they came with. One
  // file has one password, so another is refused here; comparing digests is enough for that.
  if (!m_sealedBags.empty() && digestOfPassword(password) != m_sealedUnder)
    return refuse("The loaded PFX has secrets of an unknown kind. It can be written under the password that it had.",
                  log);
  std::string safe;
  // The MAC covers the bare bytes of `safe`, without the OCTET STRING that the last line puts
  // around them. Both uses need the very same bytes, or a reader's MAC check fails.
  if (!writeAuthenticatedSafe(*this, m_openBags + m_sealedBags, password, safe, log))
    return refuse("Failed to write AuthenticatedSafe", log);
  DataBuffer salt, mac;
  if (!appendGlobalRandomBytesLog(kMacSaltBytes, salt, log) ||
      !Pkcs12Crypto::computeMac({password}, kHashSha1, salt.view(), kMacIterations, safe, mac, log))
    return false;
  const std::string digestInfo =
      der::sequence({der::sequence({der::oid(HashAlgorithm::withId(kHashSha1)->oid)}), der::octets(mac.view())});
  const std::string macData = der::sequence({digestInfo, der::octets(salt.view()), der::integer(kMacIterations)});
  return out.append(der::sequence({der::integer(kVersion), typedValue(kOidPkcs7Data, der::octets(safe)), macData}));
}

}  // namespace tolvane
