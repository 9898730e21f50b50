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

/// Encrypts, hashes, signs and encodes. Set the algorithm first: under a name that is not known nothing is encrypted,
/// hashed or signed. Names ending in `ENC` take or give encoded text: see `EncodingMode`.
/// - Give every message an `IV` of its own (`RandomizeIV`). One that was never set is all zeros, in GCM too, and a
///   `SecretKey` that is too short is filled with zeros.
/// - CBC and ECB data that is decrypted with a wrong key gives garbage, not a failure: use GCM where that matters.
///   PBES, MySQL and `openssl enc` data fail under a wrong password, but for once in 256 times and with stream ciphers.
/// - `DecryptBytes` and its like also read what `openssl enc` has made of a password, without `-pbkdf2`: call
///   `SetSecretKeyViaPassword`, and set `HashAlgorithm` to the hash that it took, mostly `sha256`.
/// - With `FirstChunk` and `LastChunk` the last piece may be empty. In the mode `aead` the tag then follows the last piece,
///   also when there is only one.
/// - An envelope does not prove that its content is unaltered: sign it as well, and don't tell a sender whether his
///   message could be opened.
class ClsCrypt2 : public ClsFileHelpers,
                  public _clsEncode,
                  public _clsCades,
                  public _clsLastSignerCerts,
                  public SystemCertsHolder {
 public:
  static ClsCrypt2* createNew();  // null when memory runs out

  // ---- settings: cls_crypt2.cpp. Numbers and flags take no lock, so that they don't wait for a running task ----

  /// How much work `BCryptHash` makes, 10 at first. One more doubles it.
  int32_t get_BCryptWorkFactor() const { return m_bcryptCost; }
  void put_BCryptWorkFactor(int32_t cost);  // 4 to 31
  /// The bytes of a block of the cipher.
  int32_t get_BlockSize() const;
  /// The charset of texts that are encrypted, hashed or signed: `ansi`, which is UTF-8, at first.
  void get_Charset(XString& out);
  void put_Charset(const XString& name);
  /// `cbc`, as at first, `gcm`, `ctr`, `cfb`, `ofb`, `ecb`, and `aead` for ChaCha20. Under any other name data is only
  /// decrypted, as `ecb`.
  void get_CipherMode(XString& out);
  void put_CipherMode(const XString& name);
  // "aes" at first, "twofish", "blowfish2", "des", "3des", "rc2", "arc4", "chacha20", "none";
  // "pbes1" and "pbes2" take PbesPassword, and "pki" certificates.
  /// `aes`, as at first, `chacha20`, `twofish`, `blowfish2`, `3des`, `des`, `rc2`, `arc4`; `pbes1` and `pbes2` take a
  /// password, `pki` certificates. Under an unknown name data is only decrypted, as `aes`.
  void get_CryptAlgorithm(XString& out);
  void put_CryptAlgorithm(const XString& name);
  /// The next call begins new data. For data in pieces, set it to false after the first one.
  bool get_FirstChunk() const { return m_firstChunk; }
  void put_FirstChunk(bool on) {
    m_firstChunk = on;
    m_hasPieces = true;
  }
  /// `sha256`, `sha384`, `sha512`, `md5` and others; `sha1` at first.
  void get_HashAlgorithm(XString& out) const;
  void put_HashAlgorithm(const XString& name);
  /// The rounds of the hash HAVAL, 3 to 5.
  int32_t get_HavalRounds() const { return m_havalRounds; }
  void put_HavalRounds(int32_t rounds);  // 3 to 5
  /// Signatures contain the issuers of the certificate, too, as at first.
  bool get_IncludeCertChain() const { return m_includeCertChain; }
  void put_IncludeCertChain(bool on) { m_includeCertChain = on; }
  /// The first block number of ChaCha20.
  int32_t get_InitialCount();
  void put_InitialCount(uint32_t count);
  /// How much work `pbes1` and `pbes2` make of the password, 1024 at first.
  int32_t get_IterationCount() const { return m_iterationCount; }
  void put_IterationCount(int64_t count);  // at least 1
  /// The initialization vector, zeros at first. Give every message one of its own: see `RandomizeIV`.
  void get_IV(DataBuffer& out);  // with GCM as it was set, else filled to 16 bytes
  void put_IV(const DataBuffer& iv);
  /// The bits of the key, 256 at first. It must fit the `SecretKey`.
  int32_t get_KeyLength();
  void put_KeyLength(int32_t bits);
  /// The next call ends the data. For data in pieces, set it to true for the last one.
  bool get_LastChunk() const { return m_lastChunk; }
  void put_LastChunk(bool on) {
    m_lastChunk = on;
    m_hasPieces = true;
  }
  /// `hmac`, with `HashAlgorithm`, or `poly1305`.
  void get_MacAlgorithm(XString& out) const;
  void put_MacAlgorithm(const XString& name);
  /// The hash of OAEP padding, `sha256` at first.
  void get_OaepHash(XString& out) const;
  void put_OaepHash(const XString& name);
  /// The mask hash of OAEP padding, `sha1` at first.
  void get_OaepMgfHash(XString& out) const;
  void put_OaepMgfHash(const XString& name);
  /// Encrypts for RSA keys with OAEP padding in place of the older one.
  bool get_OaepPadding() const { return m_oaepPadding; }
  void put_OaepPadding(bool on) { m_oaepPadding = on; }
  /// How the last block is filled: 0 as usual (PKCS#7), 1 ISO 10126, 2 random, 3 zeros, 4 spaces. Only 0 and 1 come off
  /// again.
  int32_t get_PaddingScheme();
  void put_PaddingScheme(int32_t scheme);
  /// The cipher behind `pbes1` and `pbes2`.
  void get_PbesAlgorithm(XString& out);
  void put_PbesAlgorithm(const XString& name);
  /// The password for `pbes1` and `pbes2`.
  void get_PbesPassword(XString& out);
  void put_PbesPassword(const XString& password);
  /// The cipher behind `pki`, `aes` at first.
  void get_Pkcs7CryptAlg(XString& out) const;
  void put_Pkcs7CryptAlg(const XString& name);
  /// The effective key length of the cipher RC2, in bits.
  int32_t get_Rc2EffectiveKeyLength();
  void put_Rc2EffectiveKeyLength(int32_t bits);
  /// The salt for `pbes1` and `pbes2`.
  void get_Salt(DataBuffer& out);
  void put_Salt(const DataBuffer& salt);
  /// The key. One that is shorter than `KeyLength` says is filled with zeros.
  void get_SecretKey(DataBuffer& out);
  void put_SecretKey(const DataBuffer& key);
  /// `PKCS1-V1_5`, as at first, or `RSASSA-PSS`.
  void get_SigningAlg(XString& out) const;
  void put_SigningAlg(const XString& name);

  /// The data that is protected along with the message, but not encrypted.
  bool GetEncodedAad(const XString& encoding, XString& out);
  /// The tag that GCM has made while encrypting. The reader needs it: see `SetEncodedAuthTag`.
  bool GetEncodedAuthTag(const XString& encoding, XString& out);
  /// The `IV` as encoded text.
  bool GetEncodedIV(const XString& encoding, XString& out);
  /// The `SecretKey` as encoded text.
  bool GetEncodedKey(const XString& encoding, XString& out);
  /// The `Salt` as encoded text.
  bool GetEncodedSalt(const XString& encoding, XString& out);
  /// Data that GCM protects along with the message, but does not encrypt.
  bool SetEncodedAad(const XString& aad, const XString& encoding);
  /// The tag that came with the message. Set it before decrypting by GCM, or the call fails.
  bool SetEncodedAuthTag(const XString& tag, const XString& encoding);
  /// Sets the `IV` from encoded text. After one that cannot be read, nothing is encrypted or decrypted until there is
  /// another.
  bool SetEncodedIV(const XString& iv, const XString& encoding);
  /// Sets the `SecretKey` from encoded text, and `KeyLength` by its size. An empty text, or one with letters that its
  /// encoding lacks, leaves no key. To open what was once encrypted under such a text, set `SecretKey` to what `Decode`
  /// gives.
  bool SetEncodedKey(const XString& key, const XString& encoding);
  /// Sets the `Salt` from encoded text.
  bool SetEncodedSalt(const XString& salt, const XString& encoding);
  /// The key for authentication codes.
  bool SetMacKeyBytes(const DataBuffer& key);
  /// The key for authentication codes, from encoded text.
  bool SetMacKeyEncoded(const XString& key, const XString& encoding);
  /// The key for authentication codes, from a text.
  bool SetMacKeyString(const XString& key);
  /// Makes a new random `IV`, as long as the cipher needs it.
  void RandomizeIV();
  /// Makes a new random `SecretKey`.
  void RandomizeKey();

  // ---- encryption in memory: cls_crypt2_cipher.cpp. Each call is a whole message, or the piece of one that FirstChunk
  // and LastChunk say. An object that is given stays as it was when the call fails ----

  /// Encrypts the bytes of a `BinData`. They stay when it fails.
  bool EncryptBd(ClsBinData* data);
  /// Encrypts bytes.
  bool EncryptBytes(const DataBuffer& data, DataBuffer& out);
  /// Encrypts bytes and gives encoded text.
  bool EncryptBytesENC(const DataBuffer& data, XString& out);
  /// Encrypts bytes that are given as encoded text, and gives encoded text.
  bool EncryptEncoded(const XString& data, XString& out);
  /// Encrypts the text of a `StringBuilder` into a `BinData`.
  bool EncryptSb(ClsStringBuilder* text, ClsBinData* out);
  /// Encrypts a `SecureString` and gives encoded text.
  bool EncryptSecureENC(ClsSecureString* text, XString& out);
  /// Encrypts a text and gives bytes.
  bool EncryptString(const XString& text, DataBuffer& out);
  /// Encrypts a text and gives encoded text.
  bool EncryptStringENC(const XString& text, XString& out);
  /// Decrypts the bytes of a `BinData`. They stay when it fails.
  bool DecryptBd(ClsBinData* data);
  /// Decrypts bytes.
  bool DecryptBytes(const DataBuffer& data, DataBuffer& out);
  /// Decrypts encoded text and gives bytes.
  bool DecryptBytesENC(const XString& data, DataBuffer& out);
  /// Decrypts encoded text and gives encoded text.
  bool DecryptEncoded(const XString& data, XString& out);
  /// Decrypts a `BinData` and appends the text to a `StringBuilder`.
  bool DecryptSb(ClsBinData* data, ClsStringBuilder* out);
  /// Decrypts encoded text and appends it to a `SecureString`.
  bool DecryptSecureENC(const XString& data, ClsSecureString* out);
  /// Decrypts bytes that hold a text.
  bool DecryptString(const DataBuffer& data, XString& out);
  /// Decrypts encoded text that holds a text.
  bool DecryptStringENC(const XString& data, XString& out);

  // ---- files and streams, always as one message: cls_crypt2_{file,stream}.cpp. Both paths may be the same ----

  /// Encrypts a file into another one. The tag of GCM is not in it: keep what `GetEncodedAuthTag` gives, or nobody can
  /// decrypt the file.
  bool QxEncryptFile(const XString& inPath, const XString& outPath, ProgressEvent* events);
  /// Decrypts a file into another one.
  bool QxDecryptFile(const XString& inPath, const XString& outPath, ProgressEvent* events);
  /// Encrypts what a stream brings, into its sink. Keep the tag of GCM: see `QxEncryptFile`.
  bool EncryptStream(ClsStream* stream, ProgressEvent* events);
  /// Decrypts what a stream brings, into its sink.
  bool DecryptStream(ClsStream* stream, ProgressEvent* events);

  // ---- digests, MACs and checksums: cls_crypt2_hash.cpp ----

  /// The hash of a `BinData`, as encoded text.
  bool HashBdENC(ClsBinData* data, XString& out);
  /// The hash of bytes.
  bool HashBytes(const DataBuffer& data, DataBuffer& out);
  /// The hash of bytes, as encoded text.
  bool HashBytesENC(const DataBuffer& data, XString& out);
  /// The hash of a file.
  bool HashFile(const XString& path, DataBuffer& out, ProgressEvent* events);
  /// The hash of a file, as encoded text.
  bool HashFileENC(const XString& path, XString& out, ProgressEvent* events);
  /// The hash of a text.
  bool HashString(const XString& text, DataBuffer& out);
  /// The hash of a text, as encoded text.
  bool HashStringENC(const XString& text, XString& out);
  /// Begins the hash of data that comes in pieces.
  bool HashBeginBytes(const DataBuffer& data);
  /// Begins the hash of data that comes in pieces, with a text.
  bool HashBeginString(const XString& text);
  /// Adds a piece to the hash.
  bool HashMoreBytes(const DataBuffer& data);
  /// Adds a text to the hash.
  bool HashMoreString(const XString& text);
  /// The hash of all pieces.
  bool HashFinal(DataBuffer& out);
  /// The hash of all pieces, as encoded text.
  bool HashFinalENC(XString& out);
  /// The authentication code of a `BinData`, as encoded text.
  bool MacBdENC(ClsBinData* data, XString& out);
  /// The authentication code of bytes. Set the key first: see `SetMacKeyBytes`.
  bool MacBytes(const DataBuffer& data, DataBuffer& out);
  /// The authentication code of bytes, as encoded text.
  bool MacBytesENC(const DataBuffer& data, XString& out);
  /// The authentication code of a text.
  bool MacString(const XString& text, DataBuffer& out);
  /// The authentication code of a text, as encoded text.
  bool MacStringENC(const XString& text, XString& out);
  /// The checksum CRC-32 of bytes, as `ZipCrc` gives it.
  int32_t CrcBytes(const XString& algorithm, const DataBuffer& data);
  /// The checksum CRC-32 of a file, as `ZipCrc` gives it; 0 when it can't be read.
  uint32_t CrcFile(const XString& algorithm, const XString& path, ProgressEvent* events);

  // ---- encodings, charsets and compression: cls_crypt2_encode.cpp ----

  /// Encodes bytes as text, such as `base64` or `hex`.
  bool Encode(const DataBuffer& data, const XString& encoding, XString& out);
  /// Decodes a text, such as base64.
  bool Decode(const XString& text, const XString& encoding, DataBuffer& out);
  /// Encodes a text in the given charset, such as `base64` or `url`.
  bool EncodeString(const XString& text, const XString& charset, const XString& encoding, XString& out);
  /// Decodes a text, such as base64, into a text in the given charset.
  bool DecodeString(const XString& text, const XString& charset, const XString& encoding, XString& out);
  /// Changes the encoding of a text, such as from `hex` to `base64`.
  bool ReEncode(const XString& text, const XString& fromEncoding, const XString& toEncoding, XString& out);
  /// Encodes a number of so many bytes as text.
  bool EncodeInt(int32_t value, int32_t numBytes, bool littleEndian, const XString& encoding, XString& out);
  /// The text that bytes mean in the given charset.
  bool BytesToString(const DataBuffer& data, const XString& charset, XString& out);
  /// The bytes of a text in the given charset.
  bool StringToBytes(const XString& text, const XString& charset, DataBuffer& out);
  /// The text without an ending, however often it stands there.
  bool TrimEndingWith(const XString& text, const XString& ending, XString& out);
  /// Reverses each 4 bytes.
  bool ByteSwap4321(const DataBuffer& data, DataBuffer& out);
  /// Compresses bytes by bzip2.
  bool CompressBytes(const DataBuffer& data, DataBuffer& out);
  /// Compresses bytes by bzip2 and gives encoded text.
  bool CompressBytesENC(const DataBuffer& data, XString& out);
  /// Compresses a text by bzip2.
  bool CompressString(const XString& text, DataBuffer& out);
  /// Compresses a text by bzip2 and gives encoded text.
  bool CompressStringENC(const XString& text, XString& out);
  /// Decompresses what `CompressBytes` has made.
  bool InflateBytes(const DataBuffer& data, DataBuffer& out);
  /// Decompresses what `CompressBytesENC` has made.
  bool InflateBytesENC(const XString& data, DataBuffer& out);
  /// Decompresses what `CompressString` has made.
  bool InflateString(const DataBuffer& data, XString& out);
  /// Decompresses what `CompressStringENC` has made.
  bool InflateStringENC(const XString& data, XString& out);

  // ---- passwords, keys and random values: cls_crypt2_kdf.cpp ----

  /// Makes the `SecretKey` of a password. Guessing is cheap: better take `Pbkdf2`.
  bool SetSecretKeyViaPassword(const XString& password);
  /// A key made of a password. Guessing is cheap: better take `Pbkdf2`.
  bool GenerateSecretKey(const XString& password, DataBuffer& out);
  /// A key made of a password, as encoded text. Guessing is cheap: better take `Pbkdf2`.
  bool GenEncodedSecretKey(const XString& password, const XString& encoding, XString& out);
  // The form of the password is a charset, "hex" or "base64". The encoding is that of the salt and of the result.
  /// Makes a key of a password, in an old way. Better take `Pbkdf2`.
  bool Pbkdf1(const XString& password, const XString& form, const XString& hashName, const XString& salt,
              int64_t rounds, int64_t keyBits, const XString& encoding, XString& out);
  /// Makes a key of a password. Many rounds make guessing slow. `form` is the charset of the password, `encoding` that
  /// of salt and key.
  bool Pbkdf2(const XString& password, const XString& form, const XString& hashName, const XString& salt,
              int64_t rounds, int64_t keyBits, const XString& encoding, XString& out);
  /// Encrypts as the function `AES_ENCRYPT` of MySQL, into hex.
  bool MySqlAesEncrypt(const XString& text, const XString& key, XString& out);
  /// Decrypts as the function `AES_DECRYPT` of MySQL.
  bool MySqlAesDecrypt(const XString& hex, const XString& key, XString& out);
  /// Encrypts a key with another one of 16, 24 or 32 bytes (RFC 3394).
  bool AesKeyWrap(const XString& kek, const XString& keyData, const XString& encoding, XString& out);
  /// Takes a key out of what `AesKeyWrap` has made.
  bool AesKeyUnwrap(const XString& kek, const XString& wrapped, const XString& encoding, XString& out);
  /// The bcrypt hash of a password, for storing.
  bool BCryptHash(const XString& password, XString& out);
  /// Whether a password fits a bcrypt hash, also one that PHP or htpasswd has made.
  bool BCryptVerify(const XString& password, const XString& hash);
  /// So many random bytes as encoded text.
  bool GenRandomBytesENC(int32_t count, XString& out);
  /// A new random UUID.
  bool GenerateUuid(XString& out);

  // ---- one-time passwords: cls_crypt2_otp.cpp. An offset outside the MAC asks for the usual dynamic one ----

  /// A one-time password for a counter (RFC 4226).
  bool Hotp(const XString& secret, const XString& secretEncoding, const XString& counterHex, int32_t digits,
            int32_t offset, const XString& hashName, XString& out);
  // The times are seconds since 1970; empty texts stand for 0 and for the present. What authenticator apps show is
  // Totp(secret, "base32", "", "", 30, 6, -1, "sha1").
  /// A one-time password for the time. Authenticator apps show `Totp(secret, 'base32', '', '', 30, 6, -1, 'sha1')`.
  bool Totp(const XString& secret, const XString& secretEncoding, const XString& startTime, const XString& now,
            int32_t stepSeconds, int32_t digits, int32_t offset, const XString& hashName, XString& out);

  // ---- CMS signatures, detached or, if called opaque or P7M, around their data: cls_crypt2_sign.cpp ----

  /// The certificate with its key that signs.
  bool SetSigningCert(ClsCert* cert);
  /// A certificate and its key that sign.
  bool SetSigningCert2(ClsCert* cert, ClsPrivateKey* key);
  /// The signature of a `BinData`, as encoded text.
  bool SignBdENC(ClsBinData* data, XString& out);
  /// The signature of bytes.
  bool SignBytes(const DataBuffer& data, DataBuffer& out);
  /// The signature of bytes, as encoded text.
  bool SignBytesENC(const DataBuffer& data, XString& out);
  /// The signature of a `StringBuilder`, as encoded text.
  bool SignSbENC(ClsStringBuilder* text, XString& out);
  /// The signature of a text.
  bool SignString(const XString& text, DataBuffer& out);
  /// The signature of a text, as encoded text.
  bool SignStringENC(const XString& text, XString& out);
  /// Signs a file and writes the signature to another one.
  bool CreateDetachedSignature(const XString& inPath, const XString& signaturePath);
  /// Signs a file and writes the signature to another one.
  bool CreateP7S(const XString& inPath, const XString& signaturePath);
  /// Replaces the bytes of a `BinData` by a signed message that contains them.
  bool OpaqueSignBd(ClsBinData* data);
  /// A signed message that contains the bytes.
  bool OpaqueSignBytes(const DataBuffer& data, DataBuffer& out);
  /// A signed message that contains the bytes, as encoded text.
  bool OpaqueSignBytesENC(const DataBuffer& data, XString& out);
  /// A signed message that contains the text.
  bool OpaqueSignString(const XString& text, DataBuffer& out);
  /// A signed message that contains the text, as encoded text.
  bool OpaqueSignStringENC(const XString& text, XString& out);
  /// Signs a file and writes it with its signature to another one.
  bool CreateP7M(const XString& inPath, const XString& outPath);

  // ---- verifying them: cls_crypt2_verify.cpp. Success proves a signer's key, not that the signer deserves trust. Data
  // comes out only when it is verified ----

  /// Names the signer whom you expect: nobody else counts until you name another one.
  bool SetVerifyCert(ClsCert* cert);
  /// Whether a signature fits a `BinData`. Success does not say whose it is: look at `GetSignerCert`.
  bool VerifyBdENC(ClsBinData* data, const XString& signature);
  /// Whether a signature fits bytes. Success does not say whose it is: look at `GetSignerCert`.
  bool VerifyBytes(const DataBuffer& data, const DataBuffer& signature);
  /// The same as `VerifyBytes`, with the signature as encoded text.
  bool VerifyBytesENC(const DataBuffer& data, const XString& signature);
  /// Whether a signature fits the text of a `StringBuilder`.
  bool VerifySbENC(ClsStringBuilder* text, const XString& signature);
  /// Whether a signature fits a text.
  bool VerifyString(const XString& text, const DataBuffer& signature);
  /// Whether a signature fits a text, with the signature as encoded text.
  bool VerifyStringENC(const XString& text, const XString& signature);
  /// Whether a signature in one file fits another one.
  bool VerifyDetachedSignature(const XString& dataPath, const XString& signaturePath);
  /// Whether a signature in one file fits another one.
  bool VerifyP7S(const XString& dataPath, const XString& signaturePath);
  /// Checks a signed message in a `BinData` and replaces it by what it contains.
  bool OpaqueVerifyBd(ClsBinData* data);
  /// Checks a signed message and gives what it contains.
  bool OpaqueVerifyBytes(const DataBuffer& signedData, DataBuffer& out);
  /// Checks a signed message that is given as encoded text, and gives what it contains.
  bool OpaqueVerifyBytesENC(const XString& signedData, DataBuffer& out);
  /// Checks a signed message and gives the text that it contains.
  bool OpaqueVerifyString(const DataBuffer& signedData, XString& out);
  /// Checks a signed message that is given as encoded text, and gives the text that it contains.
  bool OpaqueVerifyStringENC(const XString& signedData, XString& out);
  /// Checks a signed file and writes what it contains to another one.
  bool VerifyP7M(const XString& signedPath, const XString& outPath);

  // The index counts the signers that the last verification left.
  /// The certificate of the last signer.
  ClsCert* GetLastCert();
  /// The certificate of a signer by its index. Anybody can make one: compare it with those that you trust.
  ClsCert* GetSignerCert(int32_t index);
  /// The certificate of a signer with its issuers.
  ClsCertChain* GetSignerCertChain(int32_t index);
  /// Whether a signature tells its time.
  bool HasSignatureSigningTime(int32_t index);
  /// When a signer has signed, as text.
  bool GetSignatureSigningTimeStr(int32_t index, XString& out);
  // The index counts all signers of the given message, and nothing is verified.
  /// What a signer has signed beside the data, as JSON. Nothing is verified.
  bool GetSignedAttributes(int32_t index, ClsBinData* signature, ClsStringBuilder* out);
  /// The signature value of a signer, taken out of a signature, as encoded text.
  bool Pkcs7ExtractDigest(int32_t index, const XString& signature, XString& out);

  // ---- the certificates and keys of the algorithm "pki": cls_crypt2_pki.cpp ----

  /// Adds a recipient for `pki`.
  bool AddEncryptCert(ClsCert* cert);
  /// The only recipient for `pki`.
  bool SetEncryptCert(ClsCert* cert);
  /// Forgets the recipients.
  void ClearEncryptCerts();
  /// The certificate with its key for decrypting.
  bool SetDecryptCert(ClsCert* cert);
  /// A certificate and its key for decrypting.
  bool SetDecryptCert2(ClsCert* cert, ClsPrivateKey* key);
  /// The certificate that has opened the last message.
  ClsCert* GetDecryptCert();
  /// Certificates and keys for decrypting and signing, from the bytes of a PFX file.
  bool AddPfxSourceData(const DataBuffer& pfx, const XString& password);
  /// Certificates and keys for decrypting and signing, from a PFX file.
  bool AddPfxSourceFile(const XString& path, const XString& password);
  /// Uses the certificates and keys of a vault.
  bool UseCertVault(ClsXmlCertVault* vault);

 private:
  size_t ivLength() const;  // what the cipher uses, GCM apart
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
  bool cryptSymmetric(Direction direction, Piece piece, _qxSymSettings& settings, const DataBuffer& in, DataBuffer& out,
                      LogBase& log);
  bool decryptSymmetric(Piece piece, const DataBuffer& in, DataBuffer& out, LogBase& log);
  bool cryptPbes(Direction direction, const DataBuffer& in, DataBuffer& out, LogBase& log);
  bool getPbesPassword(Direction direction, DataBuffer& out, LogBase& log);
  bool encryptPki(const DataBuffer& in, DataBuffer& out, LogBase& log);
  bool decryptPkcs7(const DataBuffer& in, DataBuffer& out, LogBase& log);
  bool takesWholeMessagesOnly() const;
  bool checkCipherAndKey(Direction direction, LogBase& log) const;
  bool checkIv(LogBase& log) const;
  bool checkNames(LogBase& log) const;
  bool beginRun(Direction direction, _qxSymSettings& settings, LogBase& log);
  bool decryptedToText(const DataBuffer& plain, XString& out, LogBase& log);  // of a message or a piece of one
  bool checkOpenSslEnc(std::string_view& data, LogBase& log);
  bool encryptText(const XString& text, XString& out, LogBase& log);
  bool decryptText(const XString& data, XString& out, LogBase& log);
  bool qxEncDecFile(Direction direction, const XString& inPath, const XString& outPath, ProgressEvent* events,
                    LogBase& log);
  bool cryptStream(Direction direction, ClsStream* stream, ProgressEvent* events, LogBase& log);
  bool pump(Direction direction, ClsStream& stream, ProgressMonitor* monitor, LogBase& log);
  // A whole message, from a source whose end may show only after its last bytes.
  using ReadPiece = std::function<bool(DataBuffer& out, bool& isLast)>;  // appends
  using WritePiece = std::function<bool(const DataBuffer&)>;
  bool cryptSource(Direction direction, uint64_t room, const ReadPiece& read, const WritePiece& write, LogBase& log);

  std::optional<ChosenDigest> newDigest(NamedAlgorithm hash, LogBase& log);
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
  bool m_isKnownCipher = true, m_isKnownMode = true;  // false: their names have only a meaning for older data
  _qxSymSettings m_symmetric;
  std::atomic<bool> m_firstChunk{true}, m_lastChunk{true};
  std::atomic<bool> m_hasPieces{false};  // the script has set one of them: a short message may be a single piece
  struct Run {                           // a message that comes in pieces
    std::unique_ptr<_qxCrypt> cipher;
    _qxCryptContext context;
  };
  std::unique_ptr<Run> m_run;
  std::unique_ptr<_qxSymSettings> m_saltedSettings;  // of the message that is being decrypted, if `openssl enc` made it
  SecretBytes m_cutLetter;                           // the end of a decrypted piece, which the next one completes

  std::atomic<NamedAlgorithm> m_hashId{kHashSha1};
  std::atomic<int32_t> m_havalRounds{3};
  std::map<int32_t, ChosenDigest> m_openDigests;  // one for each family of hashes
  StringBuffer m_macName;                         // as the script wrote it
  std::atomic<int32_t> m_macId{kMacHmac};
  SecretBytes m_macKey;

  SecretBytes m_protectionKey;               // of what lies encrypted in memory
  std::optional<qxSecureString> m_password;  // of SetSecretKeyViaPassword
  XBurnAfterUsing m_pbesPassword;
  XString m_pbesAlgorithm{"des"};
  DataBuffer m_salt;
  bool m_hasSalt = true, m_hasIv = true;  // false when a text for them could not be read
  std::atomic<int32_t> m_iterationCount{1024};
  std::atomic<int32_t> m_bcryptCost{10};

  std::atomic<bool> m_includeCertChain{true};
  std::atomic<bool> m_signWithPss{false};
  std::atomic<NamedAlgorithm> m_pkcs7CipherId{kCipherAes};
  std::atomic<bool> m_oaepPadding{false};
  std::atomic<NamedAlgorithm> m_oaepHashId{kHashSha256}, m_oaepMgfHashId{kHashSha1};
  bool m_expectsSigner = false;  // m_verifyCert, and nobody when it is missing
  Ref<Certificate> m_signingCert, m_verifyCert, m_decryptCert, m_lastDecryptCert;
  std::vector<Ref<Certificate>> m_encryptCerts;
  qxSecureData m_decryptKey;  // given beside m_decryptCert
};

}  // namespace tolvane
