/*
 * Decrypts and encrypts data under a password, with the scheme described by an ASN.1 algorithm
 * identifier. For decryption, pbeDecrypt makes one Decryption object, whose run reads the OID and
 * branches to PBES2, to the Java key protector or to the schemes with just a salt and a count. The
 * readers of parameters collect salt, IV, rounds and key length in members, which the cipher call
 * then uses, so they must run first and in order. Failures are told apart by a number in
 * failPoint. Encryption writes PBES2 alone, and builds the identifier and the cipher text from the
 * same parameters.
 */
#include "pki/pkcs12/pbe.h"

#include <algorithm>

#include "core/log/log_base.h"
#include "core/string/xstring.h"
#include "crypto/cipher/cipher_registry.h"
#include "crypto/cipher/rc2.h"
#include "crypto/hash/hash_registry.h"
#include "crypto/keys/key_cipher.h"
#include "crypto/password/pkcs5.h"
#include "pki/asn1/der_parts.h"
#include "pki/asn1/oid.h"
#include "pki/jks/key_protector.h"

namespace tolvane {
namespace {

constexpr OidBytes kPbes2("1.2.840.113549.1.5.13");
constexpr OidBytes kPbkdf2("1.2.840.113549.1.5.12");
constexpr OidBytes kRc5("1.2.840.113549.3.9");
constexpr OidBytes kMd5AndTripleDes("1.3.6.1.4.1.42.2.19.1");

// A row has no key length, since saltedScheme passes 64 bits for each of them.
constexpr struct Pbes1Scheme {
  OidBytes oid;
  const char* hash;
  int cipherId;
} kPbes1Schemes[] = {
    {"1.2.840.113549.1.5.1", "md2", kCipherDes},   {"1.2.840.113549.1.5.3", "md5", kCipherDes},
    {"1.2.840.113549.1.5.4", "md2", kCipherRc2},   {"1.2.840.113549.1.5.6", "md5", kCipherRc2},
    {"1.2.840.113549.1.5.10", "sha1", kCipherDes}, {"1.2.840.113549.1.5.11", "sha1", kCipherRc2},
};

struct NamedCipher {
  OidBytes oid;
  KeyCipher cipher;
};
// The number after the cipher is the key length in bytes: 5 is a 40-bit key, while 24 and 16 are
// triple DES with three and two keys.
constexpr NamedCipher kPkcs12Schemes[] = {
    {"1.2.840.113549.1.12.1.1", {kCipherArc4, 16, KeyCipher::kStream}},
    {"1.2.840.113549.1.12.1.2", {kCipherArc4, 5, KeyCipher::kStream}},
    {"1.2.840.113549.1.12.1.3", {kCipherDes, 24}},
    {"1.2.840.113549.1.12.1.4", {kCipherDes, 16}},
    {"1.2.840.113549.1.12.1.5", {kCipherRc2, 16}},
    {"1.2.840.113549.1.12.1.6", {kCipherRc2, 5}},
};
constexpr uint32_t kUsualRc2Key = 16;
// In bytes. It bounds the key length in the PBKDF2 parameters and, times 8, the RC2 version
// number.
constexpr int64_t kLongestRc2Key = 128;

template <class Row, size_t n>
const Row* findByOid(const Row (&table)[n], std::string_view oid) {
  const Row* const row = std::find_if(table, table + n, [oid](const Row& candidate) { return oid == candidate.oid; });
  return row == table + n ? nullptr : row;
}

// One decryption. The numbers are its fail points.
class Decryption {
 public:
  // Keeps references only, so the arguments must outlive the object. It collects salt and IV by
  // appending, and therefore serves for a single run.
  Decryption(const PbePassword& password, const DataBuffer& cipherText, DataBuffer& out, int& failPoint, LogBase& log)
      : m_password(password), m_cipherText(cipherText), m_out(out), m_failPoint(failPoint), m_log(log) {}

