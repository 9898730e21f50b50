// The public class Crypt2: hashing, MACs, encryption, key derivation and signatures, each chosen by a few properties
// that the methods read when they are called. Any thread may call it.
//
// The end of a method's name says what it takes and gives. ENC: bytes as text in EncodingMode. String: text, whose
// bytes are those of Charset. Encoded: such text in and out. Bd, Sb, Secure, Stream: an object of that class.
#pragma once
#include <atomic>
#include <functional>
#include <map>
#include <memory>

#include "core/bytes/secure_data.h"
#include "crypto/cipher/cipher.h"
#include "crypto/secret.h"
#include "io/cls_file_helpers.h"
#include "pki/certstore/system_certs.h"
#include "pki/cms/cades_settings.h"
#include "pki/cms/last_signer.h"
#include "pki/crypt2/chosen_digest.h"
#include "text/charset.h"
#include "text/cls_encode.h"

namespace tolvane {

class ClsBinData;
class ClsPrivateKey;
class ClsSecureString;
class ClsStream;
class ClsStringBuilder;
class ClsXmlCertVault;
class ProgressEvent;

class ClsCrypt2 : public ClsFileHelpers,
                  public _clsEncode,
                  public _clsCades,
                  public _clsLastSignerCerts,
                  public SystemCertsHolder {
 public:
  static ClsCrypt2* createNew();  // null when memory runs out

  // ---- settings: cls_crypt2.cpp. Numbers and flags take no lock, so that they don't wait for a running task ----

  int32_t get_BCryptWorkFactor() const { return m_bcryptCost; }
  void put_BCryptWorkFactor(int32_t cost);  // 4 to 31
  int32_t get_BlockSize() const;
  void get_Charset(XString& out);
  void put_Charset(const XString& name);
  void get_CipherMode(XString& out);  // "cbc" at first, "gcm", "ctr", "cfb", "ofb", "aead"; any other name is "ecb"
  void put_CipherMode(const XString& name);
  // "aes" at first and for unknown names, "twofish", "blowfish2", "des", "3des", "rc2", "arc4", "chacha20", "none";
  // "pbes1" and "pbes2" take PbesPassword, and "pki" certificates.
  void get_CryptAlgorithm(XString& out);
  void put_CryptAlgorithm(const XString& name);
  bool get_FirstChunk() const { return m_firstChunk; }
  void put_FirstChunk(bool on) { m_firstChunk = on; }
  void get_HashAlgorithm(XString& out) const;  // "sha1" at first; HAVAL takes its length from KeyLength
  void put_HashAlgorithm(const XString& name);
  int32_t get_HavalRounds() const { return m_havalRounds; }
  void put_HavalRounds(int32_t rounds);  // 3 to 5
  bool get_IncludeCertChain() const { return m_includeCertChain; }
  void put_IncludeCertChain(bool on) { m_includeCertChain = on; }
  int32_t get_InitialCount();  // the first block counter of ChaCha20
  void put_InitialCount(int32_t count);
  int32_t get_IterationCount() const { return m_iterationCount; }  // with Salt, for "pbes1" and "pbes2"
  void put_IterationCount(int32_t count);                          // at least 1
  void get_IV(DataBuffer& out);                                    // at most 16 bytes count
  void put_IV(const DataBuffer& iv);
  int32_t get_KeyLength();  // in bits, 256 at first
  void put_KeyLength(int32_t bits);
  bool get_LastChunk() const { return m_lastChunk; }
  void put_LastChunk(bool on) { m_lastChunk = on; }
  void get_MacAlgorithm(XString& out) const;  // "hmac" with HashAlgorithm, or "poly1305"
  void put_MacAlgorithm(const XString& name);
  void get_OaepHash(XString& out) const;
  void put_OaepHash(const XString& name);
  void get_OaepMgfHash(XString& out) const;
  void put_OaepMgfHash(const XString& name);
  bool get_OaepPadding() const { return m_oaepPadding; }
  void put_OaepPadding(bool on) { m_oaepPadding = on; }
  int32_t get_PaddingScheme();  // 0 PKCS#7, 1 ISO 10126, 2 random, 3 zeros, 4 spaces; only 0 and 1 come off again
  void put_PaddingScheme(int32_t scheme);
  void get_PbesAlgorithm(XString& out);  // the cipher behind "pbes1" and "pbes2"
  void put_PbesAlgorithm(const XString& name);
  void get_PbesPassword(XString& out);
  void put_PbesPassword(const XString& password);
  void get_Pkcs7CryptAlg(XString& out) const;  // the cipher behind "pki"
  void put_Pkcs7CryptAlg(const XString& name);
  int32_t get_Rc2EffectiveKeyLength();
  void put_Rc2EffectiveKeyLength(int32_t bits);
  void get_Salt(DataBuffer& out);
  void put_Salt(const DataBuffer& salt);
  void get_SecretKey(DataBuffer& out);  // setting it leaves KeyLength as it is
  void put_SecretKey(const DataBuffer& key);
  void get_SigningAlg(XString& out) const;  // "PKCS1-V1_5" or "RSASSA-PSS"
  void put_SigningAlg(const XString& name);

  bool GetEncodedAad(const XString& encoding, XString& out);
  bool GetEncodedAuthTag(const XString& encoding, XString& out);  // GCM: after encrypting; set it before decrypting
  bool GetEncodedIV(const XString& encoding, XString& out);
  bool GetEncodedKey(const XString& encoding, XString& out);
  bool GetEncodedSalt(const XString& encoding, XString& out);
  bool SetEncodedAad(const XString& aad, const XString& encoding);
  bool SetEncodedAuthTag(const XString& tag, const XString& encoding);
  bool SetEncodedIV(const XString& iv, const XString& encoding);
  bool SetEncodedKey(const XString& key, const XString& encoding);  // sets KeyLength too
  bool SetEncodedSalt(const XString& salt, const XString& encoding);
  bool SetMacKeyBytes(const DataBuffer& key);
  bool SetMacKeyEncoded(const XString& key, const XString& encoding);
  bool SetMacKeyString(const XString& key);
  void RandomizeIV();  // one block; ChaCha20 needs 12 bytes, which the script sets itself
  void RandomizeKey();

  // ---- encryption in memory: crypt2_cipher.cpp. Each call is a whole message, or the piece of one that FirstChunk and
  // LastChunk say. An object that is given stays as it was when the call fails ----

  bool EncryptBd(ClsBinData* data);
  bool EncryptBytes(const DataBuffer& data, DataBuffer& out);
  bool EncryptBytesENC(const DataBuffer& data, XString& out);
  bool EncryptEncoded(const XString& data, XString& out);
  bool EncryptSb(ClsStringBuilder* text, ClsBinData* out);
  bool EncryptSecureENC(ClsSecureString* text, XString& out);
  bool EncryptString(const XString& text, DataBuffer& out);
  bool EncryptStringENC(const XString& text, XString& out);
  bool DecryptBd(ClsBinData* data);
  bool DecryptBytes(const DataBuffer& data, DataBuffer& out);
  bool DecryptBytesENC(const XString& data, DataBuffer& out);
  bool DecryptEncoded(const XString& data, XString& out);
  bool DecryptSb(ClsBinData* data, ClsStringBuilder* out);
  bool DecryptSecureENC(const XString& data, ClsSecureString* out);
  bool DecryptString(const DataBuffer& data, XString& out);
  bool DecryptStringENC(const XString& data, XString& out);

  // ---- files and streams, always as one message: crypt2_file.cpp, crypt2_stream.cpp. Both paths may be the same ----

  bool QxEncryptFile(const XString& inPath, const XString& outPath, ProgressEvent* events);
  bool QxDecryptFile(const XString& inPath, const XString& outPath, ProgressEvent* events);
  bool EncryptStream(ClsStream* stream, ProgressEvent* events);
  bool DecryptStream(ClsStream* stream, ProgressEvent* events);

  // ---- digests, MACs and checksums: crypt2_hash.cpp ----

  bool HashBdENC(ClsBinData* data, XString& out);
  bool HashBytes(const DataBuffer& data, DataBuffer& out);
  bool HashBytesENC(const DataBuffer& data, XString& out);
  bool HashFile(const XString& path, DataBuffer& out, ProgressEvent* events);
  bool HashFileENC(const XString& path, XString& out, ProgressEvent* events);
  bool HashString(const XString& text, DataBuffer& out);
  bool HashStringENC(const XString& text, XString& out);
  bool HashBeginBytes(const DataBuffer& data);
  bool HashBeginString(const XString& text);
  bool HashMoreBytes(const DataBuffer& data);
  bool HashMoreString(const XString& text);
  bool HashFinal(DataBuffer& out);  // empty when nothing was begun
  bool HashFinalENC(XString& out);
  bool MacBdENC(ClsBinData* data, XString& out);
  bool MacBytes(const DataBuffer& data, DataBuffer& out);
  bool MacBytesENC(const DataBuffer& data, XString& out);
  bool MacString(const XString& text, DataBuffer& out);
  bool MacStringENC(const XString& text, XString& out);
  int32_t CrcBytes(const XString& algorithm, const DataBuffer& data);  // CRC-32, whatever the name
  uint32_t CrcFile(const XString& algorithm, const XString& path, ProgressEvent* events);

  // ---- encodings, charsets and compression: crypt2_encode.cpp ----

  bool Encode(const DataBuffer& data, const XString& encoding, XString& out);
  bool Decode(const XString& text, const XString& encoding, DataBuffer& out);
  bool EncodeString(const XString& text, const XString& charset, const XString& encoding, XString& out);
  bool DecodeString(const XString& text, const XString& charset, const XString& encoding, XString& out);
  bool ReEncode(const XString& text, const XString& fromEncoding, const XString& toEncoding, XString& out);
  bool EncodeInt(int32_t value, int32_t numBytes, bool littleEndian, const XString& encoding, XString& out);
  bool BytesToString(const DataBuffer& data, const XString& charset, XString& out);
  bool StringToBytes(const XString& text, const XString& charset, DataBuffer& out);
  bool TrimEndingWith(const XString& text, const XString& ending, XString& out);
  bool ByteSwap4321(const DataBuffer& data, DataBuffer& out);
  bool CompressBytes(const DataBuffer& data, DataBuffer& out);
  bool CompressBytesENC(const DataBuffer& data, XString& out);
  bool CompressString(const XString& text, DataBuffer& out);
  bool CompressStringENC(const XString& text, XString& out);
  bool InflateBytes(const DataBuffer& data, DataBuffer& out);
  bool InflateBytesENC(const XString& data, DataBuffer& out);
  bool InflateString(const DataBuffer& data, XString& out);
  bool InflateStringENC(const XString& data, XString& out);

  // ---- passwords, keys and random values: crypt2_kdf.cpp ----

  // These three have no salt and cost a guesser nothing: new data takes its key from Pbkdf2.
  bool SetSecretKeyViaPassword(const XString& password);
  bool GenerateSecretKey(const XString& password, DataBuffer& out);
  bool GenEncodedSecretKey(const XString& password, const XString& encoding, XString& out);
  // The form of the password is a charset, "hex" or "base64". The encoding is that of the salt and of the result.
  bool Pbkdf1(const XString& password, const XString& form, const XString& hashName, const XString& salt,
              int32_t rounds, int32_t keyBits, const XString& encoding, XString& out);
  bool Pbkdf2(const XString& password, const XString& form, const XString& hashName, const XString& salt,
              int32_t rounds, int32_t keyBits, const XString& encoding, XString& out);
  bool MySqlAesEncrypt(const XString& text, const XString& key, XString& out);
  bool MySqlAesDecrypt(const XString& hex, const XString& key, XString& out);
  bool AesKeyWrap(const XString& kek, const XString& keyData, const XString& encoding, XString& out);
  bool AesKeyUnwrap(const XString& kek, const XString& wrapped, const XString& encoding, XString& out);
  bool BCryptHash(const XString& password, XString& out);
  bool BCryptVerify(const XString& password, const XString& hash);
  bool GenRandomBytesENC(int32_t count, XString& out);
  bool GenerateUuid(XString& out);

  // ---- one-time passwords: crypt2_otp.cpp. An offset outside the MAC asks for the usual dynamic one ----

  bool Hotp(const XString& secret, const XString& secretEncoding, const XString& counterHex, int32_t digits,
            int32_t offset, const XString& hashName, XString& out);
  // The times are seconds since 1970; empty texts stand for 0 and for the present. What authenticator apps show is
  // Totp(secret, "base32", "", "", 30, 6, -1, "sha1").
  bool Totp(const XString& secret, const XString& secretEncoding, const XString& startTime, const XString& now,
            int32_t stepSeconds, int32_t digits, int32_t offset, const XString& hashName, XString& out);

  // ---- CMS signatures, detached or, if called opaque or P7M, around their data: crypt2_sign.cpp ----

  bool SetSigningCert(ClsCert* cert);  // after a failure there is none
  bool SetSigningCert2(ClsCert* cert, ClsPrivateKey* key);
  bool SignBdENC(ClsBinData* data, XString& out);
  bool SignBytes(const DataBuffer& data, DataBuffer& out);
  bool SignBytesENC(const DataBuffer& data, XString& out);
  bool SignSbENC(ClsStringBuilder* text, XString& out);
  bool SignString(const XString& text, DataBuffer& out);
  bool SignStringENC(const XString& text, XString& out);
  bool CreateDetachedSignature(const XString& inPath, const XString& signaturePath);
  bool CreateP7S(const XString& inPath, const XString& signaturePath);
  bool OpaqueSignBd(ClsBinData* data);
  bool OpaqueSignBytes(const DataBuffer& data, DataBuffer& out);
  bool OpaqueSignBytesENC(const DataBuffer& data, XString& out);
  bool OpaqueSignString(const XString& text, DataBuffer& out);
  bool OpaqueSignStringENC(const XString& text, XString& out);
  bool CreateP7M(const XString& inPath, const XString& outPath);

  // ---- verifying them: crypt2_verify.cpp. Success proves a signer's key, not that the signer deserves trust. Data
  // comes out only when it is verified ----

  bool SetVerifyCert(ClsCert* cert);  // from now on only what came through here counts as a signer
  bool VerifyBdENC(ClsBinData* data, const XString& signature);
  bool VerifyBytes(const DataBuffer& data, const DataBuffer& signature);
  bool VerifyBytesENC(const DataBuffer& data, const XString& signature);
  bool VerifySbENC(ClsStringBuilder* text, const XString& signature);
  bool VerifyString(const XString& text, const DataBuffer& signature);
  bool VerifyStringENC(const XString& text, const XString& signature);
  bool VerifyDetachedSignature(const XString& dataPath, const XString& signaturePath);
  bool VerifyP7S(const XString& dataPath, const XString& signaturePath);  // this and the next six also take PEM
  bool OpaqueVerifyBd(ClsBinData* data);
  bool OpaqueVerifyBytes(const DataBuffer& signedData, DataBuffer& out);
  bool OpaqueVerifyBytesENC(const XString& signedData, DataBuffer& out);
  bool OpaqueVerifyString(const DataBuffer& signedData, XString& out);
  bool OpaqueVerifyStringENC(const XString& signedData, XString& out);
  bool VerifyP7M(const XString& signedPath, const XString& outPath);

  // The index counts the signers that the last verification left.
  ClsCert* GetLastCert();
  ClsCert* GetSignerCert(int32_t index);
  ClsCertChain* GetSignerCertChain(int32_t index);
  bool HasSignatureSigningTime(int32_t index);
  bool GetSignatureSigningTimeStr(int32_t index, XString& out);
  // The index counts all signers of the given message, and nothing is verified.
  bool GetSignedAttributes(int32_t index, ClsBinData* signature, ClsStringBuilder* out);
  bool Pkcs7ExtractDigest(int32_t index, const XString& signature, XString& out);

  // ---- the certificates and keys of the algorithm "pki": crypt2_pki.cpp ----

  bool AddEncryptCert(ClsCert* cert);
  bool SetEncryptCert(ClsCert* cert);
  void ClearEncryptCerts();
  bool SetDecryptCert(ClsCert* cert);  // without one, the key is sought among all that the object was given
  bool SetDecryptCert2(ClsCert* cert, ClsPrivateKey* key);
  ClsCert* GetDecryptCert();  // the one that opened the last message
  bool AddPfxSourceData(const DataBuffer& pfx, const XString& password);
  bool AddPfxSourceFile(const XString& path, const XString& password);
  bool UseCertVault(ClsXmlCertVault* vault);

 private:
  // In this class LastJsonData tells of the last call alone.
  struct Crypt2Frame : MethodFrame {
    Crypt2Frame(ClsCrypt2& object, const char* method) : MethodFrame(object, method) { log.releaseLastJsonData(); }
  };
  struct VerifyFrame;
  using TakeContent = std::function<bool(const DataBuffer&)>;  // which is verified, and lent for the call
  enum class SignatureForm : bool { Detached, Opaque };
  enum class Direction : bool { Decrypt, Encrypt };
  struct Piece {  // of a message
    bool isFirst, isLast;
  };

  ClsCrypt2();

  // Text in Charset and in EncodingMode. The bytes of a text may be lent by it.
  bool textToBytes(const XString& text, DataBuffer& out, LogBase& log) const;
  bool bytesToText(const DataBuffer& bytes, XString& out, LogBase& log) const;     // into an empty text
  bool secretToBytes(const XString& secret, DataBuffer& out, LogBase& log) const;  // without a byte-order mark
  bool encodeResult(const DataBuffer& bytes, XString& out, LogBase& log) const;
  bool decodeInput(const XString& text, DataBuffer& out, LogBase& log);    // false when a text gives no bytes
  bool decodeMessage(const XString& text, DataBuffer& out, LogBase& log);  // the same, and it may be PEM
  bool decodeCipherText(const XString& text, DataBuffer& out, LogBase& log);
  void logCryptDetails(uint32_t numPlainBytes, LogBase& log) const;

  // Encryption. All replace the output.
  bool encryptBytesNew(const DataBuffer& in, DataBuffer& out, LogBase& log);
  bool decryptBytesNew(const DataBuffer& in, DataBuffer& out, LogBase& log);
  bool crypt(Direction direction, Piece piece, const DataBuffer& in, DataBuffer& out, LogBase& log);
  bool cryptSymmetric(Direction direction, Piece piece, const DataBuffer& in, DataBuffer& out, LogBase& log);
  bool decryptSymmetric(Piece piece, const DataBuffer& in, DataBuffer& out, LogBase& log);
  bool cryptPbes(Direction direction, const DataBuffer& in, DataBuffer& out, LogBase& log);
  bool getPbesPassword(Direction direction, DataBuffer& out, LogBase& log);
  bool encryptPki(const DataBuffer& in, DataBuffer& out, LogBase& log);
  bool decryptPkcs7(const DataBuffer& in, DataBuffer& out, LogBase& log);
  bool takesWholeMessagesOnly() const;
  bool checkCipherAndKey(LogBase& log) const;
  bool beginRun(Direction direction, LogBase& log);
  bool checkOpenSslEnc(std::string_view& data, LogBase& log);
  bool encryptText(const XString& text, XString& out, LogBase& log);
  bool decryptText(const XString& data, XString& out, LogBase& log);
  bool qxEncDecFile(Direction direction, const XString& inPath, const XString& outPath, ProgressEvent* events,
                    LogBase& log);
  bool cryptStream(Direction direction, ClsStream* stream, ProgressEvent* events, LogBase& log);
  bool pump(Direction direction, ClsStream& stream, ProgressMonitor* monitor, LogBase& log);

  std::optional<ChosenDigest> newDigest(LogBase& log);
  bool hashBytes(const DataBuffer& data, DataBuffer& out, LogBase& log);
  bool hashFile(const XString& path, DataBuffer& out, ProgressEvent* events, LogBase& log);
  bool hashPiece(bool isFirst, const DataBuffer& data, LogBase& log);
  bool hashFinal(DataBuffer& out, LogBase& log);
  bool macBytes(const DataBuffer& data, DataBuffer& out, LogBase& log) const;
  bool generateSecretKey(const XString& password, DataBuffer& out, LogBase& log);

  // Certificates and signatures. A text in the place of a signature is in EncodingMode.
  Ref<Certificate> takeCert(ClsCert* cert, LogBase& log);  // and learns the certificates that it knows
  bool setSigningCert(ClsCert* cert, LogBase& log);
  bool addEncryptCert(ClsCert* cert, LogBase& log);
  bool setDecryptCert(ClsCert* cert, LogBase& log);
  bool getDecryptKey(DataBuffer& keyDer, LogBase& log);
  bool sign(SignatureForm form, DataSource& data, uint64_t size, DataBuffer& out, LogBase& log);
  bool sign(SignatureForm form, const DataBuffer& data, DataBuffer& out, LogBase& log);
  bool sign(SignatureForm form, const DataBuffer& data, XString& out, LogBase& log);
  template <class Output>
  bool signText(SignatureForm form, const XString& text, Output& out, LogBase& log);
  bool signFile(SignatureForm form, const XString& inPath, const XString& outPath, LogBase& log);
  bool loadSignature(const DataBuffer& bytes, Pkcs7& message, LogBase& log);
  bool verifyDetached(DataSource& data, const DataBuffer& signature, LogBase& log);
  bool verifyDetached(const DataBuffer& data, const DataBuffer& signature, LogBase& log);
  bool verifyDetached(const DataBuffer& data, const XString& signature, LogBase& log);
  template <class Signature>
  bool verifyText(const XString& text, const Signature& signature, LogBase& log);
  bool verifyFile(const XString& path, const DataBuffer& signature, LogBase& log);
  bool verifyOpaqueSignature(const DataBuffer& signedData, const TakeContent& take, LogBase& log);
  bool verifyOpaqueSignature(const XString& signedData, const TakeContent& take, LogBase& log);

  _qxCharset m_charset;

  StringBuffer m_cipherName{"aes"};  // as the script wrote it
  std::atomic<int32_t> m_cipherId{kCipherAes};
  _qxSymSettings m_symmetric;
  std::atomic<bool> m_firstChunk{true}, m_lastChunk{true};
  struct Run {  // a message that comes in pieces
    std::unique_ptr<_qxCrypt> cipher;
    _qxCryptContext context;
  };
  std::unique_ptr<Run> m_run;
  bool m_isSaltedMessage = false;  // the one that is being decrypted came from `openssl enc`

  std::atomic<int32_t> m_hashId{kHashSha1};
  std::atomic<int32_t> m_havalRounds{3};
  std::map<int32_t, ChosenDigest> m_openDigests;  // one for each family of hashes
  std::atomic<int32_t> m_macId{kMacHmac};
  SecretBytes m_macKey;

  SecretBytes m_protectionKey;               // of what lies encrypted in memory
  std::optional<qxSecureString> m_password;  // of SetSecretKeyViaPassword
  XBurnAfterUsing m_pbesPassword;
  XString m_pbesAlgorithm{"des"};
  DataBuffer m_salt;
  std::atomic<int32_t> m_iterationCount{1024};
  std::atomic<int32_t> m_bcryptCost{10};

  std::atomic<bool> m_includeCertChain{true};
  std::atomic<bool> m_signWithPss{false};
  std::atomic<int32_t> m_pkcs7CipherId{kCipherAes};
  std::atomic<bool> m_oaepPadding{false};
  std::atomic<int32_t> m_oaepHashId{kHashSha256}, m_oaepMgfHashId{kHashSha1};
  Ref<Certificate> m_signingCert, m_decryptCert, m_lastDecryptCert;
  std::vector<Ref<Certificate>> m_verifyCerts, m_encryptCerts;
  qxSecureData m_decryptKey;  // given beside m_decryptCert
};

}  // namespace tolvane
