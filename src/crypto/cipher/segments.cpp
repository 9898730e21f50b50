// How a cipher runs over data: pieces without padding, and whole messages.
#include <stdio.h>
#include <string.h>

#include <algorithm>

#include "core/log/refuse.h"
#include "crypto/cipher/cipher.h"
#include "crypto/cipher/gcm.h"
#include "crypto/cipher/modes.h"

namespace tolvane {

// --- What a cipher does unless it knows better ----------------------------------------------------------------------

bool _qxCrypt::initCrypt(bool, _qxSymSettings&, _qxCryptContext*, LogBase&) { return true; }
// A cipher without the mode "aead" of its own inherits these refusals, so beginMessage stops the
// message before any data has run.
bool _qxCrypt::aead_encrypt_setup(_qxCryptContext&, _qxSymSettings&, LogBase&) { return false; }
bool _qxCrypt::aead_encrypt_finalize(_qxCryptContext&, _qxSymSettings&, LogBase&) { return false; }
bool _qxCrypt::aead_decrypt_setup(_qxCryptContext&, _qxSymSettings&, LogBase&) { return false; }
bool _qxCrypt::aead_decrypt_finalize(_qxCryptContext&, _qxSymSettings&, LogBase&) { return false; }
bool _qxCrypt::aead_decrypt_last(_qxCryptContext&, _qxSymSettings&, const uint8_t*, uint32_t, DataBuffer&, LogBase&) {
  return false;
}
// cryptBytes hands this result on as it is, so a stream cipher that does not override it fails on
// the first piece that has bytes.
bool _qxCrypt::cryptStream(_qxCryptContext&, const uint8_t*, uint8_t*, size_t, bool) { return false; }

// Twofish calls this at the end of its initCrypt, once the new key is in place. The cached GCM
// hash key belongs to the old key and has to be dropped even when there is no context. With a
// context, the message state goes back to idle and a counter, if the mode has one, starts again
// from the IV.
void _qxCrypt::keyed(const _qxSymSettings& settings, _qxCryptContext* context) {
  m_hashKeyMade = false;
  if (!context) return;
  context->m_message = MessageState::Idle;
  if (settings.m_cipherMode == kModeCtr || settings.m_cipherMode == kModeNone)
    context->m_ctr.setCounter(settings.m_iv.getData(), settings.m_iv.getSize());
}

// The hash key is the zero block encrypted under the cipher's key, made on first use and kept
// until keyed() drops it. The cipher must have its key by then, and h has room for a block of 16
// bytes only.
const GhashKey& _qxCrypt::gcmHashKey() {
  if (!m_hashKeyMade) {
    uint8_t h[16] = {};
    encryptBlock(h, h);
    m_hashKey.set(h);
    // explicit_bzero, because a compiler may leave out a plain memset on an array that is about to
    // go out of scope.
    explicit_bzero(h, sizeof h);
    m_hashKeyMade = true;
  }
  return m_hashKey;
}

// --- Pieces ---------------------------------------------------------------------------------------------------------

static bool notWhole(LogBase& log, const char* mode, bool encrypting) {
  char text[80];
  snprintf(text, sizeof text, "%s %sinput not a multiple of the cipher block size.", mode,
           encrypting ? "" : "decrypt ");
  return refuse(text, log);
}

// All pieces pass through here. The order of the checks matters: no cipher at all, then stream
// ciphers, then ECB, which needs no context, and last the modes that keep their state in the
// context from one piece to the next.
bool _qxCrypt::cryptBytes(bool encrypting, _qxCryptContext* context, const _qxSymSettings& settings, const uint8_t* in,
                          size_t length, uint8_t* out, LogBase& log) {
  const uint32_t mode = settings.m_cipherMode;
  // A null or empty piece is a success that leaves out untouched. Under an AEAD mode it goes on,
  // so the code below has to cope with a length of zero.
  if ((!in || length == 0) && !settings.isAeadMode()) return true;
  if (m_algorithmId == kCipherNone) {
    // memmove allows the two buffers to overlap. The test keeps null pointers away from it when an
    // AEAD mode brings an empty piece here.
    if (length) memmove(out, in, length);
    return true;
  }
  if (m_blockSize < 2) {
    if (!context)
      return refuse(encrypting ? "Context missing for stream encryption." : "Context missing for stream decryption.",
                    log);
    // Comes before the test for null in the next line, so an empty piece in the mode "aead"
    // succeeds without a pointer.
    if (length == 0) return true;
    return in && cryptStream(*context, in, out, length, encrypting);
  }
  // With blocks of 16 bytes, a length of 35 gives 2 blocks and isWhole false. The modes that count
  // in blocks then refuse before they write anything; CTR and GCM take the length in bytes and
  // ignore both values.
  const size_t blocks = length / m_blockSize;
  const bool isWhole = length % m_blockSize == 0;
  // The old Blowfish ends up here whatever mode is set, so it never gets as far as the chain.
  if (mode == kModeEcb || m_algorithmId == kCipherOldBlowfish) {
    if (!isWhole) return notWhole(log, "ECB", encrypting);
    encrypting ? encryptBlocks(in, out, blocks) : decryptBlocks(in, out, blocks);
    return true;
  }
  if (!context) return refuse("No context for cipher mode", log);
  // The modes work on the context's own bytes and not on a copy: what they leave there is where
  // the next piece continues.
  uint8_t* const chain = context->m_chain;
  switch (mode) {
    case kModeCbc:
      if (!isWhole) return notWhole(log, encrypting && m_algorithmId == kCipherAes ? "AES CBC" : "CBC", encrypting);
      encrypting ? cbcEncryptBlocks(chain, in, out, blocks) : cbcDecryptBlocks(chain, in, out, blocks);
      return true;
    case kModeCfb:
      // encryptLast and decryptLast fill up the end of a message before they call, so whole
      // messages of odd length pass this check too.
      if (!isWhole) return notWhole(log, "CFB", encrypting);
      (encrypting ? cfbEncrypt : cfbDecrypt)(*this, chain, in, out, blocks);
      return true;
    case kModeOfb:
      if (!isWhole) return notWhole(log, "OFB", encrypting);
      ofbXor(*this, chain, in, out, blocks);
      return true;
    case kModeCtr:
      ctrXor(*this, context->m_ctr, in, out, length);
      return true;
    case kModeGcm:
      return gcm_process(*this, *context, in, length, out, encrypting, log);
  }
  // Modes without a case above end here, for example kModeAead with a block cipher.
  return refuse(
      encrypting ? "No valid cipher mode found for encryption." : "No valid cipher mode found for decryption.", log);
}

// Appends to the output. Its size grows only after the cipher has succeeded, so a piece that fails
// does not count as output.
bool _qxCrypt::cryptSegment(bool encrypting, _qxCryptContext* context, const _qxSymSettings& settings,
                            const uint8_t* data, uint32_t length, DataBuffer& output, LogBase& log) {
  if ((!data || length == 0) && !settings.isAeadMode()) return true;
  uint8_t* out = output.getAppendPtr(length);
  if (!out) return refuse("Unable to allocate the output buffer of the cipher.", log);
  return cryptBytes(encrypting, context, settings, data, length, out, log) && output.addToSize(length);
}

bool _qxCrypt::encryptBytes(_qxCryptContext* context, const _qxSymSettings& settings, const uint8_t* in, size_t length,
                            uint8_t* out, LogBase& log) {
  return cryptBytes(true, context, settings, in, length, out, log);
}

bool _qxCrypt::decryptBytes(_qxCryptContext* context, const _qxSymSettings& settings, const uint8_t* in, size_t length,
                            uint8_t* out, LogBase& log) {
  return cryptBytes(false, context, settings, in, length, out, log);
}

bool _qxCrypt::encryptSegment(_qxCryptContext* context, _qxSymSettings& settings, const uint8_t* data, uint32_t length,
                              DataBuffer& output, LogBase& log) {
  return cryptSegment(true, context, settings, data, length, output, log);
}

bool _qxCrypt::decryptSegment(_qxCryptContext* context, _qxSymSettings& settings, const uint8_t* data, uint32_t length,
                              DataBuffer& output, LogBase& log) {
  return cryptSegment(false, context, settings, data, length, output, log);
}

// --- Whole messages -------------------------------------------------------------------------------------------------

bool _qxCrypt::usesPadding(const _qxSymSettings& settings) const {
  // A cipher with a block size below 2 takes any length and has nothing to fill up.
  if (m_blockSize < 2) return false;
  switch (settings.m_cipherMode) {
    case kModeCfb:
    case kModeOfb:
      return m_algorithmId == kCipherOldBlowfish;  // which knows ECB only
    case kModeCtr:
    case kModeNone:
    case kModeGcm:
    case kModeAead:
      return false;
  }
  // ECB, CBC and any mode not listed above.
  return true;
}

// CFB and OFB XOR the data with a key stream, so a short last block can be filled up, run and cut
// back to the message's length. This and usesPadding are never both true: in these two modes the
// old Blowfish pads and the other block ciphers cut.
bool _qxCrypt::cutsLastBlock(const _qxSymSettings& settings) const {
  return m_blockSize > 1 && m_algorithmId != kCipherOldBlowfish &&
         (settings.m_cipherMode == kModeCfb || settings.m_cipherMode == kModeOfb);
}

// The old Blowfish pads data of whole blocks as if its blocks had 16 bytes. Stored messages rely on it.
uint32_t _qxCrypt::paddingBlock(const _qxSymSettings& settings, uint32_t length) const {
  const bool isCounted = settings.m_paddingScheme == 0 || settings.m_paddingScheme == 1;
  // For the old Blowfish with scheme 0 or 1, 24 bytes give 16, so encryptLast splits them into 16
  // and a tail of 8. With 13 bytes the result is m_blockSize.
  return m_algorithmId == kCipherOldBlowfish && isCounted && length % 8 == 0 ? 16 : m_blockSize;
}

// Runs after initCrypt, since the setup needs a cipher that has its key. Only GCM on a block
// cipher and the mode "aead" have something to set up; the others pass.
bool _qxCrypt::beginMessage(bool encrypting, _qxCryptContext& context, _qxSymSettings& settings, LogBase& log) {
  if (settings.m_cipherMode == kModeGcm && m_blockSize > 1) {
    return encrypting ? gcm_encrypt_setup(*this, context, settings, log) || refuse("gcm_encrypt_setup failed.", log)
                      : gcm_decrypt_setup(*this, context, settings, log) || refuse("gcm_decrypt_setup failed.", log);
  }
  if (settings.m_cipherMode == kModeAead) {
    if (m_blockSize > 1) {
      log.LogError("Only ChaCha20 has the mode \"aead\". AES and Twofish have \"gcm\".");
      return refuse(encrypting ? "aead_encrypt_setup failed." : "aead_decrypt_setup failed.", log);
    }
    return encrypting ? aead_encrypt_setup(context, settings, log) || refuse("stream aead_encrypt_setup failed.", log)
                      : aead_decrypt_setup(context, settings, log) || refuse("stream aead_decrypt_setup failed.", log);
  }
  return true;
}

// The counterpart of beginMessage. On decryption, false from here makes decryptLast take back what
// it has already written.
bool _qxCrypt::endMessage(bool encrypting, _qxCryptContext& context, _qxSymSettings& settings, LogBase& log) {
  if (settings.m_cipherMode == kModeGcm && m_blockSize > 1) {
    return encrypting
               ? gcm_encrypt_finalize(*this, context, settings, log) || refuse("gcm_encrypt_finalize failed.", log)
               : gcm_decrypt_finalize(*this, context, settings, log);
  }
  if (settings.m_cipherMode == kModeAead) {
    return encrypting
               ? aead_encrypt_finalize(context, settings, log) || refuse("stream aead_encrypt_finalize failed.", log)
               : aead_decrypt_finalize(context, settings, log) || refuse("stream aead_decrypt_finalize failed.", log);
  }
  return true;
}

// The last bytes go through a buffer of their own, where they are filled up to a block: the input stays as it is.
bool _qxCrypt::encryptLast(_qxCryptContext& context, _qxSymSettings& settings, const uint8_t* data, uint32_t length,
                           DataBuffer& output, LogBase& log) {
  const bool cuts = cutsLastBlock(settings);
  // Modes with a tag neither pad nor cut, so they all take this branch, and it is the only one
  // that has to call endMessage.
  if (!cuts && !usesPadding(settings)) {
    return (cryptSegment(true, &context, settings, data, length, output, log) ||
            refuse("encrypt segment failed.", log)) &&
           endMessage(true, context, settings, log);
  }
  // With 35 bytes and blocks of 16, whole is 32 and the tail takes the other 3.
  const uint32_t block = paddingBlock(settings, length), whole = length - length % block;
  DataBuffer tail;
  tail.setSecureFlag(true);
  // The sum is made in size_t because it would wrap in 32 bits: 4294967290 + 32 would become 26.
  if (!output.getAppendPtr(size_t{length} + 32) || !tail.ensureBuffer(32) || !tail.append(data + whole, length - whole))
    return false;
  const uint32_t added = tail.appendPadding(cuts ? 3 : settings.m_paddingScheme, int(block));
  // Both calls belong to one message, and the tail continues from the chain that the whole blocks
  // left in the context, so they can't change places. If whole is 0, the first call does nothing
  // and succeeds.
  if (!cryptSegment(true, &context, settings, data, whole, output, log) ||
      !cryptSegment(true, &context, settings, tail.getData(), tail.getSize(), output, log))
    return refuse("encrypt segment failed.", log);
  // Of 35 bytes, the tail of 3 was filled up with 13, 48 came out, and 35 remain.
  if (cuts) output.shorten(added);
  return true;
}

bool _qxCrypt::decryptLast(_qxCryptContext& context, _qxSymSettings& settings, const uint8_t* data, uint32_t length,
                           DataBuffer& output, LogBase& log) {
  // The output may hold earlier data. Everything below counts from here, so that data survives a
  // failure.
  const uint32_t before = output.getSize();
  const auto run = [&] {
    if (!cutsLastBlock(settings)) return cryptSegment(false, &context, settings, data, length, output, log);
    const uint32_t whole = length - length % m_blockSize;
    DataBuffer tail;
    if (!tail.ensureBuffer(16) || !tail.append(data + whole, length - whole)) return false;
    // The filler only changes the output at its own places, which shorten cuts off again, so the
    // bytes before it come out right.
    const uint32_t added = tail.appendPadding(3, int(m_blockSize));
    if (!cryptSegment(false, &context, settings, data, whole, output, log) ||
        !cryptSegment(false, &context, settings, tail.getData(), tail.getSize(), output, log))
      return false;
    output.shorten(added);
    return true;
  };
  // The finish, which checks the tag in modes that have one, runs only if all data went through.
  // By then the plain text is already in the output.
  if (!(run() || refuse("decryptSegment failed.", log)) || !endMessage(false, context, settings, log)) {
    // Nothing that failed its check leaves this function.
    const uint32_t added = output.getSize() - before;
    // Wiped before shorten, while these bytes still count as part of the output.
    if (added) explicit_bzero(output.getData() + before, added);
    output.shorten(added);
    return false;
  }
  // Padding comes off only after endMessage has succeeded. The limit is also capped by what this
  // call added: if 8 bytes came out and the padding block is 16, it is 8, which leaves earlier
  // data in the output alone.
  if (usesPadding(settings))
    output.unpad(settings.m_paddingScheme, std::min(paddingBlock(settings, length), output.getSize() - before));
  return true;
}

// Each message gets a fresh context, so no chain or counter carries over from the one before.
// Empty input is not a special case here: it still goes through padding or the making of a tag.
bool _qxCrypt::encryptAll(_qxSymSettings& settings, const DataBuffer& input, DataBuffer& output, LogBase& log) {
  if (m_algorithmId == kCipherNone) return output.appendDb(input);
  _qxCryptContext context;
  context.loadInitialIv(m_blockSize, settings);
  return initCrypt(true, settings, &context, log) && beginMessage(true, context, settings, log) &&
         encryptLast(context, settings, input.getData(), input.getSize(), output, log);
}

bool _qxCrypt::decryptAll(_qxSymSettings& settings, const DataBuffer& input, DataBuffer& output, LogBase& log) {
  // Empty input decrypts to nothing. Under an AEAD mode it goes on, because an empty message has a
  // tag to be checked as well.
  if (input.isEmpty() && !settings.isAeadMode()) return true;
  if (m_algorithmId == kCipherNone) return output.appendDb(input);
  _qxCryptContext context;
  context.loadInitialIv(m_blockSize, settings);
  if (!initCrypt(false, settings, &context, log)) return refuse("initCrypt failed.", log);
  return beginMessage(false, context, settings, log) &&
         decryptLast(context, settings, input.getData(), input.getSize(), output, log);
}

}  // namespace tolvane
