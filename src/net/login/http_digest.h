// The answer to a server that asks for HTTP Digest authentication (RFC 7616). Any thread.
#pragma once
#include <string_view>

namespace tolvane {

class LogBase;
class StringBuffer;

// What goes into the hashes. Of the algorithm only SHA-256 and "-sess" are understood; all others mean MD5.
struct DigestRequest {
  std::string_view algorithm, login, password, realm, nonce, cnonce, method, uri;
  std::string_view qop;  // empty: the older form without cnonce
};
void calcDigestResponse(const DigestRequest& request, StringBuffer& out);  // appends the digits

// The value of the Authorization field, from that of the WWW-Authenticate field with the Digest challenge. Login and
// password are hashed as the bytes they are.
bool calcDigestAuthHeader(std::string_view login, std::string_view password, std::string_view method,
                          std::string_view uri, std::string_view challenge, StringBuffer& out, LogBase& log);

}  // namespace tolvane
