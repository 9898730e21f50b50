/*
 * Runs the HTTP client against servers that play back prepared answers. A ScriptedServer gets one
 * list of answers for each connection it will accept, and heard() returns the requests in the same
 * arrangement, so its size is the number of connections used. Client holds the settings, the
 * result and the log, and makes a new HttpClient for every call; what lasts between calls is in
 * its _clsHttp. The tests go from reading answers and keeping connections to redirects, logins,
 * the cache, downloads and progress.
 */
#include "http/client/http_client.h"

#include <cstring>
#include <filesystem>
#include <fstream>
#include <sstream>

#include "compress/gzip_stream.h"
#include "core/call/io_params.h"
#include "core/log/logger.h"
#include "http/client/cls_http_base.h"
#include "http/message/http_request_model.h"
#include "http/scripted_server.h"
#include "io/temp_dir.h"

using namespace tolvane;

namespace {

// Calls on one Client share kept connections and settings, as http stays the same. The result and
// the body are those of the last call, so they have to be looked at before the next one.
struct Client {
  Ref<_clsHttp> http = Ref<_clsHttp>::adopt(new _clsHttp);
  HttpResult result;
  SocketParams sp;
  _qxLogger log;
  DataBuffer body;

  Client() { log.beginMethod("Test"); }
  // False means a bad address or a failed exchange. A 404 that came whole is no failure, so the
  // status has to be asked for separately.
  bool get(const std::string& address, const char* verb = "GET") {
    UrlObject url;
    HttpClient client(*http, result, sp, log);
    return url.loadUrl(address, log) && client.quickRequest(verb, url, body);
  }
  // What came: status and body, or "fails".
  std::string answer(const std::string& address, const char* verb = "GET") {
    if (!get(address, verb)) return "fails";
    return std::to_string(result.m_responseHeader.getStatusCode()) + " " + std::string(body.view());
  }
  // For requests with a verb, body or parameters of their own; the server's address comes from its
  // url().
  bool send(const ScriptedServer& server, const _qxHttpRequest& request) {
    UrlObject url;
    return url.loadUrl(server.url(), log) && HttpClient(*http, result, sp, log).synchronousRequest(url, request, body);
  }
  std::string logText() {
    StringBuffer out;
    log.getText(out);
    return out.getString();
  }
};

// Put last in a list, it leaves the connection open. A list without it ends with the server
// closing, which several tests rely on.
constexpr const char* kOpen = ScriptedServer::kOpen;
// The status line with its line end has 17 characters; the cache test cuts there to put in other
// fields.
const std::string kOk = "HTTP/1.1 200 OK\r\nContent-Length: 2\r\n\r\nok";

// The length is that of the packed bytes, and is known only after end() has written the last of
// them.
std::string gzipped(std::string_view text) {
  LogNull quiet;
  DataBuffer packed;
  GzipEncoder encoder;
  encoder.begin(packed, quiet);
  encoder.more(reinterpret_cast<const uint8_t*>(text.data()), text.size(), packed, quiet, nullptr);
  encoder.end(packed, quiet, nullptr);
  return "HTTP/1.1 200 OK\r\nContent-Encoding: gzip\r\nContent-Length: " + std::to_string(packed.getSize()) +
         "\r\n\r\n" + std::string(packed.view());
}

}  // namespace

