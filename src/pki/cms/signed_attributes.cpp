/*
 * Builds the signed attributes of a CMS signature and lists those of an existing message as JSON.
 * createAuthenticatedAttributes reads the wanted names from the settings, gathers each attribute
 * as finished DER, adds content type and message digest, sorts the pieces and wraps them into one
 * SET. getSignedAttributes goes the other way: it parses the message, picks one signer and writes
 * the object identifiers with their names from the long table, while attrOidToName uses the short
 * one. Nothing is kept between calls.
 */
#include "pki/cms/signed_attributes.h"

#include <algorithm>

#include "core/log/refuse.h"
#include "docs/json/cls_json_object.h"
#include "pki/cms/cades_settings.h"
#include "pki/cms/cms_model.h"
#include "pki/cms/cms_writer.h"
#include "text/content_coding.h"
#include "text/date_parser.h"
#include "text/decode_key.h"

namespace tolvane {
namespace {

constexpr OidBytes kOidCapabilities("1.2.840.113549.1.9.15"), kOidMicrosoftRecipient("1.3.6.1.4.1.311.16.4"),
    kOidKeyPreference("1.2.840.113549.1.9.16.2.11");

struct NamedOid {
  OidBytes oid;
  const char* name;
};

constexpr NamedOid kShortNames[] = {
    {kOidContentType, "contentType"},
    {kOidMessageDigest, "messageDigest"},
    {kOidSigningTime, "signingTime"},
    {kOidSignaturePolicy, "policyId"},
    {kOidSigningCertificateV2, "signingCertificateV2"},
    {kOidSigningCertificate, "signingCertificate"},
};

constexpr NamedOid kLongNames[] = {
    {"1.2.840.113549.1.9.1", "Email Address"},
    {"1.2.840.113549.1.9.2", "PKCS8 Unstructured Name"},
    {kOidContentType, "Content Type"},
    {kOidMessageDigest, "Message Digest"},
    {kOidSigningTime, "Signing Time"},
    {"1.2.840.113549.1.9.6", "Counter Signature"},
    {"1.2.840.113549.1.9.7", "Challenge Password"},
    {"1.2.840.113549.1.9.8", "PKCS9 Unstructured Address"},
    {"1.2.840.113549.1.9.9", "Extended Certificate Attributes"},
    {"1.2.840.113549.1.9.13", "Signing Description"},
    {"1.2.840.113549.1.9.14", "PKCS9 Extension Request"},
    {kOidCapabilities, "S/MIME Capabilities"},
    {"1.2.840.113549.1.9.16", "S/MIME Object Identifier Registry"},
    {"1.2.840.113549.1.9.20", "Friendly Name"},
    {"1.2.840.113549.1.9.21", "Local Key ID"},
    {"1.2.840.113549.1.9.22", "Cert Types"},
    {"1.2.840.113549.1.9.23", "CRL Types"},
    {"1.2.840.113549.1.9.16.2.1", "Receipt Request"},
    {"1.2.840.113549.1.9.16.2.2", "Security Label"},
    {"1.2.840.113549.1.9.16.2.3", "ML Expansion History"},
    {kOidSigningCertificate, "Signing Certificate"},
    {"1.2.840.113549.1.9.16.2.14", "id-aa-timeStampToken"},
    {kOidSigningCertificateV2, "Signing Certificate V2"},
};

const char* nameIn(std::span<const NamedOid> names, std::string_view oid) {
  const auto found = std::ranges::find_if(names, [&](const NamedOid& named) { return oid == named.oid; });
  return found == names.end() ? nullptr : found->name;
}

// The JSON text that says which attributes are wanted. One that cannot be read selects nothing.
class Selection {
 public:
  Selection(std::string_view json, LogBase& log) : m_json(Ref<ClsJsonObject>::adopt(ClsJsonObject::createNew())) {
    if (!m_json) throw std::bad_alloc();
    m_json->loadJson(json, log);
  }

  // A key counts as wanted with a number other than 0, whereas hasAnySetToOne asks for exactly 1.
  bool has(const char* key) const {
    LogNull quiet;
    return m_json->intOf(key, quiet) != 0;
  }
  // Goes by position and ignores the names, so even a key that nothing here knows, set to 1, makes
  // createAuthenticatedAttributes write the two basic attributes.
  bool hasAnySetToOne() const {
    for (int32_t i = 0; i < m_json->get_Size(); i++) {
      if (m_json->IntAt(i) == 1) return true;
    }
    return false;
  }

