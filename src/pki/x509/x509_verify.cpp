// The key of a certificate, and the check of its signature.
#include "core/log/refuse.h"
#include "crypto/hash/hash_registry.h"
#include "crypto/keys/public_key.h"
#include "crypto/rsa/rsa.h"
#include "pki/asn1/asn1.h"
#include "pki/certstore/trusted_roots.h"
#include "pki/x509/x509.h"

namespace tolvane {

namespace {

constexpr OidBytes kOidDsa("1.2.840.10040.4.1"), kOidEcc("1.2.840.10045.2.1"), kOidEd25519("1.3.101.112");
// kOidPkcs1 is an arc, used as a prefix in loadPublicKey(); it covers the ordinary RSA key type as
// well as kOidRsaPss.
constexpr OidBytes kOidPkcs1("1.2.840.113549.1.1"), kOidRsaPss("1.2.840.113549.1.1.10"), kOidX500Rsa("2.5.8.1.1");
constexpr size_t kEd25519KeySize = 32, kEd25519SignatureSize = 64;

// The signatures of DSA and ECDSA do not tell their hash: the algorithm does.
int hashOfAlgorithm(std::string_view oid, int otherwise) {
  // The fallback is for identifiers that the hash registry does not list: SHA-1 for a DSA key and
  // SHA-256 for an ECC key.
  const HashAlgorithm* const hash = HashAlgorithm::withSignatureOid(oid);
  return hash ? hash->id : otherwise;
}

// A signature with the bytes that it covers.
struct Signature {
  // These are views into the certificate under test, so a Signature must not outlive it.
  // `algorithm` is the whole algorithm identifier with its parameters, `oid` its type alone. The
  // kind of the issuer's key selects the overload of fits().
  std::string_view signedBytes, algorithm, oid, value;
  LogBase& log;

  bool fits(const rsa_key& key) const { return oid == kOidRsaPss ? fitsPss(key) : fitsPkcs1(key); }

  bool fits(const dsa_key& key) const {
    DataBuffer digest;
    hash(hashOfAlgorithm(oid, kHashSha1), digest);
    // Two results are kept apart: the call fails when the check could not be carried out, and
    // `valid` is false when it was and the signature does not match. Both refuse, with different
    // messages.
    bool valid = false;
    if (!verifyDsaSigAsn(value.data(), value.size(), digest.getData(), digest.getSize(), key, valid, log))
      return refuse("Failed to verify DSA signature.", log);
    return valid || refuse("DSA signature is invalid.", log);
  }

  bool fits(const _qxEccKey& key) const {
    DataBuffer digest;
    hash(hashOfAlgorithm(oid, kHashSha256), digest);
    bool valid = false;
    if (!key.eccVerifyHash(value.data(), value.size(), digest.getData(), digest.getSize(), valid, log))
      return refuse("Failed to verify ECC signature.", log);
    return valid || refuse("x509 ECC signature is invalid.", log);
  }

  bool fits(const _qxEd25519& key) const {
    // The size is checked first because ed25519Verify() gets a bare pointer to the signature
    // without its length. The signed bytes go in unhashed, as Ed25519 does its own hashing.
    return (oid == kOidEd25519 && value.size() == kEd25519SignatureSize &&
            ed25519Verify(signedBytes.data(), signedBytes.size(), reinterpret_cast<const uint8_t*>(value.data()),
                          key.m_public.getData())) ||
           refuse("The Ed25519 signature is invalid.", log);
  }

  void hash(int hashId, DataBuffer& out) const { hashBytesToDb(signedBytes.data(), signedBytes.size(), hashId, out); }

  // The identifier of RSASSA-PSS names no hash; it stands in the parameters, so these must be
  // decoded before the digest can be computed.
  bool fitsPss(const rsa_key& key) const {
    uint32_t consumed, hashId, maskHashId, saltLength;
    const auto params = Ref<Asn1>::adopt(Asn1::DecodeToAsn(algorithm.data(), algorithm.size(), consumed, log));
    if (!params || !params->parseRsaSsaPssParams(hashId, maskHashId, saltLength, log))
      return refuse("Failed to parse RSASSA-PSS params.", log);
    DataBuffer digest;
    hash(int(hashId), digest);
    return Rsa2::verifyRsaPss(value.data(), value.size(), digest.getData(), digest.getSize(), int(hashId),
                              int(maskHashId), key, log) ||
           refuse("Failed to unsign certificate signature.", log);
  }

