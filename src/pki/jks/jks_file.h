// A Java key store in memory, and its file in the forms JKS and JCEKS. Keys stay under their passwords as the file has
// them. It is used under the lock of its owner.
#pragma once
#include <string>
#include <vector>

#include "core/lists/text_map.h"
#include "pki/jks/sealed_key.h"
#include "pki/x509/certificate.h"

namespace tolvane {

struct JksEntry {
  static JksEntry named(std::string_view alias);  // and dated now
  bool isMeantBy(std::string_view given) const;   // whether a script that gives this alias renews the entry

  std::string alias;     // in its own case; a file has it in lower case, which is how Java looks for it
  int64_t date = 0;      // milliseconds since 1970
  bool wasRead = false;  // from a file: the case in which the alias was once given is lost
};

struct JksPrivateKey : JksEntry {
  std::string protectedKey;             // an EncryptedPrivateKeyInfo
  std::vector<Ref<Certificate>> chain;  // the key's own certificate first
};

struct JksTrustedCert : JksEntry {
  static constexpr const char* kX509 = "X.509";
  Ref<Certificate> cert;
  std::string certType = kX509;
};

struct JksSecretKey : JksEntry {
  SealedKey sealed;
};

struct JksFile {
  // Replaces the entries; after a failure those read so far stay. Unless the digest is required, it may be missing, and
  // an empty password does not check it.
  bool loadJksBinary(const XString& password, std::string_view bytes, bool requireDigest, LogBase& log);
  bool jksToDb(const XString& password, DataBuffer& out, LogBase& log) const;  // JCEKS when there are secret keys
  void clearEntries();
  // Java looks for an alias in lower case and keeps one entry for it, whatever its kind. The alias, or with a number
  // behind it when another entry has it.
  std::string unusedAlias(std::string_view wanted) const;

  uint32_t version = 2;  // 1 has no types of certificates
  std::vector<JksPrivateKey> privateKeys;
  std::vector<JksTrustedCert> trustedCerts;
  std::vector<JksSecretKey> secretKeys;
};

// Gives each entry that is written a name of its own, or Java would keep one of them.
class JksAliases {
 public:
  explicit JksAliases(const JksFile& file);
  std::string next(std::string_view alias);

 private:
  const TextSet<> m_wanted;
  TextSet<> m_written;
};

}  // namespace tolvane
