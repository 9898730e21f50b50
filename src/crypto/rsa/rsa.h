// RSA: encryption, signatures, key generation. All functions are static and keep no state; several threads may use
// different keys at once.
//
// Bytes are big-endian. keyType is one of KeyType. Outputs are emptied first, except those
// of encrypt, decrypt and exptmod, which append. A verifier returns true when it reached a verdict, which is then in
// `verified`. A digest must have been computed by the caller: one of zeros fits signatures that anybody can make.
#pragma once
#include <cstddef>
#include <cstdint>

#include "crypto/rsa/rsa_key.h"

namespace tolvane {

class XString;

class Rsa2 {
 public:
  enum KeyType { kPublicKey = 0, kPrivateKey = 1 };
  enum Padding { kPkcs1 = 1, kOaep = 2, kPss = 3, kPkcs1OrInvented = 4 };  // the last one only decrypts

  // One block. The label and the hashes serve OAEP. bigEndian false reverses each group of 4 bytes of the ciphertext.
  static bool encrypt(const void* input, size_t inputLen, const void* label, size_t labelLen, int oaepHash, int mgfHash,
                      int padding, const rsa_key& key, int keyType, bool bigEndian, DataBuffer& out, LogBase& log);
  static bool decrypt(const void* input, size_t inputLen, const void* label, size_t labelLen, int oaepHash, int mgfHash,
                      int padding, bool noUnpad, const rsa_key& key, int keyType, bool bigEndian, DataBuffer& out,
                      LogBase& log);
  // The 48-byte secret of a TLS key exchange: the decrypted one, or the caller's when anything is wrong with the
  // ciphertext. Nothing shows which it was.
  static void decryptPremaster(const rsa_key& key, const DataBuffer& cipher, const uint8_t fallback48[48],
                               uint8_t out48[48]);
  // With the key as DER, for session keys. Wrong PKCS#1 padding is no failure, but gives a made-up message.
  static bool decryptWithKeyDer(const DataBuffer& privateKeyDer, bool oaep, int oaepHash, int mgfHash,
                                const void* label, size_t labelLen, const DataBuffer& in, DataBuffer& out,
                                LogBase& log);

  // Signatures of a hash, which has to be one of the named algorithm. The signature is as long as the modulus.
  static bool padAndSignHash(const void* hash, size_t hashLen, int padding, int hashId, const rsa_key& key, int keyType,
                             DataBuffer& out, LogBase& log);
  static bool signPss(const void* hash, size_t hashLen, const rsa_key& key, int hashId, DataBuffer& out, LogBase& log);
  // Lenient: finds the hash algorithm by itself and accepts signatures in reversed byte order.
  static bool verifyHash(const void* sig, size_t sigLen, const void* hash, size_t hashLen, int padding, int pssHashId,
                         bool& verified, const rsa_key& key, int keyType, LogBase& log);
  // For tokens: the signature has exactly the length of the modulus, and the hash must be the named one.
  static bool verifyHashStrict(const void* sig, size_t sigLen, const void* hash, size_t hashLen, int padding,
                               int hashId, const rsa_key& key, LogBase& log);
  static bool verifyRsaPss(const void* sig, size_t sigLen, const void* hash, size_t hashLen, int hashId, int mgfHashId,
                           const rsa_key& key, LogBase& log);  // the verdict itself
  // A recovered block as the hash and its algorithm. Refuses whatever isn't encoded in the one valid way. The digest
  // may be shorter than the hash where a signer dropped leading zeros.
  static bool readDigestInfo(const DataBuffer& block, int& hashId, DataBuffer& digest);

  // Signatures of short data without a hash algorithm, as long as the modulus too.
  static bool rsa_pad_and_sign(const void* data, size_t dataLen, const rsa_key& key, int keyType, DataBuffer& out,
                               LogBase& log);
  static bool rsa_unsign(const void* sig, size_t sigLen, DataBuffer& out, const rsa_key& key, int keyType,
                         LogBase& log);
  static bool signSslSig(const void* data, size_t dataLen, const rsa_key& key, DataBuffer& out, LogBase& log);
  // PKCS#1: recovers the signed bytes, which the caller compares. PSS: the result is the verdict and out stays empty.
  static bool unsignSslSig(const void* sig, size_t sigLen, const void* hash, size_t hashLen, const rsa_key& key,
                           int padding, int pssHashId, DataBuffer& out, LogBase& log);
  static bool verifySslSig(const void* sig, size_t sigLen, const void* data, size_t dataLen, bool& verified,
                           const rsa_key& key, LogBase& log);

  // Keys.
  static bool generateKey(uint32_t modulusBytes, uint32_t exponent, rsa_key& key, LogBase& log);
  // A prime of 2 to 512 bytes whose two top bits are set; a negative length asks for one that is 3 mod 4.
  static bool randomPrime(mp_int& prime, int bytes, LogBase& log);
  static bool keyFromPrimes(const mp_int& p, const mp_int& q, uint32_t exponent, rsa_key& key);
  static bool keyFromComponents(const mp_int& p, const mp_int& q, uint32_t exponent, const mp_int& d,
                                const mp_int& qInv, rsa_key& key);
  static bool verifyKey(const rsa_key& key, LogBase& log);

  static bool snkToXml(const XString& path, StringBuffer& out, LogBase& log);  // a strong-name key file
  static bool sshFingerprint(const rsa_key& key, StringBuffer& out);
};

}  // namespace tolvane
