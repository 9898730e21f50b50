#include <gtest/gtest.h>

#include "compress/gzip_stream.h"
#include "compress/samples.h"
#include "core/log/log_base.h"
#include "io/data_source.h"
#include "io/output.h"
#include "io/temp_dir.h"

namespace tolvane {
namespace {

using samples::Bytes;
using namespace std::string_literals;

const uint8_t* bytesOf(const std::string& text) { return reinterpret_cast<const uint8_t*>(text.data()); }

std::string gzipped(const std::string& data) {
  LogNull log;
  DataBuffer out;
  GzipEncoder encoder;
  EXPECT_TRUE(encoder.begin(out, log) && encoder.more(bytesOf(data), data.size(), out, log, nullptr) &&
              encoder.end(out, log, nullptr));
  return std::string(out.view());
}

std::string header(char flags, const std::string& fields) { return "\x1F\x8B\x08"s + flags + "time\0\3"s + fields; }

TEST(Gzip, HeadersAreReadToTheirEndAndNoFurther) {
  for (const std::string& bytes : {header(0, ""), header(8, "a.txt\0"s), header(4, "\6\0abcdef"s), header(4, "\0\0"s),
                                   header(2, "cc"), header(30, "\1\0x\0remark\0cc"s)}) {
    const std::string file = bytes + "data";
    for (size_t size = 0; size <= file.size(); size++) {
      MemoryDataSource source;
      source.initializeMemSource(file.data(), size);
      LogNull log;
      _qxIoParams io;
      EXPECT_EQ(TolvaneDeflate::consumeGzipHeader(source, 0, io, log), size < bytes.size() ? 0 : bytes.size());
      EXPECT_EQ(size_t(source.position()), std::min(size, bytes.size()));
    }
  }
}

TEST(Gzip, MembersInPiecesOfOneByteAreWholeOnlyAtTheirEnds) {
  const std::string data = samples::mixed(3000, 20, 30);
  const std::string first = header(12, "\1\0xname\0"s) + gzipped(data).substr(10), both = first + gzipped("second");
  for (size_t size = 0; size <= both.size(); size++) {
    LogNull log;
    _qxIoParams io;
    DataBuffer out;
    OutputDataBuffer sink(out);
    GzipDecoder decoder;
    decoder.begin({});
    for (size_t i = 0; i < size; i++) ASSERT_TRUE(decoder.more(bytesOf(both) + i, 1, sink, io, log));
    // One byte is no signature yet.
    EXPECT_EQ(decoder.end(log), size == first.size() || size == first.size() + 1 || size == both.size()) << size;
    EXPECT_TRUE((data + "second").starts_with(out.view()) && (size < both.size() || out.view().ends_with("second")));
  }
}

TEST(Gzip, ProtocolsGetTheDataWhateverTheTrailerSays) {
  LogNull log;
  Bytes out("old");
  const std::string packed = gzipped("abc");
  EXPECT_TRUE(TolvaneDeflate::unGzipDb(Bytes(packed.substr(0, packed.size() - 8) + "12345678"), out, log, nullptr));
  EXPECT_EQ(out.view(), "abc");
}

TEST(Gzip, AFileIsReplacedOnlyByAllOfItsData) {
  TempDir dir;
  LogNull log;
  const std::string data = samples::mixed(9000, 20, 30), path = dir / "file";
  dir.write("plain", data);
  ASSERT_TRUE(TolvaneDeflate::gzipFile((dir / "plain").c_str(), path.c_str(), nullptr, log));
  const std::string packed = dir.read("file"), cut = packed.substr(0, packed.size() / 2);
  EXPECT_EQ(packed.substr(10, 6), "plain\0"s);
  dir.write("file", "head" + packed);
  dir.write("file.tmp", "not ours");
  EXPECT_TRUE(TolvaneDeflate::inPlaceUnGzipFile(path.c_str(), 4, log, nullptr));
  EXPECT_TRUE(dir.read("file") == "head" + data);
  dir.write("file", cut);
  EXPECT_FALSE(TolvaneDeflate::inPlaceUnGzipFile(path.c_str(), 0, log, nullptr));
  EXPECT_FALSE(TolvaneDeflate::unGzipFile(path.c_str(), path.c_str(), log, nullptr));
  EXPECT_TRUE(dir.read("file") == cut);
  EXPECT_EQ(dir.read("file.tmp"), "not ours");
  EXPECT_EQ(std::ranges::distance(std::filesystem::directory_iterator(dir.path)), 3);
}

}  // namespace
}  // namespace tolvane
