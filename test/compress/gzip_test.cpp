/*
 * Gives the gzip code its input cut at each possible length and checks where it stops and when it
 * calls a stream whole. Headers with chosen optional fields are put together by hand, and gzipped
 * adds members from the encoder. The header parser reads from a source and must leave the position
 * right behind the header; GzipDecoder gets bytes step by step, and its end tells whether they
 * made up complete members.
 */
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

// Ten fixed bytes, with "time" in the place of the four for the time, and then the fields that the
// flags announce.
std::string header(char flags, const std::string& fields) { return "\x1F\x8B\x08"s + flags + "time\0\3"s + fields; }

TEST(Gzip, HeadersAreReadToTheirEndAndNoFurther) {
  // The flags 30 announce all four fields at once: an extra field of one byte, an empty name, a
  // remark and the two bytes of the header's checksum.
  for (const std::string& bytes : {header(0, ""), header(8, "a.txt\0"s), header(4, "\6\0abcdef"s), header(4, "\0\0"s),
                                   header(2, "cc"), header(30, "\1\0x\0remark\0cc"s)}) {
    const std::string file = bytes + "data";
    for (size_t size = 0; size <= file.size(); size++) {
      MemoryDataSource source;
      source.initializeMemSource(file.data(), size);
      LogNull log;
      _qxIoParams io;
      EXPECT_EQ(GzipHeaderParser().read(source, MaxWait::hours(), io, kCutGzipHeader, log), size >= bytes.size());
      // A header that is cut uses up the source; a whole one leaves "data" unread.
      EXPECT_EQ(size_t(source.position()), std::min(size, bytes.size()));
    }
  }
}

TEST(Gzip, MembersInPiecesOfOneByteAreWholeOnlyAtTheirEnds) {
  const std::string data = samples::mixed(3000, 20, 30);
  // The encoder's own header has no optional fields, so its ten bytes are replaced by one with an
  // extra field and a name.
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
  _qxIoParams io;
  DataBuffer out;
  // The last eight bytes are the checksum and the size of the data. Both are made wrong, yet the
  // text must arrive; only end reports the damage.
  const std::string packed = gzipped("abc"), damaged = packed.substr(0, packed.size() - 8) + "12345678";
  GzipDecoder decoder;
  decoder.begin({});
  decoder.all(bytesOf(damaged), damaged.size(), out, io, log);
  EXPECT_EQ(out.view(), "abc");
  EXPECT_FALSE(decoder.end(log));
}

}  // namespace
}  // namespace tolvane
