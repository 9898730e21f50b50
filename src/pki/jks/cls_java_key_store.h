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

class ClsJavaKeyStore : public ClsBase, public SystemCertsHolder {
 public:
  static constexpr uint32_t kClassCode = 11;
  enum EntryType { kTrustedCert = 1, kPrivateKey = 2 };
  ClsJavaKeyStore() { m_classCode = kClassCode; }
  static ClsJavaKeyStore* createNew();  // null when memory runs out

  int32_t get_NumPrivateKeys();
  int32_t get_NumSecretKeys();
  int32_t get_NumTrustedCerts();
  bool get_RequireCompleteChain() { return m_requireCompleteChain; }
  void put_RequireCompleteChain(bool required) { m_requireCompleteChain = required; }
  bool get_VerifyKeyedDigest() { return m_verifyKeyedDigest; }  // off: the empty password opens any file
  void put_VerifyKeyedDigest(bool verify) { m_verifyKeyedDigest = verify; }

  // Files. Loading replaces the entries. The password is that of the digest; each key has its own.
  bool LoadBd(const XString& password, ClsBinData* bytes);
  bool LoadBinary(const XString& password, const DataBuffer& bytes);
  bool LoadEncoded(const XString& password, const XString& text, const XString& encoding);
  bool LoadFile(const XString& password, const XString& path);
  bool ToBinary(const XString& password, DataBuffer& out);
  bool ToEncodedString(const XString& password, const XString& encoding, XString& out);
  bool ToFile(const XString& password, const XString& path);

  // Reading entries.
  ClsCertChain* FindCertChain(const XString& alias, bool caseSensitive);
  ClsPrivateKey* FindPrivateKey(const XString& password, const XString& alias, bool caseSensitive);
  ClsCert* FindTrustedCert(const XString& alias, bool caseSensitive);
  ClsCertChain* GetCertChain(int32_t index);
  ClsPrivateKey* GetPrivateKey(const XString& password, int32_t index);
  bool GetSecretKey(const XString& password, int32_t index, const XString& encoding, XString& out);
  ClsCert* GetTrustedCert(int32_t index);
  bool GetPrivateKeyAlias(int32_t index, XString& out);
  bool GetSecretKeyAlias(int32_t index, XString& out);
  bool GetTrustedCertAlias(int32_t index, XString& out);

  // Changing entries: cls_java_key_store_edit.cpp. Two entries may have the same alias.
  bool AddPrivateKey(ClsCert* cert, const XString& alias, const XString& password);
  bool AddSecretKey(const XString& keyText, const XString& encoding, const XString& algorithm, const XString& alias,
                    const XString& password);
  bool AddTrustedCert(ClsCert* cert, const XString& alias);
  bool ChangePassword(int32_t index, const XString& oldPassword, const XString& newPassword);
  bool RemoveEntry(int32_t entryType, int32_t index);  // 1 a trusted certificate, 2 a private key
  bool SetAlias(int32_t entryType, int32_t index, const XString& alias);

  // Other stores: cls_java_key_store_convert.cpp and jwk_set.cpp. Keys that the password does not open are left out;
  // a password that opens none is a failure.
  bool AddPfx(ClsPfx* pfx, const XString& alias, const XString& password);
  bool LoadJwkSet(const XString& password, ClsJsonObject* jwkSet);
  bool ToJwkSet(const XString& password, ClsStringBuilder* out);  // appends
  ClsPem* ToPem(const XString& password);
  ClsPfx* ToPfx(const XString& password);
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
  bool appendKeyEntry(ClsPrivateKey& key, ClsCertChain& chain, XString& alias, const XString& password, LogBase& log);
  bool addSecretKey(const char* keyText, const char* encoding, std::string_view algorithm, std::string_view alias,
                    const XString& password, LogBase& log);
  void appendTrustedCertEntry(Certificate& cert, std::string_view alias);
  void trustUnderItsSubject(Certificate& cert, LogBase& log);
  template <class AddKey>
  bool exportPrivateKeys(const XString& password, AddKey addKey, LogBase& log);

  bool addJwk(ClsJsonObject& jwk, const XString& password, LogBase& log);
  bool addPrivateJwk(ClsJsonObject& jwk, std::string_view alias, const XString& password, LogBase& log);

  JksFile m_file;
  std::atomic<bool> m_verifyKeyedDigest{true};
  std::atomic<bool> m_requireCompleteChain{true};  // a key is added only when its chain ends in a root
};

}  // namespace tolvane
