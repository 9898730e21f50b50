/*
 * Runs data sources and outputs through the same steps whatever lies behind them, a file or
 * memory. checkSource holds the contract for sources, and the output test loops over a buffer and
 * a file and then compares the two results. The other tests cover what is put in front: a
 * transform with a checksum, reading byte by byte, and the conversion of line ends.
 */
#include "io/data_source.h"

#include <gtest/gtest.h>

#include "core/log/log_base.h"
#include "core/string/string_buffer.h"
#include "io/output.h"
#include "temp_dir.h"

using namespace tolvane;

// Repeats only after 23 letters, which no power of two is a multiple of, so a lost or swapped
// block changes the text. It holds only small letters and thus never a "PK".
static std::string bytes(size_t n) {
  std::string text(n, 0);
  for (size_t i = 0; i < n; i++) text[i] = static_cast<char>('a' + i * 7 % 23);
  return text;
}

// Every kind of source keeps the same contract.
static void checkSource(DataSource& source, const std::string& content) {
  LogNull log;
  DataBuffer copied;
  OutputDataBuffer sink(copied);
  int64_t n = 0;
  EXPECT_TRUE(source.copyToOutputPM(sink, &n, nullptr, log));
  EXPECT_EQ(copied.view(), content);
  EXPECT_EQ(n, static_cast<int64_t>(content.size()));
  EXPECT_TRUE(source.endOfStream());

  EXPECT_TRUE(source.seekSource(10, log));
  // Seeking back must also take back the end that the copy had reached.
  EXPECT_FALSE(source.endOfStream());
  // The fifth byte stays zero and ends the text for the comparison below.
  char some[5] = {};
  uint32_t numRead = 0;
  EXPECT_TRUE(source.readSource(some, 4, numRead, nullptr, log));
  EXPECT_EQ(numRead, 4u);
  EXPECT_EQ(some, content.substr(10, 4));
  // The read went from 10 to 14, so four back is 10 again.
  EXPECT_TRUE(source.skip(-4, log));
  EXPECT_EQ(source.position(), 10);

  source.rewind();
  uint32_t crc = 0;
  EXPECT_TRUE(source.computeCrcAndSize(crc, n, nullptr, log));
  EXPECT_EQ(crc, ZipCRC::getCRC(reinterpret_cast<const uint8_t*>(content.data()), content.size()));

  source.rewind();
  // Read as little endian, 0x06054B50 is the bytes 50 4B 05 06, or "PK\5\6". The position ends up
  // behind them, so the second scan finds nothing.
  EXPECT_TRUE(source.scanForUint32(0x06054B50, log));
  EXPECT_EQ(source.position(), static_cast<int64_t>(content.find("PK\5\6") + 4));
  EXPECT_FALSE(source.scanForUint32(0x06054B50, log));

  source.rewind();
  DataBuffer partial;
  OutputDataBuffer partialSink(partial);
  // Asking for one byte too many fails, but all bytes that exist must have reached the sink.
  EXPECT_FALSE(source.copyNToOutputPM(partialSink, static_cast<int64_t>(content.size()) + 1, nullptr, log));
  EXPECT_EQ(partial.view(), content);
}

TEST(DataSource, FilesAndMemoryKeepOneContract) {
  TempDir dir;
  LogNull log;
  std::string content = bytes(300000);
  // The border is at 131072, so "PK" lies before it and the other two bytes after it.
  content.replace(131070, 4, "PK\5\6");  // across the border of two blocks
  dir.write("file", content);

  FileDataSource file;
  ASSERT_TRUE(file.openDataSourceFileUtf8((dir / "file").c_str(), log));
  EXPECT_EQ(file.getFileSize64(log), 300000);
  checkSource(file, content);
  // A failed open must also let go of the file opened before, hence the end of stream.
  EXPECT_FALSE(file.openDataSourceFileUtf8((dir / "missing").c_str(), log));
  EXPECT_TRUE(file.m_fileNotFound && !file.m_accessDenied && file.endOfStream());

  MemoryDataSource memory;
  memory.initializeMemSource(content.data(), content.size());
  checkSource(memory, content);
}

