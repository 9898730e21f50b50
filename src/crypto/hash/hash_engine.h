// The common ground of all digests that chain blocks: MD2, MD4, MD5, SHA-1, SHA-2, RIPEMD.
//
// A HashEngine is the description of one algorithm: its sizes, its first chaining value and its compression function.
// Whoever needs less than a whole digest (HMAC keys, TLS records of hidden length) can call `compress` on a chaining
// value of his own and read it with `hashOutput`. Engines are constant; a HashState belongs to one thread and can be
// copied at any point of a message.
#pragma once
#include <cstddef>
#include <cstdint>

namespace tolvane {

class DataBuffer;
class DataSource;
class LogBase;
class ProgressMonitor;

union HashChain {
  uint32_t w32[16];
  uint64_t w64[8];
  uint8_t bytes[64];
};

struct HashEngine {
  enum Order : uint8_t { kLittleEndian, kBigEndian, kMd2 };  // of the words in input, output and bit count

  uint8_t digestLength;
  uint8_t blockLength;  // a power of 2
  uint8_t wordLength;
  Order order;
  const char* label;                                                         // in messages
  void (*compress)(HashChain& chain, const uint8_t* blocks, size_t length);  // length: whole blocks, in bytes
  HashChain start;
};

extern const HashEngine kMd2Engine, kMd4Engine, kMd5Engine;
extern const HashEngine kSha1Engine, kSha224Engine, kSha256Engine, kSha384Engine, kSha512Engine;
extern const HashEngine kRipemd128Engine, kRipemd160Engine, kRipemd256Engine, kRipemd320Engine;

// Writes the chaining value in the engine's byte order: digestLength bytes.
void hashOutput(const HashEngine& engine, const HashChain& chain, uint8_t* out);

// Completes a message of which `before` bytes (whole blocks) are in the chain, and writes the digest.
void hashFinish(const HashEngine& engine, HashChain& chain, uint64_t before, const void* rest, size_t length,
                uint8_t* out);

// The digest of one piece of memory, or of several in order.
inline void hashOnce(const HashEngine& engine, const void* data, size_t length, uint8_t* out) {
  HashChain chain = engine.start;
  hashFinish(engine, chain, 0, data, length, out);
}

// A message that comes in pieces.
class HashState {
 public:
  explicit HashState(const HashEngine& engine) : m_engine(&engine) { reset(); }
  // Goes on after `before` bytes (whole blocks) whose chaining value is known.
  HashState(const HashEngine& engine, const HashChain& chain, uint64_t before)
      : m_engine(&engine), m_length(before), m_chain(chain) {}
  HashState(const HashState&) = default;
  HashState& operator=(const HashState&) = default;
  ~HashState();  // wipes it: passwords and keys are hashed too

  const HashEngine& engine() const { return *m_engine; }
  const HashChain& chain() const { return m_chain; }
  uint64_t length() const { return m_length; }  // bytes so far

  void reset();
  void update(const void* data, size_t length);
  void final(uint8_t* out);  // the state is spent until the next reset

 private:
  const HashEngine* m_engine;
  uint64_t m_length;
  HashChain m_chain;
  uint8_t m_buffer[128];  // the bytes of the block that is not full yet
};

// The digest of all that a source still has, which also goes to `copyTo` unless that is null. False when the source
// can't be read or the application stops it; `out` is then left alone. Defined in crypto/hash/hash_source.cpp.
bool hashSource(const HashEngine& engine, DataSource& source, ProgressMonitor* monitor, LogBase& log, uint8_t* out,
                DataBuffer* copyTo = nullptr);
bool updateFromSource(HashState& state, DataSource& source, ProgressMonitor* monitor, LogBase& log,
                      DataBuffer* copyTo = nullptr);

}  // namespace tolvane
