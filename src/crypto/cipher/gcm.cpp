#include "crypto/cipher/gcm.h"

#include <string.h>

#include <algorithm>

#include "core/byte_order.h"
#include "core/cstring.h"
#include "core/log_base.h"
#include "crypto/cipher/cipher.h"
#include "crypto/cipher/modes.h"

namespace tolvane {

static constexpr uint64_t kMaxText = (uint64_t{1} << 36) - 32;  // after that the key stream would repeat

// The hash of the data, filled up with zeros to a block.
static void hashPadded(const GhashKey& key, uint8_t* hash, const uint8_t* data, size_t length) {
  if (length >= 16) key.update(hash, data, length / 16);
  uint8_t rest[16] = {};
  if (length % 16) {
    memcpy(rest, data + length / 16 * 16, length % 16);
    key.update(hash, rest, 1);
  }
}

static void countUp(uint8_t* counter) { writeUint32(false, readUint32(false, counter + 12) + 1, counter + 12); }

static bool setup(_qxCrypt& cipher, _qxCryptContext& context, _qxSymSettings& settings, LogBase& log) {
  if (cipher.m_blockSize != 16) {
    log.LogError("Incompatible encryption algorithm");
    return false;
  }
  const GhashKey& key = cipher.gcmHashKey();
  GcmContext& gcm = context.m_gcm;
  if (settings.m_iv.isEmpty()) {
    if (!settings.m_iv.appendCharN(0, 16)) return false;
    settings.m_ivLength = 12;
  }
  settings.noticeIv();
  const auto iv = settings.gcmIv();
  if (iv.size() == 12) {
    memcpy(gcm.m_counter, iv.data(), 12);
    writeUint32(false, 1, gcm.m_counter + 12);
  } else {
    memset(gcm.m_counter, 0, 16);
    hashPadded(key, gcm.m_counter, reinterpret_cast<const uint8_t*>(iv.data()), iv.size());
    uint8_t lengths[16] = {};
    writeUint64(false, uint64_t{iv.size()} * 8, lengths + 8);
    key.update(gcm.m_counter, lengths, 1);
  }
  cipher.encryptBlock(gcm.m_counter, gcm.m_tagMask);
  countUp(gcm.m_counter);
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

bool gcm_decrypt_setup(_qxCrypt& cipher, _qxCryptContext& context, _qxSymSettings& settings, LogBase& log) {
  return setup(cipher, context, settings, log);
}

bool gcm_process(_qxCrypt& cipher, _qxCryptContext& context, const uint8_t* in, size_t length, uint8_t* out,
                 bool encrypting, LogBase& log) {
  const LogContextExitor scope(log, "gcm_process", log.m_verboseLogging);
  GcmContext& gcm = context.m_gcm;
  if (context.m_message != MessageState::Begun) {
    log.LogError("invalid GCM mode");
    return false;
  }
  if (length && !in) {
    log.LogError("NULL input.");
    return false;
  }
  if (length > kMaxText - gcm.m_textBytes) {
    log.LogError("Too much data for one GCM message.");
    return false;
  }
  // A partial block of cipher text is already added to the hash, which is multiplied when the block is full.
  const auto partial = [&](size_t at, size_t n) {
    for (size_t i = 0; i < n; ++i) {
      const uint8_t x = in[i], y = x ^ gcm.m_keystream[at + i];
      gcm.m_hash[at + i] ^= encrypting ? y : x;
      out[i] = y;
    }
    in += n, out += n, length -= n;
  };
  const size_t used = gcm.m_textBytes % 16;
  gcm.m_textBytes += length;
  if (used) {
    const size_t n = std::min(length, 16 - used);
    partial(used, n);
    if (used + n < 16) return true;
    static constexpr uint8_t zeros[16] = {};
    cipher.gcmHashKey().update(gcm.m_hash, zeros, 1);
  }
  if (const size_t blocks = length / 16) {
    cipher.gcmBlocks(gcm, in, out, blocks, encrypting);
    in += 16 * blocks, out += 16 * blocks, length -= 16 * blocks;
  }
  if (length) {
    cipher.encryptBlock(gcm.m_counter, gcm.m_keystream);
    countUp(gcm.m_counter);
    partial(0, length);
  }
  return true;
}

static bool finish(_qxCrypt& cipher, _qxCryptContext& context, uint8_t* tag, LogBase& log) {
  const LogContextExitor scope(log, "gcm_done");
  GcmContext& gcm = context.m_gcm;
  if (context.m_message != MessageState::Begun) {
    log.LogError("invalid GCM mode");
    return false;
  }
  context.m_message = MessageState::Ended;
  uint8_t last[32] = {};  // closes a partial block, then the lengths in bits
  writeUint64(false, gcm.m_aadBytes * 8, last + 16);
  writeUint64(false, gcm.m_textBytes * 8, last + 24);
  const bool isPartial = gcm.m_textBytes % 16;
  cipher.gcmHashKey().update(gcm.m_hash, isPartial ? last : last + 16, isPartial ? 2 : 1);
  xorBytes(tag, gcm.m_hash, gcm.m_tagMask, 16);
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
  const bool same = expected.getSize() >= 12 && expected.getSize() <= 16 &&
                    constantTimeEquals(tag, expected.getSize(), expected.getData(), expected.getSize());
  explicit_bzero(tag, sizeof tag);
  if (same) return true;
  log.LogError("GCM decrypt authentication tag not equal to the expected value.");
  log.LogDataHexDb("expectedTag", expected);
  return false;
}

}  // namespace tolvane