TEST(Output, ATransformComesBeforeTheChecksum) {
  // Flipping the lowest bit twice restores the byte, so one function serves both directions.
  struct Xor : DataTransform {
    bool decodeInPlace(uint8_t* p, uint32_t n) override {
      for (uint32_t i = 0; i < n; i++) p[i] ^= 1;
      return true;
    }
    bool encodeInPlace(uint8_t* p, uint32_t n) override { return decodeInPlace(p, n); }
  };
  LogNull log;
  const std::string plain = bytes(100000);
  DataBuffer encoded;
  OutputDataBuffer out(encoded);
  out.setTransform(new Xor);
  out.m_computeAdler = true;
  EXPECT_TRUE(out.writeBytesPM(plain.data(), plain.size(), nullptr, log));
  // The checksum covers the bytes as they arrive in the buffer, not the plain ones. 1 is the start
  // value of Adler-32.
  EXPECT_EQ(out.m_adler, adler32(1, encoded.getData(), encoded.getSize()));
  Xor().decodeInPlace(encoded.getData(), encoded.getSize());
  EXPECT_EQ(encoded.view(), plain);
}

TEST(DataSource, GivesSingleBytesUpToItsEnd) {
  LogNull log;
  const std::string content = bytes(100000);
  MemoryDataSource source;
  source.initializeMemSource(content.data(), content.size());
  BufferedSource buffered;
  buffered.setSource(&source);
  std::string got;
  for (int i = 0; i < 100000; i++) got += static_cast<char>(buffered.getByte(nullptr, log));
  EXPECT_EQ(got, content);
  // The result is wider than a byte, so -1 cannot be mistaken for data.
  EXPECT_EQ(buffered.getByte(nullptr, log), -1);
}

TEST(Output, ABufferIsWrittenLikeAFile) {
  TempDir dir;
  LogNull log;
  DataBuffer buffer;
  OutputDataBuffer memory(buffer);
  uint32_t error = 0;
  OutputFile file;
  ASSERT_TRUE(file.open((dir / "file").c_str(), OutputFile::kReplace, error, log));
  for (_qxOutput* out : {static_cast<_qxOutput*>(&memory), static_cast<_qxOutput*>(&file)}) {
    _qxIoParams io;
    // The reset must drop the first text, or it would show up in the results below.
    EXPECT_TRUE(out->writeBytes("dropped", 7, io, log) && out->resetOutput(log));
    EXPECT_TRUE(out->writeBytes("abcXY", 5, io, log));
    // Overwrites in place: "abcXY" becomes "aZcXY" and keeps its five bytes.
    EXPECT_TRUE(out->setFilePointer(1, log) && out->writeBytes("Z", 1, io, log));
    // Starts three bytes past the end, and the gap must read as zeros. 0x3433 goes out low byte
    // first, as "34", so the end is at 10.
    EXPECT_TRUE(out->setFilePointer(8, log) && out->writeUInt16Le(0x3433, io, log));
    EXPECT_EQ(out->getPosition(), 10);
  }
  file.closeFile();
  // The length is given because of the zeros inside. "\000" uses all three octal digits, so the
  // "34" after it is text.
  EXPECT_EQ(buffer.view(), std::string_view("aZcXY\0\0\00034", 10));
  EXPECT_EQ(dir.read("file"), buffer.view());
  EXPECT_FALSE(memory.setFilePointer(int64_t{1} << 32, log));
}

TEST(Output, LineEnds) {
  const struct {
    // 1 turns every line end into CRLF and 2 into LF. 3 changes only a lone LF and leaves a lone
    // CR, and 0 passes everything on.
    uint32_t mode;
    // A CR and LF split over two writes are still one line end, so the pipe has to remember the
    // CR. It cannot hold it back, though: with mode 2, a final CR comes out as LF at once.
    std::vector<std::string> writes;
    const char* result;
  } cases[] = {
      {1, {"a\r\nb\rc\r\nd"}, "a\r\nb\r\nc\r\nd"},
      {1, {"a\r", "\nb"}, "a\r\nb"},
      {1, {"\nAB"}, "\r\nAB"},
      {2, {"a\r\nb\rc\nd"}, "a\nb\nc\nd"},
      {2, {"a\r", "\nb\r"}, "a\nb\n"},
      {3, {"a\nb\r\nc\rd"}, "a\r\nb\r\nc\rd"},
      {0, {"a\nb\r"}, "a\nb\r"},
  };
  for (const auto& c : cases) {
    LogNull log;
    DataBuffer buffer;
    OutputDataBuffer target(buffer);
    OutputPipeCrlf pipe;
    pipe.setNextSink(&target);
    pipe.setMode(c.mode);
    for (const std::string& text : c.writes) EXPECT_TRUE(pipe.writeBytesPM(text.data(), text.size(), nullptr, log));
    EXPECT_EQ(buffer.view(), c.result) << c.mode;
  }
}
