/*
 * Feeds raw header texts to the response header parser and checks what can be read back from it,
 * up to the redirect target worked out by HttpResult. Tables pair a text with its expected result,
 * and where a text may be refused, the refusal is folded into that same expected value. Getters
 * that write into a StringBuffer go through textOf, so that their output compares as a plain
 * string. Parsing logs to one shared LogNull.
 */
#include "http/message/response_header.h"

#include <gtest/gtest.h>

#include "core/log/log_base.h"
#include "http/message/http_result.h"

using namespace tolvane;

namespace {

LogNull quiet;

// Gives read a fresh buffer and copies the view into a std::string, because the view must not
// outlive the buffer.
template <class Read>
std::string textOf(Read read) {
  StringBuffer out;
  read(out);
  return std::string(out.view());
}

}  // namespace

TEST(HttpResponseHeader, StatusLines) {
  // Bare line feeds, a missing reason text and a header block without its closing blank line are
  // all accepted. The protocol name must be in capitals, and the code must be a number in range:
  // -5 and 99999999999 are refused.
  const struct {
    const char *text, *outcome;  // status code and text
  } cases[] = {
      {"HTTP/1.1 301 Moved Permanently\r\n\r\n", "301 Moved Permanently"},
      {"HTTP/1.0 200 OK\n\n", "200 OK"},
      {"HTTP/1.1 200 \r\nA: b", "200 "},
      {"HTTP/1.1 200\r\n\r\n", "200 "},
      {"HTTP/1.1 OK 200\r\n\r\n", "fails"},
      {"HTTP/1.1 -5 x\r\n\r\n", "fails"},
      {"HTTP/1.1 99999999999 x\r\n\r\n", "fails"},
      {"http/1.1 200 OK\r\n\r\n", "fails"},
      {"SSH-2.0-x\r\n", "fails"},
      {"", "fails"},
  };
  for (const auto& c : cases) {
    HttpResponseHeader header;
    const bool ok = header.parseHeader(c.text, quiet);
    // The getters are asked only after a successful parse. The blank is added here, so a line
    // without a text gives "200 " and not "200".
    EXPECT_EQ(ok ? std::to_string(header.getStatusCode()) + " " +
                       textOf([&](StringBuffer& out) { header.getStatusText(out); })
                 : "fails",
              c.outcome)
        << c.text;
  }
}

// The next response begins where this one's body ends, so nothing may be open to two readings.
TEST(HttpResponseHeader, Framing) {
  // Repeated equal lengths count as one, while differing ones are refused. So is anything but
  // plain digits: a sign, a list, a hex prefix or nothing. INT64_MAX still passes, one more does
  // not.
  const struct {
    const char* fields;
    int64_t length;  // -1: none, -2: refused
    bool keeps;
  } cases[] = {
      {"content-LENGTH: 42", 42, true},
      {"Content-Length:\t9223372036854775807 ", INT64_MAX, true},
      {"X: 1", -1, true},
      {"Content-Length: 5\r\nContent-Length: 5", 5, true},
      {"Content-Length: 5\r\nContent-Length: 6", -2, true},
      {"Content-Length: +5", -2, true},
      {"Content-Length: -5", -2, true},
      {"Content-Length: 5, 5", -2, true},
      {"Content-Length: 0x5", -2, true},
      {"Content-Length: 9223372036854775808", -2, true},
      {"Content-Length:", -2, true},
      {"Connection: Upgrade, CLOSE", -1, false},
      {"Connection: keep-alive\r\nConnection: close", -1, false},
      {"Proxy-Connection: close", -1, false},
  };
  // One object serves all rows, so each parse must clear what the last one left. "X: 1" follows a
  // row with a length and must still report none.
  HttpResponseHeader header;
  for (const auto& c : cases) {
    const bool ok = header.parseHeader(std::string("HTTP/1.1 200 OK\r\n") + c.fields + "\r\n\r\n", quiet);
    EXPECT_EQ(!ok ? -2 : header.hasContentLength() ? header.getContentLength() : -1, c.length) << c.fields;
    // For a refused header c.keeps is compared with itself, so the column has no meaning in the -2
    // rows.
    EXPECT_EQ(ok ? header.keepsConnection() : c.keeps, c.keeps) << c.fields;
  }
  // Version 1.0 closes by default and stays open only when asked to, the reverse of the 1.1 rows
  // above.
  EXPECT_TRUE(header.parseHeader("HTTP/1.0 200 OK\r\nA: b\r\n\r\n", quiet));
  EXPECT_FALSE(header.keepsConnection());
  EXPECT_TRUE(header.parseHeader("HTTP/1.0 200 OK\r\nConnection: Keep-Alive\r\n\r\n", quiet));
  EXPECT_TRUE(header.keepsConnection());
}

