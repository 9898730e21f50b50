// A connection of ours to a server on 127.0.0.1, with what a test looks at.
#pragma once
#include <string>

#include "core/log/logger.h"
#include "net/connection/cls_tls.h"
#include "net/socket/tolvane_socket.h"
#include "net/tls/tls_channel.h"
#include "net/tls/tls_endpoint.h"
#include "net/tls/tls_session_info.h"

struct TlsConnection {
  // Members are built before this body runs, so the settings already exist here.
  explicit TlsConnection(const char* protocol = "default", const char* ciphers = "") {
    settings->put_SslProtocol(xstring(protocol));
    settings->put_SslAllowedCiphers(xstring(ciphers));
  }

  bool connect(uint16_t port) {
    return channel.connectImplicitSsl("127.0.0.1", port, *settings, tolvane::MaxWait::ms(10000), sp, log);
  }
  // As if the server had this name.
  bool connect(uint16_t port, const char* host) {
    // TCP goes to loopback; the host is handed over in the TLS step alone.
    tolvane::TolvaneSocket plain;
    return plain.connectSocket("127.0.0.1", port, *settings, sp, log) &&
           channel.convertToTls(host, *settings, plain, {}, tolvane::MaxWait::ms(10000), sp, log);
  }
  bool send(const std::string& bytes) {
    uint32_t sent = 0;
    return channel.scSendBytes(reinterpret_cast<const uint8_t*>(bytes.data()), uint32_t(bytes.size()),
                               tolvane::MaxWait::ms(10000), sent, sp, log);
  }
  // What comes until there are so many bytes, or no more.
  std::string receive(size_t size) {
    tolvane::DataBuffer bytes;
    bool renegotiated = false, isOver = false;
    // A failed read or the end also stops the loop, and what came before is still returned. The
    // result may be longer than size, as a read is not cut to it.
    while (bytes.getSize() < size && channel.scReceiveBytes(bytes, maxWait, false, renegotiated, isOver, sp, log) &&
           !isOver) {
    }
    return std::string(bytes.view());
  }

  std::string version() { return text(&tolvane::_clsTls::get_TlsVersion); }
  std::string suite() { return text(&tolvane::_clsTls::get_TlsCipherSuite); }
  std::string logText() {
    tolvane::StringBuffer text;
    log.getText(text);
    return std::string(text.view());
  }

  // The calls in a thread share one string: the next call overwrites it, so use the reference at
  // once and don't take two in one expression.
  static tolvane::XString& xstring(const char* text) {
    static thread_local tolvane::XString x;
    x.setFromUtf8(text);
    return x;
  }

  tolvane::Ref<tolvane::_clsTls> settings = tolvane::Ref<tolvane::_clsTls>::adopt(new tolvane::_clsTls);
  tolvane::SocketParams sp;
  // A test that expects silence lowers this, or it could sit out the full ten seconds.
  tolvane::MaxWait maxWait = tolvane::MaxWait::ms(10000);  // of receive
  tolvane::_qxLogger log;
  // Declared behind the log, sp and settings, so it is destroyed while they still exist.
  tolvane::SChannelTolvane channel;

 private:
  std::string text(void (tolvane::_clsTls::*get)(tolvane::XString&)) {
    tolvane::XString x;
    (settings.get()->*get)(x);
    return x.getUtf8();
  }
};
