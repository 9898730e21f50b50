/*
 * Turns certificates, chains, PEM and PFX input into Certificate objects and puts them in one
 * CertMgr, which also reads and writes the XML. Single certificates pass through addCertificate
 * and PFX input through addPkcs12, while PEM files go to importFile directly. The CertMgr is made
 * by the first call that needs it, and addTo hands its certificates to a source that other objects
 * search.
 */
#include "pki/certstore/cls_xml_cert_vault.h"

#include <new>

#include "core/log/refuse.h"
#include "crypto/secret.h"
#include "pki/cert/cls_cert.h"
#include "pki/cert/cls_cert_chain.h"
#include "pki/certstore/cert_import.h"
#include "pki/certstore/cert_mgr.h"
#include "pki/pkcs12/cls_pfx.h"

namespace tolvane {

// An empty result is a failure too, so the parsers never get zero bytes from here.
static bool decodeArgument(const XString& encoded, const XString& encoding, DataBuffer& out, LogBase& log) {
  if (out.appendEncoded(encoded.getUtf8(), encoding.getUtf8()) && !out.isEmpty()) return true;
  return refuse("0 bytes after decoding..", "encoding", encoding, log);
}

// Defined here and not in the header, since Ref needs the whole CertMgr to release it and the
// header only declares its name.
ClsXmlCertVault::ClsXmlCertVault() = default;
ClsXmlCertVault::~ClsXmlCertVault() = default;
ClsXmlCertVault* ClsXmlCertVault::createNew() { return new (std::nothrow) ClsXmlCertVault; }

// The reference stays good after the lock ends, since m_vault is set once and not replaced while
// this object lives.
CertMgr& ClsXmlCertVault::vault() {
  const CritSecExitor lock(this);
  if (!m_vault) m_vault = Ref<CertMgr>(new CertMgr);
  return *m_vault;
}

bool ClsXmlCertVault::addTo(SystemCerts& source, LogBase& log) {
  // Asks m_vault itself, because vault() would make one and the test could never fail. The lock
  // ends with this statement, before the certificates are handed over.
  if (const CritSecExitor lock(this); !m_vault) return refuse("Nothing was ever put into this vault.", log);
  return source.addCertVault(vault(), log);
}

// Even reading the password makes the vault, after which addTo no longer refuses.
void ClsXmlCertVault::get_MasterPassword(XString& out) { vault().getMasterPassword(out); }
void ClsXmlCertVault::put_MasterPassword(const XString& password) { vault().setMasterPassword(password); }

// A failed parse arrives here as a null certificate, so callers pass their results on unchecked.
bool ClsXmlCertVault::addCertificate(const Ref<Certificate>& cert, LogBase& log) {
  return cert ? vault().importCertificate(*cert, log) : refuse("No certificate", log);
}

bool ClsXmlCertVault::AddCert(ClsCert* cert) {
  MethodFrame frame(*this, "AddCert");
  return frame.done(checkObjectArg(cert, frame.log) && addCertificate(cert->getCertificate(), frame.log));
}

bool ClsXmlCertVault::AddCertChain(ClsCertChain* chain) {
  MethodFrame frame(*this, "AddCertChain");
  if (!checkObjectArg(chain, frame.log)) return false;
  const int count = chain->get_NumCerts();
  frame.log.LogDataLong("numCerts", count);
  bool ok = true;
  // The &= lets the loop go on after a failure: if the second of three is refused, the first and
  // third are still tried and the result is false. An empty chain gives true.
  for (int i = 0; i < count; i++) ok &= addCertificate(chain->getCertificate(i), frame.log);
  return frame.done(ok);
}

bool ClsXmlCertVault::AddCertBinary(const DataBuffer& bytes) {
  MethodFrame frame(*this, "AddCertBinary");
  return frame.done(addCertificate(Certificate::createFromBinary(bytes.view(), nullptr, frame.log), frame.log));
}

bool ClsXmlCertVault::AddCertString(const XString& text) {
  MethodFrame frame(*this, "AddCertString");
  return frame.done(addCertificate(Certificate::createFromBinary(text.view(), nullptr, frame.log), frame.log));
}

bool ClsXmlCertVault::AddCertEncoded(const XString& encoded, const XString& encoding) {
  MethodFrame frame(*this, "AddCertEncoded");
  DataBuffer bytes;
  return frame.done(decodeArgument(encoded, encoding, bytes, frame.log) &&
                    addCertificate(Certificate::createFromBinary(bytes.view(), nullptr, frame.log), frame.log));
}

bool ClsXmlCertVault::AddCertFile(const XString& path) {
  MethodFrame frame(*this, "AddCertFile");
  frame.log.LogDataX("path", path);
  return frame.done(addCertificate(Certificate::createFromFile(path.getUtf8(), nullptr, frame.log), frame.log));
}

bool ClsXmlCertVault::AddPemFile(const XString& pathOrText, const XString& password) {
  MethodFrame frame(*this, "AddPemFile");
  std::vector<Ref<Certificate>> certs;
  return frame.done(importPemCerts(pathOrText, &password, certs, frame.log) &&
                    vault().importFile(certs, password, frame.log));
}

bool ClsXmlCertVault::addPkcs12(const Pkcs12& pkcs12, const XString& password, LogBase& log) {
  const LogContextExitor context(log, "importPkcs12");
  if (!vault().importFile(pkcs12.certs(), password, log)) return false;
  log.LogInfo("PFX imported successfully.");
  return true;
}

bool ClsXmlCertVault::addPfxData(const DataBuffer& bytes, const XString& password, LogBase& log) {
  const LogContextExitor context(log, "importPfxData");
  Pkcs12 pkcs12;
  // Parsed into a local object first, so a PFX that cannot be read never touches the vault.
  return pkcs12.pkcs12FromDb(bytes, password, log) && addPkcs12(pkcs12, password, log);
}

bool ClsXmlCertVault::AddPfx(ClsPfx* pfx) {
  MethodFrame frame(*this, "AddPfx");
  if (!checkObjectArg(pfx, frame.log)) return false;
  // Held until the import ends, so that the password and the contents belong to the same state of
  // the Pfx.
  const CritSecExitor pfxLock(pfx);
  XBurnAfterUsing password;
  pfx->getPfxPassword(password, frame.log);
  return frame.done(addPkcs12(pfx->getPkcs12(), password, frame.log));
}

bool ClsXmlCertVault::AddPfxBinary(const DataBuffer& bytes, const XString& password) {
  MethodFrame frame(*this, "AddPfxBinary");
  return frame.done(addPfxData(bytes, password, frame.log));
}

bool ClsXmlCertVault::AddPfxEncoded(const XString& encoded, const XString& encoding, const XString& password) {
  MethodFrame frame(*this, "AddPfxEncoded");
  // A PFX can hold private keys, so its bytes go into SecretBytes, where AddCertEncoded uses a
  // plain buffer.
  SecretBytes bytes;
  return frame.done(decodeArgument(encoded, encoding, bytes, frame.log) && addPfxData(bytes, password, frame.log));
}

bool ClsXmlCertVault::AddPfxFile(const XString& path, const XString& password) {
  MethodFrame frame(*this, "AddPfxFile");
  SecretBytes bytes;
  return frame.done(bytes.loadFileX(path, frame.log) && addPfxData(bytes, password, frame.log));
}

bool ClsXmlCertVault::GetXml(XString& out) {
  MethodFrame frame(*this, "GetXml");
  return frame.done(vault().getXml(out, frame.log));
}

bool ClsXmlCertVault::toXString(XString& out) {
  LogNull log;
  return vault().getXml(out, log);
}

bool ClsXmlCertVault::LoadXml(const XString& text) {
  MethodFrame frame(*this, "LoadXml");
  return frame.done(vault().loadXml(text, frame.log));
}

bool ClsXmlCertVault::LoadXmlFile(const XString& path) {
  MethodFrame frame(*this, "LoadXmlFile");
  return frame.done(vault().loadXmlFile(path.getUtf8(), frame.log));
}

bool ClsXmlCertVault::SaveXml(const XString& path) {
  MethodFrame frame(*this, "SaveXml");
  return frame.done(vault().saveXml(path.getUtf8(), frame.log));
}

}  // namespace tolvane