TEST(HttpResponseHeader, Fields) {
  HttpResponseHeader header;
  // The text holds a folded line, a name repeated in another case and, after the blank line, a
  // "No" that is already body.
  ASSERT_TRUE(
      header.parseHeader("HTTP/1.1 200 OK\nA: one\n two\nSet-Cookie: a=1\nset-cookie: b=\xC3\xA9\n"
                         "Content-Type: text/html; Charset=\"x-y\"\n\nNo: field",
                         quiet));
  const auto value = [&](const char* name) { return textOf([&](StringBuffer& o) { header.getFieldValue(name, o); }); };
  EXPECT_EQ(value("a"), "one two");
  // The lookup ignores case and gives the first of the two cookies.
  EXPECT_EQ(value("SET-COOKIE"), "a=1");
  // A, two cookies and Content-Type make 4; the folded line belongs to A.
  EXPECT_EQ(header.getNumFields(), 4);
  EXPECT_FALSE(header.hasField("No"));
  EXPECT_TRUE(header.hasFieldMatching("Content-Type", "TEXT*"));
  EXPECT_EQ(textOf([&](StringBuffer& out) { header.getCharset(out); }), "x-y");
  // The text is rebuilt from the parsed fields: line ends become CRLF, the fold is one line, names
  // keep their case, and no blank line is added at the end.
  EXPECT_EQ(textOf([&](StringBuffer& out) { header.getHeaderText(out); }),
            "HTTP/1.1 200 OK\r\nA: one two\r\nSet-Cookie: a=1\r\nset-cookie: b=\xC3\xA9\r\n"
            "Content-Type: text/html; Charset=\"x-y\"\r\n");
  // A lone CR does not end a field. It turns into a blank, so the rest stays part of A's value and
  // no cookie field arises.
  EXPECT_TRUE(header.parseHeader("HTTP/1.1 200 OK\r\nA: b\rSet-Cookie: c=d\r\n\r\n", quiet));
  EXPECT_EQ(value("A"), "b Set-Cookie: c=d");
  // Only the fields are taken from this text. Its 404 is passed over, and the 200 of the parse
  // before remains.
  EXPECT_TRUE(header.setFromHeaderFields("HTTP/1.1 404 Gone\r\nContent-Length: 3\r\n", quiet));
  EXPECT_EQ(header.getStatusCode(), 200);
  EXPECT_EQ(header.getContentLength(), 3);
}

TEST(HttpResponseHeader, ProxyAuthMethod) {
  const struct {
    // NTLM wins over Negotiate before it and Basic after it, and comes back in capitals whatever
    // the header wrote. A lone Basic comes back with its realm.
    const char *fields, *method;
  } cases[] = {
      {"Proxy-Authenticate: Negotiate\nProxy-Authenticate: ntlm\nProxy-Authenticate: Basic realm=x", "NTLM"},
      {"Proxy-Authenticate: kerberos\nProxy-Authenticate: Basic", "Basic"},
      {"Proxy-Authenticate: Negotiate", "Negotiate"},
      {"Proxy-Authenticate: Basic realm=x", "Basic realm=x"},
      {"X: y", ""},
  };
  for (const auto& c : cases) {
    HttpResponseHeader header;
    StringBuffer method;
    ASSERT_TRUE(header.parseHeader(std::string("HTTP/1.1 407 x\n") + c.fields + "\n\n", quiet));
    // An empty expected method also means that the call must return false.
    EXPECT_EQ(header.getProxyAuthMethod(method), *c.method != 0);
    EXPECT_EQ(method.view(), c.method);
  }
}

TEST(HttpResult, RedirectTargets) {
  const struct {
    // "http-intro.html" only looks like a scheme and is resolved against /a/. A host without a
    // path works as a base too. An empty target means no redirect is given, as for an empty
    // Location or "/pagenotfound.html".
    const char *url, *location, *target;
  } cases[] = {
      {"https://h/a/b", "//cdn/x", "https://cdn/x"},
      {"https://h/a/b", "/y", "https://h/y"},
      {"https://h/a/b", "z z", "https://h/a/z%20z"},
      {"https://h/a/b", "HTTP://o/", "HTTP://o/"},
      {"https://h/a/b", "http-intro.html", "https://h/a/http-intro.html"},
      {"http://h", "/y", "http://h/y"},
      {"http://h/", "/pagenotfound.html", ""},
      {"http://h/", "", ""},
  };
  for (const auto& c : cases) {
    HttpResult result;
    StringBuffer location, target;
    ASSERT_TRUE(result.m_responseHeader.parseHeader(
        std::string("HTTP/1.1 302 Found\r\nLocation: ") + c.location + "\r\n\r\n", quiet));
    EXPECT_EQ(result.getRedirectUrl(c.url, location, target, quiet), *c.target != 0);
    EXPECT_EQ(target.view(), c.target) << c.location;
  }
}
