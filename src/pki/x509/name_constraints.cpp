/*
 * Decides whether the names in a certification path stay within the subtrees that an authority's
 * extension permits and excludes. obeysNameConstraints first reads both lists, then collects the
 * names of each certificate it has to judge and passes them to isAllowed one by one. Names and
 * bases go through the same conversion into Name, so that matching is a plain comparison of
 * strings or bytes. What cannot be read is kept and marked, not dropped, and so counts against the
 * certificate wherever a subtree of its form exists.
 */
#include "pki/x509/name_constraints.h"

#include <algorithm>

#include "core/log/refuse.h"
#include "core/string/cstring.h"
#include "pki/asn1/der_parts.h"
#include "text/host_name.h"

namespace tolvane {

namespace {

constexpr size_t kNone = std::string_view::npos;
// The sum runs over the whole path: 1000 names against 1000 subtrees pass once, but a second
// certificate like that exceeds the limit of 1048576.
constexpr size_t kMaxComparisons = 1 << 20;  // every name meets every subtree

// A name or the base of a subtree, in the form in which it is compared.
struct Name {
  uint32_t form;          // an AltNameTag
  std::string value;      // of a mail address and a URI the host; a dot in front stands for the hosts below
  std::string mailbox{};  // what stands before the "@"
  bool readable = true;
};
using Names = std::vector<Name>;

// An empty base stays readable and covers every host, while an empty name is no host. The dot in
// front of a base is taken off for the conversion and put back, because isWithin tells by it that
// only hosts below are meant.
Name hostName(uint32_t form, std::string_view host, bool isBase) {
  if (isBase && host.empty()) return {form, ""};
  const bool onlyBelow = isBase && host.starts_with('.');
  const std::string value = comparableHostName(host.substr(onlyBelow));
  return {.form = form, .value = onlyBelow ? "." + value : value, .readable = !value.empty()};
}

Name mailName(std::string_view address, bool isBase) {
  // Without an "@" the search gives npos, and npos + 1 wraps to 0, so the whole text is taken as
  // the host. That is right for a base such as "example.com", but makes a name unreadable.
  const size_t at = address.rfind('@');
  Name name = hostName(kAltEmail, address.substr(at + 1), isBase);
  if (at != kNone) name.mailbox = address.substr(0, at);
  name.readable &= (isBase || at != kNone) && address.find('\0') == kNone;
  return name;
}

// A mail address beyond ASCII has a form of its own, but obeys the constraints on mail addresses.
Name otherName(const DerItem& item) {
  constexpr OidBytes kSmtpUtf8Mailbox("1.3.6.1.5.5.7.8.9");
  DerReader parts = berInside(item);
  DerItem type, wrapping, address;
  // Other kinds keep their own form and are unreadable, so they fail only where a subtree of that
  // form exists.
  if (!parts.read(AsnTag::Oid, type) || type.content != kSmtpUtf8Mailbox)
    return {.form = kAltOtherName, .value = "", .readable = false};
  const bool isSound = parts.readContext(0, wrapping) && berInside(wrapping).read(AsnTag::Utf8String, address);
  Name name = mailName(isSound ? address.content : "", false);
  // A damaged mailbox still has the form of a mail address, so constraints on mail refuse it.
  name.readable &= isSound;
  return name;
}

// Empty where readers of URIs would not agree on it.
std::string_view hostOfUri(std::string_view uri) {
  const size_t colon = uri.find(':');
  if (colon == kNone || uri.substr(colon, 3) != "://") return {};
  uri.remove_prefix(colon + 3);
  uri = uri.substr(0, uri.find_first_of("/?#"));
  return uri.find_first_of("@[%\\") == kNone ? uri.substr(0, uri.find(':')) : "";
}

// A base is an address followed by its mask.
Name ipName(std::string_view bytes, bool isBase) {
  const size_t addressBytes = isBase ? bytes.size() / 2 : bytes.size();
  // The second test catches odd sizes: a base of 9 bytes gives 9 / 2 = 4, but 4 * 2 is not 9.
  const bool isSound = (addressBytes == 4 || addressBytes == 16) && bytes.size() == addressBytes * (isBase ? 2 : 1);
  return {.form = kAltIpAddress, .value = std::string(bytes), .readable = isSound};
}

Name directoryName(std::string_view der) {
  const std::optional<std::string> value = comparableName(der);
  return {.form = kAltDirectoryName, .value = value.value_or(""), .readable = bool(value)};
}

Name readName(const DerItem& item, bool isBase) {
  const Name unreadable{.form = item.tag, .value = "", .readable = false};
  if (item.tag == kAltOtherName && item.constructed && !isBase) return otherName(item);
  // Of the remaining forms only a directory name is constructed: its tag wraps a complete Name, so
  // the content can go to directoryName as it is.
  if (item.constructed != (item.tag == kAltDirectoryName)) return unreadable;
  switch (item.tag) {
    case kAltDnsName:
      return hostName(kAltDnsName, item.content, isBase);
    case kAltEmail:
      if (!is7bit(item.content.data(), item.content.size())) return unreadable;
      return mailName(item.content, isBase);
    case kAltUri:
      // The base of a URI constraint is a bare host, not a URI.
      return hostName(kAltUri, isBase ? item.content : hostOfUri(item.content), isBase);
    case kAltIpAddress:
      return ipName(item.content, isBase);
    case kAltDirectoryName:
      return directoryName(item.content);
    default:
      return unreadable;
  }
}

// The subject holds names too: mail addresses, and a host where the alternative names have none.
bool readNamesOf(const TolvaneX509& cert, bool isFirst, Names& names) {
  DerReader altNames = cert.altNames();
  // No entries are fine only if the extension is missing. One that is there but yields nothing
  // refuses the certificate.
  if (altNames.atEnd() && cert.getExtensionDer(kOidSubjectAltName)) return false;
  for (DerItem item; altNames.next(item);) names.push_back(readName(item, false));
  const bool namesHosts = std::ranges::count(names, kAltDnsName, &Name::form) > 0;

  Name subject = directoryName(cert.subject());
  if (!subject.readable) return false;
  if (!subject.value.empty()) names.push_back(std::move(subject));
  forEachNameAttribute(cert.subject(), [&](std::string_view oid, const DerItem& value) {
    const std::string text = asnStringAsUtf8(value);
    if (oid == kOidEmail) names.push_back(mailName(text, false));
    const bool looksLikeHost = text.find('.') != kNone && text.find_first_of(" @") == kNone;
    if (oid == kOidCommonName && isFirst && !namesHosts && looksLikeHost)
      names.push_back(hostName(kAltDnsName, text, false));
  });
  return !altNames.failed();
}

bool readSubtrees(DerReader& constraints, uint32_t tag, Names& bases) {
  DerItem list, subtree, base;
  // Both lists are optional; a missing one leaves `bases` empty, which constrains nothing.
  if (!constraints.readContext(tag, list)) return true;
  DerReader subtrees = constraints.inside(list);
  while (subtrees.read(AsnTag::Sequence, subtree)) {
    DerReader parts = subtrees.inside(subtree);
    if (!parts.next(base) || base.tagClass != AsnClass::Context) return false;
    bases.push_back(readName(base, true));
    bases.back().readable &= parts.atEnd();  // the standard forbids a minimum and a maximum
  }
  return subtrees.atEnd();
}

bool isInRange(std::string_view address, std::string_view base) {
  if (base.size() != 2 * address.size()) return false;
  for (size_t i = 0; i < address.size(); i++) {
    if ((address[i] ^ base[i]) & base[address.size() + i]) return false;
  }
  return true;
}

bool isWithin(const Name& name, const Name& base) {
  const std::string_view value = name.value;
  if (name.form == kAltIpAddress) return isInRange(value, base.value);
  if (name.form == kAltDirectoryName) return value.starts_with(base.value);
  if (!base.mailbox.empty() && name.mailbox != base.mailbox) return false;
  if (!value.ends_with(base.value)) return false;
  if (base.value.empty() || base.value[0] == '.' || value.size() == base.value.size()) return true;
  return name.form == kAltDnsName && value[value.size() - base.value.size() - 1] == '.';
}

// "*.example" is not within "secret.example", but it stands for it.
bool reachesInto(const Name& name, const Name& base) {
  if (isWithin(name, base)) return true;
  // For "secret.example" the part from the first dot is ".example", which equals "*.example"
  // without its star. Used for exclusions only: a permitted subtree must contain the wildcard
  // itself.
  const size_t dot = base.value.find('.');
  return name.form == kAltDnsName && name.value.starts_with("*.") && dot != kNone &&
         std::string_view(name.value).substr(1) == std::string_view(base.value).substr(dot);
}

bool isAllowed(const Name& name, const Names& permitted, const Names& excluded) {
  // Exclusions come first, so that no permitted subtree can outweigh them.
  for (const Name& base : excluded) {
    if (base.form == name.form && (!name.readable || !base.readable || reachesInto(name, base))) return false;
  }
  bool isConfined = false;
  for (const Name& base : permitted) {
    if (base.form != name.form) continue;
    if (name.readable && base.readable && isWithin(name, base)) return true;
    isConfined = true;
  }
  // Reached without a match: the name passes only if no permitted subtree has its form.
  return !isConfined;
}

}  // namespace

bool obeysNameConstraints(std::string_view constraints, CertPath below, LogBase& log) {
  DerReader outer(constraints, DerReader::Ber);
  DerItem sequence;
  Names permitted, excluded;
  const bool isSequence = outer.read(AsnTag::Sequence, sequence);
  DerReader lists = outer.inside(sequence);
  if (!isSequence || !readSubtrees(lists, 0, permitted) || !readSubtrees(lists, 1, excluded) || !lists.atEnd())
    return refuse("The name constraints cannot be read.", log);

  size_t numComparisons = 0;
  for (size_t i = 0; i < below.size(); i++) {
    const TolvaneX509& cert = *below[i];
    // The first certificate is judged even if it is self-issued.
    if (i > 0 && isSameName(cert.subject(), cert.issuer())) continue;  // an authority's new key under its old name
    Names names;
    if (!readNamesOf(cert, i == 0, names)) return refuse("The names of a certificate cannot be read.", log);
    numComparisons += names.size() * (permitted.size() + excluded.size());
    if (numComparisons > kMaxComparisons) return refuse("There are too many names and name constraints.", log);
    for (const Name& name : names) {
      if (isAllowed(name, permitted, excluded)) continue;
      log.LogData("certSubject", cert.subjectValues().c_str());
      log.LogDataUint32("nameForm", name.form);
      // IP addresses are held as raw octets, not as text.
      if (name.form != kAltIpAddress && name.form != kAltDirectoryName) log.LogData("host", name.value.c_str());
      return false;
    }
  }
  return true;
}

}  // namespace tolvane
