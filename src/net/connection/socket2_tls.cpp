// What a connection knows of its TLS peer, and a TLS server's settings.
#include "core/log/refuse.h"
#include "net/connection/socket2.h"
#include "net/tls/tls_channel.h"

namespace tolvane {

bool Socket2::getRemoteServerCerts(CertRepository* addChainTo, LogBase& log) {
  const auto tls = tlsChannel();
  if (!tls) return refuse("Connection is not SSL/TLS.", log);
  return bool(tls->getRemoteServerCerts(addChainTo, log));
}

Ref<Certificate> Socket2::getRemoteServerCert() {
  const auto tls = tlsChannel();
  return tls ? tls->getRemoteServerCert() : Ref<Certificate>();
}

bool Socket2::isServerCertVerified() {
  const auto tls = tlsChannel();
  return tls && tls->isServerCertVerified();
}

bool Socket2::getTlsSessionInfo(TlsSessionInfo& out) {
  const auto tls = tlsChannel();
  return tls && tls->getSessionInfo(out);
}

void Socket2::setServerCertRequirement(const char* name, const char* value) {
  makeTlsChannel().setServerCertRequirement(name, value);
}

void Socket2::initTlsServer(const SharedCertChain& serverChain) { makeTlsChannel().setServerCertChain(serverChain); }

Ref<Certificate> Socket2::getTlsServerCert() { return makeTlsChannel().getServerChainCert(); }

void Socket2::addAcceptableClientCaDn(std::string_view name) { makeTlsChannel().addAcceptableClientCaDn(name); }
bool Socket2::getAcceptableClientCaDn(int index, StringBuffer& out) {
  return makeTlsChannel().getAcceptableClientCaDn(index, out);
}
int Socket2::getNumAcceptableClientCaDns() { return makeTlsChannel().getNumAcceptableClientCaDns(); }
int Socket2::getNumReceivedClientCerts() { return makeTlsChannel().getNumReceivedClientCerts(); }
Ref<Certificate> Socket2::getReceivedClientCert(int index, LogBase& log) {
  return makeTlsChannel().getReceivedClientCert(index, log);
}

}  // namespace tolvane