  bool run(const DerItem& algorithm) {
    DerReader parts = berInside(algorithm);
    DerItem oid;
    if (!expect(parts, AsnTag::Oid, oid, 5, 6)) return false;
    if (oid.content.empty()) return fail(7);
    // parts now stands behind the OID. It is passed on by value with that position, so the next
    // reader begins at the parameters.
    if (oid.content == kPbes2) {
      if (m_log.m_verboseLogging) m_log.LogInfo("pbes2...");
      return pbes2(parts);
    }
    if (m_log.m_verboseLogging) {
      m_log.LogInfo("pbes1...");
      logOid(oid.content);
    }
    // Has to come before saltedScheme, which does not know this OID and would refuse it.
    if (oid.content == kJksKeyProtector)
      return jksDecrypt(m_password.text, m_cipherText, m_out, m_log) || failDecryption(80);
    return saltedScheme(oid.content, parts);
  }

 private:
  bool fail(int point) {
    m_failPoint = point;
    return false;
  }
  // A wrong password mostly shows only as a failed decryption or bad padding, so the log can name
  // it as no more than a possible cause.
  bool failDecryption(int point) {
    m_log.LogError("Password may be incorrect.");
    return fail(point);
  }
  void logOid(std::string_view oid) {
    StringBuffer text;
    oidToText(oid, text);
    m_log.LogDataSb("oid", text);
  }
  bool refuse(const char* message, std::string_view oid, int point) {
    m_log.LogError(message);
    logOid(oid);
    return fail(point);
  }
  // If the read fails but peek still finds an item, that item has the wrong tag; otherwise nothing
  // is left. For the OID in run, an integer in its place gives 6 and an empty sequence 5.
  bool expect(DerReader& reader, AsnTag tag, DerItem& item, int missing, int wrongType) {
    return reader.read(tag, item) || fail(reader.peek(item) ? wrongType : missing);
  }
  // roundsLeft is a budget that several decryptions can share; without one the limit is
  // kMostIterations. From 10000 rounds a count of 2048 leaves 7952 for the next. The rounds are
  // taken off before decrypting, so a wrong password uses them up too.
  bool readIterations(const DerItem& item, int unreadable) {
    int64_t count;
    int64_t* const left = m_password.roundsLeft;
    if (!item.getInt(count) || !checkIterationCount(count, m_log, left ? *left : kMostIterations))
      return fail(unreadable);
    if (left) *left -= count;
    // The narrowing relies on the check above having limited the count.
    m_iterations = int(count);
    return true;
  }
  bool unpadded() { return checkPaddingWasRemoved(m_cipherText, m_out, m_log); }

  // The schemes whose parameters are a salt and a count.
  bool saltedScheme(std::string_view oid, DerReader parts) {
    const KeyCipher* const pkcs12 = pkcs12CipherFor(oid);
    const Pbes1Scheme* const pbes1 = findByOid(kPbes1Schemes, oid);
    // An unknown OID is refused before its parameters are read, as their layout is known only for
    // the schemes listed here.
    if (!pkcs12 && !pbes1 && oid != kMd5AndTripleDes) return refuse("Unrecognized OID", oid, 48);
    DerItem parameters, salt, count;
    if (!expect(parts, AsnTag::Sequence, parameters, 49, 51)) return false;
    parts = berInside(parameters);
    if (!expect(parts, AsnTag::OctetString, salt, 52, 53) || !expect(parts, AsnTag::Integer, count, 54, 55) ||
        !readIterations(count, 57))
      return false;
    if (pkcs12) {
      // The PKCS#12 schemes get the whole PbePassword, the others below just its ANSI text.
      return Pkcs12Crypto::decryptPkcs12(m_password, *pkcs12, salt.content, uint32_t(m_iterations), m_cipherText, m_out,
                                         m_log) ||
             failDecryption(60);
    }
    m_salt.append(salt.content);
    const char* const password = m_password.text.getAnsi();
    const bool decrypted =
        pbes1 ? Pkcs5::Pbes1Decrypt(password, pbes1->hash, pbes1->cipherId, 64, m_salt, m_iterations, m_cipherText,
                                    m_out, m_log)
              : Pkcs5::PbeWithMd5AndTripleDes(false, password, m_salt, m_iterations, m_cipherText, m_out, m_log);
    // A cipher that ran through but left wrong padding is reported like a wrong password.
    return (decrypted && unpadded()) || failDecryption(61);
  }

