#include "http/client/http_client.h"

#include "core/call/io_params.h"
#include "core/log/logger.h"
#include "http/client/cls_http_base.h"
#include "http/scripted_server.h"

using namespace tolvane;

namespace {

struct Client {
  Ref<_clsHttp> http = Ref<_clsHttp>::adopt(new _clsHttp);
  HttpResult result;
  SocketParams sp;
  _qxLogger log;
  DataBuffer body;

  Client() { log.beginMethod("Test"); }
  bool get(const std::string& address, const char* verb = "GET") {
    UrlObject url;
    HttpClient client(*http, result, sp, log);
    return client.loadUrl(address, url) && client.quickRequest(verb, url, body);
  }
  // What came: status and body, or "fails".
  std::string answer(const std::string& address, const char* verb = "GET") {
    if (!get(address, verb)) return "fails";
    return std::to_string(result.m_responseHeader.getStatusCode()) + " " + std::string(body.view());
  }
  std::string logText() {
    StringBuffer out;
    log.getText(out);
    return out.getString();
  }
};

constexpr const char* kOpen = ScriptedServer::kOpen;
const std::string kOk = "HTTP/1.1 200 OK\r\nContent-Length: 2\r\n\r\nok";

}  // namespace

TEST(HttpClient, KeepsConnections) {
  ScriptedServer server({{kOk, kOk, kOk, kOpen}});
  Client client;
  for (int i = 0; i < 3; ++i) EXPECT_EQ(client.answer(server.url()), "200 ok") << client.logText();
  EXPECT_EQ(server.heard().size(), 1u);
}
