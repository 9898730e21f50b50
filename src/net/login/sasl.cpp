#include "net/login/sasl.h"

#include "core/bytes/data_buffer.h"
#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "crypto/hash/hash_registry.h"
#include "crypto/hash/hmac.h"
#include "crypto/random/random.h"
#include "net/login/digest_parts.h"

namespace tolvane {

void cramMd5Response(std::string_view user, std::string_view password, const DataBuffer& challenge, StringBuffer& out) {
  uint8_t mac[16];
  Hmac::md5Hmac(password.data(), password.size(), challenge.getData(), challenge.getSize(), mac);
  out.append(user);
  out.appendChar(' ');
  DataBuffer::encodeBytes("hexlower", mac, sizeof mac, out);
}

bool digestMd5_calc(std::string_view user, std::string_view password, std::string_view method, std::string_view service,
                    std::string_view challenge, StringBuffer& response, StringBuffer& expectedRspauth, LogBase& log,
                    const char* cnonce) {
  const LogContextExitor context(log, "digestMd5_calc");
  response.clear();
  expectedRspauth.clear();
  DataBuffer decoded;
  decoded.appendEncoded(std::string(challenge).c_str(), "base64").anyway();  // an answer to half of it is refused
  const AuthParams params(decoded.view());
  if (log.m_verboseLogging) {
    for (const AuthParams::Param& param : params.m_params) {
      log.LogData("name", param.name.c_str());
      log.LogData("value", param.value.c_str());
    }
  }
  const std::string realm = params.valueOf("realm"), nonce = params.valueOf("nonce"), offered = params.valueOf("qop");
  const std::string algorithm = params.valueOf("algorithm"), charset = params.valueOf("charset");
  const std::string_view qop = chooseQop(offered);
  if (!offered.empty() && qop.empty())
    return refuse("The server wants a protection that is not supported.", "qop", offered.c_str(), log);
  const bool isSession = sameNoCase(algorithm, "MD5-sess");
  if (!isSession && !algorithm.empty() && !sameNoCase(algorithm, "MD5"))
    return refuse("The server wants an algorithm that is not supported.", "algorithm", algorithm.c_str(), log);

  StringBuffer clientNonce;
  if (isSession && !(cnonce ? clientNonce.append(cnonce) : globalRandomEncoded(16, "base64", clientNonce)))
    return false;
  const std::string uri = std::string(service) + "/" + realm;
  const DigestHash login(kHashMd5, {user, realm, password});
  const DigestHash session(kHashMd5, {login.raw(), nonce, clientNonce.view()});
  const std::string_view identity = isSession ? session.hex() : login.hex();
  const auto answer = [&](std::string_view sender, StringBuffer& out) {
    const DigestHash request(kHashMd5, {sender, uri});
    out.append(
        qop.empty()
            ? DigestHash(kHashMd5, {identity, nonce, request.hex()}).hex()
            : DigestHash(kHashMd5, {identity, nonce, kFirstNonceCount, clientNonce.view(), qop, request.hex()}).hex());
  };

  bool ok = true;
  const auto add = [&](const char* name, std::string_view value) {
    if (!value.empty()) ok = ok && appendQuotedParam(name, value, response) && response.appendChar(',');
  };
  if (!charset.empty()) ok = response.append3("charset=", charset.c_str(), ",");
  add("username", user);
  add("realm", realm);
  add("nonce", nonce);
  ok = ok && response.append3("nc=", kFirstNonceCount, ",");
  add("cnonce", clientNonce.view());
  add("digest-uri", uri);
  ok = ok && response.append("response=");
  answer(method, response);
  if (!qop.empty()) ok = ok && response.append(",qop=") && response.append(qop);
  answer("", expectedRspauth);
  if (ok) return true;
  response.clear();
  return refuse("A value for the login holds a line end.", log);
}

}  // namespace tolvane
