// The public class PublicKey: one public key, read and written in every usual form. Any thread may call it.
//
// The short form of an RSA key is PKCS#1, that of a curve key names the curve; the long form of both is the
// SubjectPublicKeyInfo, in which a curve is spelled out. Most programs want RSA keys long and curve keys short.
#pragma once
#include "core/call/cls_base.h"
#include "crypto/keys/public_key.h"

namespace tolvane {

class ClsPublicKey : public ClsBase {
 public:
  static ClsPublicKey* createNew();  // null when memory runs out

  int32_t get_KeySize();  // in bits, rounded up to bytes
  void get_KeyType(XString& out);

  bool LoadBase64(const XString& text);  // the same as LoadFromString
  bool LoadFromBinary(const DataBuffer& der);
  bool LoadFromString(const XString& text);  // PEM, JWK, XML or base64
  bool LoadFromFile(const XString& path);

  bool GetDer(bool shortForm, DataBuffer& out);
  bool GetEncoded(bool shortForm, const XString& encoding, XString& out);
  bool GetJwk(XString& out);
  bool GetJwkThumbprint(const XString& hashName, XString& out);
  bool GetPem(bool shortForm, XString& out);
  bool GetXml(XString& out);
  bool SaveDerFile(bool shortForm, const XString& path);
  bool SavePemFile(bool shortForm, const XString& path);
  bool SaveXmlFile(const XString& path);

  // For other classes. Each takes the lock.
  ClsPublicKey* cloneKey();
  bool copyPublicKeyTo(_qxPublicKey& holder, LogBase& log);
  bool getDer(DataBuffer& out, LogBase& log);  // the short form
  bool getXml(XString& out, LogBase& log);
  bool loadAnyDer(const DataBuffer& der, LogBase& log);
  bool loadEccPublicRaw(const DataBuffer& point, LogBase& log);
  bool loadXml(const XString& text, LogBase& log);  // or any other form of text

 private:
  _qxPublicKey m_key;
};

}  // namespace tolvane
