/*
 * Produces the DER of a signed message by digesting the content once and signing on the basis of
 * that digest for each certificate. createPkcs7Signature drives the steps: Signing turns each
 * certificate and the shared digest into one SignerInfo, CertificateSet then gathers the
 * certificates to embed, and the parts are wrapped around the content from the inside out. Signing
 * keeps references to the options, the hash and the log, which must outlive it. The output is
 * cleared at the start and filled only in the last step.
 */
#include "pki/cms/cms_sign.h"

#include <algorithm>

#include "core/log/refuse.h"
#include "crypto/hash/hash_registry.h"
#include "crypto/random/prng.h"
#include "crypto/rsa/rsa.h"
#include "crypto/rsa/rsa_padding.h"
#include "pki/certstore/system_certs.h"
#include "pki/cms/cms_writer.h"
#include "pki/cms/signed_attributes.h"
#include "pki/x509/cert_holder.h"

namespace tolvane {
namespace {

struct Signature {
  // A complete DER AlgorithmIdentifier, ready to be put into the SignerInfo, not a bare OID.
  std::string algorithm;
  DataBuffer value;
};

// Signs one content, for one certificate after the other.
class Signing {
 public:
  Signing(const SignatureOptions& options, const HashAlgorithm& hash, LogBase& log)
      : m_options(options), m_hash(hash), m_log(log) {}

  std::string digestAlgorithm() const { return identifier(m_hash.oid); }

  // Adds to out only after every step has worked, so a failing signer leaves no partial
  // SignerInfo. contentDigest is the same for all signers.
  bool appendSignerInfo(Certificate& cert, std::string_view contentDigest, std::string& out) const {
    const TolvaneX509& x509 = cert.x509();
    _qxPublicKey key;
    if (!cert.hasPrivateKey() || !cert.getPrivateKey(key, m_log)) {
      XString subject;
      cert.getSubjectDN(subject, m_log);
      m_log.LogError("Certificate does not have the associated private key.");
      m_log.LogDataX("CertDN", subject);
      return false;
    }
    m_log.LogDataHex("issuerSerialNum", x509.serial().data(), x509.serial().size());
    std::string attributes, digest(contentDigest);
    if (!createAuthenticatedAttributes(contentDigest, x509, m_options.cades, attributes, m_log)) return false;
    if (attributes.empty()) {
      m_log.LogDataHex("signerInfo_messageDigest", digest.data(), digest.size());
    } else {
      // The digest must be taken before the tag is changed, as the signature covers the attributes
      // with the tag of a SET. Only the first octet differs between the two forms, so the length
      // stays right; SignatureCheck turns it back the same way.
      digest = m_hash.digestOf(attributes);  // signed as a SET, sent as [0]
      attributes[0] = char(der::kTagged);
    }
    m_log.LogDataInt64("digestSize", int64_t(digest.size()));
    Signature signature;
    if (!sign(key, digest, signature)) return false;
    // Without attributes the empty string adds nothing, and the optional field is simply absent.
    out += der::sequence({der::integer(1), buildIssuerAndSerialAsn(x509), digestAlgorithm(), attributes,
                          signature.algorithm, der::octets(signature.value.view())});
    return true;
  }

 private:
  std::string identifier(std::string_view oid) const { return buildSigAlgIdAsn(oid, !m_options.cades.isIcpBrasil()); }

  bool sign(const _qxPublicKey& key, std::string_view digest, Signature& out) const {
    if (key.isRsa()) {
      return finish(signRsa(*key.getRsaKey(), digest, out), out, "rsaSigLen",
                    "Failed to sign digest of authenticated attributes.");
    }
    if (!key.isEcc() && !key.isDsa()) return refuse("Only RSA, ECC and DSA keys can sign a PKCS7 message.", m_log);
    // The registry holds one signature identifier for each hash and kind of key; an empty one
    // means that the pair cannot be used. RSA does without it.
    const std::string_view algorithm = key.isEcc() ? m_hash.ecdsa : m_hash.dsa;
    if (algorithm.empty()) return refuse("ECC and DSA keys need SHA-1, SHA-256, SHA-384 or SHA-512.", m_log);
    out.algorithm = buildSigAlgIdAsn(algorithm, false);
    if (key.isDsa()) {
      return finish(dsaSignHashDer(digest.data(), digest.size(), *key.getDsaKey(), out.value, m_log), out, "dsaSigLen",
                    "Failed to DSA sign digest of authenticated attributes.");
    }
    _qxPrngR250 random;
    return finish(key.getEccKey()->eccSignHash(digest.data(), digest.size(), random, true, out.value, m_log), out,
                  "eccSigLen", "Failed to ECC sign digest of authenticated attributes.");
  }

  bool signRsa(const rsa_key& key, std::string_view digest, Signature& out) const {
    if (m_options.usePss || key.allowsOnlyPss) {
      // signPss is given no salt length, so the length announced here must match the one it uses,
      // or a verifier would refuse the signature.
      out.algorithm = buildPssAlgIdAsn(m_hash.oid, pss_autoSaltLen(m_hash.id, key.getModulusBitLen()));
      return Rsa2::signPss(digest.data(), digest.size(), key, m_hash.id, out.value, m_log);
    }
    // With rsaEncryption the identifier says nothing of the hash: a SHA-384 signature names it
    // only in the digest algorithm and in the DigestInfo below.
    out.algorithm = identifier(m_hash.id == kHashSha256 ? kOidSha256WithRsa : kOidRsaEncryption);
    const std::string digestInfo = der::sequence({digestAlgorithm(), der::octets(digest)});
    if (m_log.m_verboseLogging) m_log.LogDataBase64("asnAuthAttrDer", digestInfo.data(), digestInfo.size());
    return Rsa2::signSslSig(digestInfo.data(), digestInfo.size(), key, out.value, m_log);
  }

