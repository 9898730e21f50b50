// The public class Jwt: signed tokens of the form header.claims.signature (RFC 7519). Any thread may call it.
//
// VerifyJwt and VerifyJwtPk look at the signature, IsTimeValid at the times: whoever trusts a token asks both.
#pragma once
#include "core/call/cls_base.h"
#include "docs/json/cls_json_object.h"
#include "net/jose/jose.h"

namespace tolvane {

class ClsPrivateKey;
class ClsPublicKey;

class ClsJwt : public ClsBase {
 public:
  static ClsJwt* createNew();  // null when memory runs out

  bool get_AutoCompact() const { return m_autoCompact; }  // takes the white space out of header and claims
  void put_AutoCompact(bool on) { m_autoCompact = on; }

  // The header is JSON text or the bare name of an algorithm, such as "HS256".
  bool CreateJwt(const XString& header, const XString& claims, const XString& password, XString& out);
  bool CreateJwtPk(const XString& header, const XString& claims, ClsPrivateKey* key, XString& out);
  bool VerifyJwt(const XString& token, const XString& password);
  bool VerifyJwtPk(const XString& token, ClsPublicKey* key);

  bool IsTimeValid(const XString& token, int32_t leewaySeconds);
  int64_t GenNumericDate(int32_t offsetSeconds);  // from now
  bool GetHeader(const XString& token, XString& out);
  bool GetPayload(const XString& token, XString& out);

  // The same for a given time. Claims without "exp" and "nbf" are always valid.
  static bool isTimeValid(ClsJsonObject& claims, int64_t now, int64_t leeway, LogBase& log);

 private:
  struct Received;
  bool prepare(const XString& header, const XString& claims, StringBuffer& headerOut, StringBuffer& claimsOut,
               StringBuffer& alg, LogBase& log);
  static bool split(const XString& token, Received& out, LogBase& log);
  static bool decodePart(const XString& token, int part, DataBuffer& out, LogBase& log);
  bool getPart(const char* method, const XString& token, int part, XString& out);

  std::atomic<bool> m_autoCompact{true};
};

}  // namespace tolvane
