// The methods that only Zip uses, beside xz, 7zz and unzip.
#include <gtest/gtest.h>

#include <map>

#include "compress/lzma.h"
#include "compress/ppmd.h"
#include "compress/samples.h"
#include "compress/zip_legacy.h"
#include "core/bytes/byte_order.h"
#include "core/log/log_base.h"
#include "io/temp_dir.h"

using namespace tolvane;

namespace {

// Runs the command in a temporary directory where the input is the file "in", and returns the file
// "out". A nonzero exit status fails the test, but the function still reads "out".
std::string runOn(const std::string& input, const std::string& command) {
  const TempDir dir;
  dir.write("in", input);
  EXPECT_EQ(system(("cd " + dir.path + " && (" + command + ") >/dev/null").c_str()), 0) << command;
  return dir.read("out");
}

// The output, and behind it a mark if the codec failed.
template <class Codec>
std::string through(std::string_view input, Codec codec) {
  MemoryDataSource source;
  source.initializeMemSource(input.data(), input.size());
  DataBuffer out;
  OutputDataBuffer sink(out);
  _qxIoParams io;
  LogNull log;
  const bool ok = codec(source, sink, io, log);
  return std::string(out.view()) + (ok ? "" : "<failed>");
}

std::string lzmaEncode(std::string_view plain) { return through(plain, lzmaEncodeSource); }

std::string lzmaDecode(std::string_view coded, bool hasSizeField, uint64_t size = 0) {
  return through(coded, [&](auto& in, auto& out, auto& io, auto& log) {
    return lzmaDecodeSource(out, in, hasSizeField, size, io, log);
  });
}

std::string ppmd(decltype(PpmdI1Platform::encodeSource) code, std::string_view input, int restoration, int order,
                 int megabytes) {
  return through(input, [&](auto& in, auto& out, auto&, auto& log) {
    return code(restoration, order, megabytes, in, out, nullptr, log);
  });
}

const std::string kSamples[] = {
    "a", samples::mixed(70, 3, 20), samples::mixed(300000, 26, 5), samples::skewed(100000),
    samples::mixed(120000, 256, 0) + std::string(100000, 0) + samples::mixed(100000, 90, 2)};

// Packs values with their lowest bit first, filling each byte from its lowest bit: put(5, 3) and
// then put(1, 1) give the byte 0x0D.
struct BitWriter {
  void put(uint32_t value, uint32_t count) {
    for (uint32_t i = 0; i < count; i++, bits++) {
      if (bits % 8 == 0) bytes += '\0';
      bytes.back() |= char((value >> i & 1) << bits % 8);
    }
  }
  std::string bytes;
  size_t bits = 0;
};

// Nobody writes the old methods any more: the tests do, and unzip has to agree that the entry holds the plain bytes.
void expectUnzipReads(const std::string& coded, const std::string& plain, uint16_t method, uint16_t flags) {
  DataBuffer fields, zip;
  for (const uint16_t value : {uint16_t(10), flags, method, uint16_t(0), uint16_t(0x21)}) fields.appendUint16_le(value);
  fields.appendUint32_le(ZipCRC::getCRC(reinterpret_cast<const uint8_t*>(plain.data()), plain.size()));
  // The last value writes two 16-bit fields at once, a name length of 1 and an extra length of 0.
  for (const size_t value : {coded.size(), plain.size(), size_t(1)}) fields.appendUint32_le(value);
  zip.append("PK\3\4" + std::string(fields.view()) + "x" + coded);
  const uint32_t directory = zip.getSize();
  // The 14 zero bytes include the offset of the local header, which is right because that header
  // starts the file.
  zip.append(std::string("PK\1\2\12\0", 6) + std::string(fields.view()) + std::string(14, 0) + "x");
  // Octal 57 is 47, the size of the directory: 46 fixed bytes and the name x.
  zip.append(std::string("PK\5\6\0\0\0\0\1\0\1\0\57\0\0\0", 16));
  zip.appendUint32_le(directory);
  zip.appendUint16_le(0);
  EXPECT_TRUE(runOn(std::string(zip.view()), "unzip -p in >out") == plain);
}

std::span<const uint8_t> spanOf(const std::string& bytes) {
  return {reinterpret_cast<const uint8_t*>(bytes.data()), bytes.size()};
}

}  // namespace

TEST(Lzma, XzReadsOursAndWeReadItsWithAnyProperties) {
  for (const std::string& plain : kSamples) {
    const std::string ours = lzmaEncode(plain);
    const uint64_t size = plain.size();
    EXPECT_TRUE(lzmaDecode(ours, false, size) == plain);
    // Our stream has no size field, so the eight bytes are inserted behind the five property
    // bytes, as an .lzma file has them.
    EXPECT_TRUE(runOn(std::string(ours).insert(5, reinterpret_cast<const char*>(&size), 8), "xz -dFlzma <in >out") ==
                plain);
    for (const std::string options :
         {"preset=5", "preset=0,dict=4KiB,lc=0,lp=4,pb=4", "preset=1,dict=96KiB,lc=4,pb=0"}) {
      const std::string theirs = runOn(plain, "xz -Flzma --lzma1=" + options + " <in >out");
      EXPECT_TRUE(lzmaDecode(theirs, true) == plain) << options;
      EXPECT_LE(ours.size(), theirs.size() * 1.03) << options;
    }
  }
}

