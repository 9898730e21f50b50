// Handshake messages of TLS: a byte each for type, role, version and suite, then the message.
#include "core/log/log_base.h"
#include "fuzz.h"
#include "net/connection/cls_tls.h"
#include "net/tls/tls_endpoint.h"
#include "net/tls/tls_protocol.h"

using namespace tolvane;

FUZZ(tls_message, const uint8_t* data, size_t size) {
  constexpr size_t kHead = 4;
  if (size < kHead) return;
  LogNull log;
  SocketParams sp;
  TlsEndpoint nowhere;
  TlsIo io{nowhere, 1, sp, log};
  TlsProtocol tls;
  tls.m_isServer = data[1] & 1;
  tls.m_majorVersion = 3;
  tls.m_minorVersion = data[2] % 4;
  tls.m_cipherSuite = tlsCipherSuites()[data[3] % tlsCipherSuites().size()];
  tls.processHandshakeMessage(data[0], data + kHead, uint32_t(size - kHead), io);
  tls.logHandshakeQueue(log);
}
