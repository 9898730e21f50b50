/*
 * Compares AES key wrapping, GCM and a little-endian counter mode with known results or with a
 * second way to the same result. Inputs come from message and unhex, and set puts them into a
 * DataBuffer. Refusals are tried after a success on the same buffers, so leftovers of the good run
 * would show.
 */
#include "crypto/cipher/aes.h"

#include "core/log/log_base.h"
#include "core/string/string_buffer.h"
#include "crypto/cipher/modes.h"
#include "vectors.h"

using namespace tolvane;

namespace {
LogNull noLog;

void set(DataBuffer& buffer, const Bytes& bytes) {
  buffer.clear();
  buffer.append(bytes.data(), bytes.size());
}
std::string textOf(const DataBuffer& buffer) { return hex(buffer.getData(), buffer.getSize()); }
}  // namespace

TEST(Aes, KeyWrap) {
  // RFC 3394, section 4.
  const struct {
    // In bytes; the wrapped form is eight bytes longer than the key data, so 16 become 24.
    size_t kek;
    const char *keyData, *wrapped;
  } cases[] = {
      {16, "00112233445566778899aabbccddeeff", "1fa68b0a8112b447aef34bd8fb5a7b829d3e862371d2cfe5"},
      {24, "00112233445566778899aabbccddeeff", "96778b25ae6ca435f92b5b97c050aed2468ab8a17ad84e5d"},
      {32, "00112233445566778899aabbccddeeff0001020304050607",
       "a8f9bc1612c68b3ff6e6f4fbe30e71e4769c8b80a32cb8958cd5d17d6b254da1"},
  };
  for (const auto& c : cases) {
    DataBuffer kek, keyData, wrapped, back;
    set(kek, message("[" + std::to_string(c.kek) + "]"));
    set(keyData, unhex(c.keyData));
    ASSERT_TRUE(aesKeyWrap(kek, keyData, wrapped, noLog));
    EXPECT_EQ(textOf(wrapped), c.wrapped);
    ASSERT_TRUE(aesKeyUnwrap(kek, wrapped, back, noLog));
    EXPECT_TRUE(back.equals(keyData));
    wrapped.getData()[9] ^= 1;
    EXPECT_FALSE(aesKeyUnwrap(kek, wrapped, back, noLog));
    // back still held the key from the good run, so a failure has to empty it.
    EXPECT_TRUE(back.isEmpty());
    // Eight bytes leave no room for key data, and the seven below are no multiple of the
    // eight-byte unit that wrapping works on.
    wrapped.setDataSize(8);
    EXPECT_FALSE(aesKeyUnwrap(kek, wrapped, back, noLog));
    keyData.setDataSize(7);
    EXPECT_FALSE(aesKeyWrap(kek, keyData, wrapped, noLog));
  }
}

TEST(Aes, GcmOfWholeBuffers) {
  DataBuffer key, iv, aad, text, cipherText, tag, back;
  set(key, message("[16]"));
  set(iv, message("[60]"));
  set(aad, message("[300]"));
  set(text, message("[256]"));
  ASSERT_TRUE(aesGcmEncrypt(key, iv, aad, text, cipherText, tag, noLog));
  ASSERT_TRUE(aesGcmDecrypt(key, iv, aad, cipherText, tag, back, noLog));
  EXPECT_TRUE(back.equals(text));
  // Twelve of the 16 bytes are enough, eleven are not.
  tag.shorten(4);
  EXPECT_TRUE(aesGcmDecrypt(key, iv, aad, cipherText, tag, back, noLog)) << "12 bytes of the tag";
  tag.shorten(1);
  EXPECT_FALSE(aesGcmDecrypt(key, iv, aad, cipherText, tag, back, noLog));
  EXPECT_TRUE(back.isEmpty());
  tag.clear();
  EXPECT_FALSE(aesGcmDecrypt(key, iv, aad, cipherText, tag, back, noLog));
}

// Code that fills m_iv itself must not end up with the IV of nobody.
TEST(Aes, GcmTakesAnIvHoweverItWasSet) {
  DataBuffer key, iv, text, cipherText, tag;
  set(key, message("[32]"));
  set(iv, message("[12]"));
  set(text, message("[40]"));
  ASSERT_TRUE(aesGcmEncrypt(key, iv, DataBuffer(), text, cipherText, tag, noLog));
  _qxCryptAes2 aes;
  _qxSymSettings settings;
  settings.m_cipherMode = kModeGcm;
  settings.m_secretKey.appendDb(key);
  settings.m_iv.appendDb(iv);
  // The second round uses the same settings again, so encryptAll must leave the IV as it was and
  // replace the tag instead of adding to it.
  for (int i = 0; i < 2; ++i) {
    DataBuffer again;
    ASSERT_TRUE(aes.encryptAll(settings, text, again, noLog));
    EXPECT_TRUE(again.equals(cipherText));
    EXPECT_TRUE(settings.m_authTag.equals(tag));
  }
}

// The counter of encrypted Zip entries, with the key stream of CryptX: Crypt::Mode::CTR->new("AES", 0, 8).
TEST(Aes, LittleEndianCounter) {
  _qxCryptAes2 aes;
  _qxSymSettings settings;
  set(settings.m_secretKey, message("[32]"));
  ASSERT_TRUE(aes.initCrypt(true, settings, nullptr, noLog));
  for (size_t piece : {1, 7, 16, 100, 5000}) {
    Bytes data = message("[5000]");
    uint8_t counter[16] = {}, keystream[16];
    // 16 means that the key stream block is used up, so the first byte makes a new one.
    uint32_t position = 16;
    for (size_t at = 0; at < data.size(); at += piece)
      ctrModeXorLittleEndian(aes, &data[at], std::min(piece, data.size() - at), counter, 8, keystream, position);
    // Byte 4984 lies in the middle of block 311, counted from 0, so the counter has carried into
    // its second byte by then. The result is the same for all piece sizes only if counter,
    // keystream and position carry over between calls.
    EXPECT_EQ(hex(&data[4984], 16), "e96e0340c069317c3b3b581d14e611e8") << piece;
  }
}
