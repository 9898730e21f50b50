// Elliptic-curve keys out of JSON and XML documents.
#include "core/log/refuse.h"
#include "crypto/curves/ecc_key.h"
#include "crypto/secret.h"
#include "docs/json/cls_json_object.h"
#include "xml/cls_xml.h"

namespace tolvane {

// Fills a key from a JSON Web Key or from XML, and empties it first in both cases. The JSON path
// reads its numbers straight into the key, while the XML path decodes base64 and passes the bytes
// on: the text of a bare element as DER, an XML Signature element as a point with the OID of its
// curve.
bool _qxEccKey::loadAnyJwk(ClsJsonObject& json, LogBase& log) {
  const LogContextExitor context(log, "loadAnyJwk");
  clear();
  LogNull quiet;
  if (json.hasMember("d")) {
    if (!jwkMemberToMpInt(json, "d", m_k, log)) return false;
    m_keyType = 1;
  }
  StringBuffer name;
  if (!json.appendStringOfPath("crv", name, quiet)) return refuse("JWK crv member in ECC key is missing", log);
  if (!m_curve.loadCurveByName(name.getString(), log)) {
    log.LogError("Invalid ECC curve name");
    log.LogDataSb("crv", name);
    return false;
  }
  m_pub.m_z = mp_int(1);
  if (!jwkMemberToMpInt(json, "x", m_pub.m_x, log) || !jwkMemberToMpInt(json, "y", m_pub.m_y, log)) return false;
  if (!isPrivate()) return true;
  // genPubKey puts the point computed from m_k into m_pub, so the coordinates from the JSON are
  // saved first to be compared with it.
  const _qxEccPoint stated = m_pub;
  return genPubKey(log) &&
         ((mp_int::compare(stated.m_x, m_pub.m_x) == 0 && mp_int::compare(stated.m_y, m_pub.m_y) == 0) ||
          refuse("The private number of the key belongs to another public key.", log));
}

bool _qxEccKey::loadAnyXml(ClsXml& xml, LogBase& log) {
  const LogContextExitor context(log, "loadAnyXml");
  clear();
  SecretText base64;
  SecretBytes bytes;
  StringBuffer oid;
  const bool isSignatureForm = xml.getChildContent("*:PublicKey", base64);  // the ECKeyValue of XML Signature 1.1
  if (!isSignatureForm) xml.getContentSb(base64);
  if (!bytes.appendEncoded(base64.getString(), "base64")) return refuse("The ECC key is not base64.", log);
  if (!isSignatureForm) return loadEccDer(bytes, log);
  xml.getChildAttrValue("*:NamedCurve", "URI", oid);
  // What is left, such as 1.2.840.10045.3.1.7 for P-256, goes to loadCurveByName in place of a
  // name.
  oid.replaceFirstOccurrence("urn:oid:", "");
  return loadSshPubKey(oid.getString(), bytes, log);
}

}  // namespace tolvane
