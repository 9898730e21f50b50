// What a chain needs beside good signatures, dates and a trusted root. Each check logs why it fails. Any thread.
//
// Revocation, name constraints and policies are not checked anywhere.
#pragma once
#include <string_view>

namespace tolvane {

class LogBase;
class TolvaneX509;

// Whether a certificate may sign others; to be asked for every link. numCasBelow counts the certificates between it and
// the first one of the chain that are not self-issued.
bool mayIssue(const TolvaneX509& issuer, int numCasBelow, LogBase& log);

// For the first certificate of a chain. One without an extended key usage fits every purpose.
enum class CertPurpose { Server, Client };
bool fitsPurpose(const TolvaneX509& cert, CertPurpose purpose, LogBase& log);

// The host is a name in any script (UTF-8), or an IP address, with or without brackets.
bool matchesHostName(const TolvaneX509& cert, std::string_view host, LogBase& log);

}  // namespace tolvane
