// Verifying signed data: the content is digested once for all signers, then each signer is checked on its own.
#include <algorithm>
#include <memory>

#include "core/log/refuse.h"
#include "crypto/hash/hash_registry.h"
#include "crypto/rsa/rsa.h"
#include "io/data_source.h"
#include "pki/asn1/der_parts.h"
#include "pki/certstore/system_certs.h"
#include "pki/cms/cms_model.h"
#include "pki/cms/verify_report.h"

namespace tolvane {
namespace {

// Of the certificates that bear one name. A message full of namesakes must not cost a check for each pair.
constexpr size_t kMaxCandidates = 16;
// Of one message, which could ask for hours of work otherwise.
constexpr size_t kMaxSigners = 256, kMaxChecks = 512;

// Computes the needed hashes of the content in one pass. All kinds have to be started before
// digest() is called, and find() gives a useful value only after it: a kind that was started but
// not yet digested is found with an empty value.
class ContentDigests {
 public:
  // False when it has been started before.
  bool start(const HashAlgorithm& kind, LogBase& log) {
    if (find(kind)) return false;
    log.LogInfo(("Computing " + kind.plainName() + " message digest.").c_str());
    m_digests.push_back({&kind, HashState(*hashEngineFor(kind.id)), {}});
    return true;
  }

  bool digest(DataSource& source, LogBase& log) {
    constexpr uint32_t kBlock = 65536;
    const auto block = std::make_unique_for_overwrite<uint8_t[]>(kBlock);
    int64_t total = 0;
    // The length is set by each read and added after the body. A source of 150000 octets read in
    // full blocks gives 65536, 65536 and 18928. Each block goes to every started hash, so one
    // reading of the source is enough.
    for (uint32_t length; !source.endOfStream(); total += length) {
      if (!source.readSource(block.get(), kBlock, length, nullptr, log))
        return refuse("Failed to read the signed data.", log);
      for (Digest& digest : m_digests) digest.state.update(block.get(), length);
    }
    log.LogDataInt64("numBytesDigested", total);
    for (auto& [kind, state, value] : m_digests) {
      value.resize(state.engine().digestLength);
      state.final(reinterpret_cast<uint8_t*>(value.data()));
      if (log.m_verboseLogging) log.LogDataHex((std::string(kind->name) + "_hash").c_str(), value.data(), value.size());
    }
    return true;
  }

  const std::string* find(const HashAlgorithm& kind) const {  // null for one that was not computed
    // Hashes are compared by address, not by name, so this relies on HashAlgorithm handing out the
    // same object for the same hash each time.
    const auto found = std::ranges::find(m_digests, &kind, &Digest::kind);
    return found == m_digests.end() ? nullptr : &found->value;
  }

 private:
  struct Digest {
    const HashAlgorithm* kind;
    HashState state;
    std::string value;
  };
  std::vector<Digest> m_digests;
};

bool usesPss(const SignerInfo& signer) { return signer.signatureAlgorithm.oid == kOidRsassaPss; }

std::string_view signatureHashOid(const SignerInfo& signer) {
  return usesPss(signer) ? RsaParameters(signer.signatureAlgorithm).hashOid : signer.digestAlgorithm.oid;
}

// The signature of one signer against one key. The kind of the key decides the algorithm, as peers name it loosely.
class SignatureCheck {
 public:
  // Serves one try: computeDigest leaves its result in m_hash and m_digest, so checkSigner makes a
  // new object for each candidate certificate.
  SignatureCheck(const SignerInfo& signer, const ContentDigests& content, LogBase& log)
      : m_signer(signer), m_value(signer.signature), m_content(content), m_log(log) {}

  bool fits(const TolvaneX509& cert) {
    _qxPublicKey key;
    if (!cert.loadPublicKey(key, m_log)) return refuse("Invalid public key DER.", m_log);
    const LogContextExitor context(m_log, hasAttributes() ? "authenticatedAttributes" : "noAuthenticatedAttributes");
    if (key.isRsa()) {
      const bool isPss = usesPss(m_signer) || cert.allowsOnlyPss();
      return isPss ? fitsPss(*key.getRsaKey()) : fitsPkcs1(*key.getRsaKey());
    }
    if (!key.isEcc() && !key.isDsa()) return refuse("Unrecognized key", m_log);
    return fitsPair(key);
  }

