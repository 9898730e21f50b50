// The identifiers of XML signatures, and the algorithms that they and the names of scripts stand for. Hashes are the
// numbers of crypto/hash/hash_registry.h. Any thread.
#pragma once
#include <compare>
#include <optional>
#include <string>
#include <string_view>

#include "crypto/hash/hash_registry.h"
#include "xml/canon/xml_canon.h"

namespace tolvane {

inline constexpr std::string_view kDsigNamespace = "http://www.w3.org/2000/09/xmldsig#";
inline constexpr std::string_view kExclusiveCanonUri = "http://www.w3.org/2001/10/xml-exc-c14n#";
inline constexpr std::string_view kEnvelopedUri = "http://www.w3.org/2000/09/xmldsig#enveloped-signature";
inline constexpr std::string_view kBase64Uri = "http://www.w3.org/2000/09/xmldsig#base64";
inline constexpr std::string_view kXPathUri = "http://www.w3.org/TR/1999/REC-xpath-19991116";

// The header blocks of an ebXML message that name one of these actors may change on the way.
inline constexpr std::string_view kSoapNamespace = "http://schemas.xmlsoap.org/soap/envelope/";
inline constexpr std::string_view kNextHandlerActor = "urn:oasis:names:tc:ebxml-msg:actor:nextMSH";
inline constexpr std::string_view kNextSoapActor = "http://schemas.xmlsoap.org/soap/actor/next";

struct CanonMethod {
  // "EXCL_C14N", "C14N", "C14N_11", each with "WithComments" or without; none for a name such as "".
  static std::optional<CanonMethod> ofTransformName(std::string_view name);
  static CanonMethod ofSignedInfoName(std::string_view name);  // Canonical XML 1.0 unless it says otherwise
  static std::optional<CanonMethod> ofUri(std::string_view uri);

  bool isExclusive() const { return method == XmlCanon::kExclusive; }
  std::string uri() const;
  XmlCanon canonicalizer(bool sortAttrsByQName) const;
  auto operator<=>(const CanonMethod&) const = default;

  XmlCanon::Method method = XmlCanon::kInclusive;
  bool withComments = false;
  std::string prefixList = {};  // of the exclusive method
};

struct SignatureMethod {
  enum Scheme { kRsa, kRsaPss, kDsa, kEcdsa, kHmac };

  static std::optional<SignatureMethod> ofUri(std::string_view uri, LogBase& log);
  std::string uri() const;  // empty when the pair has no identifier

  Scheme scheme;
  int hashId;
};

inline constexpr int kDefaultDigest = kHashSha1;  // SHA-1 stands in for what is not known
std::optional<int> digestOfUri(std::string_view uri);
std::string digestUri(int hashId);  // empty when it has no identifier

inline bool hasPart(std::string_view text, std::string_view part) { return text.find(part) != text.npos; }
bool hasPartNoCase(std::string_view text, std::string_view part);

}  // namespace tolvane
