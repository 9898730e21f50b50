/*
 * Checks how a URL is split into its parts and how new URLs and domains are derived from it.
 * partsOf flattens a loaded UrlObject into one line, so a single expected string covers all parts
 * and the URL that is kept. The functions that turn one text into another run through a helper
 * whose buffer is already filled. Every row works on fresh objects, so rows can be added or moved
 * freely.
 */
#include "http/message/url_object.h"

#include <gtest/gtest.h>

#include <string>

#include "core/log/log_base.h"

using namespace tolvane;

namespace {

std::string textOf(const StringBuffer& text) { return std::string(text.view()); }

// Host, port, login, password, path, query and fragment, separated by blanks; "-" stands for an empty part.
std::string partsOf(const char* url) {
  LogNull log;
  UrlObject u;
  // The parts are printed after a failure too, so the table also fixes what a refused URL leaves
  // behind: an empty host and port 80.
  std::string all = u.loadUrl(url, log) ? "" : "fails: ";
  for (const StringBuffer* part : {&u.m_host, &u.m_login, &u.m_password, &u.m_path, &u.m_query, &u.m_fragment}) {
    all += part->isEmpty() ? "-" : textOf(*part);
    // Port and flags follow the host without a blank, as in "srv.local:8443s" for TLS or "::1
    // v6:80" for an IPv6 address.
    if (part == &u.m_host) all += (u.m_ipv6 ? " v6:" : ":") + std::to_string(u.m_port) + (u.m_ssl ? "s" : "");
    all += ' ';
  }
  return all + textOf(u.m_url);
}

template <class Function>
std::string through(Function function, const char* text) {
  // The old content shows whether the function replaces its output or merely appends to it.
  StringBuffer out("old");
  function(text, out);
  return textOf(out);
}

}  // namespace

// A backslash ends the host as a slash does, so "good.test\@evil.test" leads to good.test. A
// blank, "&", "]" or "%2F" within the host makes the load fail, since another reader could take
// such a name for a different host.
TEST(UrlObject, Parts) {
  // The login ends at the last "@" before the path or query: "u:p@x@h" has the password "p@x",
  // while "?m=a@b" has no login. Ports 0 and -5 fall back to the default. 4294967376 is 2^32 + 80
  // and would pass as 80 if cut to 32 bits, so it must be refused.
  const struct {
    // The first "#" starts the fragment, and later ones belong to it. The exception is
    // "?a=1#b&c=2", where more parameters follow and the whole text stays the query.
    const char *url, *parts;
  } cases[] = {
      {" HTTPS://Srv.Local:8443/a/b?x=1#top ", "srv.local:8443s - - /a/b x=1 top HTTPS://Srv.Local:8443/a/b?x=1#top"},
      {"http://[2001:DB8::1]:8080/x", "2001:db8::1 v6:8080 - - /x - - http://[2001:DB8::1]:8080/x"},
      {"http://[fe80::1%25eth0]/", "fe80::1 v6:80 - - / - - http://[fe80::1%25eth0]/"},
      {"http://u:p@h/p", "h:80 u p /p - - http://h/p"},
      {"http://u:p@h", "h:80 u p / - - http://h"},
      {"http://u:p@x@h:81?q=a@b", "h:81 u p@x / q=a@b - http://h:81?q=a@b"},
      {"http://u@h/p", "h:80 - - /p - - http://h/p"},
      {"http://h/p?m=a@b", "h:80 - - /p m=a@b - http://h/p?m=a@b"},
      {"http://h:8080", "h:8080 - - / - - http://h:8080"},
      {"http://h#f", "h:80 - - / - f http://h#f"},
      {"http://h/#/route?x=1#y", "h:80 - - / - /route?x=1#y http://h/#/route?x=1#y"},
      {"http://h/a#b#c", "h:80 - - /a - b#c http://h/a#b#c"},
      {"http://h/p?a=1#b&c=2", "h:80 - - /p a=1#b&c=2 - http://h/p?a=1#b&c=2"},
      {"http://h/p?a=1#f", "h:80 - - /p a=1 f http://h/p?a=1#f"},
      {"http://h:0/", "h:80 - - / - - http://h:0/"},
      {"http://h:-5/", "h:80 - - / - - http://h:-5/"},
      {"wss://h/", "h:443s - - / - - wss://h/"},
      {"ftp://h/", "h:80 - - / - - ftp://h/"},
      {"h.test/x", "h.test:80 - - /x - - h.test/x"},
      {"http://BÜcher.test:81/", "xn--bcher-kva.test:81 - - / - - http://BÜcher.test:81/"},
      {"http://h/a b?", "h:80 - - /a%20b - - http://h/a%20b?"},
      {"http://good.test\\@evil.test/", "good.test:80 - - /@evil.test/ - - http://good.test\\@evil.test/"},
      {"http://my h/", "fails: -:80 - - / - - http://my%20h/"},
      {"http://127.0.0.1&.good.test/", "fails: -:80 - - / - - http://127.0.0.1&.good.test/"},
      {"http://127]0.0.1/", "fails: -:80 - - / - - http://127]0.0.1/"},
      {"http://127.0.0.1%2F.good.test/", "fails: -:80 - - / - - http://127.0.0.1%2F.good.test/"},
      {"http://h:65536/", "fails: -:80 - - / - - http://h:65536/"},
      {"http://h:4294967376/", "fails: -:80 - - / - - http://h:4294967376/"},
      {"file:///c:/dir/f.txt", "fails: -:80 - - /c:/dir/f.txt - - file:///c:/dir/f.txt"},
      {"c:/dir", "fails: -:80 - - /dir - - c:/dir"},
      {"http:///p", "fails: -:80 - - /p - - http:///p"},
      {"", "fails: -:80 - - / - - "},
  };
  for (const auto& c : cases) EXPECT_EQ(partsOf(c.url), c.parts) << c.url;
}

