/*
 * Collects entropy in SHA-256 pools and turns it into an AES key, under which an encrypted counter
 * gives the output. addEntropy feeds the pools in turn; reseedLocked hashes the old key, fresh
 * system bytes and the pools that are due into a new key; genRandom calls it when needed before
 * drawing. takePool, nextBlocks and reseedLocked expect the object's lock to be held. m_cipher
 * must be set again after each change of m_key.
 */
#include "crypto/random/prng_fortuna.h"

#include <string.h>

#include <algorithm>
#include <new>

#include "core/log/refuse.h"
#include "core/string/string_buffer.h"
#include "crypto/secret.h"
#include "platform/random.h"
#include "text/decode_key.h"

namespace tolvane {

static constexpr uint32_t kReadsPerReseed = 10, kPool0Full = 64;

_qxPrngFortuna::_qxPrngFortuna() { m_cipher.set(m_key, 256); }

_qxPrngFortuna::~_qxPrngFortuna() {
  explicit_bzero(m_key, sizeof m_key);
  explicit_bzero(&m_counter, sizeof m_counter);
}

_qxPrngFortuna* _qxPrngFortuna::createNew() { return new (std::nothrow) _qxPrngFortuna; }

bool _qxPrngFortuna::start(LogBase&) {
  const CritSecExitor lock(this);
  for (auto& pool : m_pools) pool.reset();
  m_nextPool = m_pool0Bytes = m_reads = 0;
  m_reseeds = 0;
  m_counter = 0;
  memset(m_key, 0, sizeof m_key);
  m_cipher.set(m_key, 256);
  return true;
}

bool _qxPrngFortuna::addEntropy(const void* bytes, uint32_t count, LogBase& log) {
  const LogContextExitor context(log, "fortunaAddEntropy");
  if (!bytes || count == 0) return true;
  const CritSecExitor lock(this);
  auto& pool = m_pools[m_nextPool];
  if (!pool) pool.reset(_qxSha2::createSha256());
  if (!pool) return false;
  const uint8_t head[2] = {0, uint8_t(std::min(count, 32u))};  // the number of the source, and the length
  pool->AddData(head, sizeof head);
  // Of 100 bytes only the first 32 go in, and the head says 32.
  pool->AddData(bytes, head[1]);
  if (m_nextPool == 0) m_pool0Bytes += head[1];
  m_nextPool = (m_nextPool + 1) % kPools;
  return true;
}

void _qxPrngFortuna::takePool(uint32_t pool, uint8_t digest[kDigestSize]) {
  m_pools[pool]->FinalDigest(digest);
  // The digest goes back in so that a pool keeps what it has gathered after a reseed or an export.
  m_pools[pool]->AddData(digest, kDigestSize);
}

bool _qxPrngFortuna::reseed(LogBase& log) {
  const CritSecExitor lock(this);
  return reseedLocked(log);
}

bool _qxPrngFortuna::reseedLocked(LogBase& log) {
  const LogContextExitor context(log, "fortunaReseed");
  uint8_t fresh[kDigestSize];
  // The system is asked before anything changes, so a failure leaves the key, pools and counts as
  // they were.
  if (!getEntropy(fresh, sizeof fresh)) return false;
  ++m_reseeds;
  m_forks = forkCount();
  _qxSha2 mixed(256);
  mixed.AddData(m_key, sizeof m_key);
  mixed.AddData(fresh, sizeof fresh);
  // Pool i takes part in every 2^i-th reseed: the 12th takes pools 0, 1 and 2 and stops at 3, as
  // 12 % 8 is 4. The count is raised beforehand because 0 would let every pool in.
  for (uint32_t i = 0; i < kPools && m_reseeds % (uint64_t(1) << i) == 0; ++i) {
    if (!m_pools[i]) continue;
    takePool(i, fresh);
    mixed.AddData(fresh, sizeof fresh);
  }
  mixed.FinalDigest(m_key);
  m_cipher.set(m_key, 256);
  ++m_counter;
  m_pool0Bytes = m_reads = 0;
  explicit_bzero(fresh, sizeof fresh);
  return true;
}

void _qxPrngFortuna::nextBlocks(uint8_t* out, uint32_t blocks) {
  // Lays out the counter values, to be encrypted in place. The counter runs on when the key
  // changes.
  for (uint32_t i = 0; i < blocks; ++i, ++m_counter) memcpy(out + i * kBlockSize, &m_counter, kBlockSize);
  m_cipher.encrypt(out, out, blocks);
}

bool _qxPrngFortuna::genRandom(uint32_t count, DataBuffer& out, LogBase& log) {
  if (count == 0) return true;
  const CritSecExitor lock(this);
  ++m_reads;
  // A reseed sets m_reads back to 0 within its own call, so at most nine more calls pass before
  // the tenth reseeds.
  const bool due = m_reseeds == 0 || m_reads >= kReadsPerReseed || m_pool0Bytes >= kPool0Full || m_forks != forkCount();
  if (due && !reseedLocked(log)) return refuse("Reseed failed.", log);
  uint8_t blocks[64 * kBlockSize];
  bool appended = true;
  while (count && appended) {
    const uint32_t n = std::min(count, uint32_t(sizeof blocks));
    // Rounds up to whole blocks: for 20 bytes two are made and the last 12 bytes go unused.
    nextBlocks(blocks, (n + kBlockSize - 1) / kBlockSize);
    appended = out.append(blocks, n);
    count -= n;
  }
  explicit_bzero(blocks, sizeof blocks);
  // The next two blocks become the key, even after a failed append, so that a later state doesn't
  // reveal these bytes.
  nextBlocks(m_key, sizeof m_key / kBlockSize);
  m_cipher.set(m_key, 256);
  return appended;
}

bool _qxPrngFortuna::importEntropy(const char* base64, LogBase& log) {
  SecretBytes entropy;
  if (*base64 && !decodeKey(base64, "base64", entropy, log)) return false;  // without pools the text is empty
  // A remainder under 32 bytes is ignored: 70 bytes make 2 pieces. They go to the pools from
  // m_nextPool on, as the text doesn't say which pools they came from.
  const uint32_t pieces = std::min(entropy.getSize() / kDigestSize, kPools);
  for (uint32_t i = 0; i < pieces; ++i) {
    if (!addEntropy(entropy.getData() + i * kDigestSize, kDigestSize, log)) return false;
  }
  return true;
}

bool _qxPrngFortuna::exportEntropy(StringBuffer& out, LogBase&) {
  const CritSecExitor lock(this);
  out.clear();
  SecretBytes digests;
  uint8_t digest[kDigestSize];
  for (uint32_t i = 0; i < kPools; ++i) {
    if (!m_pools[i]) continue;
    takePool(i, digest);
    if (!digests.append(digest, sizeof digest)) return false;
  }
  explicit_bzero(digest, sizeof digest);
  return out.appendBase64(digests.getData(), digests.getSize());
}

}  // namespace tolvane
