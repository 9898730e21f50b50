// What a client keeps of a TLS session in order to resume it with a later connection to the same server. The owner
// (a connection pool, a public object) fills it with Socket2::getTlsSessionInfo and hands it to the next connect in
// SocketParams::m_tlsSession. It has no lock.
#pragma once
#include "core/object/ref.h"
#include "crypto/secret.h"
#include "net/tls/tls_messages.h"

namespace tolvane {

class TlsSessionInfo : public TolvaneObject {
 public:
  bool canResume() const { return !m_sessionId.isEmpty() && m_masterSecret.getSize() == 48; }
  void clearSessionInfo();

  Ref<TlsCertificates> m_serverCerts;
  SecretBytes m_sessionId;  // empty: the server resumes nothing
  SecretBytes m_masterSecret;
  // A resumed session has the same ones, or somebody plays tricks.
  uint32_t m_minorVersion = 0;
  uint32_t m_cipherSuite = 0;
  bool m_extendedMasterSecret = false;
};

}  // namespace tolvane
