#include "http/client/request_head.h"

#include <gtest/gtest.h>

#include "core/log/log_base.h"
#include "http/client/http_control.h"
#include "http/client/http_login.h"
#include "http/message/cookie_store.h"
#include "http/message/http_request_model.h"
#include "net/connection/cls_tcp.h"

using namespace tolvane;

namespace {

LogNull quiet;

struct Sender {
  _qxHttpRequest request;
  HttpControl options;
  _clsHttpProxyClient proxy;

  std::string head(RequestTarget target = {.host = "H.test"}, bool authOnly = false, const char* authorization = "") {
    RequestHead out;
    if (!generateRequestHeader(request, target, authOnly, authorization, options, proxy, out, nullptr, quiet))
      return "fails";
    return std::string(out.startLine.view()) + out.fields.getString();
  }
  void useProxy(const char* method) {
    proxy.m_httpProxyHostname.setFromUtf8("proxy.test");
    proxy.m_httpProxyAuthMethod.setFromUtf8(method);
    proxy.m_httpProxyUsername.setFromUtf8("pu");
    proxy.m_httpProxyPassword.setFromUtf8("pp");
  }
};

// The lines of that name, in their order.
std::string linesOf(const std::string& head, const std::string& name) {
  std::string found;
  for (size_t at = 0; (at = head.find("\n" + name + ":", at)) != head.npos; ++at)
    found += head.substr(at + 1, head.find('\r', at) - at - 1) + "|";
  return found;
}

}  // namespace

TEST(RequestHead, OrderOfFields) {
  Sender s;
  for (const char* name : {"X-Last", "Upgrade-Insecure-Requests", "Connection", "Cookie", "Referer", "Accept",
                           "User-Agent", "Expect", "Transfer-Encoding"})
    s.request.addHeader(name, "v", false, quiet);
  s.request.setVerb("POST");
  s.request.m_contentType = "a/b";
  DataBuffer body;
  body.appendStr("12345");
  s.request.m_data.setBody(body);
  EXPECT_EQ(
      s.head(),
      "POST / HTTP/1.1\r\nHost: h.test\r\nUser-Agent: v\r\nAccept: v\r\nReferer: v\r\nContent-Type: a/b\r\n"
      "Content-Length: 5\r\nCookie: v\r\nConnection: v\r\nUpgrade-Insecure-Requests: v\r\nX-Last: v\r\nExpect: v\r\n"
      "\r\n");
  EXPECT_EQ(linesOf(s.head({.host = "h"}, true), "Content-Length"), "Content-Length: 0|");
}

TEST(RequestHead, TargetsWithAndWithoutProxy) {
  Sender s;
  s.request.setPath("/p");
  const auto lines = [&](RequestTarget target) {
    const std::string head = s.head(target);
    return head.substr(0, head.find(" HTTP/")) + " " + linesOf(head, "Host") + linesOf(head, "Proxy-Authorization");
  };
  EXPECT_EQ(lines({"h", 8080, false}), "GET /p Host: h:8080|");
  EXPECT_EQ(lines({"2001:db8::1", 81, false}), "GET /p Host: [2001:db8::1]:81|");
  EXPECT_EQ(lines({"h", 443, true}), "GET /p Host: h|");
  s.useProxy("Basic");
  EXPECT_EQ(lines({"h", 80, false, true}), "GET http://h/p Host: h|Proxy-Authorization: Basic cHU6cHA=|");
  EXPECT_EQ(lines({"::1", 8080, false, true}),
            "GET http://[::1]:8080/p Host: [::1]:8080|Proxy-Authorization: Basic cHU6cHA=|");
  EXPECT_EQ(lines({"h", 443, true}), "GET /p Host: h|");
  EXPECT_EQ(lines({"h", 80, false}), "GET /p Host: h|");
}

TEST(RequestHead, PathsAndQueries) {
  const struct {
    const char *path, *sent;
  } cases[] = {
      {"/a b/+&*(c)'$%41", "/a%20b/+&*(c)'$%41"},
      {"/a(b?q=a b+c&d=\xC3\xA9#", "/a(b?q=a+b%2Bc&d=%C3%A9%23"},
      {"/a;b=1,2/{c}\"<|>", "/a;b=1,2/%7Bc%7D%22%3C%7C%3E"},
  };
  for (const auto& c : cases) {
    Sender s;
    s.request.setPath(c.path);
    EXPECT_TRUE(s.head().starts_with(std::string("GET ") + c.sent + " HTTP/1.1\r\n")) << s.head();
  }
}

// A server that gets two logins takes neither.
TEST(RequestHead, OneLogin) {
  HttpAccount joe;
  joe.login.setFromUtf8("joe");
  joe.password.setFromUtf8("p\xC3\xA9");
  const RequestTarget plain{.host = "h", .account = &joe}, tls{.host = "h", .port = 443, .tls = true, .account = &joe};
  const auto lines = [](Sender& s, const RequestTarget& target, const char* connection = "") {
    return linesOf(s.head(target, false, connection), "Authorization");
  };
  Sender s;
  EXPECT_EQ(lines(s, plain), "");
  EXPECT_EQ(lines(s, tls), "Authorization: Basic am9lOnDDqQ==|");
  s.options.m_authMethod.setFromUtf8("basic");
  EXPECT_EQ(lines(s, plain), "Authorization: Basic am9lOnDDqQ==|");
  s.options.m_accessToken.setFromUtf8("tok\r\nX: y");
  EXPECT_EQ(lines(s, plain), "Authorization: Bearer tok  X: y|");
  s.request.addHeader("authorization", "mine", false, quiet);
  EXPECT_EQ(linesOf(s.head(plain), "Authorization") + linesOf(s.head(plain), "authorization"), "authorization: mine|");
  EXPECT_EQ(lines(s, plain, "Digest x"), "Authorization: Digest x|");
  EXPECT_EQ(linesOf(s.head(plain, false, "Digest x"), "authorization"), "");
}

