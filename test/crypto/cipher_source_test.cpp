/*
 * Encrypts and decrypts through sources and outputs and requires the same bytes as encryptAll
 * gives for whole buffers. Dripping hands out the data in uneven pieces, so a cipher has to gather
 * blocks across reads and go on after empty ones. One settings object serves both directions and
 * carries the GCM tag from encryption to decryption.
 */
#include "core/log/log_base.h"
#include "crypto/cipher/factory.h"
#include "io/data_source.h"
#include "io/output.h"
#include "vectors.h"

using namespace tolvane;

namespace {

LogNull noLog;

void set(DataBuffer& buffer, const Bytes& bytes) {
  buffer.clear();
  buffer.append(bytes.data(), bytes.size());
}

// Brings less than asked, and sometimes nothing, as a connection may.
struct Dripping : MemoryDataSource {
  explicit Dripping(const DataBuffer& bytes) { initializeMemSource(bytes.getData(), bytes.getSize()); }
  using MemoryDataSource::readSource;
  bool readSource(void* out, uint32_t maxBytes, uint32_t& numRead, bool& end, _qxIoParams& io, MaxWait maxWait,
                  LogBase& log) override {
    // Reads go round these limits; a 0 reports success without bytes and without the end.
    static constexpr uint32_t sizes[] = {0, 1, 30001, 0, 64000};
    const uint32_t n = std::min(maxBytes, sizes[m_reads++ % 5]);
    numRead = 0;
    end = false;
    return n == 0 || MemoryDataSource::readSource(out, n, numRead, end, io, maxWait, log);
  }
  uint32_t m_reads = 0;
};

}  // namespace

TEST(Cipher, SourcesGiveWhatWholeBuffersGive) {
  const struct {
    int id;
    uint32_t mode;
  } cases[] = {{kCipherAes, kModeCbc},    {kCipherAes, kModeCfb}, {kCipherAes, kModeGcm}, {kCipherChaCha, kModeAead},
               {kCipherChaCha, kModeCbc}, {kCipherDes, kModeCbc}, {kCipherNone, kModeCbc}};
  for (const auto& c : cases) {
    // 63999 to 64001 lie around the largest read, and 0 has no data at all.
    for (size_t size : {0, 1, 63999, 64000, 64001, 200000}) {
      const auto cipher = createNewCrypt(c.id);
      _qxSymSettings settings;
      settings.m_cipherMode = c.mode;
      set(settings.m_secretKey, message("[32]"));
      settings.setIV(settings.m_secretKey);
      DataBuffer text, whole, encrypted, decrypted;
      set(text, message("[" + std::to_string(size) + "]"));
      ASSERT_TRUE(cipher->encryptAll(settings, text, whole, noLog));
      // The source form writes this tag behind the encrypted data, while that of GCM stays in the
      // settings.
      if (c.mode == kModeAead) whole.appendDb(settings.m_authTag);

      Dripping source(text);
      OutputDataBuffer sink(encrypted);
      ASSERT_TRUE(cipher->encryptSourceToOutput(settings, source, size, sink, nullptr, noLog)) << c.id << ", " << size;
      ASSERT_TRUE(encrypted.equals(whole)) << c.id << ", " << c.mode << ", " << size;

      Dripping back(encrypted);
      OutputDataBuffer end(decrypted);
      ASSERT_TRUE(cipher->decryptSourceToOutput(settings, back, encrypted.getSize(), end, nullptr, noLog))
          << c.id << ", " << c.mode << ", " << size;
      EXPECT_TRUE(decrypted.equals(text)) << c.id << ", " << c.mode << ", " << size;

      // Without a tag an altered message cannot be noticed. For kModeAead the flipped byte is in
      // the data, which has the 16 bytes of the tag even for size 0.
      if (!settings.isAeadMode()) continue;
      if (c.mode == kModeAead) settings.m_authTag.clear();  // the one in the data counts
      (c.mode == kModeAead ? encrypted : settings.m_authTag).getData()[0] ^= 1;
      back.rewind();
      EXPECT_FALSE(cipher->decryptSourceToOutput(settings, back, encrypted.getSize(), end, nullptr, noLog));
    }
  }
}