 private:
  bool hasAttributes() const { return !m_signer.signedAttributes.empty(); }

  bool computeDigest(std::string_view oid) {
    logOid("digestOid", oid, m_log);
    m_hash = HashAlgorithm::withOid(oid);
    if (!m_hash) return refuse("Unrecognized signature digest OID", m_log);
    if (hasAttributes()) {
      // Works on a copy and puts back the SET tag under which the attributes were signed; in the
      // message they carry [0]. With attributes the content itself is not looked at here, which is
      // why isBoundToContent and checkMessageDigest are needed as well.
      std::string set(m_signer.signedAttributes);
      set[0] = char(der::kSet);
      m_digest = m_hash->digestOf(set);
      return true;
    }
    // Null when the hash was never started. This can happen with RSA, where the hash comes from
    // the signature: a DigestInfo naming SHA-1 finds nothing if the message and the signer name
    // only SHA-256.
    const std::string* const digest = m_content.find(*m_hash);
    if (!digest) return refuse("The signature uses a digest that the message does not announce.", m_log);
    m_digest = *digest;
    return true;
  }

  bool fitsPkcs1(const rsa_key& key) {
    DataBuffer block, signedDigest;
    int hashId;
    if (!Rsa2::unsignSslSig(m_value.data(), m_value.size(), nullptr, 0, key, Rsa2::kPkcs1, 0, block, m_log))
      return refuse("Failed to RSA unsign digest.", m_log);
    // The hash is taken from the decrypted DigestInfo and not from the signer's digest algorithm,
    // so it is known only now, and computeDigest has to wait for it.
    if (!Rsa2::readDigestInfo(block, hashId, signedDigest)) {
      m_log.LogError("Invalid digest ASN.1");
      m_log.LogDataHexDb("ASN1_data", block);
      return false;
    }
    const HashAlgorithm* const hash = HashAlgorithm::withId(hashId);
    if (!computeDigest(hash ? hash->oid : std::string_view())) return false;
    if (!hasAttributes())
      return signedDigest.view() == m_digest || refuse("Calculated digest does not match the decrypted digest.", m_log);

    // Some signers treat the digest as a number and lose its leading zero.
    if (signedDigest.getSize() + 1 == m_digest.size()) signedDigest.prepend("\0", 1);
    if (signedDigest.view() == m_digest) return accept("Digest of authenticated attributes DER matches.");
    m_log.LogError("Authenticated attributes DER digest does not match the decrypted digest.");
    m_log.LogDataHex("aaDigest", m_digest.data(), m_digest.size());
    m_log.LogDataHexDb("decryptedDigest", signedDigest);
    return false;
  }

  bool fitsPss(const rsa_key& key) {
    if (!computeDigest(signatureHashOid(m_signer))) return false;
    // Must follow computeDigest, which sets m_hash. If only the certificate demands PSS and the
    // signer does not name it, there are no PSS parameters to read, and the mask uses the same
    // hash as the digest.
    const int maskHash =
        usesPss(m_signer) ? hashIdOrSha1(RsaParameters(m_signer.signatureAlgorithm).maskHashOid) : m_hash->id;
    const bool valid = Rsa2::verifyRsaPss(m_value.data(), m_value.size(), m_digest.data(), m_digest.size(), m_hash->id,
                                          maskHash, key, m_log);
    if (!hasAttributes()) return valid || refuse("RSASSA-PSS signature validation failed.", m_log);
    return valid ? accept("RSASSA-PSS signature of authenticated attributes is valid.")
                 : refuse("RSASSA-PSS signature of authenticated attributes is invalid.", m_log);
  }

