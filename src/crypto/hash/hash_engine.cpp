/*
 * Feeds messages to the compression function of a HashEngine and adds the padding at the end.
 * HashState buffers an unfinished block between updates and gives it to hashFinish, which also
 * serves messages that lie in memory as a whole. Whole blocks are compressed where they lie,
 * without a copy. The masks for the rest of a block need block lengths that are powers of 2.
 */
#include "crypto/hash/hash_engine.h"

#include <cstring>

#include "core/bytes/byte_order.h"
#include "crypto/block16.h"

namespace tolvane {

void hashOutput(const HashEngine& e, const HashChain& chain, uint8_t* out) {
  // Little-endian chains lie in memory as the digest wants them, while big-endian words must be
  // turned. A digest shorter than the chain just takes fewer words: 7 of 8 for SHA-224, 6 of 8 for
  // SHA-384.
  if (e.order != HashEngine::kBigEndian)
    memcpy(out, chain.bytes, e.digestLength);
  else if (e.wordLength == 4)
    for (int i = 0; i < e.digestLength / 4; i++) writeUint32(false, chain.w32[i], out + 4 * i);
  else
    for (int i = 0; i < e.digestLength / 8; i++) writeUint64(false, chain.w64[i], out + 8 * i);
}

// MD2 pads with the number of missing bytes, 1 to 16, and ends with its checksum, which follows the digest in the
// chain.
static void finishMd2(HashChain& chain, const uint8_t* rest, size_t length) {
  uint8_t last[16];
  memset(last, int(16 - length), sizeof last);
  if (length) memcpy(last, rest, length);
  kMd2Engine.compress(chain, last, 16);
  // The checksum is copied out first, as compress changes the chain that it lies in.
  memcpy(last, chain.bytes + 16, 16);
  kMd2Engine.compress(chain, last, 16);
}

// All others pad with a single 1 bit, zeros, and the number of bits in two words.
static void finishPadded(const HashEngine& e, HashChain& chain, const uint8_t* rest, size_t length, uint64_t total) {
  alignas(Block16) uint8_t last[256];
  // With blocks of 64 bytes and words of 4, a rest of 55 bytes still fits in one block (55 + 1 + 8
  // = 64), and 56 bytes need a second.
  const size_t size = length + 1 + 2 * e.wordLength <= e.blockLength ? e.blockLength : 2 * e.blockLength;
  const Block16 bits = e.order == HashEngine::kLittleEndian ? Block16{0, total << 3}
                       : e.wordLength == 4                  ? Block16{0, swapBytes(total << 3)}
                                                            : Block16{swapBytes(total >> 61), swapBytes(total << 3)};
  size_t at = 0;
  for (; length - at >= 16; at += 16) storeBlock(last + at, loadBlock(rest + at));
  Block16 piece = loadShortBlock(rest + at, length - at, 0x80);
  for (; at < size - 16; at += 16, piece = Block16{}) storeBlock(last + at, piece);
  // The last 16 bytes can hold message and count together. A rest of 50 bytes in a block of 64
  // puts two bytes and the 1 bit here, and the count fills the last 8; the choice of size keeps
  // them from overlapping.
  storeBlock(last + at, piece | bits);
  e.compress(chain, last, size);
  explicit_bzero(last, size);
}

void hashFinish(const HashEngine& e, HashChain& chain, uint64_t before, const void* data, size_t length, uint8_t* out) {
  const auto* rest = static_cast<const uint8_t*>(data);
  if (!rest) length = 0;
  const uint64_t total = before + length;
  const size_t tail = length & (e.blockLength - 1u);
  if (length > tail) {
    e.compress(chain, rest, length - tail);
    rest += length - tail;
  }
  e.order == HashEngine::kMd2 ? finishMd2(chain, rest, tail) : finishPadded(e, chain, rest, tail, total);
  hashOutput(e, chain, out);
}

HashState::~HashState() { explicit_bzero(this, sizeof *this); }

void HashState::reset() {
  // The buffer can stay as it is, since the number of bytes held in it is derived from m_length.
  m_length = 0;
  m_chain = m_engine->start;
}

void HashState::update(const void* data, size_t length) {
  if (!data || !length) return;
  const auto* p = static_cast<const uint8_t*>(data);
  const size_t block = m_engine->blockLength, held = m_length & (block - 1);
  m_length += length;
  // Example with blocks of 64: 60 bytes are held and 10 arrive, so 4 complete the block, which is
  // compressed, and 6 stay in the buffer.
  if (held) {
    const size_t room = block - held;
    if (length < room) {
      memcpy(m_buffer + held, p, length);
      return;
    }
    memcpy(m_buffer + held, p, room);
    m_engine->compress(m_chain, m_buffer, block);
    p += room;
    length -= room;
  }
  const size_t rest = length & (block - 1);
  if (length > rest) m_engine->compress(m_chain, p, length - rest);
  if (rest) memcpy(m_buffer, p + length - rest, rest);
}

void HashState::final(uint8_t* out) {
  const size_t held = m_length & (m_engine->blockLength - 1u);
  // The held bytes are subtracted because hashFinish adds them again for the bit count.
  hashFinish(*m_engine, m_chain, m_length - held, m_buffer, held, out);
}

}  // namespace tolvane