TEST(UrlObject, CombinesLinks) {
  const struct {
    // A colon marks a scheme only before the first slash: "tel:1" stands for itself, "b/c:1" is a
    // relative path. If either side is empty, the other is the result.
    const char *base, *link, *url;
  } cases[] = {
      {"http://h/a/b/c.html", "../d.html", "http://h/a/d.html"},
      {"http://h/a/b/c.html", "/x?y=1", "http://h/x?y=1"},
      {"http://h/a/b/c.html", " https://o/ ", "https://o/"},
      {"https://h:443/a/", "b", "https://h/a/b"},
      {"https://u:p@h:81/a/c?q=1#f", "./b?to=/../x", "https://h:81/a/b?to=/../x"},
      {"http://h/list?page=1", "?page=2", "http://h/list?page=2"},
      {"http://h/list?page=1", "#end", "http://h/list?page=1#end"},
      {"https://h/a", "//cdn/x", "https://cdn/x"},
      {"http://[::1]:81/a/b", "../../../c", "http://[::1]:81/c"},
      {"http://h/a/b/c", "..", "http://h/a/"},
      {"http://h", "x", "http://h/x"},
      {"http://h/a", "app://back?code=1", "app://back?code=1"},
      {"http://h/a", "tel:1", "tel:1"},
      {"http://h/a", "b/c:1", "http://h/b/c:1"},
      {"http://h/a/b/c", "..\\d.asp?to=e\\f", "http://h/a/d.asp?to=e\\f"},
      {"http://h/a/b", "\\c", "http://h/c"},
      {"", "x", "x"},
      {"http://h/a", "", "http://h/a"},
  };
  for (const auto& c : cases) {
    StringBuffer out;
    UrlObject::combineUrl(c.base, c.link, out);
    EXPECT_EQ(out.view(), c.url) << c.base << " + " << c.link;
  }
}

TEST(UrlObject, BaseDomain) {
  // Two labels are kept, or three where the ending itself has two, as in "co.uk". That depends on
  // the country: "ac" counts before "uk" but not before "com". Addresses come back whole, and a
  // final dot is dropped.
  const struct {
    const char *host, *domain;
  } cases[] = {
      {"localhost", "localhost"},
      {"a.b", "a.b"},
      {"www.a.co.uk", "a.co.uk"},
      {"www.a.ac.uk", "a.ac.uk"},
      {"www.a.ac.com", "ac.com"},
      {"a.b.c.com", "c.com"},
      {"me.blogspot.com", "me.blogspot.com"},
      {"x.me.blogspot.com", "blogspot.com"},
      {"www.city.ca.us", "city.ca.us"},
      {"x.firm.us", "firm.us"},
      {"a.b.gov.au", "b.gov.au"},
      {"x.gov.com", "gov.com"},
      {"www.a.de.", "a.de"},
      {"10.1.2.3", "10.1.2.3"},
      {"2001:db8::1.2.3.4", "2001:db8::1.2.3.4"},
      {"", ""},
  };
  for (const auto& c : cases) EXPECT_EQ(through(UrlObject::getBaseDomain, c.host), c.domain) << c.host;
}

TEST(UrlObject, SignatureBaseUrl) {
  // Scheme and host become lower case, and the default port, query and fragment go.
  EXPECT_EQ(through(UrlObject::buildSignatureBaseUrl, "HTTPS://Api.Test:443/a?b=1#c"), "https://api.test/a");
  // 443 is not the default for http, so it stays, and the missing path becomes "/".
  EXPECT_EQ(through(UrlObject::buildSignatureBaseUrl, "http://[::1]:443"), "http://[::1]:443/");
  EXPECT_EQ(through(UrlObject::buildSignatureBaseUrl, "ftp://h/"), "");
}
