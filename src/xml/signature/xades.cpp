/*
 * Parses the properties text of an Object into a tree, replaces the text of elements that are
 * present and writes the tree back as the Object's content. substituteXades settles the signing
 * time first, then has fillCertificates handle each of the two versions of the certificate list.
 * An Object without such properties is at most made compact.
 */
#include "xml/signature/xades.h"

#include "pki/cms/signed_attributes.h"
#include "text/date_parser.h"
#include "text/sys_time.h"
#include "xml/signature/sig_tree.h"

namespace tolvane {
namespace {

using namespace sig_tree;

// The string is cleared before the tree is written. makeXmlCompact parses its tree from that same
// string, so the tree must not depend on it any more.
void rewrite(TreeNode& root, XmlLayout layout, std::string& xml) {
  xml.clear();
  root.emitXml(layout, [&](std::string_view piece) { return xml.append(piece), true; });
}

void setContent(TreeNode* element, std::string_view text) {
  if (element) element->setContent(text);
}

std::string currentSigningTime(const SigPlan& plan, LogBase& log) {
  const LogContextExitor context(log, "xadesSub_signingTime");
  log.LogInfo("updating SigningTime...");
  // Milliseconds imply local time: family A or FullLocalSigningTime gives both, family B or
  // LocalSigningTime gives local time without them, and otherwise it is GMT without them.
  const bool withMilliseconds = plan.families.has(DocFamily::A) || plan.hasBehavior("FullLocalSigningTime");
  const bool isLocal = withMilliseconds || plan.families.has(DocFamily::B) || plan.hasBehavior("LocalSigningTime");
  TolvaneSysTime now;
  isLocal ? now.getCurrentLocal() : now.getCurrentGmt();
  StringBuffer text;
  DateParser::getTimestamp(now, isLocal, withMilliseconds, text);
  return std::string(text.view());
}

void fillDigest(TreeNode* certDigest, const TolvaneX509& cert, LogBase& log) {
  const std::string method = attribute(child(certDigest, "DigestMethod"), "Algorithm");
  if (method.empty()) return;
  const std::optional<int> hashId = digestOfUri(method);
  if (!hashId) {
    log.LogError("Unsupported digest method");
    log.LogData("digestMethod", method.c_str());
  }
  setContent(child(certDigest, "DigestValue"), digestOfBytes(cert.der(), hashId.value_or(kDefaultDigest)));
}

void fillIssuerSerial(TreeNode* issuerSerial, const TolvaneX509& cert, const FamilyRules& rules, LogBase& log) {
  XString issuer, serial;
  cert.getDN(false, rules.nameFormat(), issuer, log);
  if (rules.serialFormat() == FamilyRules::Serial::kDecimal) {
    cert.getSerialDecimal(serial);
  } else {
    cert.getSerialNumber(serial);
    if (rules.serialFormat() == FamilyRules::Serial::kLowerHex) serial.toLowerCase();
  }
  setContent(child(issuerSerial, "X509IssuerName"), issuer.view());
  setContent(child(issuerSerial, "X509SerialNumber"), serial.view());
}

// The first Cert stands for the signer, and each further one for the issuer of the one before.
void fillCertificates(const SigPlan& plan, TreeNode* properties, bool isVersion2, LogBase& log) {
  // The loop runs while i <= 3, so at most four Cert entries are filled: the signer and three
  // issuers. Further entries keep their text.
  constexpr size_t kMaxIssuers = 3;
  const std::string name = isVersion2 ? "SigningCertificateV2" : "SigningCertificate";
  const TreeNode* const list = child(properties, name);
  if (!list) return;
  const LogContextExitor context(log, isVersion2 ? "xadesSub_signingCertV2" : "xadesSub_signingCert");
  if (!plan.cert) {
    log.LogError(
        ("Warning: No certificate for signing has been set.  Cannot update " + name + " XAdES values...").c_str());
    return;
  }
  Ref<Certificate> cert = plan.cert->getCertificate();
  // With neither a private key nor an HMAC key in the plan, there is no key to compare the
  // certificate with.
  const bool signsElsewhere = plan.privateKey.isEmpty() && plan.hmacKey.isEmpty();
  if (!signsElsewhere && !cert->x509().matchesKey(plan.privateKey)) {
    log.LogError("The certificate belongs to another key than the one that signs: its values are not filled in.");
    return;
  }
  log.LogInfo(("updating " + name + "...").c_str());
  const std::vector<TreeNode*> entries = children(list, "Cert");
  for (size_t i = 0; i < entries.size() && i <= kMaxIssuers; ++i) {
    // A self-signed certificate is its own issuer and is used again: with three entries and a
    // signer issued by a self-signed root, they get signer, root, root.
    if (i > 0 && !cert->isSelfSigned())
      cert = Ref<Certificate>(plan.cert->getSystemCerts()->sysCertsFindIssuer(*cert, log));
    // Each entry builds on the one before, so the chain ends here. Entries already filled keep
    // their new values.
    if (!cert) {
      log.LogInfo("The issuer of a certificate is not known: its values stay as they were given.");
      return;
    }
    fillDigest(child(entries[i], "CertDigest"), cert->x509(), log);
    if (isVersion2) {
      setContent(child(entries[i], "IssuerSerialV2"), toBase64Line(buildEssIssuerSerial(cert->x509(), log)));
    } else {
      fillIssuerSerial(child(entries[i], "IssuerSerial"), cert->x509(), plan.families, log);
    }
  }
}

}  // namespace

void makeXmlCompact(std::string& xml, bool withDeclaration) {
  const NodeRef root = TreeNode::parseXml(xml, true);
  // One node with both content and a child is enough to leave the text untouched, as does a failed
  // parse.
  const auto isMixed = [](const TreeNode& node) { return node.hasContent() && node.getFirstChild(); };
  if (root && !root->search(nullptr, isMixed)) rewrite(*root, {.compact = true, .declaration = withDeclaration}, xml);
}

void substituteXades(const SigPlan& plan, bool withTime, PlannedObject& object, LogBase& log) {
  const LogContextExitor context(log, "xadesSubstitute");
  std::string& content = object.content;
  const bool compact = plan.isCompact() || plan.families.has(DocFamily::F);
  if (!hasPart(content, "QualifyingProperties")) {
    if (compact && trimmedView(content).starts_with('<')) makeXmlCompact(content, false);
    return;
  }
  // The content is overwritten at the end, so the first call keeps the original here. A later call
  // starts from that, not from the values filled in before.
  if (object.properties.empty()) object.properties = content;
  const NodeRef root = TreeNode::parseXml(object.properties, true);
  if (!root) return;
  if (log.m_verboseLogging) log.LogData("xadesQualifyingProperties", object.properties.c_str());
  TreeNode* const properties = child(root.get(), "SignedProperties", "SignedSignatureProperties");
  TreeNode* const time = child(properties, "SigningTime");
  // Without withTime, the time already kept in the object is put in again, because the tree comes
  // from the original text. If none is kept, the given text stays.
  if (time && withTime) object.signingTime = currentSigningTime(plan, log);
  if (!object.signingTime.empty()) setContent(time, object.signingTime);
  fillCertificates(plan, properties, true, log);
  fillCertificates(plan, properties, false, log);
  rewrite(*root, {.compact = compact, .declaration = false}, content);
}

}  // namespace tolvane