  bool fitsPair(const _qxPublicKey& key) {
    const std::string name = key.isEcc() ? "ECC signature" : "DSA signature", end = hasAttributes() ? "." : "..";
    m_log.LogInfo(("Verifying " + name + "...").c_str());
    if (!computeDigest(m_signer.digestAlgorithm.oid)) return false;
    bool valid = false;
    // Two results are kept apart: checked tells whether the verification could be carried out,
    // valid whether the signature matches. Both must be true.
    const bool checked = key.isEcc() ? key.getEccKey()->eccVerifyHash(m_value.data(), m_value.size(), m_digest.data(),
                                                                      m_digest.size(), valid, m_log)
                                     : verifyDsaSigAsn(m_value.data(), m_value.size(), m_digest.data(), m_digest.size(),
                                                       *key.getDsaKey(), valid, m_log);
    if (!checked) return refuse(("Failed to verify " + name + end).c_str(), m_log);
    return valid ? accept((name + " verified" + end).c_str()) : refuse((name + " is invalid" + end).c_str(), m_log);
  }

  bool accept(const char* message) {
    m_log.LogInfo(message);
    return true;
  }

  const SignerInfo& m_signer;
  const std::string_view m_value;
  const ContentDigests& m_content;
  LogBase& m_log;
  const HashAlgorithm* m_hash = nullptr;
  std::string m_digest;  // of what the signature covers
};

// Where the certificates of signers come from.
struct CertSources {
  // Gives the candidates in the order in which they will be tried. There may be several, as
  // different certificates can bear the same name, and only the signature tells which one is
  // meant.
  std::vector<Ref<Certificate>> getSignerInfoCert(const CertIdentifier& id, LogBase& log) const {
    const LogContextExitor context(log, "getSignerInfoCert");
    const std::string serial = id.serialNumber(), issuerCN = id.issuerCN(), keyId = id.subjectKeyIdentifier();
    if (id.keyId.empty()) {
      if (issuerCN.empty()) log.LogInfo("Warning: Issuer CN is emtpy.");
      log.LogData(issuerCN.empty() ? "issuerDN" : "issuerCN", (issuerCN.empty() ? id.issuerDN() : issuerCN).c_str());
      log.LogData("serialNum", serial.c_str());
    } else {
      log.LogData("subjectKeyIdentifier", keyId.c_str());
    }

    std::vector<Ref<Certificate>> found;
    const auto consider = [&](Certificate* cert) {
      const auto isSame = [&](const Ref<Certificate>& other) { return other->x509().der() == cert->x509().der(); };
      // Passes over null, which the lookups below may give, and certificates already found:
      // extractCertsFromSignedData hands those of the message to the repository as well, so the
      // same one can turn up twice.
      if (cert && found.size() < kMaxCandidates && id.names(cert->x509()) && std::ranges::none_of(found, isSame))
        found.emplace_back(cert);
    };
    // Expected certificates, if set, are the only ones accepted: neither the repository nor the
    // message is asked, even if none of them fits.
    if (!expected.empty()) {
      for (const Ref<Certificate>& cert : expected) consider(cert.get());
      if (found.empty()) log.LogError("The signer is not one of the expected certificates.");
      return found;
    }
    repository.forEachCertificate(consider);
    for (const Ref<Certificate>& cert : ofMessage) consider(cert.get());
    if (found.empty()) {  // the stores of the system are left
      consider(id.keyId.empty()
                   ? repository.findCertificate(serial.c_str(), issuerCN.c_str(), id.issuerDN().c_str(), log)
                   : repository.findBySubjectKeyId(keyId.c_str(), log));
    }
    return found;
  }

  CertList expected;
  SystemCerts& repository;
  CertList ofMessage;
};

// One run over one message. The pointers in m_signers refer to the signerInfos of the message,
// which must stay unchanged meanwhile. The hashes have to be started first, then the content is
// read, and only then can signers be checked.
class Verification {
 public:
  Verification(const Pkcs7_SignedData& message, const CertSources& sources, LogBase& log)
      : m_message(message), m_sources(sources), m_report(log), m_log(log) {
    for (const SignerInfo& signer : message.signerInfos) {
      if (signer.isWellFormed) m_signers.push_back(&signer);
    }
  }

