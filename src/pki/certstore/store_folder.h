// The certificates and private keys in one folder of a store (platform/cert_folder.h), as they were when it was read.
// It never changes, so any thread may read it.
//
// A file holds one certificate in any form, or PEM blocks: certificates, and unencrypted keys that belong to them.
#pragma once
#include <list>
#include <string>
#include <vector>

#include "crypto/secret.h"
#include "pki/x509/x509.h"

namespace tolvane {

struct CertFile;

class StoreFolder {
 public:
  explicit StoreFolder(const std::string& path);

  const std::vector<Ref<TolvaneX509>>& certs() const { return m_certs; }
  const DataBuffer* findKeyDer(const TolvaneX509& cert) const;  // null for none
  void logSkipped(LogBase& log) const;

 private:
  struct Key {
    const TolvaneX509* cert = nullptr;
    SecretBytes der{};
  };

  // Null, or why the file or a part of it is skipped.
  const char* addFile(const CertFile& file);
  const char* addPemFile(const CertFile& file);
  bool addCert(std::string_view anyForm);

  std::vector<Ref<TolvaneX509>> m_certs;
  std::list<Key> m_keys;
  std::vector<std::string> m_skipped;
};

}  // namespace tolvane
