#include "net/login/cls_auth_util.h"

#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "crypto/hash/hash_registry.h"
#include "crypto/keys/public_key.h"
#include "crypto/random/random.h"
#include "crypto/rsa/rsa.h"
#include "platform/system.h"

namespace tolvane {

ClsAuthUtil* ClsAuthUtil::createNew() { return new (std::nothrow) ClsAuthUtil; }

bool ClsAuthUtil::WalmartSignature(const XString& requestUrl, const XString& consumerId, const XString& privateKeyPem,
                                   const XString& requestMethod, XString& json) {
  MethodFrame frame(*this, "WalmartSignature");
  json.clear();
  StringBuffer timestamp, text, signature, correlationId;
  timestamp.appendInt64(currentUnixTime());
  timestamp.append("000");  // milliseconds
  for (std::string_view line : {consumerId.view(), requestUrl.view(), requestMethod.view(), timestamp.view()}) {
    text.append(trimmedView(line));
    text.appendChar('\n');
  }

  _qxPublicKey key;
  if (!key.loadPem(true, privateKeyPem, frame.log)) return frame.done(refuse("Invalid private key.", frame.log));
  if (!key.isRsa()) return frame.done(refuse("Failed to import private key.", frame.log));
  uint8_t hash[32];
  DataBuffer bytes;
  hashBytes(text.getString(), text.getSize(), kHashSha256, hash);
  if (!Rsa2::padAndSignHash(hash, sizeof hash, Rsa2::kPkcs1, kHashSha256, *key.getRsaKey(), Rsa2::kPrivateKey, bytes,
                            frame.log)) {
    return frame.done(refuse("Failed to RSA sign the string.", frame.log));
  }
  signature.appendBase64(bytes.getData(), bytes.getSize());
  if (!globalRandomEncoded(8, "hex", correlationId)) return frame.done(false);
  StringBuffer& out = json.getUtf8Sb_rw();
  return frame.done(out.append3("{ \"signature\": \"", signature.getString(), "\", ") &&
                    out.append3("\"timestamp\": \"", timestamp.getString(), "\", ") &&
                    out.append3("\"correlation_id\": \"", correlationId.getString(), "\" }"));
}

}  // namespace tolvane
