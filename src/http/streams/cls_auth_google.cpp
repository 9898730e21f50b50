#include "http/streams/cls_auth_google.h"

#include "core/call/waiting_frame.h"
#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "crypto/keys/cls_private_key.h"
#include "crypto/keys/public_key.h"
#include "docs/json/cls_json_object.h"
#include "http/socket/cls_socket.h"
#include "net/jose/jose.h"
#include "platform/system.h"

namespace tolvane {

using std::string_view;

static constexpr char kTokenHost[] = "www.googleapis.com", kTokenPath[] = "/oauth2/v4/token";

ClsAuthGoogle* ClsAuthGoogle::createNew() { return new (std::nothrow) ClsAuthGoogle; }

void ClsAuthGoogle::put_JsonKey(const XString& json) {
  const CritSecExitor lock(this);
  m_jsonKey.copyFromX(json);
  if (!json.isEmpty()) m_pfx = {};
}

bool ClsAuthGoogle::SetP12(ClsPfx* key) {
  MethodFrame frame(*this, "SetP12");
  if (!checkObjectArg(key, frame.log)) return false;
  m_pfx = Ref(key);
  m_jsonKey.secureClear();  // the key that is set last counts
  return frame.done(true);
}

ClsPfx* ClsAuthGoogle::GetP12() {
  MethodFrame frame(*this, "GetP12");
  return frame.done(Ref(m_pfx).release());
}

bool ClsAuthGoogle::loadKey(_qxPublicKey& key, XString& issuer, LogBase& log) {
  const LogContextExitor context(log, "getAuthPrivateKey");
  if (!m_jsonKey.isEmpty()) {
    const LogContextExitor json(log, "usingJsonKey");
    const auto file = Ref<ClsJsonObject>::adopt(ClsJsonObject::createNew());
    if (!file || !file->loadJson(m_jsonKey.view(), log)) return false;
    XString pem;
    pem.setSecureX(true);
    LogNull noLog;
    file->sbOfPath("client_email", issuer.getUtf8Sb_rw(), noLog);
    if (!file->sbOfPath("private_key", pem.getUtf8Sb_rw(), noLog))
      return refuse("Did not find private_key in JSON key.", log);
    return key.loadPem(true, pem, log);
  }
  if (!m_pfx) return refuse("Neither the JSON nor P12 key was set.", log);
  const LogContextExitor p12(log, "usingP12");
  const auto first = Ref<ClsPrivateKey>::adopt(m_pfx->pfxGetPrivateKey(0, log));
  return first && first->copyKeyTo(key, log);
}

static void appendMember(StringBuffer& json, const char* name, string_view value) {
  StringBuffer text(value);
  text.jsonEscape();
  json.append3("\"", name, "\":\"");
  json.append(text.view());
  json.append("\",");
}

bool ClsAuthGoogle::buildAssertion(StringBuffer& out, LogBase& log) {
  _qxPublicKey key;
  XString issuer;
  if (!loadKey(key, issuer, log) || !key.isRsa()) return refuse("Failed to use private key.", log);
  const string_view iss = trimmedView(issuer.isEmpty() ? m_emailAddress.view() : issuer.view()),
                    scope = trimmedView(m_scope.view()), sub = trimmedView(m_subEmailAddress.view());
  if (iss.empty()) log.LogError("Missing client email address");
  if (scope.empty()) log.LogError("Missing scope");
  if (iss.empty() || scope.empty()) return refuse("Missing one or more required property settings.", log);

  const int64_t issued = m_iat != 0 ? m_iat.load() : currentUnixTime();
  StringBuffer claims("{");
  appendMember(claims, "iss", iss);
  appendMember(claims, "scope", scope);
  appendMember(claims, "aud", std::string("https://") + kTokenHost + kTokenPath);
  if (!sub.empty()) appendMember(claims, "sub", sub);
  claims.append3("\"exp\":", std::to_string(issued + m_expireNumSeconds).c_str(), ",\"iat\":");
  claims.append2(std::to_string(issued).c_str(), "}");
  if (log.m_verboseLogging) log.LogDataSb("jwtClaimSet", claims);
  return appendSignedToken(JoseAlg("RS256"), "{\"alg\":\"RS256\",\"typ\":\"JWT\"}", claims.view(), key, out, log) ||
         refuse("Failed to sign string.", log);
}

bool ClsAuthGoogle::ObtainAccessToken(ClsSocket* connection, ProgressEvent* events) {
  CommandFrame frame(*this, "ObtainAccessToken", events);
  LogBase& log = frame.log;
  if (!frame.begun() || !checkObjectArg(connection, log)) return false;
  StringBuffer assertion;
  if (!buildAssertion(assertion, log)) return frame.done(false);
  const Request request{
      kTokenHost,
      kTokenPath,
      {{"grant_type", "urn:ietf:params:oauth:grant-type:jwt-bearer"}, {"assertion", assertion.getString()}},
      "access token"};
  return frame.done(obtain(request, *connection, frame.sp, log));
}

}  // namespace tolvane
