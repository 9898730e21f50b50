// The names to which an authority is confined (RFC 5280, 4.2.1.10): hosts, mail addresses, URIs, IP ranges and X.500
// subtrees. A name that cannot be judged counts as outside. Any thread.
#pragma once
#include "pki/x509/cert_check.h"

namespace tolvane {

// `constraints` is the value of the authority's extension; `below` is the path up to the certificate that it signed.
bool obeysNameConstraints(std::string_view constraints, CertPath below, LogBase& log);

}  // namespace tolvane