  bool finish(bool signedOk, const Signature& signature, const char* lengthTag, const char* failure) const {
    if (!signedOk) return refuse(failure, m_log);
    m_log.LogDataUint32(lengthTag, signature.value.getSize());
    return true;
  }

  const SignatureOptions& m_options;
  const HashAlgorithm& m_hash;
  LogBase& m_log;
};

// The certificates that a message carries, each once.
class CertificateSet {
 public:
  explicit CertificateSet(LogBase& log) : m_log(log) {}

  void addSigner(Certificate& cert, const SignatureOptions& options, SystemCerts& repository) {
    if (cert.isSelfSigned() || !options.includeChain) {
      m_log.LogInfo(cert.isSelfSigned() ? "This is a self-signed certificate..." : "Not embedding certificate chain..");
      add(cert, "AddingCertWithSerialNumber");
      return;
    }
    // An authority may have a new key, or only its old root may be known. What did not sign the one below is left out.
    ExtPtrArray chain;
    chain.ownsObjects = true;
    bool reachedRoot;
    repository.buildCertChain(cert, options.includeRoot, true, chain, reachedRoot, m_log);
    m_log.LogDataLong("numCertsInChain", chain.getSize());
    for (int i = 0; i < chain.getSize(); i++) {
      const Certificate& link = *CertificateHolder::getNthCert(chain, i);
      // Item 0 is the signer, and each next one should have signed the one before. In a chain S,
      // A, R, if the key of A did not sign S, the loop ends at i = 1 and only S is embedded.
      if (i > 0 && !CertificateHolder::getNthCert(chain, i - 1)->x509().isSignedBy(link.x509(), m_log)) break;
      add(link, "AddingCertWithSerialNum");
    }
  }

  std::string toAsn() const {
    m_log.LogDataInt64("numCertsAdded", int64_t(m_certs.size()));
    std::string all;
    for (const std::string& cert : m_certs) all += cert;
    return der::tagged(0, {all});
  }

 private:
  void add(const Certificate& cert, const char* serialTag) {
    const TolvaneX509& x509 = cert.x509();
    m_log.LogDataHex(serialTag, x509.serial().data(), x509.serial().size());
    // Compares the whole DER, not the serial number, which is unique only within one issuer. Two
    // signers S1 and S2 under the same A and R give S1, A, R, S2: four certificates, not six.
    const bool isNew = std::ranges::find(m_certs, x509.der()) == m_certs.end();
    if (isNew)
      m_certs.emplace_back(x509.der());
    else
      m_log.LogInfo("Skipping this cert because it was already added...");
    XString subject;
    cert.getSubjectDN(subject, m_log);
    m_log.LogDataX(isNew ? "addingCert" : "distinguishedName", subject);
  }

  std::vector<std::string> m_certs;
  LogBase& m_log;
};

}  // namespace

bool createPkcs7Signature(DataSource& source, const SignatureOptions& options, CertList signingCerts,
                          SystemCerts& repository, DataBuffer& out, LogBase& log) {
  const LogContextExitor context(log, "createPkcs7Signature");
  out.clear();
  StringBuffer hashName;
  hashAlgorithmName(options.hashAlg, hashName);
  log.LogDataSb("hashAlgorithm", hashName);
  if (!checkHashName(options.hashAlg, log)) return false;
  const HashAlgorithm* const hash = HashAlgorithm::withId(options.hashAlg);
  if (!hash) return refuse("This hash algorithm cannot be used in a PKCS7 signature.", log);
  if (signingCerts.empty()) return refuse("No signing certificate has been set.", log);

  DataBuffer content, digest;
  if (!options.detached && !ContentShell::reserve(options.sizeHint, content))
    return refuse("The data is too large for a PKCS7 message.", log);
  // With null in place of the buffer, a detached signature has its content digested but not kept.
  if (!hashDataSource(source, hash->id, options.detached ? nullptr : &content, digest, nullptr, log))
    return refuse("Failed to digest data for PKCS7 signature.", log);
  log.LogDataLong("isDetachedSignature", options.detached);
  if (!options.detached) log.LogDataUint32("dataContentSize", content.getSize());
  log.LogDataInt64("numSigningCerts", int64_t(signingCerts.size()));

  // All are tried, so that the log shows every certificate that is of no use.
  const Signing signing(options, *hash, log);
  std::string signerInfos;
  bool ok = true;
  // The operator &= calls appendSignerInfo for each certificate even after a failure, which &&
  // would not.
  for (const Ref<Certificate>& cert : signingCerts) ok &= signing.appendSignerInfo(*cert, digest.view(), signerInfos);
  if (!ok) return refuse("Failed to create one or more SignerInfos...", log);
  CertificateSet certificates(log);
  for (const Ref<Certificate>& cert : signingCerts) certificates.addSigner(*cert, options, repository);

  // Built from the inside out: each wrap puts a header round what is there, with its second
  // argument in front and the third behind. For a detached signature the shell starts out empty
  // and the first SEQUENCE holds just the OID, which is how readEncapsulatedContent recognises
  // that the content is elsewhere.
  ContentShell message(content);
  if (!options.detached) {
    if (!message.wrapOctets(der::kOctetString)) return false;
    message.wrap(der::kTagged);
  }
  message.wrap(der::kSequence, der::oid(kOidPkcs7Data));
  message.wrap(der::kSequence, der::integer(1) + der::set({signing.digestAlgorithm()}),
               certificates.toAsn() + der::set({signerInfos}));
  return message.finish(kOidPkcs7SignedData, out);
}

}  // namespace tolvane
