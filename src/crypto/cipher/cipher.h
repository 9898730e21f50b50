// The one interface over every symmetric cipher: ids and names, the settings of an operation, the running state of a
// stream, and the base of the cipher classes. One thread at a time uses an object of any of these.
//
//   const auto cipher = createNewCrypt(kCipherAes);             // crypto/cipher/factory.h
//   _qxSymSettings settings;                                    // CBC and PKCS#7 padding unless told otherwise
//   settings.m_secretKey.append(key, 32);
//   settings.setIVBytes(iv, 16);
//   cipher->encryptAll(settings, plainText, cipherText, log);   // a whole message
//
// Whoever keeps state from call to call, as a connection does, makes a context for each direction, calls initCrypt and
// loadInitialIv once, and then encryptSegment or encryptBytes for each piece. In mode GCM each message begins with
// gcm_encrypt_setup and ends with gcm_encrypt_finalize, in mode AEAD with the cipher's own pair of the same kind.
#pragma once
#include <cstddef>
#include <cstdint>

#include "core/bytes/data_buffer.h"
#include "core/object/object.h"
#include "crypto/cipher/ghash.h"

namespace tolvane {

class DataSource;
class LogBase;
class ProgressMonitor;
class _qxCrypt;
class _qxOutput;

enum CipherId : int32_t {
  kCipherPki = 1,
  kCipherAes = 2,
  kCipherOldBlowfish = 3,
  kCipherTwofish = 4,
  kCipherNone = 5,
  kCipherBlowfish = 6,
  kCipherDes = 7,
  kCipherRc2 = 8,
  kCipherArc4 = 9,
  kCipherPbes1 = 10,
  kCipherPbes2 = 11,
  kCipherChaCha = 12,
  kCipherRetiredBlowfish = 13,  // what the name "blowfish" means; no cipher stands behind it
  kCipherChaCha2 = 444,         // second ids of the same ciphers
  kCipherDes2 = 777,
};

enum CipherMode : uint32_t {
  kModeCbc = 0,
  kModeEcb = 1,
  kModeCfb = 2,
  kModeCtr = 3,
  kModeNone = 4,
  kModeOfb = 5,
  kModeGcm = 6,
  kModeAead = 7,  // ChaCha20-Poly1305
};

class _qxSymSettings {
 public:
  _qxSymSettings();

  void setIV(const DataBuffer& iv) { setIVBytes(iv.getData(), iv.getSize()); }
  void setIVBytes(const uint8_t* iv, uint32_t length);  // null empties m_iv and leaves m_ivLength
  void setKeyFromPassword(const char* password);        // 32 bytes from two MD5 digests
  int setKeyLength(int bits, int cipherId);             // the nearest length that the cipher takes; returns it
  bool isAeadMode() const { return m_cipherMode == kModeGcm || m_cipherMode == kModeAead; }

  // The first n bytes of the key; what the key lacks is zero.
  void copyKey(uint8_t* out, size_t n) const;
  // The IV as GCM takes it, in its own length.
  std::string_view gcmIv() const;
  // An IV that was put into m_iv directly gets its length. None at all keeps the length 0.
  void noticeIv();

  uint32_t m_cipherMode = kModeCbc;
  int32_t m_paddingScheme = 0;  // 0 PKCS#7, 1 ISO 10126, 2 random, 3 zeros, 4 spaces
  int32_t m_keyLength = 256;    // bits
  DataBuffer m_secretKey;
  uint32_t m_ivLength = 0;                 // as given to setIV
  DataBuffer m_iv;                         // cut or filled to 16 bytes
  DataBuffer m_aad;                        // additional data that is authenticated but not encrypted
  DataBuffer m_authTag;                    // made by encryption, expected by decryption
  uint32_t m_initialCount = 0;             // ChaCha20: the number of the first block
  uint32_t m_rc2EffectiveKeyLength = 128;  // bits
  uint32_t m_arc4Discard = 0;              // ARC4: not 0 throws away the first 1536 bytes of the key stream

 private:
  DataBuffer m_wholeIv;  // an IV of more than 16 bytes, which only GCM can use
};

struct CtrModeContext {
  void setCounter(const uint8_t* iv, uint32_t length);

