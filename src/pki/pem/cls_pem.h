// The public class Pem: keys, certificates, requests and revocation lists, read from PEM text or a PKCS#7 bundle and
// written as PEM again. Other classes read their PEM files with it. Any thread may call it.
#pragma once
#include <memory>
#include <string>
#include <vector>

#include "core/call/cls_base.h"
#include "core/lists/text_map.h"
#include "pki/certstore/system_certs.h"
#include "pki/pkcs12/unshrouded_key.h"

namespace tolvane {

class ClsCert;
class ClsCertChain;
class ClsJavaKeyStore;
class ClsPfx;
class ClsPrivateKey;
class ClsPublicKey;
class ProgressEvent;
class ProgressMonitor;
struct PemBlock;
struct PemExport;

/// Keys and certificates in PEM files, also together.
class ClsPem : public ClsBase, public SystemCertsHolder {
 public:
  static ClsPem* createNew();  // null when memory runs out

  /// Loading adds to what is there.
  bool get_AppendMode() const { return m_appendMode; }
  void put_AppendMode(bool on) { m_appendMode = on; }
  /// The number of certificates.
  int32_t get_NumCerts() { return sizeOf(m_certs); }
  /// The number of revocation lists.
  int32_t get_NumCrls() { return sizeOf(m_crls); }
  /// The number of requests for certificates.
  int32_t get_NumCsrs() { return sizeOf(m_csrs); }
  /// The number of private keys.
  int32_t get_NumPrivateKeys() { return sizeOf(m_privateKeys); }
  /// The number of public keys.
  int32_t get_NumPublicKeys() { return sizeOf(m_publicKeys); }
  /// `pkcs8`, or `pkcs1` for the older form.
  void get_PrivateKeyFormat(XString& out);
  void put_PrivateKeyFormat(const XString& format);  // "pkcs1", or anything else for PKCS#8
  /// `pkcs8`, or `pkcs1` for the older form.
  void get_PublicKeyFormat(XString& out);
  void put_PublicKeyFormat(const XString& format);

  // Reading: cls_pem_read.cpp. A block that cannot be read makes the result false; the others are still added.
  /// Loads a PEM text. The password counts for encrypted keys. An item that can't be read makes it false; the others
  /// are there.
  bool LoadPem(const XString& text, const XString& password, ProgressEvent* events);
  /// Loads a PEM file: see `LoadPem`.
  bool LoadPemFile(const XString& path, const XString& password, ProgressEvent* events);
  /// Loads the certificates of a file of type `.p7b`, from its bytes.
  bool LoadP7b(const DataBuffer& bundle, ProgressEvent* events);
  /// Loads the certificates of a file of type `.p7b`.
  bool LoadP7bFile(const XString& path, ProgressEvent* events);

  // Single items: cls_pem.cpp.
  /// Adds a certificate, with its issuers if you like.
  bool AddCert(ClsCert* cert, bool includeChain);
  /// Adds an item from encoded text: `cert`, `privateKey`, `publicKey`, `csr` or `crl`.
  bool AddItem(const XString& itemType, const XString& encoding, const XString& itemData);
  /// Adds a private key.
  bool AddPrivateKey(ClsPrivateKey* key);
  /// Adds a private key with its certificates.
  bool AddPrivateKey2(ClsPrivateKey* key, ClsCertChain* chain);
  /// Adds a public key.
  bool AddPublicKey(ClsPublicKey* key);
  /// A certificate by its index.
  ClsCert* GetCert(int32_t index);
  /// A private key by its index.
  ClsPrivateKey* GetPrivateKey(int32_t index);
  /// A public key by its index.
  ClsPublicKey* GetPublicKey(int32_t index);
  /// Removes a certificate by its index.
  bool RemoveCert(int32_t index);
  /// Removes a private key by its index.
  bool RemovePrivateKey(int32_t index);
  /// Removes all items.
  bool Clear();

  // Writing: cls_pem_write.cpp.
  /// An item by its type and index, as encoded text. Keys have the subtypes `pkcs1` and `pkcs8`.
  bool GetEncodedItem(const XString& itemType, const XString& itemSubType, const XString& encoding, int32_t index,
                      XString& out);
  /// All of it as PEM.
  bool ToPem(XString& out);
  /// Parts of it as PEM. Keys are encrypted when `encryptAlg` is `aes128`, `aes192`, `aes256` or `3des`, and plain when
  /// it is empty.
  bool ToPemEx(bool extendedAttrs, bool noKeys, bool noCerts, bool noCaCerts, const XString& encryptAlg,
               const XString& password, XString& out);
  /// All of it as a key store for Java.
  ClsJavaKeyStore* ToJks(const XString& alias, const XString& password);
  /// All of it as a PFX file.
  ClsPfx* ToPfx();
  bool toXString(XString& out) override;  // as ToPem

  // For other classes. Each takes the lock. New objects are the caller's; an index out of range gives none.
  bool loadPem(std::string_view text, const XString& password, ProgressMonitor* monitor, LogBase& log);
  bool loadP7b(std::string_view bundle, ProgressMonitor* monitor, LogBase& log);
  bool addCertificate(Certificate* cert, LogBase& log);  // false for null
  bool addPrivateKey(ClsPrivateKey& key, LogBase& log);
  bool addPrivateKey2(ClsPrivateKey& key, ClsCertChain& chain, LogBase& log);
  Ref<Certificate> getCertificate(int index);
  ClsCert* getCert(int index, LogBase& log);
  bool getCsrDer(int index, DataBuffer& out);  // replaces out
  bool loadPrivateKey(int index, _qxPublicKey& key, LogBase& log);
  ClsPrivateKey* getClsPrivateKey(int index, LogBase& log);
  // For each certificate of the key, the best one first, the chain from it as far up as it goes. None is a failure.
  std::vector<Ref<ClsCertChain>> getPrivateKeyChains(int index, LogBase& log);
  void attachPrivateKeys(LogBase& log);  // gives each certificate the key that belongs to it

 private:
  template <class List>
  int32_t sizeOf(const List& list) {
    const CritSecExitor lock(this);
    return int32_t(list.size());
  }
  template <class List>
  static bool hasIndex(const List& list, int index, LogBase& log) {
    if (size_t(index) >= list.size()) log.LogError("There is no item with this index.");
    return size_t(index) < list.size();
  }

  void clearItems();
  bool addBlock(const PemBlock& block, const XString& password, int64_t& roundsLeft, ProgressMonitor* monitor,
                LogBase& log);
  bool addBundle(std::string_view bundle, ProgressMonitor* monitor, LogBase& log);
  bool addBareKey(std::string_view base64, LogBase& log);
  bool addKey(const _qxPublicKey& key, bool asPrivate, LogBase& log);
  bool writeKeys(PemExport form, StringBuffer& out, LogBase& log);
  bool toPem(PemExport form, XString& out, LogBase& log);
  bool toPlainPem(XString& out, LogBase& log);

  std::vector<std::unique_ptr<UnshroudedKey2>> m_privateKeys, m_publicKeys;
  std::vector<Ref<Certificate>> m_certs;
  TextMap<std::vector<Ref<Certificate>>> m_certsByKey;  // made when it is needed, emptied when m_certs changes
  std::vector<std::string> m_csrs, m_crls;              // base64, as it was read
  XString m_privateKeyFormat{"pkcs8"}, m_publicKeyFormat{"pkcs8"};
  std::atomic<bool> m_appendMode{false};
};

}  // namespace tolvane
