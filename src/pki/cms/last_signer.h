// The base of the public classes that tell who signed the message that they verified last. It is used under their lock.
// Objects that it returns are the caller's.
#pragma once
#include <atomic>

#include "pki/cms/cms_model.h"

namespace tolvane {

class ClsCert;
class ClsCertChain;

class _clsLastSignerCerts {
 public:
  virtual ~_clsLastSignerCerts() = default;

  /// How many certificates have signed.
  int32_t get_NumSignerCerts() const { return m_numSigners; }

 protected:
  void clearLastSigningCertInfo();
  void setLastSigningCertInfo(const Pkcs7& message, LogBase& log);
  void setLastSigners(std::vector<CheckedSigner> signers);

  ClsCert* getSignerCert(int32_t index, SystemCerts& known, LogBase& log) const;  // seeks its issuers in `known`
  ClsCertChain* getSignerCertChain(int32_t index, SystemCerts& known, LogBase& log) const;
  bool getSigningTime(int32_t index, TolvaneSysTime& out, LogBase& log) const;
  bool hasSignatureSigningTime(int32_t index, LogBase& log) const;

 private:
  const CheckedSigner* signerAt(int32_t index) const;
  const char* signingTimeAt(int32_t index, LogBase& log) const;  // null when there is none

  std::vector<CheckedSigner> m_signers;
  std::atomic<int32_t> m_numSigners{0};
};

}  // namespace tolvane
