// Secrets on their way into a log become "***". Every text that may hold one goes through here first: headers, forms,
// URLs, command lines. Any thread.
#pragma once
#include <string>
#include <string_view>

#include "core/log/log_base.h"

namespace tolvane {

// A text of any kind, such as a whole request. Hidden are
// - the values of the fields Authorization and Proxy-Authorization, but for their scheme, Cookie and Set-Cookie, and of
// those whose name ends in "key" or "token",
// - the values of parameters that carry secrets (password, client_secret, access_token, user[newPassword] ...), in
// forms with and without parts, queries, JSON and XML, and the signatures of URLs,
// - the password of a URL.
std::string maskSecrets(std::string_view text);

// Whether a header field of this name is such a one, as X-Api-Key is.
bool isSecretField(std::string_view name);

// The value of one header field or one parameter.
std::string maskSecretValue(std::string_view name, std::string_view value);

// A line that a client sends to a mail or file server: PASS, ACCT, SITE PSWD, AUTH and the mechanism, LOGIN and AUTHENTICATE (also
// behind a tag) stay, and the mask stands for the rest.
std::string maskCommand(std::string_view line, std::string_view mask = "***");

inline void logMasked(LogBase& log, const char* tag, std::string_view text) {
  if (!log.m_nullLogging) log.LogData(tag, maskSecrets(text).c_str());
}

}  // namespace tolvane
