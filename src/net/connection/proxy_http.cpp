#include <algorithm>
#include <charconv>
#include <string>

#include "core/log/mask.h"
#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "net/connection/cls_tcp.h"
#include "net/connection/proxy_connect.h"
#include "net/login/http_digest.h"
#include "net/login/ntlm.h"
#include "net/socket/tolvane_socket.h"

namespace tolvane {

namespace {

constexpr uint32_t kMaxHeader = 65536, kMaxBody = 1u << 20;

// What the proxy answers, up to the empty line.
class AnswerHeader {
 public:
  std::string text;

  std::string_view firstLine() const { return trimmedView(std::string_view(text).substr(0, text.find('\n'))); }
  int status() const {  // 0 when there is none
    const std::string_view line = firstLine();
    const size_t blank = line.find(' ');
    if (!line.starts_with("HTTP/") || blank == line.npos) return 0;
    const std::string_view code = line.substr(blank + 1, line.find(' ', blank + 1) - blank - 1);
    int number = 0;
    const auto [end, error] = std::from_chars(code.begin(), code.end(), number);
    return end == code.end() && code.size() == 3 ? number : 0;
  }
  // The first field of that name whose value begins so, and the rest of the value.
  bool find(std::string_view name, std::string_view begin, std::string& rest) const {
    for (size_t at = text.find('\n'); at != text.npos; at = text.find('\n', at + 1)) {
      std::string_view line = std::string_view(text).substr(at + 1);
      line = line.substr(0, line.find('\n'));
      if (line.find(':') != name.size() || !beginsNoCase(line, name)) continue;
      line = trimmedView(line.substr(name.size() + 1));
      if (!beginsNoCase(line, begin)) continue;
      rest = trimmedView(line.substr(begin.size()));
      return true;
    }
    return false;
  }
  bool has(std::string_view name, std::string_view begin) const {
    std::string ignored;
    return find(name, begin, ignored);
  }
};

// The settings are copied first: scripts may change them while a call waits.
class HttpProxyTalk {
 public:
  HttpProxyTalk(TolvaneSocket& socket, bool tls, _clsTcp& settings, MaxWait maxWait, SocketParams& sp, LogBase& log)
      : m_socket(socket), m_tls(tls), m_settings(settings), m_maxWait(maxWait), m_end(maxWait), m_sp(sp), m_log(log) {
    settings.getProxyHostPort(tls, m_proxyHost, m_proxyPort, log);
    m_method.setString(trimmedView(settings.m_httpProxyAuthMethod.view()));
    m_user.copyFromX(settings.m_httpProxyUsername);
    m_password.copyFromX(settings.m_httpProxyPassword);
    m_domain.copyFromX(settings.m_httpProxyDomain);
    m_hidesPassword = settings.isProxyAuthNtlmDigestNegotiate();
  }

  bool connect(std::string_view host, uint32_t port);

 private:
  bool setTarget(std::string_view host, uint32_t port);
  bool connectToProxy();
  bool ask(const char* scheme, const StringBuffer& login);
  bool readLine(std::string& line);
  bool readHeader();
  bool skipBody();
  bool skip(uint64_t n);
  bool askWithBasic();
  bool connectWithDigest();
  bool connectWithNtlm();

