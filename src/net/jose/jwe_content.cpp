/*
 * Encrypts and decrypts the content of a JWE, with AES-GCM or with AES-CBC and an HMAC, as the
 * JweEnc says. Both directions check the key and IV lengths first, because the CBC helpers split
 * the key by enc.keyBytes without looking at its real size. For CBC, encryption computes the tag
 * over the finished cipher text, and decryption computes it again before it decrypts. No state
 * outlives a call.
 */
#include "net/jose/jwe_content.h"

#include "core/bytes/byte_order.h"
#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "crypto/cipher/aes.h"
#include "crypto/hash/hash_registry.h"
#include "crypto/hash/hmac.h"
#include "crypto/keys/key_cipher.h"

namespace tolvane {

static constexpr uint32_t kGcmTagBytes = 16;

// A128GCM needs no row in the table, as the defaults fit it: 16 key bytes and hashId 0. Names are
// compared with their case, and one that is neither in the table nor ends in "GCM" keeps hashId 0,
// by which checkLengths knows it as unsupported.
JweEnc::JweEnc(std::string_view enc) : name(trimmedView(enc)), isGcm(name.endsWith("GCM")) {
  static constexpr struct {
    const char* name;
    int32_t hashId;
    uint32_t keyBytes;
  } kKnown[] = {{"A128CBC-HS256", kHashSha256, 32},
                {"A192CBC-HS384", kHashSha384, 48},
                {"A256CBC-HS512", kHashSha512, 64},
                {"A192GCM", 0, 24},
                {"A256GCM", 0, 32}};
  for (const auto& known : kKnown) {
    if (!name.equals(known.name)) continue;
    hashId = known.hashId;
    keyBytes = known.keyBytes;
  }
}

static bool checkLengths(const JweEnc& enc, const DataBuffer& key, const DataBuffer& iv, LogBase& log) {
  if (!enc.isGcm && !enc.hashId) {
    log.LogError("Unsupported enc");
    log.LogDataSb("enc", enc.name);
    return false;
  }
  if (enc.isGcm && !isAesKeyLength(key.getSize())) {
    log.LogError("The content encryption key must have 16, 24 or 32 bytes.");
    log.LogDataUint32("keySize", key.getSize());
    return false;
  }
  // The halves for HMAC and AES are cut at fixed places, so a shorter key would be read past its
  // end.
  if (!enc.isGcm && key.getSize() != enc.keyBytes) {
    StringBuffer text("Need ");
    text.appendUint32(enc.keyBytes);
    text.append2("-byte CEK for ", enc.name.getString());
    return refuse(text.getString(), log);
  }
  if (iv.getSize() == enc.ivBytes()) return true;
  log.LogError("The IV has the wrong length.");
  log.LogDataUint32("ivSize", iv.getSize());
  return false;
}

// AES-CBC under the second half of the key; the first half is for the HMAC.
static void cbcSettings(const JweEnc& enc, const DataBuffer& key, const DataBuffer& iv, _qxSymSettings& settings) {
  // For A128CBC-HS256 the key has 32 bytes: 0 to 15 are for the HMAC, 16 to 31 for AES, whose
  // length is then given as 128 bits.
  const uint32_t half = enc.keyBytes / 2;
  settings.m_secretKey.setSecureFlag(true);
  settings.m_secretKey.append(key.getData() + half, half);
  settings.setKeyLength(int(half * 8), kCipherAes);
  settings.setIV(iv);
}

static uint32_t hmacTag(const JweEnc& enc, const DataBuffer& key, const DataBuffer& iv, const DataBuffer& aad,
                        const DataBuffer& cipherText, uint8_t out[64]) {
  const uint32_t half = enc.keyBytes / 2;
  const HmacKey macKey(enc.hashId, key.getData(), half);
  HmacState state(macKey);
  // The order is fixed by the standard: additional data, IV, cipher text, then the length of the
  // additional data.
  for (const DataBuffer* part : {&aad, &iv, &cipherText}) state.update(part->getData(), part->getSize());
  uint8_t aadBits[8];
  // The length counts bits, as a big-endian number of 64 bits: 100 bytes give 800. The cast comes
  // before the multiplication, which would overflow 32 bits from 512 MB on.
  writeUint64(false, uint64_t(aad.getSize()) * 8, aadBits);
  state.update(aadBits, sizeof aadBits);
  state.final(out);
  // Only the first half of the MAC is the tag: with SHA-512, 32 of its 64 bytes.
  return half;
}

bool encryptContent(const JweEnc& enc, const DataBuffer& key, const DataBuffer& iv, const DataBuffer& aad,
                    const DataBuffer& content, DataBuffer& cipherText, DataBuffer& tag, LogBase& log) {
  const LogContextExitor context(log, "encryptContent");
  if (!checkLengths(enc, key, iv, log)) return false;
  if (enc.isGcm) return aesGcmEncrypt(key, iv, aad, content, cipherText, tag, log);
  _qxCryptAes2 aes;
  _qxSymSettings settings;
  cbcSettings(enc, key, iv, settings);
  if (!aes.encryptAll(settings, content, cipherText, log)) return false;
  uint8_t mac[64];
  const uint32_t length = hmacTag(enc, key, iv, aad, cipherText, mac);
  // The tag is appended below, so an old one has to go first.
  tag.clear();
  return tag.append(mac, length);
}

bool decryptContent(const JweEnc& enc, const DataBuffer& key, const DataBuffer& iv, const DataBuffer& aad,
                    const DataBuffer& cipherText, const DataBuffer& tag, DataBuffer& content, LogBase& log) {
  const LogContextExitor context(log, "decryptContent");
  if (!checkLengths(enc, key, iv, log)) return false;
  if (enc.isGcm) {
    // A shorter tag would be easier to hit by chance, so only the full length gets to the cipher.
    if (tag.getSize() != kGcmTagBytes) return refuse("The authentication tag must have 16 bytes.", log);
    return aesGcmDecrypt(key, iv, aad, cipherText, tag, content, log);
  }
  // Nothing is decrypted before the tag is known to be right: how a wrong padding fails would tell about the text.
  uint8_t mac[64];
  const uint32_t length = hmacTag(enc, key, iv, aad, cipherText, mac);
  // Compares just the half that hmacTag returned as the length, in a time that doesn't depend on
  // where the bytes differ.
  if (!constantTimeEquals(mac, length, tag.getData(), tag.getSize()))
    return refuse("The HMAC auth tag does not match.", log);
  _qxCryptAes2 aes;
  _qxSymSettings settings;
  cbcSettings(enc, key, iv, settings);
  // A key that a script gives can be wrong in its second half alone, which the tag does not cover.
  return aes.decryptAll(settings, cipherText, content, log) && checkPaddingWasRemoved(cipherText, content, log);
}

}  // namespace tolvane
