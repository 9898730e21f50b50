#include "core/log/mask.h"

#include <gtest/gtest.h>

using namespace tolvane;

TEST(Mask, TextsOfRequests) {
  const struct {
    const char *text, *shown;
  } cases[] = {
      {"GET / HTTP/1.1\r\nHost: h\r\nauthorization:  Basic am9lOnB3\r\nAccept: */*\r\n\r\n",
       "GET / HTTP/1.1\r\nHost: h\r\nauthorization:  Basic ***\r\nAccept: */*\r\n\r\n"},
      {"Proxy-Authorization: token\nCookie: a=1; b=2\nSet-Cookie: a=1;\r\n path=/x\r\nDate: now",
       "Proxy-Authorization: ***\nCookie: ***\nSet-Cookie: ***\r\nDate: now"},
      {"Authorization: OAuth realm=\"x\",\r\n\toauth_token=\"t\"\r\nX: 1", "Authorization: OAuth ***\r\nX: 1"},
      {"grant_type=password&client_secret=s%20t&code=x&codes=y&Password=z",
       "grant_type=password&client_secret=***&code=***&codes=y&Password=***"},
      {"GET /cb?code=abc&state=1 HTTP/1.1", "GET /cb?code=***&state=1 HTTP/1.1"},
      {R"({"access_token" : "a\"b", "code": 401, "scope": "code"})",
       R"({"access_token" : "***", "code": 401, "scope": "code"})"},
      {"https://joe:p:w@h/x?a=b@c ftp://tok@h", "https://joe:***@h/x?a=b@c ftp://***@h"},
      {"http://h:80/?mail=a@b", "http://h:80/?mail=a@b"},
      {"x-amz-security-token:abc\nx-amz-server-side-encryption-customer-key: k\nx-amz-date:1",
       "x-amz-security-token:***\nx-amz-server-side-encryption-customer-key: ***\nx-amz-date:1"},
      {"X-Api-Key: k\nPRIVATE-TOKEN: t\napikey: k\nX-Keys: 2",
       "X-Api-Key: ***\nPRIVATE-TOKEN: ***\napikey: ***\nX-Keys: 2"},
      {"http://h/?key=a&token=b&api_key=c&jwt=d&keys=e", "http://h/?key=***&token=***&api_key=***&jwt=***&keys=e"},
      {"http://h/a?sv=1&sig=a%2Fb http://h/?X-Amz-Date=1&X-Amz-Signature=0f",
       "http://h/a?sv=1&sig=*** http://h/?X-Amz-Date=1&X-Amz-Signature=***"},
      {"user[password]=a&login_password=b&newPassword=c&ctl00$Password=d&u%5Bpassword%5D=e&reset_token=f&passing=g",
       "user[password]=***&login_password=***&newPassword=***&ctl00$Password=***&u%5Bpassword%5D=***&reset_token=***&"
       "passing=g"},
      {"--b\r\nContent-Disposition: form-data; name=\"password\"\r\n\r\na\r\nb\r\n--b\r\nContent-Disposition: "
       "form-data; name=\"x\"\r\n\r\nc\r\n--b--",
       "--b\r\nContent-Disposition: form-data; name=\"password\"\r\n\r\n***\r\n--b\r\nContent-Disposition: "
       "form-data; name=\"x\"\r\n\r\nc\r\n--b--"},
      {"<w:Password Type=\"a\">b</w:Password><Key>c</Key><u password=\"d e\" id=\"1\"/><Password/>",
       "<w:Password Type=\"a\">***</w:Password><Key>c</Key><u password=\"***\" id=\"1\"/><Password/>"},
      {"Cookie:", "Cookie:"},
      {"password=", "password="},
      {"{\"password\":\"cut\\", "{\"password\":\"***"},
      {"", ""},
  };
  for (const auto& c : cases) EXPECT_EQ(maskSecrets(c.text), c.shown);
  EXPECT_EQ(maskSecretValue(" Authorization ", "Bearer x y"), "Bearer ***");
  EXPECT_EQ(maskSecretValue("refresh_token", "x"), "***");
  EXPECT_EQ(maskSecretValue("{token}", "x"), "***");
  EXPECT_EQ(maskSecretValue("Referer", "http://a:b@h/"), "http://a:***@h/");
}

TEST(Mask, CommandLines) {
  const struct {
    const char *line, *shown;
  } cases[] = {
      {"pass a b\r\n", "pass ***\r\n"},
      {"AUTH PLAIN am9l", "AUTH PLAIN ***"},
      {"AUTH LOGIN\r\n", "AUTH LOGIN\r\n"},
      {"a1 Login joe pw\r\n", "a1 Login ***\r\n"},
      {"AUTHENTICATE PLAIN x", "AUTHENTICATE ***"},
      {"RETR pass word", "RETR pass word"},
      {"PASS", "PASS"},
      {"", ""},
  };
  for (const auto& c : cases) EXPECT_EQ(maskCommand(c.line), c.shown);
  EXPECT_EQ(maskCommand("ACCT x", "****"), "ACCT ****");
  EXPECT_EQ(maskCommand(" pass x", "****"), " pass ****");
  EXPECT_EQ(maskCommand("site  pswd old new", "****"), "site  pswd ****");
}