  uint8_t m_counter[16] = {};
  uint8_t m_keystream[16] = {};
  uint32_t m_position = 0;  // of the next byte of the key stream; 0: a new block is needed
};

// Where a message in mode GCM or AEAD stands.
enum class MessageState : uint8_t { Idle, Begun, Ended };

struct GcmContext {
  uint8_t m_hash[16] = {};
  uint8_t m_counter[16] = {};
  uint8_t m_keystream[16] = {};
  uint8_t m_tagMask[16] = {};  // the first counter block, encrypted
  uint64_t m_aadBytes = 0, m_textBytes = 0;
};

struct _qxArc4Context {
  uint8_t m_state[256] = {};
  uint8_t m_i = 0, m_j = 0;
};

// The running state of one stream in one direction.
class _qxCryptContext {
 public:
  _qxCryptContext();
  _qxCryptContext(const _qxCryptContext&) = delete;
  _qxCryptContext& operator=(const _qxCryptContext&) = delete;
  ~_qxCryptContext();

  // Takes the first block of the chain from the settings' IV, which is filled with zeros to a block.
  void loadInitialIv(uint32_t blockSize, _qxSymSettings& settings);

  uint8_t m_chain[16] = {};
  MessageState m_message = MessageState::Idle;
  DataBuffer m_pending;   // input kept back between pieces, less than m_streamingUnit
  DataBuffer m_heldBack;  // the end of what was decrypted, if it can be the padding of a message that ends there
  CtrModeContext m_ctr;
  GcmContext m_gcm;
  uint32_t m_chacha[16] = {};
  _qxArc4Context m_arc4;
};

class _qxCrypt : public NonRefCountedObj {
 public:
  const char* name() const { return m_name; }

  // Keys the object. The settings' key length may be changed to one that the cipher takes. With a context, its counter
  // or key stream starts anew.
  virtual bool initCrypt(bool encrypt, _qxSymSettings& settings, _qxCryptContext* context, LogBase& log);

  // Whole messages, appended to `output`. Encryption in mode AEAD leaves the tag in the settings, as GCM does. When a
  // tag does not match, decryption appends nothing. Wrong padding is no error: it stays where it is.
  bool encryptAll(_qxSymSettings& settings, const DataBuffer& input, DataBuffer& output, LogBase& log);
  bool decryptAll(_qxSymSettings& settings, const DataBuffer& input, DataBuffer& output, LogBase& log);

  // One piece without padding: whole blocks, except in the modes CTR, GCM and AEAD. ChaCha20 begins a new block of its
  // key stream with each piece. Only ECB does without a context.
  bool encryptSegment(_qxCryptContext* context, _qxSymSettings& settings, const uint8_t* data, uint32_t length,
                      DataBuffer& output, LogBase& log);
  bool decryptSegment(_qxCryptContext* context, _qxSymSettings& settings, const uint8_t* data, uint32_t length,
                      DataBuffer& output, LogBase& log);
  // The same from memory to memory; `out` may be `in`.
  bool encryptBytes(_qxCryptContext* context, const _qxSymSettings& settings, const uint8_t* in, size_t length,
                    uint8_t* out, LogBase& log);
  bool decryptBytes(_qxCryptContext* context, const _qxSymSettings& settings, const uint8_t* in, size_t length,
                    uint8_t* out, LogBase& log);

  // A message in pieces of any size: crypto/cipher/cipher_stream.cpp. The caller has run initCrypt and loadInitialIv
  // with this context. Together the pieces give what encryptAll gives; in mode AEAD the tag follows the cipher text.
  // What decryption hands out before the last piece is not verified yet.
  bool encryptChunk(_qxCryptContext& context, _qxSymSettings& settings, bool isFinal, const DataBuffer& input,
                    DataBuffer& output, LogBase& log);
  bool decryptChunk(_qxCryptContext& context, _qxSymSettings& settings, bool isFinal, const DataBuffer& input,
                    DataBuffer& output, LogBase& log);

  // A source, or its first totalBytes bytes, as one message; in mode AEAD the tag follows the cipher text. A decryption
  // that fails at the end has already written what it could not verify.
  bool encryptSourceToOutput(_qxSymSettings& settings, DataSource& source, uint64_t totalBytes, _qxOutput& output,
                             ProgressMonitor* progress, LogBase& log);
  bool decryptSourceToOutput(_qxSymSettings& settings, DataSource& source, uint64_t totalBytes, _qxOutput& output,
                             ProgressMonitor* progress, LogBase& log);

  // One message in mode AEAD. The decryption's end is false when the tag is not the settings' tag.
  virtual bool aead_encrypt_setup(_qxCryptContext& context, _qxSymSettings& settings, LogBase& log);
  virtual bool aead_encrypt_finalize(_qxCryptContext& context, _qxSymSettings& settings, LogBase& log);
  virtual bool aead_decrypt_setup(_qxCryptContext& context, _qxSymSettings& settings, LogBase& log);
  virtual bool aead_decrypt_finalize(_qxCryptContext& context, _qxSymSettings& settings, LogBase& log);
  // The last piece of a message that ends with its tag, or whose tag lies in the settings.
  virtual bool aead_decrypt_last(_qxCryptContext& context, _qxSymSettings& settings, const uint8_t* last,
                                 uint32_t length, DataBuffer& output, LogBase& log);

