// What a certificate says, as texts, numbers and answers.
#include <algorithm>

#include "core/lists/arrays.h"
#include "core/log/log_base.h"
#include "core/string/xstring.h"
#include "crypto/bignum/mp_int.h"
#include "crypto/hash/hash_registry.h"
#include "pki/x509/x509.h"
#include "text/sys_time.h"

namespace tolvane {

namespace {

constexpr OidBytes kOidAuthorityInfoAccess("1.3.6.1.5.5.7.1.1"), kOidOcsp("1.3.6.1.5.5.7.48.1");
constexpr OidBytes kOidBrazilianIdentity("2.16.76.1.3");
constexpr size_t kMaxDecimalSerial = 1024;  // bytes; the standard allows 20, and the conversion is quadratic

// An absent extension is read as empty bytes. The read then fails and the caller gets a default
// reader, so callers need no check of their own for the optional.
DerReader membersOf(std::optional<std::string_view> sequence) {
  DerReader reader(sequence.value_or(""), DerReader::Ber);
  DerItem item;
  return reader.read(AsnTag::Sequence, item) ? reader.inside(item) : DerReader();
}

// False means that the name has no such attribute. True can still come with an empty `out`,
// because appendAsnText() writes nothing for a constructed value; getEmailAddress() therefore
// tests the text as well.
bool getNamePart(std::string_view name, std::string_view oid, XString& out) {
  out.weakClear();
  DerItem value;
  if (!findNameAttribute(name, oid, value)) return false;
  appendAsnText(value, out.getUtf8Sb_rw());
  return true;
}

// `out` is cleared before anything can fail, so a caller who ignores the result sees empty text
// and not that of an earlier call. Empty bytes give false, which is how the key identifier getters
// report a missing field.
bool setEncoded(std::string_view bytes, const char* encoding, XString& out) {
  out.weakClear();
  return !bytes.empty() && DataBuffer::encodeBytes(encoding, bytes.data(), bytes.size(), out.getUtf8Sb_rw());
}

// The reader comes by value, so the caller can still walk the same names from the first one.
bool hasBrazilianIdentity(DerReader names) {
  for (DerItem name, type; names.next(name);) {
    // The type is compared by its leading octets, so every identifier below the arc counts, for
    // example 2.16.76.1.3.1.
    if (name.isContext(kAltOtherName) && names.inside(name).read(AsnTag::Oid, type) &&
        type.content.starts_with(kOidBrazilianIdentity))
      return true;
  }
  return false;
}

}  // namespace

bool encodeDigestOf(std::string_view bytes, const char* hashName, const char* encodingName, XString& out) {
  DataBuffer digest;
  hashBytesToDb(bytes.data(), bytes.size(), hashIdFromLooseName(hashName), digest);
  return setEncoded(digest.view(), encodingName, out);
}

// appendNameText() only appends, and it writes a separator when `out` already has text, so the
// clearing must come first.
void TolvaneX509::getDN(bool subject, const NameFormat& format, XString& out, LogBase& log) const {
  out.weakClear();
  appendNameText(subject ? m_subject : m_issuer, format, out.getUtf8Sb_rw(), log);
}

bool TolvaneX509::getSubjectPart(std::string_view oidOctets, XString& out) const {
  return getNamePart(m_subject, oidOctets, out);
}

bool TolvaneX509::getIssuerPart(std::string_view oidOctets, XString& out) const {
  return getNamePart(m_issuer, oidOctets, out);
}

DerReader TolvaneX509::altNames() const { return membersOf(getExtensionDer(kOidSubjectAltName)); }

// The attribute in the subject wins. One that is present but empty counts as missing, and the
// alternative names are asked next.
bool TolvaneX509::getEmailAddress(XString& out, LogBase& log) const {
  return (getSubjectPart(kOidEmail, out) && !out.isEmpty()) || getRfc822Name(out, log);
}

// The result can hold an address twice: once from getEmailAddress(), which may itself take it from
// the alternative names, and again from the loop. That does no harm to a search such as the one in
// isForEmail().
std::vector<std::string> TolvaneX509::emailAddresses() const {
  std::vector<std::string> addresses;
  XString text;
  const auto add = [&] {
    text.toLowerCase();
    addresses.emplace_back(text.view());
  };
  if (LogNull quiet; getEmailAddress(text, quiet)) add();
  DerReader names = altNames();
  for (DerItem name; names.next(name);) {
    if (!name.isContext(kAltEmail)) continue;
    text.weakClear();
    appendAsnText(name, text.getUtf8Sb_rw());
    add();
  }
  return addresses;
}

bool TolvaneX509::isForEmail(const XString& address) const {
  XString wanted(address.getUtf8());
  wanted.toLowerCase();
  const std::vector<std::string> addresses = emailAddresses();
  return std::ranges::find(addresses, wanted.view()) != addresses.end();
}

// An email name counts only as the first or second of all names and then replaces whatever was
// gathered. Otherwise the DNS names are joined by commas: DNS a.example and DNS b.example give
// "a.example,b.example". DNS, email gives the email alone, while DNS, DNS, email gives the two DNS
// names. With a Brazilian identity the result is the XML of the whole extension.
bool TolvaneX509::getRfc822Name(XString& out, LogBase& log) const {
  out.weakClear();
  const std::optional<std::string_view> extension = getExtensionDer(kOidSubjectAltName);
  // A certificate without the extension is an ordinary case and is not logged, unlike an extension
  // in which no usable name is found.
  if (!extension) return false;
  DerReader names = membersOf(extension);
  if (hasBrazilianIdentity(names)) return getExtensionAsXml("2.5.29.17", out, log);

  StringBuffer& text = out.getUtf8Sb_rw();
  DerItem name;
  for (int position = 0; names.next(name); position++) {
    if (name.isContext(kAltEmail) && position < 2) {
      // Drops a DNS name that was gathered at position 0.
      text.clear();
      appendAsnText(name, text);
      break;
    }
    if (name.isContext(kAltDnsName) && !name.content.empty()) {
      if (!text.isEmpty()) text.appendChar(',');
      appendAsnText(name, text);
    }
  }
  if (!text.isEmpty()) return true;
  const LogContextExitor context(log, "getRfc822Name");
  log.LogError("Unexpected SubjectAltName");
  if (XString xml; getExtensionAsXml("2.5.29.17", xml, log)) log.LogDataX("SubjectAltNameXml", xml);
  return false;
}

void TolvaneX509::getSerialNumber(XString& out) const { setEncoded(m_serial, "hex", out); }

// `out` serves as scratch space: it first holds the hexadecimal form, which is parsed and then
// replaced by the decimal one. The octets 01 00 become "0100" and then "256". A serial number that
// is too long or unreadable leaves `out` empty and gives false.
bool TolvaneX509::getSerialDecimal(XString& out) const {
  getSerialNumber(out);
  mp_int number;
  // The size is tested first, so that the slow conversion never starts for an oversized number.
  const bool read = m_serial.size() <= kMaxDecimalSerial && mp_int::loadRadixString(number, out.getUtf8(), 16);
  out.weakClear();
  if (read) mp_int::toRadixString(number, out.getUtf8Sb_rw(), 10);
  return !out.isEmpty();
}

void TolvaneX509::getSha1Thumbprint(XString& out) const { encodeDigestOf(m_der, "sha1", "hex", out); }

// On failure `out` keeps its old value, so it may be used only after true.
bool TolvaneX509::getValidityTime(bool fromDate, TolvaneSysTime& out, LogBase& log) const {
  const std::optional<int64_t> time = fromDate ? m_notBefore : m_notAfter;
  if (!time) {
    log.LogError("Unexpected date/time content.");
    return false;
  }
  out.setFromUnixTime64(false, *time);
  return true;
}

// Also true before the validity begins and when either date is missing. Both ends belong to the
// period: at exactly m_notAfter the certificate is still valid.
bool TolvaneX509::isExpired() const {
  UnixTimeRec now;
  now.setToCurrentTime();
  return !m_notBefore || !m_notAfter || now.seconds < *m_notBefore || now.seconds > *m_notAfter;
}

bool TolvaneX509::getSpkiFingerprint(const char* hashName, const char* encodingName, XString& out) const {
  return encodeDigestOf(m_spki, hashName, encodingName, out);
}

// A pinset is a list such as "sha256, base64, pin1, pin2": the hash, the encoding, then one or
// more pins, of which a single match is enough. The fingerprint is computed once, in the encoding
// that the set names, and compared as text.
bool TolvaneX509::matchesPinSet(const StringBuffer& pinset, LogBase& log) const {
  const LogContextExitor context(log, "matchesPinSet");
  constexpr int kFirstPin = 2;
  ExtPtrArraySb items;
  // Set before the split fills the array, so that the array frees the strings on every return.
  items.ownsObjects = true;
  pinset.splitAndTrim(items, ',', true, false);
  if (items.getSize() <= kFirstPin) {
    log.LogError("Not enough strings in the pinset.");
    log.LogDataSb("pinset", pinset);
    return false;
  }
  const StringBuffer& encoding = *items.sbAt(1);
  XString fingerprint;
  if (!getSpkiFingerprint(items.getStringPtr(0), encoding.getString(), fingerprint)) {
    log.LogError("The encoding of the pinset is unknown.");
    log.LogDataSb("encoding", encoding);
    return false;
  }
  // Hexadecimal digits mean the same in either case, but in base64 "a" and "A" are different
  // values, so other encodings are compared exactly.
  const bool anyCase = encoding.beginsWithIgnoreCase("hex");
  for (int i = kFirstPin; i < items.getSize(); i++) {
    const char* const pin = items.getStringPtr(i);
    if (anyCase ? fingerprint.equalsIgnoreCaseAscii(pin) : fingerprint.equalsUtf8(pin)) {
      if (log.m_verboseLogging) log.LogData("spki_pinning_match", pin);
      return true;
    }
  }
  log.LogError("No SPKI pinning match found.");
  log.LogDataX("server_spki_fingerprint", fingerprint);
  return false;
}

bool TolvaneX509::getSubjectKeyIdentifier(XString& out) const { return setEncoded(m_subjectKeyId, "base64", out); }

bool TolvaneX509::getAuthorityKeyIdentifier(XString& out) const { return setEncoded(m_authorityKeyId, "base64", out); }

// Gives the first octet of the bit string only, so a ninth usage bit is not reported. The result 0
// stands for a missing extension, an unreadable one and one without bits alike.
uint32_t TolvaneX509::getIntendedKeyUsage() const {
  DerItem item;
  std::string_view bits;
  uint32_t unusedBits;
  if (!DerReader(getExtensionDer(kOidKeyUsage).value_or(""), DerReader::Ber).read(AsnTag::BitString, item) ||
      !item.getBits(bits, unusedBits) || bits.empty())
    return 0;
  // The unused bits belong to the last octet, so they are masked only when the first octet is also
  // the last. With 5 unused bits the mask is 0x1FE0, and an octet 0xBF becomes 0xA0.
  return uint8_t(bits[0]) & (bits.size() == 1 ? 0xFFu << unusedBits : 0xFFu);
}

// Compares octets exactly, so a certificate that lists the general "any" purpose matches only when
// that identifier itself is asked for. The walk ends at the first member that is not an OID.
bool TolvaneX509::listsPurpose(std::string_view oidOctets) const {
  DerReader purposes = membersOf(getExtensionDer(kOidExtKeyUsage));
  for (DerItem purpose; purposes.read(AsnTag::Oid, purpose);) {
    if (purpose.content == oidOctets) return true;
  }
  return false;
}

// Each description pairs an access method with a location. The first one that has the OCSP method
// and a URI decides, even if its text is empty; other methods, or an OCSP entry with another kind
// of location, are passed over.
bool TolvaneX509::getOcspUrl(XString& out, LogBase& log) const {
  out.weakClear();
  const std::optional<std::string_view> extension = getExtensionDer(kOidAuthorityInfoAccess);
  if (!extension) {
    log.LogInfo("No AuthorityAccessInfo extension.");
    return false;
  }
  DerReader descriptions = membersOf(extension);
  for (DerItem description, method, location; descriptions.read(AsnTag::Sequence, description);) {
    DerReader parts = descriptions.inside(description);
    if (parts.read(AsnTag::Oid, method) && method.content == kOidOcsp && parts.readContext(kAltUri, location)) {
      appendAsnText(location, out.getUtf8Sb_rw());
      return !out.isEmpty();
    }
  }
  log.LogError("No OCSP OID.");
  if (XString xml; getExtensionAsXml("1.3.6.1.5.5.7.1.1", xml, log)) log.LogDataX("AuthorityAccessInfo", xml);
  return false;
}

// Tells whether the certificate names itself as its issuer. In most branches no signature is
// checked, so true is no proof; verifyCertSignature() checks the signature afterwards.
bool TolvaneX509::isSelfSigned() const {
  if (!isSameName(m_issuer, m_subject)) return false;
  // Differing identifiers are the only sign against equal names, and it takes both to differ. Only
  // then is the costlier signature check needed.
  if (m_authorityKeyId.empty() || m_subjectKeyId.empty() || m_authorityKeyId == m_subjectKeyId) return true;
  // An authority signs the certificate of its new key with the old one, and all names in it are its own.
  LogNull quiet;
  return isSignedBy(*this, quiet);
}

// The identifier follows from the key alone, which its owner may use under several names.
bool TolvaneX509::isIssuedBy(const TolvaneX509& candidate) const {
  // Identifiers are compared only when both sides have one; otherwise the names alone decide. A
  // match merely proposes an issuer, and isSignedBy() has to confirm it.
  const bool hasKeyIds = !m_authorityKeyId.empty() && !candidate.m_subjectKeyId.empty();
  return (!hasKeyIds || m_authorityKeyId == candidate.m_subjectKeyId) && isSameName(m_issuer, candidate.m_subject);
}

}  // namespace tolvane
