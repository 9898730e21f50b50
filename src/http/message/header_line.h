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

// Appends a name of a form between quotes, as browsers do: a quote becomes %22, line ends %0D and %0A.
void appendFormName(std::string_view name, StringBuffer& out);

// For what stands in a request line: blanks, control characters and bytes above 7E become %XX.
std::string requestLineText(std::string_view text);

}  // namespace tolvane
