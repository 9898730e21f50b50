/*
 * Runs a block cipher over many blocks for CBC, CTR, GCM, CFB and OFB. The members of _qxCrypt
 * here are general forms built on encryptBlocks and decryptBlocks, and the free functions build on
 * the cipher's members in turn. Where blocks can be prepared ahead, they go through a scratch
 * buffer that is wiped afterwards. The chain or counter that the caller passes in is left ready
 * for the next call.
 */
#include "crypto/cipher/modes.h"

#include <string.h>

#include <algorithm>

#include "core/bytes/byte_order.h"
#include "crypto/cipher/cipher.h"

namespace tolvane {

// A multiple of 8 and of 16, so that each piece holds whole blocks of either size.
static constexpr size_t kScratch = 512;  // bytes that the parallel modes prepare at a time

void xorBytes(uint8_t* out, const uint8_t* a, const uint8_t* b, size_t length) {
  size_t i = 0;
  for (; i + 16 <= length; i += 16) {
    uint64_t x[2], y[2];
    memcpy(x, a + i, 16);
    memcpy(y, b + i, 16);
    x[0] ^= y[0], x[1] ^= y[1];
    memcpy(out + i, x, 16);
  }
  for (; i < length; ++i) out[i] = a[i] ^ b[i];
}

static inline void xorBlock(uint8_t* out, const uint8_t* a, const uint8_t* b, size_t size) {
  if (size == 16) return xorBytes(out, a, b, 16);
  uint64_t x, y;
  memcpy(&x, a, 8);
  memcpy(&y, b, 8);
  x ^= y;
  memcpy(out, &x, 8);
}

void _qxCrypt::cbcEncryptBlocks(uint8_t* chain, const uint8_t* in, uint8_t* out, size_t blocks) const {
  const size_t size = m_blockSize;
  for (; blocks; --blocks, in += size, out += size) {
    xorBlock(chain, chain, in, size);
    encryptBlocks(chain, chain, 1);
    memcpy(out, chain, size);
  }
}

void _qxCrypt::cbcDecryptBlocks(uint8_t* chain, const uint8_t* in, uint8_t* out, size_t blocks) const {
  uint8_t text[kScratch], last[16];
  for (size_t n, left = blocks * m_blockSize; left; left -= n, in += n, out += n) {
    n = std::min(left, kScratch);
    decryptBlocks(in, text, n / m_blockSize);
    // The last cipher block is saved before the text is stored, since out may be in. It becomes
    // the next chain.
    memcpy(last, in + n - m_blockSize, m_blockSize);
    // Block 1 and later take the cipher block before them from in; block 0 takes it from chain.
    xorBytes(text + m_blockSize, text + m_blockSize, in, n - m_blockSize);
    xorBlock(text, text, chain, m_blockSize);
    memcpy(out, text, n);
    memcpy(chain, last, m_blockSize);
  }
  explicit_bzero(text, sizeof text);
}

void _qxCrypt::ctr32Blocks(uint8_t* counter, const uint8_t* in, uint8_t* out, size_t blocks) const {
  uint8_t keystream[kScratch];
  uint8_t* const number = counter + m_blockSize - 4;
  for (size_t n, left = blocks * m_blockSize; left; left -= n, in += n, out += n) {
    n = std::min(left, kScratch);
    for (size_t i = 0; i < n; i += m_blockSize) {
      memcpy(keystream + i, counter, m_blockSize);
      // Only the last four bytes count, and they wrap without a carry, which GCM relies on and
      // ctrXor makes up for.
      writeUint32(false, readUint32(false, number) + 1, number);
    }
    encryptBlocks(keystream, keystream, n / m_blockSize);
    xorBytes(out, in, keystream, n);
  }
  explicit_bzero(keystream, sizeof keystream);
}

void _qxCrypt::gcmBlocks(GcmContext& gcm, const uint8_t* in, uint8_t* out, size_t blocks, bool encrypting) const {
  // The hash covers cipher text, so decryption has to hash before in may be overwritten, and
  // encryption after out is filled.
  if (!encrypting) m_hashKey.update(gcm.m_hash, in, blocks);
  ctr32Blocks(gcm.m_counter, in, out, blocks);
  if (encrypting) m_hashKey.update(gcm.m_hash, out, blocks);
}

// The key stream of CFB is a chain of its own: each block is the encryption of text and key stream before it, added up.
// CBC computes just that, and ciphers have a fast form of it.
void cfbEncrypt(const _qxCrypt& cipher, uint8_t* chain, const uint8_t* in, uint8_t* out, size_t blocks) {
  const size_t size = cipher.m_blockSize;
  uint8_t keystream[kScratch], last[16];
  for (size_t n, left = blocks * size; left; left -= n, in += n, out += n) {
    n = std::min(left, kScratch);
    cipher.encryptBlock(chain, keystream);
    memcpy(last, keystream, size);
    // With K1 = E(chain), the next block is K2 = E(P1 ^ K1), which is CBC over P1 with K1 as its
    // chain. The last text block of a piece is left out, as it feeds only the next piece, through
    // chain.
    cipher.cbcEncryptBlocks(last, in, keystream + size, n / size - 1);
    xorBytes(out, in, keystream, n);
    memcpy(chain, out + n - size, size);
  }
  explicit_bzero(keystream, sizeof keystream);
  explicit_bzero(last, sizeof last);
}

void cfbDecrypt(const _qxCrypt& cipher, uint8_t* chain, const uint8_t* in, uint8_t* out, size_t blocks) {
  const size_t size = cipher.m_blockSize;
  uint8_t keystream[kScratch];
  for (size_t n, left = blocks * size; left; left -= n, in += n, out += n) {
    n = std::min(left, kScratch);
    memcpy(keystream, chain, size);
    memcpy(keystream + size, in, n - size);
    // The cipher's inputs are the chain and the cipher text up to the last block, all known
    // beforehand, so they go in one batch. This copy must come before xorBytes, which may
    // overwrite in.
    memcpy(chain, in + n - size, size);
    cipher.encryptBlocks(keystream, keystream, n / size);
    xorBytes(out, in, keystream, n);
  }
  explicit_bzero(keystream, sizeof keystream);
}

// The key stream is what CBC makes of zeros.
void ofbXor(const _qxCrypt& cipher, uint8_t* chain, const uint8_t* in, uint8_t* out, size_t blocks) {
  static constexpr uint8_t zeros[kScratch] = {};
  uint8_t keystream[kScratch];
  for (size_t n, left = blocks * cipher.m_blockSize; left; left -= n, in += n, out += n) {
    n = std::min(left, kScratch);
    cipher.cbcEncryptBlocks(chain, zeros, keystream, n / cipher.m_blockSize);
    xorBytes(out, in, keystream, n);
  }
  explicit_bzero(keystream, sizeof keystream);
}

// Counts on in the part of the block that ctr32Blocks leaves alone.
static void carry(uint8_t* counter, size_t size) {
  for (size_t i = size - 4; i-- > 0;)
    if (++counter[i]) return;
}

void ctrXor(const _qxCrypt& cipher, CtrModeContext& ctr, const uint8_t* in, uint8_t* out, size_t length) {
  const size_t size = cipher.m_blockSize;
  uint8_t* const number = ctr.m_counter + size - 4;
  while (length) {
    if (ctr.m_position == 0 && length >= size) {
      // At 0xFFFFFFFE two blocks are left before the last four bytes wrap to 0; the batch stops
      // there so that carry can raise the upper bytes.
      const uint64_t untilWrap = (uint64_t{1} << 32) - readUint32(false, number);
      const size_t blocks = std::min<uint64_t>(length / size, untilWrap), n = blocks * size;
      cipher.ctr32Blocks(ctr.m_counter, in, out, blocks);
      if (blocks == untilWrap) carry(ctr.m_counter, size);
      in += n, out += n, length -= n;
      continue;
    }
    if (ctr.m_position == 0) {
      // Too little is left for a whole block, so its key stream is kept for the next call.
      // m_position goes back to 0 when the block is used up.
      cipher.encryptBlock(ctr.m_counter, ctr.m_keystream);
      writeUint32(false, readUint32(false, number) + 1, number);
      if (readUint32(false, number) == 0) carry(ctr.m_counter, size);
    }
    const size_t n = std::min(length, size - ctr.m_position);
    xorBytes(out, in, ctr.m_keystream + ctr.m_position, n);
    ctr.m_position = static_cast<uint32_t>((ctr.m_position + n) % size);
    in += n, out += n, length -= n;
  }
}

void ctrModeXorLittleEndian(const _qxCrypt& cipher, uint8_t* data, size_t length, uint8_t* counter, uint32_t width,
                            uint8_t* keystream, uint32_t& position) {
  if (!data || !counter || !keystream) return;
  const auto count = [=] {
    // The carry stops after width bytes: with a width of 2, FF 00 becomes 00 01, and FF FF becomes
    // 00 00 with nothing more changed.
    for (uint32_t i = 0; i < width && ++counter[i] == 0; ++i) continue;
  };
  while (length) {
    if (position >= 16 && length >= 16) {
      uint8_t blocks[kScratch];
      const size_t n = std::min(length & ~size_t{15}, kScratch);
      for (size_t i = 0; i < n; i += 16) {
        count();
        memcpy(blocks + i, counter, 16);
      }
      cipher.encryptBlocks(blocks, blocks, n / 16);
      xorBytes(data, data, blocks, n);
      // Leaves the same key stream block behind as the path for single blocks would. The position
      // stays at 16 or more, so the next byte needs a new block.
      memcpy(keystream, blocks + n - 16, 16);
      explicit_bzero(blocks, sizeof blocks);
      data += n, length -= n;
      continue;
    }
    if (position >= 16) {
      count();
      cipher.encryptBlock(counter, keystream);
      position = 0;
    }
    const size_t n = std::min<size_t>(length, 16 - position);
    xorBytes(data, data, keystream + position, n);
    position += static_cast<uint32_t>(n);
    data += n, length -= n;
  }
}

}  // namespace tolvane
