/*
 * Turns the KeyInfo of a signature into a list of certificates and one key to verify with. The
 * constructor copies the texts out of the tree, then adds what is embedded, what the certificate
 * sources know under the given names and key ids, and last what a token reference leads to. These
 * steps share m_certificates, whose first entry counts as the signer's, so their order decides
 * whose key is used. getKey takes the key of that entry and holds the key values against it.
 */
#include "xml/signature/sig_key_info.h"

#include "core/log/refuse.h"
#include "pki/asn1/der_parts.h"
#include "pki/x509/distinguished_name.h"
#include "xml/signature/sig_transform.h"
#include "xml/signature/sig_tree.h"

namespace tolvane {
namespace {

using namespace sig_tree;
using Certs = std::vector<Ref<TolvaneX509>>;

// Far beyond any real chain and serial number; the work for both grows with the square.
constexpr size_t kMaxCertificates = 256, kMaxSerialDigits = 2500;

struct KeyForm {
  const char* kind;
  const char* tag;
  std::initializer_list<const char*> parts;
};
// This order, not that of the document, becomes the order of m_keyValues. Without a certificate
// getKey takes the first value that loads, so an RSA key goes before an ECDSA one.
const KeyForm kKeyForms[] = {{"RSA", "RSAKeyValue", {"Modulus", "Exponent"}},
                             {"DSA", "DSAKeyValue", {"P", "Q", "G", "Y"}},
                             {"ECDSA", "ECKeyValue", {"NamedCurve", "PublicKey"}}};

// The public numbers alone, without the references that some writers put into base64.
std::string plainKeyXml(const TreeNode& element, const KeyForm& form) {
  std::string xml = std::string("<") + form.tag + ">";
  for (const char* name : form.parts) {
    const TreeNode* const part = child(&element, name);
    if (!part) continue;
    // A named curve stands in the URI attribute and the numbers stand in the text, so both are
    // written for each part.
    StringBuffer uri(attribute(part, "URI")), digits(base64Text(part));
    uri.escapeXmlChars();
    digits.escapeXmlChars();
    xml += std::string("<") + name + " URI=\"" + uri.getString() + "\">" + digits.getString() + "</" + name + ">";
  }
  return xml + "</" + form.tag + ">";
}

// Some writers name the certificate in one X509Data and put it into the next.
const TreeNode* findX509Data(const TreeNode* keyInfo) {
  for (const TreeNode* data : children(keyInfo, "X509Data")) {
    if (child(data, "X509Certificate")) return data;
  }
  // Without a certificate the first X509Data still serves, as it may name one by issuer, subject
  // or key id. If a later one is chosen above, the names in the first are not read.
  return child(keyInfo, "X509Data");
}

// The token can lie outside the signature, so the search starts at the root. Stored values are
// resolved first, so an Id written with character references is found too.
const TreeNode* findToken(TreeNode& anyElement, std::string_view id) {
  TreeNode* root = &anyElement;
  while (root->getParent()) root = root->getParent();
  return root->search(nullptr, [&](const TreeNode& node) {
    if (!isNamed(node, "BinarySecurityToken")) return false;
    for (const XmlAttribute& candidate : node.attributes()) {
      if (NameKey("*:Id").matches(candidate.name.data()) && resolveXmlReferences(candidate.stored) == id) return true;
    }
    return false;
  });
}

bool decodeCertText(const std::string& text, DataBuffer& der, LogBase& log) {
  return decodeWholeBase64(text, der) || refuse("Failed to decode base64 cert.", log);
}

void appendCert(std::string_view der, Certs& certs, LogBase& log) {
  if (Ref<TolvaneX509> cert = TolvaneX509::loadX509Der(der, log)) return certs.push_back(std::move(cert));
  log.LogError("Failed to parse X.509 certificate.");
}

// Writers put a chain in any order. The signer is the first one that issued none of the others.
void moveSignerToFront(Certs& certs) {
  // Take root, intermediate, leaf: the root issued the intermediate and that one issued the leaf,
  // so the leaf is chosen. Comparing the DER keeps a self-signed certificate, or a second copy of
  // it, from being ruled out as its own issuer.
  const auto signer = std::ranges::find_if(certs, [&](const Ref<TolvaneX509>& candidate) {
    return std::ranges::none_of(certs, [&](const Ref<TolvaneX509>& other) {
      return other->der() != candidate->der() && other->isIssuedBy(*candidate);
    });
  });
  // Moves the signer alone: root, intermediate, leaf becomes leaf, root, intermediate. If no
  // certificate qualifies, the list stays as it is.
  if (signer != certs.end()) std::rotate(certs.begin(), signer, signer + 1);
}

bool hasSignersKey(const TolvaneX509& cert, const SigKeyInfo::IsSigner& isSigner, LogBase& log) {
  _qxPublicKey key;
  return cert.loadPublicKey(key, log) && isSigner(key);
}

// A PkiPath should end with the signer, but some begin with it.
Ref<TolvaneX509> signerOfPath(std::string_view der, const SigKeyInfo::IsSigner& isSigner, LogBase& log) {
  Certs certs;
  DerReader reader(der);
  DerItem path, item;
  if (reader.read(AsnTag::Sequence, path)) {
    for (DerReader items = reader.inside(path); certs.size() < kMaxCertificates && items.next(item);)
      appendCert(item.whole, certs, log);
  }
  // Searched from the end, so a path in the usual order needs one test. With the signer in front,
  // the issuers behind it fail first.
  const auto signer = std::find_if(certs.rbegin(), certs.rend(),
                                   [&](const Ref<TolvaneX509>& cert) { return hasSignersKey(*cert, isSigner, log); });
  // If no key fits, the last certificate stands for the path. A path without a readable
  // certificate gives null, which addToken passes over.
  return signer != certs.rend() ? *signer : certs.empty() ? Ref<TolvaneX509>() : certs.back();
}

// A name as text without what only escapes or lays out its values: `CN="Doe, Jürg"` and `CN=Doe\, J\C3\BCrg`.
std::string bareName(std::string_view text) {
  std::string bare;
  for (size_t i = 0; i < text.size(); ++i) {
    const int high = i + 2 < text.size() ? hexDigitValue(text[i + 1]) : -1;
    const int low = high < 0 ? -1 : hexDigitValue(text[i + 2]);
    // In "Doe\, J\C3\BCrg" no hex digits follow the first backslash, so it is dropped and the
    // comma kept, while \C3 and \BC become the two bytes of the ü. Without the space and in lower
    // case this gives "doe,jürg".
    if (text[i] == '\\' && low >= 0) {
      bare += char(high << 4 | low);
      i += 2;
    } else if (text[i] != '\\' && text[i] != '"' && !isTextSpace(text[i])) {
      bare += asciiLower(text[i]);
    }
  }
  return bare;
}

// Whether a bare text has all values of a name, in whatever order. Of several attributes in a set one will do.
bool hasValuesOf(std::string_view bareText, std::string_view name) {
  DerReader reader(name, DerReader::Ber);
  DerItem sequence, set;
  bool hasAny = false;
  if (!reader.read(AsnTag::Sequence, sequence)) return false;
  // A name without any set must not match, or a certificate with an empty subject would fit
  // whatever text is given.
  for (reader = reader.inside(sequence); reader.next(set); hasAny = true) {
    bool found = false;
    // Wrapped in a sequence of its own, one set reads like a whole name, so only its attributes
    // are visited. A match makes a mere candidate, since addNamedSigner still tests the key.
    forEachNameAttribute(der::sequence({set.whole}), [&](std::string_view, const DerItem& value) {
      StringBuffer text;
      appendAsnText(value, text);
      found |= hasPart(bareText, bareName(text.view()));
    });
    if (!found) return false;
  }
  return hasAny;
}

std::string subjectKey(const char* name) {
  StringBuffer normal;
  DistinguishedName::normalizeDn(name, normal);
  return normal.getString();
}

std::string issuerKey(std::string_view commonName, std::string_view hexSerial) {
  // 00A1 and A1 are one serial number and both give A1. For nothing but zeros the search returns
  // npos, and the min keeps remove_prefix within the text.
  hexSerial.remove_prefix(std::min(hexSerial.find_first_not_of('0'), hexSerial.size()));
  return std::string(commonName).append(":").append(hexSerial);
}

std::string joinedName(const ExtPtrArraySb& parts, bool reversed) {
  std::string name;
  for (int i = 0, count = parts.getSize(); i < count; ++i) {
    name.append(i ? ", " : "").append(parts.sbAt(reversed ? count - 1 - i : i)->view());
  }
  return name;
}

bool isSameKey(const _qxPublicKey& a, const _qxPublicKey& b, LogBase& log) {
  DataBuffer derA, derB;
  return a.toPubKeyDer(true, derA, log) && b.toPubKeyDer(true, derB, log) && derA.equals(derB);
}

}  // namespace

// Copied out of the tree first, since reading a key takes the lock of another one.
struct SigKeyInfo::Texts {
  explicit Texts(TreeNode& signature) {
    // Held to the end of the constructor. The node pointers are used only in here, and what is
    // kept are strings.
    const TreeLock lock(signature);
    const TreeNode* const keyInfo = child(&signature, "KeyInfo");
    for (const KeyForm& form : kKeyForms) {
      if (const TreeNode* const key = child(keyInfo, "KeyValue", form.tag))
        keyValues.push_back({form.kind, plainKeyXml(*key, form)});
    }
    const TreeNode* const data = findX509Data(keyInfo);
    for (const TreeNode* cert : children(data, "X509Certificate")) certificates.push_back(base64Text(cert));
    issuer = text(child(data, "X509IssuerSerial", "X509IssuerName"));
    serial = text(child(data, "X509IssuerSerial", "X509SerialNumber"));
    subject = text(child(data, "X509SubjectName"));
    keyId = base64Text(child(data, "X509SKI"));

    tokenKeyId = base64Text(child(keyInfo, "SecurityTokenReference", "KeyIdentifier"));
    const TreeNode* const reference = child(keyInfo, "SecurityTokenReference", "Reference");
    // Kept apart from the URI, since a reference without one must still reach addToken and be
    // refused there.
    hasTokenReference = reference != nullptr;
    tokenUri = attribute(reference, "URI");
    tokenType = attribute(reference, "ValueType");
    if (!tokenUri.starts_with('#')) return;
    // "#abc" leads to the token with the Id "abc". If there is none, the optional stays unset,
    // which addToken can tell from a token that is there but empty.
    if (const TreeNode* const found = findToken(signature, tokenUri.substr(1))) token = base64Text(found);
  }

