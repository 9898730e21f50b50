// What shapes a connection: proxies, the way through SSH, TLS, the local address. One that is kept serves only as long as
// the script has changed none of it:
//
//   if (connection->isMadeWith(settings) && connection->isAtRest(log)) ...
#pragma once
#include <cstdint>

#include "pki/cert/cls_cert_chain.h"

namespace tolvane {

struct ConnectionSettings {
  uint64_t number = 0;         // of all the others
  SharedCertChain clientCert;  // held, so that no other one can lie at its address

  bool operator==(const ConnectionSettings& other) const {
    return number == other.number && clientCert.get() == other.clientCert.get();
  }
};

}  // namespace tolvane
