// The public class AuthAzureAD: an access token for a program that signs in with a secret of its own, from the token
// service of a directory (a "tenant"). Any thread may call it.
#pragma once
#include "http/streams/cls_cloud_token.h"

namespace tolvane {

/// Access tokens for a program that signs in to a directory with a secret of its own.
/// - Set `RequireSslCertVerify` on the `Socket`: else nobody checks who gets the secret.
class ClsAuthAzureAD : public _clsCloudToken {
 public:
  ClsAuthAzureAD() { m_clientSecret.setSecureX(true); }
  static ClsAuthAzureAD* createNew();  // null when memory runs out

  /// Asks for a token over a socket that is connected to the token service.
  bool ObtainAccessToken(ClsSocket* connection, ProgressEvent* events);
  /// Seconds until the token ends; 0 without one.
  int32_t get_NumSecondsRemaining() { return secondsRemaining(m_lifetime); }

  /// The id of the directory.
  void get_TenantId(XString& out) { read(m_tenantId, out); }
  void put_TenantId(const XString& id) { write(m_tenantId, id); }
  /// The id of your program in the directory.
  void get_ClientId(XString& out) { read(m_clientId, out); }
  void put_ClientId(const XString& id) { write(m_clientId, id); }
  /// The secret of your program.
  void get_ClientSecret(XString& out) { read(m_clientSecret, out); }
  void put_ClientSecret(const XString& secret) { write(m_clientSecret, secret); }
  /// The resource that the token is for.
  void get_Resource(XString& out) { read(m_resource, out); }
  void put_Resource(const XString& resource) { write(m_resource, resource); }

 private:
  XString m_tenantId, m_clientId, m_clientSecret, m_resource;
};

}  // namespace tolvane
