// How names of mailboxes go into IMAP commands, between quotes. Any thread.
#pragma once
#include <string>
#include <string_view>

namespace tolvane {

// With a backslash before quotes and backslashes.
std::string escapeForQuotes(std::string_view text);
// In modified UTF-7, and escaped. Names and patterns come from scripts in UTF-8.
std::string encodeMailboxName(std::string_view name);

}  // namespace tolvane
