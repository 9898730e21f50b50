// The certificates of test/data/pki/certs/.
#pragma once
#include <gtest/gtest.h>

#include <string>

#include "core/log/log_base.h"
#include "pki/x509/certificate.h"

namespace tolvane {

inline Ref<Certificate> testCert(const std::string& name) {
  LogNull log;
  Ref<Certificate> cert = Certificate::createFromFile((TEST_DATA "/pki/certs/" + name + ".pem").c_str(), nullptr, log);
  if (!cert) throw std::runtime_error("no certificate " + name);
  return cert;
}

inline Ref<TolvaneX509> testX509(const std::string& name) { return Ref<TolvaneX509>(&testCert(name)->x509()); }

}  // namespace tolvane
