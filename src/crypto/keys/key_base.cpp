/*
 * Keeps the attributes of a key as DER, converts them from and to PEM text, and wraps keys in the
 * PKCS#8 and SubjectPublicKeyInfo envelopes. DerWriter fills from back to front: content goes in
 * before its header, and the last item of a sequence before the first, so the writing code reads
 * upwards. The attributes come from setKeyAttributes or readKeyAttributes, and writePrivateKeyInfo
 * puts them behind the key. DecodedAsn holds a parsed tree for as long as a scope lasts.
 */
#include "crypto/keys/key_base.h"

#include "core/log/log_base.h"
#include "crypto/bignum/mp_int.h"
#include "crypto/keys/pem_attributes.h"
#include "crypto/secret.h"
#include "pki/asn1/asn1.h"
#include "pki/asn1/der_writer.h"
#include "pki/asn1/oid.h"

namespace tolvane {

static constexpr OidBytes kKeyUsage("2.5.29.15");

// Writes one attribute, a sequence of the identifier and a set with one bit string. A usage of
// 0x80 gives 30 0B 06 03 55 1D 0F 31 04 03 02 00 80.
static void writeKeyUsage(uint8_t usage, DerWriter& writer) {
  // The writer may already hold later attributes; the difference from this mark keeps them out of
  // the lengths below.
  const size_t mark = writer.size();
  // The leading zero is the number of unused bits that DER wants at the start of a bit string.
  const char bits[] = {0, char(usage)};
  writer.item(AsnTag::BitString, {bits, sizeof bits});
  writer.header(AsnTag::Set, writer.size() - mark);
  writer.item(AsnTag::Oid, kKeyUsage);
  writer.header(AsnTag::Sequence, writer.size() - mark);
}

// Without text or attribute lines the present attributes stay and the result is true. A line with
// an unknown name is logged and skipped.
bool _qxKeyBase::setKeyAttributes(const char* text, LogBase& log) {
  if (!text) return true;
  std::vector<PemAttribute> lines;
  if (!readPemAttributes(text, "Key Attributes", lines)) return false;
  if (lines.empty()) return true;
  DerWriter writer;
  // Backwards, because the writer puts each attribute before the last one; the DER then has the
  // order of the text.
  for (auto line = lines.rbegin(); line != lines.rend(); ++line) {
    if (log.m_verboseLogging) log.LogData("keyAttrLine", (line->name + ": " + line->value).c_str());
    if (line->name != "X509v3 Key Usage") {
      log.LogError("Unrecognized PEM key attribute");
      log.LogData("keyAttrName", line->name.c_str());
    } else if (line->value.size() <= 2) {
      writeKeyUsage(uint8_t(StringBuffer::parseHexUint(line->value.c_str())), writer);
    }
  }
  // Length first, then the identifier, as the writer runs backwards. If no line was accepted this
  // gives A0 00, for which keyAttributesToText writes no heading.
  writer.length(writer.size());
  writer.identifier(AsnClass::Context, true, 0);
  m_attributes.clear();
  return writer.appendTo(m_attributes);
}

// Fails only if the outer item cannot be read. Attributes other than the key usage are passed
// over, and one that does not begin with an identifier ends the loop.
bool _qxKeyBase::keyAttributesToText(StringBuffer& out, LogBase&) const {
  if (m_attributes.isEmpty()) return true;
  DerReader reader(m_attributes.view());
  DerItem all, attribute, type, values, value;
  if (!reader.next(all)) return false;
  if (!all.content.empty()) out.append("Key Attributes\r\n");
  for (DerReader attributes = reader.inside(all); attributes.next(attribute);) {
    DerReader parts = attributes.inside(attribute);
    if (!parts.read(AsnTag::Oid, type)) break;
    std::string_view bits;
    uint32_t unusedBits;
    if (type.content == kKeyUsage && parts.read(AsnTag::Set, values) &&
        parts.inside(values).read(AsnTag::BitString, value) && value.getBits(bits, unusedBits)) {
      out.append("    X509v3 Key Usage: ");
      DataBuffer::hexEncodeToSb(reinterpret_cast<const uint8_t*>(bits.data()), bits.size(), false, out);
      out.appendCRLF();
    }
  }
  return true;
}

void _qxKeyBase::readKeyAttributes(Asn1& privateKeyInfo, LogBase& log) {
  m_attributes.clear();
  // Version, algorithm and key come first, so the optional attributes are part 3, counted from
  // zero. A part with another tag is ignored.
  Asn1* const node = privateKeyInfo.getAsnPart(3);
  if (!node || node->getTagClass() != uint8_t(AsnClass::Context) || node->getTag() != 0) return;
  // A partial encoding must not stay, since writePrivateKeyInfo copies these bytes unchecked into
  // the next file.
  if (!node->EncodeToDer(m_attributes, false, log)) m_attributes.clear();
  if (log.m_verboseLogging) log.LogDataHexDb("pkcs8_attrs", m_attributes);
}

static bool finishEnvelope(DerWriter& writer, DataBuffer& out) {
  // Encloses all that was written so far, so nothing may be added to the writer afterwards.
  writer.header(AsnTag::Sequence, writer.size());
  out.setSecureFlag(true);
  out.clear();
  return writer.appendTo(out);
}

bool _qxKeyBase::writePrivateKeyInfo(std::string_view algorithm, std::string_view key, DataBuffer& out) const {
  DerWriter writer;
  // The stored DER already has its [0] header, so it goes in as it is; when empty it adds nothing.
  writer.bytes(m_attributes.view());
  writer.item(AsnTag::OctetString, key);
  writer.item(AsnTag::Sequence, algorithm);
  writer.integer({});  // the version
  return finishEnvelope(writer, out);
}

bool _qxKeyBase::writePublicKeyInfo(std::string_view algorithm, std::string_view key, DataBuffer& out) {
  DerWriter writer;
  writer.bytes(key);
  writer.octet(0);  // no unused bits
  // The size includes the octet for unused bits, which belongs to the bit string's content.
  writer.header(AsnTag::BitString, writer.size());
  writer.item(AsnTag::Sequence, algorithm);
  return finishEnvelope(writer, out);
}

void _qxKeyBase::writeInteger(const mp_int& number, DerWriter& writer) {
  SecretBytes bytes;
  // There is no return value to carry a failure, so callers must expect the exception.
  if (!mp_int::appendUnsignedBytes(number, bytes)) throw std::bad_alloc();
  writer.integer(bytes.view());
}

DecodedAsn::DecodedAsn(std::string_view der, LogBase& log) {
  uint32_t consumed;
  m_node = Asn1::DecodeToAsn(der.data(), der.size(), consumed, log);
}

bool DecodedAsn::appendTo(Asn1& parent) const {
  if (!m_node || !parent.AppendPart(m_node)) return false;
  // Without this the destructor would give up the reference that the parent relies on. It follows
  // a successful append only, so a failed one leaves the count unchanged.
  m_node->incRefCount();  // for the one that the parent took
  return true;
}

DecodedAsn::~DecodedAsn() {
  if (m_node) m_node->decRefCount();
}

}  // namespace tolvane
