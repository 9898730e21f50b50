// Stands between a client and a server, and changes what the server says, record by record.
#pragma once
#include <gtest/gtest.h>
#include <poll.h>

#include <functional>
#include <string>
#include <thread>

#include "server_process.h"

class Interceptor {
 public:
  // What the client gets in place of the server's record with this number. It begins with its header of 5 bytes.
  using Change = std::function<std::string(int number, std::string record)>;

  Interceptor(uint16_t serverPort, Change change) : m_change(std::move(change)) {
    m_listener = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    sockaddr_in address = loopbackAddress(0);
    socklen_t size = sizeof address;
    EXPECT_EQ(0, bind(m_listener, reinterpret_cast<sockaddr*>(&address), size));
    EXPECT_EQ(0, listen(m_listener, 1));
    getsockname(m_listener, reinterpret_cast<sockaddr*>(&address), &size);
    m_port = ntohs(address.sin_port);
    m_thread = std::thread([this, serverPort] { run(serverPort); });
  }
  ~Interceptor() {
    shutdown(m_listener, SHUT_RDWR);
    m_thread.join();
    close(m_listener);
  }

  uint16_t port() const { return m_port; }
  // The alert that the client sent: its number, 1000 for an encrypted one, -1 for none. Waits for the end.
  int clientAlert() {
    shutdown(m_listener, SHUT_RDWR);
    if (m_thread.joinable()) m_thread.join();
    m_thread = std::thread([] {});
    return m_alert;
  }

 private:
  // Cuts whole records from the front of the bytes.
  static bool takeRecord(std::string& bytes, std::string& record) {
    if (bytes.size() < 5) return false;
    const size_t size = 5 + size_t(uint8_t(bytes[3]) << 8 | uint8_t(bytes[4]));
    if (bytes.size() < size) return false;
    record = bytes.substr(0, size);
    bytes.erase(0, size);
    return true;
  }

  void run(uint16_t serverPort) {
    const int client = accept4(m_listener, nullptr, nullptr, SOCK_CLOEXEC);
    if (client < 0) return;
    const int server = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    const sockaddr_in address = loopbackAddress(serverPort);
    connect(server, reinterpret_cast<const sockaddr*>(&address), sizeof address);
    std::string fromClient, fromServer, record;
    int number = 0;
    pollfd waits[] = {{client, POLLIN, 0}, {server, POLLIN, 0}};
    while (poll(waits, 2, 10000) > 0) {
      char bytes[20000];
      if (waits[0].revents) {
        const ssize_t n = recv(client, bytes, sizeof bytes, 0);
        if (n <= 0) break;
        send(server, bytes, size_t(n), MSG_NOSIGNAL);
        fromClient.append(bytes, size_t(n));
        while (takeRecord(fromClient, record))
          if (record[0] == 21) m_alert = record.size() == 7 ? uint8_t(record[6]) : 1000;
      }
      if (waits[1].revents) {
        const ssize_t n = recv(server, bytes, sizeof bytes, 0);
        if (n <= 0) {
          shutdown(client, SHUT_WR);
          waits[1].fd = -1;
        }
        if (n > 0) fromServer.append(bytes, size_t(n));
        while (takeRecord(fromServer, record)) {
          const std::string changed = m_change(number++, record);
          send(client, changed.data(), changed.size(), MSG_NOSIGNAL);
        }
      }
    }
    close(server);
    close(client);
  }

  Change m_change;
  int m_listener = -1, m_alert = -1;
  uint16_t m_port = 0;
  std::thread m_thread;
};
