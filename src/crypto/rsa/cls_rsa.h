// The public class Rsa: one RSA key, and encryption and signatures with it. Any thread may call it.
//
// Texts become bytes in the Charset; methods that end in ENC take or give the binary side as text in the EncodingMode.
// A BinData is changed only when the call succeeds. The "OpenSsl" methods sign short data as it is, without a hash, and
// recover it.
#pragma once
#include <atomic>

#include "core/call/cls_base.h"
#include "crypto/named_algorithm.h"
#include "crypto/rsa/rsa_key.h"
#include "text/charset.h"
#include "text/cls_encode.h"

namespace tolvane {

class ClsBinData;
class ClsCert;
class ClsPrivateKey;
class ClsPublicKey;
class _qxPublicKey;

/// RSA encryption and signatures. Secrets are encrypted with `usePrivateKey` false, and decrypted with true.
/// - A hash that it does not know by name means SHA-1, and the log says so.
/// - Checks take either padding, and those that hash the data try the other usual hashes too, down to MD5. To hold a
///   signature to one hash, make that hash yourself and call `VerifyHash`.
class ClsRsa : public ClsBase, private _clsEncode {
 public:
  ClsRsa();
  static ClsRsa* createNew();  // null when memory runs out

  /// The charset of texts that are encrypted or signed.
  void get_Charset(XString& out);
  void put_Charset(const XString& name);
  /// How bytes look as text in methods ending in `ENC`: `base64`, as at first, `hex` and others.
  void get_EncodingMode(XString& out);
  void put_EncodingMode(const XString& name);
  /// Reverses the order of bytes, for some old programs.
  bool get_LittleEndian() const { return m_littleEndian; }
  void put_LittleEndian(bool on) { m_littleEndian = on; }
  /// Leaves the padding on what was decrypted.
  bool get_NoUnpad() const { return m_noUnpad; }
  void put_NoUnpad(bool on) { m_noUnpad = on; }
  /// The size of the key in bits.
  int32_t get_NumBits();
  /// The hash of OAEP padding, `sha1` at first.
  void get_OaepHash(XString& out);
  void put_OaepHash(const XString& name);
  /// The mask hash of OAEP padding, `sha1` at first.
  void get_OaepMgfHash(XString& out);
  void put_OaepMgfHash(const XString& name);
  /// Encrypts with OAEP padding and signs with PSS, in place of the older ones.
  bool get_OaepPadding() const { return m_oaepPadding; }
  void put_OaepPadding(bool on) { m_oaepPadding = on; }

  // Keys: cls_rsa_keys.cpp.
  /// Makes a new key of 512 to 8192 bits. Take at least 2048.
  bool GenerateKey(int32_t numBits);
  /// Reads a private key: PEM, XML, JWK.
  bool ImportPrivateKey(const XString& text);
  /// Reads a public key: PEM, XML, JWK.
  bool ImportPublicKey(const XString& text);
  /// Takes a private key.
  bool ImportPrivateKeyObj(ClsPrivateKey* key);
  /// Takes a public key.
  bool ImportPublicKeyObj(ClsPublicKey* key);
  /// The private key as XML.
  bool ExportPrivateKey(XString& xml);
  /// The public key as XML.
  bool ExportPublicKey(XString& xml);
  /// The private key.
  ClsPrivateKey* ExportPrivateKeyObj();
  /// The public key.
  ClsPublicKey* ExportPublicKeyObj();
  /// Whether a text holds a valid private key.
  bool VerifyPrivateKey(const XString& text);
  /// The key in a file of type `.snk`, as XML.
  bool SnkToXml(const XString& path, XString& xml);
  /// Takes the key of a certificate.
  bool SetX509Cert(ClsCert* cert, bool usePrivateKey);

