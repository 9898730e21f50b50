// The HTTP proxy that the user has set for all programs: the environment variables http_proxy, https_proxy and no_proxy.
#pragma once
#include <cstdint>
#include <string_view>

namespace tolvane {

class LogBase;
class StringBuffer;
class XString;

// Replaces `proxy` with "host:port" for the scheme "http" or "https"; empty when the user has none for it. False, with
// the reason in the log, when he has set no proxy at all.
bool readSystemProxy(const char* scheme, StringBuffer& proxy, bool& enabled, LogBase& log);

// The login that stands in front of it, as in "http://joe:secret@proxy:3128". False when there is none.
bool readSystemProxyLogin(const char* scheme, XString& login, XString& password);

// Whether the user wants that server to be reached without the proxy: "localhost,.corp.test,10.0.0.0/8" or "*".
bool isOutsideSystemProxy(std::string_view host, uint32_t port);

}  // namespace tolvane
