/*
 * Tests what CookieMgr keeps between a response and later requests. receive() parses a response
 * header and saves its cookies for a host; sentTo() loads them again and builds the Cookie value a
 * request would carry, so each expectation goes through the stored document. The documents are in
 * a hash map owned by the test, in one case in a temporary folder. Expected strings also fix the
 * order of the cookies, and within a test each step builds on what the earlier ones stored.
 */
#include "http/message/cookie_store.h"

#include <gtest/gtest.h>

#include "core/log/log_base.h"
#include "http/message/response_header.h"
#include "io/file_sys.h"
#include "io/temp_dir.h"

using namespace tolvane;

namespace {

LogNull quiet;

// The flag tls says whether the response came over TLS, which decides what it may set. A failed
// ASSERT leaves only this function, and the calling test goes on.
void receive(CookieMgr& store, const char* host, const std::string& fields, bool tls = true) {
  HttpResponseHeader header;
  _qxCookieJar cookies;
  ASSERT_TRUE(header.parseHeader("HTTP/1.1 200 OK\n" + fields + "\n\n", quiet));
  header.getCookies(cookies, host, quiet);
  EXPECT_TRUE(store.saveCookies(host, tls, cookies, nullptr, quiet));
}

// Without TLS by default, so cookies marked Secure are missing unless the caller asks for them.
std::string sentTo(const CookieMgr& store, const char* host, bool tls = false, const char* path = "/") {
  _qxCookieJar cookies;
  StringBuffer value;
  store.loadCookieJar(host, cookies, quiet);
  cookies.buildCookieHeader(host, tls, path, value);
  return std::string(value.view());
}

}  // namespace

TEST(CookieStore, OneDocumentForEachBaseDomain) {
  _qxHashMap memory;
  CookieMgr store("Memory", &memory);
  receive(store, "shop.a.test", "Set-Cookie: s=1\nSet-Cookie: all=2; Domain=a.test\nSet-Cookie: t=3; Secure");
  receive(store, "a.test", "Set-Cookie: top=4");
  receive(store, "b.test", "Set-Cookie: other=5\nSet-Cookie: steal=6; Domain=a.test");
  // shop.a.test and a.test share a document, b.test has its own. What b.test tried to set for
  // a.test is in neither.
  EXPECT_EQ(memory.getCount(), 2u);
  EXPECT_TRUE(memory.contains("a_test.xml"));
  // The cookie without a Domain goes back to shop.a.test alone, the one for a.test to both hosts;
  // t waits for TLS.
  EXPECT_EQ(sentTo(store, "shop.a.test"), "s=1; all=2");
  EXPECT_EQ(sentTo(store, "SHOP.A.TEST:443", true), "s=1; all=2; t=3");
  ASSERT_TRUE(store.saveXml("old.test", "<c><c key='old.test,/,a'><a>1</a></c></c>", quiet));
  EXPECT_EQ(sentTo(store, "www.old.test"), "a=1");  // files of earlier versions tell no host from its domain
  EXPECT_EQ(sentTo(store, "a.test"), "all=2; top=4");
  EXPECT_EQ(sentTo(store, "b.test"), "other=5");
  EXPECT_EQ(sentTo(store, ""), "");
}

