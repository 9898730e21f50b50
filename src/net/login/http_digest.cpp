#include "net/login/http_digest.h"

#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "crypto/hash/hash_registry.h"
#include "crypto/random/random.h"
#include "net/login/digest_parts.h"

namespace tolvane {

void calcDigestResponse(const DigestRequest& r, StringBuffer& out) {
  const bool isSession = sameNoCase(r.algorithm, "MD5-sess") || sameNoCase(r.algorithm, "SHA-256-sess");
  const int hashId = beginsNoCase(r.algorithm, "SHA-256") ? kHashSha256 : kHashMd5;
  const DigestHash login(hashId, {r.login, r.realm, r.password});
  const DigestHash session(hashId, {login.hex(), r.nonce, r.cnonce});
  const std::string_view user = isSession ? session.hex() : login.hex();
  const DigestHash request(hashId, {r.method, r.uri});
  out.append(r.qop.empty()
                 ? DigestHash(hashId, {user, r.nonce, request.hex()}).hex()
                 : DigestHash(hashId, {user, r.nonce, kFirstNonceCount, r.cnonce, r.qop, request.hex()}).hex());
}

static std::string_view withoutScheme(std::string_view challenge) {
  challenge = trimmedView(challenge);
  for (std::string_view start : {"WWW-Authenticate:", "Digest "}) {
    if (beginsNoCase(challenge, start)) challenge = trimmedView(challenge.substr(start.size()));
  }
  return challenge;
}

bool calcDigestAuthHeader(std::string_view login, std::string_view password, std::string_view method,
                          std::string_view uri, std::string_view challenge, StringBuffer& out, LogBase& log) {
  const LogContextExitor context(log, "calcDigestAuthHeader");
  out.clear();
  const auto logText = [&](const char* tag, std::string_view text) { log.LogData(tag, std::string(text).c_str()); };
  {
    const LogContextExitor params(log, "params");
    logText("login", login);
    logText("httpMethod", method);
    logText("httpUri", uri);
  }
  logText("WwwAuthenticate", challenge);
  const AuthParams params(withoutScheme(challenge));
  const std::string realm = params.valueOf("realm"), nonce = params.valueOf("nonce");
  const std::string* const algorithm = params.find("algorithm");
  const std::string* const opaque = params.find("opaque");
  const std::string offered = params.valueOf("qop");
  const std::string_view qop = chooseQop(offered);
  if (!offered.empty() && qop.empty()) return refuse("Unsupported qop for HTTP digest authentication.", log);

  StringBuffer cnonce, response;
  if (!globalRandomEncoded(4, "hexlower", cnonce)) return false;
  calcDigestResponse({algorithm ? *algorithm : "", login, password, realm, nonce, cnonce.view(), method, uri, qop},
                     response);
  bool ok = out.append("Digest ");
  const auto add = [&](const char* name, std::string_view value) {
    if (out.lastChar() == '"') ok = ok && out.append(", ");
    ok = ok && appendQuotedParam(name, value, out);
  };
  add("username", login);
  add("realm", realm);
  add("nonce", nonce);
  add("uri", uri);
  if (algorithm) add("algorithm", trimmedView(*algorithm));
  if (!qop.empty()) {
    ok = ok && out.append(", qop=") && out.append(qop) && out.append3(", nc=", kFirstNonceCount, ", ");
    add("cnonce", cnonce.view());
  }
  add("response", response.view());
  if (opaque) add("opaque", *opaque);
  if (!ok) {
    out.clear();
    return refuse("A value for the login holds a line end.", log);
  }
  return true;
}

}  // namespace tolvane