  bool pbes2(DerReader parts) {
    DerItem parameters, derivation, encryption;
    if (!expect(parts, AsnTag::Sequence, parameters, 9, 11)) return false;
    parts = berInside(parameters);
    // The derivation must be read before the encryption scheme: the latter fills in the key length
    // only after seeing whether PBKDF2 gave one.
    if (!expect(parts, AsnTag::Sequence, derivation, 12, 14) || !expect(parts, AsnTag::Sequence, encryption, 15, 17) ||
        !readPbkdf2(berInside(derivation)) || !readEncryptionScheme(berInside(encryption)))
      return false;
    if (m_log.m_verboseLogging) {
      m_log.LogDataUint32("saltSize", m_salt.getSize());
      m_log.LogDataLong("iterationCount", m_iterations);
      m_log.LogDataUint32("toBeDecryptedSize", m_cipherText.getSize());
    }
    const bool decrypted = Pkcs5::Pbes2Decrypt(m_password.text.getAnsi(), m_hash, m_cipherId, int(m_keyBytes * 8),
                                               m_rc2Bits, m_salt, m_iterations, m_iv, m_cipherText, m_out, m_log);
    return (decrypted && unpadded()) || failDecryption(46);
  }

  bool readPbkdf2(DerReader parts) {
    constexpr size_t kShortestSalt = 8;
    DerItem oid, parameters, salt, count, keyLength, hmac;
    if (!expect(parts, AsnTag::Oid, oid, 18, 19)) return false;
    if (oid.content != kPbkdf2) return refuse("Expected PBKDF2 OID (1.2.840.113549.1.5.12)", oid.content, 20);
    if (!expect(parts, AsnTag::Sequence, parameters, 21, 23)) return false;
    parts = berInside(parameters);
    if (!expect(parts, AsnTag::OctetString, salt, 24, 25) || !expect(parts, AsnTag::Integer, count, 26, 27) ||
        !readIterations(count, 29))
      return false;
    // A salt of 5 bytes gets 3 zero bytes in front, so m_salt has at least 8.
    if (salt.content.size() < kShortestSalt) m_salt.appendCharN(0, kShortestSalt - salt.content.size());
    m_salt.append(salt.content);
    // The key length is optional. If the next item is no integer, it stays in the reader for the
    // step below. A length of 0 counts as not given.
    if (parts.read(AsnTag::Integer, keyLength) &&
        (!keyLength.getInt(m_keyBytes) || m_keyBytes < 0 || m_keyBytes > kLongestRc2Key))
      return fail(30);
    // Without a pseudorandom function m_hash stays "sha1", the default of PBKDF2.
    if (!parts.read(AsnTag::Sequence, hmac)) return true;
    const HashAlgorithm* const known =
        berInside(hmac).read(AsnTag::Oid, oid) ? HashAlgorithm::withHmacOid(oid.content) : nullptr;
    if (!known) return refuse("Unrecognized PBKDF2 pseudorandom function OID", oid.content, 20);
    m_hash = known->name;
    return true;
  }

  bool readEncryptionScheme(DerReader parts) {
    DerItem oid, iv;
    if (!expect(parts, AsnTag::Oid, oid, 31, 32)) return false;
    if (oid.content == kRc5) {
      m_log.LogError("RC5 not yet implemented");
      return fail(44);
    }
    const CipherForm* const known = CipherForm::withOid(oid.content);
    // A cipher form without an IV is refused as well, since the parameters read below have to
    // supply one.
    if (!known || !known->ivBytes) return refuse("Unrecognized Encryption OID", oid.content, 45);
    m_cipherId = known->id;
    // For AES the length that goes with the OID wins over the one from PBKDF2: with AES-256 it is
    // 32 bytes even if 16 were given. Other ciphers keep a given length, and 16 is used when
    // neither side names one.
    if (m_keyBytes == 0 || m_cipherId == kCipherAes) m_keyBytes = known->keyBytes ? known->keyBytes : kUsualRc2Key;
    // RC2 wraps its IV in a sequence with a version number; the other ciphers have the bare octet
    // string.
    if (m_cipherId == kCipherRc2 ? !readRc2Parameters(parts, iv) : !expect(parts, AsnTag::OctetString, iv, 2, 41))
      return false;
    return m_iv.append(iv.content);
  }

