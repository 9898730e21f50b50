// Pem: reading PEM text and PKCS#7 bundles.
#include "core/call/progress.h"
#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "crypto/keys/pem_keys.h"
#include "crypto/secret.h"
#include "pki/pem/cls_pem.h"
#include "text/content_coding.h"

namespace tolvane {

namespace {

bool isAborted(ProgressMonitor* monitor, LogBase& log) {
  // Without a monitor there is nobody to ask, and the work goes on.
  if (!monitor || !monitor->abortCheck(log)) return false;
  log.LogError("Aborted by application.");
  return true;
}

bool decodeBody(std::string_view base64, DataBuffer& out, LogBase& log) {
  // Base64 that decodes to nothing counts as a failure too, so callers get at least one byte.
  return (ContentCoding::decodeBase64(base64.data(), base64.size(), out) && !out.isEmpty()) ||
         refuse("Failed to base64 decode", log);
}

void readBagAttributes(const PemBlock& block, SafeBagAttributes& out, LogBase& log) {
  if (!block.bagAttributes.empty()) out.setBagAttributes(StringBuffer(block.bagAttributes).getString(), log);
}

}  // namespace

// Sorts one block into the list for its label. It changes the lists directly, so the caller must
// hold the lock, as loadPem does.
bool ClsPem::addBlock(const PemBlock& block, const XString& password, int64_t& roundsLeft, ProgressMonitor* monitor,
                      LogBase& log) {
  if (block.isPrivateKey() || block.isPublicKey()) {
    _qxPublicKey key;
    if (!loadPemKey(block, password, roundsLeft, key, log) || !addKey(key, block.isPrivateKey(), log)) return false;
    // The last private key is the one addKey has just appended. This must stay behind the
    // successful add, or the attributes would land on another key.
    if (block.isPrivateKey()) readBagAttributes(block, m_privateKeys.back()->bagAttrs, log);
  } else if (block.isCertificate()) {
    const Ref<Certificate> cert = Certificate::createFromBase64OrPem(block.body, getSystemCerts(), log);
    // An unreadable certificate gives null here; the attributes are skipped and addCertificate
    // turns the null into a failure.
    if (cert) readBagAttributes(block, cert->bagAttributes, log);
    return addCertificate(cert.get(), log);
  } else if (sameNoCase(block.label, "PKCS7")) {
    DataBuffer bundle;
    return decodeBody(block.body, bundle, log) && addBundle(bundle.view(), monitor, log);
  } else if (sameNoCase(block.label, "CERTIFICATE REQUEST") || sameNoCase(block.label, "NEW CERTIFICATE REQUEST")) {
    // The body is stored as it stands, so damaged base64 in a request or a revocation list is not
    // noticed while loading.
    m_csrs.emplace_back(block.body);
  } else if (sameNoCase(block.label, "X509 CRL")) {
    m_crls.emplace_back(block.body);
  } else {
    // An unknown label is no failure: a text made up of such blocks alone loads with success and
    // adds nothing.
    log.LogInfo("Blocks of this type are passed over.");
  }
  return true;
}

bool ClsPem::addBareKey(std::string_view base64, LogBase& log) {
  SecretBytes der;
  _qxPublicKey key;
  if (!decodeBody(base64, der, log) || !key.loadAnyDer(der, log))
    return refuse("The text has no PEM block and is no key in base64.", log);
  // There is no label to go by, so the key itself decides whether it joins the private or the
  // public ones.
  return addKey(key, key.isPrivateKey(), log);
}

bool ClsPem::loadPem(std::string_view text, const XString& password, ProgressMonitor* monitor, LogBase& log) {
  const CritSecExitor lock(this);
  // The old items go before the text is looked at, so a load that fails does not bring them back.
  if (!m_appendMode) clearItems();
  bool ok = true;
  // One count for the whole text, handed by reference to each block rather than started anew for
  // every key.
  int64_t roundsLeft = kMostIterations;
  PemScanner scanner(text);
  for (PemBlock block; scanner.next(block);) {
    log.LogData("itemType", StringBuffer(block.label).getString());
    // A bad block is remembered but doesn't end the loop: if the second of three fails, the first
    // and third are added and the result is false. An abort does end it, and keeps what was added
    // so far.
    if (!addBlock(block, password, roundsLeft, monitor, log)) ok = refuse("Failed to add PEM item.", log);
    if (isAborted(monitor, log)) return false;
  }
  scanner.logCutBlock(log);
  // Only a text without any BEGIN line is tried as a bare key; one whose blocks all failed is not.
  return scanner.sawBegin() ? ok : addBareKey(text, log);
}

bool ClsPem::addBundle(std::string_view bundle, ProgressMonitor* monitor, LogBase& log) {
  std::vector<std::string_view> certs;
  if (!certsOfPkcs7(bundle, certs)) {
    // Helps a caller who passed PEM text to the wrong method; the call fails all the same.
    if (bundle.find("-----BEGIN") != bundle.npos) log.LogInfo("This is PEM text, which LoadPem and LoadPemFile read.");
    return refuse("ASN.1 does not seem to be PKCS7 (p7b).", log);
  }
  if (log.m_verboseLogging) log.LogDataInt64("numPkcs7Certs", int64_t(certs.size()));
  for (const std::string_view der : certs) {
    // Unlike loadPem, this stops at the first bad certificate. Those before it stay in the list.
    if (!addCertificate(Certificate::createFromX509Ref(TolvaneX509::loadX509Der(der, log)).get(), log))
      return refuse("Failed to create cert from DER.", log);
    if (isAborted(monitor, log)) return false;
  }
  return true;
}

bool ClsPem::loadP7b(std::string_view bundle, ProgressMonitor* monitor, LogBase& log) {
  const CritSecExitor lock(this);
  if (!m_appendMode) clearItems();
  return addBundle(bundle, monitor, log);
}

bool ClsPem::LoadPem(const XString& text, const XString& password, ProgressEvent* events) {
  MethodFrame frame(*this, "LoadPem");
  ProgressMonitorPtr progress(events, m_heartbeatMs, m_percentDoneScale);
  return frame.done(loadPem(text.view(), password, progress.getPm(), frame.log));
}

bool ClsPem::LoadPemFile(const XString& path, const XString& password, ProgressEvent* events) {
  MethodFrame frame(*this, "LoadPemFile");
  frame.log.LogDataX("path", path);
  // Done before the file is read, so that a missing file leaves the object as empty as an
  // unreadable text would. loadPem clears again, which then changes nothing.
  if (!m_appendMode) clearItems();
  // The text may contain unencrypted private keys, hence a string type that is wiped after use.
  XBurnAfterUsing text;
  if (!text.loadTextFile(path.getUtf8(), "utf-8", &frame.log)) return refuse("Failed to load PEM file.", frame.log);
  ProgressMonitorPtr progress(events, m_heartbeatMs, m_percentDoneScale);
  return frame.done(loadPem(text.view(), password, progress.getPm(), frame.log));
}

bool ClsPem::LoadP7b(const DataBuffer& bundle, ProgressEvent* events) {
  MethodFrame frame(*this, "LoadP7b");
  ProgressMonitorPtr progress(events, m_heartbeatMs, m_percentDoneScale);
  return frame.done(loadP7b(bundle.view(), progress.getPm(), frame.log));
}

bool ClsPem::LoadP7bFile(const XString& path, ProgressEvent* events) {
  MethodFrame frame(*this, "LoadP7bFile");
  if (!m_appendMode) clearItems();
  DataBuffer bundle;
  ProgressMonitorPtr progress(events, m_heartbeatMs, m_percentDoneScale);
  // The bundle is parsed only if the file could be loaded; otherwise the result is false, with the
  // old items already gone unless appending.
  return frame.done(bundle.loadFileX(path, frame.log) && loadP7b(bundle.view(), progress.getPm(), frame.log));
}

}  // namespace tolvane
