// Makes the CMS messages that hide data, for certificates or under a password, and the one that only wraps it. Each
// function appends DER to its output, and nothing when it fails. Any thread.
#pragma once
#include "crypto/named_algorithm.h"
#include "pki/cms/cms_model.h"
#include "pki/pkcs12/pkcs12_kdf.h"

namespace tolvane {

struct EnvelopeOptions {
  NamedAlgorithm cipherId = kCipherAes;  // or DES (single DES for 40 bits, else triple), RC2, ARC4
  int keyBits = 256;
  bool usePkcs15 = true;  // or OAEP
  NamedAlgorithm oaepHash = kHashSha256;
  NamedAlgorithm mgfHash = kHashSha1;
  bool release = false;  // the source lets its data go once that is encrypted
};

// Adds a recipient unless it is there: programs name the same one again for each message. False when there is none.
bool addEncryptRecipient(Ref<Certificate> cert, std::vector<Ref<Certificate>>& recipients);

// The recipients' keys must be RSA keys.
bool createPkcs7Enveloped(DataSource& source, uint64_t sourceSize, const EnvelopeOptions& options, CertList recipients,
                          DataBuffer& out, LogBase& log);

// pbeOid: one of the six schemes of PKCS#12, which gets a fresh salt and 2000 rounds.
bool createEncryptedDataAsn(const PbePassword& password, std::string_view pbeOid, const DataBuffer& data,
                            DataBuffer& out, LogBase& log);
// The same encryption without a message. Both outputs are replaced.
bool passwordEncryptData(const PbePassword& password, std::string_view pbeOid, const DataBuffer& data,
                         std::string& algorithmIdentifier, DataBuffer& cipherText, LogBase& log);

bool createDataContentInfoAsn(std::string_view bytes, DataBuffer& out);

}  // namespace tolvane