  std::vector<KeyValue> keyValues;
  std::vector<std::string> certificates;
  std::string issuer, serial, subject, keyId;
  bool hasTokenReference;
  std::string tokenKeyId, tokenUri, tokenType;
  std::optional<std::string> token;
};

SigKeyInfo::SigKeyInfo(TreeNode& signature, SystemCerts& sources, const IsSigner& isSigner, LogBase& log)
    : m_sources(sources) {
  Texts texts(signature);
  m_keyValues = std::move(texts.keyValues);
  if (texts.certificates.size() > kMaxCertificates) {
    m_isUnderstood = refuse("The KeyInfo holds too many certificates.", log);
    return;
  }
  // Has to come first: it puts the signer in front and fills m_embeddedNames, which the next two
  // lookups consult.
  if (!texts.certificates.empty()) addEmbedded(texts.certificates, log);
  if (!texts.issuer.empty() && !texts.serial.empty()) addByIssuerAndSerial(texts.issuer, texts.serial, log);
  if (!texts.subject.empty()) addBySubject(texts.subject, log);
  // This can replace the whole list. So it runs only without embedded certificates, after the
  // lookups whose result it tests, and before those by key id, whose finds it would throw away.
  if (texts.certificates.empty()) addNamedSigner(texts, isSigner, log);
  if (!texts.keyId.empty()) addByKeyId(texts.keyId, log);
  if (!texts.tokenKeyId.empty()) addByKeyId(texts.tokenKeyId, log);
  if (texts.hasTokenReference) m_isUnderstood = addToken(texts, isSigner, log);
}

void SigKeyInfo::addEmbedded(const std::vector<std::string>& texts, LogBase& log) {
  log.LogDataInt64("NumX509Certificates", int64_t(texts.size()));
  for (const std::string& text : texts) {
    if (DataBuffer der; decodeCertText(text, der, log)) appendCert(der.view(), m_certificates, log);
  }
  moveSignerToFront(m_certificates);
  for (const Ref<TolvaneX509>& cert : m_certificates) {
    XString issuer, serial, subject;
    cert->getIssuerPart(kOidCommonName, issuer);
    cert->getSerialNumber(serial);
    cert->getDN(true, {}, subject, log);
    m_embeddedNames.insert({issuerKey(issuer.view(), serial.view()), subjectKey(subject.getUtf8())});
  }
}

void SigKeyInfo::addByIssuerAndSerial(const std::string& issuer, const std::string& serial, LogBase& log) {
  log.LogData("sbSerialNumber_dec", serial.c_str());
  mp_int number;
  // The length is checked before the conversion, whose work it limits.
  if (serial.size() > kMaxSerialDigits || !mp_int::loadRadixString(number, serial.c_str(), 10)) return;
  StringBuffer hex, commonName;
  mp_int::toHexString(number, hex);
  log.LogDataSb("sbSerialNumber_hex", hex);
  if (!DistinguishedName::getDnPart(issuer.c_str(), "CN", commonName)) return;
  // The decimal 161 is A1 in hex and matches an embedded certificate with the serial 00A1, because
  // issuerKey strips the zeros on both sides.
  if (m_embeddedNames.contains(issuerKey(commonName.view(), hex.view()))) return;
  const LogContextExitor context(log, "getCertByIssuerNameAndSerial");
  addFound(m_sources.findCertificate(hex.getString(), commonName.getString(), nullptr, log));
}

// Names are written backwards, unless the signer chose the order of the certificate.
void SigKeyInfo::addBySubject(const std::string& subject, LogBase& log) {
  if (m_embeddedNames.contains(subjectKey(subject.c_str()))) return;
  const LogContextExitor context(log, "getCertSubjectName");
  ExtPtrArraySb parts;
  parts.ownsObjects = true;
  StringBuffer(subject).splitAndTrim(parts, ',', true, true);
  // "CN=Doe, O=Org" is looked up as "O=Org, CN=Doe" first, and as written only if that finds
  // nothing.
  for (const bool reversed : {true, false}) {
    const std::string name = joinedName(parts, reversed);
    StringBuffer values;
    DistinguishedName::stripAttrNames(name.c_str(), values);
    if (const Certificate* const found = m_sources.findBySubjectDN(values.getString(), name.c_str(), log))
      return addFound(found);
  }
}

// Everybody writes names in a way of his own, and a renewed certificate bears the name of the old one. So of all that
// could be meant the one counts whose key has signed.
void SigKeyInfo::addNamedSigner(const Texts& texts, const IsSigner& isSigner, LogBase& log) {
  const std::string subject = bareName(texts.subject), issuer = bareName(texts.issuer);
  if (subject.empty() && issuer.empty()) return;
  if (!m_certificates.empty() && hasSignersKey(*m_certificates[0], isSigner, log)) return;
  Certs named;
  m_sources.forEachCertificate([&](Certificate* cert) {
    const TolvaneX509& x509 = cert->x509();
    XString serial;
    // A given issuer outranks the subject: then serial and issuer must both fit, and the subject
    // is not looked at.
    const bool isMeant = issuer.empty() ? hasValuesOf(subject, x509.subject())
                                        : x509.getSerialDecimal(serial) && serial.view() == trimmedView(texts.serial) &&
                                              hasValuesOf(issuer, x509.issuer());
    if (isMeant) named.emplace_back(&cert->x509());
  });
  const auto signer =
      std::ranges::find_if(named, [&](const Ref<TolvaneX509>& cert) { return hasSignersKey(*cert, isSigner, log); });
  // If an earlier lookup found the renewed certificate but the old key has signed, the old one
  // takes its place. If no candidate's key has signed, the earlier finds stay.
  if (signer != named.end()) m_certificates = {*signer};
}

void SigKeyInfo::addByKeyId(const std::string& keyId, LogBase& log) {
  const LogContextExitor context(log, "getCertBySKI");
  addFound(m_sources.findBySubjectKeyId(keyId.c_str(), log));
}

void SigKeyInfo::addFound(const Certificate* found) {
  const auto isKnown = [&](const Ref<TolvaneX509>& cert) { return cert->der() == found->x509().der(); };
  // isKnown dereferences found, so the null check must stay in front of it. A certificate that is
  // found both by subject and by key id is listed once.
  if (found && std::ranges::none_of(m_certificates, isKnown)) m_certificates.emplace_back(&found->x509());
}

bool SigKeyInfo::addToken(const Texts& texts, const IsSigner& isSigner, LogBase& log) {
  if (!texts.tokenUri.starts_with('#') || !hasPart(texts.tokenType, "#X509")) {
    log.LogData("uri", texts.tokenUri.c_str());
    return refuse("Unhandled security token reference.", "valueType", texts.tokenType.c_str(), log);
  }
  log.LogInfo("Need to locate BinarySecurityToken within XML...");
  log.LogData("URI", texts.tokenUri.c_str());
  if (!texts.token) return refuse("Failed to find the wsse:BinarySecurityToken element", log);
  DataBuffer der;
  // The reference did lead to a token, so it counts as understood. The token merely adds no
  // certificate.
  if (!decodeCertText(*texts.token, der, log)) return true;
  if (!hasPart(texts.tokenType, "X509PKIPathv1")) {
    appendCert(der.view(), m_certificates, log);
  } else if (Ref<TolvaneX509> signer = signerOfPath(der.view(), isSigner, log)) {
    m_certificates.push_back(std::move(signer));
  }
  return true;
}

bool SigKeyInfo::getKey(_qxPublicKey& key, LogBase& log) const {
  key.clear();
  if (!m_certificates.empty()) {
    // A key value does not make up for a first certificate whose key cannot be loaded.
    if (!m_certificates[0]->loadPublicKey(key, log))
      return refuse("Failed to get public key from X.509 certificate.", log);
    log.LogInfo("Loaded public key from X.509 certificate in KeyInfo.");
  }
  for (const auto& [kind, xml] : m_keyValues) {
    _qxPublicKey value;
    if (!value.loadAnyXml(StringBuffer(xml), log)) {
      log.LogError((std::string("Failed to parse public key ") + kind + " XML").c_str());
      continue;
    }
    log.LogInfo((std::string("Loaded public key from ") + kind + " XML in KeyInfo.").c_str());
    // Without a certificate the first value that loads is the result, and the ones behind it are
    // not compared.
    if (m_certificates.empty()) return key.copyFromPubKey(value, log);
    // On this refusal key still holds the key of the certificate, so a caller must go by the
    // return value and not by whether key is empty.
    if (!isSameKey(key, value, log)) return refuse("The KeyValue is not the key of the certificate beside it.", log);
  }
  return !key.isEmpty();
}

}  // namespace tolvane
