// Poly1305: a tag of 16 bytes for one message under a key of 32 bytes that is never used again. An object takes a
// message in pieces and belongs to one thread: init, any number of updates, finish.
#pragma once
#include <cstddef>
#include <cstdint>

namespace tolvane {

namespace poly1305 {
struct Work;
}

class _qxPoly1305 {
 public:
  ~_qxPoly1305();  // wipes it

  bool init(const uint8_t* key);  // false for null
  bool update(const void* data, size_t length);
  void fillBlock();           // adds zeros up to a multiple of 16 bytes
  bool finish(uint8_t* out);  // false for null; the key is wiped

  // Instead of an update with whole blocks: whoever has time in between adds them (poly1305_sum.h).
  bool isBetweenBlocks() const { return m_numPending == 0; }
  poly1305::Work beginWork(const uint8_t* data, size_t length) const;
  void endWork(poly1305::Work& work);  // when all are added

 private:
  uint64_t m_r[2] = {};   // the factor
  uint64_t m_s[2] = {};   // added at the end
  uint64_t m_h[3] = {};   // the sum so far; the upper word holds a few bits
  uint8_t m_pending[16];  // the beginning of a block, then zeros
  uint32_t m_numPending = 0;
};

// The tag of a message at once. False for a null key or output; a null message is an empty one.
bool poly1305Mac(const uint8_t* key, const void* message, size_t length, uint8_t* out);

}  // namespace tolvane
