// The public class JavaKeyStore: private keys with their chains, trusted certificates and secret keys, each under an
// alias, from and to the files of Java and other forms. Any thread may call it.
#pragma once
#include "core/call/cls_base.h"
#include "pki/certstore/system_certs.h"
#include "pki/jks/jks_file.h"

namespace tolvane {

class ClsBinData;
class ClsCert;
class ClsCertChain;
class ClsJsonObject;
class ClsPem;
class ClsPfx;
class ClsPrivateKey;
class ClsStringBuilder;
class ClsXmlCertVault;
class Pkcs12;

/// A key store of Java (JKS): private keys with their certificates, trusted certificates, secret keys, each under an
/// alias.
/// Since Java 9 keytool writes PKCS#12, which `Pfx` reads. Of entries that share an alias, Java sees only one.
class ClsJavaKeyStore : public ClsBase, public SystemCertsHolder {
 public:
  static constexpr uint32_t kClassCode = 11;
  enum EntryType { kTrustedCert = 1, kPrivateKey = 2 };
  ClsJavaKeyStore() { m_classCode = kClassCode; }
  static ClsJavaKeyStore* createNew();  // null when memory runs out

  /// The number of private keys.
  int32_t get_NumPrivateKeys();
  /// The number of secret keys.
  int32_t get_NumSecretKeys();
  /// The number of trusted certificates.
  int32_t get_NumTrustedCerts();
  /// Adds a private key only when all of its issuers are known, as at first.
  bool get_RequireCompleteChain() { return m_requireCompleteChain; }
  void put_RequireCompleteChain(bool required) { m_requireCompleteChain = required; }
  /// Checks the password of a file when it is loaded, as at first.
  bool get_VerifyKeyedDigest() { return m_verifyKeyedDigest; }
  void put_VerifyKeyedDigest(bool verify) { m_verifyKeyedDigest = verify; }

  // Files. Loading replaces the entries. The password is that of the digest; each key has its own.
  /// Loads a key store from a `BinData`.
  bool LoadBd(const XString& password, ClsBinData* bytes);
  /// Loads a key store from bytes.
  bool LoadBinary(const XString& password, const DataBuffer& bytes);
  /// Loads a key store from encoded text.
  bool LoadEncoded(const XString& password, const XString& text, const XString& encoding);
  /// Loads a key store from a file.
  bool LoadFile(const XString& password, const XString& path);
  /// The key store as bytes.
  bool ToBinary(const XString& password, DataBuffer& out);
  /// The key store as encoded text.
  bool ToEncodedString(const XString& password, const XString& encoding, XString& out);
  /// Writes the key store to a file.
  bool ToFile(const XString& password, const XString& path);

  // Reading entries.
  /// The certificates under an alias.
  ClsCertChain* FindCertChain(const XString& alias, bool caseSensitive);
  /// The private key under an alias.
  ClsPrivateKey* FindPrivateKey(const XString& password, const XString& alias, bool caseSensitive);
  /// The trusted certificate under an alias.
  ClsCert* FindTrustedCert(const XString& alias, bool caseSensitive);
  /// The certificates of a private key by its index.
  ClsCertChain* GetCertChain(int32_t index);
  /// A private key by its index.
  ClsPrivateKey* GetPrivateKey(const XString& password, int32_t index);
  /// A secret key by its index, as encoded text.
  bool GetSecretKey(const XString& password, int32_t index, const XString& encoding, XString& out);
  /// A trusted certificate by its index.
  ClsCert* GetTrustedCert(int32_t index);
  /// The alias of a private key by its index.
  bool GetPrivateKeyAlias(int32_t index, XString& out);
  /// The alias of a secret key by its index.
  bool GetSecretKeyAlias(int32_t index, XString& out);
  /// The alias of a trusted certificate by its index.
  bool GetTrustedCertAlias(int32_t index, XString& out);

