#include "http/streams/cls_cloud_token.h"

#include "core/log/mask.h"
#include "core/log/refuse.h"
#include "core/object/lent_locks.h"
#include "docs/json/cls_json_object.h"
#include "http/rest/cls_rest.h"
#include "http/socket/cls_socket.h"
#include "platform/system.h"

namespace tolvane {

using std::string_view;

_clsCloudToken::_clsCloudToken() {
  m_heartbeatMs = 100;  // scripts cannot set it, but may have an AbortCheck
  m_accessToken.setSecureX(true);
}

void _clsCloudToken::read(const XString& member, XString& out) {
  const CritSecExitor lock(this);
  if (member.isSecureX()) out.setSecureX(true);
  out.copyFromX(member);
}

void _clsCloudToken::write(XString& member, const XString& value) {
  const CritSecExitor lock(this);
  member.copyFromX(value);
}

bool _clsCloudToken::get_Valid() {
  const CritSecExitor lock(this);
  return m_requestTime != 0;
}

int32_t _clsCloudToken::secondsRemaining(int32_t lifetime) {
  const CritSecExitor lock(this);
  const int64_t elapsed = currentUnixTime() - m_requestTime;
  return m_requestTime != 0 && elapsed >= 0 && elapsed < lifetime ? int32_t(lifetime - elapsed) : 0;
}

bool _clsCloudToken::obtain(const Request& request, ClsSocket& connection, SocketParams& sp, LogBase& log) {
  const auto rest = Ref<ClsRest>::adopt(ClsRest::createNew());
  if (!rest) return refuse("Out of memory.", log);
  const LendableLock lendable(*rest);
  if (!rest->UseConnection(&connection, false)) return refuse("Unable to use the connection.", log);
  if (const int32_t idleMs = connection.get_MaxReadIdleMs()) rest->put_IdleTimeoutMs(idleMs);
  rest->put_VerboseLogging(log.m_verboseLogging);
  for (const auto& [name, value] : request.form) rest->AddQueryParam(XString(name), XString(value.c_str()));
  rest->put_Host(XString(request.host));
  const std::string what = request.what;
  if (!rest->sendReqFormUrlEncoded(XString("POST"), XString(request.path.c_str()), sp, log))
    return refuse(("Failed to send HTTP request to get " + what + ".").c_str(), log);
  const int64_t now = currentUnixTime();
  const int32_t status = rest->readResponseHeader(sp, log);
  log.LogDataLong("responseCode", status);
  XString body;
  body.setSecureX(true);
  if (status < 0 || !rest->readRespBodyString(body, sp, log))
    return refuse(("Failed to get the HTTP response for the " + what + ".").c_str(), log);
  constexpr int32_t kOk = 200;
  if (status == kOk && takeToken(body, log)) {
    m_requestTime = now;
    return true;
  }
  logMasked(log, "responseBody", body.view());
  return status != kOk && refuse("non-success response status code.", log);
}

bool _clsCloudToken::takeToken(const XString& body, LogBase& log) {
  const auto json = Ref<ClsJsonObject>::adopt(ClsJsonObject::createNew());
  const XString name("access_token");
  LogNull noLog;
  if (json && json->loadJson(body.view(), noLog)) {
    constexpr int32_t kNone = -1, kString = 1;
    const int32_t type = json->JsonTypeOf(name);
    if (type == kNone) return refuse("access_token not found.", log);
    XString token;
    token.setSecureX(true);
    if (type != kString || !json->sbOfPath(name.getUtf8(), token.getUtf8Sb_rw(), log) || token.isEmpty())
      return refuse("access_token not found..", log);
    m_accessToken.copyFromX(token);
    m_lifetime = std::max(json->intOf("expires_in", noLog), 0);  // a number, or a text with one
    return true;
  }
  // No JSON, but perhaps something like it.
  const string_view text = body.view(), quoted = "\"access_token\"";
  const size_t at = text.find(quoted);
  if (at == text.npos) return refuse("access_token not found.", log);
  const size_t begin = text.find('"', at + quoted.size());
  if (begin == text.npos) return refuse("access_token not found..", log);
  const string_view token = text.substr(begin + 1, text.find('"', begin + 1) - begin - 1);
  return m_accessToken.setFromUtf8N(token.data(), token.size());
}

}  // namespace tolvane
