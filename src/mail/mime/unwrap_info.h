// Takes the S/MIME layers off a message: verifies what is signed, decrypts what is encrypted, and puts the content in
// place of each layer. One thread at a time may use an object.
#pragma once
#include <cstdint>
#include <vector>

#include "pki/cms/cms_model.h"

namespace tolvane {

class LogBase;
class MimeMessage2;
class SystemCerts;

// What is wanted, and what was found.
struct UnwrapInfo {
  bool m_stopAtMixed = true;   // doesn't look into multipart/mixed once the layers around it are gone
  bool m_verifyOnly = false;   // leaves what is encrypted
  bool m_decryptOnly = false;  // leaves signed data
  std::vector<Ref<Certificate>> m_expectedSigners;  // unless it is empty, only these count

  bool m_securityFound = false;
  bool m_signaturesValid = true;  // every signed layer was verified
  bool m_allDecrypted = true;     // every encrypted layer was opened
  bool m_isWholeSigned = false;   // one of the signed layers was around all of it
  uint32_t m_numSigned = 0;       // layers, also those that failed
  uint32_t m_numEncrypted = 0;
  std::vector<CheckedSigner> m_signers;          // with the time of signing
  std::vector<Ref<Certificate>> m_decryptCerts;  // those whose keys opened a layer
};

// These begin the flags and counts anew; the lists go on. All layers of a tree:
void unwrapSecurityLayers(MimeMessage2& message, UnwrapInfo& info, SystemCerts& certs, LogBase& log);

// The signed layer of this part, and those that are signed within a content with its signature beside it. Nothing is
// decrypted.
void unwrapSignedNoRecursion(MimeMessage2& part, UnwrapInfo& info, SystemCerts& certs, LogBase& log);

// The encrypted layer of this part, whatever its type says. What is signed in it stays so.
void unwrapEncryptedNoRecursion(MimeMessage2& part, UnwrapInfo& info, SystemCerts& certs, LogBase& log);

}  // namespace tolvane
