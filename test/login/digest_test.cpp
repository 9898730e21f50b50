#include <gtest/gtest.h>

#include "core/bytes/data_buffer.h"
#include "core/log/log_base.h"
#include "core/string/string_buffer.h"
#include "net/login/digest_parts.h"
#include "net/login/http_digest.h"
#include "net/login/sasl.h"

using namespace tolvane;

static std::string response(DigestRequest request) {
  StringBuffer out;
  calcDigestResponse(request, out);
  return out.getString();
}

// The examples of RFC 2617 and RFC 7616.
TEST(HttpDigest, PublishedResponses) {
  EXPECT_EQ(response({"", "Mufasa", "Circle Of Life", "testrealm@host.com", "dcd98b7102dd2f0e8b11d0f600bfb0c093",
                      "0a4f113b", "GET", "/dir/index.html", "auth"}),
            "6629fae49393a05397450978507c4ef1");
  DigestRequest request{"MD5",
                        "Mufasa",
                        "Circle of Life",
                        "http-auth@example.org",
                        "7ypf/xlj9XXwfDPEoM4URrv/xwf94BcCAzFZH4GiTo0v",
                        "f2/wE4q74E6zIJEtWaHKaf5wv/H5QzzpXusqGemxURZJ",
                        "GET",
                        "/dir/index.html",
                        "auth"};
  EXPECT_EQ(response(request), "8ca523f5e9506fed4657c9700eebdbec");
  request.algorithm = "SHA-256";
  EXPECT_EQ(response(request), "753927fa0e85d155564e2e272a28d1802ca10daf4496794697cf8db5856cb6c1");
}

TEST(HttpDigest, Headers) {
  struct Case {
    const char *challenge, *login, *expected;  // "*" stands for what changes from call to call; null: a failure
  } const cases[] = {
      {"Digest realm=\"r, x\", nonce=\"n\", algorithm=MD5-SESS, qop=\"auth-int, AUTH\", opaque=\"\"", "joe",
       "Digest username=\"joe\", realm=\"r, x\", nonce=\"n\", uri=\"/a\", algorithm=\"MD5-SESS\", qop=AUTH, "
       "nc=00000001, cnonce=\"*\", response=\"*\", opaque=\"\""},
      {"digest realm=\"a\\\"b\",nonce=n,charset=UTF-8", "DOM\\joe\"",
       "Digest username=\"DOM\\\\joe\\\"\", realm=\"a\\\"b\", nonce=\"n\", uri=\"/a\", response=\"*\""},
      {"Digest nonce=\"n\", qop=\"auth-int\"", "joe", nullptr},
      {"Digest nonce=\"n\"", "joe\r\nX-Admin: 1", nullptr},
      {"Digest nonce=\"n\nX-Admin: 1\"", "joe", nullptr},
  };
  for (const Case& c : cases) {
    LogNull log;
    StringBuffer out;
    EXPECT_EQ(calcDigestAuthHeader(c.login, "pw", "GET", "/a", c.challenge, out, log), c.expected != nullptr)
        << c.challenge;
    EXPECT_TRUE(c.expected ? out.matchesWildcard(c.expected, true) : out.isEmpty()) << out.getString();
  }
}

TEST(Sasl, CramMd5) {
  DataBuffer challenge;
  challenge.appendStr("<1896.697170952@postoffice.reston.mci.net>");
  StringBuffer out;
  cramMd5Response("tim", "tanstaaftanstaaf", challenge, out);
  EXPECT_STREQ(out.getString(), "tim b913a602c7eda7a495b4e6e7334d3890");
}

static bool digestMd5(const char* challenge, StringBuffer& out, StringBuffer& rspauth, const char* cnonce) {
  LogNull log;
  StringBuffer encoded;
  encoded.appendBase64(challenge, strlen(challenge));
  return digestMd5_calc("chris", "secret", "AUTHENTICATE", "imap", encoded.view(), out, rspauth, log, cnonce);
}

TEST(Sasl, DigestMd5) {
  StringBuffer out, rspauth;
  // The example of RFC 2831.
  ASSERT_TRUE(
      digestMd5("realm=\"elwood.innosoft.com\",nonce=\"OA6MG9tEQGm2hh\",qop=\"auth\",algorithm=md5-sess,"
                "charset=utf-8",
                out, rspauth, "OA6MHXh6VqTrRk"));
  EXPECT_STREQ(out.getString(),
               "charset=utf-8,username=\"chris\",realm=\"elwood.innosoft.com\",nonce=\"OA6MG9tEQGm2hh\",nc=00000001,"
               "cnonce=\"OA6MHXh6VqTrRk\",digest-uri=\"imap/elwood.innosoft.com\","
               "response=d388dad90d4bbd760a152321f2143af7,qop=auth");
  EXPECT_STREQ(rspauth.getString(), "ea40f60335c427b5527b84dbabcdfffd");

  ASSERT_TRUE(digestMd5("nonce=\"n\",qop=\"auth,auth-int,auth-conf\",algorithm=MD5-sess", out, rspauth, nullptr));
  EXPECT_TRUE(
      out.matchesWildcard("username=\"chris\",nonce=\"n\",nc=00000001,cnonce=\"*\",digest-uri=\"imap/\","
                          "response=*,qop=auth",
                          true))
      << out.getString();
  for (const char* refused : {"nonce=\"n\",qop=\"auth-int\"", "nonce=\"n\",algorithm=sha-256"}) {
    EXPECT_FALSE(digestMd5(refused, out, rspauth, nullptr));
    EXPECT_TRUE(out.isEmpty() && rspauth.isEmpty());
  }
}
