/*
 * Computes HMACs by compressing the padded key once for the inner and once for the outer hash,
 * then starting each message from these two chaining values. HmacKey holds them: mac hashes the
 * message from the inner value, and finish hashes that digest from the outer one. HmacState does
 * the same for a message in pieces and shares finish. The static functions of Hmac build a key for
 * a single call and wipe it afterwards.
 */
#include "crypto/hash/hmac.h"

#include <cstring>

#include "core/bytes/data_buffer.h"
#include "core/bytes/data_buffer_view.h"
#include "core/string/string_buffer.h"
#include "crypto/hash/hash_registry.h"

namespace tolvane {

HmacKey::HmacKey(int hashId, const void* key, size_t keyLength) {
  const HashEngine* engine = hashEngineFor(hashId);
  m_engine = engine ? engine : &kSha1Engine;
  m_length = hashDigestLength(hashId);
  // MD2 has blocks of 16 bytes, but its key is still padded to 64, which compress takes as four
  // blocks.
  m_padLength = m_engine->blockLength < 64 ? 64 : m_engine->blockLength;

  uint8_t pad[128] = {};
  // A key longer than the pad is replaced by its digest; a shorter one is followed by zeros.
  if (keyLength > m_padLength)
    hashOnce(*m_engine, key, keyLength, pad);
  else if (key && keyLength)
    memcpy(pad, key, keyLength);
  for (uint8_t& b : pad) b ^= 0x36;
  m_inner = m_outer = m_engine->start;
  m_engine->compress(m_inner, pad, m_padLength);
  // Turns the inner pad into the outer one without going back to the key.
  for (uint8_t& b : pad) b ^= 0x36 ^ 0x5C;
  m_engine->compress(m_outer, pad, m_padLength);
  explicit_bzero(pad, sizeof pad);
}

HmacKey::~HmacKey() {
  explicit_bzero(&m_inner, sizeof m_inner);
  explicit_bzero(&m_outer, sizeof m_outer);
}

void HmacKey::mac(const void* message, size_t length, uint8_t* out) const {
  uint8_t digest[64];
  HashChain chain = m_inner;
  // The chain is a copy, so the key can serve again. The pad length is passed along because the
  // hash's own length field must count those bytes.
  hashFinish(*m_engine, chain, m_padLength, message, length, digest);
  finish(digest, out);
}

void HmacKey::finish(const uint8_t* innerDigest, uint8_t* out) const {
  uint8_t digest[64];
  HashChain chain = m_outer;
  // The inner digest goes in at the engine's full length; only the finished MAC is cut to
  // m_length.
  hashFinish(*m_engine, chain, m_padLength, innerDigest, m_engine->digestLength, digest);
  memcpy(out, digest, m_length);
  explicit_bzero(digest, sizeof digest);  // a MAC may serve as a key
  explicit_bzero(&chain, sizeof chain);
}

void HmacState::final(uint8_t* out) {
  uint8_t digest[64];
  m_hash.final(digest);
  m_key->finish(digest, out);
  // Back to the state just after the inner pad, ready for another message under the same key.
  m_hash = HashState(m_key->engine(), m_key->inner(), m_key->padLength());
}

bool Hmac::doHMAC(const void* data, size_t length, const void* key, size_t keyLength, int hashId, uint8_t* out) {
  if (out) HmacKey(hashId, key, keyLength).mac(data, length, out);
  return out;
}

bool Hmac::doHmacToDb(const void* data, size_t length, const void* key, size_t keyLength, int hashId, DataBuffer& out) {
  uint8_t mac[64];
  doHMAC(data, length, key, keyLength, hashId, mac);
  return out.append(mac, hashDigestLength(hashId));
}

bool Hmac::md5Hmac(const void* key, size_t keyLength, const void* data, size_t length, uint8_t* out) {
  return doHMAC(data, length, key, keyLength, kHashMd5, out);
}
bool Hmac::sha1Hmac(const void* key, size_t keyLength, const void* data, size_t length, uint8_t* out) {
  return doHMAC(data, length, key, keyLength, kHashSha1, out);
}
bool Hmac::sha256Hmac(const void* key, size_t keyLength, const void* data, size_t length, uint8_t* out) {
  return doHMAC(data, length, key, keyLength, kHashSha256, out);
}

bool macAlgorithmName(int id, StringBuffer& out) {
  out.append(id == kMacPoly1305 ? "poly1305" : id == kMacUmac ? "umac" : "hmac");
  return true;
}

int macAlgorithmIdFromName(const char* name) {
  StringBuffer text(name);
  // With hyphens gone, "Poly-1305" and "U-MAC" are known too.
  text.removeChar('-');
  text.trimWhitespace();
  text.toLowerCase();
  return text.beginsWith("poly") ? kMacPoly1305 : text.equals("umac") ? kMacUmac : kMacHmac;
}

}  // namespace tolvane
