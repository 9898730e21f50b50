// Plays an HTTP server: one list of answers for each connection, sent as they are, one after each request.
#pragma once
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "core/string/text_view.h"
#include "net/secure.h"
#include "platform/socket_api.h"

// The constructor binds the port and starts a thread that serves the connections strictly one
// after another, in the order of the list. Clients connect through url(), and heard() may be
// called from the test's thread at any time.
class ScriptedServer {
 public:
  // After its last answer a connection is closed, unless the list ends with kOpen.
  static constexpr const char* kOpen = "(open)";
  using Answers = std::vector<std::string>;

  // Binding comes before the thread starts, so clients can use the port as soon as the constructor
  // returns.
  explicit ScriptedServer(std::vector<Answers> connections, bool tls = false)
      : m_tls(tls), m_connections(std::move(connections)) {
    Call call;
    if (tls) m_listener->initTlsServer(serverChain());
    m_settings->m_clientIpAddress.setString("127.0.0.1");
    EXPECT_TRUE(m_listener->bindAndListen(*m_settings, port, 20, call.sp, call.log)) << call.text();
    m_thread = std::jthread([this] { play(); });
  }
  // Wakes a call that still waits for a client or a request. Without it the join of m_thread could
  // last for hours.
  ~ScriptedServer() { m_end.ring(); }

  std::string url(const std::string& path = "/", const char* host = "127.0.0.1") const {
    return (m_tls ? "https://" : "http://") + std::string(host) + ":" + std::to_string(port) + path;
  }
  // The requests that came, by connection.
  std::vector<Answers> heard() {
    const std::lock_guard guard(m_lock);
    return m_heard;
  }

  uint32_t port = 0;

 private:
  void play() {
    // Holds a reference to every client left open, so these connections last until the script
    // ends.
    std::vector<tolvane::Ref<tolvane::Socket2>> open;
    for (const Answers& answers : m_connections) {
      Call call;
      call.sp.m_wakeUp = &m_end;
      const auto client =
          m_listener->acceptNextConnectionHB(m_tls, *m_settings, true, tolvane::MaxWait::hours(), call.sp, call.log);
      if (!client) return;
      {
        // Added before any request arrives, so the index in heard() is that of the connection,
        // even if it stays silent.
        const std::lock_guard guard(m_lock);
        m_heard.emplace_back();
      }
      for (const std::string& answer : answers) {
        if (answer == kOpen) {
          open.push_back(client);
          break;
        }
        tolvane::StringBuffer request;
        if (!hearUntil("\r\n\r\n", *client, request, tolvane::MaxWait::hours(), call.sp, call.log)) break;
        tolvane::DataBuffer body;
        // 16 is the length of "Content-Length: " with its blank, so atoi starts at the first digit
        // and stops at the line end.
        if (const size_t length = tolvane::findNoCase(request.view(), "Content-Length: "); length != std::string::npos)
          client->readNBytesDb(uint32_t(atoi(request.getString() + length + 16)), body, 4096, tolvane::MaxWait::hours(),
                               call.sp, call.log);
        {
          // Recorded before the answer goes out, so a client that has its answer finds its request
          // in heard(). The lock is not held during network calls.
          const std::lock_guard guard(m_lock);
          m_heard.back().push_back(std::string(request.view()) + std::string(body.view()));
        }
        client->sendBytesChecked(answer.data(), uint32_t(answer.size()), tolvane::MaxWait::ms(5000), call.sp, call.log);
      }
      // A client is pushed just before the loop ends, so only the last entry can be this one.
      if (open.empty() || open.back().get() != client.get())
        client->sockClose(true, true, tolvane::MaxWait::ms(100), nullptr, call.log);
    }
  }

  const bool m_tls;
  const std::vector<Answers> m_connections;
  const tolvane::Ref<tolvane::_clsTls> m_settings = tolvane::Ref<tolvane::_clsTls>::adopt(new tolvane::_clsTls);
  const tolvane::Ref<tolvane::Socket2> m_listener = tolvane::Socket2::createNew();
  tolvane::WakeUpHandle m_end;
  std::mutex m_lock;
  std::vector<Answers> m_heard;
  // Must stay the last member: it is destroyed first, and its join ends play() before the members
  // used there go away.
  std::jthread m_thread;
};
