// Plays an HTTP server: one list of answers for each connection, sent as they are, one after each request head.
#pragma once
#include <gtest/gtest.h>

#include <atomic>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "platform/socket_api.h"

class ScriptedServer {
 public:
  // After its last answer a connection is closed, unless the list ends with kOpen.
  static constexpr const char* kOpen = "(open)";
  using Answers = std::vector<std::string>;

  explicit ScriptedServer(std::vector<Answers> connections) : m_connections(std::move(connections)) {
    using namespace tolvane;
    m_listener = openTcpSocket(false);
    EXPECT_TRUE(bindSocket(m_listener, {std::string("\x7F\0\0\x01", 4), 0, 0}));
    EXPECT_TRUE(listenOnSocket(m_listener, 20));
    SocketAddress own;
    getSocketName(m_listener, own);
    port = own.port;
    m_thread = std::jthread([this](std::stop_token stop) { run(stop); });
  }
  ~ScriptedServer() {
    m_thread.request_stop();
    m_thread.join();
    tolvane::closeSocket(m_listener);
    for (const int socket : m_open) tolvane::closeSocket(socket);
  }

  std::string url(const std::string& path = "/") const { return "http://127.0.0.1:" + std::to_string(port) + path; }
  // All that came, connection by connection.
  std::vector<std::string> heard() {
    const std::lock_guard guard(m_lock);
    return m_heard;
  }

  uint16_t port = 0;

 private:
  bool waitReadable(int socket, const std::stop_token& stop) {
    tolvane::SocketWait wait{socket, true};
    while (!stop.stop_requested())
      if (tolvane::waitForSockets(&wait, 1, 20) > 0) return true;
    return false;
  }

  void run(const std::stop_token& stop) {
    for (const Answers& answers : m_connections) {
      if (!waitReadable(m_listener, stop)) return;
      const int socket = tolvane::acceptFromSocket(m_listener);
      {
        const std::lock_guard guard(m_lock);
        m_heard.emplace_back();
      }
      std::string unread;
      bool open = true;
      for (const std::string& answer : answers) {
        if (answer == kOpen) {
          m_open.push_back(socket);
          open = false;
          break;
        }
        while (open && unread.find("\r\n\r\n") == unread.npos) {
          char bytes[4096];
          const int64_t n =
              waitReadable(socket, stop) ? tolvane::receiveFromSocket(socket, bytes, sizeof bytes) : int64_t{-1};
          if (n <= 0) {
            open = false;
            tolvane::closeSocket(socket);
            break;
          }
          unread.append(bytes, size_t(n));
          const std::lock_guard guard(m_lock);
          m_heard.back().append(bytes, size_t(n));
        }
        if (!open) break;
        unread.erase(0, unread.find("\r\n\r\n") + 4);
        tolvane::sendToSocket(socket, answer.data(), answer.size());
      }
      if (open) tolvane::closeSocket(socket);
    }
  }

  const std::vector<Answers> m_connections;
  std::mutex m_lock;
  std::vector<std::string> m_heard;
  std::vector<int> m_open;
  int m_listener;
  std::jthread m_thread;
};
