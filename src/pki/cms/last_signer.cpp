/*
 * Keeps the signers of the message verified last and answers questions about them by index. A
 * verification replaces the list through setLastSigners, and the lookups for certificate, chain
 * and signing time share signerAt for their range check. The count is stored a second time beside
 * the list and has to change with it.
 */
#include "pki/cms/last_signer.h"

#include "pki/cert/cls_cert.h"
#include "pki/cert/cls_cert_chain.h"
#include "text/sys_time.h"

namespace tolvane {

void _clsLastSignerCerts::clearLastSigningCertInfo() {
  m_signers.clear();
  m_numSigners = 0;
}

void _clsLastSignerCerts::setLastSigningCertInfo(const Pkcs7& message, LogBase& log) {
  const LogContextExitor context(log, "setLastSigningCertInfo");
  setLastSigners(message.signers());
  log.LogDataLong("numCerts", m_numSigners);
}

void _clsLastSignerCerts::setLastSigners(std::vector<CheckedSigner> signers) {
  m_signers = std::move(signers);
  // Counted from the member after the move, when the new list is in place; the parameter may be
  // empty by then.
  m_numSigners = int32_t(m_signers.size());
}

const CheckedSigner* _clsLastSignerCerts::signerAt(int32_t index) const {
  // A negative index becomes a huge size_t, so the single comparison rejects it as well as one
  // past the end; -1 fails however long the list is.
  return size_t(index) < m_signers.size() ? &m_signers[size_t(index)] : nullptr;
}

ClsCert* _clsLastSignerCerts::getSignerCert(int32_t index, SystemCerts& known, LogBase& log) const {
  const LogContextExitor context(log, "getSignerCert");
  if (const CheckedSigner* signer = signerAt(index)) return ClsCert::createSharing(signer->cert.get(), known);
  log.LogError("Invalid index.");
  log.LogDataLong("index", index);
  log.LogDataLong("num_signer_certs", m_numSigners);
  return nullptr;
}

ClsCertChain* _clsLastSignerCerts::getSignerCertChain(int32_t index, SystemCerts& known, LogBase& log) const {
  const LogContextExitor context(log, "getSignerCertChain");
  log.LogDataLong("index", index);
  if (const CheckedSigner* signer = signerAt(index))
    return ClsCertChain::constructCertChain(*signer->cert, known, false, log);
  log.LogError("No signer cert at the given index.");
  return nullptr;
}

const char* _clsLastSignerCerts::signingTimeAt(int32_t index, LogBase& log) const {
  log.LogDataLong("index", index);
  const CheckedSigner* const signer = signerAt(index);
  if (!signer || signer->signingTime.empty()) {
    log.LogError(signer ? "No timestamp included in digital signature." : "Index out of range.");
    return nullptr;
  }
  log.LogData("timestamp", signer->signingTime.c_str());
  // Points into m_signers, so it holds only until the list is replaced or cleared. getSigningTime
  // therefore converts it at once.
  return signer->signingTime.c_str();
}

bool _clsLastSignerCerts::getSigningTime(int32_t index, TolvaneSysTime& out, LogBase& log) const {
  const char* const digits = signingTimeAt(index, log);
  return digits && out.setFromUtcTimeDigits(digits);
}

bool _clsLastSignerCerts::hasSignatureSigningTime(int32_t index, LogBase& log) const {
  const bool has = signingTimeAt(index, log) != nullptr;
  log.LogDataLong("hasSignatureTimestamp", has);
  return has;
}

}  // namespace tolvane