TEST(RequestHead, OAuth1SignsQueryAndForm) {
  Sender s;
  s.options.m_authMethod.setFromUtf8("oauth1");
  s.options.m_oauth1.m_consumerKey.setString("ck");
  s.options.m_oauth1.m_realm.setString("r");
  s.request.setVerb("POST");
  s.request.setPath("/p?q=1 2");
  s.request.m_contentType = "application/x-www-form-urlencoded";
  s.request.addParam("f", "x&y");
  const std::string line = linesOf(s.head({"h.test", 8080, false}), "Authorization");
  EXPECT_TRUE(line.starts_with("Authorization: OAuth realm=\"r\", oauth_callback=\"oob\", oauth_consumer_key=\"ck\", "))
      << line;
  EXPECT_NE(line.find("oauth_signature=\""), line.npos);
  const std::string signedText = s.options.m_oauth1.m_baseString.getString();
  EXPECT_TRUE(signedText.starts_with("POST&http%3A%2F%2Fh.test%3A8080%2Fp&f%3Dx%2526y%26oauth_callback%3Doob"))
      << signedText;
  EXPECT_TRUE(signedText.ends_with("%26oauth_version%3D1.0%26q%3D1%25202")) << signedText;
  s.options.m_oauth1.m_signatureMethod.setString("PLAINTEXT");
  EXPECT_EQ(s.head(), "fails");
}

TEST(RequestHead, StoredCookiesAndTheScriptsOwn) {
  Sender s;
  s.options.m_cookieDir.setFromUtf8("memory");
  _qxCookieJar jar;
  auto cookie = std::make_unique<_qxCookie>();
  cookie->loadFromField("a=1; Path=/p", 0, quiet);
  cookie->setDomain("h.test");
  jar.appendCookie(std::move(cookie));
  CookieMgr("memory", &s.options.m_memoryCookies).saveCookies("h.test", true, jar, nullptr, quiet);
  s.request.setPath("/p");
  EXPECT_EQ(linesOf(s.head(), "Cookie"), "Cookie: a=1|");
  s.request.addHeader("Cookie", "own=2", false, quiet);
  EXPECT_EQ(linesOf(s.head(), "Cookie"), "Cookie: own=2; a=1|");
  EXPECT_EQ(linesOf(s.head({.host = "other.test"}), "Cookie"), "Cookie: own=2|");
  s.options.m_sendCookies = false;
  EXPECT_EQ(linesOf(s.head(), "Cookie"), "Cookie: own=2|");
}

TEST(RequestHead, OfAVerbAndAUrl) {
  Sender s;
  struct Wanted {
    const char *verb, *path, *etag = "";
    int64_t from = 0;
  };
  const auto head = [&](Wanted wanted, RequestTarget target = {"h.test", 8080}) {
    RequestHead out;
    const QuickRequest request{.verb = wanted.verb,
                               .path = wanted.path,
                               .fields = s.options.m_defaultHeaders,
                               .from = wanted.from,
                               .etag = wanted.etag};
    EXPECT_TRUE(buildQuickRequest(request, target, {}, s.options, s.proxy, out, nullptr, quiet));
    return std::string(out.startLine.view()) + out.fields.getString();
  };
  s.options.setDefaultHeader("User-Agent", "v", quiet);
  EXPECT_EQ(head({"GET", "/a b?c=d e"}),
            "GET /a%20b?c=d%20e HTTP/1.1\r\nHost: h.test:8080\r\nUser-Agent: v\r\nAccept: "
            "text/html,application/xhtml+xml,application/xml;q=0.9,*/*;q=0.8\r\nAccept-Language: "
            "en-us,en;q=0.5\r\nAccept-Encoding: gzip\r\nConnection: keep-alive\r\n\r\n");
  EXPECT_TRUE(head({"GET", "/?colour=#fff&x=1"}).starts_with("GET /?colour=%23fff&x=1 HTTP/1.1\r\n"));
  EXPECT_EQ(linesOf(head({"PUT", "/"}), "Content-Length"), "Content-Length: 0|");
  EXPECT_EQ(linesOf(head({"DELETE", "/"}), "Content-Length"), "");
  EXPECT_EQ(linesOf(head({"GET", "/", "\"v1\""}), "If-None-Match"), "If-None-Match: \"v1\"|");
  EXPECT_EQ(linesOf(head({"GET", "/", "", 1000}), "Range"), "Range: bytes=1000-|");
  EXPECT_EQ(linesOf(head({"GET", "/", "", 1000}), "Accept-Encoding"), "Accept-Encoding: identity|");

  // The script's own Host field is for the server that it has named.
  s.options.m_addHostHeader = false;
  s.options.setDefaultHeader("Host", "own", quiet);
  EXPECT_EQ(linesOf(head({"GET", "/"}), "Host"), "Host: own|");
  EXPECT_EQ(linesOf(head({"GET", "/"}, {.host = "h", .isRedirected = true}), "Host"), "Host: h|");
}
