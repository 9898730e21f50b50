// The public class Dsa: one key, a hash, and its signature. Any thread may call it.
#pragma once
#include "core/call/cls_base.h"
#include "crypto/keys/public_key.h"

namespace tolvane {

class ClsDsa : public ClsBase {
 public:
  static ClsDsa* createNew();  // null when memory runs out

  int32_t get_GroupSize();  // of q in bits, for new keys
  void put_GroupSize(int32_t bits);
  void get_Hash(DataBuffer& out) { copyLocked(m_hash, out); }
  void put_Hash(const DataBuffer& hash) { copyLocked(hash, m_hash); }
  void get_Signature(DataBuffer& out) { copyLocked(m_signature, out); }
  void put_Signature(const DataBuffer& der) { copyLocked(der, m_signature); }
  // Empty without a DSA key.
  void get_HexP(XString& out) { getHex(&dsa_key::p, out); }
  void get_HexQ(XString& out) { getHex(&dsa_key::q, out); }
  void get_HexG(XString& out) { getHex(&dsa_key::g, out); }
  void get_HexY(XString& out) { getHex(&dsa_key::y, out); }
  void get_HexX(XString& out) { getHex(&dsa_key::x, out); }

  // Keys of any kind load; only a DSA key can then be used.
  bool FromDer(const DataBuffer& der) { return fromDer("FromDer", der); }
  bool FromPublicDer(const DataBuffer& der) { return fromDer("FromPublicDer", der); }
  bool FromDerFile(const XString& path) { return fromDerFile("FromDerFile", path); }
  bool FromPublicDerFile(const XString& path) { return fromDerFile("FromPublicDerFile", path); }
  bool FromPem(const XString& pem);
  bool FromPublicPem(const XString& pem);
  bool FromEncryptedPem(const XString& password, const XString& pem);
  bool FromXml(const XString& xml);

  // After a failure there is no key.
  bool GenKey(int32_t bits);
  bool GenKeyFromParamsDer(const DataBuffer& der);
  bool GenKeyFromParamsDerFile(const XString& path);
  bool GenKeyFromParamsPem(const XString& pem);
  bool GenKeyFromParamsPemFile(const XString& path);
  bool SetKeyExplicit(int32_t groupBytes, const XString& p, const XString& q, const XString& g, const XString& x);
  bool SetPubKeyExplicit(int32_t groupBytes, const XString& p, const XString& q, const XString& g, const XString& y);
  bool VerifyKey();

  // An unknown encoding stands for base64.
  bool SetEncodedHash(const XString& encoding, const XString& text);
  bool GetEncodedHash(const XString& encoding, XString& out);
  bool SetEncodedSignature(const XString& encoding, const XString& text);
  bool SetEncodedSignatureRS(const XString& encoding, const XString& r, const XString& s);
  bool GetEncodedSignature(const XString& encoding, XString& out);
  bool SignHash();
  bool Verify();

  bool ToDer(DataBuffer& out);
  bool ToDerFile(const XString& path);
  bool ToPem(XString& out);
  bool ToEncryptedPem(const XString& password, XString& out);
  bool ToPublicDer(DataBuffer& out);
  bool ToPublicDerFile(const XString& path);
  bool ToPublicPem(XString& out);
  bool ToXml(bool publicOnly, XString& out);

  // Files in the ANSI code page.
  bool LoadText(const XString& path, XString& out);
  bool SaveText(const XString& text, const XString& path);

 private:
  void copyLocked(const DataBuffer& from, DataBuffer& to);
  void getHex(mp_int dsa_key::*number, XString& out);
  bool fromDer(const char* method, const DataBuffer& der);
  bool fromDerFile(const char* method, const XString& path);
  template <class Make>
  bool replaceKey(const char* method, Make make);
  uint32_t groupBytes() const { return uint32_t(m_groupSize / 8); }
  const dsa_key* loadedKey(LogBase& log) const;  // null, with an error, when there is none

  _qxPublicKey m_key;
  DataBuffer m_hash;
  DataBuffer m_signature;
  int32_t m_groupSize = 160;
};

}  // namespace tolvane
