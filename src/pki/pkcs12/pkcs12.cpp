// The content of a PFX: adding to it, and pairing keys with certificates.
#include "pki/pkcs12/pkcs12.h"

#include <algorithm>
#include <map>
#include <span>

#include "core/log/refuse.h"
#include "core/string/text_view.h"

namespace tolvane {

// The same for a private key and its certificate; empty for a kind of key that has none.
static std::string fingerprintOf(const _qxPublicKey& key) {
  LogNull quiet;
  StringBuffer text;
  return std::string(key.getFingerprint(text, quiet) ? text.view() : "");
}

// Goes by the public key inside the certificate, so the result equals the one for the private key
// that belongs to it. It is empty too when that public key cannot be read.
static std::string fingerprintOf(const Certificate& cert) {
  LogNull quiet;
  _qxPublicKey key;
  return cert.getCertPublicKey(key, quiet) ? fingerprintOf(key) : "";
}

void Pkcs12::clear() { *this = {}; }

bool Pkcs12::checkNoKeyIsLeftOut(LogBase& log) const {
  return !m_hasLeftOutKey ||
         refuse("The loaded PFX has a private key that could not be read. The result would lack it.", log);
}

Certificate* Pkcs12::getCert(int index) const {
  // A negative index becomes a huge size_t, so this one comparison refuses both ends of the range.
  return size_t(index) < m_certs.size() ? m_certs[size_t(index)].get() : nullptr;
}

const UnshroudedKey2* Pkcs12::getPrivateKey(int index) const {
  return size_t(index) < m_privateKeys.size() ? m_privateKeys[size_t(index)].get() : nullptr;
}

bool Pkcs12::hasKeyNamed(std::string_view friendlyName) const {
  return std::ranges::any_of(m_privateKeys,
                             [&](auto& key) { return sameNoCase(key->bagAttrs.friendlyName.view(), friendlyName); });
}

Certificate* Pkcs12::getPrimaryCert() const {
  // The search goes in the order of the certificates. front() has something to give, because
  // certsWithKeyOf lists at least the certificate it was asked about.
  const auto withKey = std::ranges::find_if(m_certs, [](auto& cert) { return cert->hasPrivateKey(); });
  return withKey != m_certs.end() ? certsWithKeyOf(**withKey).front().get() : getCert(0);
}

std::vector<Ref<Certificate>> Pkcs12::certsWithKeyOf(const Certificate& cert) const {
  std::vector<Ref<Certificate>> same;
  for (const Ref<Certificate>& each : m_certs) {
    if (each->hasPrivateKey() && (each.get() == &cert || each->x509().hasSameKey(cert.x509()))) same.push_back(each);
  }
  sortBestFirst(same);
  return same;
}

// Some writers give a key's ID to its whole chain, and others write no ID at all.
void Pkcs12::populateWithKeys(LogBase& log) {
  const LogContextExitor context(log, "populateWithKeys");
  log.LogDataLong("numPrivateKeys", numPrivateKeys());
  if (m_privateKeys.empty()) return;
  using Marks = std::pair<std::string_view, std::string>;  // local ID and fingerprint; empty: any
  // Holds the first certificate for each pair of marks: both together, the ID alone, the
  // fingerprint alone. The views point into the certificates' attributes, which must not change
  // while the map is in use. Say a CA with ID 1 and fingerprint B comes before the leaf with ID 1
  // and fingerprint A: the key (1, A) finds the leaf by both marks, where the ID alone would have
  // given the CA.
  std::map<Marks, Certificate*> firstWith;
  for (const Ref<Certificate>& cert : m_certs) {
    const auto [id, fingerprint] = Marks(cert->bagAttributes.localKeyId.view(), fingerprintOf(*cert));
    for (const Marks& marks : {Marks(id, fingerprint), Marks(id, ""), Marks("", fingerprint)})
      firstWith.emplace(marks, cert.get());
  }
  // A certificate that lacks one of the marks has entered the empty pair as well. Left in, that
  // entry would match a key that lacks one too, whatever certificate it is.
  firstWith.erase(Marks());
  for (const auto& key : m_privateKeys) {
    const auto [id, fingerprint] = Marks(key->bagAttrs.localKeyId.view(), fingerprintOf(key->key));
    // Lets addPrivateKey recognise a key that came with the file.
    m_keyFingerprints.insert(fingerprint);
    for (const Marks& marks : {Marks(id, fingerprint), Marks(id, ""), Marks("", fingerprint)}) {
      if (const auto owner = firstWith.find(marks); owner != firstWith.end()) {
        owner->second->setPrivateKey(key->key, log);
        break;
      }
    }
    giveToRenewed(key->key, log);
  }
}

// A renewed certificate often has the old key, which still opens what was encrypted for the old one.
void Pkcs12::giveToRenewed(const _qxPublicKey& key, LogBase& log) {
  const std::string fingerprint = fingerprintOf(key);
  for (const Ref<Certificate>& cert : m_certs) {
    // Two empty fingerprints say nothing about the keys, so they must not count as equal. A
    // certificate that has a key already keeps it.
    if (!fingerprint.empty() && !cert->hasPrivateKey() && fingerprintOf(*cert) == fingerprint)
      cert->setPrivateKey(key, log);
  }
}

void Pkcs12::addPrivateKey(std::unique_ptr<UnshroudedKey2> key, LogBase& log) {
  if (m_keyFingerprints.insert(fingerprintOf(key->key)).second) {
    m_privateKeys.push_back(std::move(key));
  } else {
    log.LogInfo("This private key is already present.");
  }
}

Certificate* Pkcs12::findCopyOf(const Certificate& cert) const {
  // The whole encoding has to match. A renewed certificate with the same key therefore counts as
  // another one.
  const auto held = std::ranges::find_if(m_certs, [&](auto& each) { return each->x509().der() == cert.x509().der(); });
  return held == m_certs.end() ? nullptr : held->get();
}

Certificate& Pkcs12::appendCopy(Certificate& cert) {
  Certificate& copy = *m_certs.emplace_back(Certificate::createFromX509Ref(Ref<TolvaneX509>(&cert.x509())));
  // The owner's lock covers this container, but not the certificate of the caller, whose
  // attributes are read here.
  const CritSecExitor lock(&cert);
  copy.bagAttributes.copyFrom(cert.bagAttributes);
  copy.bagAttributes.localKeyId.clear();  // it spoke of a key in another file
  return copy;
}

void Pkcs12::mergeAdditionalCerts(const UnshroudedKey2& key, const std::vector<Ref<Certificate>>& chain, LogBase& log) {
  const LogContextExitor context(log, "mergeAdditionalCerts");
  if (chain.empty()) return;
  const auto hold = [this](Certificate& cert) -> Certificate& {
    Certificate* const held = findCopyOf(cert);
    return held ? *held : appendCopy(cert);
  };
  Certificate& own = hold(*chain.front());
  // An ID that is there already stays, since it may tie the certificate to a key of the loaded
  // file; the friendly name below is replaced instead.
  if (own.bagAttributes.localKeyId.isEmpty()) own.bagAttributes.localKeyId.copyFrom(key.bagAttrs.localKeyId);
  if (!key.bagAttrs.friendlyName.isEmpty()) own.bagAttributes.friendlyName.setStringSb(key.bagAttrs.friendlyName);
  if (fingerprintOf(own) == fingerprintOf(key.key)) own.setPrivateKey(key.key, log);
  // The check for an empty chain above is what makes subspan(1) valid.
  for (const Ref<Certificate>& issuer : std::span(chain).subspan(1)) hold(*issuer);
}

Certificate& Pkcs12::addCertOnce(Certificate& cert, LogBase& log) {
  if (Certificate* const held = findCopyOf(cert)) return *held;
  Certificate& copy = appendCopy(cert);
  // The new certificate may belong to a key that is already here; giveToRenewed passes over those
  // that have theirs.
  for (const auto& key : m_privateKeys) giveToRenewed(key->key, log);
  return copy;
}

}  // namespace tolvane
