// A TLS server of ours on a free port of 127.0.0.1, in a thread of its own. It takes one client after the other and
// sends back what they say. Before it answers "again" it renegotiates; after "bye" it closes.
#pragma once
#include <gtest/gtest.h>

#include <atomic>
#include <functional>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "core/log/logger.h"
#include "crypto/keys/public_key.h"
#include "net/connection/cls_tls.h"
#include "net/socket/tolvane_socket.h"
#include "net/tls/tls_channel.h"
#include "pki/x509/certificate.h"

// Runs the server's side of real handshakes for the tests. The constructor fills in the settings
// and the chain, listens, and starts the thread last, since serve() reads all of that without a
// lock. For each client serve() stores the result in m_outcome under the mutex and then raises
// m_numServed, while outcome() waits until that count is ahead of its own m_numAsked. So a test
// calls outcome() from one thread and at most once per client; one call too many waits for a
// further client.
class OwnServer {
 public:
  struct Options {
    std::vector<const char*> chain = {"server", "sub"};  // files of test/data/tls
    const char* protocol = "default";
    const char* ciphers = "";
    const char* clientCa = "";  // whose certificates the clients need
  };
  struct Outcome {
    bool handshakeDone = false;
    uint32_t failReason = 0;
    int numClientCerts = 0;
    std::string log;
  };

  // Whatever the name, the certificate gets the same private key, peer.key, so one key file serves
  // every chain.
  static tolvane::Ref<tolvane::Certificate> cert(const std::string& name) {
    tolvane::LogNull quiet;
    const std::string folder = TEST_DATA "/tls/";
    auto found = tolvane::Certificate::createFromFile((folder + name + ".pem").c_str(), nullptr, quiet);
    tolvane::XString pem;
    tolvane::_qxPublicKey key;
    pem.loadTextFile((folder + "peer.key").c_str(), "utf-8", &quiet);
    key.loadAnyString(true, pem, quiet);
    found->setPrivateKey(key, quiet);
    return found;
  }

  explicit OwnServer(const Options& options) {
    tolvane::XString text;
    text.setFromUtf8(options.protocol);
    m_settings->put_SslProtocol(text);
    text.setFromUtf8(options.ciphers);
    m_settings->put_SslAllowedCiphers(text);
    auto chain = tolvane::SharedCertChain::adopt(tolvane::ClsCertChain::createNew());
    for (const char* name : options.chain) chain->appendCert(*cert(name));
    tolvane::LogNull quiet;
    tolvane::SocketParams sp;
    m_listener.setServerCertChain(chain);
    // Only the pointer is kept, so the text must outlive the server. The tests pass literals.
    m_clientCa = options.clientCa;
    // m_port goes in as 0 and holds the chosen port afterwards, which port() hands to the clients.
    EXPECT_TRUE(m_socket.listenOnPort(*m_settings, m_port, 20, sp, quiet));
    m_thread = std::thread([this] { serve(); });
  }
  OwnServer(const OwnServer&) = delete;
  OwnServer& operator=(const OwnServer&) = delete;
  // serve() looks at m_stops only between clients, so the join also waits for the client that is
  // being served.
  ~OwnServer() {
    m_stops = true;
    m_thread.join();
  }

  uint16_t port() const { return uint16_t(m_port); }
  // Of the handshake with the client that came last. Waits until it is over.
  Outcome outcome() {
    while (m_numServed == m_numAsked) std::this_thread::yield();
    ++m_numAsked;
    const std::lock_guard lock(m_mutex);
    return m_outcome;
  }

 private:
  void serve() {
    while (!m_stops) {
      tolvane::SocketParams sp;
      tolvane::_qxLogger log;
      // Twenty milliseconds without a client lead back to m_stops, so an idle server ends soon
      // after it is told to.
      if (!m_socket.waitReadableSocket(tolvane::MaxWait::ms(20), sp, log)) continue;
      tolvane::SChannelTolvane channel;
      if (*m_clientCa) channel.addAcceptableClientCaDn(m_clientCa);
      const bool done =
          channel.scAcceptConnection(*m_settings, m_socket, m_listener, tolvane::MaxWait::ms(5000), sp, log);
      {
        tolvane::StringBuffer text;
        log.getText(text);
        const std::lock_guard lock(m_mutex);
        m_outcome = {done, sp.m_failReason, channel.getNumReceivedClientCerts(), std::string(text.view())};
      }
      // Must come after the result is stored. Raised earlier, it would let outcome() return the
      // result of the client before.
      ++m_numServed;
      bool renegotiated = false, isOver = false;
      // A failed handshake skips the loop. The condition sees the text after it was sent back, so
      // "bye" is answered too, but it has to arrive in one piece.
      for (tolvane::DataBuffer data; done && !isOver && !data.containsSubstring("bye");) {
        data.clear();
        uint32_t sent;
        if (!channel.scReceiveBytes(data, tolvane::MaxWait::ms(5000), false, renegotiated, isOver, sp, log) ||
            (data.containsSubstring("again") &&
             !channel.renegotiate(*m_settings, tolvane::MaxWait::ms(5000), sp, log)) ||
            !channel.scSendBytes(data.getData(), data.getSize(), tolvane::MaxWait::ms(5000), sent, sp, log))
          break;
      }
      channel.shutdownChannel(true, done, tolvane::MaxWait::ms(100), nullptr, log);
    }
  }

  tolvane::Ref<tolvane::_clsTls> m_settings = tolvane::Ref<tolvane::_clsTls>::adopt(new tolvane::_clsTls);
  tolvane::SChannelTolvane m_listener;
  tolvane::TolvaneSocket m_socket;
  const char* m_clientCa = "";
  uint32_t m_port = 0;
  std::atomic<bool> m_stops{false};
  std::atomic<int> m_numServed{0};
  int m_numAsked = 0;
  std::mutex m_mutex;
  Outcome m_outcome;
  std::thread m_thread;
};