  bool run(DataSource& content, std::vector<CheckedSigner>& out) {
    m_log.LogDataInt64("numSigners", int64_t(m_signers.size()));
    m_log.LogDataInt64("numDigestAlgorithms", int64_t(m_message.digestAlgorithms.size()));
    if (m_signers.size() > kMaxSigners) return refuse("The message has too many signers.", m_log);
    startAnnouncedDigests();
    if (!startSignersDigests() || !m_digests.digest(content, m_log)) return false;
    bool allDigestsMatch = true;
    for (const SignerInfo* signer : m_signers) allDigestsMatch &= checkMessageDigest(*signer);
    for (size_t i = 0; i < m_signers.size() && m_numChecks <= kMaxChecks; i++) checkSigner(i);
    if (m_numChecks > kMaxChecks) return refuse("The message has too many signers and namesakes of them.", m_log);

    if (allDigestsMatch)
      m_log.LogInfo("All digests verified.");
    else
      m_log.LogError("One more more digests did not match.");
    // One proven signer is enough, but no signer may state a wrong digest. With three signers, one
    // proven and all digests right, the result is true and out holds that one alone. On failure
    // out holds the signers whose certificates were found, so the return value must be looked at
    // before the list is relied on.
    const bool verified = (!m_proven.empty() || refuse("Failed to verify signature.", m_log)) && allDigestsMatch;
    out = std::move(verified ? m_proven : m_found);
    return verified;
  }

 private:
  void startAnnouncedDigests() {
    for (const AlgorithmIdentifier& algorithm : m_message.digestAlgorithms) {
      if (const HashAlgorithm* digest = HashAlgorithm::withOid(algorithm.oid)) {
        if (m_digests.start(*digest, m_log)) m_report.addDigestAlgorithm(digest->name);
        continue;
      }
      m_report.addDigestAlgorithm(dottedOid(algorithm.oid));
      m_log.LogError("Unsupported PKCS7 digest algorithm.");
      logOid("digestOid", algorithm.oid, m_log);
    }
  }

  bool startSignersDigests() {
    for (size_t i = 0; i < m_signers.size(); i++) {
      const SignerInfo& signer = *m_signers[i];
      m_report.addSigner(i, signer);
      // An unknown digest algorithm stops the run only if the signer states a message digest.
      // checkMessageDigest looks the hash up without a null check and relies on this refusal.
      if (const HashAlgorithm* digest = HashAlgorithm::withOid(signer.digestAlgorithm.oid)) {
        m_digests.start(*digest, m_log);
      } else if (!signer.messageDigest.empty()) {
        m_log.LogError("Unrecognized sigInfo digest algorithm");
        logOid("sigInfoDigestAlgOid", signer.digestAlgorithm.oid, m_log);
        return false;
      }
      // Under PSS this may be a second hash of the content: with SHA-256 as digest algorithm and
      // SHA-512 in the parameters, both are computed.
      if (const HashAlgorithm* digest = HashAlgorithm::withOid(signatureHashOid(signer)))
        m_digests.start(*digest, m_log);
    }
    return true;
  }

  // False when the signer states a digest that is not the content's.
  bool checkMessageDigest(const SignerInfo& signer) const {
    logOid("signerDigestAlgOid", signer.digestAlgorithm.oid, m_log);
    m_log.LogDataInt64("messageDigestSize", int64_t(signer.messageDigest.size()));
    // An absent digest contradicts nothing and so counts as no mismatch. If there are attributes,
    // isBoundToContent refuses the signer later.
    if (signer.messageDigest.empty()) {
      m_log.LogError("SignerInfo message digest is empty.");
      return true;
    }
    const HashAlgorithm& kind = *HashAlgorithm::withOid(signer.digestAlgorithm.oid);
    const std::string& computed = *m_digests.find(kind);
    if (computed == signer.messageDigest) return true;
    m_log.LogDataHex("computedHash", computed.data(), computed.size());
    m_log.LogDataHex("receivedHash", signer.messageDigest.data(), signer.messageDigest.size());
    return refuse((kind.plainName() + " message digest does not match.").c_str(), m_log);
  }