  // Data of any length, in as many blocks as it needs. For secrecy usePrivateKey is false to encrypt, true to decrypt.
  /// Encrypts the bytes of a `BinData`.
  bool EncryptBd(ClsBinData* data, bool usePrivateKey);
  /// Encrypts bytes.
  bool EncryptBytes(const DataBuffer& data, bool usePrivateKey, DataBuffer& out);
  /// Encrypts bytes and gives encoded text.
  bool EncryptBytesENC(const DataBuffer& data, bool usePrivateKey, XString& out);
  /// Encrypts a text and gives bytes.
  bool EncryptString(const XString& text, bool usePrivateKey, DataBuffer& out);
  /// Encrypts a text and gives encoded text.
  bool EncryptStringENC(const XString& text, bool usePrivateKey, XString& out);
  /// Decrypts the bytes of a `BinData`.
  bool DecryptBd(ClsBinData* data, bool usePrivateKey);
  /// Decrypts bytes.
  bool DecryptBytes(const DataBuffer& data, bool usePrivateKey, DataBuffer& out);
  /// Decrypts encoded text and gives bytes.
  bool DecryptBytesENC(const XString& data, bool usePrivateKey, DataBuffer& out);
  /// Decrypts bytes that hold a text.
  bool DecryptString(const DataBuffer& data, bool usePrivateKey, XString& out);
  /// Decrypts encoded text that holds a text.
  bool DecryptStringENC(const XString& data, bool usePrivateKey, XString& out);

  /// Signs a `BinData` and puts the signature into another one.
  bool SignBd(ClsBinData* data, const XString& hashName, ClsBinData* signature);
  /// The signature of bytes, with a hash such as `sha256`.
  bool SignBytes(const DataBuffer& data, const XString& hashName, DataBuffer& out);
  /// The signature of bytes, as encoded text.
  bool SignBytesENC(const DataBuffer& data, const XString& hashName, XString& out);
  /// The signature of a hash that you have made.
  bool SignHash(const DataBuffer& hash, const XString& hashName, DataBuffer& out);
  /// The signature of a hash, both as encoded text.
  bool SignHashENC(const XString& hash, const XString& hashName, XString& out);
  /// The signature of a text.
  bool SignString(const XString& text, const XString& hashName, DataBuffer& out);
  /// The signature of a text, as encoded text.
  bool SignStringENC(const XString& text, const XString& hashName, XString& out);
  // These take either padding and either byte order; those that hash also try the other usual hashes.
  /// Whether a signature fits a `BinData`.
  bool VerifyBd(ClsBinData* data, const XString& hashName, ClsBinData* signature);
  /// Whether a signature fits bytes.
  bool VerifyBytes(const DataBuffer& data, const XString& hashName, const DataBuffer& signature);
  /// Whether a signature fits bytes, with the signature as encoded text.
  bool VerifyBytesENC(const DataBuffer& data, const XString& hashName, const XString& signature);
  /// Whether a signature fits a hash that you have made.
  bool VerifyHash(const DataBuffer& hash, const XString& hashName, const DataBuffer& signature);
  /// Whether a signature fits a hash, both as encoded text.
  bool VerifyHashENC(const XString& hash, const XString& hashName, const XString& signature);
  /// Whether a signature fits a text.
  bool VerifyString(const XString& text, const XString& hashName, const DataBuffer& signature);
  /// Whether a signature fits a text, with the signature as encoded text.
  bool VerifyStringENC(const XString& text, const XString& hashName, const XString& signature);

  /// Replaces the bytes of a `BinData` by their signature without a hash, as `openssl rsautl -sign` does.
  bool OpenSslSignBd(ClsBinData* data);
  /// Signs bytes without a hash, as `openssl rsautl -sign` does.
  bool OpenSslSignBytes(const DataBuffer& data, DataBuffer& out);
  /// Signs bytes without a hash and gives encoded text.
  bool OpenSslSignBytesENC(const DataBuffer& data, XString& out);
  /// Signs a text without a hash.
  bool OpenSslSignString(const XString& text, DataBuffer& out);
  /// Signs a text without a hash and gives encoded text.
  bool OpenSslSignStringENC(const XString& text, XString& out);
  /// Replaces a signature without a hash by the data in it.
  bool OpenSslVerifyBd(ClsBinData* signature);
  /// The data in a signature without a hash.
  bool OpenSslVerifyBytes(const DataBuffer& signature, DataBuffer& out);
  /// The data in a signature without a hash, which is given as encoded text.
  bool OpenSslVerifyBytesENC(const XString& signature, DataBuffer& out);
  /// The text in a signature without a hash.
  bool OpenSslVerifyString(const DataBuffer& signature, XString& out);
  /// The text in a signature without a hash, which is given as encoded text.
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
  NamedAlgorithm m_oaepHash = 1, m_mgfHash = 1;  // SHA-1
  _qxCharset m_textCharset;
  rsa_key m_key;
};

}  // namespace tolvane
