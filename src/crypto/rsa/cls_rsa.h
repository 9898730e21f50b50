// The public class Rsa: one RSA key, and encryption and signatures with it. Any thread may call it.
//
// Texts become bytes in the Charset; methods that end in ENC take or give the binary side as text in the EncodingMode.
// A BinData is changed only when the call succeeds. The "OpenSsl" methods sign short data as it is, without a hash, and
// recover it.
#pragma once
#include <atomic>

#include "core/call/cls_base.h"
#include "crypto/rsa/rsa_key.h"
#include "text/charset.h"
#include "text/cls_encode.h"

namespace tolvane {

class ClsBinData;
class ClsCert;
class ClsPrivateKey;
class ClsPublicKey;
class _qxPublicKey;

class ClsRsa : public ClsBase, private _clsEncode {
 public:
  ClsRsa();
  static ClsRsa* createNew();  // null when memory runs out

  void get_Charset(XString& out);
  void put_Charset(const XString& name);
  void get_EncodingMode(XString& out);
  void put_EncodingMode(const XString& name);
  bool get_LittleEndian() const { return m_littleEndian; }  // reverses signatures, and each 4 bytes of a cipher text
  void put_LittleEndian(bool on) { m_littleEndian = on; }
  bool get_NoUnpad() const { return m_noUnpad; }
  void put_NoUnpad(bool on) { m_noUnpad = on; }
  int32_t get_NumBits();
  void get_OaepHash(XString& out);
  void put_OaepHash(const XString& name);
  void get_OaepMgfHash(XString& out);
  void put_OaepMgfHash(const XString& name);
  bool get_OaepPadding() const { return m_oaepPadding; }  // for signatures that means PSS
  void put_OaepPadding(bool on) { m_oaepPadding = on; }

  // Keys: cls_rsa_keys.cpp.
  bool GenerateKey(int32_t numBits);  // 512 to 8192
  bool ImportPrivateKey(const XString& text);
  bool ImportPublicKey(const XString& text);
  bool ImportPrivateKeyObj(ClsPrivateKey* key);
  bool ImportPublicKeyObj(ClsPublicKey* key);
  bool ExportPrivateKey(XString& xml);
  bool ExportPublicKey(XString& xml);
  ClsPrivateKey* ExportPrivateKeyObj();
  ClsPublicKey* ExportPublicKeyObj();
  bool VerifyPrivateKey(const XString& text);
  bool SnkToXml(const XString& path, XString& xml);
  bool SetX509Cert(ClsCert* cert, bool usePrivateKey);

  // Data of any length, in as many blocks as it needs. For secrecy usePrivateKey is false to encrypt, true to decrypt.
  bool EncryptBd(ClsBinData* data, bool usePrivateKey);
  bool EncryptBytes(const DataBuffer& data, bool usePrivateKey, DataBuffer& out);
  bool EncryptBytesENC(const DataBuffer& data, bool usePrivateKey, XString& out);
  bool EncryptString(const XString& text, bool usePrivateKey, DataBuffer& out);
  bool EncryptStringENC(const XString& text, bool usePrivateKey, XString& out);
  bool DecryptBd(ClsBinData* data, bool usePrivateKey);
  bool DecryptBytes(const DataBuffer& data, bool usePrivateKey, DataBuffer& out);
  bool DecryptBytesENC(const XString& data, bool usePrivateKey, DataBuffer& out);
  bool DecryptString(const DataBuffer& data, bool usePrivateKey, XString& out);
  bool DecryptStringENC(const XString& data, bool usePrivateKey, XString& out);

  bool SignBd(ClsBinData* data, const XString& hashName, ClsBinData* signature);
  bool SignBytes(const DataBuffer& data, const XString& hashName, DataBuffer& out);
  bool SignBytesENC(const DataBuffer& data, const XString& hashName, XString& out);
  bool SignHash(const DataBuffer& hash, const XString& hashName, DataBuffer& out);
  bool SignHashENC(const XString& hash, const XString& hashName, XString& out);
  bool SignString(const XString& text, const XString& hashName, DataBuffer& out);
  bool SignStringENC(const XString& text, const XString& hashName, XString& out);
  // These take either padding and either byte order; those that hash also try the other usual hashes.
  bool VerifyBd(ClsBinData* data, const XString& hashName, ClsBinData* signature);
  bool VerifyBytes(const DataBuffer& data, const XString& hashName, const DataBuffer& signature);
  bool VerifyBytesENC(const DataBuffer& data, const XString& hashName, const XString& signature);
  bool VerifyHash(const DataBuffer& hash, const XString& hashName, const DataBuffer& signature);
  bool VerifyHashENC(const XString& hash, const XString& hashName, const XString& signature);
  bool VerifyString(const XString& text, const XString& hashName, const DataBuffer& signature);
  bool VerifyStringENC(const XString& text, const XString& hashName, const XString& signature);

  bool OpenSslSignBd(ClsBinData* data);
  bool OpenSslSignBytes(const DataBuffer& data, DataBuffer& out);
  bool OpenSslSignBytesENC(const DataBuffer& data, XString& out);
  bool OpenSslSignString(const XString& text, DataBuffer& out);
  bool OpenSslSignStringENC(const XString& text, XString& out);
  bool OpenSslVerifyBd(ClsBinData* signature);
  bool OpenSslVerifyBytes(const DataBuffer& signature, DataBuffer& out);
  bool OpenSslVerifyBytesENC(const XString& signature, DataBuffer& out);
  bool OpenSslVerifyString(const DataBuffer& signature, XString& out);
  bool OpenSslVerifyStringENC(const XString& signature, XString& out);

  // For other classes. They take the lock.
  bool importPrivateKeyObj(ClsPrivateKey& key, LogBase& log);
  bool importPublicKeyObj(ClsPublicKey& key, LogBase& log);
  bool hashAndSign(const DataBuffer& data, const char* hashName, DataBuffer& out, LogBase& log);

 private:
  class RsaFrame;  // of one method, from its input to its output

  bool takeKey(const _qxPublicKey& holder, LogBase& log);

  // The work behind the methods: cls_rsa_work.cpp. Outputs are replaced.
  bool rsaEncryptBytes(const DataBuffer& data, bool usePrivateKey, DataBuffer& out, LogBase& log) const;
  bool rsaDecryptBytes(const DataBuffer& data, bool usePrivateKey, DataBuffer& out, LogBase& log) const;
  bool rsaSignHash(const DataBuffer& hash, int hashId, DataBuffer& out, LogBase& log) const;
  bool rsaVerifyHash(const DataBuffer& hash, int hashId, const DataBuffer& signature, LogBase& log) const;
  bool rsaVerifyBytes(const DataBuffer& data, int hashId, const DataBuffer& signature, LogBase& log) const;
  bool verifyBytesDiscoverHash(const DataBuffer& data, int hashId, const DataBuffer& signature, LogBase& log) const;
  bool verifyWithEitherPadding(const DataBuffer& hash, int hashId, const DataBuffer& signature, const char* retryNote,
                               LogBase& log) const;
  bool openSslPadAndSign(const DataBuffer& data, DataBuffer& out, LogBase& log) const;
  bool openSslUnsignBytes(const DataBuffer& signature, DataBuffer& out, LogBase& log) const;
  void applyByteOrder(DataBuffer& signature, LogBase& log) const;

  std::atomic<bool> m_oaepPadding{false}, m_noUnpad{false}, m_littleEndian{false};
  int m_oaepHash = 1, m_mgfHash = 1;  // SHA-1
  _qxCharset m_textCharset;
  rsa_key m_key;
};

}  // namespace tolvane