TEST(Lzma, TheWindowSlides) {
  const std::string stretch = samples::mixed(150000, 256, 1);
  std::string plain;
  while (plain.size() < 34 << 20)
    plain += stretch.substr(plain.size() % 1000) + std::string(3 << 20, char(plain.size()));
  const std::string coded = lzmaEncode(plain + stretch);
  // The stretch hardly compresses, so its dozen copies fit under this limit only if the later ones
  // are coded as matches that reach back past the filler.
  EXPECT_LT(coded.size(), stretch.size());
  EXPECT_TRUE(lzmaDecode(coded, false, plain.size() + stretch.size()) == plain + stretch);
}

TEST(Lzma, EndsAndFaults) {
  // Five property bytes, with a 16 MiB dictionary in little-endian order, and the five bytes that
  // the range coder writes when there was no symbol.
  const std::string empty("\x5D\0\0\0\1\0\0\0\0\0", 10), coded = lzmaEncode("abcabcabcabc");
  EXPECT_EQ(lzmaEncode(""), empty);
  EXPECT_EQ(lzmaDecode(empty, false, 0), "");
  EXPECT_EQ(lzmaDecode(empty.substr(0, 5), false, 0), "<failed>");
  EXPECT_EQ(lzmaDecode("\xE1" + coded.substr(1), false, 12), "<failed>");
  EXPECT_EQ(lzmaDecode(std::string(coded).replace(1, 4, 4, '\xFF'), false, 12), "abcabcabcabc");  // claims 4 GB
  EXPECT_EQ(lzmaDecode(coded, false, 8), "abcabcab<failed>");
  EXPECT_TRUE(lzmaDecode(coded, false, kLzmaUnknownSize).ends_with("<failed>"));
  EXPECT_TRUE(lzmaDecode(coded.substr(0, coded.size() - 2), false, 12).ends_with("<failed>"));
}

TEST(Ppmd, WritesTheBytesThat7zzWrites) {
  for (const std::string& plain : {kSamples[2], kSamples[3], kSamples[4]}) {
    for (const std::string options :
         {"-mo8 -mmem=16m -mx5", "-mo2 -mmem=1m -mx5", "-mo6 -mmem=1m -mx9", "-mo16 -mmem=2m -mx9"}) {
      const std::string zip = runOn(plain, "7zz a -tzip -mm=PPMd " + options + " x.zip in && mv x.zip out");
      const auto field = [&](size_t at) { return readUint16(true, &zip[at]); };
      const size_t start = 30 + field(26) + field(28);
      const std::string theirs = zip.substr(start + 2, readUint32(true, &zip[18]) - 2);
      // The word in front of the data holds order - 1 in 4 bits, megabytes - 1 in 8 and the
      // restoration method in 4. For 0x00F7 that is order 8, 16 MB and method 0.
      const int order = field(start) % 16 + 1, megabytes = field(start) / 16 % 256 + 1,
                restoration = field(start) >> 12;
      EXPECT_TRUE(ppmd(PpmdI1Platform::encodeSource, plain, restoration, order, megabytes) == theirs) << options;
      EXPECT_TRUE(ppmd(PpmdI1Platform::decodeSource, theirs, restoration, order, megabytes) == plain) << options;
    }
  }
}

TEST(Ppmd, FrozenModelsAndFaults) {
  for (const std::string& plain : {std::string(), kSamples[2], kSamples[4]}) {
    for (const auto& [restoration, order] : {std::pair{2, 4}, {2, 16}, {3, 8}}) {
      const std::string coded = ppmd(PpmdI1Platform::encodeSource, plain, restoration, order, 1);
      EXPECT_TRUE(ppmd(PpmdI1Platform::decodeSource, coded, restoration, order, 1) == plain)
          << restoration << " " << order;
      // The decoder is told no plain size, so half a stream has to show as a failure and not as a
      // shorter text.
      EXPECT_TRUE(ppmd(PpmdI1Platform::decodeSource, coded.substr(0, coded.size() / 2), restoration, order, 1)
                      .ends_with("<failed>"));
    }
  }
  EXPECT_EQ(ppmd(PpmdI1Platform::decodeSource, "abcdefg", 0, 1, 1), "<failed>");
}

