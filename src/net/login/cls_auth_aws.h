// The public class AuthAws: the settings with which requests to Amazon Web Services are signed. Any thread may call it.
#pragma once
#include "core/call/cls_base.h"
#include "core/string/xstring.h"
#include "net/login/aws_sign.h"

namespace tolvane {

class ClsAuthAws : public ClsBase {
 public:
  ClsAuthAws() { m_secretKey.setSecureX(true); }
  static ClsAuthAws* createNew();  // null when memory runs out

  void get_AccessKey(XString& out) { get(m_accessKey, out); }
  void put_AccessKey(const XString& text) { put(text, m_accessKey); }
  void get_SecretKey(XString& out) { get(m_secretKey, out); }
  void put_SecretKey(const XString& text) { put(text, m_secretKey); }
  void get_Region(XString& out) { get(m_region, out); }
  void put_Region(const XString& text) { put(text, m_region); }
  void get_ServiceName(XString& out) { get(m_serviceName, out); }
  void put_ServiceName(const XString& text) { put(text, m_serviceName); }
  int32_t get_SignatureVersion();
  void put_SignatureVersion(int32_t version);  // 2 or 4
  // What takes the place of values that would be computed.
  void get_CanonicalizedResourceV2(XString& out) { get(m_canonicalizedResourceV2, out); }
  void put_CanonicalizedResourceV2(const XString& text) { put(text, m_canonicalizedResourceV2); }
  void get_PrecomputedMd5(XString& out) { get(m_precomputedMd5, out); }
  void put_PrecomputedMd5(const XString& text) { put(text, m_precomputedMd5); }
  void get_PrecomputedSha256(XString& out) { get(m_precomputedSha256, out); }
  void put_PrecomputedSha256(const XString& text) { put(text, m_precomputedSha256); }

  void copyToSigner(_qxAwsS3& signer);
  bool isS3();  // by the service's name

 private:
  void get(const XString& from, XString& out);
  void put(const XString& text, XString& to);

  int32_t m_signatureVersion = 4;
  XString m_accessKey, m_secretKey, m_region{"us-east-1"}, m_serviceName;
  XString m_canonicalizedResourceV2, m_precomputedMd5, m_precomputedSha256;
};

}  // namespace tolvane
