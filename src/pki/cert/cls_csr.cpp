/*
 * Holds a PKCS#10 request as a parsed subject and two raw DER strings, the public key and the
 * attributes. Loading takes these three out of a request, setters work on the subject, and signing
 * joins subject and attributes with the signer's public key, then adds algorithm and signature. A
 * property value that its ASN.1 type can't hold is kept in m_refused, and signing fails as long as
 * one is there. DER is assembled back to front, so the writing code reads from the last member to
 * the first.
 */
#include "pki/cert/cls_csr.h"

#include <new>

#include "core/classes/cls_bin_data.h"
#include "core/log/refuse.h"
#include "crypto/hash/hash_registry.h"
#include "crypto/keys/cls_private_key.h"
#include "crypto/keys/cls_public_key.h"
#include "crypto/random/prng.h"
#include "crypto/rsa/rsa.h"
#include "pki/asn1/asn1.h"
#include "pki/asn1/der_writer.h"
#include "pki/pem/cls_pem.h"
#include "platform/ip_address.h"

namespace tolvane {

namespace {

constexpr OidBytes kOidExtensionRequest("1.2.840.113549.1.9.14"), kOidRsaSha256("1.2.840.113549.1.1.11"),
    kOidEcdsaSha256("1.2.840.10045.4.3.2");
constexpr int kPrivateKey = 1;

// Goes from a reader to the members of its next item.
bool enter(DerReader& reader, AsnTag tag) {
  DerItem item;
  if (!reader.read(tag, item)) return false;
  // From here on the reader sees only the members of the item. What follows the item can't be
  // reached with it any more.
  reader = reader.inside(item);
  return true;
}

// Signs the SHA-256 digest of `bytes`, with PKCS#1 padding for RSA. Every key that is not RSA is
// taken for a curve key, so the caller must have ruled out other kinds, as `sign` does.
bool signWith(const _qxPublicKey& key, std::string_view bytes, DataBuffer& out, LogBase& log) {
  DataBuffer digest;
  hashBytesToDb(bytes.data(), bytes.size(), kHashSha256, digest);
  if (key.isRsa())
    return Rsa2::padAndSignHash(digest.getData(), digest.getSize(), Rsa2::kPkcs1, kHashSha256, *key.getRsaKey(),
                                kPrivateKey, out, log);
  _qxPrngR250 random;
  return key.getEccKey()->eccSignHash(digest.getData(), digest.getSize(), random, true, out, log);
}

bool writeSigned(std::string_view info, bool withRsa, std::string_view signature, DataBuffer& out) {
  DerWriter request;
  // The writer puts each piece in front of what is already there: the signature goes in first and
  // ends up last, and a header follows its content because only then is the length known.
  request.bytes(signature);
  request.octet(0);  // no unused bits
  request.header(AsnTag::BitString, request.size());
  // Lets the algorithm's header count only its own members. With a 256-byte RSA signature the BIT
  // STRING takes 4 + 257 = 261 bytes, the mark. NULL (2) and the OID (11) bring the size to 274,
  // so the SEQUENCE gets length 13.
  const size_t mark = request.size();
  // RSA algorithms carry an explicit NULL as parameters, while ECDSA with SHA-256 has none.
  if (withRsa) request.item(AsnTag::Null, {});
  request.item(AsnTag::Oid, withRsa ? kOidRsaSha256 : kOidEcdsaSha256);
  request.header(AsnTag::Sequence, request.size() - mark);
  request.bytes(info);
  request.header(AsnTag::Sequence, request.size());
  return request.appendTo(out);
}

// The tagged texts in the value of an extension, such as the entries of a subjectAltName.
bool appendNames(std::string_view value, bool areAltNames, StringBuffer& out) {
  DerReader reader(value, DerReader::Ber);
  DerItem item;
  if (!reader.next(item) || !item.constructed) return false;
  bool found = false;
  for (reader = reader.inside(item); reader.next(item);) {
    // Only primitive context-tagged entries with content count. Nested ones, such as a directory
    // name, are passed over and don't make the result true.
    if (item.tagClass != AsnClass::Context || item.constructed || item.content.empty()) continue;
    if (!out.isEmpty()) out.appendChar(',');
    if (areAltNames && item.tag == kAltIpAddress) {
      out.append(ipAddressText(item.content));
    } else {
      appendAsnText(item, out);
    }
    found = true;
  }
  return found;
}

}  // namespace

ClsCsr::ClsCsr() {
  LogNull log;
  setField(kCommonName, "common_name", log);
}

ClsCsr* ClsCsr::createNew() { return new (std::nothrow) ClsCsr; }

// The subject.

void ClsCsr::getField(Field field, XString& out) {
  const CritSecExitor lock(this);
  m_subject.getAttributeByOid(field.oid, out.getUtf8Sb_rw());
}

bool ClsCsr::setField(Field field, const char* value, LogBase& log) {
  DataBuffer content;
  // The value is first converted to the field's type. If that fails, the subject keeps what it
  // had.
  return Asn1::textToContent(field.type, value, content, log) &&
         m_subject.setDnField(field.oid, field.type, content.view(), log);
}

// A property can't fail, so the request does that is made with it.
void ClsCsr::putField(Field field, const XString& value) {
  const CritSecExitor lock(this);
  LogNull log;
  // An earlier refusal is dropped before the new value is tried, so a good value makes the request
  // signable again. An umlaut in the e-mail address leaves an entry here, and a plain ASCII
  // address put afterwards removes it.
  m_refused.erase(field.oid);
  if (!setField(field, value.getUtf8(), log)) m_refused.emplace(field.oid, value.view());
}

bool ClsCsr::SetSubjectField(const XString& oid, const XString& value, const XString& asnType) {
  MethodFrame frame(*this, "SetSubjectField");
  // A part of the type's name is enough, in any case: "ia5string" gives Ia5String. An empty or
  // unknown type is not refused but becomes Utf8String.
  const AsnTag type = asnType.containsSubstringNoCaseUtf8("IA5")         ? AsnTag::Ia5String
                      : asnType.containsSubstringNoCaseUtf8("Printable") ? AsnTag::PrintableString
                                                                         : AsnTag::Utf8String;
  return frame.done(setField({oid.getUtf8(), type}, value.getUtf8(), frame.log));
}

// The request for extensions may stand behind other attributes, such as a password or the version of Windows.
bool ClsCsr::getExtensionNames(const char* oid, StringBuffer& out, LogBase& log) const {
  DerReader attributes(m_attributes, DerReader::Ber), reader;
  DerItem type, item;
  DataBuffer wanted;
  if (!oidFromDottedText(oid, wanted)) return false;
  // Each attribute is a SEQUENCE of an OID and a SET. The loop ends with `reader` right behind the
  // OID of the extension request, or returns false once no further attribute can be read.
  do {
    if (!attributes.read(AsnTag::Sequence, item)) return false;
    reader = attributes.inside(item);
  } while (!reader.read(AsnTag::Oid, type) || type.content != kOidExtensionRequest);
  log.LogInfo("Did not find the OID in the typical location.  Checking PKCS9 extensions...");
  if (!enter(reader, AsnTag::Set) || !enter(reader, AsnTag::Sequence)) return refuse("set has no children.", log);
  bool found = false;
  while (reader.read(AsnTag::Sequence, item)) {
    DerReader parts = reader.inside(item);
    if (!parts.read(AsnTag::Oid, type)) continue;
    if (StringBuffer text; oidToText(type.content, text)) log.LogDataSb("extensionOid", text);
    // The flag is left out when it is false, so this read may fail. The next one relies on the
    // reader then still standing before the OCTET STRING.
    parts.read(AsnTag::Boolean, item);  // "critical"
    if (type.content == wanted.view() && parts.read(AsnTag::OctetString, item))
      found |= appendNames(item.content, type.content == kOidSubjectAltName, out);
  }
  return found;
}

bool ClsCsr::GetSubjectField(const XString& oid, XString& out) {
  MethodFrame frame(*this, "GetSubjectField");
  frame.log.LogDataX("oid", oid);
  StringBuffer& text = out.getUtf8Sb_rw();
  return frame.done(m_subject.getAttributeByOid(oid.getUtf8(), text) ||
                    getExtensionNames(oid.getUtf8(), text, frame.log));
}

// Loading.

bool ClsCsr::loadDer(std::string_view der, LogBase& log) {
  const CritSecExitor lock(this);
  DerReader reader(der, DerReader::Ber);
  DerItem version, name, key, attributes;
  // Everything is read into locals and the members are assigned only after the last check, so DER
  // that fails to decode changes nothing here.
  DistinguishedName subject;
  if (!enter(reader, AsnTag::Sequence) || !enter(reader, AsnTag::Sequence) || !reader.read(AsnTag::Integer, version) ||
      !reader.read(AsnTag::Sequence, name) || !reader.read(AsnTag::Sequence, key) ||
      !(reader.atEnd() || reader.readContext(0, attributes)) || !subject.loadDnDer(name.whole))
    return refuse("Failed to decode DER.", log);
  m_subject = std::move(subject);
  // Name and key are kept whole, with tag and length. Of the attributes only the content is kept,
  // because `sign` writes the [0] header around it anew. A request without attributes leaves the
  // string empty.
  m_publicKey = key.whole;
  m_attributes = attributes.content;
  return true;
}

bool ClsCsr::LoadCsrPem(const XString& text) {
  MethodFrame frame(*this, "LoadCsrPem");
  m_subject = {};  // whoever overlooks a failure must not sign the request before
  m_refused.clear();
  m_publicKey.clear();
  m_attributes.clear();
  const auto pem = Ref<ClsPem>::adopt(ClsPem::createNew());
  if (!pem || !pem->loadPem(text.view(), XString(), nullptr, frame.log)) return false;
  DataBuffer der;
  if (!pem->getCsrDer(0, der)) return refuse("The text has no CERTIFICATE REQUEST block.", frame.log);
  return frame.done(loadDer(der.view(), frame.log));
}

bool ClsCsr::GetPublicKey(ClsPublicKey* out) {
  MethodFrame frame(*this, "GetPublicKey");
  if (!checkObjectArg(out, frame.log)) return false;
  if (m_publicKey.empty()) return refuse("Failed to get the public key bits.", frame.log);
  DataBuffer der;
  return frame.done((der.append(m_publicKey) && out->loadAnyDer(der, frame.log)) ||
                    refuse("Failed to load DER.", frame.log));
}

// Signing.

bool ClsCsr::sign(ClsPrivateKey* signer, DataBuffer& out, LogBase& log) {
  _qxPublicKey key;
  if (!checkObjectArg(signer, log) || !signer->copyKeyTo(key, log) || !(key.isRsa() || key.isEcc()))
    return refuse("Private key must be an RSA or ECC private key.", log);
  // Returns in its first round: one refused value is enough, and the one reported is the first by
  // the identifier's text. An empty map lets signing go on.
  for (const auto& [oid, value] : m_refused) {
    log.LogData("oid", oid.c_str());
    return refuse("A field of the subject cannot hold its value.", "value", value.c_str(), log);
  }
  DataBuffer publicKey, subject, signature;
  if (!key.toPubKeyDer(key.isEcc(), publicKey, log)) return refuse("Failed to get public key DER.", log);
  if (!m_subject.getDer(subject)) return false;

  DerWriter info;
  // The last member goes in first. Length and identifier are written singly because [0] is a
  // context tag; without attributes this gives the bytes A0 00, so the member is present even when
  // empty.
  info.bytes(m_attributes);
  info.length(m_attributes.size());
  info.identifier(AsnClass::Context, true, 0);
  info.bytes(publicKey.view());
  info.bytes(subject.view());
  // The length is given because a C string would end at the zero byte and leave the INTEGER
  // without content.
  info.item(AsnTag::Integer, {"\0", 1});  // the only version
  info.header(AsnTag::Sequence, info.size());
  if (!info.ok()) return refuse("Failed to get DER to sign.", log);
  if (!signWith(key, info.written(), signature, log)) return refuse("Failed to sign certificateRequestInfo.", log);
  // Set only once the signature exists, so a failed signing leaves the former public key.
  // writeSigned must get the very bytes that were signed, hence info.written() both times.
  m_publicKey = publicKey.view();
  return writeSigned(info.written(), key.isRsa(), signature.view(), out);
}

bool ClsCsr::GenCsrBd(ClsPrivateKey* key, ClsBinData* out) {
  MethodFrame frame(*this, "GenCsrBd");
  DataBuffer der;
  // `out` is emptied before signing, so after a failed signing it is empty and doesn't hold an
  // older request.
  return frame.done(checkObjectArg(out, frame.log) && out->Clear() && sign(key, der, frame.log) && out->takeBytes(der));
}

bool ClsCsr::GenCsrPem(ClsPrivateKey* key, XString& out) {
  MethodFrame frame(*this, "GenCsrPem");
  out.clear();
  DataBuffer der;
  if (!sign(key, der, frame.log)) return false;
  _qxPublicKey::derToPem("CERTIFICATE REQUEST", der, out.getUtf8Sb_rw());
  return frame.done(true);
}

}  // namespace tolvane
