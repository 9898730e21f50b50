/*
 * Writes a Signature element as four strings: the start tag, SignedInfo, SignatureValue, and the
 * rest from KeyInfo to the end tag. They belong in the document in that order, and SignedInfo has
 * to be complete before the bytes for SignatureValue can exist. Each piece grows in m_text through
 * small markup helpers and leaves by std::exchange, which empties the buffer for the next one.
 * Digests and canonical methods come in ready made; nothing is hashed or signed here.
 */
#include "xml/signature/sig_text.h"

#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "pki/cert/cls_cert_chain.h"

namespace tolvane {
namespace {

std::string withColon(const std::string& prefix) { return prefix.empty() ? "" : prefix + ":"; }

// A script may have escaped its text already.
std::string escapedOnce(std::string_view value, bool withQuotes = false) {
  StringBuffer text(value);
  text.escapeMarkupKeepEntities();
  if (withQuotes) text.replaceAllOccurrences("\"", "&quot;");
  return std::string(text.view());
}

std::string escapedName(const TolvaneX509& cert, bool subject, const NameFormat& format, LogBase& log) {
  XString name;
  cert.getDN(subject, format, name, log);
  StringBuffer& text = name.getUtf8Sb_rw();
  // The ampersand has to go first: once "<" had become "&lt;", a later pass over "&" would turn
  // that into "&amp;lt;".
  text.replaceAllOccurrences("&", "&amp;");
  text.replaceAllOccurrences("<", "&lt;");
  text.replaceAllOccurrences(">", "&gt;");
  return std::string(text.view());
}

// An XML declaration may stand only at the very start of a document, so it must go before the
// markup is put inside KeyInfo. Without a "?>" the text is only trimmed.
std::string_view withoutDeclaration(std::string_view xml) {
  xml = trimmedView(xml);
  const size_t end = xml.find("?>");
  return beginsNoCase(xml, "<?xml ") && end != xml.npos ? trimmedView(xml.substr(end + 2)) : xml;
}

}  // namespace

SigText::SigText(const SigPlan& plan, Layout layout)
    : m_plan(plan), m_layout(layout), m_prefix(withColon(plan.prefix)) {}

// ---- Markup ----

void SigText::line(int indent) {
  // An indent of 0 still begins a line. The -1 of kSameLine must not reach size_t(indent), where
  // it would ask for an enormous run of blanks.
  if (m_layout.isIndented && indent != kSameLine) m_text.append(m_layout.lineEnd).append(size_t(indent), ' ');
}

void SigText::beginTag(int indent, std::string_view name) {
  line(indent);
  m_text.append("<").append(m_prefix).append(name);
}

void SigText::attribute(std::string_view name, std::string_view value) {
  m_text.append(" ").append(name).append("=\"").append(escapedOnce(value, true)).append("\"");
}

void SigText::attributeUnlessEmpty(std::string_view name, std::string_view value) {
  if (!value.empty()) attribute(name, value);
}

void SigText::declare(std::string_view prefix, std::string_view uri) {
  attribute(std::string(prefix.empty() ? "xmlns" : "xmlns:").append(prefix), uri);
}

void SigText::beginAlgorithm(int indent, std::string_view name, std::string_view uri) {
  beginTag(indent, name);
  attribute("Algorithm", uri);
}

// The name must be the one that beginTag got, since NoXmlShorthand writes a full end tag with it.
// Canonical XML writes both forms alike, so a digest over it does not change.
void SigText::endEmpty(std::string_view name) {
  const bool withEndTag = m_plan.hasBehavior("NoXmlShorthand");
  m_text += withEndTag ? ">" : "/>";
  if (withEndTag) close(kSameLine, name);
}

void SigText::open(int indent, std::string_view name) {
  beginTag(indent, name);
  m_text += '>';
}

void SigText::close(int indent, std::string_view name) {
  line(indent);
  m_text.append("</").append(m_prefix).append(name).append(">");
}

// The markup is not escaped here: text has to pass escapedOnce or escapedName first, while base64
// and decimal digits need nothing. No line break is added around the value.
void SigText::leaf(int indent, std::string_view name, std::string_view markup) {
  open(indent, name);
  m_text += markup;
  close(kSameLine, name);
}

// ---- The start tag, SignedInfo and SignatureValue ----

std::string SigText::startTag() {
  beginTag(kSameLine, "Signature");
  if (!m_layout.inheritsPrefix) declare(m_plan.prefix, m_plan.namespaceUri);
  for (const auto& [prefix, uri] : m_plan.moreNamespaces) {
    // The prefix of the signature is skipped even where it is listed again, since a tag that
    // declares one prefix twice is not well-formed.
    if (prefix != m_plan.prefix) declare(prefix, uri);
  }
  attributeUnlessEmpty("Id", m_plan.signatureId);
  m_text += '>';
  return std::exchange(m_text, {});
}

std::string SigText::signedInfo(const CanonMethod& canon, SignatureMethod method,
                                std::span<const DigestedReference> references) {
  beginTag(2, "SignedInfo");
  if (m_plan.families.has(DocFamily::F) && !m_prefix.empty() && !m_layout.inheritsPrefix)
    declare(m_plan.prefix, m_plan.namespaceUri);
  attributeUnlessEmpty("Id", m_plan.signedInfoId);
  m_text += '>';
  writeCanonMethod(4, "CanonicalizationMethod", canon, m_plan.prefixList);
  beginAlgorithm(4, "SignatureMethod", method.uri());
  endEmpty("SignatureMethod");
  for (const DigestedReference& reference : references) writeReference(reference);
  close(2, "SignedInfo");
  return std::exchange(m_text, {});
}

// statedPrefixes only decides whether an InclusiveNamespaces element is written; the list inside
// it comes from canon. An inclusive method takes no such list, so its element stays empty.
void SigText::writeCanonMethod(int indent, std::string_view name, const CanonMethod& canon,
                               std::string_view statedPrefixes) {
  beginAlgorithm(indent, name, canon.uri());
  if (!canon.isExclusive() || statedPrefixes.empty()) return endEmpty(name);
  // InclusiveNamespaces has a namespace of its own, so beginTag, which would give it the prefix of
  // the signature, cannot write it.
  m_text.append("><").append(withColon(m_plan.inclusivePrefix)).append("InclusiveNamespaces");
  declare(m_plan.inclusivePrefix, m_plan.inclusiveUri);
  attribute("PrefixList", canon.prefixList);
  m_text += "/>";
  close(kSameLine, name);
}

void SigText::writeReference(const DigestedReference& reference) {
  const PlannedReference& planned = *reference.planned;
  beginTag(4, "Reference");
  attributeUnlessEmpty("Id", planned.id);
  if (!planned.type.empty() || m_plan.hasBehavior("EmptyTypeAttrs")) attribute("Type", planned.type);
  // An external target is written as it is, and an empty one stays "", which stands for the whole
  // document. A target "abc" within the document becomes "#abc".
  attribute("URI", planned.isExternal() || planned.target.empty() ? planned.target : "#" + planned.target);
  m_text += '>';
  writeTransforms(reference);
  beginAlgorithm(6, "DigestMethod", digestUri(reference.hashId));
  endEmpty("DigestMethod");
  leaf(6, "DigestValue", reference.digest);
  close(4, "Reference");
}

void SigText::writeTransforms(const DigestedReference& reference) {
  using Cut = SigTransforms::Cut;
  const SigTransforms& transforms = reference.transforms;
  if (transforms == SigTransforms()) return;
  open(6, "Transforms");
  // The cuts are stated before the canonical form, because they work on nodes and the canonical
  // form turns those into bytes. A verifier runs transforms in the order of the text.
  if (transforms.cut == Cut::kOwnSignature) {
    beginAlgorithm(8, "Transform", kEnvelopedUri);
    endEmpty("Transform");
  }
  if (transforms.cut == Cut::kAllSignatures) writeSignatureXPath();
  if (transforms.cutsHopHeaders) writeEbXmlXPath();
  if (transforms.base64) {
    beginAlgorithm(8, "Transform", kBase64Uri);
    m_text += "/>";
  }
  if (transforms.canon) writeCanonMethod(8, "Transform", *transforms.canon, reference.planned->prefixList);
  close(6, "Transforms");
}

// XPath knows no default namespace, so a signature without a prefix declares one for the expression.
void SigText::writeSignatureXPath() {
  beginAlgorithm(8, "Transform", kXPathUri);
  m_text += '>';
  beginTag(kSameLine, "XPath");
  if (m_prefix.empty()) declare("ds", m_plan.namespaceUri);
  m_text.append(">not(ancestor-or-self::").append(m_prefix.empty() ? "ds:" : m_prefix).append("Signature)");
  close(kSameLine, "XPath");
  close(kSameLine, "Transform");
}

void SigText::writeEbXmlXPath() {
  constexpr std::string_view kActorIs = "ancestor-or-self::node()[@SOAP-ENV:actor=\"";
  beginAlgorithm(8, "Transform", kXPathUri);
  m_text += '>';
  line(10);
  m_text += "<XPath";
  if (!m_prefix.empty()) declare("", m_plan.namespaceUri);  // or no verifier would know the element
  declare("SOAP-ENV", kSoapNamespace);
  // Each half finds the nodes that have, at or above them, an actor attribute with one of the two
  // values. A header block for either hop is thus dropped with all it contains.
  m_text.append(">not(").append(kActorIs).append(kNextHandlerActor).append("\"] | ");
  m_text.append(kActorIs).append(kNextSoapActor).append("\"])</XPath>");
  close(8, "Transform");
}

std::string SigText::signatureValue(std::string_view bytes) {
  beginTag(2, "SignatureValue");
  attributeUnlessEmpty("Id", m_plan.signatureValueId);
  m_text.append(">").append(toBase64Line(bytes));
  close(kSameLine, "SignatureValue");
  return std::exchange(m_text, {});
}

// ---- KeyInfo and Objects ----

std::optional<std::string> SigText::keyInfoToEndTag(LogBase& log) {
  if (!writeKeyInfo(log)) {
    log.LogError("Failed to build KeyInfo.");
    return {};
  }
  for (const PlannedObject& object : m_plan.objects) writeObject(object);
  close(0, "Signature");
  return std::exchange(m_text, {});
}

bool SigText::writeKeyInfo(LogBase& log) {
  const std::string_view type = m_plan.keyInfoType;
  // A KeyValue for an HMAC key would publish the secret, so this case leaves KeyInfo out without
  // an error. With neither key the test is false, and writeKeyInfoContent refuses for want of a
  // private key.
  const bool isSecretKey = sameNoCase(type, "KeyValue") && m_plan.privateKey.isEmpty() && !m_plan.hmacKey.isEmpty();
  if (type.empty() || sameNoCase(type, "None") || isSecretKey) return true;
  beginTag(2, "KeyInfo");
  attributeUnlessEmpty("Id", m_plan.keyInfoId);
  m_text += '>';
  if (!writeKeyInfoContent(type, log)) return false;
  close(2, "KeyInfo");
  return true;
}

bool SigText::writeKeyInfoContent(std::string_view type, LogBase& log) {
  if (sameNoCase(type, "KeyValue")) {
    if (m_plan.privateKey.isEmpty()) return refuse("A private key is needed for the KeyValue.", log);
    return writeKeyValue(m_plan.privateKey, log);
  }
  if (sameNoCase(type, "KeyName")) {
    if (m_plan.keyName.empty())
      return refuse("The KeyInfoKeyName property needs to be set if the KeyInfoType equals \"KeyName\"", log);
    leaf(4, "KeyName", escapedOnce(m_plan.keyName));
    return true;
  }
  if (sameNoCase(type, "Custom")) {
    if (m_plan.customKeyInfo.empty())
      return refuse("The CustomKeyInfoXml property needs to be set if the KeyInfoType equals \"Custom\"", log);
    m_text += withoutDeclaration(m_plan.customKeyInfo);
    return true;
  }
  const bool withKeyValue = sameNoCase(type, "X509Data+KeyValue");
  if (!withKeyValue && !sameNoCase(type, "X509Data"))
    return refuse("Unrecognized KeyInfoType", "keyInfoType", m_plan.keyInfoType.c_str(), log);
  const LogContextExitor context(log, "buildX509Data");
  if (!m_plan.cert)
    return refuse("The SetX509Cert method needs to be called to provide a certificate for the KeyInfo.", log);
  const Ref<Certificate> cert = m_plan.cert->getCertificate();
  // A verifier that took its key from a foreign certificate would reject the signature, so a
  // mismatch is caught here. The comparison is made only when the plan holds a private key.
  if (!m_plan.privateKey.isEmpty() && !cert->x509().matchesKey(m_plan.privateKey))
    return refuse("The certificate belongs to another key than the one that signs.", log);
  // The KeyValue is an extra beside the certificate: if it cannot be made, X509Data is still
  // written. writeKeyValue adds nothing to m_text until its last chance to fail has passed, so no
  // half element stays behind.
  if (_qxPublicKey key; withKeyValue && cert->getCertPublicKey(key, log)) writeKeyValue(key, log);
  writeX509Data(*cert, log);
  return true;
}

bool SigText::writeKeyValue(const _qxPublicKey& key, LogBase& log) {
  const LogContextExitor context(log, "buildKeyValue");
  StringBuffer xml;
  if (key.isEcc()) {
    // It declares the namespace of XML Signature 1.1, out of which our prefix would take it.
    if (!key.getEccKey()->toEccPublicKeyXmlDSig(xml, log)) return false;
  } else {
    if (!key.toPubKeyXml(xml, log)) return false;
    xml.removeWhitespace();
    xml.replaceAllOccurrences("SAPublicKey>", "SAKeyValue>");
    // The prefix goes in by two passes. With "ds:", "</RSAKeyValue>" first becomes
    // "<ds:/RSAKeyValue>" and then "</ds:RSAKeyValue>"; start tags are done after the first pass.
    // An empty prefix changes nothing.
    xml.replaceAllOccurrences("<", ("<" + m_prefix).c_str());
    xml.replaceAllOccurrences(("<" + m_prefix + "/").c_str(), ("</" + m_prefix).c_str());
  }
  open(4, "KeyValue");
  line(6);
  m_text += xml.view();
  close(4, "KeyValue");
  return true;
}

void SigText::writeX509Data(Certificate& cert, LogBase& log) {
  const std::string_view type = m_plan.x509Type;
  const TolvaneX509& x509 = cert.x509();
  const NameFormat format = m_plan.families.nameFormat();
  open(4, "X509Data");
  if (hasPartNoCase(type, "IssuerSerial")) {
    XString serial;
    x509.getSerialDecimal(serial);
    open(6, "X509IssuerSerial");
    leaf(8, "X509IssuerName", escapedName(x509, false, format, log));
    leaf(8, "X509SerialNumber", serial.view());
    close(6, "X509IssuerSerial");
  }
  if (hasPartNoCase(type, "SubjectName")) leaf(6, "X509SubjectName", escapedName(x509, true, format, log));
  if (hasPart(type, "SKI")) leaf(6, "X509SKI", toBase64Line(x509.subjectKeyId()));
  if (hasPartNoCase(type, "Certificate") || hasPartNoCase(type, "CertChain")) {
    leaf(6, "X509Certificate", toBase64Line(x509.der()));
    const auto chain =
        Ref<ClsCertChain>::adopt(hasPartNoCase(type, "Chain") ? m_plan.cert->getCertChain(false, log) : nullptr);
    // Entry 0 is the certificate itself, which is already written, so the issuers begin at 1.
    // Without a chain the certificate stands alone, and that is no error.
    for (int issuer = 1; chain && issuer < chain->get_NumCerts(); ++issuer)
      leaf(6, "X509Certificate", toBase64Line(chain->getCertificate(issuer)->x509().der()));
  }
  close(4, "X509Data");
}

void SigText::writeObject(const PlannedObject& object) {
  beginTag(2, "Object");
  if (!object.id.empty() && m_plan.prefix == "ds" && hasFamilyMarker(object.content, DocFamily::F))
    declare("ds", kDsigNamespace);
  attributeUnlessEmpty("Id", object.id);
  attributeUnlessEmpty("MimeType", object.mimeType);
  attributeUnlessEmpty("Encoding", object.encoding);
  m_text += '>';
  // A line break added here lies inside the Object and counts in the digest of a reference to it.
  // Only content that begins with markup gets one; plain text or base64 stays exactly as given.
  if (trimmedView(object.content).starts_with('<')) line(4);
  m_text += object.content;
  close(kSameLine, "Object");
}

}  // namespace tolvane
