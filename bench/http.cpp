// HTTP beside libcurl, both against one small server of this program's own, over kept connections.
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <signal.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstring>
#include <string>

#include "bench.h"
#include "core/call/io_params.h"
#include "core/log/logger.h"
#include "http/client/cls_http_base.h"
#include "http/client/http_client.h"
#include "http/message/http_request_model.h"

using namespace tolvane;

namespace {

// Compares this library's HTTP client with libcurl on a small GET, a large GET and a large PUT.
// startServer() forks a process that accepts on a loopback port, and that one forks again for each
// connection, where serveOne() answers until the client closes. The path of a GET says how many
// bytes come back, so client and server need to agree on nothing else. main() runs the pairs in
// the parent, then ends the server and waits for it.
constexpr size_t kBig = 512u << 20;

// Answers GET /N with N bytes, and takes what a PUT brings. One process a connection.
void serveOne(int socket) {
  static char block[1 << 18];
  std::string head;
  for (;;) {
    size_t end;
    // One recv may bring part of a header or some of the body with it, so bytes are gathered until
    // the blank line shows.
    while ((end = head.find("\r\n\r\n")) == head.npos) {
      const ssize_t n = recv(socket, block, sizeof block, 0);
      // Zero means that the client has closed. _exit skips the exit handlers and the stdio buffers
      // that were inherited from the parent.
      if (n <= 0) _exit(0);
      head.append(block, size_t(n));
    }
    // Skips the five characters of "GET /", and the number ends at the next space: "GET /1300
    // HTTP/1.1" gives 1300. For a PUT the answer has no body.
    size_t size = head.starts_with("GET") ? strtoul(head.c_str() + 5, nullptr, 10) : 0;
    if (head.starts_with("PUT")) {
      // Part of the body may already be in head. With a length of 1000, the blank line at 200 and
      // 504 bytes in head, 504 - 200 - 4 = 300 have come and 700 remain.
      size_t rest = strtoul(head.c_str() + head.find("Content-Length: ") + 16, nullptr, 10) - (head.size() - end - 4);
      for (ssize_t n; rest > 0; rest -= size_t(n))
        if ((n = recv(socket, block, sizeof block, 0)) <= 0) _exit(0);
    }
    head.clear();
    std::string answer =
        "HTTP/1.1 200 OK\r\nServer: bench\r\nDate: Thu, 21 Mar 2019 10:15:00 GMT\r\nContent-Type: "
        "text/plain\r\nContent-Length: " +
        std::to_string(size) + "\r\nConnection: keep-alive\r\n\r\n";
    // The header and up to 4096 bytes go out in one send, so an answer of 1300 bytes is complete
    // with it and the loop below doesn't run.
    const size_t first = std::min<size_t>(size, 4096);
    answer.append(first, 'x');
    send(socket, answer.data(), answer.size(), 0);
    for (size -= first; size > 0;) {
      const ssize_t n = send(socket, block, std::min(size, sizeof block), 0);
      if (n <= 0) _exit(0);
      // send may take less than it was offered, so only what it took is counted.
      size -= size_t(n);
    }
  }
}

int startServer(pid_t& server) {
  const int listener = socket(AF_INET, SOCK_STREAM, 0);
  sockaddr_in address{};
  address.sin_family = AF_INET;
  address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  socklen_t size = sizeof address;
  // The port is still 0 here, so the system picks a free one, and getsockname reads it back.
  bind(listener, reinterpret_cast<sockaddr*>(&address), size);
  listen(listener, 5);
  getsockname(listener, reinterpret_cast<sockaddr*>(&address), &size);
  // Listening starts before the fork, so the parent can connect at once, even if the child hasn't
  // reached accept yet.
  server = fork();
  if (server != 0) return ntohs(address.sin_port);
  // Set in the server only: its finished children vanish without a wait, while the parent can
  // still wait for the server.
  signal(SIGCHLD, SIG_IGN);
  for (;;) {
    const int client = accept(listener, nullptr, nullptr);
    const int on = 1;
    setsockopt(client, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
    if (fork() == 0) serveOne(client);
    // The child has its own copy. If this one stayed open, the connection would not close when the
    // child ends.
    close(client);
  }
}

// libcurl, by the numbers of its options.
struct Curl {
  void* handle = bench::peer<void*()>("libcurl.so.4", "curl_easy_init")();
  // Variadic like the real function, so numbers must be passed as long, hence the 1L.
  int (*setopt)(void*, int, ...) = bench::peer<int(void*, int, ...)>("libcurl.so.4", "curl_easy_setopt");
  int (*perform)(void*) = bench::peer<int(void*)>("libcurl.so.4", "curl_easy_perform");
  std::string out;
  size_t left = 0;

  static size_t write(char* bytes, size_t size, size_t n, void* to) {
    static_cast<Curl*>(to)->out.append(bytes, size * n);
    // Any other count than the one offered makes libcurl stop the transfer with an error.
    return size * n;
  }
  static size_t read(char* bytes, size_t size, size_t n, void* from) {
    size_t& left = static_cast<Curl*>(from)->left;
    const size_t some = std::min(left, size * n);
    memset(bytes, 'x', some);
    left -= some;
    // Once left is used up this returns 0, which tells libcurl that the upload is complete.
    return some;
  }
  void get(const std::string& url) {
    out.clear();
    setopt(handle, 10002, url.c_str());
    setopt(handle, 20011, write);
    setopt(handle, 10001, this);
    if (perform(handle) != 0) abort();
  }
  void put(const std::string& url, size_t size) {
    left = size;
    setopt(handle, 46, 1L);
    setopt(handle, 20012, read);
    setopt(handle, 10009, this);
    setopt(handle, 30115, long(size));
    setopt(handle, 280, 2097152L);  // its largest upload buffer
    get(url);
    setopt(handle, 80, 1L);
  }
};

}  // namespace

int main() {
  pid_t server;
  const int port = startServer(server);
  const std::string root = "http://127.0.0.1:" + std::to_string(port) + "/";
  {
    // This block closes before the kill below, so the client objects go while the server still
    // runs.
    const Ref<_clsHttp> http = Ref<_clsHttp>::adopt(new _clsHttp);
    _qxLogger log;
    SocketParams sp;
    Curl curl;

    const std::string small = root + "1300", big = root + std::to_string(kBig);
    const XString smallUrl(small.c_str());
    XString text;
    bench::compare(
        "GET of 1.3 KB / libcurl", 0,
        [&] {
          log.beginMethod("QuickGetStr");
          if (!http->httpRequestStr("GET", smallUrl, text, sp, log)) abort();
        },
        [&] { curl.get(small); });
    DataBuffer body;
    bench::compare(
        "512 MB into memory / libcurl", double(kBig),
        [&] {
          UrlObject url;
          HttpClient client(*http, http->m_lastResult, sp, log);
          if (!url.loadUrl(big, log) || !client.quickRequest("GET", url, body)) abort();
        },
        [&] { curl.get(big); }, 5);
    // Hides the process id of the same name until the block ends; the kill below means the id
    // again.
    UrlObject server;
    if (!server.loadUrl(root, log)) abort();
    _qxHttpRequest request;
    request.setVerb("PUT");
    body.clear();
    body.appendCharN('x', kBig);
    request.m_data.setBody(body);
    bench::compare(
        "PUT of 512 MB / libcurl", double(kBig),
        [&] {
          HttpClient client(*http, http->m_lastResult, sp, log);
          if (!client.synchronousRequest(server, request, body)) abort();
        },
        [&] { curl.put(root, kBig); }, 5);
  }
  kill(server, SIGTERM);
  waitpid(server, nullptr, 0);
}
