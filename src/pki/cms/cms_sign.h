// Makes CMS signed data, with RSA, ECDSA or DSA. Any thread.
#pragma once
#include "crypto/named_algorithm.h"
#include "pki/cms/cades_settings.h"
#include "pki/cms/cms_model.h"

namespace tolvane {

struct SignatureOptions {
  bool detached = true;  // or the message carries the content
  bool usePss = false;   // for RSA keys
  NamedAlgorithm hashAlg = kHashSha256;
  bool includeChain = true;  // the issuers of each signer, as far as the repository knows them
  bool includeRoot = true;
  CadesSettings cades{};
  uint64_t sizeHint = 0;  // of the content; saves time when the message carries it
};

// Reads the source once. Every certificate must have its private key. `out` is replaced by the DER, or emptied.
bool createPkcs7Signature(DataSource& source, const SignatureOptions& options, CertList signingCerts,
                          SystemCerts& repository, DataBuffer& out, LogBase& log);

}  // namespace tolvane
