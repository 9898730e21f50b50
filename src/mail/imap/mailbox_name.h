// How names of mailboxes travel: in modified UTF-7, and in commands between quotes. Scripts have them in UTF-8. Any
// thread.
#pragma once
#include <string>
#include <string_view>

namespace tolvane {

// With a backslash before quotes and backslashes.
std::string escapeForQuotes(std::string_view text);
// A name or a pattern, as it stands between the quotes.
std::string encodeMailboxName(std::string_view name);
// The same for a reference, which callers may have encoded, as it stands in earlier answers.
std::string encodeMailboxReference(std::string_view name);
// A name that only looks like one in UTF-7 stays as it is.
std::string decodeMailboxName(std::string_view name);

}  // namespace tolvane
