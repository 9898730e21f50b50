/*
 * Reads a folder of certificate files once, in the constructor, and afterwards only answers from
 * memory. Each readable file goes through addFile, which takes it as one certificate or as PEM
 * blocks; a text it returns becomes a line in m_skipped. Keys are paired only with certificates of
 * their own file.
 */
#include "pki/certstore/store_folder.h"

#include "core/log/log_base.h"
#include "core/string/text_view.h"
#include "crypto/keys/pem_keys.h"
#include "pki/x509/certificate.h"
#include "platform/cert_folder.h"

namespace tolvane {

StoreFolder::StoreFolder(const std::string& path) {
  readCertFolder(path, [&](const CertFile& file) {
    if (const char* const problem = file.problem ? file.problem : addFile(file))
      m_skipped.push_back(file.path + ": " + problem);
  });
}

bool StoreFolder::addCert(std::string_view anyForm) {
  LogNull log;
  const Ref<Certificate> cert = Certificate::createFromBinary(anyForm, nullptr, log);
  if (cert) m_certs.emplace_back(&cert->x509());
  return bool(cert);
}

const char* StoreFolder::addFile(const CertFile& file) {
  // DER is tested first, since its bytes may contain the PEM marker as plain text.
  if (!beginsAsDer(file.bytes) && file.bytes.find("-----BEGIN") != std::string_view::npos) return addPemFile(file);
  return addCert(file.bytes) ? nullptr : "It holds no certificate.";
}

const char* StoreFolder::addPemFile(const CertFile& file) {
  const size_t first = m_certs.size();
  const char* problem = nullptr;
  std::vector<PemBlock> keyBlocks;
  PemScanner scanner(file.bytes);
  for (PemBlock block; scanner.next(block);) {
    if (block.isPrivateKey()) keyBlocks.push_back(block);
    // A damaged certificate is noted, but the blocks after it are still read.
    if ((block.isCertificate() || sameNoCase(block.label, "PKCS7")) && !addCert(block.body))
      problem = "A certificate in it is damaged.";
  }
  if (m_certs.size() == first) return "It holds no certificate.";
  // The certificates stay in m_certs; only the keys are dropped.
  if (!keyBlocks.empty() && !file.secret) return "Its private key is not used, since others may read it.";

  LogNull log;
  int64_t roundsLeft = kMostIterations;
  for (_qxPublicKey key; const PemBlock& block : keyBlocks) {
    if (!loadPemKey(block, XString(), roundsLeft, key, log)) {
      problem = "Its private key is encrypted or cannot be read.";
      continue;
    }
    // No break at a match: a key that fits two certificates, such as an old one and its renewal,
    // is kept once for each.
    for (size_t i = first; i < m_certs.size(); i++) {
      if (!m_certs[i]->matchesKey(key)) continue;
      Key& kept = m_keys.emplace_back();
      kept.cert = m_certs[i].get();
      // An entry whose key could not be written must go, or findKeyDer would offer it.
      if (!key.toPrivKeyDer(true, kept.der, log)) m_keys.pop_back();
    }
  }
  return problem;
}

const DataBuffer* StoreFolder::findKeyDer(const TolvaneX509& cert) const {
  for (const Key& key : m_keys) {
    // By bytes and not by address, so a copy loaded elsewhere finds its key as well.
    if (key.cert->der() == cert.der()) return &key.der;
  }
  return nullptr;
}

void StoreFolder::logSkipped(LogBase& log) const {
  for (const std::string& line : m_skipped) log.LogData("skippedInStore", line.c_str());
}

}  // namespace tolvane
