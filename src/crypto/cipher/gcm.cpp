/*
 * Encrypts and authenticates with GCM in two ways that share the counter and hash helpers. In
 * pieces, a set-up derives the first counter block and the tag mask and hashes the additional
 * data, gcm_process encrypts and hashes the cipher text, and a finalize adds the lengths and makes
 * or compares the tag. GcmContext carries the state between these calls, and m_message refuses
 * text or a finalize outside a message. For packets, cryptPacket does it all in one call with a
 * context of its own.
 */
#include "crypto/cipher/gcm.h"

#include <string.h>

#include <algorithm>

#include "core/bytes/byte_order.h"
#include "core/log/refuse.h"
#include "core/string/cstring.h"
#include "crypto/block16.h"
#include "crypto/cipher/cipher.h"

namespace tolvane {

// Of the 2^32 values of the count, one masks the tag and one more is left out, so 2^32 - 2 blocks
// of 16 bytes remain.
static constexpr uint64_t kMaxText = (uint64_t{1} << 36) - 32;  // after that the key stream would repeat

static void hashBlock(const GhashKey& key, uint8_t* hash, Block16 block) {
  uint8_t bytes[16];
  storeBlock(bytes, block);
  key.update(hash, bytes, 1);
}

static void hashLengths(const GhashKey& key, uint8_t* hash, uint64_t firstBytes, uint64_t secondBytes) {
  hashBlock(key, hash, Block16{swapBytes(firstBytes * 8), swapBytes(secondBytes * 8)});
}

// The hash of the data, filled up with zeros to a block.
static void hashPadded(const GhashKey& key, uint8_t* hash, const uint8_t* data, size_t length) {
  if (length >= 16) key.update(hash, data, length / 16);
  if (const size_t rest = length % 16) hashBlock(key, hash, loadShortBlock(data + length - rest, rest));
}

// The last four bytes of a counter block count, the highest first.
static Block16 withCount(Block16 counter, uint32_t count) {
  return Block16{counter[0], uint32_t(counter[1]) | uint64_t{swapBytes(count)} << 32};
}

// Encrypts the counter block and counts on.
static void nextKeystream(const _qxCrypt& cipher, GcmContext& gcm, uint8_t* keystream) {
  // The count wraps within its 32 bits and leaves the first 12 bytes alone, as GCM wants; a
  // counter that came from a hashed IV can start close to the wrap.
  const Block16 counter = loadBlock(gcm.m_counter);
  cipher.encryptBlock(gcm.m_counter, keystream);
  storeBlock(gcm.m_counter, withCount(counter, swapBytes(uint32_t(counter[1] >> 32)) + 1));
}

static bool setup(_qxCrypt& cipher, _qxCryptContext& context, _qxSymSettings& settings, LogBase& log) {
  if (cipher.m_blockSize != 16) return refuse("Incompatible encryption algorithm", log);
  const GhashKey& key = cipher.gcmHashKey();
  GcmContext& gcm = context.m_gcm;
  if (settings.m_iv.isEmpty()) {
    if (!settings.m_iv.appendCharN(0, 16)) return false;
    settings.m_ivLength = 12;
  }
  settings.noticeIv();
  const auto iv = settings.gcmIv();
  const auto* ivBytes = reinterpret_cast<const uint8_t*>(iv.data());
  // An IV of 12 bytes is used as it is, with the count 1 behind it. Any other length is hashed,
  // with the counter block itself as the running hash, which has to be zero first.
  if (iv.size() == 12) {
    storeBlock(gcm.m_counter, withCount(loadShortBlock(ivBytes, 12), 1));
  } else {
    memset(gcm.m_counter, 0, 16);
    hashPadded(key, gcm.m_counter, ivBytes, iv.size());
    hashLengths(key, gcm.m_counter, 0, iv.size());
  }
  // The first counter block is spent on the tag mask, so the text starts at the next one.
  nextKeystream(cipher, gcm, gcm.m_tagMask);
  memset(gcm.m_hash, 0, 16);
  hashPadded(key, gcm.m_hash, settings.m_aad.getData(), settings.m_aad.getSize());
  gcm.m_aadBytes = settings.m_aad.getSize();
  gcm.m_textBytes = 0;
  context.m_message = MessageState::Begun;
  return true;
}

bool gcm_encrypt_setup(_qxCrypt& cipher, _qxCryptContext& context, _qxSymSettings& settings, LogBase& log) {
  settings.m_authTag.clear();
  return setup(cipher, context, settings, log);
}

// Unlike encryption, this leaves m_authTag alone: it holds the tag to compare with.
bool gcm_decrypt_setup(_qxCrypt& cipher, _qxCryptContext& context, _qxSymSettings& settings, LogBase& log) {
  return setup(cipher, context, settings, log);
}

bool gcm_process(_qxCrypt& cipher, _qxCryptContext& context, const uint8_t* in, size_t length, uint8_t* out,
                 bool encrypting, LogBase& log) {
  const LogContextExitor scope(log, "gcm_process", log.m_verboseLogging);
  GcmContext& gcm = context.m_gcm;
  if (context.m_message != MessageState::Begun) return refuse("invalid GCM mode", log);
  if (length && !in) return refuse("NULL input.", log);
  if (length > kMaxText - gcm.m_textBytes) return refuse("Too much data for one GCM message.", log);
  // A partial block of cipher text is already added to the hash, which is multiplied when the block is full.
  const auto partial = [&](size_t at, size_t n) {
    for (size_t i = 0; i < n; ++i) {
      // Read before out is written, since both may be the same memory. The hash takes the cipher
      // text in either direction.
      const uint8_t x = in[i], y = x ^ gcm.m_keystream[at + i];
      gcm.m_hash[at + i] ^= encrypting ? y : x;
      out[i] = y;
    }
    in += n, out += n, length -= n;
  };
  // Bytes of the current key stream block that are used up. With 10 used and 30 more to come, 6
  // finish the block, 16 go through gcmBlocks and 8 start a new key stream block.
  const size_t used = gcm.m_textBytes % 16;
  gcm.m_textBytes += length;
  if (used) {
    const size_t n = std::min(length, 16 - used);
    partial(used, n);
    if (used + n < 16) return true;
    // The block's bytes are in the hash by now, so a zero block brings only the multiplication.
    hashBlock(cipher.gcmHashKey(), gcm.m_hash, Block16{});
  }
  if (const size_t blocks = length / 16) {
    cipher.gcmBlocks(gcm, in, out, blocks, encrypting);
    in += 16 * blocks, out += 16 * blocks, length -= 16 * blocks;
  }
  if (length) {
    nextKeystream(cipher, gcm, gcm.m_keystream);
    partial(0, length);
  }
  return true;
}

static bool finish(_qxCrypt& cipher, _qxCryptContext& context, uint8_t* tag, LogBase& log) {
  const LogContextExitor scope(log, "gcm_done");
  GcmContext& gcm = context.m_gcm;
  if (context.m_message != MessageState::Begun) return refuse("invalid GCM mode", log);
  // Set before the tag is made, so that a second finalize or further text is refused until the
  // next set-up.
  context.m_message = MessageState::Ended;
  const GhashKey& key = cipher.gcmHashKey();
  if (gcm.m_textBytes % 16) hashBlock(key, gcm.m_hash, Block16{});
  hashLengths(key, gcm.m_hash, gcm.m_aadBytes, gcm.m_textBytes);
  storeBlock(tag, loadBlock(gcm.m_hash) ^ loadBlock(gcm.m_tagMask));
  return true;
}

bool gcm_encrypt_finalize(_qxCrypt& cipher, _qxCryptContext& context, _qxSymSettings& settings, LogBase& log) {
  const LogContextExitor scope(log, "gcm_encrypt_finalize", log.m_verboseLogging);
  uint8_t tag[16];
  if (!finish(cipher, context, tag, log)) return false;
  settings.m_authTag.clear();
  return settings.m_authTag.append(tag, sizeof tag);
}

bool gcm_decrypt_finalize(_qxCrypt& cipher, _qxCryptContext& context, _qxSymSettings& settings, LogBase& log) {
  const LogContextExitor scope(log, "gcm_decrypt_finalize", log.m_verboseLogging);
  uint8_t tag[16];
  if (!finish(cipher, context, tag, log)) return false;
  const DataBuffer& expected = settings.m_authTag;
  // A shorter expected tag is compared with the first bytes of the computed one. Less than 12
  // bytes is a mismatch, also when no tag was set.
  const bool same = expected.getSize() >= 12 && expected.getSize() <= 16 &&
                    constantTimeEquals(tag, expected.getSize(), expected.getData(), expected.getSize());
  explicit_bzero(tag, sizeof tag);
  if (same) return true;
  log.LogError("GCM decrypt authentication tag not equal to the expected value.");
  log.LogDataHexDb("expectedTag", expected);
  return false;
}

// --- Packets --------------------------------------------------------------------------------------------------------

static void cryptPacket(_qxCrypt& cipher, const uint8_t* iv, const void* aad, size_t aadLength, const uint8_t* in,
                        uint8_t* out, size_t length, uint8_t* tag, bool encrypting) {
  const GhashKey& key = cipher.gcmHashKey();
  const size_t blocks = length / 16, rest = length % 16;
  const Block16 counter = loadShortBlock(iv, 12);
  GcmContext gcm;
  // The masks of the tag and of the last bytes in one go.
  uint8_t masks[32];
  // For 40 bytes the counts are 1 for the tag, 2 and 3 for the two whole blocks and 2 + 2 = 4 for
  // the last 8 bytes.
  storeBlock(masks, withCount(counter, 1));
  storeBlock(masks + 16, withCount(counter, uint32_t(blocks) + 2));
  cipher.encryptBlocks(masks, masks, rest ? 2 : 1);
  hashPadded(key, gcm.m_hash, static_cast<const uint8_t*>(aad), aadLength);
  if (blocks) {
    storeBlock(gcm.m_counter, withCount(counter, 2));
    cipher.gcmBlocks(gcm, in, out, blocks, encrypting);
  }
  uint8_t last[32];  // of the hash
  if (rest) {
    static constexpr uint8_t ones[32] = {255, 255, 255, 255, 255, 255, 255, 255,
                                         255, 255, 255, 255, 255, 255, 255, 255};
    const Block16 text = loadShortBlock(in + 16 * blocks, rest);
    // The load starts inside ones so that just the first bytes are kept: for a rest of 5 it begins
    // at 11 and gets 5 bytes of 255, then 11 zeros.
    const Block16 result = text ^ (loadBlock(masks + 16) & loadBlock(ones + 16 - rest));
    storeBlock(last, result);
    memcpy(out + 16 * blocks, last, rest);
    // The hash needs the cipher text, which is the input when decrypting; it was loaded before out
    // could overwrite it.
    if (!encrypting) storeBlock(last, text);
  }
  uint8_t* const lengths = last + (rest ? 16 : 0);
  storeBlock(lengths, Block16{swapBytes(uint64_t{aadLength} * 8), swapBytes(uint64_t{length} * 8)});
  key.update(gcm.m_hash, last, rest ? 2 : 1);
  storeBlock(tag, loadBlock(gcm.m_hash) ^ loadBlock(masks));
  explicit_bzero(masks, sizeof masks);
  explicit_bzero(last, sizeof last);
}

void gcmSeal(_qxCrypt& cipher, const uint8_t* iv, const void* aad, size_t aadLength, const uint8_t* in, uint8_t* out,
             size_t length, uint8_t* tag) {
  cryptPacket(cipher, iv, aad, aadLength, in, out, length, tag, true);
}

bool gcmOpen(_qxCrypt& cipher, const uint8_t* iv, const void* aad, size_t aadLength, const uint8_t* in, uint8_t* out,
             size_t length, const uint8_t* tag) {
  uint8_t found[16];
  cryptPacket(cipher, iv, aad, aadLength, in, out, length, found, false);
  const bool same = constantTimeEquals(found, sizeof found, tag, sizeof found);
  explicit_bzero(found, sizeof found);
  return same;
}

}  // namespace tolvane
