// A generator after the Fortuna design: 32 pools gather entropy, AES-256 in counter mode gives the numbers, and its key
// changes after every call. The later pools take part in fewer reseeds, so that entropy adds up in them.
#pragma once
#include <memory>

#include "crypto/cipher/aes_core.h"
#include "crypto/hash/sha.h"
#include "crypto/random/prng.h"

namespace tolvane {

class _qxPrngFortuna : public _qxPrng {
 public:
  _qxPrngFortuna();
  ~_qxPrngFortuna() override;
  static _qxPrngFortuna* createNew();  // null when memory runs out

  bool start(LogBase& log) override;
  bool addEntropy(const void* bytes, uint32_t count, LogBase& log) override;  // the first 32 bytes
  bool reseed(LogBase& log) override;
  bool genRandom(uint32_t count, DataBuffer& out, LogBase& log) override;
  bool importEntropy(const char* base64, LogBase& log) override;  // up to 32 pieces of 32 bytes
  bool exportEntropy(StringBuffer& out, LogBase& log) override;

 private:
  static constexpr uint32_t kPools = 32, kDigestSize = 32, kBlockSize = 16;

  bool reseedLocked(LogBase& log);
  void takePool(uint32_t pool, uint8_t digest[kDigestSize]);  // the pool goes on from its own digest
  void nextBlocks(uint8_t* out, uint32_t blocks);

  std::unique_ptr<_qxSha2> m_pools[kPools];  // null until first used
  AesKey m_cipher;
  uint8_t m_key[32] = {};
  unsigned __int128 m_counter = 0;
  uint32_t m_nextPool = 0;    // the one that the next entropy goes to
  uint32_t m_pool0Bytes = 0;  // since the last reseed
  uint32_t m_reads = 0;       // since the last reseed
  uint32_t m_forks = 0;       // at the last reseed: a child must not repeat its parent's numbers
  uint64_t m_reseeds = 0;     // since the start; no numbers are given before the first
};

}  // namespace tolvane
