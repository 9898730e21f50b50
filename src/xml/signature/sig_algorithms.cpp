/*
 * Translates between the URIs of XML signatures and the schemes, canonicalization methods and hash
 * numbers used in computing. Reading searches a text for telling parts, so the order of tests
 * matters where one name contains another. Writing assembles one exact URI from a host, a path and
 * a name, and gives an empty string where there is none. The hash table serves both directions.
 */
#include "xml/signature/sig_algorithms.h"

#include "core/log/log_base.h"
#include "core/string/text_view.h"

namespace tolvane {
namespace {

constexpr std::string_view kHost = "http://www.w3.org/";

struct Hash {
  HashId id;
  std::string_view name;
  bool isDigestMethod;
  std::string_view digestPath = {};  // none: it is read, but never written
};
// Lookups take the first match in this order. The entries that are no digest methods can still be
// recognized in a signature method.
constexpr Hash kHashes[] = {{kHashSha256, "sha256", true, "2001/04/xmlenc#"},
                            {kHashSha1, "sha1", true, "2000/09/xmldsig#"},
                            {kHashSha384, "sha384", true, "2001/04/xmldsig-more#"},
                            {kHashSha512, "sha512", true, "2001/04/xmlenc#"},
                            {kHashRipemd160, "ripemd160", true},
                            {kHashRipemd128, "ripemd128", false},
                            {kHashMd5, "md5", true, "2001/04/xmldsig-more#"},
                            {kHashMd2, "md2", false}};

// Null covers both an unknown number and a hash without a path, so callers need only one test.
const Hash* writableHash(int id) {
  const Hash* const hash = std::ranges::find(kHashes, id, &Hash::id);
  return hash != std::end(kHashes) && !hash->digestPath.empty() ? hash : nullptr;
}

std::string uriOf(std::string_view path, std::string_view name, std::string_view suffix = {}) {
  return std::string(kHost).append(path).append(name).append(suffix);
}

std::optional<SignatureMethod::Scheme> schemeOfUri(std::string_view uri) {
  using enum SignatureMethod::Scheme;
  // The '#' matters: "#ecdsa-sha256" contains "dsa-" but not "#dsa-".
  if (hasPart(uri, "#dsa-")) return kDsa;
  // PSS identifiers name the hash first, as in "#sha256-rsa-MGF1", so "#rsa-" alone would miss
  // them.
  if (hasPart(uri, "#rsa-") || hasPart(uri, "-rsa-") || hasPart(uri, "/rsa-"))
    return hasPart(uri, "MGF1") ? kRsaPss : kRsa;
  if (hasPart(uri, "#hmac-")) return kHmac;
  if (hasPart(uri, "#ecdsa-")) return kEcdsa;
  return {};
}

CanonMethod withCommentsOf(std::string_view text, XmlCanon::Method method) {
  return {method, hasPartNoCase(text, "WithComments")};
}

}  // namespace

bool hasPartNoCase(std::string_view text, std::string_view part) { return findNoCase(text, part) != text.npos; }

std::optional<CanonMethod> CanonMethod::ofTransformName(std::string_view name) {
  // Must come before the C14N test, because "EXCL_C14N" contains "C14N" too.
  if (hasPartNoCase(name, "EXC")) return withCommentsOf(name, XmlCanon::kExclusive);
  if (!hasPartNoCase(name, "C14N")) return {};
  return withCommentsOf(name, hasPartNoCase(name, "C14N_11") ? XmlCanon::kInclusive11 : XmlCanon::kInclusive);
}

CanonMethod CanonMethod::ofSignedInfoName(std::string_view name) {
  if (hasPartNoCase(name, "EXC")) return withCommentsOf(name, XmlCanon::kExclusive);
  // Any "11" in the name selects version 1.1, and an empty or unknown name ends up as inclusive
  // 1.0 without comments.
  return withCommentsOf(name, hasPart(name, "11") ? XmlCanon::kInclusive11 : XmlCanon::kInclusive);
}

std::optional<CanonMethod> CanonMethod::ofUri(std::string_view uri) {
  // Must precede the next test, since "xml-c14n11" also contains "xml-c14n". The exclusive URI
  // contains neither, because "exc-" stands in between.
  if (hasPart(uri, "xml-c14n11")) return withCommentsOf(uri, XmlCanon::kInclusive11);
  if (hasPart(uri, "xml-c14n")) return withCommentsOf(uri, XmlCanon::kInclusive);
  if (hasPart(uri, "xml-exc-c14n")) return withCommentsOf(uri, XmlCanon::kExclusive);
  return {};
}

std::string CanonMethod::uri() const {
  // The exclusive URI already ends in '#', so only the word is added; the inclusive ones need
  // "#WithComments".
  if (isExclusive()) return std::string(kExclusiveCanonUri).append(withComments ? "WithComments" : "");
  return uriOf(method == XmlCanon::kInclusive11 ? "2006/12/xml-c14n11" : "TR/2001/REC-xml-c14n-20010315",
               withComments ? "#WithComments" : "");
}

XmlCanon CanonMethod::canonicalizer(bool sortAttrsByQName) const {
  XmlCanon canon;
  canon.method = method;
  canon.withComments = withComments;
  canon.sortAttrsByQName = sortAttrsByQName;
  // A prefix list set on an inclusive method is ignored here, so callers may fill it in without
  // checking the method.
  if (isExclusive()) canon.setPrefixList(prefixList);
  return canon;
}

std::optional<SignatureMethod> SignatureMethod::ofUri(std::string_view uri, LogBase& log) {
  const Hash* const hash = std::ranges::find_if(kHashes, [&](const Hash& known) {
    // The hash may follow the key type or lead: "#rsa-sha256" is found by "-sha256",
    // "#sha256-rsa-MGF1" by "#sha256".
    return hasPart(uri, std::string("-").append(known.name)) || hasPart(uri, std::string("#").append(known.name));
  });
  const std::optional<Scheme> scheme = schemeOfUri(uri);
  if (hash == std::end(kHashes)) {
    log.LogError("Hash algorithm not implemented yet by Tolvane.");
  } else if (!scheme) {
    log.LogError("Key type not implemented yet by Tolvane.");
  } else {
    return SignatureMethod{*scheme, hash->id};
  }
  return {};
}

std::string SignatureMethod::uri() const {
  const Hash* const hash = writableHash(hashId);
  if (!hash) return {};
  constexpr std::string_view kFirst = "2000/09/xmldsig#", kMore = "2001/04/xmldsig-more#";
  const bool isSha1 = hashId == kHashSha1;
  switch (scheme) {
    case kRsa:
      return uriOf(isSha1 ? kFirst : kMore, "rsa-", hash->name);
    case kRsaPss:
      return uriOf("2007/05/xmldsig-more#", hash->name, "-rsa-MGF1");
    case kDsa:
      // DSA with SHA-512 yields an empty string, which makes chooseAlgorithms refuse the pair
      // before anything is digested.
      return hashId == kHashSha512 ? "" : uriOf(isSha1 ? kFirst : "2009/xmldsig11#", "dsa-", hash->name);
    case kEcdsa:
      return uriOf(kMore, "ecdsa-", hash->name);
    case kHmac:
      return uriOf(isSha1 ? kFirst : kMore, "hmac-", hash->name);
  }
  return {};
}

std::optional<int> digestOfUri(std::string_view uri) {
  for (const Hash& hash : kHashes) {
    // Only the name is compared, without regard to case, so the path in front of it does not
    // matter.
    if (hash.isDigestMethod && hasPartNoCase(uri, hash.name)) return hash.id;
  }
  return {};
}

// For SHA-256 this joins the host, "2001/04/xmlenc#" and "sha256". An empty result tells the
// caller that the hash cannot be written.
std::string digestUri(int hashId) {
  const Hash* const hash = writableHash(hashId);
  return hash ? uriOf(hash->digestPath, hash->name) : "";
}

}  // namespace tolvane
