// What scripts and e-mails put into the commands of a mail transaction. None of it can add a parameter or a command.
// Any thread.
#pragma once
#include <string>
#include <string_view>

namespace tolvane {

class LogBase;

// An address as it stands between the brackets of MAIL FROM and RCPT TO, which may be that of a whole mailbox: `Joe
// <joe@example.com>`. False, and `out` stays, for what could end the brackets. An empty one stays empty.
bool envelopeAddress(std::string_view text, std::string& out, LogBase& log);

// A parameter behind the brackets, with its name: " RET=". Nothing for an empty value. Blanks are left out.
std::string envelopeParameter(const char* name, std::string_view value);
// The same for any text, which is encoded: "a b=c" as "a+20b+3Dc". What is encoded already stays.
std::string envelopeText(const char* name, std::string_view value);

}  // namespace tolvane
