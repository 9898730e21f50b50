// The attributes that a CMS signature covers beside its content, those of CAdES among them. Any thread.
#pragma once
#include <string>

#include "pki/asn1/oid.h"

namespace tolvane {

class LogBase;
class TolvaneX509;
struct CadesSettings;

inline constexpr OidBytes kOidContentType("1.2.840.113549.1.9.3"), kOidMessageDigest("1.2.840.113549.1.9.4"),
    kOidSigningTime("1.2.840.113549.1.9.5"), kOidSignaturePolicy("1.2.840.113549.1.9.16.2.15"),
    kOidSigningCertificate("1.2.840.113549.1.9.16.2.12"), kOidSigningCertificateV2("1.2.840.113549.1.9.16.2.47"),
    kOidPolicyUri("1.2.840.113549.1.9.16.5.1");

// Replaces `out` by the DER of the SET, or by nothing when the settings select no attribute. False for a policy that
// cannot be written.
bool createAuthenticatedAttributes(std::string_view contentDigest, const TolvaneX509& cert,
                                   const CadesSettings& settings, std::string& out, LogBase& log);

std::string buildEssIssuerSerial(const TolvaneX509& cert, LogBase& log);  // DER

std::string attrOidToName(std::string_view oid);  // "contentType"; the dotted text of one without a name

// Appends the types of one signer's attributes as JSON.
bool getSignedAttributes(int signerIndex, std::string_view message, StringBuffer& json, LogBase& log);

}  // namespace tolvane
