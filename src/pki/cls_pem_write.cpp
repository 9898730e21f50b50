// Pem: its items as PEM text, and one by one in an encoding.
#include "core/refuse.h"
#include "core/text_view.h"
#include "crypto/cls_private_key.h"
#include "crypto/encode_by_name.h"
#include "crypto/secret.h"
#include "pki/cls_pem.h"
#include "text/content_coding.h"

namespace tolvane {

namespace {

bool decodeStored(const std::string& base64, DataBuffer& out) {
  return ContentCoding::decodeBase64(base64.data(), base64.size(), out);
}

bool writeStored(const char* label, const std::vector<std::string>& items, StringBuffer& out) {
  for (DataBuffer der; const std::string& base64 : items) {
    if (!decodeStored(base64, der)) return false;
    _qxPublicKey::derToPem(label, der, out);
  }
  return true;
}

// "C=US, CN=Test" becomes "subject=/C=US/CN=Test".
void writeNameLine(const char* title, const XString& name, StringBuffer& out) {
  if (name.isEmpty()) return;
  StringBuffer text(name.view());
  for (const std::string part :
       {"CN", "SN", "SERIALNUMBER", "C", "L", "ST", "S", "STREET", "O", "OU", "T", "G", "E", "UID", "DC"})
    text.replaceFirstOccurrence((", " + part + "=").c_str(), ("/" + part + "=").c_str());
  // Whoever makes a certificate chooses its names, and must not be able to write a block of his own here.
  text.removeControlChars();
  text.replaceAllOccurrences("----", "- - - - ");
  out.append3(title, text.getString(), "\r\n");
}

bool writePrivateKey(const _qxPublicKey& key, bool traditional, const ClsPem::WriteOptions& options, StringBuffer& out,
                     LogBase& log) {
  if (!options.encryptAlg || options.encryptAlg->isEmpty()) return key.toPrivateKeyPem(traditional, out, log);
  XString name(options.encryptAlg->getUtf8());
  name.trim2();
  name.toLowerCase();
  int cipherId, keyBits, ivLength;
  ClsPrivateKey::pkcs8EncryptParams(name, cipherId, keyBits, ivLength);
  return key.toPrivateKeyEncryptedPem(traditional, *options.password, cipherId, keyBits, ivLength, out, log);
}

}  // namespace

bool ClsPem::writeKeys(const WriteOptions& options, StringBuffer& out, LogBase& log) {
  log.LogDataLong("numPublicKeys", get_NumPublicKeys());
  const bool shortForm = m_publicKeyFormat.equalsUtf8("pkcs1");
  for (const auto& key : m_publicKeys) {
    // A private key that was added as a public one is protected like the others. The long form of a curve key spells
    // the curve out, which few programs read.
    if (!(key->isPrivateKey() ? writePrivateKey(*key, shortForm, options, out, log)
                              : key->toPublicKeyPem(shortForm || key->isEcc(), out, log)))
      return false;
  }
  log.LogDataLong("numPrivateKeys", get_NumPrivateKeys());
  for (const auto& item : m_privateKeys) {
    if (options.extendedAttrs) {
      item->bagAttrs.exportPemBagAttributes(out, log);
      item->key.keyAttributesText(out, log);
    }
    if (!writePrivateKey(item->key, m_privateKeyFormat.equalsUtf8("pkcs1"), options, out, log)) return false;
  }
  return true;
}

bool ClsPem::writeCerts(const WriteOptions& options, StringBuffer& out, LogBase& log) {
  log.LogDataLong("numCerts", get_NumCerts());
  if (options.noCaCerts && m_certs.size() > 1) log.LogInfo("Only exporting the client cert...");
  for (const Ref<Certificate>& cert : m_certs) {
    const LogContextExitor context(log, "certificate");
    XString subject, issuer;
    cert->getSubjectDN(subject, log);
    cert->getIssuerDN(issuer, log);
    log.LogDataX("subjectDN", subject);
    log.LogDataX("issuerDN", issuer);
    if (options.extendedAttrs) {
      const CritSecExitor lock(cert.get());
      cert->bagAttributes.exportPemBagAttributes(out, log);
      writeNameLine("subject=/", subject, out);
      if (!issuer.equalsX(subject)) writeNameLine("issuer=/", issuer, out);
    }
    if (!cert->getPem(out)) return false;
    if (options.noCaCerts) break;
  }
  return true;
}

bool ClsPem::toPem(const WriteOptions& options, XString& out, LogBase& log) {
  const CritSecExitor lock(this);
  out.setSecureX(true);
  out.clear();
  StringBuffer& text = out.getUtf8Sb_rw();
  if (!options.noKeys && !writeKeys(options, text, log)) return false;
  log.LogDataLong("numCsrs", get_NumCsrs());
  log.LogDataLong("numCrls", get_NumCrls());
  return writeStored("CERTIFICATE REQUEST", m_csrs, text) && writeStored("X509 CRL", m_crls, text) &&
         (options.noCerts || writeCerts(options, text, log));
}

bool ClsPem::ToPem(XString& out) {
  MethodFrame frame(*this, "ToPem");
  return frame.done(toPem({}, out, frame.log));
}

bool ClsPem::toXString(XString& out) {
  LogNull log;
  return toPem({}, out, log);
}

bool ClsPem::ToPemEx(bool extendedAttrs, bool noKeys, bool noCerts, bool noCaCerts, const XString& encryptAlg,
                     const XString& password, XString& out) {
  MethodFrame frame(*this, "ToPemEx");
  frame.log.LogDataLong("bExtendedAttrs", extendedAttrs);
  frame.log.LogDataLong("bNoKeys", noKeys);
  frame.log.LogDataLong("bNoCerts", noCerts);
  frame.log.LogDataLong("bNoCaCerts", noCaCerts);
  frame.log.LogDataX("encryptAlg", encryptAlg);
  return frame.done(toPem({extendedAttrs, noKeys, noCerts, noCaCerts, &encryptAlg, &password}, out, frame.log));
}

bool ClsPem::getCsrDer(int index, DataBuffer& out) {
  const CritSecExitor lock(this);
  return size_t(index) < m_csrs.size() && decodeStored(m_csrs[size_t(index)], out);
}

bool ClsPem::GetEncodedItem(const XString& itemType, const XString& itemSubType, const XString& encoding, int32_t index,
                            XString& out) {
  MethodFrame frame(*this, "GetEncodedItem");
  LogBase& log = frame.log;
  log.LogDataLong("index", index);
  log.LogDataX("itemType", itemType);
  log.LogDataX("itemSubType", itemSubType);
  log.LogDataX("encoding", encoding);
  out.clear();
  const auto typeHas = [&](const char* word) { return itemType.containsSubstringNoCaseUtf8(word); };
  const auto isNamed = [](const XString& text, const char* name) { return sameNoCase(trimmedView(text.view()), name); };
  const size_t at = size_t(index);

  SecretBytes der;
  bool found;
  if (typeHas("public")) {
    found = hasIndex(m_publicKeys, index, log) &&
            m_publicKeys[at]->toPubKeyDer(isNamed(itemSubType, "pkcs1") || m_publicKeys[at]->isEcc(), der, log);
  } else if (typeHas("private")) {
    found = hasIndex(m_privateKeys, index, log) &&
            m_privateKeys[at]->key.toPrivKeyDer(!isNamed(itemSubType, "pkcs8"), der, log);
  } else if (typeHas("cert")) {
    found = hasIndex(m_certs, index, log) && m_certs[at]->getCertDer(der);
  } else if (typeHas("csr") || typeHas("crl")) {
    const std::vector<std::string>& items = typeHas("csr") ? m_csrs : m_crls;
    found = hasIndex(items, index, log) && decodeStored(items[at], der);
    if (found && isNamed(encoding, "base64")) return frame.done(out.setFromUtf8(items[at].c_str()));
  } else {
    return refuse("Unrecognized item type", log);
  }
  return frame.done(found && encodeByName(der, encoding, out, log));
}

}  // namespace tolvane
