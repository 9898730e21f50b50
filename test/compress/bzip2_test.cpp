/*
 * Checks the bzip2 code from the block sorter up to the sized form with its eight-byte header. The
 * helper sample makes texts full of repeats, while encode and decode drive the coders in pieces of
 * a chosen size. What decode returns ends with a mark if the stream was faulty or cut, so one
 * string comparison covers both data and status. The random generators have fixed seeds, so a
 * failure comes back on the next run.
 */
#include "compress/bzip2.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <string>

#include "compress/bzip2/block_sort.h"
#include "compress/bzip2/bzip2_decoder.h"
#include "compress/bzip2/bzip2_encoder.h"
#include "core/log/log_base.h"

using namespace tolvane;

namespace {

uint8_t* bytesOf(std::string& text) { return reinterpret_cast<uint8_t*>(text.data()); }

// Few letters, repeated stretches and runs of every length.
std::string sample(size_t size, uint32_t letters, uint32_t longestRun, std::mt19937& random) {
  // Letters are the byte values from 0 to letters - 1. Both letters and longestRun must be at
  // least 1, as they are divisors. The last run may go beyond the size and is cut off.
  std::string text;
  while (text.size() < size) {
    if (!text.empty() && random() % 8 == 0) text += text.substr(random() % text.size(), random() % 40);
    text.append(1 + random() % longestRun, char(random() % letters));
  }
  text.resize(size);
  return text;
}

std::string encode(std::string text, size_t pieceSize) {
  Bzip2Encoder encoder(1);
  std::string coded;
  const auto collect = [&] {
    const auto output = encoder.takeOutput();
    coded.append(output.begin(), output.end());
  };
  // The encoder may take less than it is offered, so the position moves by what it returns. Output
  // is collected after each step, and once more after finish, which writes the rest.
  for (size_t at = 0; at < text.size(); collect())
    at += encoder.take(bytesOf(text) + at, std::min(pieceSize, text.size() - at));
  encoder.finish();
  collect();
  return coded;
}

// The bytes, and the status if it is a fault.
std::string decode(std::string coded, size_t pieceSize = SIZE_MAX, size_t roomSize = 5000) {
  const auto decoder = std::make_unique<Bzip2Decoder>(true);
  std::string text, space(roomSize, 0);
  Bzip2Decoder::Status status = Bzip2Decoder::kNeedsInput;
  for (size_t at = 0;
       status == Bzip2Decoder::kNeedsRoom || (status == Bzip2Decoder::kNeedsInput && at < coded.size());) {
    // New input is set only when the decoder asks for it. When it lacks room, it still has input
    // left, and the loop goes on even if coded is used up.
    if (status == Bzip2Decoder::kNeedsInput) {
      const size_t n = std::min(pieceSize, coded.size() - at);
      decoder->setInput(bytesOf(coded) + at, n);
      at += n;
    }
    // The decoder moves the start of this span past what it wrote, so the difference in size is
    // the length of the new text.
    std::span<uint8_t> room(bytesOf(space), roomSize);
    status = decoder->decode(room);
    text.append(space, 0, roomSize - room.size());
  }
  return text + (status < 0 ? "<" + std::to_string(status) + ">" : decoder->isAtEndOfStream() ? "" : "<cut>");
}

}  // namespace

// The transform is the last column of the sorted rotations. For "ab" these are "ab" and "ba",
// which gives "ba" and row 0.
TEST(BlockSort, AgreesWithSortingTheRotations) {
  std::mt19937 random(1);
  BlockSorter sorter;
  BlockUnsorter unsorter;
  for (int round = 0; round < 3000; round++) {
    const std::string unit = sample(1 + random() % (round % 300 ? 60 : 9000), 1 + random() % 4, 2, random);
    std::string block = unit;
    // Two rounds of three repeat the unit, so several rotations are equal. Any of their rows is
    // right, which is why the test compares the rotation at the row and not the row's number.
    for (int copies = round % 3; copies; copies--) block += unit;
    const uint32_t n = block.size();
    const std::string twice = block + block;
    std::vector<std::string_view> rotations;
    // The views point into twice, where each rotation is a plain stretch of n bytes; it must
    // outlive them.
    for (uint32_t i = 0; i < n; i++) rotations.push_back(std::string_view(twice).substr(i, n));
    std::sort(rotations.begin(), rotations.end());

    std::string transform = block;
    const uint32_t row = sorter.sortBlock(bytesOf(transform), n);
    ASSERT_EQ(rotations[row], block);
    uint32_t counts[256] = {};
    for (uint32_t i = 0; i < n; i++) {
      ASSERT_EQ(transform[i], rotations[i].back()) << round;
      counts[uint8_t(transform[i])]++;
    }
    unsorter.unsortBlock(bytesOf(transform), n, row, counts);
    ASSERT_EQ(transform, block);
  }
}