// One answer, what the client makes of it, and whether the next request goes over the same connection.
TEST(HttpClient, AnswersOfAllKinds) {
  // Chunk sizes are hexadecimal and may have an extension: "0a;x=y" announces ten bytes.
  const std::string chunked = "HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n";
  // Answers with status 204 or 304 and those to HEAD have no body, whatever length they state;
  // waiting for the ten bytes would never end. Chunks go before a Content-Length. Interim answers
  // such as 100 and 103 are skipped until the real one comes.
  const struct {
    const char* name;
    // Numbers that are too large must fail and not wrap round: cut to 64 bits, 2^64 + 2 would be
    // 2, and "ab" would look like a sound chunk. The endless rows check that the client gives up
    // on lines and headers that never finish.
    std::string answer, expected;
    // A connection may be used again only if the end of the answer is certain and nothing stands
    // behind it. The one stray byte after the counted body would otherwise be read as the start of
    // the next answer.
    bool isReused;
    const char* verb = "GET";
  } cases[] = {
      {"counted", kOk, "200 ok", true},
      {"no body", "HTTP/1.1 204 No Content\r\nContent-Length: 10\r\n\r\n", "204 ", true},
      {"not modified", "HTTP/1.1 304 Not Modified\r\nContent-Length: 10\r\n\r\n", "304 ", true},
      {"to HEAD", "HTTP/1.1 200 OK\r\nContent-Length: 10\r\n\r\n", "200 ", true, "HEAD"},
      {"LF alone", "HTTP/1.1 200 OK\nContent-Length: 2\n\nok", "200 ok", true},
      {"interim answers", "HTTP/1.1 100 Continue\r\n\r\nHTTP/1.1 103 Early Hints\r\nLink: </a>\r\n\r\n" + kOk, "200 ok",
       true},
      {"server closes", "HTTP/1.1 200 OK\r\nConnection: Close\r\nContent-Length: 2\r\n\r\nok", "200 ok", false},
      {"old server", "HTTP/1.0 200 OK\r\nContent-Length: 2\r\n\r\nok", "200 ok", false},
      {"bytes behind the body", kOk + "x", "200 ok", false},
      {"error page without a length", "HTTP/1.1 404 Not Found\r\n\r\npage", "404 ", false},
      {"chunks", chunked + "2\r\nab\r\n0a;x=y\r\n0123456789\r\n0\r\n\r\n", "200 ab0123456789", true},
      {"chunks and a length",
       "HTTP/1.1 200 OK\r\nContent-Length: 1\r\nTransfer-Encoding: chunked\r\n\r\n2\r\nab\r\n0\r\n\r\n", "200 ab",
       true},
      {"trailers", chunked + "2\r\nab\r\n0\r\nA: b\r\nC: d\r\n\r\n", "200 ab", true},
      {"chunk without a size", chunked + "\r\nab\r\n0\r\n\r\n", "fails", false},
      {"chunk of 2^64 and 2 bytes", chunked + "10000000000000002\r\nab\r\n0\r\n\r\n", "fails", false},
      {"negative chunk", chunked + "-2\r\nab\r\n0\r\n\r\n", "fails", false},
      {"chunk longer than its size", chunked + "1\r\nab\r\n0\r\n\r\n", "fails", false},
      {"endless chunk size", chunked + std::string(20000, '0'), "fails", false},
      {"endless trailers", chunked + "0\r\n" + std::string(2 << 20, 'x'), "fails", false},
      {"endless header", "HTTP/1.1 200 OK\r\n" + std::string(2 << 20, 'x'), "fails", false},
      {"two lengths", "HTTP/1.1 200 OK\r\nContent-Length: 2\r\nContent-Length: 3\r\n\r\nok", "fails", false},
      {"more than fits", "HTTP/1.1 200 OK\r\nContent-Length: 4294967296\r\n\r\n", "fails", false},
      {"another protocol", "SSH-2.0-x\r\n", "fails", false},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    // The first connection could answer both requests. The second one is there for a client that
    // rightly gives up the first, and heard() tells afterwards which way it went.
    ScriptedServer server({{c.answer, kOk, kOpen}, {kOk, kOpen}});
    Client client;
    EXPECT_EQ(client.answer(server.url(), c.verb), c.expected) << client.logText();
    EXPECT_EQ(client.answer(server.url()), "200 ok") << client.logText();
    EXPECT_EQ(server.heard().size(), c.isReused ? 1u : 2u);
  }
}

TEST(HttpClient, EndOfTheConnectionEndsTheBody) {
  // Closing is a valid end only for a body with neither a length nor chunks. With four of nine
  // bytes, or without the final chunk of size 0, the answer is incomplete, and the call has to
  // fail instead of giving back half.
  const struct {
    std::string answer, expected;
  } cases[] = {
      {"HTTP/1.1 200 OK\r\n\r\nall of it", "200 all of it"},
      {"HTTP/1.0 404 No\r\n\r\npage", "404 page"},
      {"HTTP/1.1 200 OK\r\nContent-Length: 9\r\n\r\nhalf", "fails"},
      {"HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n4\r\nhalf\r\n", "fails"},
      {"HTTP/1.1 200 OK\r\nContent-Le", "fails"},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.answer);
    ScriptedServer server({{c.answer}});
    EXPECT_EQ(Client().answer(server.url()), c.expected);
  }
}

TEST(HttpClient, SizeLimitHoldsForEveryBody) {
  const std::string ten(10, 'x');
  // The same ten bytes in four ways: with a length, up to the end of the connection, in chunks,
  // and packed. Only the first states its size beforehand, so in the others the limit has to be
  // watched while reading.
  const std::vector<std::string> answers = {
      "HTTP/1.1 200 OK\r\nContent-Length: 10\r\n\r\n" + ten,
      "HTTP/1.1 200 OK\r\n\r\n" + ten,
      "HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n5\r\nxxxxx\r\n5\r\nxxxxx\r\n0\r\n\r\n",
      gzipped(ten),
  };
  for (const std::string& answer : answers) {
    SCOPED_TRACE(answer);
    ScriptedServer server({{answer}, {answer}});
    Client client;
    // The limit is inclusive, so ten bytes pass at 10 and fail at 9. The packed answer needs more
    // room at first, because the gzip header and trailer alone take 18 bytes and the packed bytes
    // count as well.
    client.http->put_MaxResponseSize(answer == answers[3] ? 100 : 10);
    EXPECT_EQ(client.answer(server.url()), "200 " + ten) << client.logText();
    client.http->put_MaxResponseSize(9);
    EXPECT_EQ(client.answer(server.url()), "fails");
  }
  // The stated length is far below the limit here, so only the unpacking can notice that the
  // 100,000 bytes are too many.
  ScriptedServer bomb({{gzipped(std::string(100000, 'x'))}});
  Client client;
  client.http->put_MaxResponseSize(10000);  // the packed bytes are fewer
  EXPECT_EQ(client.answer(bomb.url()), "fails");
  EXPECT_NE(client.logText().find("unpacked data are too large"), std::string::npos);

  // Without a limit, only what nobody packs in earnest is refused.
  constexpr size_t kLarge = 300000000;
  const std::string large = gzipped(std::string(kLarge, 'x'));
  ScriptedServer twice({{large}, {large}});
  // 0 sets no limit of the user's own, and the extreme ratio is refused. Naming a limit that large
  // allows the same answer; the 4 added below are for "200 " in front of the body.
  client.http->put_MaxResponseSize(0);
  EXPECT_EQ(client.answer(twice.url()), "fails");
  client.http->put_MaxResponseSize(kLarge);
  EXPECT_EQ(client.answer(twice.url()).size(), kLarge + 4);
}

