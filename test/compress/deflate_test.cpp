/*
 * Checks the deflate encoder and decoder against each other, against zlib and against streams
 * written bit by bit. The same data is packed by the one-call form and by a ZeeStream that gets
 * pieces, and inflated turns a stream into one string that also tells how decoding ended, so a
 * test compares text and outcome at once. Long texts are mostly compared inside EXPECT_TRUE, which
 * keeps them out of the failure messages.
 */
#include "compress/deflate.h"

#include <dlfcn.h>
#include <gtest/gtest.h>

#include <cmath>

#include "compress/kinds.h"
#include "compress/samples.h"
#include "core/bytes/cpu.h"
#include "core/log/log_base.h"
#include "io/data_source.h"
#include "io/output.h"

namespace tolvane {
namespace {

using samples::Bytes;
using namespace std::string_literals;

std::string deflated(std::string_view data, int level = 6, bool zlib = false) {
  LogNull log;
  DataBuffer out;
  EXPECT_TRUE(TolvaneDeflate::deflateDb(zlib, Bytes(data), out, level, nullptr, log));
  return std::string(out.view());
}

// The same through a stream that gets pieces, and so has to copy them.
std::string deflatedInPieces(std::string_view data, int level, size_t size) {
  ZeeStream stream;
  DataBuffer out;
  EXPECT_TRUE(stream.begin(level));
  for (size_t at = 0; at < data.size(); at += size)
    EXPECT_TRUE(stream.more(reinterpret_cast<const uint8_t*>(data.data()) + at, std::min(size, data.size() - at), out));
  EXPECT_TRUE(stream.end(out));
  return std::string(out.view());
}

// What was decoded, then "|cut", or the first value that an error logs.
std::string inflated(std::string_view packed, bool zlib = false, bool deflate64 = false) {
  // Only the first logged value is kept, since later ones may merely follow from it. A distance
  // that reaches too far back after one "a" thus gives "a|distance=2".
  struct : LogBase {
    bool LogData(const char* tag, const char* value) override {
      if (first.empty()) first = "|"s + tag + "=" + value;
      return true;
    }
    std::string first;
  } log;
  DataBuffer out;
  InflateReport report;
  const bool ok = TolvaneDeflate::inflateDbPM(zlib, Bytes(packed), out, deflate64, nullptr, log, &report);
  // A stream that stops early is no failure for the decoder; only the report tells that its end is
  // missing.
  return std::string(out.view()) + (!ok ? log.first : report.finished ? "" : "|cut");
}

// A stream written by hand: fields as they are sent, first bit first.
std::string bits(std::string_view text) {
  std::string bytes;
  size_t n = 0;
  for (const char c : text) {
    if (c == ' ') continue;
    if (n % 8 == 0) bytes += '\0';
    // Each byte is filled from its lowest bit: "110 1001" sets bits 0, 1, 3 and 6, which makes
    // 0x4B. Huffman codes are therefore written as they read, but numbers with their lowest bit
    // first.
    bytes.back() = char(bytes.back() | (c - '0') << n++ % 8);
  }
  return bytes;
}

TEST(Deflate, RoundTripsAtEveryLevelWithTheSameBytesOnEveryProcessor) {
  const std::string noise = samples::mixed(70000, 256, 0), text = samples::mixed(400000, 20, 30);
  const std::string records = samples::Maker(100000).records(), pixels = samples::mixed(50000, 2, 90);
  const std::string cases[] = {"",
                               "a",
                               "abcabcabc",
                               std::string(700000, 0),
                               samples::skewed(100000),
                               noise,
                               text,
                               text + noise + samples::mixed(300000, 256, 5) + text,
                               records + std::string(700000, 0) + records,
                               pixels + text + pixels + pixels + noise + pixels,
                               std::string(400000, 0) + samples::mixed(500000, 256, 0) + noise + records};
  for (const std::string& data : cases) {
    for (int level = 0; level <= 9; level++) {
      const std::string packed = deflated(data, level, true);
      EXPECT_TRUE(inflated(packed, true) == data) << data.size() << " bytes, level " << level;
      // Without the two header bytes and the four of the checksum, the zlib form must be the raw
      // stream that the pieces gave.
      EXPECT_TRUE(packed.substr(2, packed.size() - 6) == deflatedInPieces(data, level, 100001))
          << data.size() << " bytes, level " << level;
      // Data that cannot be packed may grow only a little. Of the 11 bytes, 6 are the zlib wrapper
      // and 5 the header of one stored block; the 70000 bytes of noise may take 70025.
      EXPECT_LE(packed.size(), data.size() + data.size() / 5000 + 11);
      if (level != 6 && level != 9) continue;
      // The mask holds until the end of the loop's body. As packed was made before it, the
      // comparison below is between the code paths with and without the processor's extras.
      CpuMask portable(0);
      EXPECT_TRUE(deflated(data, level, true) == packed);
      EXPECT_TRUE(inflated(packed, true) == data);
    }
  }
}

TEST(Deflate, RoundTripsAtTheBordersOfItsBuffers) {
  const std::string data = samples::mixed(600000, 256, 20);
  // Seven sizes are tried around each border, from three below to three above; for 0 it is the
  // sizes up to 699.
  for (const size_t border : {0, 8192, 65535, 327680, 589824})
    for (size_t size = border ? border - 3 : 0; size < (border ? border + 4 : 700); size++)
      for (const int level : {0, 4})
        ASSERT_TRUE(inflated(deflated(data.substr(0, size), level)) == data.substr(0, size)) << size;
}

TEST(Deflate, KnownBytes) {
  // A last block with fixed codes and nothing but its end: the bits 1, 10 and seven zeros fill ten
  // bits of the two bytes.
  EXPECT_EQ(deflated(""), "\3\0"s);
  EXPECT_EQ(deflated("", 6, true), "\x78\x9C\3\0\0\0\0\1"s);
  // A stored block: the mark of the last block, the length 5 in two bytes, and its complement
  // 0xFFFA.
  EXPECT_EQ(deflated("aaaaa", 0), "\1\5\0\xFA\xFF"s + "aaaaa");
  const std::string text = samples::mixed(5000, 9, 30);
  // Levels outside 0 to 9 count as level 6.
  EXPECT_EQ(deflated(text, -1), deflated(text, 6));
  EXPECT_EQ(deflated(text, 10), deflated(text, 6));
}

// Tables of numbers and a picture: what repeats there is short and at fixed distances, or long but seldom the nearest.
std::vector<std::pair<const char*, std::string>> numbersAndPixels() {
  constexpr uint32_t kSize = 300000;
  // Appends the bytes of each number as they lie in memory, so the type that the function returns
  // decides the distance of the repeats.
  const auto table = [&](auto numberAt) {
    std::string data;
    for (uint32_t i = 0; data.size() < kSize; i++) {
      const auto number = numberAt(i);
      data.append(reinterpret_cast<const char*>(&number), sizeof number);
    }
    return data;
  };
  // The second term runs through 0, 3, 2, 1, so the numbers are 0, 6, 8, 10, 12, 18: steps that
  // come again after four numbers.
  return {{"integers", table([](uint32_t i) { return i * 3 + i * 7919 % 4; })},
          {"row numbers", table([](uint32_t i) { return i; })},
          {"short integers", table([](uint32_t i) { return uint16_t(i * 3); })},
          {"whole doubles", table([](uint32_t i) { return double(i); })},
          {"rounded doubles", table([](uint32_t i) { return std::round(1000 * std::sin(i / 50.)) / 1000; })},
          {"sixteen values", samples::mixed(kSize, 16, 0)},
          {"two colours",
           table([](uint32_t i) { return uint8_t(int(std::hypot(i % 632 - 316., i / 632 - 240.)) / 10 % 2); })},
          {"dots", table([random = std::mt19937(4)](uint32_t) mutable { return uint8_t(random() % 50 ? 0 : 255); })},
          {"rings", table([](uint32_t i) {
             // Four bytes make a point, in rows of 300. The fourth is constantly 255, and the
             // others grow with the distance from the centre at different rates.
             const uint32_t point = i / 4, distance = uint32_t(std::hypot(point % 300 - 150., point / 300 - 120.));
             return uint8_t(i % 4 == 3 ? 255 : distance * (1 + i % 4) / 2);
           })},
          {"chessboard", table([](uint32_t i) {
             // Three bytes make a point, in rows of 500, and the squares are 25 points wide. Dark
             // points are 10, 105, 200 and light ones 240 throughout.
             const uint32_t x = i / 3 % 500, y = i / 1500;
             return (x / 25 + y / 25) % 2 ? uint8_t(10 + i % 3 * 95) : uint8_t(240);
           })},
          {"lettering", table([random = std::mt19937(4), left = 0u, shade = 0u](uint32_t i) mutable {
             // A coloured stretch begins at about one white point in 16 and lasts for at most 7
             // points, counted down in left.
             if (i % 7 == 0) {  // points of many shades on much white
               left = left ? left - 1 : random() % 16 ? 0 : random() % 8;
               // Multiples of 7 give each of the 300 shades its own seven inputs for the hash
               // below, so a shade that comes again has the same seven bytes.
               shade = random() % 300 * 7;
             }
             return uint8_t(left ? (shade + i % 7) * 2654435761 >> 24 : 255);
           })}};
}

TEST(Deflate, AHigherLevelIsNeverLargerNorMuchLargerThanThatOfZlib) {
  // The library is loaded at run time, so the test program need not be linked with it. Where it is
  // missing, the test fails here.
  void* const zlib = dlopen("libz.so.1", RTLD_NOW);
  ASSERT_TRUE(zlib) << dlerror();
  const auto compress =
      reinterpret_cast<int (*)(uint8_t*, size_t*, const uint8_t*, size_t, int)>(dlsym(zlib, "compress2"));
  std::vector<uint8_t> room(400000);
  // The divisor sets how much a level may exceed the one below it: with 500, after 60000 bytes the
  // next level may take 60120. The first level is held only against zlib, as lower begins with the
  // whole room.
  const auto check = [&](const char* name, const std::string& data, size_t chance) {
    size_t lower = room.size();  // a few bytes more are chance
    for (int level = 1; level <= 9; level++) {
      const std::string packed = deflated(data, level, true);
      // compress2 reads the room from this variable and writes the packed size into it, so it must
      // be set anew for each level.
      size_t theirs = room.size();
      ASSERT_EQ(compress(room.data(), &theirs, reinterpret_cast<const uint8_t*>(data.data()), data.size(), level), 0);
      EXPECT_LE(packed.size(), lower + lower / chance) << name << " at level " << level;
      EXPECT_LE(packed.size(), theirs * 1.01) << name << " at level " << level;
      EXPECT_TRUE(inflated(packed, true) == data) << name << " at level " << level;
      lower = packed.size();
    }
  };
  for (const auto& [name, make] : samples::kKinds) check(name, (samples::Maker(150000).*make)(), 500);
  for (const auto& [name, data] : numbersAndPixels()) check(name, data, 200);
  dlclose(zlib);
}

TEST(Deflate, FindsNoiseThatComesAgain) {  // although little is searched there
  const std::string noise = samples::mixed(30000, 256, 0);
  for (int level = 1; level <= 9; level++) {
    const std::string packed = deflated(noise + noise, level);
    // The second copy lies 30000 bytes back, just within Deflate's window. Both together may take
    // 33000 bytes, so nearly all of it must become references.
    EXPECT_LT(packed.size(), noise.size() * 1.1) << level;
    EXPECT_TRUE(inflated(packed) == noise + noise) << level;
  }
}

TEST(Deflate, PiecesOfAnySizeGiveTheSameBothWays) {
  const std::string data = samples::mixed(400000, 40, 30) + samples::mixed(70000, 256, 0), packed = deflated(data);
  LogNull log;
  TolvaneDeflate stream;
  for (const size_t piece : {1, 7, 33, 5000, 1000000}) {
    DataBuffer out, back;
    // One object serves all the rounds, so a beginning has to clear what the round before left
    // behind. No level is given, and the bytes must equal those of level 6.
    ASSERT_TRUE(stream.beginDeflate(nullptr, 0, out, log, nullptr));
    for (size_t at = 0; at < data.size(); at += piece)
      ASSERT_TRUE(stream.moreDeflateDb(Bytes(data.substr(at, piece)), out, log, nullptr));
    ASSERT_TRUE(stream.endDeflate(out, log, nullptr));
    EXPECT_TRUE(out.view() == packed);
    // The end closes the stream: more data needs a new beginning.
    EXPECT_FALSE(stream.moreDeflateDb(Bytes("x"), out, log, nullptr));

    // Bytes behind the stream must not make a call fail, even where, with pieces of one byte, they
    // arrive in calls of their own.
    const std::string wrapped = deflated(data, 6, true) + "behind";
    ASSERT_TRUE(stream.beginInflate(true, nullptr, 0, back, log, nullptr));
    EXPECT_FALSE(stream.inflatedCompletely(log));
    OutputDataBuffer sink(back);
    for (size_t at = 0; at < wrapped.size(); at += piece)
      ASSERT_TRUE(stream.moreInflate(reinterpret_cast<const uint8_t*>(wrapped.data()) + at,
                                     std::min(piece, wrapped.size() - at), sink, log, nullptr));
    EXPECT_TRUE(stream.endInflate() && stream.inflatedCompletely(log));
    EXPECT_TRUE(back.view() == data);
  }
}

TEST(Deflate, FlushedPiecesStandAlone) {
  LogNull log;
  TolvaneDeflate stream;
  DataBuffer all;
  std::string whole;
  ASSERT_TRUE(stream.beginZlibDeflate(all, log));
  const std::string text = samples::mixed(1000, 9, 30);
  for (const std::string& piece : {"short"s, text, text, samples::mixed(400000, 9, 30)}) {
    DataBuffer out;
    ASSERT_TRUE(stream.moreDeflateFlushed(Bytes(piece), false, out, log, nullptr));
    // A flush ends with an empty stored block, whose length 0 and complement are these four bytes.
    // It brings the output to a whole byte, so pieces can simply be joined.
    EXPECT_TRUE(out.view().ends_with("\0\0\xFF\xFF"s));
    EXPECT_EQ(out.getSize() < piece.size(), piece != "short");
    // Each piece decodes without those before it, even the second text, which equals the first. It
    // is "cut" because no piece holds the last block.
    EXPECT_TRUE(inflated(out.view()) == piece + "|cut");
    all.appendDb(out);
    whole += piece;
  }
  // The last block comes first, then the checksum, which in the zlib format stands behind all the
  // deflate data.
  ASSERT_TRUE(stream.endDeflate(all, log, nullptr) && stream.writeAdlerTrailer(all, log));
  EXPECT_TRUE(inflated(all.view(), true) == whole);
}

TEST(Deflate, PiecesOfOneStreamDecodeAtOnceAndReferToThoseBefore) {
  const std::string text = samples::mixed(400, 200, 0), noise = samples::mixed(250000, 256, 0);
  ZeeStream stream;
  InflateState inflater;
  ASSERT_TRUE(stream.begin(3) && inflater.begin({}));
  LogNull log;
  _qxIoParams io;
  for (int i = 0; i < 4000; i++) {
    // Noise pushes the text out of the window and a stored piece interrupts the packed ones; later
    // pieces must still find the right history on both sides.
    const bool isNoise = i % 1000 == 500, isStored = i % 1000 == 300;
    const std::string piece = isNoise ? noise : text.substr(size_t(i) % 200) + std::to_string(i);
    DataBuffer packed, unpacked;
    ASSERT_TRUE(stream.addPiece(reinterpret_cast<const uint8_t*>(piece.data()), piece.size(), isStored, packed));
    OutputDataBuffer sink(unpacked);
    size_t leftOver;
    // The same inflater takes each piece, and its whole text must come out before the next one is
    // given.
    ASSERT_TRUE(inflater.inflateBlock(packed.getData(), packed.getSize(), leftOver, sink, io, log));
    ASSERT_EQ(unpacked.view(), piece) << i;
    // By then the text has been sent many times since the last interruption. At least 200 letters
    // fit into 40 bytes only by referring to earlier pieces.
    EXPECT_TRUE(i % 100 != 90 || packed.getSize() < 40) << i;
  }
}

TEST(Inflate, LeavesTheSourceBehindTheStream) {
  LogNull log;
  for (const size_t size : {0, 1, 100, 4091, 4092, 9000, 500000}) {
    for (const int level : {0, 6}) {
      const std::string data = samples::mixed(size, 200, 5), packed = deflated(data, level),
                        file = packed + std::string(99, 'x');
      MemoryDataSource source;
      source.initializeMemSource(file.data(), file.size());
      DataBuffer out;
      OutputDataBuffer sink(out);
      InflateReport report;
      ASSERT_TRUE(TolvaneDeflate::inflateFromSourcePM(false, source, sink, false, nullptr, log, &report));
      EXPECT_TRUE(out.view() == data);
      // A decoder reads ahead, so it has to give back what it did not use: the 99 bytes behind the
      // stream must still be there for the next reader.
      EXPECT_EQ(source.remainingSize(), 99u);
      EXPECT_EQ(report.bytesIn, packed.size());
      EXPECT_EQ(report.crc, ZipCRC::getCRC(out.getData(), size));
    }
  }
}

TEST(Inflate, OddAndDamagedStreams) {
  // 110 is the mark of the last block and the type for fixed codes, three is a match of length 3
  // that still needs a distance, and end is the symbol that closes the block.
  const std::string a = "110 10010001 ", three = "0000001 ",
                    end = " 0000000";  // a last, fixed block that begins with "a"
  const std::string dynamic = "101 00000 00000 0000 ";
  // The same code may mean different things in the two formats. 11000101 is a match of 258 bytes
  // in Deflate, so 259 with the "a" before it; in Deflate64 it has 16 more bits and reaches 65538.
  // With "a" and a match of 3 from the farthest distance, 65536, this makes 65542. The stored case
  // fails because the length 1 needs the complement 0xFFFE.
  const struct {
    std::string stream, result;
    bool deflate64 = false;
  } cases[] = {
      {a + three + "00000" + end, "aaaa"},
      {a + "11000110" + end, "a"},  // a reserved symbol
      {a + three + "00001" + end, "a|distance=2"},
      {a + three + "11110 00000000000000" + end, "a|decodeErrNum=5"},
      {a + three + "11110 00000000000000" + end, "a|distance=32769", true},
      {a + "11000101 00000" + end, std::string(259, 'a')},
      {a + "11000101 1111111111111111 00000 " + three + "11111 11111111111111" + end, std::string(65542, 'a'), true},
      {"111", "|decodeErrNum=9"},
      {"100 00000 1000000000000000 1111111111111111", "|decodeErrNum=7"},
      {dynamic + "100 100 100 000", "|decodeErrNum=10"},
      {dynamic + "000 000 000 100 1", "|decodeErrNum=2"},
      {dynamic + "000 000 100 000 0 1111111 0 1111111 0", "|decodeErrNum=3"},  // zeros beyond the count: no code at all
  };
  for (const auto& [stream, result, deflate64] : cases)
    for (const size_t padding : {0, 100})  // with plenty of input the fast loop meets them
      EXPECT_TRUE(inflated(bits(stream) + std::string(padding, 0), false, deflate64) == result) << stream;

  // The two header bytes, read as a number, must be a multiple of 31, and 0x789D is not. The next
  // two are, but 0x78BB asks for a preset dictionary and 0x8898 for a window above 32768.
  EXPECT_EQ(inflated("\x78\x9D", true), "|zlib_header=0x789d");
  EXPECT_EQ(inflated("\x78\xBB", true), "|zlib_header=0x78bb");
  EXPECT_EQ(inflated("\x88\x98", true), "|zlib_header=0x8898");
  std::string altered = deflated("abc", 6, true);
  altered.back()++;
  // The text is handed out before its checksum can be compared, so it is there in spite of the
  // error.
  EXPECT_EQ(inflated(altered, true), "abc|computedAdler=0x24d0127");
}

TEST(Inflate, ACutStreamGivesItsBeginning) {
  const std::string data = samples::mixed(20000, 30, 30), packed = deflated(data);
  for (size_t size = 0; size < packed.size(); size++) {
    const std::string result = inflated(packed.substr(0, size));
    // The mark has four characters; what stands before it must be the beginning of the data,
    // wherever the cut falls.
    ASSERT_TRUE(result == data.substr(0, result.size() - 4) + "|cut") << size;
  }
}

TEST(Deflate, AnAbortFailsBothWays) {
  const std::string packed = deflated("abc");
  LogNull log;
  // packed was made with a log of its own, so the abort meets only the two calls below.
  log.m_abortCurrent = true;
  DataBuffer out;
  EXPECT_FALSE(TolvaneDeflate::deflateDb(false, Bytes("abc"), out, 6, nullptr, log));
  EXPECT_FALSE(TolvaneDeflate::inflateDbPM(false, Bytes(packed), out, false, nullptr, log));
}

}  // namespace
}  // namespace tolvane
