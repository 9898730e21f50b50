/*
 * Expects one digest for a message however it is cut into pieces and whichever processor features
 * are allowed. inPieces() does the shared work: it picks a table engine or sets up Haval2 by name,
 * then feeds either through the same update and final calls. The vector file ties the results to
 * known digests, while the other tests compare two ways of hashing with each other.
 */
#include <algorithm>
#include <map>
#include <random>

#include "crypto/hash/hash_engine.h"
#include "crypto/hash/haval.h"
#include "processors.h"
#include "vectors.h"

using namespace tolvane;

namespace {

const std::map<std::string, const HashEngine*> kEngines = {
    {"md2", &kMd2Engine},
    {"md4", &kMd4Engine},
    {"md5", &kMd5Engine},
    {"sha1", &kSha1Engine},
    {"sha256", &kSha256Engine},
    {"sha384", &kSha384Engine},
    {"sha512", &kSha512Engine},
    {"ripemd128", &kRipemd128Engine},
    {"ripemd160", &kRipemd160Engine},
    {"ripemd256", &kRipemd256Engine},
    {"ripemd320", &kRipemd320Engine},
};

// The digest of a message that arrives in pieces of one size.
std::string inPieces(const std::string& name, const Bytes& data, size_t piece) {
  uint8_t out[64];
  const auto feed = [&](auto& state) {
    // The last piece is the rest: 300 bytes by 130 go in as 130, 130 and 40. An empty message
    // makes no update() call at all, just final().
    for (size_t i = 0; i < data.size(); i += piece) state.update(&data[i], std::min(piece, data.size() - i));
    state.final(out);
  };
  if (name.rfind("haval", 0) != 0) {
    HashState state(*kEngines.at(name));
    feed(state);
    return hex(out, state.engine().digestLength);
  }
  Haval2 state;
  state.m_passes = uint32_t(name.back() - '0');
  // stoul() stops at the first character that is not a digit, so a name like haval256-4 gives 256
  // bits here and 4 passes above. Without a separator the pass count would be read as part of the
  // bits.
  state.setOutputBits(uint32_t(std::stoul(name.substr(5))));
  state.initialize();
  feed(state);
  return hex(out, state.getOutputBits() / 8);
}

}  // namespace

TEST(Hash, Vectors) {
  for (uint32_t allowed : kProcessors) {
    CpuMask mask(allowed);
    for (const auto& row : readVectors("hashes.txt")) {
      const Bytes data = message(row[1]);
      // 63 falls just short of a 64-byte block, so pieces straddle block borders; 130 covers two
      // such blocks, or one of 128 bytes, with 2 bytes over.
      for (size_t piece : {size_t(1), size_t(63), size_t(130), size_t(10000)})
        ASSERT_EQ(inPieces(row[0], data, piece), row[2]) << row[0] << " of " << row[1] << " by " << piece;
    }
  }
}

// Long messages are hashed in groups of blocks, which the short ones of the vectors never fill.
TEST(Hash, LongMessagesAgreeOnEveryPath) {
  for (const char* name : {"sha1", "sha256", "sha512"}) {
    Bytes data(2700);
    std::generate(data.begin(), data.end(), std::minstd_rand());
    // Lengths run 2700, 2639 and so on down to 1053. As 61 is odd, each of these 28 lengths leaves
    // a different remainder in a 128-byte block.
    for (; data.size() > 1000; data.resize(data.size() - 61)) {
      const std::string blockByBlock = inPieces(name, data, 64);
      for (uint32_t allowed : kProcessors) {
        const CpuMask mask(allowed);
        ASSERT_EQ(inPieces(name, data, data.size()), blockByBlock) << name << ", " << data.size() << ", " << allowed;
      }
    }
  }
}

// Half a message may be hashed once and finished in several ways.
TEST(Hash, StateCanBeCopiedAndOneShotsAgree) {
  const Bytes data = message("[300]");
  for (const auto& [name, engine] : kEngines) {
    HashState common(*engine);
    common.update(data.data(), 150);
    HashState copy = common;
    copy.update(data.data() + 150, 150);
    uint8_t a[64], b[64];
    copy.final(a);
    hashOnce(*engine, data.data(), data.size(), b);
    EXPECT_EQ(hex(a, engine->digestLength), hex(b, engine->digestLength)) << name;
    // Finished after the copy on purpose: the digest must still be that of the first 150 bytes,
    // untouched by what the copy took in.
    common.final(a);
    hashOnce(*engine, data.data(), 150, b);
    EXPECT_EQ(hex(a, engine->digestLength), hex(b, engine->digestLength)) << name;
  }
}
