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

/// Login tokens (JWT). Whoever trusts a token asks `VerifyJwt` and `IsTimeValid`, and compares `iss` and `aud`.
/// For `PS256` and its like take `Jws`.
class ClsJwt : public ClsBase {
 public:
  static ClsJwt* createNew();  // null when memory runs out

  /// Takes the white space out of header and claims, as at first.
  bool get_AutoCompact() const { return m_autoCompact; }
  void put_AutoCompact(bool on) { m_autoCompact = on; }

  /// A token signed with a secret. The header is JSON, or only an algorithm such as `HS256`; the claims are JSON.
  bool CreateJwt(const XString& header, const XString& claims, const XString& password, XString& out);
  /// A token signed with a private key. The header is JSON, or only an algorithm such as `RS256`; the claims are JSON.
  bool CreateJwtPk(const XString& header, const XString& claims, ClsPrivateKey* key, XString& out);
  /// Whether the signature fits the secret. It doesn't look at the times.
  bool VerifyJwt(const XString& token, const XString& password);
  /// Whether the signature fits the public key. It doesn't look at the times.
  bool VerifyJwtPk(const XString& token, ClsPublicKey* key);

  /// Whether the token is valid now, by `nbf` and `exp`. `leewaySeconds` allows for clocks that differ.
  bool IsTimeValid(const XString& token, int32_t leewaySeconds);
  /// The time so many seconds from now, for claims such as `exp`.
  int64_t GenNumericDate(int64_t offsetSeconds);
  /// The header as JSON. Nothing is checked.
  bool GetHeader(const XString& token, XString& out);
  /// The claims as JSON. Nothing is checked.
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
