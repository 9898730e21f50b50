// The keys and certificates that the KeyInfo of a signature holds or names. Anybody can write a KeyInfo: its key proves
// that a document is whole, and only the first certificate, once the script trusts it, says who signed. An object is
// for one thread at a time.
#pragma once
#include <functional>
#include <set>

#include "pki/certstore/system_certs.h"

namespace tolvane {

class TreeNode;

class SigKeyInfo {
 public:
  using IsSigner = std::function<bool(const _qxPublicKey&)>;  // whether the key verifies the signature

  // Takes the lock of the signature's tree.
  SigKeyInfo(TreeNode& signature, SystemCerts& sources, const IsSigner& isSigner, LogBase& log);

  const std::vector<Ref<TolvaneX509>>& certificates() const { return m_certificates; }  // the signer's first
  bool isUnderstood() const { return m_isUnderstood; }  // false for a token reference that leads nowhere
  // That of the first certificate, or else the first key value. False when there is none, or when they disagree.
  bool getKey(_qxPublicKey& key, LogBase& log) const;

 private:
  struct KeyValue {
    const char* kind;
    std::string xml;
  };
  struct Texts;

  void addEmbedded(const std::vector<std::string>& texts, LogBase& log);
  void addByIssuerAndSerial(const std::string& issuer, const std::string& serial, LogBase& log);
  void addBySubject(const std::string& subject, LogBase& log);
  void addNamedSigner(const Texts& texts, const IsSigner& isSigner, LogBase& log);
  void addByKeyId(const std::string& keyId, LogBase& log);
  bool addToken(const Texts& texts, const IsSigner& isSigner, LogBase& log);
  void addFound(const Certificate* found);

  SystemCerts& m_sources;
  std::vector<KeyValue> m_keyValues;
  std::vector<Ref<TolvaneX509>> m_certificates;
  std::set<std::string> m_embeddedNames;  // which need not be looked up
  bool m_isUnderstood = true;
};

}  // namespace tolvane
