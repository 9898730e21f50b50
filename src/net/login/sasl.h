// The answers to a mail server's SASL challenges. Any thread.
#pragma once
#include <string_view>

namespace tolvane {

class DataBuffer;
class LogBase;
class StringBuffer;

// CRAM-MD5 (RFC 2195): appends the user name and a MAC of the challenge, which comes without its base64.
void cramMd5Response(std::string_view user, std::string_view password, const DataBuffer& challenge, StringBuffer& out);

// DIGEST-MD5 (RFC 2831), for the challenge as the server sent it, in base64. The server then proves that it knows the
// password too: it has to send "rspauth=" and the expected value. The outputs are replaced, and not in base64.
bool digestMd5_calc(std::string_view user, std::string_view password, std::string_view method, std::string_view service,
                    std::string_view challenge, StringBuffer& response, StringBuffer& expectedRspauth, LogBase& log,
                    const char* cnonce = nullptr);  // null: a random one

}  // namespace tolvane