  // A signature over attributes says something about the content only through these two.
  bool isBoundToContent(const SignerInfo& signer) const {
    // Without attributes the signature covers the content digest itself, so no further tie is
    // needed.
    if (signer.signedAttributes.empty()) return true;
    if (signer.messageDigest.empty() || signer.contentType.empty())
      return refuse("The signed attributes must hold exactly one content type and one message digest.", m_log);
    return signer.contentType == m_message.contentType ||
           refuse("The signed content type is not the type of the content.", m_log);
  }

  void checkSigner(size_t index) {
    const LogContextExitor context(m_log, "Signer");
    const SignerInfo& signer = *m_signers[index];
    const std::vector<Ref<Certificate>> candidates = m_sources.getSignerInfoCert(signer.certId, m_log);
    if (candidates.empty()) {
      m_log.LogError("Cannot find the signing certificate.");
      return;
    }
    m_report.addAttributes(index, signer);
    // Entered with the first candidate before anything is proven, so a failed run still lists the
    // signer; a candidate whose key fits replaces it below.
    m_found.push_back({candidates.front(), std::string(signer.signingTime)});
    if (!isBoundToContent(signer)) return;
    for (const Ref<Certificate>& cert : candidates) {
      // The count goes up before the check, so at most 512 checks are carried out. The 513th try
      // lifts the count above the limit, and run then refuses the whole message, whatever was
      // proven before.
      if (++m_numChecks > kMaxChecks) return;
      if (!SignatureCheck(signer, m_digests, m_log).fits(cert->x509())) continue;
      m_found.back().cert = cert;
      m_proven.push_back(m_found.back());
      return;
    }
  }

  const Pkcs7_SignedData& m_message;
  const CertSources& m_sources;
  VerifyReport m_report;
  LogBase& m_log;
  std::vector<const SignerInfo*> m_signers;
  ContentDigests m_digests;
  size_t m_numChecks = 0;
  std::vector<CheckedSigner> m_found, m_proven;
};

}  // namespace

bool Pkcs7::isSigned(const char* otherwise, LogBase& log) const {
  if (m_type == kSignedData) return true;
  log.LogError(otherwise);
  log.LogDataLong("m_type", m_type);
  return false;
}

bool Pkcs7::verifySignature(DataSource& content, SystemCerts& repository, LogBase& log) {
  const LogContextExitor context(log, "verifySignature");
  // Cleared first, as run leaves its output untouched when it refuses early.
  m_signers.clear();
  const CertSources sources{m_expectedSigners, repository, m_messageCerts};
  return Verification(m_signed, sources, log).run(content, m_signers);
}

bool Pkcs7::verifyDetachedSignature(DataSource& content, SystemCerts& repository, LogBase& log) {
  return isSigned("Cannot verify detached signature -- not a PKCS7 SignedData object.", log) &&
         verifySignature(content, repository, log);
}

bool Pkcs7::verifyOpaque(std::string_view& out, SystemCerts& repository, LogBase& log) {
  out = {};
  if (!isSigned("Cannot verify opaque signature -- not a PKCS7 SignedData object.", log)) return false;
  const LogContextExitor context(log, "verifyOpaqueSignature");
  // The result is a view, not a copy, and may point into m_joinedContent, so it must not be used
  // after this object changes. It stays set when the verification fails, so the caller must go by
  // the return value.
  if (!joinOctets(m_signed.content, m_joinedContent, out)) return refuse("Failed to get the signed content.", log);
  log.LogDataInt64("OriginalContentLen", int64_t(out.size()));
  MemoryDataSource content;
  content.initializeMemSource(out.data(), out.size());
  return verifySignature(content, repository, log);
}

bool Pkcs7::verifyOpaque(DataBuffer& out, SystemCerts& repository, LogBase& log) {
  std::string_view content;
  const bool verified = verifyOpaque(content, repository, log);
  out.clear();
  // The append stands before the test of verified, so the content is copied in both cases.
  return out.append(content) && verified;
}

}  // namespace tolvane
