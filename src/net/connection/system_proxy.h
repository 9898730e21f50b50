// The HTTP proxy that the user has set for all programs: the environment variables http_proxy and https_proxy.
#pragma once

namespace tolvane {

class LogBase;
class StringBuffer;

// Replaces `proxy` with "host:port" for the scheme "http" or "https"; empty when the user has none for it. False, with
// the reason in the log, when he has set no proxy at all.
bool readSystemProxy(const char* scheme, StringBuffer& proxy, bool& enabled, LogBase& log);

}  // namespace tolvane
