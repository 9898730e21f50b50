// The public class PrivateKey: one private key, read and written in every usual form, also under a password. Any thread
// may call it.
//
// "Pkcs1" stands for the traditional form of each kind of key: PKCS#1, the DSA sequence, SEC1. The loaders go by the
// content, not by their name, and a failed one leaves no key.
#pragma once
#include "core/call/cls_base.h"
#include "crypto/keys/public_key.h"

namespace tolvane {

class ClsBinData;
class ClsPublicKey;

class ClsPrivateKey : public ClsBase {
 public:
  enum Hint { kJwk = 0, kPkcs1 = 2, kPkcs8 = 3, kPem = 4, kXml = 5, kAnyFormat = 6 };  // what the caller expects

  static ClsPrivateKey* createNew();  // null when memory runs out

  int32_t get_BitLength();
  void get_KeyType(XString& out);          // "rsa", "dsa", "ecc", "ed25519" or "empty"
  void get_Pkcs8EncryptAlg(XString& out);  // "3des" at first, "aes128", "aes192" or "aes256"
  void put_Pkcs8EncryptAlg(const XString& name);

  // Loading: cls_private_key_load.cpp.
  bool LoadAnyFormat(ClsBinData* bytes, const XString& password);
  bool LoadEncryptedPem(const XString& pem, const XString& password);
  bool LoadEncryptedPemFile(const XString& path, const XString& password);
  bool LoadJwk(const XString& json);
  bool LoadPem(const XString& pem);
  bool LoadPemFile(const XString& path);
  bool LoadPkcs1(const DataBuffer& der);
  bool LoadPkcs1File(const XString& path);
  bool LoadPkcs8(const DataBuffer& der);
  bool LoadPkcs8Encrypted(const DataBuffer& der, const XString& password);
  bool LoadPkcs8EncryptedFile(const XString& path, const XString& password);
  bool LoadPkcs8File(const XString& path);
  bool LoadXml(const XString& xml);
  bool LoadXmlFile(const XString& path);

  bool GetJwk(XString& out);
  bool GetJwkThumbprint(const XString& hashName, XString& out);
  bool GetPkcs1(DataBuffer& out);
  bool GetPkcs1ENC(const XString& encoding, XString& out);
  bool GetPkcs1Pem(XString& out);
  bool GetPkcs8(DataBuffer& out);
  bool GetPkcs8ENC(const XString& encoding, XString& out);
  bool GetPkcs8Encrypted(const XString& password, DataBuffer& out);
  bool GetPkcs8EncryptedENC(const XString& encoding, const XString& password, XString& out);
  bool GetPkcs8EncryptedPem(const XString& password, XString& out);
  bool GetPkcs8Pem(XString& out);
  bool GetXml(XString& out);
  ClsPublicKey* GetPublicKey();

  bool SavePemFile(const XString& path);  // PKCS#8
  bool SavePkcs1File(const XString& path);
  bool SavePkcs8EncryptedFile(const XString& password, const XString& path);
  bool SavePkcs8EncryptedPemFile(const XString& password, const XString& path);
  bool SavePkcs8File(const XString& path);
  bool SavePkcs8PemFile(const XString& path);  // the traditional form, despite the name: scripts rely on it
  bool SaveXmlFile(const XString& path);

  // For other classes. Each takes the lock.
  ClsPrivateKey* cloneKey();
  bool copyKeyTo(_qxPublicKey& holder, LogBase& log);
  bool getPrivateKeyDer(DataBuffer& out, LogBase& log);  // the traditional form
  bool getJwkText(XString& out, LogBase& log);
  bool getXmlText(XString& out, LogBase& log);
  bool toJksProtectedKey(const XString& password, DataBuffer& out, LogBase& log);
  bool matchesPubKey(const DataBuffer& publicKeyDer, LogBase& log);
  // With the hints kPem and kXml a short text is taken for the name of a file: never pass on text from a peer.
  bool loadPrivateKey(std::string_view bytes, const XString& password, int hint, LogBase& log);
  bool loadAnyDer(const DataBuffer& der, LogBase& log);
  bool loadFromKeyHolder(const _qxPublicKey& holder, LogBase& log);
  bool loadJwk(const XString& json, LogBase& log) { return loadPrivateKey(json.view(), XString(), kJwk, log); }
  bool loadPrivateKeyPem(const XString& pem, LogBase& log) { return loadPrivateKey(pem.view(), XString(), kPem, log); }
  bool loadPrivateKeyXml(const XString& xml, LogBase& log) { return loadPrivateKey(xml.view(), XString(), kXml, log); }
  bool LoadRsaDer(const DataBuffer& der, LogBase& log);

  // "aes128", "aes192" or "aes256"; every other name means triple DES.
  static void pkcs8EncryptParams(const XString& name, int& cipherId, int& keyBits, int& ivLength);

 private:
  bool loadInFrame(const char* method, std::string_view bytes, const XString& password, Hint hint);
  bool readKeyFile(const XString& path, DataBuffer& out, LogBase& log);
  bool loadBinaryForms(const DataBuffer& bytes, const XString& password, int hint, LogBase& log);
  bool toEncryptedDer(const XString& password, DataBuffer& out, LogBase& log) const;
  bool toEncryptedPem(const XString& password, StringBuffer& out, LogBase& log) const;
  bool getPem(const char* method, bool traditional, XString& out);
  bool getEncodedDer(const char* method, bool traditional, const XString& encoding, XString& out);
  bool savePem(const char* method, bool traditional, const XString& path);
  bool saveDer(const char* method, bool traditional, const XString& path);

  XString m_pkcs8EncryptAlg{"3des"};
  _qxPublicKey m_key;
};

}  // namespace tolvane