TEST(CookieStore, NewValuesAndDeletions) {
  _qxHashMap memory;
  CookieMgr store("", &memory);
  receive(store, "h.test", "Set-Cookie: a=1; Secure\nSet-Cookie: b=2\nSet-Cookie: c=3; Path=/x");
  // Name and path together identify a cookie. The new a replaces the old one and b is deleted, but
  // c without a path stands beside the c of /x, which is preferred there.
  receive(store, "h.test", "Set-Cookie: a=new\nSet-Cookie: b=; Max-Age=0\nSet-Cookie: c=4; Max-Age=100");
  EXPECT_EQ(sentTo(store, "h.test", false, "/x"), "a=new; c=3");
  EXPECT_EQ(sentTo(store, "h.test"), "a=new; c=4");
  receive(store, "h.test", "Set-Cookie: a=; Expires=Thu, 01 Jan 1970 00:00:00 GMT");
  EXPECT_EQ(sentTo(store, "h.test"), "c=4");
  // With and without a path it is the same cookie.
  receive(store, "h.test", "Set-Cookie: a=1; Path=/");
  // A cookie that was deleted and set again goes to the end.
  EXPECT_EQ(sentTo(store, "h.test"), "c=4; a=1");
  receive(store, "h.test", "Set-Cookie: a=; Max-Age=0");
  EXPECT_EQ(sentTo(store, "h.test"), "c=4");
  // The server may name its own domain, or leave that out.
  receive(store, "h.test", "Set-Cookie: a=1; Domain=.h.test");
  // A path without a leading slash counts as none. Neither that nor the missing Domain makes this
  // another cookie, so it replaces a=1.
  receive(store, "h.test", "Set-Cookie: a=2; Path=relative");
  EXPECT_EQ(sentTo(store, "h.test"), "c=4; a=2");
  receive(store, "h.test", "Set-Cookie: a=; Domain=h.test; Max-Age=0");
  EXPECT_EQ(sentTo(store, "h.test"), "c=4");
  // What was kept in time and is out of date now
  StringBuffer xml;
  ASSERT_TRUE(store.loadXml("h.test", xml, quiet));
  // Max-Age is kept as a date, so a past one written into the document ages the cookie without any
  // waiting.
  EXPECT_TRUE(xml.replaceBetween("expire=\"", "\"", "Thu, 01 Jan 2015 00:00:00 GMT", false));
  EXPECT_TRUE(store.saveXml("h.test", xml.view(), quiet));
  EXPECT_EQ(sentTo(store, "h.test", false, "/x"), "c=3");
}

TEST(CookieStore, WhatIsForTlsStays) {
  _qxHashMap memory;
  CookieMgr store("", &memory);
  receive(store, "h.test", "Set-Cookie: sid=1; Secure=true; Path=/app");
  // Over a plain connection nobody may replace the Secure cookie, nor put one of the same name at
  // a deeper path, which would be sent in its place. The unrelated b is accepted.
  receive(store, "h.test", "Set-Cookie: sid=evil; Path=/app\nSet-Cookie: sid=evil; Path=/app/x\nSet-Cookie: b=2",
          false);
  // Deleting would be a replacement as well and is ignored in the same way.
  receive(store, "h.test", "Set-Cookie: sid=; Max-Age=0; Path=/app", false);
  EXPECT_EQ(sentTo(store, "h.test", true, "/app/x"), "sid=1; b=2");
  EXPECT_EQ(sentTo(store, "h.test", false, "/app/x"), "b=2");
}

TEST(CookieStore, NamesThatPromiseWhoHasSetThem) {
  _qxHashMap memory;
  CookieMgr store("", &memory);
  // A __Host- cookie needs Secure, the path "/" and no Domain, a __Secure- cookie only Secure. The
  // prefix counts in lower case too, so __host-b fails because of its path.
  receive(store, "h.test",
          "Set-Cookie: __Host-a=1; Secure; Path=/\nSet-Cookie: __host-b=2; Secure; Path=/x\n"
          "Set-Cookie: __Host-c=3; Secure; Path=/; Domain=h.test\nSet-Cookie: __Host-d=4; Path=/\n"
          "Set-Cookie: __Secure-e=5; Secure\nSet-Cookie: __Secure-f=6");
  // Here the attributes are right, but the response came without TLS.
  receive(store, "h.test", "Set-Cookie: __Host-g=7; Secure; Path=/\nSet-Cookie: __Secure-h=8; Secure", false);
  EXPECT_EQ(sentTo(store, "h.test", true, "/x"), "__Host-a=1; __Secure-e=5");
}