// A server that closes a kept connection gets the request again, unless it may have carried it out.
TEST(HttpClient, RepeatsOnlyWhatDoesNoHarm) {
  for (const auto& [verb, tls] : {std::pair{"GET", false}, {"GET", true}, {"POST", false}, {"POST", true}}) {
    SCOPED_TRACE(verb);
    // Whether the server did the work before it closed cannot be known. A GET may be sent again
    // over a second connection, but a POST might then take effect twice, so it fails and no second
    // connection is opened.
    ScriptedServer server({{kOk, ""}, {kOk, kOpen}}, tls);  // the second request is read, and not answered
    Client client;
    EXPECT_EQ(client.answer(server.url("/1")), "200 ok");
    const bool isHarmless = std::string_view(verb) == "GET";
    EXPECT_EQ(client.answer(server.url("/2"), verb), isHarmless ? "200 ok" : "fails");
    EXPECT_EQ(server.heard().size(), isHarmless ? 2u : 1u);
  }
  ScriptedServer slow({{kOk, kOpen}, {kOk, kOpen}});  // a time-out is no lost connection
  Client client;
  EXPECT_EQ(client.answer(slow.url()), "200 ok");
  // The connection is still there and the server may be at work, so even a GET is not repeated.
  client.http->m_control.m_readTimeout = MaxWait::ms(100);
  EXPECT_EQ(client.answer(slow.url()), "fails");
  EXPECT_EQ(slow.heard().size(), 1u);
}

TEST(HttpClient, KeptConnections) {
  ScriptedServer a({{kOk, kOk, kOk, kOpen}}), b({{kOk, kOpen}, {kOk, kOk, kOpen}, {kOk, kOpen}}), c({{kOk, kOpen}});
  Client client;
  client.http->m_pool.setMaxConnections(2);
  // With room for two, the connection unused for longest makes way. When c comes, the pool holds b
  // and a, and a was used last, so b is closed. The next b opens its second connection and pushes
  // out c, and the last b uses it again. That makes one, two and one.
  for (ScriptedServer* server : {&a, &b, &a, &c, &a, &b, &b})  // b goes when c comes
    EXPECT_EQ(client.answer(server->url()), "200 ok");
  EXPECT_EQ(a.heard().size(), 1u);
  EXPECT_EQ(b.heard().size(), 2u);
  EXPECT_EQ(c.heard().size(), 1u);
  // Kept connections belong to the settings they were made with. After a change of the TLS pins
  // none may be used again, although this address has no TLS.
  client.http->put_TlsPinSet(XString("other settings"));
  EXPECT_EQ(client.answer(b.url()), "200 ok");
  EXPECT_EQ(b.heard().size(), 3u);
}

// What Http, Atom, Rss and Spider make of it.
TEST(HttpClient, TextRequests) {
  const std::string notFound = "HTTP/1.1 404 No\r\nContent-Type: text/html\r\nContent-Length: 4\r\n\r\npage";
  const std::string latin =
      "HTTP/1.1 200 OK\r\nContent-Type: text/plain; charset=iso-8859-1\r\nContent-Length: 70000\r\n\r\n";
  // The first body has 70,000 times one Latin-1 byte, each of which becomes two in UTF-8, hence
  // the 140,000 below.
  ScriptedServer server({{latin + std::string(70000, '\xE9'), kOk, notFound, kOpen}});
  Client client;
  _clsHttp& http = *client.http;
  http.m_urlVars.insertString("name", "a b&c");
  const std::string address = "http://joe:pw@127.0.0.1:" + std::to_string(server.port) + "/{$name}";
  XString text;
  // Blanks and line ends around the address are cut off. The variable is put in for {$name} and
  // escaped, so its "&" and its blank cannot change the meaning of the URL.
  EXPECT_TRUE(http.httpRequestStr("GET", XString((" " + address + "\n").c_str()), text, client.sp, client.log));
  EXPECT_EQ(text.getSizeUtf8(), 140000u);
  // A text this long is given only to the caller, while the short one below is also kept as the
  // last body.
  EXPECT_TRUE(http.m_lastResponseBody.isEmpty());
  EXPECT_TRUE(server.heard()[0][0].starts_with("GET /a%20b%26c HTTP/1.1\r\n")) << server.heard()[0][0];
  EXPECT_TRUE(http.m_control.m_login.isEmpty());  // it was for that request
  EXPECT_TRUE(http.httpRequestStr("GET", XString(server.url().c_str()), text, client.sp, client.log));
  EXPECT_TRUE(http.m_lastResponseBody.equalsUtf8("ok"));
  // For this call an error status is a failure, but the server's page is still handed over.
  EXPECT_FALSE(http.httpRequestStr("GET", XString(server.url().c_str()), text, client.sp, client.log));
  EXPECT_TRUE(text.equalsUtf8("page"));
}

// ---- redirects ----

namespace {
// The body "old" shows whether a test got the redirect itself or the answer behind it.
std::string redirect(const std::string& to, const char* status = "302 Found") {
  return std::string("HTTP/1.1 ") + status + "\r\nLocation: " + to + "\r\nContent-Length: 3\r\n\r\nold";
}
}  // namespace

