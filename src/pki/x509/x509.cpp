// Reading a certificate: one pass that notes where each field lies.
#include "pki/x509/x509.h"

#include "core/log/log_base.h"
#include "core/string/cstring.h"
#include "pki/certstore/system_certs.h"
#include "text/sys_time.h"

namespace tolvane {

namespace {

constexpr OidBytes kOidSubjectKeyId("2.5.29.14"), kOidAuthorityKeyId("2.5.29.35");

// What follows the seconds is ignored: certificates have only "Z" there.
std::optional<int64_t> readTime(DerReader& validity) {
  // Only the first failure counts: once `readable` is false, each later field gives 0 and consumes
  // nothing, and the arithmetic on those zeros is thrown away at the end.
  DerItem time;
  if (!validity.next(time) || !(time.is(AsnTag::UtcTime) || time.is(AsnTag::GeneralizedTime))) return {};
  std::string_view rest = time.content;
  bool readable = true;
  const auto field = [&](int least, int most) {
    readable = readable && rest.size() >= 2 && isAsciiDigit(rest[0]) && isAsciiDigit(rest[1]);
    if (!readable) return 0;
    const int value = (rest[0] - '0') * 10 + (rest[1] - '0');
    rest.remove_prefix(2);
    readable = value >= least && value <= most;
    return value;
  };
  int year = field(0, 99);
  // A two-digit year below 50 belongs to this century: "49" is 2049 and "50" is 1950. In a
  // GeneralizedTime the first field is the century, so "2051" is 20 * 100 + 51.
  year = time.is(AsnTag::UtcTime) ? year + (year < 50 ? 2000 : 1900) : year * 100 + field(0, 99);
  const int month = field(1, 12);
  // The length of the month is the distance between two firsts, which covers leap years. For
  // December this asks for month 13, which daysSince1970 must take as the next January.
  const int day = field(1, int(daysSince1970(year, month + 1, 1) - daysSince1970(year, month, 1)));
  // Second 60 admits a leap second, which gives the same number as the start of the next minute.
  // Seconds are required: without them the field meets the "Z" and fails.
  const int hour = field(0, 23), minute = field(0, 59), second = field(0, 60);
  if (!readable) return {};
  return daysSince1970(year, month, day) * kSecondsPerDay + hour * kSecondsPerHour + minute * kSecondsPerMinute +
         second;
}

// False means the end of the list as well as a damaged entry. parseExtensions tells them apart by
// atEnd(); after it has accepted the list, the other readers can take false as the end.
bool readExtension(DerReader& extensions, X509Extension& out) {
  DerItem extension, type, critical, octets;
  if (!extensions.read(AsnTag::Sequence, extension)) return false;
  DerReader parts = extensions.inside(extension);
  if (!parts.read(AsnTag::Oid, type)) return false;
  // Callers reuse one object for all entries, and the flag is absent when it is false, so it must
  // not keep the value of the entry before.
  out.critical = false;
  if (parts.read(AsnTag::Boolean, critical) && !critical.getBool(out.critical)) return false;
  // The value is handed out as one slice, which a constructed string, made of several pieces,
  // cannot give.
  if (!parts.read(AsnTag::OctetString, octets) || octets.constructed) return false;
  out.oid = type.content;
  out.value = octets.content;
  return true;
}

// Other parts are read leniently as BER, but DER has no indefinite lengths, and these items are
// the frame of the certificate.
bool readDefinite(DerReader& reader, AsnTag tag, DerItem& item) { return reader.read(tag, item) && !item.indefinite; }

std::string valuesOf(std::string_view name) {
  StringBuffer text;
  LogNull log;
  appendNameText(name, {.includeNames = false}, text, log);
  return std::string(text.view());
}

// A ContentInfo begins with an identifier where a certificate has a sequence.
bool enterContentInfo(std::string_view bytes, DerReader& rest) {
  DerReader reader(bytes, DerReader::Ber);
  DerItem contentInfo, type;
  if (!reader.read(AsnTag::Sequence, contentInfo)) return false;
  rest = reader.inside(contentInfo);
  // On success `rest` stands behind the identifier, at the wrapped content, where certsOfPkcs7
  // goes on.
  return rest.read(AsnTag::Oid, type);
}

}  // namespace

bool certsOfPkcs7(std::string_view bundle, std::vector<std::string_view>& out) {
  DerReader reader;
  DerItem item;
  if (!enterContentInfo(bundle, reader) || !reader.readContext(0, item)) return false;
  reader = reader.inside(item);
  if (!reader.read(AsnTag::Sequence, item)) return false;
  reader = reader.inside(item);
  // Skips the fields of SignedData that precede the certificates. The content in between has a tag
  // 0 of its own, but one level deeper, so it is not taken for the list. A bundle without
  // certificates runs out of items here and gives false.
  while (!reader.readContext(0, item)) {
    if (!reader.next(item)) return false;
  }
  for (reader = reader.inside(item); reader.next(item);) {
    if (item.is(AsnTag::Sequence)) out.push_back(item.whole);  // the others are attribute certificates
  }
  return reader.atEnd();
}

Ref<TolvaneX509> TolvaneX509::loadX509Der(std::string_view bytes, LogBase& log) {
  DerReader reader(bytes, DerReader::Ber);
  DerItem whole;
  const char* wrongField = "outer sequence";
  if (readDefinite(reader, AsnTag::Sequence, whole)) {
    // The object copies only the outer sequence, so bytes behind it are dropped. parse() must work
    // on that copy, not on `bytes`, because the fields it notes are slices that live as long as
    // the object.
    Ref<TolvaneX509> cert(new TolvaneX509(whole.whole));
    wrongField = cert->parse();
    if (!wrongField) return cert;
  }
  const LogContextExitor context(log, "loadX509Der");
  log.LogError("The bytes are not an X.509 certificate.");
  log.LogData("wrongField", wrongField);
  log.LogDataInt64("numBytes", int64_t(bytes.size()));
  return {};
}

Ref<TolvaneX509> TolvaneX509::loadX509DerAlt(std::string_view bytes, SystemCerts* repository, LogBase& log) {
  // `content` serves only as a test here: bytes that do not open as a ContentInfo are tried as a
  // single certificate, which does not go to the repository.
  if (DerReader content; !enterContentInfo(bytes, content)) return loadX509Der(bytes, log);
  const LogContextExitor context(log, "loadX509DerAlt");
  std::vector<std::string_view> certs;
  if (!certsOfPkcs7(bytes, certs) || certs.empty()) {
    log.LogError("Unrecognized PKCS7 cert format.");
    return {};
  }
  if (log.m_verboseLogging) log.LogDataInt64("numPkcs7Certs", int64_t(certs.size()));
  if (repository) {
    // The whole bundle is offered before the first certificate is parsed, so the repository gets
    // the others even if that one turns out to be damaged.
    for (const std::string_view der : certs) repository->addCertDer(der, log);
  }
  return loadX509Der(certs.front(), log);
}

const char* TolvaneX509::parse() {
  DerReader parts(m_der, DerReader::Ber);
  DerItem whole, toBeSigned, algorithm, oid, signature;
  // Cannot fail: loadX509Der has read this same sequence before it made the object.
  parts.next(whole);
  parts = parts.inside(whole);
  if (!readDefinite(parts, AsnTag::Sequence, toBeSigned)) return "tbsCertificate";
  if (!readDefinite(parts, AsnTag::Sequence, algorithm) || !parts.inside(algorithm).read(AsnTag::Oid, oid))
    return "signatureAlgorithm";
  uint32_t unusedBits;
  if (!parts.read(AsnTag::BitString, signature) || !signature.getBits(m_signature, unusedBits) || !parts.atEnd())
    return "signatureValue";
  if (unusedBits) m_signature = {};  // no signer makes that: it can be looked at, but never verifies
  // The signature covers the tag and length of the signed part as well, so the whole item is kept
  // and not just its content.
  m_signed = toBeSigned.whole;
  m_algorithm = algorithm.whole;
  m_algorithmOid = oid.content;
  return parseSigned(parts.inside(toBeSigned));
}

const char* TolvaneX509::parseSigned(DerReader fields) {
  DerItem item;
  // The encoding counts from 0: a stored 2 is version 3. The upper bound keeps the addition of 1
  // from overflowing, and without the field m_version stays 0.
  if (fields.readContext(0, item)) {
    int64_t stored;
    if (!fields.inside(item).read(AsnTag::Integer, item) || !item.getInt(stored) || stored < 0 || stored >= INT32_MAX)
      return "version";
    m_version = int32_t(stored + 1);
  }
  if (!fields.read(AsnTag::Integer, item) || item.content.empty()) return "serialNumber";
  m_serial = item.content;
  if (!fields.read(AsnTag::Sequence, item)) return "signature";
  m_innerAlgorithm = item.whole;
  if (!fields.read(AsnTag::Sequence, item)) return "issuer";
  m_issuer = item.whole;
  if (!fields.read(AsnTag::Sequence, item)) return "validity";
  DerReader validity = fields.inside(item);
  // A date that cannot be read does not refuse the certificate; it is stored as none.
  m_notBefore = readTime(validity);
  m_notAfter = readTime(validity);
  if (!fields.read(AsnTag::Sequence, item)) return "subject";
  m_subject = item.whole;
  if (!fields.read(AsnTag::Sequence, item) || !parseKey(item)) return "subjectPublicKeyInfo";
  // Both are optional, so the results are ignored. They have to be stepped over all the same, or
  // the extensions behind them would not be found.
  fields.readContext(1, item);  // the unique identifiers of version 2
  fields.readContext(2, item);
  // Missing extensions are accepted, but a damaged list or anything left behind it is not.
  if ((fields.readContext(3, item) && !parseExtensions(item)) || !fields.atEnd()) return "extensions";

  m_subjectValues = valuesOf(m_subject);
  // Where issuer and subject have the same bytes, the text is made only once.
  m_issuerValues = m_issuer == m_subject ? m_subjectValues : valuesOf(m_issuer);
  return nullptr;
}

bool TolvaneX509::parseKey(const DerItem& spki) {
  DerReader parts(spki.content, DerReader::Ber);
  DerItem algorithm, oid, bits;
  uint32_t unusedBits;
  if (!parts.read(AsnTag::Sequence, algorithm) || !parts.inside(algorithm).read(AsnTag::Oid, oid) ||
      !parts.read(AsnTag::BitString, bits) || !bits.getBits(m_keyBits, unusedBits))
    return false;
  // The whole item is kept for uses that need the algorithm with the key; m_keyBits holds the key
  // alone.
  m_spki = spki.whole;
  m_keyAlgorithm = oid.content;
  return true;
}

// A list with a damaged entry is refused: the entries behind it, which may restrict the certificate, would be lost.
bool TolvaneX509::parseExtensions(const DerItem& tagged) {
  DerItem item;
  if (!DerReader(tagged.content, DerReader::Ber).read(AsnTag::Sequence, item)) return false;
  m_extensions = item.content;
  X509Extension extension;
  // These are references to the members of `extension`, so they show the new entry after each call
  // of readExtension.
  const auto& [oid, value, critical] = extension;
  for (DerReader extensions(m_extensions, DerReader::Ber); !extensions.atEnd();) {
    if (!readExtension(extensions, extension)) return false;
    DerReader reader(value, DerReader::Ber);
    // Of repeated identifiers the first that is not empty wins. One that cannot be read leaves the
    // field empty without refusing the certificate.
    if (oid == kOidSubjectKeyId && m_subjectKeyId.empty() && reader.read(AsnTag::OctetString, item))
      m_subjectKeyId = item.content;
    // The key identifier is optional inside this extension; one that names only issuer and serial
    // number leaves the field empty.
    if (oid == kOidAuthorityKeyId && m_authorityKeyId.empty() && reader.read(AsnTag::Sequence, item) &&
        reader.inside(item).readContext(0, item))
      m_authorityKeyId = item.content;
  }
  return true;
}

// Gives the first entry of that type. None means that there is no such extension, which differs
// from one with an empty value.
std::optional<std::string_view> TolvaneX509::getExtensionDer(std::string_view oidOctets) const {
  DerReader extensions(m_extensions, DerReader::Ber);
  for (X509Extension extension; readExtension(extensions, extension);) {
    if (extension.oid == oidOctets) return extension.value;
  }
  return {};
}

// The entries are slices of m_der, so they must not outlive the certificate.
std::vector<X509Extension> TolvaneX509::extensions() const {
  std::vector<X509Extension> all;
  DerReader reader(m_extensions, DerReader::Ber);
  for (X509Extension extension; readExtension(reader, extension);) all.push_back(extension);
  return all;
}

}  // namespace tolvane
