// The public class AuthGoogle: an access token for a service account of Google's cloud, which signs its request with
// the private key of the account. Any thread may call it.
#pragma once
#include <algorithm>

#include "core/object/ref.h"
#include "core/string/number_text.h"
#include "http/streams/cls_cloud_token.h"
#include "pki/pkcs12/cls_pfx.h"

namespace tolvane {

class _qxPublicKey;

/// Access tokens for a service account of Google's cloud.
/// - Set `RequireSslCertVerify` on the `Socket`: else nobody checks who gets the request.
class ClsAuthGoogle : public _clsCloudToken {
 public:
  ClsAuthGoogle() { m_jsonKey.setSecureX(true); }
  static ClsAuthGoogle* createNew();  // null when memory runs out

  /// Asks for a token over a socket that is connected to the token service.
  bool ObtainAccessToken(ClsSocket* connection, ProgressEvent* events);
  /// Seconds until the token ends; 0 without one.
  int32_t get_NumSecondsRemaining() { return secondsRemaining(m_expireNumSeconds); }

  /// The text of the account's JSON key file. Of this and `SetP12`, the one that is set last counts.
  void get_JsonKey(XString& out) { read(m_jsonKey, out); }
  void put_JsonKey(const XString& json);
  /// The account's key as a `Pfx`. It needs the `EmailAddress`, too.
  bool SetP12(ClsPfx* key);
  /// The key that `SetP12` got.
  ClsPfx* GetP12();
  /// The address of the service account, if the JSON key doesn't tell it.
  void get_EmailAddress(XString& out) { read(m_emailAddress, out); }
  void put_EmailAddress(const XString& address) { write(m_emailAddress, address); }

  /// The user to act for; empty: none.
  void get_SubEmailAddress(XString& out) { read(m_subEmailAddress, out); }
  void put_SubEmailAddress(const XString& address) { write(m_subEmailAddress, address); }
  /// What the token shall allow.
  void get_Scope(XString& out) { read(m_scope, out); }
  void put_Scope(const XString& scope) { write(m_scope, scope); }
  /// How long the token shall live, up to 3600 seconds.
  int32_t get_ExpireNumSeconds() const { return m_expireNumSeconds; }
  void put_ExpireNumSeconds(int32_t n) { m_expireNumSeconds = std::clamp(n, 1, 3600); }
  /// When the token begins, in seconds since 1970; 0: now.
  int64_t get_Iat() const { return m_iat; }
  void put_Iat(int64_t time) { m_iat = std::min(time, kMostCountable); }

 private:
  bool loadKey(_qxPublicKey& key, XString& issuer, LogBase& log);
  bool buildAssertion(StringBuffer& out, LogBase& log);

  XString m_jsonKey, m_emailAddress, m_subEmailAddress, m_scope;
  Ref<ClsPfx> m_pfx;
  std::atomic<int32_t> m_expireNumSeconds{3600};
  std::atomic<int64_t> m_iat{0};
};

}  // namespace tolvane
