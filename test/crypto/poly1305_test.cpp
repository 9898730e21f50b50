/*
 * Computes Poly1305 tags in one call and in pieces, under each processor mask, and compares both
 * with the vector file. A second test fixes how null pointers and an empty message are answered.
 */
#include "crypto/cipher/poly1305.h"

#include <algorithm>

#include "processors.h"
#include "vectors.h"

using namespace tolvane;

// Columns: key, message ("[n]" or hexadecimal), tag. The file names their origin.
TEST(Poly1305, VectorsAtOnceAndInPieces) {
  for (uint32_t allowed : kProcessors) {
    CpuMask mask(allowed);
    for (const auto& row : readVectors("poly1305.txt")) {
      const Bytes key = unhex(row[0]), data = row[1][0] == '[' ? message(row[1]) : unhex(row[1]);
      uint8_t out[16];
      ASSERT_TRUE(poly1305Mac(key.data(), data.data(), data.size(), out));
      ASSERT_EQ(hex(out, 16), row[2]) << row[1];
      // The algorithm works on 16-byte blocks: 15 and 17 leave a part of a block waiting between
      // calls, 16 never does, and 600 passes many blocks at once.
      for (size_t piece : {1, 15, 16, 17, 600}) {
        _qxPoly1305 mac;
        mac.init(key.data());
        for (size_t i = 0; i < data.size(); i += piece) mac.update(&data[i], std::min(piece, data.size() - i));
        mac.finish(out);
        ASSERT_EQ(hex(out, 16), row[2]) << row[1] << " by " << piece;
      }
    }
  }
}

TEST(Poly1305, NullPointers) {
  uint8_t key[32] = {}, out[16];
  _qxPoly1305 mac;
  EXPECT_FALSE(mac.init(nullptr));
  EXPECT_TRUE(mac.init(key));
  // A null message is accepted whatever its length, unlike a null key or a null place for the tag.
  EXPECT_TRUE(mac.update(nullptr, 5));
  EXPECT_FALSE(mac.finish(nullptr));
  EXPECT_FALSE(poly1305Mac(nullptr, key, 5, out));
  EXPECT_FALSE(poly1305Mac(key, key, 5, nullptr));
  key[16] = 7;  // an empty message gives the second half of the key
  EXPECT_TRUE(poly1305Mac(key, nullptr, 0, out));
  EXPECT_EQ(out[0], 7);
}
