/*
 * Compares the checksums with known values and with plain bitwise versions written out here. The
 * reference results are computed once, as running states for growing lengths, and the real
 * functions then have to match them under several sets of permitted processor features.
 * crc32Register and adler32 take a starting value, which lets the comparison begin from an
 * arbitrary state.
 */
#include "core/bytes/checksum.h"

#include <gtest/gtest.h>

#include <cstring>
#include <vector>

#include "core/bytes/cpu.h"

using namespace tolvane;

static const uint8_t* bytes(const char* text) { return reinterpret_cast<const uint8_t*>(text); }

TEST(Checksum, KnownValues) {
  EXPECT_EQ(ZipCRC::getCRC(bytes("123456789"), 9), 0xCBF43926u);
  EXPECT_EQ(ZipCRC::getCRC(nullptr, 0), 0u);
  EXPECT_EQ(adler32(1, bytes("Wikipedia"), 9), 0x11E60398u);
  // Null data gives 1 whatever the start value, while empty data that is not null keeps it.
  EXPECT_EQ(adler32(77, nullptr, 0), 1u);
  EXPECT_EQ(adler32(77, bytes(""), 0), 77u);
  const std::vector<uint8_t> high(1000000, 0xFF);  // the largest sums; both values from zlib
  EXPECT_EQ(ZipCRC::getCRC(high.data(), high.size()), 0x13FBDA0Du);
  EXPECT_EQ(adler32(1, high.data(), high.size()), 0x3843E1BEu);
}

TEST(Checksum, StreamGoesOnAfterItsEnd) {
  ZipCRC crc;
  EXPECT_EQ(crc.endStream(), 0u);
  crc.moreData(bytes("1234"), 4);
  // Null data is skipped even with a length, so the value stays that of 1234.
  crc.moreData(nullptr, 5);
  EXPECT_EQ(crc.endStream(), 0x9BE3E0A3u);
  crc.moreData(bytes("56789"), 5);
  EXPECT_EQ(crc.endStream(), 0xCBF43926u);
  crc.beginStream();
  EXPECT_EQ(crc.endStream(), 0u);
}

// Every length around the borders of the blocks, at odd addresses, bit by bit against each processor's path.
TEST(Checksum, FastPathsAgreeWithTheDefinition) {
  std::vector<uint8_t> data(12000);
  uint32_t seed = 1;
  for (auto& b : data) b = uint8_t((seed = seed * 1664525 + 1013904223) >> 24);
  // Element n is the state after n bytes. Both halves of the Adler start are 65520, the largest
  // remainder.
  std::vector<uint32_t> crcs{0x12345678}, adlers{0xFFF0FFF0};
  const uint8_t* from = data.data() + 3;
  for (size_t n = 0; n < 11000; n++) {
    uint32_t crc = crcs.back() ^ from[n];
    for (int i = 0; i < 8; i++) crc = (crc >> 1) ^ (crc & 1 ? 0xEDB88320 : 0);
    crcs.push_back(crc);
    const uint32_t a = ((adlers.back() & 0xFFFF) + from[n]) % 65521, b = ((adlers.back() >> 16) + a) % 65521;
    adlers.push_back(b << 16 | a);
  }
  for (uint32_t allowed : {0u, uint32_t(kCpuPclmul | kCpuSse41 | kCpuAvx2), ~uint32_t(kCpuAvx512), ~0u}) {
    CpuMask mask(allowed);
    for (size_t n = 0; n <= 11000; n += n < 1500 ? 1 : 97) {
      ASSERT_EQ(crc32Register(crcs[0], from, n), crcs[n]) << n << " bytes, features " << allowed;
      ASSERT_EQ(adler32(adlers[0], from, n), adlers[n]) << n << " bytes, features " << allowed;
    }
  }
}
