#include "net/login/ntlm_responses.h"

#include <string.h>

#include "core/log/log_base.h"
#include "core/string/xstring.h"
#include "crypto/cipher/des.h"
#include "crypto/hash/hash_registry.h"
#include "crypto/hash/hmac.h"
#include "crypto/secret.h"
#include "net/login/ntlm_messages.h"

namespace tolvane {

// One block under a key of 56 bits, which DES wants in the upper seven bits of 8 bytes.
static void desEncryptBlock(const uint8_t key[7], const uint8_t in[8], uint8_t out[8]) {
  uint64_t bits = 0;
  for (int i = 0; i < 7; ++i) bits = bits << 8 | key[i];
  uint8_t spread[8];
  for (int i = 0; i < 8; ++i) spread[i] = uint8_t(bits >> (49 - 7 * i) << 1);
  _qxSymSettings settings;
  settings.m_keyLength = 56;
  settings.m_secretKey.setSecureFlag(true);
  settings.m_secretKey.append(spread, sizeof spread);
  _qxCryptDes des;
  LogNull quiet;
  des.initCrypt(true, settings, nullptr, quiet);
  des.encryptBlock(in, out);
  explicit_bzero(spread, sizeof spread);
}

void computeNtHash(const XString& password, uint8_t out[16]) {
  SecretBytes units;
  password.getUtf16Le(false, units);
  hashBytes(units.getData(), units.getSize(), kHashMd4, out);
}

void computeLmHash(const XString& password, int32_t oemCodePage, uint8_t out[16]) {
  XBurnAfterUsing capitals;
  capitals.copyFromX(password);
  capitals.toUpperCase();
  SecretBytes key;
  capitals.getConverted_cp(oemCodePage, key).anyway();  // servers that know other letters look at the NT response
  key.appendCharN(0, 14);
  static constexpr uint8_t kMagic[] = {'K', 'G', 'S', '!', '@', '#', '$', '%'};
  desEncryptBlock(key.getData(), kMagic, out);
  desEncryptBlock(key.getData() + 7, kMagic, out + 8);
}

void deslEncrypt(const uint8_t hash[16], const uint8_t data[8], DataBuffer& out) {
  uint8_t key[21] = {}, encrypted[24];
  memcpy(key, hash, 16);
  for (int i = 0; i < 3; ++i) desEncryptBlock(key + 7 * i, data, encrypted + 8 * i);
  explicit_bzero(key, sizeof key);
  out.append(encrypted, sizeof encrypted);
}

void computeNtlmV1Response(uint32_t flags, const XString& password, int32_t oemCodePage,
                           const uint8_t serverChallenge[8], const uint8_t clientChallenge[8], NtlmResponses& out) {
  uint8_t hash[16];
  computeNtHash(password, hash);
  if (flags & kNtlmExtendedSecurity) {
    uint8_t both[16], session[16];
    memcpy(both, serverChallenge, 8);
    memcpy(both + 8, clientChallenge, 8);
    hashBytes(both, sizeof both, kHashMd5, session);
    deslEncrypt(hash, session, out.nt);
    out.lm.append(clientChallenge, 8);
    out.lm.appendCharN(0, 16);
  } else {
    deslEncrypt(hash, serverChallenge, out.nt);
    if (!(flags & kNtlmNtOnly)) computeLmHash(password, oemCodePage, hash);
    deslEncrypt(hash, serverChallenge, out.lm);
  }
  explicit_bzero(hash, sizeof hash);
}

void NTOWFv2(const XString& password, const XString& userName, const XString& domain, uint8_t key[16]) {
  uint8_t hash[16];
  computeNtHash(password, hash);
  XString identity;
  identity.copyFromX(userName);
  identity.toUpperCase();
  identity.appendX(domain);
  DataBuffer units;
  identity.getUtf16Le(false, units);
  Hmac::md5Hmac(hash, sizeof hash, units.getData(), units.getSize(), key);
  explicit_bzero(hash, sizeof hash);
}

// A MAC of the server's challenge and the content, and then the content itself.
static void appendProof(const uint8_t key[16], const uint8_t serverChallenge[8], const DataBuffer& content,
                        DataBuffer& out) {
  const HmacKey macKey(kHashMd5, key, 16);
  HmacState state(macKey);
  uint8_t mac[16];
  state.update(serverChallenge, 8);
  state.update(content.getData(), content.getSize());
  state.final(mac);
  out.append(mac, sizeof mac);
  out.appendDb(content);
}

void computeNtlmV2Response(const uint8_t key[16], const uint8_t serverChallenge[8], const uint8_t clientChallenge[8],
                           uint64_t fileTime, const DataBuffer& targetInfo, NtlmResponses& out) {
  DataBuffer content;
  content.appendUint16_le(0x0101);
  content.appendCharN(0, 6);
  content.appendInt64_le(int64_t(fileTime));
  content.append(clientChallenge, 8);
  content.appendCharN(0, 4);
  content.appendDb(targetInfo);
  content.appendCharN(0, 4);
  appendProof(key, serverChallenge, content, out.nt);

  content.clear();
  content.append(clientChallenge, 8);
  appendProof(key, serverChallenge, content, out.lm);
}

}  // namespace tolvane