TEST(Unshrink, WidensAndThinsOutItsTable) {
  // The run of one letter makes the coder use codes it has only just defined: after x it emits 257
  // for xx, before a decoder could have completed that entry.
  const std::string plain = std::string(50, 'x') + samples::mixed(300000, 12, 3);
  BitWriter coded;
  std::map<std::pair<uint32_t, char>, uint32_t> codes;
  std::vector<uint32_t> free;
  // Pushed from high to low, so that back() is the lowest free code; 256 stays out because it
  // introduces the control codes.
  for (uint32_t code = 8191; code > 256; code--) free.push_back(code);
  uint32_t width = 9, prefix = uint8_t(plain[0]);
  const auto put = [&](uint32_t code) {
    // Code 512 does not fit 9 bits, so 256 and 1 go out in 9 bits each, and 512 itself in 10.
    for (; code >> width; width++) coded.put(256, width), coded.put(1, width);
    coded.put(code, width);
  };
  for (const char c : plain.substr(1)) {
    if (const auto found = codes.find({prefix, c}); found != codes.end()) {
      prefix = found->second;
      continue;
    }
    put(prefix);
    if (free.size() < 100) {
      // The thinning is announced after prefix and before the new entry, because a decoder
      // completes that entry only when it reads the next code.
      put(256), put(2);
      std::vector<bool> isParent(8192);
      for (const auto& entry : codes) isParent[entry.first.first] = true;
      // Entries that no other entry extends are dropped: of ab and abc, abc goes and ab stays.
      std::erase_if(codes,
                    [&](const auto& entry) { return !isParent[entry.second] && (free.push_back(entry.second), true); });
      std::sort(free.rbegin(), free.rend());
    }
    // The thinning may just have freed prefix itself; the entry hangs on that code all the same.
    codes[{prefix, c}] = free.back();
    free.pop_back();
    prefix = uint8_t(c);
  }
  put(prefix);
  expectUnzipReads(coded.bytes, plain, 1, 0);

  DataBuffer out;
  LogNull log;
  EXPECT_TRUE(Unshrink::Decode(spanOf(coded.bytes), plain.size(), out, log) && out.view() == plain);
  EXPECT_FALSE(Unshrink::Decode(spanOf("a\xFE\x03"), 9, out, log));  // the code 511 is not defined
}

TEST(Implode, AllFourVariants) {
  for (const uint16_t flags : {0, 2, 4, 6}) {
    const bool large = flags & 2, literalTree = flags & 4;
    BitWriter coded;
    // A quarter of the symbols has codes of one bit less than an even tree, and half of them one bit more.
    const auto putTree = [&](uint32_t bits) {
      // One byte describes 16 symbols here: the high half is their count less 1, the low half the
      // code length less 1. With 8 bits that makes 16 bytes, for lengths of 7, 8, 9 and 9 in the
      // four quarters.
      coded.put((1 << bits) / 16 - 1, 8);
      for (uint32_t symbol = 0; symbol < 1u << bits; symbol += 16)
        coded.put(0xF0 + bits - 2 + std::min(symbol >> (bits - 2), 2u), 8);
    };
    const auto putSymbol = [&](uint32_t symbol, uint32_t bits) {
      const uint32_t quarter = 1 << (bits - 2), longer = std::min(symbol / quarter, 2u);
      // The codes are canonical: with 8 bits, symbol 64 gets 64 + 64 = 128 in 8 bits, and symbol
      // 128 gets 128 + 256 = 384 in 9. They are written inverted, highest bit first.
      const uint32_t code = symbol + (longer == 2 ? 4 : longer) * quarter;
      for (uint32_t i = bits - 1 + longer; i-- > 0;) coded.put(~code >> i, 1);
    };
    if (literalTree) putTree(8);
    putTree(6), putTree(6);

    std::mt19937 random(flags);
    std::string plain;
    while (plain.size() < 50000) {
      const uint32_t literal = random() % 256, distance = random() % (large ? 8192 : 4096) >> random() % 12;
      const uint32_t length = random() % 64, more = length == 63 ? random() % 256 : 0;
      coded.put(1, 1);
      literalTree ? putSymbol(literal, 8) : coded.put(literal, 8);
      plain += char(literal);
      // The stored distance is one less than the real one. Its low 6 or 7 bits go out plain and
      // the upper 6 through the tree.
      coded.put(0, 1), coded.put(distance, 6 + large), putSymbol(distance >> (6 + large), 6), putSymbol(length, 6);
      coded.put(more, length == 63 ? 8 : 0);
      // The shortest match has 3 bytes with a literal tree and 2 without. Positions before the
      // start read as zeros, and copying byte by byte lets a match overlap itself.
      for (uint32_t n = length + more + 2 + literalTree; n; n--)
        plain += distance < plain.size() ? plain[plain.size() - distance - 1] : '\0';
    }
    expectUnzipReads(coded.bytes, plain, 6, flags);

    DataBuffer out;
    LogNull log;
    EXPECT_TRUE(Implode::Explode(spanOf(coded.bytes), plain.size(), large, literalTree, out, log) &&
                out.view() == plain);
    EXPECT_FALSE(Implode::Explode(spanOf(coded.bytes.substr(1)), plain.size(), large, literalTree, out, log));
  }
}
