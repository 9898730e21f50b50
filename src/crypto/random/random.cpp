// ChaCha20 under a key from the system. Each refill of the buffer first makes the next key, so what was given out
// can't be computed from a later state, and no output tells the state.
#include "crypto/random/random.h"

#include <string.h>

#include <algorithm>
#include <mutex>
#include <stdexcept>

#include "core/bytes/data_buffer.h"
#include "core/log/refuse.h"
#include "core/string/string_buffer.h"
#include "crypto/cipher/chacha_core.h"
#include "crypto/secret.h"
#include "platform/random.h"

namespace tolvane {

static constexpr size_t kKeySize = 32, kBlockSize = 64;

static void chachaStream(const uint8_t key[kKeySize], uint8_t* out, size_t count) {
  uint32_t state[16] = {};
  chachaSetKey(state, key, kKeySize);
  memset(out, 0, count);
  chachaXor(state, out, out, count);
  explicit_bzero(state, sizeof state);
}

namespace {

class Generator {
 public:
  void fill(uint8_t* dest, size_t count) {
    if (count > sizeof m_buffer / 4) {  // a key of its own, so that others need not wait
      uint8_t key[kKeySize];
      fill(key, sizeof key);
      chachaStream(key, dest, count);
      explicit_bzero(key, sizeof key);
      return;
    }
    const std::lock_guard lock(m_mutex);
    while (count) {
      if (m_unused == 0) refill();
      const size_t n = std::min(count, m_unused);
      uint8_t* from = m_buffer + sizeof m_buffer - m_unused;
      memcpy(dest, from, n);
      explicit_bzero(from, n);
      m_unused -= n;
      dest += n;
      count -= n;
    }
  }

  void stir(const uint8_t* entropy, size_t count) {
    const std::lock_guard lock(m_mutex);
    for (; count; entropy += std::min(count, kKeySize), count -= std::min(count, kKeySize)) {
      for (size_t i = 0; i < std::min(count, kKeySize); ++i) m_key[i] ^= entropy[i];
      chachaStream(m_key, m_key, kKeySize);
    }
    forget();
  }

  // Around fork: no thread may be inside, and the child may not repeat the parent's numbers.
  void lock() { m_mutex.lock(); }
  void unlock() { m_mutex.unlock(); }
  void forget() { m_unused = 0, m_refills = 0; }

 private:
  static constexpr uint32_t kRefillsPerSeed = 1024;

  void refill() {
    if (m_refills == 0) {
      uint8_t fresh[kKeySize];
      if (!getEntropy(fresh, sizeof fresh)) throw std::runtime_error("The system has no source of random bytes");
      for (size_t i = 0; i < kKeySize; ++i) m_key[i] ^= fresh[i];
      explicit_bzero(fresh, sizeof fresh);
    }
    m_refills = (m_refills + 1) % kRefillsPerSeed;
    uint8_t stream[kKeySize + sizeof m_buffer];
    chachaStream(m_key, stream, sizeof stream);
    memcpy(m_key, stream, kKeySize);
    memcpy(m_buffer, stream + kKeySize, sizeof m_buffer);
    explicit_bzero(stream, sizeof stream);
    m_unused = sizeof m_buffer;
  }

  std::mutex m_mutex;
  uint8_t m_key[kKeySize] = {};
  uint8_t m_buffer[16 * kBlockSize - kKeySize];
  size_t m_unused = 0;     // bytes at the end of the buffer
  uint32_t m_refills = 0;  // since the last bytes from the system; 0: they are due
};

}  // namespace

static Generator& generator() {  // never destroyed: threads may still run when the process ends
  static Generator* const instance = [] {
    static Generator* made;
    made = new Generator;
    callAroundFork([] { made->lock(); }, [] { made->unlock(); }, [] { made->forget(), made->unlock(); });
    return made;
  }();
  return *instance;
}

bool fillGlobalRandomBytes(size_t count, void* dest) {
  if (!dest) return false;
  generator().fill(static_cast<uint8_t*>(dest), count);
  return true;
}

bool appendGlobalRandomBytes(size_t count, DataBuffer& out) {
  if (count == 0) return true;
  uint8_t* dest = count <= UINT32_MAX ? out.getAppendPtr(count) : nullptr;
  return fillGlobalRandomBytes(count, dest) && out.addToSize(uint32_t(count));
}

bool appendGlobalRandomBytesLog(size_t count, DataBuffer& out, LogBase& log) {
  if (appendGlobalRandomBytes(count, out)) return true;
  return refuse("Failed to generate random bytes.", log);
}

bool appendGlobalRandomNonZeroBytes(size_t count, DataBuffer& out, LogBase& log) {
  const uint32_t before = out.getSize();
  if (!appendGlobalRandomBytesLog(count, out, log)) return false;
  for (uint32_t i = before; i < out.getSize(); ++i) {
    while (out.getData()[i] == 0) fillGlobalRandomBytes(1, out.getData() + i);
  }
  return true;
}

uint32_t globalRandomUint32() {
  uint32_t value;
  fillGlobalRandomBytes(sizeof value, &value);
  return value;
}

uint32_t globalRandomIntInRange(uint32_t lo, uint32_t hi) {
  if (lo >= hi) return lo;
  const uint64_t values = uint64_t(hi) - lo + 1;
  const uint64_t surplus = (uint64_t(1) << 32) % values;  // so many draws would favour some values
  uint64_t product;
  do {
    product = globalRandomUint32() * values;
  } while (uint32_t(product) < surplus);
  return lo + uint32_t(product >> 32);
}

bool globalRandomEncoded(size_t count, const char* encoding, StringBuffer& out) {
  SecretBytes bytes;
  return appendGlobalRandomBytes(count, bytes) && bytes.encodeDB(encoding, out);
}

void seedGlobalRandom(const void* entropy, size_t count) {
  generator().stir(static_cast<const uint8_t*>(entropy), count);
}

}  // namespace tolvane
