// JavaKeyStore: adding, changing and removing entries.
#include <algorithm>

#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "crypto/keys/cls_private_key.h"
#include "crypto/secret.h"
#include "pki/cert/cls_cert.h"
#include "pki/cert/cls_cert_chain.h"
#include "pki/jks/cls_java_key_store.h"
#include "text/decode_key.h"

namespace tolvane {

static void getSubjectAlias(const Certificate& cert, XString& out, LogBase& log) {
  cert.getSubjectDN(out, log);
  out.trim2();
  out.toLowerCase();
}

static void getShortAlias(ClsCert& cert, XString& out) {
  const Ref<Certificate> held = cert.getCertificate();
  const auto found = [&](bool present) {
    out.trim2();
    return present && !out.isEmpty();
  };
  if (!found(held->x509().getSubjectPart(kOidCommonName, out)) && !found(held->x509().getSubjectPart(kOidEmail, out)) &&
      !found(cert.getFriendlyName(out)))
    held->getSerialNumber(out);
}

// An entry with an alias that the script gives is replaced, as its certificate or key may have been renewed.
template <class Entry>
static void addOrRenew(std::vector<Entry>& entries, Entry entry) {
  const auto old = std::ranges::find_if(entries, [&](const Entry& each) { return each.isMeantBy(entry.alias); });
  if (old == entries.end() || entry.alias.empty()) {
    entries.push_back(std::move(entry));
  } else {
    *old = std::move(entry);
  }
}

bool ClsJavaKeyStore::setKeyEntry(ClsPrivateKey& key, ClsCertChain& chain, XString& alias, bool isGiven,
                                  const XString& password, LogBase& log) {
  for (const char quote : {'\'', '"'}) alias.removeCharOccurances(quote);
  log.LogDataX("alias", alias);
  DataBuffer protectedKey;
  if (!key.toJksProtectedKey(password, protectedKey, log)) return refuse("Failed to create JKS protected key.", log);
  if (m_requireCompleteChain && !chain.get_ReachesRoot())
    return refuse("The certificate chain was not completed to a root.", log);
  log.LogDataLong("privateKeyCertChainLen", chain.get_NumCerts());
  const std::string name = isGiven ? std::string(alias.view()) : m_file.unusedAlias(alias.view());
  JksPrivateKey entry{JksEntry::named(name), std::string(protectedKey.view()), chain.getCertificates()};
  addOrRenew(m_file.privateKeys, std::move(entry));
  log.LogInfo("success.");
  return true;
}

bool ClsJavaKeyStore::addJksPrivateKey(ClsCert& cert, std::string_view givenAlias, const XString& password,
                                       LogBase& log) {
  const LogContextExitor context(log, "addJksPrivateKey");
  const CritSecExitor lock(&cert);
  const auto key = Ref<ClsPrivateKey>::adopt(cert.exportPrivateKey(log));
  if (!key) return false;
  XString alias(std::string(trimmedView(givenAlias)).c_str());
  const bool isGiven = !alias.isEmpty();
  if (!isGiven) getShortAlias(cert, alias);
  alias.removeCharOccurances('=');
  cert.mergeSysCerts(*this, log);
  const auto chain = Ref<ClsCertChain>::adopt(cert.getCertChain(m_requireCompleteChain, log));
  if (chain) return setKeyEntry(*key, *chain, alias, isGiven, password, log);
  if (m_requireCompleteChain) log.LogInfo("With RequireCompleteChain the chain must end in a root.");
  return refuse("Failed to get cert chain.", log);
}

bool ClsJavaKeyStore::addPrivateKey2(ClsPrivateKey& key, ClsCertChain& chain, std::string_view givenAlias,
                                     const XString& password, LogBase& log) {
  const LogContextExitor context(log, "addPrivateKey2");
  XString alias(std::string(givenAlias).c_str());
  if (log.m_verboseLogging) log.LogDataX("xAlias0", alias);
  log.LogDataLong("numCertsInChain", chain.get_NumCerts());
  const Ref<Certificate> own = chain.getCertificate(0);
  if (!own) return refuse("The certificate chain is empty.", log);
  const bool isGiven = !alias.isEmpty();
  if (!isGiven) getSubjectAlias(*own, alias, log);
  return setKeyEntry(key, chain, alias, isGiven, password, log);
}

bool ClsJavaKeyStore::introduceCert(ClsCert& cert, LogBase& log) {
  const Ref<Certificate> held = cert.getCertificate();
  if (!held) return false;
  XString subject;
  held->getSubjectDN(subject, log);
  log.LogDataX("certSubjectDN", subject);
  if (held->hasPrivateKey()) log.LogInfo("has private key...");
  return held->hasPrivateKey();
}

bool ClsJavaKeyStore::AddPrivateKey(ClsCert* cert, const XString& alias, const XString& password) {
  MethodFrame frame(*this, "AddPrivateKey");
  if (!checkObjectArg(cert, frame.log)) return false;
  if (!introduceCert(*cert, frame.log)) return refuse("This cert has no private key.", frame.log);
  return frame.done(addJksPrivateKey(*cert, alias.view(), password, frame.log));
}

bool ClsJavaKeyStore::addSecretKey(const char* keyText, const char* encoding, std::string_view algorithm,
                                   std::string_view alias, const XString& password, LogBase& log) {
  constexpr uint32_t kShortestKey = 4;
  const LogContextExitor context(log, "addSecretKey");
  SecretBytes key;
  const bool decoded = decodeKey(std::string_view(keyText), encoding, key, log);
  if (!decoded || key.getSize() < kShortestKey) {
    log.LogError(decoded ? "Invalid secret key." : "Invalid encoded string.");
    log.LogDataUint32("numKeyBytes", key.getSize());
    log.LogData("encoding", encoding);
    return false;
  }
  return sealSecretKey(key.view(), algorithm, alias, password, log);
}

bool ClsJavaKeyStore::sealSecretKey(std::string_view key, std::string_view algorithm, std::string_view alias,
                                    const XString& password, LogBase& log) {
  SealedKey sealed;
  if (!sealed.sealKey(password, key, algorithm, log)) return refuse("Unable to seal key.", log);
  addOrRenew(m_file.secretKeys, {JksEntry::named(alias), std::move(sealed)});
  return true;
}

bool ClsJavaKeyStore::AddSecretKey(const XString& keyText, const XString& encoding, const XString& algorithm,
                                   const XString& alias, const XString& password) {
  MethodFrame frame(*this, "AddSecretKey");
  return frame.done(
      addSecretKey(keyText.getUtf8(), encoding.getUtf8(), algorithm.view(), alias.view(), password, frame.log));
}

void ClsJavaKeyStore::appendTrustedCertEntry(Certificate& cert, std::string_view alias) {
  m_file.trustedCerts.push_back({JksEntry::named(alias), Ref<Certificate>(&cert)});
}

void ClsJavaKeyStore::trustUnderItsSubject(Certificate& cert, LogBase& log) {
  const auto isSame = [&](const JksTrustedCert& entry) { return entry.cert->x509().der() == cert.x509().der(); };
  if (std::ranges::any_of(m_file.trustedCerts, isSame)) return;
  XString alias;
  getSubjectAlias(cert, alias, log);
  appendTrustedCertEntry(cert, alias.view());
}

bool ClsJavaKeyStore::AddTrustedCert(ClsCert* cert, const XString& alias) {
  MethodFrame frame(*this, "AddTrustedCert");
  if (!checkObjectArg(cert, frame.log)) return false;
  const Ref<Certificate> held = cert->getCertificate();
  if (!held) return refuse("no certificate.", frame.log);
  const auto renewed = std::ranges::find_if(m_file.trustedCerts, [&](const JksTrustedCert& entry) {
    return entry.isMeantBy(alias.view()) && entry.cert->x509().subjectValues() == held->x509().subjectValues();
  });
  if (renewed != m_file.trustedCerts.end()) m_file.trustedCerts.erase(renewed);
  appendTrustedCertEntry(*held, alias.view());
  return frame.done(true);
}

JksEntry* ClsJavaKeyStore::entryAt(int entryType, int index, LogBase& log) {
  if (entryType == kTrustedCert && size_t(index) < m_file.trustedCerts.size())
    return &m_file.trustedCerts[size_t(index)];
  if (entryType == kPrivateKey && size_t(index) < m_file.privateKeys.size()) return &m_file.privateKeys[size_t(index)];
  if (entryType == kTrustedCert || entryType == kPrivateKey) {
    log.LogDataLong("indexOutOfRange", index);
  } else {
    log.LogDataLong("invalidEntryType", entryType);
  }
  return nullptr;
}

bool ClsJavaKeyStore::ChangePassword(int32_t index, const XString& oldPassword, const XString& newPassword) {
  MethodFrame frame(*this, "ChangePassword");
  if (trimmedView(oldPassword.view()).empty() || trimmedView(newPassword.view()).empty())
    return refuse("Password cannot be the empty string.", frame.log);
  if (!entryAt(kPrivateKey, index, frame.log)) return false;
  const auto key = Ref<ClsPrivateKey>::adopt(getPrivateKeyAt(oldPassword, index, frame.log));
  if (!key) return refuse("Failed to load private key.", frame.log);
  DataBuffer protectedKey;
  if (!key->toJksProtectedKey(newPassword, protectedKey, frame.log))
    return refuse("Failed to create JKS protected key..", frame.log);
  m_file.privateKeys[size_t(index)].protectedKey = protectedKey.view();
  return frame.done(true);
}

bool ClsJavaKeyStore::RemoveEntry(int32_t entryType, int32_t index) {
  MethodFrame frame(*this, "RemoveEntry");
  if (!entryAt(entryType, index, frame.log)) return false;
  if (entryType == kTrustedCert) {
    m_file.trustedCerts.erase(m_file.trustedCerts.begin() + index);
  } else {
    m_file.privateKeys.erase(m_file.privateKeys.begin() + index);
  }
  return frame.done(true);
}

bool ClsJavaKeyStore::SetAlias(int32_t entryType, int32_t index, const XString& alias) {
  MethodFrame frame(*this, "SetAlias");
  const std::string_view trimmed = trimmedView(alias.view());
  if (trimmed.empty()) return refuse("Alias cannot be the empty string.", frame.log);
  JksEntry* const entry = entryAt(entryType, index, frame.log);
  if (entry) entry->alias = trimmed;
  return frame.done(entry != nullptr);
}

}  // namespace tolvane
