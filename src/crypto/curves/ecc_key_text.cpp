// Elliptic-curve keys as JSON Web Keys and as XML.
#include "core/log/refuse.h"
#include "crypto/curves/ecc_key.h"
#include "crypto/secret.h"

namespace tolvane {

// ,"name":"value" with the number in the length of the curve.
static bool appendJwkNumber(const char* name, const mp_int& number, uint32_t size, StringBuffer& out) {
  // The number may be the private d, so its bytes are held in a SecretBytes.
  SecretBytes bytes;
  // JWK wants the full length, leading zeros included: a P-521 coordinate takes 66 bytes even if
  // its value is small. A size of 0 fails here.
  return size && mp_int::appendPaddedBytes(number, size, bytes) && out.append3(",\"", name, "\":\"") &&
         bytes.encodeDB("base64url", out) && out.appendChar('"');
}

static bool writeJwk(const _qxEccKey& key, bool thumbprintOrder, bool withPrivate, StringBuffer& out, LogBase& log) {
  // A JWK thumbprint is a hash over the members in alphabetical order, so crv must come before
  // kty, with x and y after them.
  out.setString(thumbprintOrder ? R"({"crv":")" : R"({"kty":"EC","crv":")");
  key.getJwkCurveName(out);
  out.append(thumbprintOrder ? R"(","kty":"EC")" : "\"");
  const uint32_t size = key.m_curve.m_size;
  if (appendJwkNumber("x", key.m_pub.m_x, size, out) && appendJwkNumber("y", key.m_pub.m_y, size, out) &&
      (!withPrivate || appendJwkNumber("d", key.m_k, size, out)) && out.appendChar('}')) {
    return true;
  }
  // Some members may already be written when a number fails, so the partial text is dropped.
  out.clear();
  return refuse("The numbers of the ECC key do not fit its curve.", log);
}

bool _qxEccKey::toEccPrivateKeyJwk(StringBuffer& out, LogBase& log) const {
  out.clear();
  // The flag is set before the first private character is written.
  out.setSecureFlag(true);
  return isPrivate() ? writeJwk(*this, false, true, out, log) : refuse("Not a private key.", log);
}

bool _qxEccKey::toEccPublicKeyJwk(bool thumbprintOrder, StringBuffer& out, LogBase& log) const {
  return writeJwk(*this, thumbprintOrder, false, out, log);
}

bool _qxEccKey::toEccPrivateKeyXml(StringBuffer& out, LogBase& log) const {
  out.clear();
  out.setSecureFlag(true);
  DataBuffer der;
  return toEccPkcs1PrivateKeyDer(der, log) && out.append3("<ECCKeyValue curve=\"", m_curve.m_name.getString(), "\">") &&
         out.appendBase64(der.getData(), der.getSize()) && out.append("</ECCKeyValue>");
}

bool _qxEccKey::toEccPublicKeyXml(StringBuffer& out, LogBase& log) const {
  out.clear();
  DataBuffer der;
  // The DER is made first, so a failure here leaves out empty.
  if (!toPublicKeyDer(der, log)) return false;
  StringBuffer x, y;
  mp_int::toHexString(m_pub.m_x, x);
  mp_int::toHexString(m_pub.m_y, y);
  return out.append2("<ECCPublicKey curve=\"", m_curve.m_name.getString()) && out.append2("\" x=\"", x.getString()) &&
         out.append3("\" y=\"", y.getString(), "\">") && out.appendBase64(der.getData(), der.getSize()) &&
         out.append("</ECCPublicKey>");
}

bool _qxEccKey::toEccPublicKeyXmlDSig(StringBuffer& out, LogBase& log) const {
  out.clear();
  DataBuffer point;
  // The curve is named by its OID as a URN, and the point follows in base64; loadAnyXml reads this
  // form back by taking the urn:oid: prefix off.
  return exportPublicPoint(point, log) && out.append("<ECKeyValue xmlns=\"http://www.w3.org/2009/xmldsig11#\">") &&
         out.append3("<NamedCurve URI=\"urn:oid:", m_curve.m_oid.getString(), "\" /><PublicKey>") &&
         out.appendBase64(point.getData(), point.getSize()) && out.append("</PublicKey></ECKeyValue>");
}

}  // namespace tolvane
