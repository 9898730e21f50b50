// What a PFX file (PKCS#12, RFC 7292) holds: certificates and private keys, each in the order of the file or of adding.
// It is used under the lock of its owner.
#pragma once
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "core/lists/text_map.h"
#include "pki/pkcs12/secret_key.h"
#include "pki/pkcs12/unshrouded_key.h"
#include "pki/x509/certificate.h"

namespace tolvane {

inline constexpr OidBytes kOidKeyBag("1.2.840.113549.1.12.10.1.1"), kOidShroudedKeyBag("1.2.840.113549.1.12.10.1.2"),
    kOidCertBag("1.2.840.113549.1.12.10.1.3"), kOidSecretBag("1.2.840.113549.1.12.10.1.5");

class Pkcs12 {
 public:
  // Replaces the content, and gives each key to its certificate. After a failure what was read so far stays.
  // The password may be a JSON object: {"integrity": for the MAC, "privKeys": for the rest, "skipPrivateKeys": true}.
  bool pkcs12FromDb(const DataBuffer& pfxDer, const XString& password, LogBase& log);
  bool pkcs12ToDb(const XString& password, DataBuffer& out, LogBase& log) const;  // replaces out
  void clear();
  // Before the keys are written elsewhere: false when one of the file could not be read, and would now get lost.
  bool checkNoKeyIsLeftOut(LogBase& log) const;

  // What these return stays the container's; null for an index out of range.
  int numCerts() const { return int(m_certs.size()); }
  int numPrivateKeys() const { return int(m_privateKeys.size()); }
  const std::vector<Ref<Certificate>>& certs() const { return m_certs; }
  Certificate* getCert(int index) const;
  const UnshroudedKey2* getPrivateKey(int index) const;
  bool hasKeyNamed(std::string_view friendlyName) const;
  const std::vector<std::unique_ptr<Pkcs12SecretKey>>& secretKeys() const { return m_secretKeys; }

  // The best one for the first private key that has a certificate, else the first; null when there is none.
  Certificate* getPrimaryCert() const;
  // Those that share its private key, the best one first.
  std::vector<Ref<Certificate>> certsWithKeyOf(const Certificate& cert) const;

  // The certificates that are added are copies: the caller's own get neither a key nor an attribute.
  void addPrivateKey(std::unique_ptr<UnshroudedKey2> key, LogBase& log);  // unless it is there already
  // The key's own certificate comes first. Those that are here already are not added again.
  void mergeAdditionalCerts(const UnshroudedKey2& key, const std::vector<Ref<Certificate>>& chain, LogBase& log);
  Certificate& addCertOnce(Certificate& cert, LogBase& log);  // without a key, unless that is here; gives the copy
  void addSecretKey(std::unique_ptr<Pkcs12SecretKey> key) { m_secretKeys.push_back(std::move(key)); }

 private:
  class Reader;
  static std::string digestOfPassword(const XString& password);
  void populateWithKeys(LogBase& log);
  void giveToRenewed(const _qxPublicKey& key, LogBase& log);
  Certificate* findCopyOf(const Certificate& cert) const;
  Certificate& appendCopy(Certificate& cert);

  std::vector<Ref<Certificate>> m_certs;
  std::vector<std::unique_ptr<UnshroudedKey2>> m_privateKeys;
  std::vector<std::unique_ptr<Pkcs12SecretKey>> m_secretKeys;
  TextSet<> m_keyFingerprints;
  bool m_hasLeftOutKey = false;
  // What is written back as it came: what a password protects, of a kind that is not known, only under the same one.
  std::string m_openBags, m_sealedBags, m_sealedUnder;  // the last is a digest of the password
};

}  // namespace tolvane