TEST(HttpClient, StrangersGetNoLogin) {
  // One connection for each way to log in; n below counts them, as this server lives through the
  // whole loop.
  ScriptedServer stranger({{kOk}, {kOk}, {kOk}, {kOk}});
  const std::string away = "http://127.0.0.1:" + std::to_string(stranger.port) + "/x";  // another port is enough
  // The script's ways to log in, and what the first server gets to see of them.
  const struct {
    const char* shown;
    void (*setUp)(_clsHttp& http);
  } logins[] = {
      {"Basic am9lOnB3",
       [](_clsHttp& http) {
         http.put_Login(XString("joe"));
         http.put_Password(XString("pw"));
         http.m_control.m_authMethod.setFromUtf8("basic");
       }},
      {"Bearer tok", [](_clsHttp& http) { http.put_AuthToken(XString("tok")); }},
      {"Own value", [](_clsHttp& http) { http.setRequestHeader("Authorization", "Own value"); }},
      {"sid=1", [](_clsHttp& http) { http.setRequestHeader("Cookie", "sid=1"); }},
  };
  size_t n = 0;
  for (const auto& login : logins) {
    SCOPED_TRACE(login.shown);
    // The first redirect stays on the server and has to keep the login. The second leads to
    // another port and has to drop it. Both connections close after their answer, so each request
    // is found at its own index.
    ScriptedServer home({{redirect("/same")}, {redirect(away)}});
    Client client;
    login.setUp(*client.http);
    EXPECT_EQ(client.answer(home.url()), "200 ok") << client.logText();
    EXPECT_NE(home.heard().at(0).at(0).find(login.shown), std::string::npos);
    EXPECT_NE(home.heard().at(1).at(0).find(login.shown), std::string::npos);
    const std::string theirs = stranger.heard().at(n++).at(0);
    EXPECT_EQ(theirs.find("Authorization"), std::string::npos) << theirs;
    EXPECT_EQ(theirs.find("Cookie"), std::string::npos) << theirs;
    // The Host field has to be made anew for each target and not carried over from the first
    // request.
    EXPECT_NE(theirs.find("Host: 127.0.0.1:" + std::to_string(stranger.port) + "\r\n"), std::string::npos);
    StringBuffer url;
    client.result.getFinalRedirectUrl(url);
    EXPECT_EQ(url.view(), away);

    // This server is just as new to the client, but the caller names it directly, so it gets the
    // login. It also shows that the redirect removed the login only from its own request and not
    // from the settings.
    ScriptedServer again({{kOk}});
    EXPECT_EQ(client.answer(again.url()), "200 ok");  // the settings stay
    EXPECT_NE(again.heard().at(0).at(0).find(login.shown), std::string::npos);
  }
}

// A login in a URL is for its server and that call, also when it comes from a redirect.
TEST(HttpClient, LoginsInUrls) {
  ScriptedServer other({{kOk}, {kOk}});
  const auto with = [](const ScriptedServer& server, const char* login) {
    return "http://" + std::string(login) + "@127.0.0.1:" + std::to_string(server.port) + "/";
  };
  // The first call uses connections 0 and 1 here and ends at the other server without a login. The
  // second uses connection 2 and is sent on with ann's login in the address. The third uses
  // connection 3 with no login in its URL, so the one from the settings applies again.
  ScriptedServer home({{redirect("/same")}, {redirect(other.url())}, {redirect(with(other, "ann:x"))}, {kOk}});
  Client client;
  client.http->put_Login(XString("own"));
  client.http->put_Password(XString("pw"));
  client.http->m_control.m_authMethod.setFromUtf8("basic");
  // "%40" has to be decoded before it is used, because a plain "@" would end the login in a URL.
  EXPECT_EQ(client.answer(with(home, "joe:p%40+s")), "200 ok") << client.logText();
  EXPECT_EQ(client.answer(with(home, "joe:p%40+s")), "200 ok") << client.logText();
  EXPECT_EQ(client.answer(home.url()), "200 ok") << client.logText();
  // Gives what stands behind "Basic " up to the end of the line, or nothing if the request had no
  // such login.
  const auto loginAt = [](ScriptedServer& server, size_t n) {
    const std::string heard = server.heard().at(n).at(0);
    const size_t at = heard.find("Basic ");
    return at == heard.npos ? "" : heard.substr(at + 6, heard.find('\r', at) - at - 6);
  };
  const std::string joe = "am9lOnBAK3M=", ann = "YW5uOng=", own = "b3duOnB3";
  EXPECT_EQ(loginAt(home, 0) + loginAt(home, 1) + loginAt(home, 2) + loginAt(home, 3), joe + joe + joe + own);
  EXPECT_EQ(loginAt(other, 0) + "," + loginAt(other, 1), "," + ann);
}

TEST(HttpClient, VerbsAndBodiesBehindRedirects) {
  // The chosen redirect verb applies to 302 alone, and without one the POST stays a POST. 303
  // becomes a GET without any choice, while 301, 307 and 308 keep verb and body despite the GET.
  // Where the verb changes to GET, the body is left out too.
  const struct {
    const char *status, *redirectVerb, *expected;
  } cases[] = {
      {"301 Moved", "GET", "POST /to?b=2 HTTP/1.1 a=1"},     {"302 Found", "GET", "GET /to?b=2 HTTP/1.1 "},
      {"302 Found", "", "POST /to?b=2 HTTP/1.1 a=1"},        {"303 See Other", "", "GET /to?b=2 HTTP/1.1 "},
      {"307 Temporary", "GET", "POST /to?b=2 HTTP/1.1 a=1"}, {"308 Permanent", "GET", "POST /to?b=2 HTTP/1.1 a=1"},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.status);
    // The target is relative, so it is resolved against /from and becomes /to.
    ScriptedServer server({{redirect("to?b=2#token=x&c=3", c.status)}, {kOk}});  // a fragment stays here
    Client client;
    client.http->m_control.m_redirectVerb.setFromUtf8(c.redirectVerb);
    _qxHttpRequest request;
    request.setVerb("POST");
    request.setPath("/from");
    request.m_contentType = "application/x-www-form-urlencoded";
    request.addParam("a", "1");
    EXPECT_TRUE(client.send(server, request)) << client.logText();
    EXPECT_EQ(client.body.view(), "ok");
    const std::string heard = server.heard().at(1).at(0);
    // Puts the request line and the body together, leaving out the fields between them; 4 is the
    // length of the blank line that ends the header.
    EXPECT_EQ(heard.substr(0, heard.find('\r')) + " " + heard.substr(heard.find("\r\n\r\n") + 4), c.expected);
  }
}

