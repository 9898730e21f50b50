// Jwe: the key of the content, and how each recipient gets it (RFC 7518, section 4).
#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "crypto/cipher/aes.h"
#include "crypto/hash/hash_registry.h"
#include "crypto/password/pkcs5.h"
#include "crypto/random/random.h"
#include "crypto/rsa/rsa.h"
#include "net/jose/cls_jwe.h"

namespace tolvane {

// With this alg there is no encrypted key: the first wrapping key itself encrypts the content.
static constexpr char kDirect[] = "dir";
// 96 bits. The length serves both ways: `encryptKeyFor` makes IVs of this size, and `getGcmIv`
// refuses others.
static constexpr uint32_t kGcmIvBytes = 12;

// Logs the reason and the recipient and returns false, so a caller can end with it, after `return`
// or as the last part of an `||`.
static bool refuseFor(int32_t index, const char* why, LogBase& log) {
  log.LogError(why);
  log.LogDataLong("recipientIndex", index);
  return false;
}

static bool refuseAlg(const char* tag, const StringBuffer& alg, LogBase& log) {
  log.LogDataSb(tag, alg);
  return false;
}

// The recipient's own header goes before the protected one, and that before the unprotected one.
// They are asked one at a time, so that an alg of nothing but spaces counts as missing and the
// next header gets its turn. The result is trimmed, since the callers compare it exactly.
bool ClsJwe::algFor(int32_t index, StringBuffer& out, LogBase& log) {
  for (ClsJsonObject* header : {m_recipients.at(index), m_protected.get(), m_unprotected.get()}) {
    if (!find({header}, "alg", out, log)) continue;
    out.trimWhitespace();
    if (!out.isEmpty()) return true;
  }
  return refuseFor(index, "No alg specified for recipient", log);
}

// The alg of recipient 0 decides for the whole object. If it is `dir`, his wrapping key becomes
// the content key; otherwise the key is random, with the length that `enc` asks for.
// `encryptKeyFor` then has to get this same key for each recipient.
bool ClsJwe::makeContentKey(const JweEnc& enc, DataBuffer& key, LogBase& log) {
  StringBuffer alg;
  if (!algFor(0, alg, log)) return false;
  if (!alg.equals(kDirect)) {
    if (log.m_verboseLogging) log.LogDataUint32("cekNumBytes", enc.keyBytes);
    return appendGlobalRandomBytes(enc.keyBytes, key) || refuse("Failed to generate random CEK.", log);
  }
  if (!m_wrappingKeys.at(0)) {
    return refuse(
        "If using direct AES encryption, the AES content encryption key (CEK) should be set as the 1st wrapping key.",
        log);
  }
  return key.appendDb(*m_wrappingKeys.at(0));
}

// ---- RSA ----

struct RsaParams {
  int padding, hashId;
};

// Names must match exactly, case included. The padding of `RSA1_5` has no hash in it; its table
// entry only fills the field.
static bool getRsaParams(const StringBuffer& alg, RsaParams& out, LogBase& log) {
  static constexpr struct {
    const char* alg;
    RsaParams params;
  } kKnown[] = {{"RSA1_5", {Rsa2::kPkcs1, kHashSha1}},
                {"RSA-OAEP", {Rsa2::kOaep, kHashSha1}},
                {"RSA-OAEP-256", {Rsa2::kOaep, kHashSha256}},
                {"RSA-OAEP-384", {Rsa2::kOaep, kHashSha384}},
                {"RSA-OAEP-512", {Rsa2::kOaep, kHashSha512}}};
  for (const auto& known : kKnown) {
    if (!alg.equals(known.alg)) continue;
    out = known.params;
    return true;
  }
  return refuseAlg("unsupportedAlg", alg, log);
}

// The one hash is passed twice because these algorithms use the same one for OAEP and for its mask
// generation.
static bool encryptWithRsa(const StringBuffer& alg, const rsa_key& rsa, const DataBuffer& key, DataBuffer& out,
                           LogBase& log) {
  RsaParams params;
  if (!getRsaParams(alg, params, log)) return false;
  if (log.m_verboseLogging) log.LogDataUint32("rsaKeySizeInBits", rsa.getModulusBitLen());
  return Rsa2::encrypt(key.getData(), key.getSize(), nullptr, 0, params.hashId, params.hashId, params.padding, rsa,
                       Rsa2::kPublicKey, true, out, log);
}

// With OAEP a failure is reported as such. With `RSA1_5` bad padding gives a random key and
// success, so a true result doesn't prove that the key is the sender's: only the tag of the
// content can tell.
static bool decryptWithRsa(const StringBuffer& alg, const rsa_key& rsa, uint32_t keyBytes, const DataBuffer& encrypted,
                           DataBuffer& key, LogBase& log) {
  RsaParams params;
  if (!getRsaParams(alg, params, log)) return false;
  const auto decrypt = [&](int padding, LogBase& to) {
    return Rsa2::decrypt(encrypted.getData(), encrypted.getSize(), nullptr, 0, params.hashId, params.hashId, padding,
                         false, rsa, Rsa2::kPrivateKey, true, key, to);
  };
  if (params.padding == Rsa2::kOaep) return decrypt(Rsa2::kOaep, log);
  // Whether the padding was right must not show, or a sender could decrypt by trial: a random key takes the place of
  // what was not there, and the tag of the content then fails (RFC 7516, section 11.5).
  SecretBytes random;
  // Drawn before decrypting and whatever comes of it, so that neither the work nor a failure here
  // depends on the padding.
  if (!appendGlobalRandomBytes(keyBytes, random)) return false;
  // An error in the caller's log would give away what the random key is there to hide.
  LogNull quiet;
  const bool decrypted = decrypt(Rsa2::kPkcs1OrInvented, quiet);
  // A key of the wrong length is treated like bad padding. If `keyBytes` is 32 and 16 bytes come
  // out, the 32 random bytes are used instead.
  return (decrypted && key.getSize() == keyBytes) || key.takeData(random);
}

// ---- AES key wrap, bare and with GCM ----

const SecretBytes* ClsJwe::wrappingKeyFor(int32_t index, const StringBuffer& alg, bool encrypting, LogBase& log) {
  // The result points to the key that this object holds, so the caller must not free it. Null
  // means that the reason is already in the log.
  const SecretBytes* const key = m_wrappingKeys.at(index);
  const bool isGcm = alg.endsWith("GCMKW");
  if (!key && encrypting) {
    refuseFor(index, isGcm ? "AES GCM wrap key missing for recipient." : "AES wrap key missing for recipient.", log);
    return nullptr;
  }
  if (!key) {
    log.LogError("No wrap/unwrap key was provided at the given index.");
    log.LogDataLong("index", index);
    return nullptr;
  }
  // The length in bytes: `A128KW` needs 16, `A192GCMKW` 24, `A256KW` 32. Bare key wrap wants
  // exactly this in both directions. A 32-byte key with `A128GCMKW` is refused for encrypting but
  // accepted for decrypting.
  const uint32_t needed = alg.beginsWith("A192") ? 24 : alg.beginsWith("A256") ? 32 : 16;
  // An object whose alg names another length than its GCM key has can still be read.
  if (key->getSize() == needed || (isGcm && !encrypting && isAesKeyLength(key->getSize()))) return key;
  refuseFor(index,
            isGcm ? "Content encryption AES GCM wrap key size does not match the alg."
                  : "Content encryption AES wrap key size does not match the alg.",
            log);
  log.LogDataUint32("wrapKeySize", key->getSize() * 8);
  refuseAlg("alg", alg, log);
  return nullptr;
}

bool ClsJwe::getGcmIv(int32_t index, DataBuffer& iv, LogBase& log) {
  StringBuffer text;
  if (!findFor(index, "iv", text, log)) {
    return refuse(
        "The iv header parameter is missing.  (The iv parameter specifies the IV for AES GCM key encryption.)", log);
  }
  decodeBase64Url(text.view(), iv);
  if (iv.getSize() == kGcmIvBytes) return true;
  log.LogError("The AES GCM iv header parameter must be exactly 12 bytes (96 bits)");
  log.LogDataUint32("ivLen", iv.getSize());
  return false;
}

// The IV and the tag of an encrypted key have their place in a header. For a single recipient that can be the protected
// one, which a compact object carries.
bool ClsJwe::storeGcmParams(int32_t index, const DataBuffer& iv, const DataBuffer& tag, LogBase& log) {
  StringBuffer ivText, tagText;
  if (!appendBase64Url(iv.view(), ivText) || !appendBase64Url(tag.view(), tagText)) return false;
  // Anything that rules out the compact form, or may do so, sends the values to the recipient's
  // header: a second recipient, an unprotected header, or a caller who doesn't prefer that form.
  // Because the protected header can change here, the keys must be encrypted before that header is
  // encoded and authenticated with the content.
  const bool inProtected =
      numToEncryptFor() == 1 && m_recipients.count() <= 1 && !m_unprotected && m_preferCompact && m_protected;
  if (!inProtected && !m_recipients.at(index)) {
    // Has to come before `set`, which changes the count. It marks the recipient headers as made
    // for a token rather than given by the caller, so that a new protected header drops them.
    m_isOfToken.recipients |= m_recipients.count() == 0;
    m_recipients.set(index, Ref<ClsJsonObject>::adopt(ClsJsonObject::createNew()));
  }
  ClsJsonObject* const target = inProtected ? m_protected.get() : m_recipients.at(index);
  // A parameter may stand in only one of the headers that apply to a recipient. Values left in
  // another header, say from an earlier token, would clash with the new ones or be found in their
  // place.
  for (ClsJsonObject* other : {m_protected.get(), m_unprotected.get(), m_recipients.at(index)}) {
    for (const char* name : {"iv", "tag"}) {
      if (other && other != target && other->hasMember(name)) other->Delete(XString(name));
    }
  }
  return (target && target->updateString("iv", ivText.getString(), log) &&
          target->updateString("tag", tagText.getString(), log)) ||
         refuse("Failed to add AES GCM tag to recipient header.", log);
}

// ---- Passwords ----

struct ClsJwe::PasswordParams {
  const char* hashName = nullptr;
  int keyBits = 0, rounds = 0;
  // Points into `passwordBytes`, so it is valid only as long as this struct lives and those bytes
  // stay unchanged.
  const char* password = nullptr;
  DataBuffer salt;
  SecretBytes passwordBytes;
};

// Serves both directions, so that encrypting and decrypting derive the same key from the same
// headers. `salt` is p2s alone, decoded; the callers put the name of the algorithm before it.
bool ClsJwe::getPasswordParams(int32_t index, const StringBuffer& alg, PasswordParams& out, LogBase& log) {
  const auto has = [&](const char* part) { return alg.containsSubstring(part); };
  // `PBES2-HS256+A128KW` gives sha256 and 128 bits. If either part is unknown, the alg is refused
  // below.
  out.hashName = has("HS256") ? "sha256" : has("HS384") ? "sha384" : has("HS512") ? "sha512" : nullptr;
  out.keyBits = has("A128KW") ? 128 : has("A192KW") ? 192 : has("A256KW") ? 256 : 0;
  if (!out.hashName || !out.keyBits) return refuseAlg("unsupportedAlg", alg, log);
  const SecretBytes* const password = m_passwords.at(index);
  if (!password) return refuseFor(index, "PBES2 password missing for recipient.", log);
  out.passwordBytes.appendDb(*password);
  // The password is handed on as a pointer without a length, so it needs a zero at its end. The
  // pointer is taken only after this last append, which may move the bytes.
  out.passwordBytes.appendChar(0);
  out.password = reinterpret_cast<const char*>(out.passwordBytes.getData());

  StringBuffer salt, rounds;
  if (!findFor(index, "p2s", salt, log)) {
    return refuse(
        "The p2s header parameter is missing.  (The p2s parameter specifies the salt for PBES2 key encryption.)", log);
  }
  if (!findFor(index, "p2c", rounds, log)) {
    return refuse(
        "The p2c header parameter is missing.  (The p2c parameter specifies the iteration count for PBES2 key "
        "encryption.)",
        log);
  }
  if (!decodeBase64Url(salt.view(), out.salt)) return refuse("The p2s header parameter is not in base64url.", log);
  const int64_t count = rounds.int64Value();
  // In a token that was loaded, the sender has chosen this number, and each round costs time; the
  // upper limit bounds that work. 4096 passes, 0 and 1000000 don't. It also makes the cast to
  // `int` below lossless.
  if (count < 1 || count > 999000) {
    log.LogError("The iteration count is not a reasonable value.");
    log.LogDataInt64("iterationCount", count);
    return false;
  }
  out.rounds = int(count);
  return true;
}

// The name of the algorithm, a zero byte and p2s (RFC 7518, section 4.8.1.1).
static bool appendPbes2Salt(const StringBuffer& alg, const DataBuffer& p2s, DataBuffer& out) {
  // For `PBES2-HS256+A128KW` and a p2s of 16 bytes the salt has 18 + 1 + 16 = 35 bytes.
  return out.appendSb(alg) && out.appendChar(0) && out.appendDb(p2s);
}

// ---- All of them ----

bool ClsJwe::encryptKeyFor(int32_t index, const DataBuffer& key, DataBuffer& encrypted, LogBase& log) {
  // The alg is matched by its prefix or ending, so the order of the tests matters: `A128GCMKW`
  // also begins with A and ends with KW, and must be caught before the test for bare key wrap.
  StringBuffer alg;
  if (!algFor(index, alg, log)) return false;
  if (alg.beginsWith("PBES2")) {
    const LogContextExitor context(log, "getPbes2EncryptedCEK");
    PasswordParams params;
    DataBuffer salt;
    // The size includes the closing zero, so 1 means an empty password.
    return getPasswordParams(index, alg, params, log) &&
           (params.passwordBytes.getSize() > 1 || refuseFor(index, "The password is empty.", log)) &&
           appendPbes2Salt(alg, params.salt, salt) &&
           Pkcs5::Pbes2Encrypt(params.password, params.hashName, Pkcs5::kPbes2KeyWrap, params.keyBits, 0, salt,
                               params.rounds, DataBuffer(), key, encrypted, log);
  }
  if (alg.beginsWith("RSA")) {
    const LogContextExitor context(log, "getRsaEncryptedCEK");
    const _qxPublicKey* const publicKey = m_publicKeys.at(index);
    if (!publicKey) return refuseFor(index, "RSA public key missing for recipient.", log);
    if (!publicKey->isRsa()) return refuse("Not an RSA key.", log);
    return encryptWithRsa(alg, *publicKey->getRsaKey(), key, encrypted, log);
  }
  if (alg.equals(kDirect)) {
    // Only the first wrapping key can be the key of the content, and only if the first recipient asks for that.
    const SecretBytes* const direct = m_wrappingKeys.at(0);
    // Nothing is written to `encrypted`, as the recipient has the key already. If the first
    // recipient uses `A128KW` and the second `dir`, the content key is random, the comparison
    // fails and the second is refused. The other way round works: the direct key is then wrapped
    // for the second.
    return (direct && direct->equals(key)) || refuseFor(index, "The content is not encrypted with a direct key.", log);
  }
  // The IV is made here. One that the caller has put into a header isn't read for encrypting;
  // `storeGcmParams` replaces or deletes it.
  if (alg.endsWith("GCMKW")) {
    const LogContextExitor context(log, "getGcmWrappedEncryptedCEK");
    DataBuffer iv, tag;
    const SecretBytes* const wrappingKey = wrappingKeyFor(index, alg, true, log);
    // Under one IV twice, a key would give away the others and let anybody make tags.
    return wrappingKey && appendGlobalRandomBytes(kGcmIvBytes, iv) &&
           aesGcmEncrypt(*wrappingKey, iv, DataBuffer(), key, encrypted, tag, log) &&
           storeGcmParams(index, iv, tag, log);
  }
  // Bare key wrap needs no IV and carries its own integrity check, so nothing goes into a header.
  // The result is 8 bytes longer than the key: 32 bytes become 40.
  if (alg.beginsWith("A") && alg.endsWith("KW")) {
    const LogContextExitor context(log, "getKeyWrappedEncryptedCEK");
    const SecretBytes* const wrappingKey = wrappingKeyFor(index, alg, true, log);
    return wrappingKey && aesKeyWrap(*wrappingKey, key, encrypted, log);
  }
  log.LogError("Unsupported alg");
  return refuseAlg("alg", alg, log);
}

// The counterpart of `encryptKeyFor`, with the tests in the same order. The headers are those of
// the loaded token, while keys and passwords are the ones set on this object.
bool ClsJwe::decryptKeyFor(int32_t index, const JweEnc& enc, const DataBuffer& encrypted, DataBuffer& key,
                           LogBase& log) {
  const LogContextExitor context(log, "decryptContentEncryptionKey");
  StringBuffer alg;
  if (!algFor(index, alg, log)) return false;
  if (alg.beginsWith("PBES2")) {
    log.LogInfo("PBES2 Decrypt CEK...");
    PasswordParams params;
    if (!getPasswordParams(index, alg, params, log)) return false;
    const auto decrypt = [&](const DataBuffer& salt, LogBase& to) {
      return Pkcs5::Pbes2Decrypt(params.password, params.hashName, Pkcs5::kPbes2KeyWrap, params.keyBits, 0, salt,
                                 params.rounds, DataBuffer(), encrypted, key, to);
    };
    DataBuffer salt;
    // The first try, with the full salt, is silent because its failure isn't final; only the
    // second one reports. Key wrap notices a wrong key, which is how a wrong salt shows. A wrong
    // password therefore costs both derivations.
    LogNull quiet;
    // This class once took p2s alone for the salt.
    return appendPbes2Salt(alg, params.salt, salt) && (decrypt(salt, quiet) || decrypt(params.salt, log));
  }
  if (alg.beginsWith("RSA")) {
    log.LogInfo("RSA Decrypt CEK...");
    // The type serves for private keys too; what makes it one is that it comes from
    // `m_privateKeys`.
    const _qxPublicKey* const privateKey = m_privateKeys.at(index);
    if (!privateKey) return refuseFor(index, "RSA private key missing for recipient.", log);
    if (!privateKey->isRsa()) return refuse("Not an RSA key.", log);
    return decryptWithRsa(alg, *privateKey->getRsaKey(), enc.keyBytes, encrypted, key, log);
  }
  if (alg.equals(kDirect)) {
    log.LogInfo("Using direct CEK...");
    if (!m_wrappingKeys.at(0)) return refuse("No direct encryption key was set.", log);
    // Key 0 is used whatever the index, to match `makeContentKey`.
    return key.appendDb(*m_wrappingKeys.at(0));
  }
  if (alg.endsWith("GCMKW")) {
    log.LogInfo("AES GCM Decrypt CEK...");
    const SecretBytes* const wrappingKey = wrappingKeyFor(index, alg, false, log);
    DataBuffer iv, tag;
    StringBuffer text;
    if (!wrappingKey || !getGcmIv(index, iv, log)) return false;
    // The tag belongs to one encrypted key. `storeGcmParams` uses the protected header only for a
    // single recipient, so it is searched only for index 0.
    if (!find({m_recipients.at(index), index == 0 ? m_protected.get() : nullptr}, "tag", text, log)) {
      return refuse(
          "The tag header parameter is missing.  (The tag parameter specifies the authenticated tag for AES GCM key "
          "encryption/decryption.)",
          log);
    }
    // The full 128 bits are required, because a shorter tag would be easier to forge.
    if (!decodeBase64Url(text.view(), tag) || tag.getSize() != 16)
      return refuse("The tag header parameter must have 16 bytes.", log);
    return aesGcmDecrypt(*wrappingKey, iv, DataBuffer(), encrypted, tag, key, log);
  }
  if (alg.beginsWith("A") && alg.endsWith("KW")) {
    log.LogInfo("AES Key Unwrap CEK...");
    const SecretBytes* const wrappingKey = wrappingKeyFor(index, alg, false, log);
    // Unwrapping checks integrity, so a wrong key or a changed `encrypted` ends in false, not in a
    // wrong content key.
    return wrappingKey && aesKeyUnwrap(*wrappingKey, encrypted, key, log);
  }
  log.LogError("Unsupported alg");
  return refuseAlg("alg", alg, log);
}

}  // namespace tolvane
