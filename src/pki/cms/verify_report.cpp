/*
 * Writes what a verification found out about digests, signers and attributes into the JSON object
 * that the log supplies. Every value gets a path such as pkcs7.verify.signerInfo[0].contentType,
 * which the small helpers put together. When the log has no such object, nothing is written.
 * addSigner and addAttributes need the same index for the same signer, or their entries end up in
 * different elements.
 */
#include "pki/cms/verify_report.h"

#include "docs/json/cls_json_object.h"
#include "pki/cms/signed_attributes.h"

namespace tolvane {
namespace {

std::string element(const std::string& array, size_t index) { return array + '[' + std::to_string(index) + ']'; }
std::string signerPath(size_t index) { return element("pkcs7.verify.signerInfo", index) + '.'; }

// Null for other algorithms; addSigner then reports the OID without a name.
const char* signingAlgName(std::string_view oid) {
  if (oid == kOidRsassaPss) return "RSASSA-PSS";
  if (oid == kOidRsaEncryption) return "RSA-PKCSV-1_5";
  return oid == kOidSha256WithRsa ? "RSA-SHA256-PKCSV-1_5" : nullptr;
}

std::string textOf(const DerItem& string) {
  StringBuffer text;
  appendAsnText(string, text);
  return std::string(text.view());
}

}  // namespace

VerifyReport::VerifyReport(LogBase& log) : m_json(log.getLastJsonData()) {}

void VerifyReport::put(const std::string& path, const std::string& text) {
  LogNull quiet;
  if (m_json) m_json->updateString(path.c_str(), text.c_str(), quiet);
}

void VerifyReport::addDigestAlgorithm(const std::string& name) {
  constexpr const char* kPath = "pkcs7.verify.digestAlgorithms";
  LogNull quiet;
  // The current length is the index of the next element, so each call appends; a negative length
  // counts as 0, and the first name lands at [0].
  if (m_json) put(element(kPath, size_t(std::max(m_json->sizeOfArray(kPath, quiet), 0))), name);
}

void VerifyReport::addSigner(size_t index, const SignerInfo& signer) {
  const std::string path = signerPath(index), issuerCN = signer.certId.issuerCN();
  put(path + "cert.serialNumber", signer.certId.serialNumber());
  put(path + "cert.issuerCN", issuerCN);
  // The full name is given only when there is no common name; otherwise an empty text is put in
  // its place.
  put(path + "cert.issuerDN", issuerCN.empty() ? signer.certId.issuerDN() : "");
  put(path + "cert.digestAlgOid", dottedOid(signer.digestAlgorithm.oid));
  if (const HashAlgorithm* digest = HashAlgorithm::withOid(signer.digestAlgorithm.oid))
    put(path + "cert.digestAlgName", digest->plainName());
  if (!signer.contentType.empty()) put(path + "contentType", dottedOid(signer.contentType));
  if (!signer.signingTime.empty()) put(path + "signingTime", std::string(signer.signingTime));
  if (!signer.messageDigest.empty()) put(path + "messageDigest", base64Of(signer.messageDigest));
  put(path + "signingAlgOid", dottedOid(signer.signatureAlgorithm.oid));
  if (const char* name = signingAlgName(signer.signatureAlgorithm.oid)) put(path + "signingAlgName", name);
  if (signer.signatureAlgorithm.oid == kOidRsassaPss) {
    const RsaParameters pss(signer.signatureAlgorithm);
    put(path + "pss.hashAlg", dottedOid(pss.hashOid));
    put(path + "pss.maskGenAlg", dottedOid(pss.maskOid));
    put(path + "pss.maskGenHashAlg", dottedOid(pss.maskHashOid));
    LogNull quiet;
    if (m_json) m_json->updateInt((path + "pss.saltLen").c_str(), int32_t(pss.saltLength), quiet);
  }
  if (!signer.signature.empty()) put(path + "signerDigest", base64Of(signer.signature));
}

void VerifyReport::addAttributes(size_t index, const SignerInfo& signer) {
  size_t count = 0;
  for (const CmsAttribute& attribute : signer.attributes) {
    // Counts every attribute, also those that the loop leaves early, so the numbers match the
    // positions in signer.attributes.
    const std::string path = element(signerPath(index) + "authAttr", count++) + '.';
    put(path + "oid", dottedOid(attribute.oid));
    put(path + "oidName", attrOidToName(attribute.oid));
    // Other values, such as the time or the digest, stop here: der is given for sequences only,
    // and addPolicy relies on getting one.
    if (!attribute.value.is(AsnTag::Sequence)) continue;
    if (attribute.oid == kOidSignaturePolicy) addPolicy(path, attribute.value);
    put(path + "der", base64Of(attribute.value.whole));
  }
}

// Reads the fields in their encoded order, since each read moves the reader on. What was put
// before a field turns out missing or malformed stays in the report.
void VerifyReport::addPolicy(const std::string& path, const DerItem& policy) {
  DerReader fields(policy.content, DerReader::Ber);
  DerItem item;
  if (fields.read(AsnTag::Oid, item)) put(path + "id", dottedOid(item.content));
  if (!fields.read(AsnTag::Sequence, item)) return;
  DerReader parts = fields.inside(item);
  AlgorithmIdentifier algorithm;
  if (algorithm.read(parts) && parts.read(AsnTag::OctetString, item)) {
    const HashAlgorithm* const digest = HashAlgorithm::withOid(algorithm.oid);
    put(path + "hashAlg", digest ? digest->plainName() : dottedOid(algorithm.oid));
    put(path + "hash", base64Of(item.content));
  }
  if (!fields.read(AsnTag::Sequence, item)) return;
  parts = fields.inside(item);
  AlgorithmIdentifier qualifier;  // which has the same shape
  // Looks at the first qualifier only. Its OID takes the place of the algorithm, and the URI is
  // found where the parameters would be.
  if (qualifier.read(parts) && qualifier.oid == kOidPolicyUri) put(path + "uri", textOf(qualifier.parameters));
}

}  // namespace tolvane