TEST(HttpClient, RedirectsEnd) {
  // The first request and 16 followed redirects make 17 connections. The last redirect is then
  // handed over as the answer instead of an error.
  ScriptedServer circle(std::vector<ScriptedServer::Answers>(17, {redirect("/")}));
  Client client;
  EXPECT_EQ(client.answer(circle.url()), "302 old");
  EXPECT_EQ(circle.heard().size(), 17u);
  EXPECT_TRUE(client.result.wasRedirected());
  ScriptedServer server({{redirect("/x")}});
  client.http->put_FollowRedirects(false);
  EXPECT_EQ(client.answer(server.url()), "302 old");
}

TEST(HttpClient, NoLoginInTheClearAfterTls) {
  ScriptedServer plain({{kOk}});
  // Both servers have the same host name, so the name alone gives no reason to drop the login. The
  // step from https to http does, as the login would cross the network unencrypted.
  ScriptedServer secure({{redirect(plain.url("/", "localhost"))}}, true);
  Client client;
  client.http->put_Login(XString("joe"));
  client.http->put_Password(XString("pw"));
  client.http->m_control.m_authMethod.setFromUtf8("basic");
  EXPECT_EQ(client.answer(secure.url("/", "localhost")), "200 ok") << client.logText();
  EXPECT_NE(secure.heard().at(0).at(0).find("Authorization"), std::string::npos);
  EXPECT_EQ(plain.heard().at(0).at(0).find("Authorization"), std::string::npos);
}

// ---- logins ----

// The Authorization fields that a server gets to see, one for each request, and the length of each body.
TEST(HttpClient, AnswersChallenges) {
  // The stated length of 0 lets the client use the same connection for its next try, as it must
  // for NTLM.
  const auto challenge = [](const std::string& fields) {
    return "HTTP/1.1 401 Unauthorized\r\n" + fields + "Content-Length: 0\r\n\r\n";
  };
  // The comma inside the quoted realm must not be taken for the end of a challenge. In the second
  // row the realm even begins with the name of another scheme.
  const std::string basic = "WWW-Authenticate: Basic realm=\"a, b\"\r\n",
                    digest = "WWW-Authenticate: Digest realm=\"r\", nonce=\"n\", qop=\"auth\"\r\n",
                    ntlm = "WWW-Authenticate: NTLM\r\n",
                    ntlmStep =
                        "WWW-Authenticate: NTLM TlRMTVNTUAACAAAADAAMADgAAAAzgoriASNFZ4mrze8AAAAAAAAAACQAJABEAAAABgBwF"
                        "wAAAA9TAGUAcgB2AGUAcgACAAwARABvAG0AYQBpAG4AAQAMAFMAZQByAHYAZQByAAAAAAA=\r\n";
  const struct {
    const char* name;
    std::vector<std::string> answers;
    // "/3" stands for a request without an Authorization field and with the three bytes "abc".
    // NTLM takes two more requests: the first goes without the body, as it will be refused anyway,
    // and the second brings it along.
    std::vector<const char*> expected;  // the start of each field, and the length of the body behind "/"
  } cases[] = {
      {"digest, whatever else there is", {challenge(basic + ntlm + digest), kOk}, {"/3", "Digest username=\"joe\"/3"}},
      {"several schemes in one field",
       {challenge("WWW-Authenticate: Basic realm=\"Digest x\", Digest realm=\"r\", nonce=\"n\", NTLM\r\n"), kOk},
       {"/3", "Digest username=\"joe\"/3"}},
      {"digest refused", {challenge(digest), challenge(digest)}, {"/3", "Digest/3"}},
      {"no password in the clear", {challenge(basic)}, {"/3"}},
      {"ntlm", {challenge(ntlm), challenge(ntlmStep), kOk}, {"/3", "NTLM TlRMTVNTUAAB/0", "NTLM TlRMTVNTUAAD/3"}},
      {"ntlm refused",
       {challenge(ntlm), challenge(ntlmStep), challenge(ntlm)},
       {"/3", "NTLM TlRMTVNTUAAB/0", "NTLM TlRMTVNTUAAD/3"}},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    std::vector<std::string> answers = c.answers;
    answers.push_back(kOpen);
    // All answers are on one connection, so a client that opened another for a later step would
    // find no answer there.
    ScriptedServer server({answers});
    Client client;
    client.http->put_Login(XString("joe"));
    client.http->put_Password(XString("pw"));
    _qxHttpRequest request;
    request.setVerb("POST");
    DataBuffer body;
    body.appendStr("abc");
    request.m_data.setBody(body);
    // A refused login is still a completed exchange: the call succeeds with status 401. After one
    // refused try with Digest or NTLM there is no further one, and a server that offers only Basic
    // gets no password unless that method was chosen.
    EXPECT_TRUE(client.send(server, request)) << client.logText();
    EXPECT_EQ(client.result.m_responseHeader.getStatusCode(), c.answers.back() == kOk ? 200 : 401);
    const ScriptedServer::Answers heard = server.heard().at(0);
    ASSERT_EQ(heard.size(), c.expected.size()) << client.logText();
    for (size_t i = 0; i < heard.size(); ++i) {
      // The length stands behind the last slash.
      const std::string_view expected = c.expected[i], start = expected.substr(0, expected.rfind('/'));
      EXPECT_EQ(heard[i].find("\r\nAuthorization: " + std::string(start)) != std::string::npos, !start.empty());
      EXPECT_EQ(heard[i].find("\r\nAuthorization: ") != std::string::npos, !start.empty()) << heard[i];
      EXPECT_TRUE(heard[i].ends_with(expected.ends_with("3") ? "\r\n\r\nabc" : "\r\n\r\n")) << heard[i];
    }
  }
}

