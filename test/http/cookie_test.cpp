/*
 * Tests single cookies and the jar without any storage. Fields are parsed from text, then asked
 * for their parts, their expiry, and which hosts may set or receive them. The last test takes the
 * whole way: a response header fills a jar, and the jar builds the Cookie value for a host, a path
 * and a connection with or without TLS.
 */
#include "http/message/cookie.h"

#include <gtest/gtest.h>

#include "core/log/log_base.h"
#include "http/message/response_header.h"

using namespace tolvane;

namespace {

LogNull quiet;

std::unique_ptr<_qxCookie> cookieFrom(const char* field) {
  auto cookie = std::make_unique<_qxCookie>();
  cookie->loadFromField(field, 0, quiet);
  return cookie;
}

}  // namespace

TEST(Cookie, Fields) {
  const struct {
    const char *field, *parts;  // name=value domain path expires, then the flags
  } cases[] = {
      {"sid=31; Expires=Wed, 21 Oct 2065 07:28:00 GMT; Secure; HttpOnly",
       "sid=31 - - Wed, 21 Oct 2065 07:28:00 GMT secure httponly"},
      {"sid=1; SameSite=Lax; Partitioned; Secure=true", "sid=1 - - - secure"},
      {"Path=x; path=\"/a\"; Domain=.WWW.Shop.Test:80", "Path=x .shop.test /a -"},
      {"a=\"b;c\"; Path=/", "a=\"b;c\" - / -"},
      {"a=\"b; Path=/", "a=\"b - / -"},
      {"a=b=c", "a=b=c - - -"},
      {"word; discard", "word= - - - discard"},
      {";; a = 1 ;", "a=1 - - -"},
      {"", "= - - -"},
  };
  for (const auto& c : cases) {
    const auto cookie = cookieFrom(c.field);
    std::string parts = cookie->m_name + "=" + cookie->m_value.getString();
    // An empty part is shown as "-", so the parts cannot shift in the compared string.
    for (const auto& part : {cookie->m_domain, cookie->m_path, cookie->m_expires})
      parts += " " + (part.empty() ? "-" : part);
    for (const auto& [flag, name] :
         {std::pair(cookie->m_secure, " secure"), {cookie->m_httpOnly, " httponly"}, {cookie->m_discard, " discard"}}) {
      if (flag) parts += name;
    }
    EXPECT_EQ(parts, c.parts) << c.field;
  }
}

TEST(Cookie, Expiry) {
  // Max-Age goes before Expires, whichever way they disagree. A value that cannot be read leaves
  // the cookie alive. 99999999999 seconds are more than 3000 years and do not fit into 32 bits, so
  // a careless sum would land in the past.
  const struct {
    const char* attributes;
    bool expired;
  } cases[] = {
      {"", false},
      {"Expires=Thu, 01-Jan-1970 00:00:01 GMT", true},
      {"Expires=Fri, 31 Dec 9999 23:59:59 GMT", false},
      {"Expires=soon", false},
      {"Max-Age=0", true},
      {"Max-Age=-1; Expires=Fri, 31 Dec 2100 23:59:59 GMT", true},
      {"Max-Age=60; Expires=Thu, 01 Jan 1970 00:00:01 GMT", false},
      {"Max-Age=99999999999", false},
      {"Max-Age=x", false},
  };
  for (const auto& c : cases)
    EXPECT_EQ(cookieFrom((std::string("a=1;") + c.attributes).c_str())->isExpired(quiet), c.expired) << c.attributes;
}

