// HMAC over every digest of crypto/hash/hash_registry.h. Any thread may call the static functions of Hmac.
//
// Whoever authenticates many messages under one key makes an HmacKey once: each message then costs two compressions
// less. A MAC has hashDigestLength(hashId) bytes.
#pragma once
#include "crypto/hash/hash_engine.h"

namespace tolvane {

class DataBuffer;
class StringBuffer;

// What a key comes down to: one chaining value for the message and one for its digest. Never changes, so that several
// threads may share it.
class HmacKey {
 public:
  HmacKey(int hashId, const void* key, size_t keyLength);
  HmacKey(const HmacKey&) = default;
  HmacKey& operator=(const HmacKey&) = default;
  ~HmacKey();  // wipes it

  const HashEngine& engine() const { return *m_engine; }
  const HashChain& inner() const { return m_inner; }  // padLength() bytes are behind both
  const HashChain& outer() const { return m_outer; }
  uint32_t padLength() const { return m_padLength; }
  uint32_t length() const { return m_length; }  // of the MAC

  void mac(const void* message, size_t length, uint8_t* out) const;
  // Completes a MAC from the digest of the inner pad and the message.
  void finish(const uint8_t* innerDigest, uint8_t* out) const;

 private:
  const HashEngine* m_engine;
  uint32_t m_padLength, m_length;
  HashChain m_inner, m_outer;
};

// A message in pieces. The key must outlive it.
class HmacState {
 public:
  explicit HmacState(const HmacKey& key) : m_key(&key), m_hash(key.engine(), key.inner(), key.padLength()) {}
  void update(const void* data, size_t length) { m_hash.update(data, length); }
  void final(uint8_t* out);  // and begins the next message

 private:
  const HmacKey* m_key;
  HashState m_hash;
};

class Hmac {
 public:
  // False for a null output, or when a buffer can't grow.
  static bool doHMAC(const void* data, size_t length, const void* key, size_t keyLength, int hashId, uint8_t* out);
  static bool doHmacToDb(const void* data, size_t length, const void* key, size_t keyLength, int hashId,
                         DataBuffer& out);  // appends

  // Here the key comes first.
  static bool md5Hmac(const void* key, size_t keyLength, const void* data, size_t length, uint8_t* out);
  static bool sha1Hmac(const void* key, size_t keyLength, const void* data, size_t length, uint8_t* out);
  static bool sha256Hmac(const void* key, size_t keyLength, const void* data, size_t length, uint8_t* out);
};

// The kinds of MAC a script can choose; UMAC is a name only. Anything else means HMAC.
enum MacId : int32_t { kMacHmac = 1, kMacPoly1305 = 2, kMacUmac = 3 };
bool macAlgorithmName(int id, StringBuffer& out);  // appends; always true
int macAlgorithmIdFromName(const char* name);

}  // namespace tolvane
