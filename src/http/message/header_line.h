// What goes into a line of an HTTP message can't add another one, whatever a script or a server has put into it. Any
// thread.
#pragma once
#include <string>
#include <string_view>

#include "core/string/string_buffer.h"

namespace tolvane {

bool isHttpToken(std::string_view text);  // a verb, or the name of a field

// A verb as it is sent: servers know the usual ones in capitals only.
std::string sentVerb(std::string_view verb);

// Appends "Name: value" and CR LF. Line ends and NUL bytes become blanks. A name that is no token: false, and nothing
// is added.
bool appendHeaderLine(std::string_view name, std::string_view value, StringBuffer& out);

// The value of a field that tells login and password. Replaces what out holds, which is a secret then.
void getBasicLogin(std::string_view login, std::string_view password, StringBuffer& out);

// Appends a name of a form between quotes, as browsers do: a quote becomes %22, line ends %0D and %0A.
void appendFormName(std::string_view name, StringBuffer& out);

// A byte in a URL as %XX, and whether one is written so at this place of a text.
void appendEscaped(char c, std::string& out);
bool isEscape(std::string_view text, size_t at);

// For what stands in a request line: blanks, control characters, bytes above 7E and what no URL may hold become %XX.
std::string requestLineText(std::string_view text);

// Appends the first line of a request, with CR LF. The target is a path with its query; a proxy that forwards the
// request wants to see the server in front of it: "http://host:8080".
void appendRequestLine(std::string_view verb, std::string_view server, std::string_view target,
                       std::string_view version, StringBuffer& out);
// What the field Host says of a server.
std::string hostFieldValue(std::string_view host, uint32_t port, bool tls);

}  // namespace tolvane
