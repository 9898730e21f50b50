// One number of a key in JSON or XML.
#include "core/log/log_base.h"
#include "crypto/bignum/mp_int.h"
#include "crypto/keys/key_base.h"
#include "crypto/secret.h"
#include "docs/json/cls_json_object.h"
#include "xml/cls_xml.h"

namespace tolvane {

// Fails alike for a missing member and for one that is not base64url. The log gets the member's
// name but not its text, which may be part of a private key.
bool _qxKeyBase::jwkMemberToMpInt(ClsJsonObject& json, const char* member, mp_int& out, LogBase& log) {
  SecretText text;
  if (json.sbOfPath(member, text, log) && mp_int::loadBase64Url(out, text.getString())) return true;
  log.LogData("missingJwkMember", member);
  return false;
}

// XML keys use ordinary base64, with + and /, where a JWK has - and _, hence the different
// decoder.
bool _qxKeyBase::xmlChildToMpInt(ClsXml& xml, const char* tag, mp_int& out, LogBase& log) {
  SecretText text;
  if (xml.getChildContent(tag, text) && mp_int::loadBase64(out, text.getString())) return true;
  log.LogError("Transfer child content failed.");
  log.LogData("tag", tag);
  return false;
}

}  // namespace tolvane