// A connection that is logged in serves nobody else.
TEST(HttpClient, LoginsOfConnections) {
  const std::string ntlm = "HTTP/1.1 401 No\r\nWWW-Authenticate: NTLM\r\nContent-Length: 0\r\n\r\n",
                    step =
                        "HTTP/1.1 401 No\r\nWWW-Authenticate: NTLM "
                        "TlRMTVNTUAACAAAADAAMADgAAAAzgoriASNFZ4mrze8AAAAAAAAAACQAJABEAAAABgBwFwAAAA9TAGUAcgB2AGUAcg"
                        "ACAAwARABvAG0AYQBpAG4AAQAMAFMAZQByAHYAZQByAAAAAAA=\r\nContent-Length: 0\r\n\r\n";
  // Three answers go to the login and the fourth to the next request, which needs no new one,
  // because NTLM logs in the connection and not the request.
  ScriptedServer server({{ntlm, step, kOk, kOk, kOpen}, {kOk, kOpen}});
  Client client;
  client.http->put_Login(XString("joe"));
  client.http->put_Password(XString("pw"));
  EXPECT_EQ(client.answer(server.url()), "200 ok");
  EXPECT_EQ(client.answer(server.url()), "200 ok");
  EXPECT_EQ(server.heard().size(), 1u);
  // With another user the kept connection must not be used, since the server would still take its
  // requests for joe's.
  client.http->put_Login(XString("ann"));
  EXPECT_EQ(client.answer(server.url()), "200 ok");
  EXPECT_EQ(server.heard().size(), 2u);
  // Nor one that was refused.
  ScriptedServer refusing({{ntlm, step, ntlm, kOpen}, {kOk, kOpen}});
  EXPECT_EQ(client.answer(refusing.url()), "401 ");
  EXPECT_EQ(client.answer(refusing.url()), "200 ok");
}

TEST(HttpClient, LogsInToProxies) {
  const std::string refusal = "HTTP/1.1 407 No\r\nProxy-Authenticate: Basic realm=\"x\"\r\nContent-Length: 0\r\n\r\n";
  // The first request goes without a login, is refused and then repeated over the second
  // connection with it. From then on the client sends the login unasked. The last refusal comes
  // although it was sent, so it is handed over instead of tried again.
  ScriptedServer proxy({{refusal}, {kOk, kOk, refusal}});
  Client client;
  client.http->put_ProxyDomain(XString("127.0.0.1"));
  client.http->put_ProxyPort(int32_t(proxy.port));
  client.http->put_ProxyLogin(XString("joe"));
  client.http->put_ProxyPassword(XString("pw"));
  for (const char* expected : {"200 ok", "200 ok", "407 "})
    EXPECT_EQ(client.answer("http://some.test/x"), expected) << client.logText();
  const auto heard = proxy.heard();
  EXPECT_EQ(heard.at(0).at(0).find("Proxy-Authorization"), std::string::npos);
  for (const std::string& request : heard.at(1)) {
    // A proxy gets the whole URL in the request line, while Host names the target and not the
    // proxy.
    EXPECT_TRUE(request.starts_with("GET http://some.test/x HTTP/1.1\r\nHost: some.test\r\n")) << request;
    EXPECT_NE(request.find("Proxy-Authorization: Basic am9lOnB3\r\n"), std::string::npos);
  }
}

// ---- the cache ----