  TolvaneSocket& m_socket;
  const bool m_tls;
  _clsTcp& m_settings;
  const MaxWait m_maxWait;
  Deadline m_end;  // for the answer to the last request, however slowly it comes
  SocketParams& m_sp;
  LogBase& m_log;
  StringBuffer m_proxyHost, m_method;
  int32_t m_proxyPort = 0;
  XString m_user, m_domain;
  XBurnAfterUsing m_password;
  bool m_hidesPassword = false;  // the script has chosen a way that does not send it
  std::string m_host, m_target;
  AnswerHeader m_answer;
  // Some proxies remember the computer that has logged in. They want to be asked again, on a new connection.
  bool m_knowsComputer = false;
};

bool HttpProxyTalk::setTarget(std::string_view host, uint32_t port) {
  m_host = trimmedView(host);
  if (m_host.empty() || std::ranges::any_of(m_host, [](char c) { return uint8_t(c) <= ' ' || c == 0x7F; }))
    return refuse("This is no host name for a proxy.", m_log);
  if (m_host.find(':') != m_host.npos && m_host.front() != '[') m_host = '[' + m_host + ']';
  m_target = m_host + ':' + std::to_string(port);
  return true;
}

bool HttpProxyTalk::connectToProxy() {
  return m_socket.connectSocket(m_proxyHost.view(), uint32_t(m_proxyPort), m_settings, m_sp, m_log) ||
         refuse("Failed to connect to HTTP proxy server.", m_log);
}

// Byte by byte, since what follows may be the target's.
bool HttpProxyTalk::readLine(std::string& line) {
  for (line.clear(); !line.ends_with('\n');) {
    char byte;
    uint32_t count = 1;
    if (line.size() == kMaxHeader) return refuse("The proxy's answer is too long.", m_log);
    if (!m_socket.receiveBytes(&byte, count, m_end.left(), m_sp, m_log)) return false;
    line.append(&byte, count);
  }
  return true;
}

bool HttpProxyTalk::readHeader() {
  m_answer.text.clear();
  std::string line;
  do {
    if (!readLine(line)) return false;
    m_answer.text += line;
    if (m_answer.text.size() > kMaxHeader) return refuse("The proxy's answer is too long.", m_log);
  } while (!trimmedView(line).empty());
  m_sp.m_proxyResponseHeader.setString(m_answer.text);
  logMasked(m_log, "connectResponseHeader", trimmedView(m_answer.text));
  return true;
}

bool HttpProxyTalk::ask(const char* scheme, const StringBuffer& login) {
  StringBuffer request;
  request.setSecureFlag(true);
  request.append("CONNECT " + m_target + " HTTP/1.1\r\nConnection: Keep-Alive\r\nProxy-Connection: Keep-Alive\r\n");
  if (!login.isEmpty()) {
    request.append("Proxy-Authorization: ");
    request.append(scheme);
    request.appendSb(login);
    request.append("\r\n");
  }
  request.append("Host: " + m_host + "\r\n");
  logMasked(m_log, "connectRequest", request.view());
  request.append("\r\n");
  m_end = Deadline(m_maxWait);
  uint32_t sent;
  if (!m_socket.sendBytes(request.getString(), request.getSize(), 2048, false, m_maxWait, sent, m_sp, m_log))
    return refuse("Failed to send CONNECT request.", m_log);
  return readHeader() || refuse("Failed to read CONNECT response.", m_log);
}

bool HttpProxyTalk::skip(uint64_t n) {
  if (n > kMaxBody) return refuse("The proxy's answer is too long.", m_log);
  for (char dropped[4096]; n > 0;) {
    auto count = uint32_t(std::min<uint64_t>(n, sizeof dropped));
    if (!m_socket.receiveBytes(dropped, count, m_end.left(), m_sp, m_log)) return false;
    n -= count;
  }
  return true;
}

// A refusal may come with an explanation, and the next answer on the connection stands behind that.
bool HttpProxyTalk::skipBody() {
  const auto number = [](std::string_view digits, int base) {
    uint64_t n = 0;
    std::from_chars(digits.begin(), digits.end(), n, base);
    return n;
  };
  std::string text;
  if (!m_answer.has("Transfer-Encoding", "chunked"))
    return !m_answer.find("Content-Length", "", text) || skip(number(text, 10));
  for (uint64_t size = 1, total = 0; size != 0;) {
    bool ok = readLine(text);
    size = number(text, 16);
    total += size;
    ok = ok && total <= kMaxBody && skip(size);
    do {  // the end of the chunk's line, or the fields behind the last one
      ok = ok && readLine(text);
    } while (ok && size == 0 && !trimmedView(text).empty());
    if (!ok) return refuse("Failed to read chunked response.", m_log);
  }
  return true;
}

bool HttpProxyTalk::askWithBasic() {
  StringBuffer plain(m_user.view()), login;
  plain.setSecureFlag(true);
  login.setSecureFlag(true);
  plain.appendChar(':');
  plain.append(m_password.view());
  login.appendBase64(plain.getString(), plain.getSize());
  return ask("Basic ", login);
}

bool HttpProxyTalk::connectWithDigest() {
  std::string challenge;
  if (!m_answer.find("Proxy-Authenticate", "Digest ", challenge))
    return refuse("The proxy does not offer the Digest method.", m_log);
  StringBuffer login;
  if (!calcDigestAuthHeader(m_user.view(), m_password.view(), "CONNECT", m_target, "Digest " + challenge, login,
                            m_log) ||
      !connectToProxy() || !ask("", login))
    return false;
  if (m_answer.status() == 200) return true;
  if (m_answer.status() == 407) m_sp.m_failReason = kFailProxyLogin;
  return refuse("HTTP proxy connect failed", m_log);
}

bool HttpProxyTalk::connectWithNtlm() {
  const LogContextExitor context(m_log, "proxyConnectNtlm");
  const Ref<ClsNtlm> login = newNtlmLogin(m_user, m_password, m_domain);
  XString message, challenge;
  if (!login || !connectToProxy() || !login->genType1(message, m_log)) return false;
  m_log.LogInfo("Sending CONNECT with NTLM Type1 message to proxy...");
  if (!ask("NTLM ", message.getUtf8Sb())) return false;
  if (m_answer.status() == 200) return true;  // it wants no login
  m_knowsComputer = m_answer.text.find("WinGate Engine") != std::string::npos ||
                    m_answer.text.find("ISA Server requires authorization") != std::string::npos;
  std::string text;
  if (!m_answer.find("Proxy-Authenticate", "NTLM ", text)) {
    m_sp.m_failReason = kFailProxyLogin;
    return refuse("Error response from CONNECT request. (2)", m_log);
  }
  if (!skipBody()) return false;
  m_log.LogData("NtlmChallenge", text.c_str());
  challenge.setFromUtf8(text.c_str());
  message.setSecureX(true);
  if (!login->genType3(challenge, message, m_log)) return refuse("Failed to generate NTLM Type 3 message.", m_log);
  m_log.LogInfo("Sending CONNECT with NTLM Type3 message to proxy...");
  if (!ask("NTLM ", message.getUtf8Sb())) return false;
  if (m_answer.status() == 200) return true;
  if (m_answer.status() == 407) m_sp.m_failReason = kFailProxyLogin;
  m_log.LogData("firstResponseLine", std::string(m_answer.firstLine()).c_str());
  return false;
}

bool HttpProxyTalk::connect(std::string_view host, uint32_t port) {
  m_log.LogDataBool("ssl", m_tls);
  m_log.LogDataSb("proxyHostname", m_proxyHost);
  m_log.LogDataLong("proxyPort", m_proxyPort);
  if (m_method.isEmpty())
    m_log.LogInfo("No proxy authentication method specified.");
  else
    m_log.LogDataSb("proxyAuthMethod", m_method);
  m_log.LogDataX("proxyUsername", m_user);
  if (m_proxyHost.isEmpty() || m_proxyPort == 0) return refuse("No HTTP proxy hostname and/or port", m_log);
  if (!setTarget(host, port)) return false;

  const bool prefersNtlm = m_method.equalsIgnoreCase("ntlm"), prefersDigest = m_method.equalsIgnoreCase("digest");
  bool withBasic = m_method.equalsIgnoreCase("basic") && !m_user.isEmpty();
  // Whether the answer is final.
  const auto tryNtlm = [&](bool& connected) {
    connected = connectWithNtlm();
    m_log.LogInfo(connected ? "NTLM proxy connect success" : "NTLM proxy connect failed");
    return !connected || !m_tls || !m_knowsComputer;
  };
  bool connected;
  if (prefersNtlm && !m_user.isEmpty() && tryNtlm(connected)) return connected;
  for (bool again = false;; again = true) {
    if (!connectToProxy() || !(withBasic ? askWithBasic() : ask("", {}))) return false;
    const int status = m_answer.status();
    if (status == 200) {
      m_log.LogInfo("HTTP proxy connect success");
      return true;
    }
    if (status == 401) m_sp.m_failReason = kFailProxyLogin;  // what some say to a wrong password
    if (status != 407) {
      return refuse("Non-success CONNECT response.", "firstResponseLine", std::string(m_answer.firstLine()).c_str(),
                    m_log);
    }
    m_sp.m_failReason = kFailProxyLogin;
    m_log.LogInfo("Proxy authentication is required.");
    if (m_answer.has("Proxy-Authenticate", "Basic"))
      m_log.LogInfo("The server supports the Basic proxy authentication method.");
    if (m_answer.has("Proxy-Authenticate", "NTLM"))
      m_log.LogInfo("The server supports the NTLM proxy authentication method.");
    if (again || m_knowsComputer || m_user.isEmpty()) return refuse("HTTP proxy connect failed", m_log);
    const bool offersBasic = m_answer.has("Proxy-Authenticate", "Basic");
    if (prefersDigest || (!prefersNtlm && !offersBasic && m_answer.has("Proxy-Authenticate", "Digest ")))
      return connectWithDigest();
    if (!m_hidesPassword && offersBasic) {
      if (withBasic) return refuse("HTTP proxy connect failed", m_log);  // it knows this login, and wants another one
      m_log.LogInfo("Re-sending with Basic Authorization header...");
      withBasic = true;
    } else {
      m_log.LogInfo("Re-trying with NTLM proxy authentication...");
      if (tryNtlm(connected)) return connected;
      withBasic = false;
    }
  }
}

}  // namespace

bool httpProxyConnect(TolvaneSocket& socket, std::string_view host, uint32_t port, bool tls, _clsTcp& settings,
                      MaxWait maxWait, SocketParams& sp, LogBase& log) {
  const LogContextExitor context(log, "httpProxyConnect");
  return HttpProxyTalk(socket, tls, settings, maxWait, sp, log).connect(host, port);
}

}  // namespace tolvane
