// The public class AuthGoogle: an access token for a service account of Google's cloud, which signs its request with
// the private key of the account. Any thread may call it.
#pragma once
#include <algorithm>

#include "core/object/ref.h"
#include "http/streams/cls_cloud_token.h"
#include "pki/pkcs12/cls_pfx.h"

namespace tolvane {

class _qxPublicKey;

class ClsAuthGoogle : public _clsCloudToken {
 public:
  ClsAuthGoogle() { m_jsonKey.setSecureX(true); }
  static ClsAuthGoogle* createNew();  // null when memory runs out

  bool ObtainAccessToken(ClsSocket* connection, ProgressEvent* events);
  int32_t get_NumSecondsRemaining() { return secondsRemaining(m_expireNumSeconds); }

  // The account's key: the text of its JSON file, or else a PKCS#12 object with the EmailAddress.
  void get_JsonKey(XString& out) { read(m_jsonKey, out); }
  void put_JsonKey(const XString& json) { write(m_jsonKey, json); }
  bool SetP12(ClsPfx* key);
  ClsPfx* GetP12();
  void get_EmailAddress(XString& out) { read(m_emailAddress, out); }
  void put_EmailAddress(const XString& address) { write(m_emailAddress, address); }

  void get_SubEmailAddress(XString& out) { read(m_subEmailAddress, out); }  // the user to act for, if any
  void put_SubEmailAddress(const XString& address) { write(m_subEmailAddress, address); }
  void get_Scope(XString& out) { read(m_scope, out); }
  void put_Scope(const XString& scope) { write(m_scope, scope); }
  int32_t get_ExpireNumSeconds() const { return m_expireNumSeconds; }
  void put_ExpireNumSeconds(int32_t n) { m_expireNumSeconds = std::clamp(n, 1, 3600); }
  int32_t get_Iat() const { return m_iat; }  // seconds since 1970; 0: now
  void put_Iat(int32_t time) { m_iat = time; }

 private:
  bool loadKey(_qxPublicKey& key, XString& issuer, LogBase& log);
  bool buildAssertion(StringBuffer& out, LogBase& log);

  XString m_jsonKey, m_emailAddress, m_subEmailAddress, m_scope;
  Ref<ClsPfx> m_pfx;
  std::atomic<int32_t> m_expireNumSeconds{3600}, m_iat{0};
};

}  // namespace tolvane
