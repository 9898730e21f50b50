// Two connected sockets in one process, and what a call brings along.
#pragma once
#include <gtest/gtest.h>

#include <chrono>
#include <string>
#include <thread>

#include "core/log/logger.h"
#include "io/read_until_match.h"
#include "net/connection/cls_tls.h"
#include "net/socket/tolvane_socket.h"

struct Call {
  tolvane::SocketParams sp;
  tolvane::_qxLogger log;
  explicit Call(tolvane::ProgressMonitor* monitor = nullptr) : sp(monitor) { log.beginMethod("Test"); }
  std::string text() {
    tolvane::StringBuffer out;
    log.getText(out);
    return out.getString();
  }
  bool logged(const char* words) { return text().find(words) != std::string::npos; }
};

struct Loopback {
  tolvane::_clsTls settings;
  tolvane::TolvaneSocket listener, client, server;
  uint32_t port = 0;

  Loopback() {
    Call call;
    settings.m_clientIpAddress.setString("127.0.0.1");
    EXPECT_TRUE(listener.listenOnPort(settings, port, 5, call.sp, call.log)) << call.text();
    settings.m_clientIpAddress.clear();
    EXPECT_TRUE(client.connectSocket("localhost", port, settings, call.sp, call.log)) << call.text();
    EXPECT_TRUE(listener.waitReadableSocket(tolvane::MaxWait::ms(5000), call.sp, call.log)) << call.text();
    EXPECT_TRUE(listener.acceptNextConnection(server, true, call.sp, call.log)) << call.text();
  }

  void say(std::string_view text) {
    Call call;
    uint32_t sent;
    EXPECT_TRUE(server.sendBytes(text.data(), uint32_t(text.size()), 0, false, tolvane::MaxWait::ms(1000), sent,
                                 call.sp, call.log));
  }
};

// Everything up to a match, which comes with it. After a failure: what there was.
inline bool hearUntil(std::string_view match, tolvane::ReadUntilMatchSrc& from, tolvane::StringBuffer& out,
                      tolvane::MaxWait maxWait, tolvane::SocketParams& sp, tolvane::LogBase& log) {
  tolvane::DataBuffer bytes;
  bool ended = false;
  const bool found = from.readUntilMatchDb(match, {}, bytes, 2048, maxWait, ended, sp, log);
  return out.setString(bytes.view()) && found;
}

// How long something took, in milliseconds.
template <class Do>
int64_t msOf(Do work) {
  const auto start = std::chrono::steady_clock::now();
  work();
  return std::chrono::duration_cast<std::chrono::milliseconds>(std::chrono::steady_clock::now() - start).count();
}

template <class Do>
std::jthread after(int ms, Do work) {
  return std::jthread([=] {
    std::this_thread::sleep_for(std::chrono::milliseconds(ms));
    work();
  });
}
