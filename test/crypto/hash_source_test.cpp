/*
 * Checks that hashing a data source gives the same digest as hashing the same bytes in memory, and
 * that an aborted or failed read ends in false with no digest. The first test sends one memory
 * source per algorithm id through hashDataSource(), then does the same with Haval2 directly. The
 * second uses two helpers that disturb the run: a progress receiver that aborts at once and a
 * source that breaks on its second read.
 */
#include <cstring>

#include "core/bytes/data_buffer.h"
#include "core/call/progress.h"
#include "core/log/log_base.h"
#include "core/string/xstring.h"
#include "crypto/hash/hash_registry.h"
#include "crypto/hash/haval.h"
#include "io/data_source.h"
#include "vectors.h"

using namespace tolvane;

namespace {

struct LastError : LogBase {
  bool LogError(const char* text) override { return last = text, true; }
  std::string last;
};

struct AbortAtOnce : ProgressEvent {
  void PercentDone(uint32_t, bool& abort) override { abort = true; }
};

// Gives one block and fails at the second.
struct BrokenSource : DataSource {
  using DataSource::readSource;
  bool readSource(void* out, uint32_t, uint32_t& numRead, bool&, _qxIoParams&, MaxWait, LogBase&) override {
    memset(out, 'x', numRead = 100);
    // The counter is compared before it is raised: the first call sees 0 and succeeds, the second
    // sees 1 and fails. endOfStream() stays false, so the reader can learn of the end only from
    // that failure.
    return reads++ == 0;
  }
  bool endOfStream() override { return false; }
  int reads = 0;
};

}  // namespace

TEST(HashSource, DigestsWhatIsLeftAndHandsItOn) {
  LastError log;
  for (size_t size : {0, 1, 200000}) {
    const Bytes data = message("[" + std::to_string(size) + "]");
    for (int id = 0; id <= 17; id++) {
      MemoryDataSource source;
      source.initializeMemSource(data.data(), data.size());
      DataBuffer read, digest, expected;
      const bool ok = hashDataSource(source, id, &read, digest, nullptr, log);
      // An id without an engine must fail, and an id with one must succeed, so gaps in the
      // numbering need no list here.
      EXPECT_EQ(ok, hashEngineFor(id) != nullptr) << id;
      if (!ok) {
        EXPECT_EQ(log.last, "Invalid hash algorithm ID");
        continue;
      }
      hashBytesToDb(data.data(), data.size(), id, expected);
      EXPECT_TRUE(digest.equals(expected)) << id;
      EXPECT_TRUE(read.equalsBytes(data.data(), data.size())) << id;
    }
    Haval2 haval;
    haval.m_passes = 4;
    uint8_t fromSource[32], fromMemory[32];
    MemoryDataSource source;
    source.initializeMemSource(data.data(), data.size());
    EXPECT_TRUE(haval.digestSource(source, fromSource, nullptr, log));
    // The same object runs twice, so initialize() has to start it afresh before the bytes are
    // added from memory.
    haval.initialize();
    haval.update(data.data(), data.size());
    haval.final(fromMemory);
    EXPECT_EQ(hex(fromSource, 32), hex(fromMemory, 32));
  }
}

TEST(HashSource, StopsWhenToldOrBroken) {
  LastError log;
  const Bytes data = message("[50000]");
  const std::pair<int, const char*> rows[] = {{5, "Digest MD5 aborted by application"},
                                              {1, "Digest SHA1 aborted by application"},
                                              {3, "SHA-512 aborted by application"},
                                              {10, "RIPEMD160 aborted by application"}};
  for (const auto& [id, text] : rows) {
    AbortAtOnce receiver;
    ProgressMonitor monitor(&receiver, 0, 100, int64_t(data.size()));
    MemoryDataSource source;
    source.initializeMemSource(data.data(), data.size());
    DataBuffer out;
    EXPECT_FALSE(hashDataSource(source, id, nullptr, out, &monitor, log));
    EXPECT_EQ(log.last, text);
    BrokenSource broken;
    EXPECT_FALSE(hashDataSource(broken, id, nullptr, out, nullptr, log));
    // Both the aborted and the broken run were given this buffer, so neither may leave a partial
    // digest in it.
    EXPECT_TRUE(out.isEmpty());
  }
}
