// The public class Dsa: one key, a hash, and its signature. Any thread may call it.
#pragma once
#include "core/call/cls_base.h"
#include "crypto/keys/public_key.h"

namespace tolvane {

/// DSA keys and signatures.
class ClsDsa : public ClsBase {
 public:
  static ClsDsa* createNew();  // null when memory runs out

  /// The size of the smaller prime in bits, for new keys.
  int32_t get_GroupSize();
  void put_GroupSize(int32_t bits);
  /// The hash to sign or to check.
  void get_Hash(DataBuffer& out) { copyLocked(m_hash, out); }
  void put_Hash(const DataBuffer& hash) { copyLocked(hash, m_hash); }
  /// The signature that was made, or is to be checked.
  void get_Signature(DataBuffer& out) { copyLocked(m_signature, out); }
  void put_Signature(const DataBuffer& der) { copyLocked(der, m_signature); }
  /// The prime, in hex.
  void get_HexP(XString& out) { getHex(&dsa_key::p, out); }
  /// The smaller prime, in hex.
  void get_HexQ(XString& out) { getHex(&dsa_key::q, out); }
  /// The generator, in hex.
  void get_HexG(XString& out) { getHex(&dsa_key::g, out); }
  /// The public number, in hex.
  void get_HexY(XString& out) { getHex(&dsa_key::y, out); }
  /// The private number, in hex.
  void get_HexX(XString& out) { getHex(&dsa_key::x, out); }

  // Keys of any kind load; only a DSA key can then be used.
  /// Reads a private key from bytes.
  bool FromDer(const DataBuffer& der) { return fromDer("FromDer", der); }
  /// Reads a public key from bytes.
  bool FromPublicDer(const DataBuffer& der) { return fromDer("FromPublicDer", der); }
  /// Reads a private key from a file, as DER.
  bool FromDerFile(const XString& path) { return fromDerFile("FromDerFile", path); }
  /// Reads a public key from a file, as DER.
  bool FromPublicDerFile(const XString& path) { return fromDerFile("FromPublicDerFile", path); }
  /// Reads a private key from PEM.
  bool FromPem(const XString& pem);
  /// Reads a public key from PEM.
  bool FromPublicPem(const XString& pem);
  /// Reads an encrypted private key from PEM.
  bool FromEncryptedPem(const XString& password, const XString& pem);
  /// Reads a key from XML.
  bool FromXml(const XString& xml);

  /// Makes a new key of so many bits.
  bool GenKey(int32_t bits);
  /// Makes a new key with the primes in the bytes.
  bool GenKeyFromParamsDer(const DataBuffer& der);
  /// Makes a new key with the primes in a DER file.
  bool GenKeyFromParamsDerFile(const XString& path);
  /// Makes a new key with the primes in a PEM text.
  bool GenKeyFromParamsPem(const XString& pem);
  /// Makes a new key with the primes in a PEM file.
  bool GenKeyFromParamsPemFile(const XString& path);
  /// Sets a private key from its numbers, in hex.
  bool SetKeyExplicit(int32_t groupBytes, const XString& p, const XString& q, const XString& g, const XString& x);
  /// Sets a public key from its numbers, in hex.
  bool SetPubKeyExplicit(int32_t groupBytes, const XString& p, const XString& q, const XString& g, const XString& y);
  /// Whether the key is sound.
  bool VerifyKey();

  /// Sets the `Hash` from encoded text.
  bool SetEncodedHash(const XString& encoding, const XString& text);
  /// The `Hash` as encoded text.
  bool GetEncodedHash(const XString& encoding, XString& out);
  /// Sets the `Signature` from encoded text.
  bool SetEncodedSignature(const XString& encoding, const XString& text);
  /// Sets the `Signature` from its two numbers, as encoded text.
  bool SetEncodedSignatureRS(const XString& encoding, const XString& r, const XString& s);
  /// The `Signature` as encoded text.
  bool GetEncodedSignature(const XString& encoding, XString& out);
  /// Signs the `Hash`: see `Signature`.
  bool SignHash();
  /// Whether `Signature` fits `Hash`.
  bool Verify();

  /// The private key as bytes.
  bool ToDer(DataBuffer& out);
  /// Writes the private key to a file, as DER.
  bool ToDerFile(const XString& path);
  /// The private key as PEM.
  bool ToPem(XString& out);
  /// The encrypted private key as PEM.
  bool ToEncryptedPem(const XString& password, XString& out);
  /// The public key as bytes.
  bool ToPublicDer(DataBuffer& out);
  /// Writes the public key to a file, as DER.
  bool ToPublicDerFile(const XString& path);
  /// The public key as PEM.
  bool ToPublicPem(XString& out);
  /// The key as XML, or only its public part.
  bool ToXml(bool publicOnly, XString& out);

  /// The text of any file.
  bool LoadText(const XString& path, XString& out);
  /// Writes a text to any file.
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