  // The bare block cipher; stream ciphers do nothing here. Here and below `out` may be `in`.
  void encryptBlock(const uint8_t* in, uint8_t* out) const { encryptBlocks(in, out, 1); }
  void decryptBlock(const uint8_t* in, uint8_t* out) const { decryptBlocks(in, out, 1); }
  virtual void encryptBlocks(const uint8_t* /*in*/, uint8_t* /*out*/, size_t /*blocks*/) const {}
  virtual void decryptBlocks(const uint8_t* /*in*/, uint8_t* /*out*/, size_t /*blocks*/) const {}

  // The modes over whole blocks: crypto/cipher/modes.cpp. They work for every block cipher; AES has faster ones.
  // `chain` is the cipher block before the first, and becomes the last one.
  virtual void cbcEncryptBlocks(uint8_t* chain, const uint8_t* in, uint8_t* out, size_t blocks) const;
  virtual void cbcDecryptBlocks(uint8_t* chain, const uint8_t* in, uint8_t* out, size_t blocks) const;
  // Only the last four bytes of the counter block count, big-endian and wrapping.
  virtual void ctr32Blocks(uint8_t* counter, const uint8_t* in, uint8_t* out, size_t blocks) const;
  virtual void gcmBlocks(GcmContext& gcm, const uint8_t* in, uint8_t* out, size_t blocks, bool encrypting) const;
  const GhashKey& gcmHashKey();  // made at the first use after initCrypt

  bool usesPadding(const _qxSymSettings& settings) const;

  int32_t m_algorithmId;
  const uint32_t m_blockSize;      // 1 for stream ciphers
  const uint32_t m_streamingUnit;  // encryptChunk passes on multiples of this

 protected:
  _qxCrypt(const char* name, int32_t id, uint32_t blockSize, uint32_t streamingUnit)
      : m_algorithmId(id), m_blockSize(blockSize), m_streamingUnit(streamingUnit), m_name(name) {}

  virtual bool cryptStream(_qxCryptContext& context, const uint8_t* in, uint8_t* out, size_t length, bool encrypting);
  // What each block cipher does at the end of its initCrypt.
  void keyed(const _qxSymSettings& settings, _qxCryptContext* context);

  GhashKey m_hashKey;  // of GCM, once gcmHashKey was called

 private:
  bool cryptBytes(bool encrypting, _qxCryptContext* context, const _qxSymSettings& settings, const uint8_t* in,
                  size_t length, uint8_t* out, LogBase& log);
  bool cryptSegment(bool encrypting, _qxCryptContext* context, const _qxSymSettings& settings, const uint8_t* data,
                    uint32_t length, DataBuffer& output, LogBase& log);
  bool cutsLastBlock(const _qxSymSettings& settings) const;  // the cipher text is as long as the text
  uint32_t paddingBlock(const _qxSymSettings& settings, uint32_t length) const;

  bool cryptSource(bool encrypting, _qxSymSettings& settings, DataSource& source, uint64_t totalBytes,
                   _qxOutput& output, ProgressMonitor* progress, LogBase& log);
  bool beginIfNew(bool encrypting, _qxCryptContext& context, _qxSymSettings& settings, LogBase& log);
  bool cryptUnits(bool encrypting, _qxCryptContext& context, _qxSymSettings& settings, const DataBuffer& input,
                  DataBuffer& output, LogBase& log);
  // What the modes GCM and AEAD do around a message; nothing in the other modes.
  bool beginMessage(bool encrypting, _qxCryptContext& context, _qxSymSettings& settings, LogBase& log);
  bool endMessage(bool encrypting, _qxCryptContext& context, _qxSymSettings& settings, LogBase& log);
  bool holdBackPadding(_qxCryptContext& context, const _qxSymSettings& settings, uint32_t start,
                       DataBuffer& output) const;
  // A whole message, or the last piece of one, with its padding and its end.
  bool encryptLast(_qxCryptContext& context, _qxSymSettings& settings, const uint8_t* data, uint32_t length,
                   DataBuffer& output, LogBase& log);
  bool decryptLast(_qxCryptContext& context, _qxSymSettings& settings, const uint8_t* data, uint32_t length,
                   DataBuffer& output, LogBase& log);

  const char* m_name;
  bool m_hashKeyMade = false;
};

// Copies everything unchanged.
class _qxCryptNone : public _qxCrypt {
 public:
  _qxCryptNone() : _qxCrypt("none", kCipherNone, 1, 1) {}
};

}  // namespace tolvane