TEST(HttpClient, Cache) {
  const std::string folder = testing::TempDir() + "tolvane_http_cache";
  // The folder has a fixed name, so remains of an interrupted run have to go first; a page left in
  // there would make a first request look cached.
  std::filesystem::remove_all(folder);
  std::filesystem::create_directory(folder);
  const auto answer = [](const std::string& fields) { return "HTTP/1.1 200 OK\r\n" + fields + kOk.substr(17); };
  // This answer has no body, so the client has to take it from the cache. It also brings a new
  // lifetime, which the third call relies on.
  const std::string past = "Thu, 21 Mar 2019 10:15:00 GMT",
                    isSame = "HTTP/1.1 304 Not Modified\r\nCache-Control: max-age=60\r\n\r\n";
  // max-age goes before an Expires date that is already past, and a page that says nothing about
  // its age is kept. One no-store is enough, even among several fields. A page out of date can be
  // asked about only if it had an ETag or a Last-Modified date; without them, or with a cookie in
  // the answer, it is fetched anew.
  const struct {
    std::string fields;
    const char* asks;  // the second time; null: not at all, "": as if for the first time
  } cases[] = {
      {"Cache-Control: private, max-age=60\r\n", nullptr},
      {"Cache-Control: max-age=60\r\nExpires: " + past + "\r\n", nullptr},
      {"Content-Type: text/plain\r\n", nullptr},
      {"Cache-Control: private, No-Store, must-revalidate\r\n", ""},
      {"Cache-Control: max-age=60\r\nCache-Control: no-store\r\n", ""},
      {"Pragma: no-cache\r\n", ""},
      {"Expires: -1\r\n", ""},
      {"Expires: " + past + "\r\nETag: \"v1\"\r\n", "If-None-Match: \"v1\"\r\n"},
      {"Expires: Fri, 22 Mar 2019 10:15:00 GMT\r\nLast-Modified: " + past + "\r\n",
       "If-Modified-Since: Thu, 21 Mar 2019 10:15:00 GMT\r\n"},
      {"Set-Cookie: a=1\r\n", ""},
  };
  int n = 0;
  for (const auto& c : cases) {
    SCOPED_TRACE(c.fields);
    const bool isConditional = c.asks && *c.asks;
    ScriptedServer server({{answer(c.fields), isConditional ? isSame : kOk, kOpen}});
    Client client;
    client.http->AddCacheRoot(XString(folder.c_str()));
    client.http->m_control.m_cookieDir.setFromUtf8("memory");
    const std::string url = server.url("/" + std::to_string(++n));
    EXPECT_EQ(client.answer(url), "200 ok") << client.logText();
    EXPECT_FALSE(client.result.isFromCache());
    EXPECT_EQ(client.answer(url), "200 ok") << client.logText();
    // From the cache comes what was not asked for at all, and also what the server has confirmed
    // with 304. The status is 200 in either case.
    EXPECT_EQ(client.result.isFromCache(), !c.asks || isConditional);
    if (isConditional) {  // then the server has said how long it holds
      EXPECT_EQ(client.answer(url), "200 ok") << client.logText();
    }
    const auto heard = server.heard().at(0);
    // In the conditional cases a third call was made, and it must not have reached the server.
    ASSERT_EQ(heard.size(), c.asks ? 2u : 1u);
    const std::string second = c.asks ? heard[1] : "";
    EXPECT_EQ(second.find("If-") != std::string::npos, isConditional);
    EXPECT_NE(second.find(c.asks ? c.asks : ""), std::string::npos) << second;
  }
  std::filesystem::remove_all(folder);
}

// ---- downloads ----

namespace {
// Here folder has to stay in front of path, which is built from it. It is also destroyed last,
// after the client.
struct Download {
  const TempDir folder;
  std::string path = folder.path + "/download";
  Client client;
  DataBuffer errorPage;

  // The stream is temporary, so the text is written and the file closed before the download
  // begins.
  void put(const std::string& text) { std::ofstream(path) << text; }
  // What the file holds afterwards, behind "fails " if the call did.
  std::string run(const ScriptedServer& server, HttpClient::FileMode mode) {
    UrlObject url;
    HttpClient http(*client.http, client.result, client.sp, client.log);
    const bool ok = url.loadUrl(server.url(), client.log) && http.httpDownload(url, XString(path.c_str()), mode, errorPage);
    std::stringstream text;
    text << std::ifstream(path).rdbuf();
    // Opens the file again to tell a missing one from an empty one, as both leave the text empty.
    return (ok ? "" : "fails ") + (std::ifstream(path) ? text.str() : "(no file)");
  }
};
}  // namespace