TEST(Bzip2, PiecesOfAnySizeGiveTheSameBytes) {
  std::mt19937 random(2);
  // Runs of up to 700 bytes are longer than the 255 that one bzip2 run can count, so they have to
  // be split.
  for (const auto& [size, longestRun] :
       {std::pair{0, 1}, {1, 1}, {99982, 1}, {250000, 3}, {330000, 6}, {700000, 700}}) {
    const std::string text = sample(size, 200, longestRun, random), coded = encode(text, SIZE_MAX);
    for (const size_t pieceSize : {1, 7, 4096}) {
      EXPECT_TRUE(encode(text, pieceSize) == coded) << size << " in pieces of " << pieceSize;
      EXPECT_TRUE(decode(coded, pieceSize, pieceSize) == text) << size << " in pieces of " << pieceSize;
    }
  }
}

TEST(Bzip2, SaysWhatIsWrongWithAStream) {
  const std::string good = encode("abc", 9);
  const auto with = [&](size_t at, char byte) { return std::string(good).replace(at, 1, 1, byte); };
  // Bytes behind a whole stream are ignored unless they begin like another one: "BZh0" does not,
  // "BZh9" does and is then held to the format. The altered bytes 0 to 8 fail before there is any
  // text. The one at 10 belongs to the block's checksum, which is compared only after "abc" has
  // been handed out.
  const std::pair<std::string, const char*> cases[] = {
      {good + good, "abcabc"},
      {good + "junk", "abc"},
      {good + "BZh0 is no stream", "abc"},
      {good + "BZh9 is a damaged one", "abc<-15>"},
      {good + "BZh91AY", "abc<cut>"},
      {good.substr(0, 20), "<cut>"},
      {good.substr(0, good.size() - 1), "abc<cut>"},
      {with(0, 'b'), "<-50>"},
      {with(2, '0'), "<-52>"},
      {with(3, '0'), "<-53>"},
      {with(4, 0), "<-15>"},
      {with(7, 0), "<-18>"},
      {with(8, 0), "<-20>"},
      {with(10, 0), "abc<-10>"},
      {with(good.size() - 2, 0), "abc<-11>"},
      {with(14, 0x7F), "<-23>"},
      {with(16, 0x7F), "<-32>"},
  };
  for (const auto& [coded, expected] : cases) EXPECT_EQ(decode(coded), expected);
}

TEST(Bzip2, TheSizedFormTrustsNoLength) {
  DataBuffer plain, sized, back;
  ASSERT_TRUE(TolvaneBzip2::compressWithHeader(plain, sized));
  EXPECT_EQ(sized.view(), std::string_view("\xE1\xA7\x94\xB3\0\0\0\0", 8));

  plain.appendCharN('x', 100);
  ASSERT_TRUE(TolvaneBzip2::compressWithHeader(plain, sized));
  // The data has 100 bytes. A claim of 80 still passes and one of 79 does not, while a claim that
  // is far too large does no harm.
  for (const auto& [claimed, accepted] : {std::pair{100u, true}, {80u, true}, {79u, false}, {UINT32_MAX, true}}) {
    memcpy(sized.getData() + 4, &claimed, 4);
    EXPECT_EQ(TolvaneBzip2::decompressWithHeader(sized, back) && back.equals(plain), accepted) << claimed;
    // Even a claim of 4 GiB must not make the buffer reserve that much.
    EXPECT_LT(back.getCapacity(), 1 << 20);
  }
  sized.shorten(1);
  EXPECT_FALSE(TolvaneBzip2::decompressWithHeader(sized, back));
  EXPECT_FALSE(TolvaneBzip2::decompressWithHeader(plain, back));
}

TEST(Bzip2, StepsNeedABeginning) {
  LogNull log;
  TolvaneBzip2 bzip2;
  DataBuffer none, some, out;
  some.appendStr("some");
  EXPECT_FALSE(bzip2.moreCompressDb(some, out, log, nullptr));
  EXPECT_FALSE(bzip2.endDecompress(log));
  // Beginning with no data writes nothing; even the stream's header comes only with the end.
  EXPECT_TRUE(bzip2.beginCompressDb(none, out, log, nullptr) && out.isEmpty());
  EXPECT_TRUE(bzip2.endCompressDb(out, log, nullptr));
  EXPECT_EQ(out.view(), std::string_view("BZh3\x17\x72\x45\x38\x50\x90\0\0\0\0", 14));
  EXPECT_FALSE(bzip2.endCompressDb(out, log, nullptr));
}
