// What the block ciphers that work one block at a time have in common. Self offers encryptOne and decryptOne, which
// take a block from `in` to `out`; both may be the same memory.
#pragma once
#include "core/bytes/byte_order.h"
#include "crypto/cipher/cipher.h"

namespace tolvane {

// Two halves in one write: a mode that reads the block back at once would have to wait for two.
inline void writeHalves(bool littleEndian, uint32_t first, uint32_t second, uint8_t* out) {
  if (!littleEndian) first = swapBytes(first), second = swapBytes(second);
  writeUint64(true, uint64_t{second} << 32 | first, out);
}

template <class Self>
class BlockCipher : public _qxCrypt {
 public:
  void encryptBlocks(const uint8_t* in, uint8_t* out, size_t blocks) const final {
    for (const size_t size = m_blockSize; blocks; --blocks, in += size, out += size) self().encryptOne(in, out);
  }
  void decryptBlocks(const uint8_t* in, uint8_t* out, size_t blocks) const final {
    for (const size_t size = m_blockSize; blocks; --blocks, in += size, out += size) self().decryptOne(in, out);
  }

 protected:
  BlockCipher(const char* name, int32_t id, uint32_t blockSize) : _qxCrypt(name, id, blockSize, blockSize) {}

 private:
  const Self& self() const { return static_cast<const Self&>(*this); }
};

}  // namespace tolvane