 private:
  Ref<ClsJsonObject> m_json;
};

std::string utcTimeNow() {
  TolvaneSysTime now;
  now.getCurrentGmt();
  StringBuffer text;
  DateParser::appendFormatted(now, "YYYYMMDDhhmmss", text);
  text.append("Z");
  // UTCTime has a year of two digits, so the century is cut off: 20300102030405Z becomes
  // 300102030405Z.
  return der::item(AsnTag::UtcTime, text.view().substr(2));
}

std::string signingCertificate(const TolvaneX509& cert, HashId hashId, LogBase& log) {
  const std::string hash = HashAlgorithm::withId(hashId)->digestOf(cert.der());
  // From the inside out: the hash with issuer and serial number is one certificate entry, then
  // comes the list of entries, then the attribute value. No hash algorithm is named: the first
  // version of the attribute implies SHA-1 and the second defaults to SHA-256, so a call with
  // another hash would need that field added.
  return der::sequence({der::sequence({der::sequence({der::octets(hash), buildEssIssuerSerial(cert, log)})})});
}

// Infers the algorithm from the decoded length: 32 bytes give SHA-256, while 20 bytes, none at all
// and other unlisted lengths give SHA-1.
HashId hashOfLength(size_t length) {
  switch (length) {
    case 16:
      return kHashMd5;
    case 32:
      return kHashSha256;
    case 48:
      return kHashSha384;
    case 64:
      return kHashSha512;
    default:
      return kHashSha1;
  }
}

bool buildSignaturePolicy(const CadesSettings& settings, std::string& out, LogBase& log) {
  DataBuffer id, hash;
  if (!oidFromText(settings.policyId, id)) {
    return refuse("The signature policy ID is not an object identifier.", "CadesSigPolicyId", settings.policyId.c_str(),
                  log);
  }
  if (!settings.policyHash.empty() && !decodeKey(settings.policyHash, "base64", hash, log))
    return refuse("CadesSigPolicyHash is not in base64.", log);
  const std::string algorithm = buildSigAlgIdAsn(HashAlgorithm::withId(hashOfLength(hash.getSize()))->oid, false);
  StringBuffer uri;  // in ASCII
  // An IA5String holds ASCII only, so higher bytes are escaped one at a time: C3 A9 becomes
  // %C3%A9. ASCII characters pass unchanged, percent signs included, which keeps a URI that is
  // already escaped from being escaped twice.
  for (const char& c : settings.policyUri) {
    if (uint8_t(c) < 0x80) {
      uri.appendChar(c);
    } else {
      ContentCoding::percentEncodeRfc3986(&c, 1, uri);
    }
  }
  const std::string qualifier = der::sequence({der::oid(kOidPolicyUri), der::item(AsnTag::Ia5String, uri.view())});
  out = der::sequence(
      {der::oid(id.view()), der::sequence({algorithm, der::octets(hash.view())}), der::sequence({qualifier})});
  return true;
}

std::string capabilities() {
  // Listed from the most to the least preferred, as S/MIME reads the order. RC2 has one OID for
  // its key sizes, so its strength goes into a parameter; entries with 0 bits get no parameter.
  constexpr struct {
    CipherId cipher;
    uint32_t keyBytes;
    uint32_t effectiveBits;  // of RC2
  } kCiphers[] = {{kCipherAes, 16, 0}, {kCipherDes, 24, 0}, {kCipherRc2, 0, 128},
                  {kCipherRc2, 0, 64}, {kCipherDes, 8, 0},  {kCipherRc2, 0, 40}};
  std::string list;
  for (const auto& [cipher, keyBytes, bits] : kCiphers)
    list += der::sequence({der::oid(CipherForm::withKey(cipher, keyBytes)->oid), bits ? der::integer(bits) : ""});
  return der::sequence({list});
}

}  // namespace

bool createAuthenticatedAttributes(std::string_view contentDigest, const TolvaneX509& cert,
                                   const CadesSettings& settings, std::string& out, LogBase& log) {
  const LogContextExitor context(log, "createAuthenticatedAttributes");
  out.clear();
  const Selection selection(settings.signingAttributes, log);
  std::vector<std::string> attributes;
  const auto add = [&](std::string_view oid, std::string_view value) {
    attributes.push_back(der::sequence({der::oid(oid), der::set({value})}));
  };

  if (selection.has("signingTime")) add(kOidSigningTime, utcTimeNow());
  // Only one of the two certificate attributes is written, and the second version wins: with CAdES
  // enabled, selecting signingCertificateV2 replaces the older one.
  if (settings.isIcpBrasil() || selection.has("signingCertificateV2")) {
    const LogContextExitor inner(log, "signingCertificateV2");
    log.LogInfo("adding SigningCertificateV2 authenticated attribute...");
    add(kOidSigningCertificateV2, signingCertificate(cert, kHashSha256, log));
  } else if (settings.enabled || selection.has("signingCertificate")) {
    log.LogInfo("CAdES enabled -- adding SigningCertificate authenticated attribute...");
    add(kOidSigningCertificate, signingCertificate(cert, kHashSha1, log));
  }
  if (settings.isPolicyEnabled()) {
    log.LogInfo("CAdES-EPES enabled -- adding Signature Policy Identifier authenticated attribute...");
    std::string policy;
    // The output was cleared at the start and is filled only at the end, so a failure here leaves
    // it empty.
    if (!buildSignaturePolicy(settings, policy, log)) return false;
    add(kOidSignaturePolicy, policy);
  }
  if (selection.has("sMIMECapabilities")) add(kOidCapabilities, capabilities());
  if (selection.has("microsoftRecipientInfo")) add(kOidMicrosoftRecipient, buildIssuerAndSerialAsn(cert));
  // The context tag stands in place of the SEQUENCE tag, so the bare members are passed, not the
  // finished sequence of buildIssuerAndSerialAsn.
  if (selection.has("encrypKeyPref")) add(kOidKeyPreference, der::tagged(0, {issuerAndSerial(cert)}));
  // The keys contentType and messageDigest add nothing of their own here; they only prevent this
  // early return, which leaves the output empty and still counts as success.
  if (attributes.empty() && !selection.has("contentType") && !selection.has("messageDigest") &&
      !selection.hasAnySetToOne())
    return true;

  // Without these two, a signature over attributes would fit any content.
  add(kOidContentType, der::oid(kOidPkcs7Data));
  add(kOidMessageDigest, der::octets(contentDigest));
  // std::string compares its characters as unsigned bytes, so 0x80 sorts after 0x7F, as the
  // encoding requires. The pieces are complete encodings, tag and length included.
  std::ranges::sort(attributes);  // the order of DER, which some readers restore before they hash
  for (const std::string& attribute : attributes) out += attribute;
  out = der::set({out});
  return true;
}

std::string buildEssIssuerSerial(const TolvaneX509& cert, LogBase& log) {
  constexpr NamedOid kUsualParts[] = {{kOidCountry, "No IssuerC"},
                                      {kOidOrganization, "No IssuerO"},
                                      {kOidUnit, "No IssuerOU"},
                                      {kOidSerialNumber, "No SerialNumber"},
                                      {kOidCommonName, "No IssuerCN"}};
  for (const auto& [oid, missing] : kUsualParts) {
    if (DerItem value; !findNameAttribute(cert.issuer(), oid, value)) log.LogInfo(missing);
  }
  constexpr uint8_t kDirectoryName = 4;
  // The issuer goes in as a list of general names with one directory name. Its tag surrounds the
  // name and does not replace the SEQUENCE tag inside, since a Name is a CHOICE.
  return der::sequence(
      {der::sequence({der::tagged(kDirectoryName, {cert.issuer()})}), der::item(AsnTag::Integer, cert.serial())});
}

std::string attrOidToName(std::string_view oid) {
  const char* const name = nameIn(kShortNames, oid);
  return name ? name : dottedOid(oid);
}

bool getSignedAttributes(int signerIndex, std::string_view message, StringBuffer& json, LogBase& log) {
  const LogContextExitor context(log, "getSignedAttributes");
  Pkcs7::Type type;
  DerItem content;
  Pkcs7_SignedData signedData;
  if (!Pkcs7::readContentInfo(message, Pkcs7::kNone, type, content, log)) return false;
  if (type != Pkcs7::kSignedData) return refuse("Failed to find XML path to SignedData", log);
  if (!signedData.read(content, log)) return false;
  if (size_t(signerIndex) >= signedData.signerInfos.size()) {
    log.LogError("signerIndex out of range");
    log.LogDataLong("signerIndex", signerIndex);
    return false;
  }
  const SignerInfo& signer = signedData.signerInfos[size_t(signerIndex)];
  if (signer.signedAttributes.empty()) {
    log.LogInfo("No authenticated attributes");
    return json.append("{}");
  }
  std::string text = "{\r\n  \"signedAttributes\": [\r\n";
  for (const CmsAttribute& attribute : signer.attributes) {
    text += "    {\r\n      \"oid\": \"" + dottedOid(attribute.oid) + '"';
    if (const char* name = nameIn(kLongNames, attribute.oid))
      text += std::string(",\r\n      \"name\": \"") + name + '"';
    // Comparing addresses finds the last element even if an earlier one has the same content; it
    // alone gets no comma, which JSON forbids before the closing bracket.
    text += &attribute == &signer.attributes.back() ? "\r\n    }\r\n" : "\r\n    },\r\n";
  }
  return json.append(text + "  ]\r\n}");
}

}  // namespace tolvane
