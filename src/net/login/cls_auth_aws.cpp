#include "net/login/cls_auth_aws.h"

namespace tolvane {

ClsAuthAws* ClsAuthAws::createNew() { return new (std::nothrow) ClsAuthAws; }

void ClsAuthAws::get(const XString& from, XString& out) {
  const CritSecExitor lock(this);
  out.copyFromX(from);
}

void ClsAuthAws::put(const XString& text, XString& to) {
  const CritSecExitor lock(this);
  to.copyFromX(text);
}

void ClsAuthAws::putPlace(const XString& text, XString& used, XString& own) {
  const CritSecExitor lock(this);
  used.copyFromX(text);
  own.copyFromX(text);
  m_followsHost = false;
}

void ClsAuthAws::beginToFollowHost() {
  const CritSecExitor lock(this);
  m_region.copyFromX(m_ownRegion);
  m_serviceName.copyFromX(m_ownServiceName);
  m_followsHost = true;
}

bool ClsAuthAws::followsHost() {
  const CritSecExitor lock(this);
  return m_followsHost;
}

int32_t ClsAuthAws::get_SignatureVersion() {
  const CritSecExitor lock(this);
  return m_signatureVersion;
}

void ClsAuthAws::put_SignatureVersion(int32_t version) {
  const CritSecExitor lock(this);
  m_signatureVersion = version <= 2 ? 2 : 4;
}

void ClsAuthAws::copyToSigner(_qxAwsS3& signer) {
  const CritSecExitor lock(this);
  signer.m_signatureVersion = m_signatureVersion;
  signer.m_accessKey.setStringSb(m_accessKey.getUtf8Sb());
  signer.m_secretKey.setStringSb(m_secretKey.getUtf8Sb());
  signer.m_region.setStringSb(m_region.getUtf8Sb());
  signer.m_serviceName.setStringSb(m_serviceName.getUtf8Sb());
  signer.m_payloadHash.setStringSb(m_precomputedSha256.getUtf8Sb());
}

bool ClsAuthAws::isS3() {
  const CritSecExitor lock(this);
  return m_serviceName.equalsIgnoreCaseAscii("s3");
}

}  // namespace tolvane