TEST(Cookie, WhoMaySetAndWhoGetsIt) {
  // The two answers differ for endings under which anyone can register, such as co.uk: a host
  // below matches, but may not set a cookie for all of them. Otherwise the domain has to match
  // whole labels, so shop.test does not cover myshop.test. IP addresses match only as a whole, and
  // Unicode and xn-- spellings are the same name.
  const struct {
    const char *domain, *host;
    bool maySet, matches;
  } cases[] = {
      {"shop.test", "shop.test", true, true},
      {".shop.test", "Shop.Test:8080", true, true},
      {"shop.test", "www.shop.test", true, true},
      {"shop.test", "myshop.test", false, false},
      {"www.shop.test", "shop.test", false, false},
      {"test", "shop.test", false, true},
      {"co.uk", "a.co.uk", false, true},
      {"a.co.uk", "b.a.co.uk", true, true},
      {"or.jp", "a.or.jp", false, true},
      {".gouv.fr", "a.gouv.fr", false, true},
      {"a.or.jp", "www.a.or.jp", true, true},
      {"ne.ch", "www.ne.ch", true, true},
      {"bank.test", "evil.test", false, false},
      {"3.4", "1.2.3.4", false, false},
      {"1.2.3.4", "1.2.3.4", true, true},
      {"2001:db8::1", "2001:db8::1", true, true},
      {"[2001:db8::1]", "2001:db8::2", false, false},
      {"localhost", "localhost", true, true},
      {"xn--bcher-kva.test", "www.Bücher.test", true, true},
      {".Bücher.test", "xn--bcher-kva.test", true, true},
      {".", "shop.test", false, false},
  };
  for (const auto& c : cases) {
    _qxCookie cookie;
    cookie.setDomain(c.domain);
    EXPECT_EQ(cookie.mayBeSetBy(c.host), c.maySet) << c.domain << " by " << c.host;
    EXPECT_EQ(cookie.matchesHostAndPath(c.host, nullptr), c.matches) << c.domain << " to " << c.host;
  }
  _qxCookie cookie;
  cookie.setDomain("h");
  for (const char* path : {"", "/", "app", "/app", "/app/"}) {
    cookie.m_path = path;
    // "", "/" and "app" without a slash hold for the whole site. The others have at least four
    // characters, so path[4] exists; it is the end for "/app", which covers the page /app itself,
    // and a slash for "/app/", which covers only what is below.
    const bool isForSite = path[0] != '/' || path[1] == 0;
    EXPECT_TRUE(cookie.matchesHostAndPath("h", "/app/x")) << path;
    EXPECT_EQ(cookie.matchesHostAndPath("h", "/app"), isForSite || path[4] == 0) << path;
    // /apple merely begins with the same letters, and paths, unlike hosts, depend on case.
    for (const char* other : {"/apple", "/App/x"}) EXPECT_EQ(cookie.matchesHostAndPath("h", other), isForSite) << path;
  }
}

TEST(CookieJar, FromResponseToRequest) {
  HttpResponseHeader header;
  ASSERT_TRUE(
      header.parseHeader("HTTP/1.1 200 OK\r\nSet-Cookie: a=1; Path=/x\r\nSet-Cookie2: b=2; Version=\"1\"\r\n"
                         "Set-Cookies: no=1\r\nset-cookie: a=3\r\nSet-Cookie: s=4; Secure\r\n"
                         "Set-Cookie: o=5; Domain=other.test\r\n\r\n",
                         quiet));
  _qxCookieJar jar, withoutDomain;
  header.getCookies(jar, "h.test", quiet);
  header.getCookies(withoutDomain, "", quiet);
  // Without a host to fall back on, only the cookie that names its own Domain can be kept.
  EXPECT_EQ(withoutDomain.getSize(), 1);
  // Set-Cookie2 counts and Set-Cookies does not. The cookie for other.test is among the five,
  // since hosts are compared only when a header is built.
  ASSERT_EQ(jar.getSize(), 5);
  EXPECT_EQ(jar.cookieAt(1)->m_version, 1u);
  EXPECT_EQ(jar.cookieAt(5), nullptr);
  const auto sent = [&](const char* host, bool tls, const char* path) {
    StringBuffer out("old");
    jar.buildCookieHeader(host, tls, path, out);
    return std::string(out.view());
  };
  // Both cookies named a fit /x, and the one with the longer path is sent. The old content of the
  // buffer is replaced.
  EXPECT_EQ(sent("h.test", true, "/x"), "a=1; b=2; s=4");
  EXPECT_EQ(sent("h.test", false, "/"), "b=2; a=3");
  EXPECT_EQ(sent("other.test", false, "/"), "o=5");
  EXPECT_EQ(sent("else.test", false, "/"), "");
}
