// The summary of a certificate that a vault keeps.
#include "core/log/log_base.h"
#include "pki/x509/x509.h"
#include "text/sys_time.h"
#include "xml/cls_xml.h"

namespace tolvane {

namespace {

// An attribute that the name lacks still gets an element, with empty text, so a reader finds all
// six parts under every name. False means only that the tree could not be extended.
bool addName(ClsXml& parent, const char* tag, const XString& serial, std::string_view name, LogBase& log) {
  static constexpr std::pair<const char*, OidBytes> kParts[] = {{"CN", kOidCommonName}, {"O", kOidOrganization},
                                                                {"OU", kOidUnit},       {"C", kOidCountry},
                                                                {"S", kOidState},       {"L", kOidLocality}};
  const XmlPtr node(parent.newChild(tag, "", log));
  if (!node || !node->newChild2("Serial", serial.getUtf8())) return false;
  for (const auto& [part, oid] : kParts) {
    StringBuffer text;
    if (DerItem value; findNameAttribute(name, oid, value)) appendAsnText(value, text);
    if (!node->newChild2(part, text.getString())) return false;
  }
  return true;
}

bool addOid(ClsXml& parent, const char* tag, std::string_view oid) {
  StringBuffer text;
  oidToText(oid, text);
  return parent.newChild2(tag, text.getString());
}

// The key is first turned into XML text, which is parsed into a tree of its own and then hung
// below the node. The steps depend on each other, and the chain stops at the first that fails.
bool addKey(ClsXml& parent, const TolvaneX509& cert, LogBase& log) {
  const XmlPtr node(parent.newChild("publicKey", "", log)), spki(ClsXml::createNew());
  StringBuffer text;
  return node && spki && addOid(*node, "alg", cert.keyAlgorithm()) && derAsXml(cert.getSpkiDer(), text, log) &&
         spki->loadXml(text, true, log) && node->addChildTree(-1, *spki, log);
}

bool addSignature(ClsXml& parent, std::string_view oid, std::string_view value, LogBase& log) {
  const XmlPtr node(parent.newChild("signature", "", log));
  StringBuffer base64;
  return node && addOid(*node, "algOid", oid) && base64.appendBase64(value.data(), value.size()) &&
         node->newChild2("sigBase64", base64.getString());
}

// A missing date is logged by getValidityTime() and leaves an empty element; it does not make the
// summary fail.
bool addDate(ClsXml& parent, const char* tag, const TolvaneX509& cert, bool fromDate, LogBase& log) {
  StringBuffer text;
  if (TolvaneSysTime time; cert.getValidityTime(fromDate, time, log)) time.toRfc822Sb(text);
  return parent.newChild2(tag, text.getString());
}

}  // namespace

// Adds its elements straight to `parent` and stops at the first failure, so after false `parent`
// may hold part of a summary.
bool TolvaneX509::x509ToXmlInfo(ClsXml& parent, LogBase& log) const {
  const LogContextExitor context(log, "x509ToXmlInfo");
  XString serial, issuerSerial, keyId, altName;
  // Having no alternative name is normal here, so the errors that getRfc822Name() logs about it
  // are dropped.
  LogNull quiet;
  getSerialNumber(serial);
  // The attribute of the issuer's name, not the serial number of its certificate. It may be
  // missing, and then the element stays empty.
  getIssuerPart(kOidSerialNumber, issuerSerial);
  // The key identifier and the alternative name are optional: when the getter finds nothing, no
  // element is written and the chain goes on.
  if (!addName(parent, "subject", serial, m_subject, log) || !addName(parent, "issuer", issuerSerial, m_issuer, log) ||
      (getSubjectKeyIdentifier(keyId) && !parent.newChild2("subjectKeyIdentifier", keyId.getUtf8())) ||
      !addKey(parent, *this, log) || !addSignature(parent, m_algorithmOid, m_signature, log) ||
      !addDate(parent, "validFromUTC", *this, true, log) || !addDate(parent, "validToUTC", *this, false, log) ||
      !parent.newChild2("certVersion", m_version ? std::to_string(m_version).c_str() : "") ||
      (getRfc822Name(altName, quiet) && !parent.newChild2("rfc822Name", altName.getUtf8())))
    return false;
  const XmlPtr node(parent.newChild("compressedDer", "", log));
  DataBuffer der;
  // The whole certificate comes last, so everything above can be derived from it again.
  return node && der.append(m_der) && node->setBinaryContent(der, true, false, "", log);
}

}  // namespace tolvane