TEST(HttpClient, Downloads) {
  using Mode = HttpClient::FileMode;
  const std::string notFound = "HTTP/1.1 404 Not Found\r\nContent-Length: 4\r\n\r\npage";
  // The range is written as first-last/total: "5-6/7" holds the last two of seven bytes.
  const auto part = [](const char* range, const char* bytes) {
    return "HTTP/1.1 206 Partial Content\r\nContent-Range: bytes " + std::string(range) +
           "\r\nContent-Length: " + std::to_string(strlen(bytes)) + "\r\n\r\n" + bytes;
  };
  // A part is appended only if it begins right behind the five bytes present; "4-6/7" leaves the
  // file alone. If it ends too early, its bytes are kept but the call fails. With 416 the stated
  // total decides: 3 is less than 5, so the file has changed and is fetched anew, while without a
  // total it counts as complete. An error page does not go into the file, and the call succeeds
  // even so.
  const struct {
    const char* name;
    Mode mode;
    const char* before;  // null: no file
    std::string answer, after;
  } cases[] = {
      {"new", Mode::Replace, nullptr, kOk, "ok"},
      {"replaced", Mode::Replace, "12345", kOk, "ok"},
      {"appended", Mode::Append, "12345", kOk, "12345ok"},
      {"error page", Mode::Replace, nullptr, notFound, "(no file)"},
      {"error page for an old file", Mode::Replace, "12345", notFound, "12345"},
      {"broken off", Mode::Replace, "12345", "HTTP/1.1 200 OK\r\nContent-Length: 9\r\n\r\nhalf", "fails half"},
      {"packed", Mode::Append, "12345", gzipped("unpacked"), "12345unpacked"},
      {"resumed", Mode::Resume, "12345", part("5-6/7", "67"), "1234567"},
      {"resumed without a file", Mode::Resume, nullptr, kOk, "ok"},
      {"server sends all", Mode::Resume, "12345", kOk, "ok"},
      {"another part", Mode::Resume, "12345", part("4-6/7", "567"), "fails 12345"},
      {"another form", Mode::Resume, "12345",
       "HTTP/1.1 206 Partial Content\r\nContent-Encoding: x-gzip\r\nContent-Range: bytes 5-6/7\r\nContent-Length: "
       "2\r\n\r\n67",
       "ok"},  // begun anew
      {"less than the rest", Mode::Resume, "12345", part("5-5/7", "6"), "fails 123456"},
      {"shorter now", Mode::Resume, "12345", "HTTP/1.1 416 No\r\nContent-Range: bytes */3\r\nContent-Length: 0\r\n\r\n",
       "ok"},
      {"nothing left", Mode::Resume, "12345", "HTTP/1.1 416 No\r\nContent-Length: 0\r\n\r\n", "12345"},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    // The second connection serves the rows where the client has to begin anew.
    ScriptedServer server({{c.answer}, {kOk}});
    Download download;
    if (c.before) download.put(c.before);
    EXPECT_EQ(download.run(server, c.mode), c.after) << download.client.logText();
    const std::string heard = server.heard().at(0).at(0);
    const bool asksForRest = c.mode == Mode::Resume && c.before;
    // The offset is the size of the old file. It counts unpacked bytes, so the client has to ask
    // for an unpacked answer too, or the rest would not fit on.
    EXPECT_EQ(heard.find("Range: bytes=5-\r\n") != heard.npos, asksForRest);
    EXPECT_EQ(heard.find("Accept-Encoding: identity\r\n") != heard.npos, asksForRest);
  }

  // An old file is no beginning of the new one.
  Download download;
  download.put("old content");
  ScriptedServer server({{notFound}, {kOk}});
  EXPECT_EQ(download.run(server, Mode::Replace), "old content");
  EXPECT_EQ(download.run(server, Mode::Resume), "ok");
}

// ---- progress ----

namespace {
struct Listener : ProgressEvent {
  std::vector<uint32_t> percents;
  std::string events;
  std::string abortAt;  // the name of an information

  void PercentDone(uint32_t percent, bool&) override { percents.push_back(percent); }
  // Asks for the abort by way of requestAbort(), while HttpRedirect() below uses its own flag, so
  // both ways are covered.
  void ProgressInfo(const char* name, const char*) override {
    if (name == abortAt) requestAbort();
  }
  void HttpBeginSend() override { events += "send "; }
  void HttpEndSend(bool sent) override { events += sent ? "sent " : "unsent "; }
  void HttpBeginReceive() override { events += "receive "; }
  void HttpEndReceive(bool received) override { events += received ? "received " : "unreceived "; }
  void HttpChunkedResponse() override { events += "chunks "; }
  void HttpRedirect(const char* from, const char* to, bool& abort) override {
    // Notes the last two characters of the old address and the last one of the new: from "/a" to
    // "/b" gives "/ab". Addresses shorter than that would be read out of bounds.
    events += std::string(from + strlen(from) - 2) + to[strlen(to) - 1] + " ";
    abort = abortAt == "redirect";
  }
};
}  // namespace

TEST(HttpClient, TellsProgress) {
  const std::string large = "HTTP/1.1 200 OK\r\nContent-Length: 1000000\r\n\r\n" + std::string(1000000, 'x');
  // Asks for at least three reports, so that a single jump to the end does not pass.
  const auto isRising = [](const std::vector<uint32_t>& percents) {
    return percents.size() > 2 && std::ranges::is_sorted(percents) && percents.back() <= 100;
  };
  {
    ScriptedServer server({{redirect("/b")}, {large}});
    Listener listener;
    ProgressMonitor monitor(&listener, 10, 100, 0);
    Client client;
    client.sp.m_monitor = &monitor;
    EXPECT_TRUE(client.get(server.url("/a"))) << client.logText();
    EXPECT_EQ(listener.events, "send sent receive received /ab send sent receive received ");
    // The listener has heard both exchanges, so the percentage must not fall back when the second
    // one starts.
    EXPECT_TRUE(isRising(listener.percents)) << testing::PrintToString(listener.percents);
  }
  {
    ScriptedServer server({{kOk}});
    Listener listener;
    ProgressMonitor monitor(&listener, 10, 100, 0);
    Client client;
    client.sp.m_monitor = &monitor;
    // The answer has only two bytes. With this switched off, the percentages have to follow the
    // million bytes that are sent.
    client.http->m_control.m_progressOnResponse = false;
    _qxHttpRequest request;
    request.setVerb("PUT");
    DataBuffer body;
    body.appendCharN('x', 1000000);
    request.m_data.setBody(body);
    EXPECT_TRUE(client.send(server, request)) << client.logText();
    EXPECT_TRUE(isRising(listener.percents)) << testing::PrintToString(listener.percents);
  }
  // The abort comes before the request is sent, after the header of an answer, or before a
  // redirect is followed. Each time the call has to fail as a whole and not hand over what has
  // come so far.
  for (const char* moment : {"HttpRequestBegin", "ResponseHeader", "redirect"}) {
    SCOPED_TRACE(moment);
    ScriptedServer server({{redirect("/b")}, {large}});
    Listener listener;
    listener.abortAt = moment;
    ProgressMonitor monitor(&listener, 10, 100, 0);
    Client client;
    client.sp.m_monitor = &monitor;
    EXPECT_EQ(client.answer(server.url()), "fails");
  }
}
