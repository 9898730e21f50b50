#include "crypto/password/bcrypt.h"

#include <cstdlib>
#include <cstring>

#include "core/bytes/byte_order.h"
#include "core/bytes/data_buffer.h"
#include "core/call/progress.h"
#include "core/log/refuse.h"
#include "core/string/cstring.h"
#include "crypto/hash/sha.h"
#include "crypto/random/random.h"

namespace tolvane {

static constexpr char kAlphabet[] = "./ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789";

bool bcryptBase64Encode(const uint8_t* bytes, int length, StringBuffer& out) {
  if (!bytes || length < 1) return false;
  for (int i = 0; i < length; i += 3) {
    const int have = length - i < 3 ? length - i : 3;
    const uint32_t group =
        uint32_t(bytes[i]) << 16 | (have > 1 ? bytes[i + 1] : 0) << 8 | (have > 2 ? bytes[i + 2] : 0);
    for (int k = 0; k <= have; k++) out.appendChar(kAlphabet[group >> (18 - 6 * k) & 63]);
  }
  return true;
}

bool bcryptBase64Decode(const char* text, DataBuffer& out) {
  if (!text) return false;
  uint32_t bits = 0;
  int held = 0;
  for (int produced = 0; produced < 16; text++) {
    const char* found = *text ? strchr(kAlphabet, *text) : nullptr;
    if (!found) break;
    bits = bits << 6 | uint32_t(found - kAlphabet);
    held += 6;
    if (held < 8) continue;
    held -= 8;
    out.appendChar(uint8_t(bits >> held));
    produced++;
  }
  return true;
}

_qxBcrypt::~_qxBcrypt() { explicit_bzero(m_blowfish, sizeof m_blowfish); }

static void appendCost(int cost, StringBuffer& out) {
  if (cost < 10) out.appendChar('0');
  out.appendInt(cost);
  out.appendChar('$');
}

bool _qxBcrypt::hashPassword(const char* password, int cost, StringBuffer& out, LogBase& log) {
  StringBuffer salt;
  return generateSalt(cost, salt, log) && bcryptHash(password, salt.getString(), out, log);
}

bool _qxBcrypt::generateSalt(int cost, StringBuffer& out, LogBase&) {
  uint8_t salt[16];
  fillGlobalRandomBytes(sizeof salt, salt);
  out.setStringSb(m_prefix);
  appendCost(cost, out);
  return bcryptBase64Encode(salt, sizeof salt, out);
}

bool _qxBcrypt::bcryptHash(const char* password, const char* salt, StringBuffer& out, LogBase& log) {
  out.clear();
  const size_t length = safeStrlen(salt);
  if (length < 8) return refuse("salt is too short.", log);
  if (salt[0] != '$' || salt[1] != '2') return refuse("The salt version is invalid.  Must begin with $2", log);
  const char minor = salt[2] == '$' ? 0 : salt[2];
  if (minor && ((minor != 'a' && minor != 'b' && minor != 'y') || salt[3] != '$'))
    return refuse("The salt revision version is invalid.  Must equal 'a' or 'b'", log);
  const char* costText = salt + (minor ? 4 : 3);
  if (static_cast<signed char>(costText[2]) > '$') return refuse("The number of rounds is missing.", log);
  const char digits[3] = {costText[0], costText[1], 0};
  const int cost = atoi(digits);
  if (log.m_verboseLogging) log.LogDataLong("costFactor", cost);
  if (length < size_t(costText - salt) + 25) return refuse("salt is too short..", log);

  DataBuffer saltBytes, key, hash;
  const StringBuffer saltText(std::string_view(costText + 3, 22));
  bcryptBase64Decode(saltText.getString(), saltBytes);
  if (log.m_verboseLogging) {
    log.LogDataSb("sbSalt", saltText);
    log.LogDataLong("dbSaltLen1", int32_t(saltBytes.getSize()));
    log.LogDataHexDb("dbSaltHex", saltBytes);
  }

  // Since the minor versions, the NUL at the end belongs to the password. No more than 72 bytes count.
  key.setSecureFlag(true);
  key.append(password, strnlen(password ? password : "", 72));
  if (minor) key.appendChar(0);
  if (!eksBlowfishHash(saltBytes.getData(), saltBytes.getSize(), key.getData(), key.getSize(), cost, hash, log))
    return false;

  out.append("$2");
  if (minor) out.appendChar(minor);
  out.appendChar('$');
  appendCost(cost, out);
  bcryptBase64Encode(saltBytes.getData(), int(saltBytes.getSize()), out);
  return bcryptBase64Encode(hash.getData(), 23, out);
}

// Encrypts a text of whole blocks 64 times; its words are the high byte first.
template <int words>
static void encryptText(const BlowfishCore& blowfish, const char* text, uint32_t (&out)[words]) {
  for (int i = 0; i < words; i++) out[i] = readUint32(false, text + 4 * i);
  for (int i = 0; i < words; i += 2)
    for (int round = 0; round < 64; round++) blowfish.encrypt(out[i], out[i + 1]);
}

bool _qxBcrypt::eksBlowfishHash(const uint8_t* salt, size_t saltLength, const uint8_t* key, size_t keyLength, int cost,
                                DataBuffer& out, LogBase& log) {
  out.clear();
  if (cost < 4 || cost > 31) return refuse("Number of rounds must be between 4 and 31 inclusive.", log);
  if (!salt || saltLength != 16) return refuse("Salt must be 16 bytes.", log);
  if (!key || !keyLength) return refuse("The password is empty.", log);
  BlowfishCore& blowfish = m_blowfish[0];
  blowfish.reset();
  blowfish.expandSalted(key, keyLength, salt, saltLength);
  constexpr uint32_t kRoundsBetweenLooks = 256;  // the highest cost takes days
  for (uint32_t i = 1u << cost; i; i--) {
    if (i % kRoundsBetweenLooks == 0 && hostIsEnding && hostIsEnding()) return refuse("The thread is ending.", log);
    blowfish.expand(key, keyLength);
    blowfish.expand(salt, saltLength);
  }
  uint32_t words[6];
  encryptText(blowfish, "OrpheanBeholderScryDoubt", words);
  for (uint32_t word : words) out.appendUint32_be(word);
  return true;
}

void _qxBcrypt::hashTwo(const uint8_t* password, const uint8_t (&salts)[2][64], uint8_t (&out)[2][32]) {
  for (int k = 0; k < 2; k++) {
    m_blowfish[k].reset();
    m_blowfish[k].expandSalted(password, 64, salts[k], 64);
  }
  for (int i = 0; i < 64; i++) {
    BlowfishCore::expandPair(m_blowfish, {salts[0], salts[1]}, 64);
    BlowfishCore::expandPair(m_blowfish, {password, password}, 64);
  }
  for (int k = 0; k < 2; k++) {
    uint32_t words[8];
    encryptText(m_blowfish[k], "OxychromaticBlowfishSwatDynamite", words);
    memcpy(out[k], words, sizeof words);
  }
}

bool _qxBcrypt::bcryptPbkdf(const void* password, size_t passwordLength, const void* salt, size_t saltLength,
                            uint32_t rounds, uint32_t keyLength, DataBuffer& out, LogBase& log) {
  LogContextExitor scope(log, "bcryptPbkdf");
  out.clear();
  if (!password || !passwordLength || !salt || !saltLength || saltLength > 1 << 20) return false;
  if (!rounds || !keyLength || keyLength > 1024) return false;

  // Blocks of 32 bytes, two at a time. The bytes of each are spread over the whole key.
  const uint32_t stride = (keyLength + 31) / 32, amount = (keyLength + stride - 1) / stride;
  struct {
    uint8_t password[64], salts[2][64], blocks[2][32], sums[2][32], key[1024];
  } work;
  _qxSha2::digestSha512Bytes(password, passwordLength, work.password);
  for (uint32_t number = 0; number < stride; number += 2) {
    for (uint32_t k = 0; k < 2; k++) {
      const uint32_t counter = swapBytes(number + k + 1);
      _qxSha2 hash(512);
      hash.AddData(salt, saltLength);
      hash.AddData(&counter, sizeof counter);
      hash.FinalDigest(work.salts[k]);
    }
    hashTwo(work.password, work.salts, work.blocks);
    memcpy(work.sums, work.blocks, sizeof work.sums);
    for (uint32_t round = 1; round < rounds; round++) {
      for (int k = 0; k < 2; k++) _qxSha2::digestSha512Bytes(work.blocks[k], 32, work.salts[k]);
      hashTwo(work.password, work.salts, work.blocks);
      for (int k = 0; k < 2; k++)
        for (int i = 0; i < 32; i++) work.sums[k][i] ^= work.blocks[k][i];
    }
    for (uint32_t k = 0; k < 2 && number + k < stride; k++)
      for (uint32_t i = 0, to = number + k; i < amount && to < keyLength; i++, to += stride)
        work.key[to] = work.sums[k][i];
  }
  const bool ok = out.append(work.key, keyLength);
  explicit_bzero(&work, sizeof work);
  return ok;
}

}  // namespace tolvane
