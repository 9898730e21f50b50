// The public class Pfx: the certificates and private keys of a PFX file, which scripts load, add to and write in other
// forms. Any thread may call it.
#pragma once
#include <string_view>

#include "core/bytes/secure_data.h"
#include "core/call/cls_base.h"
#include "pki/certstore/system_certs.h"
#include "pki/pkcs12/pkcs12.h"

namespace tolvane {

class ClsCert;
class ClsCertChain;
class ClsJavaKeyStore;
class ClsPem;
class ClsPrivateKey;
class ClsXmlCertVault;
struct PemExport;

/// A PFX file (PKCS#12): private keys with their certificates under a password. `ToJavaKeyStore` also gives the secret
/// keys that Java keeps in such files.
class ClsPfx : public ClsBase, public SystemCertsHolder {
 public:
  static constexpr uint32_t kClassCode = 15;
  ClsPfx() { m_classCode = kClassCode; }
  static ClsPfx* createNew();  // null when memory runs out

  /// The number of certificates.
  int32_t get_NumCerts();
  /// The number of private keys.
  int32_t get_NumPrivateKeys();

  // Loading replaces the content.
  /// Loads the bytes of a PFX file.
  bool LoadPfxBytes(const DataBuffer& bytes, const XString& password);
  /// Loads a PFX file that is given as encoded text.
  bool LoadPfxEncoded(const XString& text, const XString& encoding, const XString& password);
  /// Loads a PFX file.
  bool LoadPfxFile(const XString& path, const XString& password);
  /// Loads the keys of a PEM text with their certificates.
  bool LoadPem(const XString& text, const XString& password);

  /// Adds a certificate with its private key, which it must have.
  bool AddCert(ClsCert* cert, bool includeChain);
  /// Adds a private key with its certificates.
  bool AddPrivateKey(ClsPrivateKey* key, ClsCertChain* chain);
  /// Looks for issuers in a vault.
  bool UseCertVault(ClsXmlCertVault* vault);
  /// A certificate by its index.
  ClsCert* GetCert(int32_t index);
  /// A private key by its index.
  ClsPrivateKey* GetPrivateKey(int32_t index);

  /// All of it as the bytes of a PFX file.
  bool ToBinary(const XString& password, DataBuffer& out);
  /// All of it as a PFX file in encoded text.
  bool ToEncodedString(const XString& password, const XString& encoding, XString& out);
  /// Writes a PFX file.
  bool ToFile(const XString& password, const XString& path);
  /// All of it as a key store for Java.
  ClsJavaKeyStore* ToJavaKeyStore(const XString& alias, const XString& password);
  /// All of it as PEM.
  bool ToPem(XString& out);
  // As in Pem.
  /// Parts of it as PEM, with the keys encrypted by `encryptAlg`, such as `aes256`; empty: not.
  bool ToPemEx(bool extendedAttrs, bool noKeys, bool noCerts, bool noCaCerts, const XString& encryptAlg,
               const XString& password, XString& out);

  // For other classes. Each takes the lock; new objects are the caller's, and null when they cannot be made.
  bool addCert(ClsCert& cert, bool includeChain, bool mustReachRoot, LogBase& log);
  bool addPfxPrivateKey(ClsPrivateKey& key, ClsCertChain& chain, std::string_view name, LogBase& log);
  Certificate& addCertWithoutKey(Certificate& cert, LogBase& log);  // unless it is there already; gives the copy
  void addTrustedCert(Certificate& cert, std::string_view name, LogBase& log);
  bool loadClsPem(ClsPem& pem, LogBase& log);
  ClsCert* getCert(int index, LogBase& log);
  ClsPrivateKey* pfxGetPrivateKey(int index, LogBase& log);
  bool pfxToDb(const XString& password, DataBuffer& out, LogBase& log);
  void getPfxPassword(XString& out, LogBase& log);  // of the last load
  Pkcs12& getPkcs12() { return m_pkcs12; }          // the caller holds the lock

 private:
  bool load(const DataBuffer& bytes, const XString& password, LogBase& log);
  bool addUnshroudedKey(std::unique_ptr<UnshroudedKey2> key, ClsCertChain& chain, LogBase& log);
  void addCertsToSystemCerts(int first, LogBase& log);
  bool pfxToPem(const PemExport& form, XString& out, LogBase& log);

  Pkcs12 m_pkcs12;
  qxSecureString m_password;
  DataBuffer m_passwordKey;
};

}  // namespace tolvane