  // The public key operation gives back a DigestInfo, which holds the hash identifier and the
  // digest that the signer computed. The signed bytes are hashed with that hash, and both digests
  // must be equal.
  bool fitsPkcs1(const rsa_key& key) const {
    DataBuffer block, embedded, computed;
    if (!Rsa2::unsignSslSig(value.data(), value.size(), nullptr, 0, key, Rsa2::kPkcs1, 0, block, log))
      return refuse("Failed to unsign certificate signature.", log);
    int hashId;
    if (!Rsa2::readDigestInfo(block, hashId, embedded)) return refuse("Failed to decode signature ASN.1.", log);
    // Must come before the padding, which needs the full length: a SHA-256 digest that arrives
    // with 31 bytes gets one zero in front. A longer one is left alone and fails the comparison.
    hash(hashId, computed);
    // Some signers treat the digest as a number and lose its leading zeros.
    while (embedded.getSize() < computed.getSize() && embedded.prepend("\0", 1)) continue;
    if (embedded.equals(computed)) return true;
    log.LogDataHexDb("computedHash", computed);
    log.LogDataHexDb("embeddedHash", embedded);
    return refuse("Failed to verify certificate's signature.", log);
  }
};

// A root whose subject is on the explicit list must match that list by its key. It gets no second
// chance through isTrustedRoot(), which is asked only about subjects that are not listed.
bool acceptsRoot(const TolvaneX509& root, LogBase& log) {
  if (trustsEveryRoot()) {
    if (log.m_verboseLogging) log.LogInfo("This is an implicitly trusted root certificate.");
    return true;
  }
  const bool isListed = bool(findTrustedRootBySubjectDN(root.subjectValues()));
  if (isListed ? bool(findListedRoot(root)) : isTrustedRoot(root)) {
    if (isListed)
      log.LogInfo(
          "The public key was successfully validated against the public key of the explicitly trusted root cert.");
    return true;
  }
  if (!isListed)
    return refuse("This is not a trusted root certificate.", "certSubject", root.subjectValues().c_str(), log);
  return refuse(
      "The public key of the root cert in the chain is not the same as the public key of the explicitly trusted "
      "root cert.",
      log);
}

}  // namespace

// A key marked this way is bound to PSS signatures, whereas one with the general RSA identifier is
// not.
bool TolvaneX509::allowsOnlyPss() const { return m_keyAlgorithm == kOidRsaPss; }

// Keys of DSA and ECC depend on parameters, such as the curve, that stand beside the key bits, so
// the whole key info is returned. For other types the key bits are enough.
std::string_view TolvaneX509::x509_getPublicKey() const {
  return m_keyAlgorithm == kOidDsa || m_keyAlgorithm == kOidEcc ? m_spki : m_keyBits;
}

// The key is cleared first, so a failure leaves no earlier key in it. An Ed25519 key is the raw 32
// bytes and is stored directly; with any other length it ends as an unrecognized type.
bool TolvaneX509::loadPublicKey(_qxPublicKey& key, LogBase& log) const {
  key.clear();
  if (m_keyAlgorithm == kOidEd25519 && m_keyBits.size() == kEd25519KeySize)
    return key.createKeyOfType(_qxPublicKey::kEd25519) && key.getEd25519Key()->m_public.append(m_keyBits);
  // The reader guesses the kind of a key, so it must not see the bytes of one that it does not know.
  if (m_keyAlgorithm != kOidDsa && m_keyAlgorithm != kOidEcc && m_keyAlgorithm != kOidX500Rsa &&
      !m_keyAlgorithm.starts_with(kOidPkcs1)) {
    StringBuffer oid;
    oidToText(m_keyAlgorithm, oid);
    return refuse("Unrecognized public key type.", "publicKeyAlgOid", oid, log);
  }
  DataBuffer der;
  return der.append(x509_getPublicKey()) && key.loadAnyDer(der, log);
}

// Gives the same bytes for the same key whatever form it was loaded from, or an empty string if it
// cannot be written.
std::string keyIdentity(const _qxPublicKey& key) {
  if (key.isEd25519()) return std::string(key.getEd25519Key()->m_public.view());
  DataBuffer der;
  LogNull quiet;
  return std::string(key.toPubKeyDer(true, der, quiet) ? der.view() : "");
}

// Not the bytes of the certificate: a key has several forms.
std::string TolvaneX509::getKeyIdentity() const {
  _qxPublicKey key;
  LogNull quiet;
  return loadPublicKey(key, quiet) ? keyIdentity(key) : "";
}

bool TolvaneX509::matchesKey(const _qxPublicKey& key) const {
  const std::string own = getKeyIdentity();
  // Without the test for empty, two keys that both fail to load would count as the same.
  return !own.empty() && own == keyIdentity(key);
}

// Checks only that the issuer's key made the signature. Names, dates and trust are left to the
// callers.
bool TolvaneX509::isSignedBy(const TolvaneX509& issuer, LogBase& log) const {
  if (m_signature.empty()) return refuse("Failed to get signature bytes.", log);
  // Only the inner one is signed: whoever could change the outer one would make a second certificate of the first.
  if (m_algorithm != m_innerAlgorithm) return refuse("The certificate names two different signature algorithms.", log);
  if (StringBuffer oid; log.m_verboseLogging && oidToText(m_algorithmOid, oid))
    log.LogDataSb("CertSignatureAlgorithmOid", oid);

  _qxPublicKey key;
  if (!issuer.loadPublicKey(key, log)) return refuse("Invalid DER public key.", log);
  const Signature signature{m_signed, m_algorithm, m_algorithmOid, m_signature, log};
  if (key.isRsa()) return signature.fits(*key.getRsaKey());
  if (key.isEcc()) return signature.fits(*key.getEccKey());
  if (key.isDsa()) return signature.fits(*key.getDsaKey());
  // Reached once the other three kinds are ruled out.
  return signature.fits(*key.getEd25519Key());
}

// Without an issuer the certificate is taken as a root: it must name itself as issuer, fit its own
// key and be accepted by acceptsRoot(). With one, only the signature is checked, and whether that
// issuer is trusted remains for the caller to settle.
bool TolvaneX509::verifyCertSignature(const TolvaneX509* issuer, LogBase& log) const {
  const LogContextExitor context(log, "verifyCertSignature");
  if (log.m_verboseLogging) {
    log.LogData("certSubject", m_subjectValues.c_str());
    if (issuer) log.LogData("issuerDN", issuer->m_subjectValues.c_str());
  }
  if (!issuer && !isSelfSigned()) return refuse("Cannot verify certificate without issuer's public key.", log);
  // The order matters: trust is looked up only for a root whose signature already holds.
  return isSignedBy(issuer ? *issuer : *this, log) && (issuer || acceptsRoot(*this, log));
}

}  // namespace tolvane