  // Changing entries: cls_java_key_store_edit.cpp. Two entries may have the same alias.
  /// Adds a certificate with its private key, under a password of its own, or renews what has this alias.
  bool AddPrivateKey(ClsCert* cert, const XString& alias, const XString& password);
  /// Adds a secret key, from encoded text, or renews the one with this alias.
  bool AddSecretKey(const XString& keyText, const XString& encoding, const XString& algorithm, const XString& alias,
                    const XString& password);
  /// Adds a trusted certificate.
  bool AddTrustedCert(ClsCert* cert, const XString& alias);
  /// Changes the password of a private key.
  bool ChangePassword(int32_t index, const XString& oldPassword, const XString& newPassword);
  /// Removes a trusted certificate (type 1) or a private key (type 2) by its index.
  bool RemoveEntry(int32_t entryType, int32_t index);
  /// Changes the alias of a trusted certificate (type 1) or a private key (type 2).
  bool SetAlias(int32_t entryType, int32_t index, const XString& alias);

  // Other stores: cls_java_key_store_convert.cpp and jwk_set.cpp. Keys that the password does not open are left out;
  // a password that opens none is a failure.
  /// Adds the keys and certificates of a PFX file.
  bool AddPfx(ClsPfx* pfx, const XString& alias, const XString& password);
  /// Loads the keys of a JSON key set, and protects them by a password.
  bool LoadJwkSet(const XString& password, ClsJsonObject* jwkSet);
  /// Appends the keys that the password opens to a `StringBuilder`, as a JSON key set.
  bool ToJwkSet(const XString& password, ClsStringBuilder* out);
  /// The keys that the password opens, with their certificates, as `Pem`.
  ClsPem* ToPem(const XString& password);
  /// The private keys with their certificates, as `Pfx`. The password has to open all of them.
  ClsPfx* ToPfx(const XString& password);
  /// Looks for issuers in a vault.
  bool UseCertVault(ClsXmlCertVault* vault);

  void releaseResources() override;

  // For other classes. Each takes the lock. The alias names the first key; the others are named by their certificates.
  bool addPfx(ClsPfx& pfx, const XString& alias, const XString& password, LogBase& log);
  bool addClsPem(ClsPem& pem, const XString& alias, const XString& password, LogBase& log);
  ClsCert* getTrustedCertAt(int index, LogBase& log);  // the caller's; null for an index out of range

 private:
  bool load(const XString& password, const DataBuffer& bytes, LogBase& log);
  ClsCertChain* getCertChainAt(int index, LogBase& log);
  ClsPrivateKey* getPrivateKeyAt(const XString& password, int index, LogBase& log);
  JksEntry* entryAt(int entryType, int index, LogBase& log);

  static bool introduceCert(ClsCert& cert, LogBase& log);  // logs its name; true when it has its private key
  bool addJksPrivateKey(ClsCert& cert, std::string_view alias, const XString& password, LogBase& log);
  bool addPrivateKey2(ClsPrivateKey& key, ClsCertChain& chain, std::string_view alias, const XString& password,
                      LogBase& log);
  bool setKeyEntry(ClsPrivateKey& key, ClsCertChain& chain, XString& alias, bool isGiven, const XString& password,
                   LogBase& log);
  bool addSecretKey(const char* keyText, const char* encoding, std::string_view algorithm, std::string_view alias,
                    const XString& password, LogBase& log);
  bool sealSecretKey(std::string_view key, std::string_view algorithm, std::string_view alias, const XString& password,
                     LogBase& log);
  void appendTrustedCertEntry(Certificate& cert, std::string_view alias);
  void trustUnderItsSubject(Certificate& cert, LogBase& log);
  bool addSecretKeysOf(const Pkcs12& pkcs12, const XString& password, LogBase& log);
  bool exportSecretKeys(const XString& password, JksAliases& aliases, Pkcs12& out, LogBase& log);
  template <class AddKey>
  bool exportPrivateKeys(const XString& password, bool all, AddKey addKey, LogBase& log);

  bool addJwk(ClsJsonObject& jwk, const XString& password, LogBase& log);
  bool addPrivateJwk(ClsJsonObject& jwk, std::string_view alias, const XString& password, LogBase& log);

  JksFile m_file;
  std::atomic<bool> m_verifyKeyedDigest{true};
  std::atomic<bool> m_requireCompleteChain{true};  // a key is added only when its chain ends in a root
};

}  // namespace tolvane
