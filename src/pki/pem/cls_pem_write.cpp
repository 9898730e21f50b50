// Pem: its items as PEM text, as other kinds of store, and one by one in an encoding.
#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "crypto/encode_by_name.h"
#include "crypto/secret.h"
#include "pki/jks/cls_java_key_store.h"
#include "pki/pem/cls_pem.h"
#include "pki/pem/pem_export.h"
#include "pki/pkcs12/cls_pfx.h"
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

}  // namespace

// The form comes by value, since traditionalKeys is set twice here: from the public format for the
// first list, then from the private format for the second.
bool ClsPem::writeKeys(PemExport form, StringBuffer& out, LogBase& log) {
  log.LogDataLong("numPublicKeys", get_NumPublicKeys());
  // This also governs a private key in the public list: with "pkcs1" as the public format it is
  // written in traditional form, whatever the private format says.
  form.traditionalKeys = m_publicKeyFormat.equalsUtf8("pkcs1");
  for (const auto& item : m_publicKeys) {
    // A private key that was added as a public one is protected like the others.
    if (!(item->key.isPrivateKey() ? form.appendKey(*item, out, log)
                                   : item->key.toPublicKeyPem(form.traditionalKeys, out, log)))
      return false;
  }
  log.LogDataLong("numPrivateKeys", get_NumPrivateKeys());
  form.traditionalKeys = m_privateKeyFormat.equalsUtf8("pkcs1");
  return std::ranges::all_of(m_privateKeys, [&](const auto& item) { return form.appendKey(*item, out, log); });
}

// Writes public keys, private keys, requests, CRLs and certificates in that order, under one lock.
// noKeys drops both lists of keys, noCerts just the certificates. When a part fails, out keeps the
// text written before it.
bool ClsPem::toPem(PemExport form, XString& out, LogBase& log) {
  // With noCaCerts a Pem gives its first certificate, even if a later one has the key.
  form.clientHasKey = form.slashRepeatedParts = false;
  const CritSecExitor lock(this);
  out.setSecureX(true);
  out.clear();
  StringBuffer& text = out.getUtf8Sb_rw();
  if (!form.noKeys && !writeKeys(form, text, log)) return false;
  log.LogDataLong("numCsrs", get_NumCsrs());
  log.LogDataLong("numCrls", get_NumCrls());
  return writeStored("CERTIFICATE REQUEST", m_csrs, text) && writeStored("X509 CRL", m_crls, text) &&
         form.appendCerts(m_certs, text, log);
}

bool ClsPem::toPlainPem(XString& out, LogBase& log) {
  // PemExport holds references, so this string must live until toPem returns. Being empty, it
  // leaves the keys unencrypted.
  const XString none;
  return toPem({.encryptAlg = none, .password = none}, out, log);
}

bool ClsPem::ToPem(XString& out) {
  MethodFrame frame(*this, "ToPem");
  return frame.done(toPlainPem(out, frame.log));
}

bool ClsPem::toXString(XString& out) {
  LogNull log;
  return toPlainPem(out, log);
}

bool ClsPem::ToPemEx(bool extendedAttrs, bool noKeys, bool noCerts, bool noCaCerts, const XString& encryptAlg,
                     const XString& password, XString& out) {
  MethodFrame frame(*this, "ToPemEx");
  // The values are matched to the members by position. Four of them are bools, so a changed order
  // would still compile and swap the choices.
  const PemExport form{extendedAttrs, noKeys, noCerts, noCaCerts, encryptAlg, password};
  form.logChoices(frame.log);
  return frame.done(toPem(form, out, frame.log));
}

ClsJavaKeyStore* ClsPem::ToJks(const XString& alias, const XString& password) {
  MethodFrame frame(*this, "ToJks");
  auto store = Ref<ClsJavaKeyStore>::adopt(ClsJavaKeyStore::createNew());
  if (!store) return nullptr;
  store->put_RequireCompleteChain(false);
  return frame.done(store->addClsPem(*this, alias, password, frame.log) ? store.release() : nullptr);
}

ClsPfx* ClsPem::ToPfx() {
  MethodFrame frame(*this, "ToPfx");
  auto pfx = Ref<ClsPfx>::adopt(ClsPfx::createNew());
  return frame.done(pfx && pfx->loadClsPem(*this, frame.log) ? pfx.release() : nullptr);
}

bool ClsPem::getCsrDer(int index, DataBuffer& out) {
  const CritSecExitor lock(this);
  // The cast turns a negative index into a huge one, so one comparison refuses both ends: -1
  // becomes the largest size_t.
  return size_t(index) < m_csrs.size() && decodeStored(m_csrs[size_t(index)], out);
}

// The type is searched for words in a fixed order and the first hit decides. "Certificate Request"
// contains "cert" and gives a certificate, so a request has to be asked for with "csr".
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
            m_publicKeys[at]->key.toPubKeyDer(isNamed(itemSubType, "pkcs1"), der, log);
  } else if (typeHas("private")) {
    // The default is the reverse of that for public keys: an empty subtype passes false for a
    // public key, as it is not "pkcs1", but true here, as it is not "pkcs8".
    found = hasIndex(m_privateKeys, index, log) &&
            m_privateKeys[at]->key.toPrivKeyDer(!isNamed(itemSubType, "pkcs8"), der, log);
  } else if (typeHas("cert")) {
    found = hasIndex(m_certs, index, log) && m_certs[at]->getCertDer(der);
  } else if (typeHas("csr") || typeHas("crl")) {
    const std::vector<std::string>& items = typeHas("csr") ? m_csrs : m_crls;
    found = hasIndex(items, index, log) && decodeStored(items[at], der);
    // The stored text is given back as it is, once it has been found to decode. " Base64 " gets
    // here too, since isNamed trims and ignores case.
    if (found && isNamed(encoding, "base64")) return frame.done(out.setFromUtf8(items[at].c_str()));
  } else {
    return refuse("Unrecognized item type", log);
  }
  return frame.done(found && encodeByName(der, encoding, out, log));
}

}  // namespace tolvane
