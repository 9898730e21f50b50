// Cert: how a certificate gets into the object, and the forms in which it goes out.
#include <new>

#include "core/classes/cls_bin_data.h"
#include "core/log/refuse.h"
#include "io/staged_file.h"
#include "pki/cert/cls_cert.h"
#include "text/content_coding.h"

namespace tolvane {

ClsCert* ClsCert::createNew() { return new (std::nothrow) ClsCert; }

// Gives the new object its own set of known certificates, with this one in it. Null for cert makes
// finishLoad fail, and the half-made object is freed.
ClsCert* ClsCert::createFromCert(Certificate* cert, LogBase& log) {
  auto created = Ref<ClsCert>::adopt(createNew());
  return created && created->finishLoad(cert, log) ? created.release() : nullptr;
}

// Bypasses finishLoad, which would add the certificate to the shared set. Null for cert is
// accepted and gives an empty object, so cloning an empty ClsCert yields an empty one and not
// null.
ClsCert* ClsCert::createSharing(Certificate* cert, SystemCerts& known) {
  ClsCert* const created = createNew();
  if (!created) return nullptr;
  created->m_cert = Ref<Certificate>(cert);
  created->setSystemCerts(&known);
  return created;
}

ClsCert* ClsCert::cloneClsCert() {
  const CritSecExitor lock(this);
  return createSharing(m_cert.get(), *getSystemCerts());
}

Ref<Certificate> ClsCert::getCertificate() {
  const CritSecExitor lock(this);
  return m_cert;
}

// Puts the object's own certificate first, and callers can rely on that. finishLoad also adds it
// to the known certificates, so it can turn up a second time further back.
std::vector<Ref<Certificate>> ClsCert::getSigners() {
  const CritSecExitor lock(this);
  std::vector<Ref<Certificate>> signers;
  if (!m_cert) return signers;
  signers.push_back(m_cert);
  // One that came out of a message knows the certificates of all senders that were met beside it.
  if (SystemCerts& companions = *getSystemCerts(); !companions.hasMetMessages())
    companions.forEachCertificate([&](Certificate* other) { signers.emplace_back(other); });
  return signers;
}

bool ClsCert::needCert(LogBase& log) const { return m_cert || refuse("No certificate", log); }

// Replaces the certificate and drops the verdict of VerifySignature with it. Setting m_cert
// directly on an object in use would let the old verdict speak for the new certificate;
// createSharing may do so because its object is new and has none.
void ClsCert::setCert(Certificate* cert) {
  m_cert = Ref<Certificate>(cert);
  m_verdict.reset();
}

// Must run before the parsing and not after it: the parser is handed getSystemCerts() and can put
// issuers there, which a later clearing would throw away.
void ClsCert::beginLoad() {
  setCert(nullptr);
  clearSystemCerts();
}

// Sets the certificate even when it is null, so a failed parse leaves the object empty instead of
// with the old one. A good one is also added to the known certificates.
bool ClsCert::finishLoad(Certificate* cert, LogBase& log) {
  setCert(cert);
  return cert && getSystemCerts()->addCertificate_2(cert, log);
}

bool ClsCert::loadFromBinary(std::string_view bytes, LogBase& log) {
  const CritSecExitor lock(this);
  beginLoad();
  // The Ref that createFromBinary returns lives until the end of this statement, which is long
  // enough for setCert to take a reference of its own. Storing the bare pointer in a variable
  // first would leave it dangling.
  return finishLoad(Certificate::createFromBinary(bytes, getSystemCerts(), log).get(), log);
}

bool ClsCert::LoadFromFile(const XString& path) {
  MethodFrame frame(*this, "LoadFromFile");
  frame.log.LogDataX("path", path);
  beginLoad();
  return frame.done(
      finishLoad(Certificate::createFromFile(path.getUtf8(), getSystemCerts(), frame.log).get(), frame.log));
}

bool ClsCert::LoadFromBinary(const DataBuffer& bytes) {
  MethodFrame frame(*this, "LoadFromBinary");
  return frame.done(loadFromBinary(bytes.view(), frame.log));
}

bool ClsCert::LoadFromBd(ClsBinData* source) {
  MethodFrame frame(*this, "LoadFromBd");
  DataBuffer bytes;
  return frame.done(checkObjectArg(source, frame.log) && source->GetBinary(bytes) &&
                    loadFromBinary(bytes.view(), frame.log));
}

// Leaves the clearing to its callers, and this is the whole difference between them:
// LoadFromBase64 calls beginLoad first, SetFromEncoded does not and so keeps the known issuers.
bool ClsCert::loadEncoded(const XString& text, LogBase& log) {
  return finishLoad(Certificate::createFromBase64OrPem(text.view(), getSystemCerts(), log).get(), log);
}

bool ClsCert::LoadFromBase64(const XString& text) {
  // Decided before a frame is opened, so such a call appears in the log as LoadPem alone.
  if (text.containsSubstringUtf8("BEGIN CERTIFICATE")) return LoadPem(text);
  MethodFrame frame(*this, "LoadFromBase64");
  beginLoad();
  return frame.done(loadEncoded(text, frame.log));
}

bool ClsCert::SetFromEncoded(const XString& text) {
  MethodFrame frame(*this, "SetFromEncoded");
  return frame.done(loadEncoded(text, frame.log));
}

bool ClsCert::LoadPem(const XString& text) {
  MethodFrame frame(*this, "LoadPem");
  beginLoad();
  const Ref<Certificate> cert = Certificate::createFromPemCertificate(text.view(), getSystemCerts(), frame.log);
  return frame.done(finishLoad(cert.get(), frame.log));
}

// Takes the place of finishLoad for certificates that a search in SystemCerts has found, and does
// not add them there again. When nothing was found, the object stays empty.
bool ClsCert::takeFound(Certificate* found, LogBase& log) {
  setCert(found);
  return found || refuse("Failed to find certificate.", log);
}

bool ClsCert::LoadByCommonName(const XString& commonName) {
  MethodFrame frame(*this, "LoadByCommonName");
  frame.log.LogDataX("commonName", commonName);
  // Comes before the search, so that certificates known from an earlier load are not among those
  // searched. The other searches keep the same order.
  beginLoad();
  return frame.done(takeFound(getSystemCerts()->findByCommonName(commonName.getUtf8(), frame.log), frame.log));
}

bool ClsCert::LoadByEmailAddress(const XString& emailAddress) {
  MethodFrame frame(*this, "LoadByEmailAddress");
  frame.log.LogDataX("emailAddress", emailAddress);
  beginLoad();
  return frame.done(takeFound(getSystemCerts()->findByEmailAddr(emailAddress.getUtf8(), frame.log), frame.log));
}

bool ClsCert::LoadByIssuerAndSerialNumber(const XString& issuerCN, const XString& serialNumber) {
  MethodFrame frame(*this, "LoadByIssuerAndSerialNumber");
  frame.log.LogDataX("issuerCN", issuerCN);
  frame.log.LogDataX("serialNumber", serialNumber);
  beginLoad();
  return frame.done(takeFound(
      getSystemCerts()->findCertificate(serialNumber.getUtf8(), issuerCN.getUtf8(), nullptr, frame.log), frame.log));
}

bool ClsCert::LoadFromSmartcard(const XString& preferredCsp) {
  MethodFrame frame(*this, "LoadFromSmartcard");
  frame.quiet();
  frame.log.LogDataX("preferredCsp", preferredCsp);
  // Only the certificate goes; without beginLoad the known issuers stay. The method then fails in
  // any case.
  setCert(nullptr);
  frame.log.LogInfo("This system has no providers of smart cards.");
  return refuse("Unable to get the key provider certificate.", frame.log);
}

bool ClsCert::ExportCertDer(DataBuffer& out) {
  MethodFrame frame(*this, "ExportCertDer");
  out.clear();
  return frame.done(needCert(frame.log) && m_cert->getCertDer(out));
}

bool ClsCert::ExportCertDerBd(ClsBinData* out) {
  MethodFrame frame(*this, "ExportCertDerBd");
  // Filled before the BinData is touched, so a failed export adds nothing to it. What it held
  // before stays in front of the new bytes.
  DataBuffer der;
  return frame.done(checkObjectArg(out, frame.log) && needCert(frame.log) && m_cert->getCertDer(der) &&
                    out->AppendBinary(der));
}

bool ClsCert::ExportCertDERFile(const XString& path) {
  MethodFrame frame(*this, "ExportCertDERFile");
  frame.quiet();
  return needCert(frame.log) && m_cert->saveDerToFile(path, frame.log);
}

bool ClsCert::SaveToFile(const XString& path) {
  MethodFrame frame(*this, "SaveToFile");
  return frame.done(needCert(frame.log) && m_cert->saveDerToFile(path, frame.log));
}

// Shared by the exports that differ merely in which member of Certificate writes the text. out is
// cleared ahead of inspect, so it is empty when no certificate is loaded.
bool ClsCert::exportText(const char* method, bool (Certificate::*append)(StringBuffer&) const, XString& out) {
  out.clear();
  return inspect(method, [&](LogBase&) { return (*m_cert.*append)(out.getUtf8Sb_rw()); });
}

bool ClsCert::GetEncoded(XString& out) { return exportText("GetEncoded", &Certificate::getBase64Der, out); }
bool ClsCert::ExportCertPEM(XString& out) { return exportText("ExportCertPEM", &Certificate::getPem, out); }
bool ClsCert::X509PKIPathv1(XString& out) { return exportText("X509PKIPathv1", &Certificate::getPkiPathBase64, out); }

// Opens no frame and so logs nothing; an empty object gives false and an empty text.
bool ClsCert::toXString(XString& out) {
  out.clear();
  const Ref<Certificate> cert = getCertificate();
  return cert && cert->getBase64Der(out.getUtf8Sb_rw());
}

bool ClsCert::ExportCertPEMFile(const XString& path) {
  return inspect("ExportCertPEMFile", [&](LogBase& log) {
    StringBuffer pem;
    // The text is complete in memory before the file is opened, so a failure of getPem does not
    // touch an existing file.
    return m_cert->getPem(pem) && pem.saveToFile(path.getUtf8(), log);
  });
}

bool ClsCert::ExportCertXml(XString& out) {
  out.clear();
  return inspect("ExportCertXml", [&](LogBase& log) { return m_cert->x509().getXml(out, log); });
}

bool ClsCert::PemFileToDerFile(const XString& pemPath, const XString& derPath) {
  MethodFrame frame(*this, "PemFileToDerFile");
  frame.quiet();
  StringBuffer text;  // any kind of PEM block, a private key too
  DataBuffer der;
  // Both buffers are marked before anything is read, because the file may hold a private key.
  text.setSecureFlag(true);
  der.setSecureFlag(true);
  if (!text.loadFromFile(pemPath, frame.log)) return false;
  text.trimWhitespace();
  // The searches below look for "\n---" and "\n\n", which would miss lines that end in CR LF.
  text.toLF();
  if (!text.beginsWith("---")) return refuse("The file does not begin with a PEM block.", frame.log);

  constexpr size_t kNone = std::string_view::npos;
  std::string_view body = text.view();
  if (body.find('\n') == kNone) return refuse("Failed to find base64 content", frame.log);
  // Drops the BEGIN line but keeps its line break, so that the next search also finds an END line
  // that follows at once. With "-----BEGIN X-----\nAAEC\n-----END X-----", this leaves
  // "\nAAEC\n-----END X-----" and the next step "\nAAEC". Without an END line, find gives npos and
  // substr keeps the rest.
  body.remove_prefix(body.find('\n'));
  body = body.substr(0, body.find("\n---"));
  // Base64 has no colon, so one here means header lines between BEGIN and the data. The data
  // starts after the blank line that ends them; without such a line the block is refused.
  if (body.find(':') != kNone) {
    if (body.find("\n\n") == kNone) return refuse("Failed to find base64 content after header", frame.log);
    body.remove_prefix(body.find("\n\n"));
  }
  // Catches an END mark that does not start on its own line: "\nAAEC-----END X-----" passes the
  // search for "\n---" unchanged and is cut to "\nAAEC" here.
  body = body.substr(0, body.find('-'));
  // The body still contains its line breaks, so the decoder has to skip them. "AAEC" gives the
  // three bytes 0, 1, 2. A result without bytes is refused, so no empty file is written.
  if (!ContentCoding::decodeBase64(body.data(), body.size(), der) || der.isEmpty())
    return refuse("Failed to find base64 content", frame.log);
  // Looks at the whole text and not just the converted first block, so a file with a certificate
  // followed by a private key is also written through saveSecret. The label may have words before
  // it, as in "RSA PRIVATE KEY".
  return text.containsSubstring("PRIVATE KEY") ? saveSecret(der.view(), derPath, frame.log)
                                               : der.saveToFileUtf8(derPath.getUtf8(), &frame.log);
}

}  // namespace tolvane
