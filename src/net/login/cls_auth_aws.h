// The public class AuthAws: the settings with which requests to Amazon Web Services are signed. Any thread may call it.
#pragma once
#include "core/call/cls_base.h"
#include "core/string/xstring.h"
#include "net/login/aws_sign.h"

namespace tolvane {

/// How `Rest` signs requests for Amazon's services: see `Rest.SetAuthAws`.
class ClsAuthAws : public ClsBase {
 public:
  ClsAuthAws() { m_secretKey.setSecureX(true); }
  static ClsAuthAws* createNew();  // null when memory runs out

  /// The access key.
  void get_AccessKey(XString& out) { get(m_accessKey, out); }
  void put_AccessKey(const XString& text) { put(text, m_accessKey); }
  /// The secret key.
  void get_SecretKey(XString& out) { get(m_secretKey, out); }
  void put_SecretKey(const XString& text) { put(text, m_secretKey); }
  /// The region of the service, `us-east-1` at first.
  void get_Region(XString& out) { get(m_region, out); }
  void put_Region(const XString& text) { putPlace(text, m_region, m_ownRegion); }
  /// The service, such as `s3`.
  void get_ServiceName(XString& out) { get(m_serviceName, out); }
  void put_ServiceName(const XString& text) { putPlace(text, m_serviceName, m_ownServiceName); }
  /// 4, as at first, or 2.
  int32_t get_SignatureVersion();
  void put_SignatureVersion(int32_t version);  // 2 or 4
  /// The resource in signatures of version 2, if it must not be found out.
  void get_CanonicalizedResourceV2(XString& out) { get(m_canonicalizedResourceV2, out); }
  void put_CanonicalizedResourceV2(const XString& text) { put(text, m_canonicalizedResourceV2); }
  /// The MD5 of the body, if it must not be computed.
  void get_PrecomputedMd5(XString& out) { get(m_precomputedMd5, out); }
  void put_PrecomputedMd5(const XString& text) { put(text, m_precomputedMd5); }
  /// The SHA-256 of the body, if it must not be computed.
  void get_PrecomputedSha256(XString& out) { get(m_precomputedSha256, out); }
  void put_PrecomputedSha256(const XString& text) { put(text, m_precomputedSha256); }

  void copyToSigner(_qxAwsS3& signer);
  bool isS3();  // by the service's name

  // Rest corrects region and service for its host. Several Rest objects may share these settings, so each begins with
  // what the script has set. What that sets later stays as it is.
  void beginToFollowHost();
  bool followsHost();
  void correctRegion(const XString& region) { put(region, m_region); }
  void correctServiceName(const XString& name) { put(name, m_serviceName); }

 private:
  void get(const XString& from, XString& out);
  void put(const XString& text, XString& to);
  void putPlace(const XString& text, XString& used, XString& own);

  int32_t m_signatureVersion = 4;
  XString m_accessKey, m_secretKey, m_region{"us-east-1"}, m_serviceName;
  XString m_ownRegion{"us-east-1"}, m_ownServiceName;  // as the script has set them
  bool m_followsHost = false;
  XString m_canonicalizedResourceV2, m_precomputedMd5, m_precomputedSha256;
};

}  // namespace tolvane