  bool readRc2Parameters(DerReader parts, DerItem& iv) {
    DerItem parameters, versionItem;
    int64_t version;
    if (!expect(parts, AsnTag::Sequence, parameters, 33, 35)) return false;
    parts = berInside(parameters);
    if (!expect(parts, AsnTag::Integer, versionItem, 36, 37)) return false;
    // The version encodes the effective key bits and is not their number; in the RC2 standard 58
    // stands for 128 bits. The bound of 1024 also keeps the casts below exact.
    if (!versionItem.getInt(version) || version < 0 || version > kLongestRc2Key * 8) return fail(38);
    m_rc2Bits = int(rc2BitsOfVersion(uint32_t(version)));
    return expect(parts, AsnTag::OctetString, iv, 39, 40);
  }

  const PbePassword& m_password;
  const DataBuffer& m_cipherText;
  DataBuffer& m_out;
  int& m_failPoint;
  LogBase& m_log;

  DataBuffer m_salt, m_iv;
  int m_iterations = 0;
  const char* m_hash = "sha1";
  int m_cipherId = 0;
  int64_t m_keyBytes = 0;  // 0: the cipher's usual length
  int m_rc2Bits = 0;
};

std::string algorithmOf(std::string_view oid, std::string_view parameters) {
  return der::sequence({der::oid(oid), parameters});
}

// The key length is written for RC2 only, 16 for 128 bits; for the others the empty string adds
// nothing to the sequence. No pseudorandom function is written, which means SHA-1 to a reader, so
// this must stay in step with the "sha1" in pbes2Encrypt.
std::string pbes2Algorithm(const Pbes2Params& params, std::string_view cipherOid) {
  const bool isRc2 = params.cipherId == kCipherRc2;
  const std::string derivation = der::sequence(
      {der::octets(params.salt), der::integer(params.iterations), isRc2 ? der::integer(params.keyBits / 8) : ""});
  std::string encryption = der::octets(params.iv);
  if (isRc2) encryption = der::sequence({der::integer(rc2VersionOfBits(params.rc2EffectiveBits)), encryption});
  return algorithmOf(kPbes2, der::sequence({algorithmOf(kPbkdf2, derivation), algorithmOf(cipherOid, encryption)}));
}

}  // namespace

// The result points into a constant table, so it stays valid and is not to be freed.
const KeyCipher* pkcs12CipherFor(std::string_view oid) {
  const NamedCipher* const known = findByOid(kPkcs12Schemes, oid);
  return known ? &known->cipher : nullptr;
}

bool isPbes2(const DerItem& algorithm) {
  DerItem oid;
  return berInside(algorithm).read(AsnTag::Oid, oid) && oid.content == kPbes2;
}

bool pbeDecrypt(const DerItem& algorithm, const PbePassword& password, const DataBuffer& cipherText, DataBuffer& out,
                int& failPoint, LogBase& log) {
  // Set before any plain text arrives, as the result may be a private key.
  out.setSecureFlag(true);
  out.clear();
  failPoint = 0;
  return Decryption(password, cipherText, out, failPoint, log).run(algorithm);
}

bool pbes2Encrypt(const Pbes2Params& params, const XString& password, const DataBuffer& plainText,
                  DataBuffer& algorithm, DataBuffer& out, LogBase& log) {
  // Cipher and key length together select the OID, with 256 bits looked up as 32 bytes. A pair
  // without a form, or one without an IV, is refused before the output is touched.
  const CipherForm* const named = CipherForm::withKey(params.cipherId, params.keyBits / 8);
  if (!named || !named->ivBytes) {
    log.LogError("PBES2 has no such cipher.");
    log.LogDataLong("algorithmId", params.cipherId);
    log.LogDataUint32("numBits", params.keyBits);
    return false;
  }
  DataBuffer salt, iv;
  algorithm.clear();
  // The identifier is complete before encryption starts, so after a failure algorithm may be
  // filled although out is of no use.
  return algorithm.append(pbes2Algorithm(params, named->oid)) && salt.append(params.salt) && iv.append(params.iv) &&
         Pkcs5::Pbes2Encrypt(password.getAnsi(), "sha1", params.cipherId, int(params.keyBits),
                             int(params.rc2EffectiveBits), salt, int(params.iterations), iv, plainText, out, log);
}

}  // namespace tolvane