TEST(CookieStore, ValuesGoBackAsTheyCame) {
  _qxHashMap memory;
  CookieMgr store("", &memory);
  // This value is no valid UTF-8 and the next one is. The stored document has to keep them apart,
  // so that each server gets its own bytes back.
  receive(store, "a.test", "Set-Cookie: a=gr\xFCn");
  receive(store, "b.test", "Set-Cookie: a=gr\xC3\xBCn");
  EXPECT_EQ(sentTo(store, "a.test"), "a=gr\xFCn");
  EXPECT_EQ(sentTo(store, "b.test"), "a=gr\xC3\xBCn");
}

TEST(CookieStore, OfOneNameTheInnermostPathCounts) {
  _qxHashMap memory;
  CookieMgr store("", &memory);
  // Cookies of one name at different paths are kept side by side, and a request gets only the one
  // with the longest fitting path. /app/y is not below /app/x and so falls back to /app.
  receive(store, "h.test", "Set-Cookie: sid=top; Path=/\nSet-Cookie: b=1; Path=/\nSet-Cookie: sid=app; Path=/app");
  receive(store, "h.test", "Set-Cookie: sid=inner; Path=/app/x");
  EXPECT_EQ(sentTo(store, "h.test", false, "/app/x"), "sid=inner; b=1");
  EXPECT_EQ(sentTo(store, "h.test", false, "/app/y"), "b=1; sid=app");
  EXPECT_EQ(sentTo(store, "h.test"), "b=1; sid=top");
  // A file from elsewhere may have a cookie for the site twice.
  ASSERT_TRUE(store.saveXml("h.test", "<c><c key='h.test,,a'><a>1</a></c><c key='h.test,/,a'><a>2</a></c></c>", quiet));
  receive(store, "h.test", "Set-Cookie: a=new");
  EXPECT_EQ(sentTo(store, "h.test"), "a=new");
}

TEST(CookieStore, OddNamesInFiles) {
  const TempDir folder;
  CookieMgr store(folder.path, nullptr);
  // Several of these names could not be names of XML elements, and the comma in the path below
  // also separates the parts of a stored key. All have to come back unchanged, except for the
  // blank around the last name.
  const std::string pairs = "1x=a&b<c>; a[1]|*%=2; <b/>=3; a,b=\"x\"; __PC=4; __X41__=4; __X=4; \xC3\xA9=5; a =6";
  std::string fields;
  for (size_t at = 0, end; at < pairs.size(); at = end + 2) {
    // The last pair has no separator behind it; find() then gives npos, the minimum makes that the
    // end of the text, and the next step ends the loop.
    end = std::min(pairs.find("; ", at), pairs.size());
    fields += (fields.empty() ? "" : "\n") + ("Set-Cookie: " + pairs.substr(at, end - at)) + "; Path=/p,q";
  }
  // Saved with brackets and loaded without, the address has to lead to the same document. Its
  // colons become "_" in the file name.
  receive(store, "[2001:db8::1]", fields);
  EXPECT_EQ(sentTo(store, "2001:db8::1", false, "/p,q/r"),
            "1x=a&b<c>; a[1]|*%=2; <b/>=3; a,b=\"x\"; __PC=4; __X41__=4; __X=4; \xC3\xA9=5; a=6");
  EXPECT_EQ(sentTo(store, "2001:db8::1"), "");
  FileStatus file;
  const std::string path = folder.path + "/2001_db8__1.xml";
  ASSERT_TRUE(FileSys::status(path.c_str(), file)) << path;
  // Cookies can stand for a login, so only the owner may read the file.
  EXPECT_EQ(file.mode & 0777, 0600u);
}

TEST(CookieStore, Limits) {
  _qxHashMap memory;
  CookieMgr store("", &memory);
  std::string fields = "Set-Cookie: long=" + std::string(20000, 'x');
  for (int i = 0; i < 1000; ++i) fields += "\nSet-Cookie: c" + std::to_string(i) + "=1";
  receive(store, "h.test", fields);
  const std::string sent = sentTo(store, "h.test");
  // No value contains "=", so this counts the cookies: 1001 came, 200 are left, and the one that
  // came last is among them.
  EXPECT_EQ(std::count(sent.begin(), sent.end(), '='), 200);
  EXPECT_TRUE(sent.ends_with("; c999=1"));
}
