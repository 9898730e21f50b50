// TLS. Handshake messages: a byte each for type, role, version and suite, then the message.
#include <stdlib.h>

#include <algorithm>

#include "core/log/log_base.h"
#include "fuzz.h"
#include "net/connection/cls_tls.h"
#include "net/socket/tolvane_socket.h"
#include "net/tls/tls_endpoint.h"
#include "net/tls/tls_protocol.h"

using namespace tolvane;

// Gives TLS code bytes from outside at two levels. The first target hands one handshake message to
// a new TlsProtocol, with an endpoint that was never connected. The second joins two endpoints
// through a local listener, lets one send raw bytes or properly encrypted records, and reads as
// the other. For the records both sides need the same secrets before their keys are derived.
FUZZ(tls_message, const uint8_t* data, size_t size) {
  constexpr size_t kHead = 4;
  if (size < kHead) return;
  LogNull log;
  SocketParams sp;
  TlsEndpoint nowhere;
  TlsIo io{nowhere, MaxWait::ms(1), sp, log};
  TlsProtocol tls;
  tls.m_isServer = data[1] & 1;
  tls.m_majorVersion = 3;
  // Gives 0 to 3, so the versions run from 3.0 to 3.3.
  tls.m_minorVersion = data[2] % 4;
  tls.m_cipherSuite = tlsCipherSuites()[data[3] % tlsCipherSuites().size()];
  tls.processHandshakeMessage(data[0], data + kHead, uint32_t(size - kHead), io);
  tls.logHandshakeQueue(log);
}

// The records of a peer, over a real connection. The first byte tells whether they begin the session or continue one.
// In a running session each record is a byte for its type, one for its length, and the text, which is then encrypted.
FUZZ(tls_records, const uint8_t* data, size_t size) {
  if (size < 2) return;
  LogNull log;
  SocketParams sp, peerSp;
  static _clsTls* const settings = new _clsTls;
  static TolvaneSocket* const listener = new TolvaneSocket;
  static uint32_t port = 0;
  // Port 0 lets the system choose a free one, which connectSocket below needs in port. Settings
  // and listener are static, so later runs use the same open port.
  if (listener->isSocketInvalid()) listener->listenOnPort(*settings, port, 1, sp, log);
  TlsEndpoint ours, theirs;
  // The system completes a connection to a listening socket before it is accepted, so one thread
  // can do both, in this order.
  if (!ours.getOrCreateSocket()->connectSocket("127.0.0.1", port, *settings, sp, log) ||
      !listener->acceptNextConnection(*theirs.getOrCreateSocket(), true, peerSp, log))
    return;
  TlsIo io{ours, MaxWait::ms(1000), sp, log}, peerIo{theirs, MaxWait::ms(1000), peerSp, log};
  TlsProtocol tls, peer;
  const auto end = data + size;
  DataBuffer received;
  bool renegotiated = false;
  if (!(*data++ & 1)) {
    uint32_t sent = 0;
    theirs.sendBytes(data, uint32_t(end - data), MaxWait::ms(1000), sent, peerSp, log);
    // Ends the peer's data, so the client meets the end and need not wait for its time-out.
    theirs.sendFinOnly(log);
    // The peer's bytes were sent before the ClientHello with its random value existed, so no
    // answer among them can fit it and success is an error.
    if (tls.clientHandshake(false, "localhost", *settings, io)) abort();
  } else {
    for (TlsProtocol* side : {&tls, &peer}) {
      side->adoptSettings(*settings);
      side->m_majorVersion = 3;
      side->m_minorVersion = 3;
      side->m_cipherSuite = *findCipherSuite(0xC013);
      side->m_clientHello = Ref<TlsClientHello>(new TlsClientHello);
      side->m_serverHello = Ref<TlsServerHello>(new TlsServerHello);
      side->m_clientHello->m_random.appendCharN('c', 32);
      side->m_serverHello->m_random.appendCharN('s', 32);
      side->m_masterSecret.appendCharN('m', 48);
      // The two sides pass opposite flags, one as client and one as server, so that what one
      // writes with, the other reads with.
      side->derive_keys(side == &tls, io);
      side->installReadParams();
      side->installWriteParams();
      side->m_finishedIsNext = false;
      side->m_handshakeComplete = side->m_secureRenegotiation = true;
    }
    while (end - data >= 2) {
      // The loop condition leaves two bytes for the head, so the subtraction cannot wrap. With 5
      // bytes left, a length of 200 becomes 3.
      const uint32_t type = data[0] % 4, length = uint32_t(std::min<size_t>(data[1], size_t(end - data) - 2));
      data += 2;
      DataBuffer text;
      text.append(data, length);
      if (type == 0) peer.sendHandshakeMessages(text, peerIo);
      if (type == 1) peer.sendApplicationData(data, length, peerIo);
      if (type == 2) peer.sendAlert(text.byteAt(0), text.byteAt(1), peerIo);
      if (type == 3) peer.sendChangeCipherSpec(peerIo);
      data += length;
    }
    theirs.sendFinOnly(log);
  }
  // Also reached after the failed handshake. The bound ends the run even if reads go on
  // succeeding.
  for (int i = 0; i < 100 && tls.receiveApplicationData(received, false, renegotiated, io); ++i) continue;
}
