// Reads up to a match, reads at offsets, and a stream as engines see it.
#include <gtest/gtest.h>

#include <deque>

#include "core/object/ref.h"
#include "io/cls_stream.h"
#include "io/memory_data.h"
#include "temp_dir.h"

using namespace tolvane;

// Receives the given pieces, the last with the end of the data. An empty one is a time-out.
struct Peer : ReadUntilMatchSrc {
  std::deque<std::string> pieces;
  DataBufferView waiting;
  LogNull log;
  bool ended = false;

  DataBufferView* getReadAheadBuffer() override { return &waiting; }
  bool isConnectedForMatch(LogBase&) override { return true; }
  bool readMoreForMatch(DataBuffer& out, uint32_t, MaxWait, bool& end, _qxIoParams& io, LogBase&) override {
    const std::string piece = pieces.at(0);
    pieces.pop_front();
    end = pieces.empty();
    if (piece.empty()) io.setTimedOut();
    return out.append(piece) && !piece.empty();
  }
  std::string until(std::string_view match1, std::string_view match2 = {}) {
    SocketParams io;
    DataBuffer out;
    const bool found = readUntilMatchDb(match1, match2, out, 100, MaxWait::hours(), ended, io, log);
    return (found ? "" : "failed:") + std::string(out.view());
  }
};

TEST(ReadUntilMatch, LosesNothingAcrossPiecesAndTimeOuts) {
  const std::string large(1100000, 'x');
  Peer peer;
  peer.pieces = {"one\r", "\ntwo\n\nthree\r\n", large, "y", "", "!12", "345", "rest"};
  EXPECT_EQ(peer.until("\r\n"), "one\r\n");
  EXPECT_EQ(peer.until("\r\n", "\n\n"), "two\n\n");
  EXPECT_EQ(peer.until("\r\n", "\n\n"), "three\r\n");
  EXPECT_TRUE(peer.until("!") == "failed:" + large + "y");
  EXPECT_TRUE(peer.until("!") == large + "y!");
  SocketParams io;
  DataBuffer counted;
  EXPECT_TRUE(peer.readNBytesDb(4, counted, 100, MaxWait::hours(), io, peer.log));
  EXPECT_EQ(counted.view(), "1234");
  EXPECT_EQ(peer.until("!"), "failed:5rest");
  EXPECT_TRUE(peer.ended);
}

TEST(Stream, KeepsAnEnginesOutputForTheScript) {
  const auto owner = Ref<ClsStream>::adopt(ClsStream::createNew());
  ClsStream& stream = *owner;
  LogNull log;
  _qxIoParams io;
  for (const char* text : {"first", "second"}) {
    stream.beginEngineOutput(false);
    EXPECT_TRUE(OutputStream(stream).writeBytes(text, strlen(text), io, log));
    EXPECT_TRUE(stream.endEngineOutput(true, log));
    EXPECT_FALSE(stream.get_EndOfStream());
    DataBuffer bytes;
    EXPECT_TRUE(stream.ReadBytes(bytes, nullptr) && stream.get_EndOfStream());
    EXPECT_EQ(bytes.view(), text);
  }
}

TEST(MemoryData, FilesAndMemoryKeepOneContract) {
  std::string content(65534, '.');
  content += "PK\5\6tail";
  TempDir dir;
  dir.write("file", content);
  LogNull log;
  _qxIoParams io;
  for (const bool inFile : {false, true}) {
    MemoryData data;
    DataBuffer bytes;
    bytes.append(content);
    ASSERT_TRUE(inFile ? data.setDataFromFileUtf8((dir / "file").c_str(), log) : data.takeDataBuffer(bytes));
    for (const int64_t offset : {int64_t{-1}, data.getSize64() - 3, data.getSize64(), INT64_MAX})
      EXPECT_EQ(data.getBytesAtExact(offset, 4, log), nullptr) << offset;
    uint32_t n = 0;
    EXPECT_EQ(*data.getBytesAtMost(data.getSize64() - 2, 9, n, log), 'i');
    EXPECT_EQ(n, 2u);

    MemDataObjSource window;
    window.initWindow(&data, 0, 65541);
    EXPECT_TRUE(window.scanForUint32(0x06054B50, log));
    DataBuffer rest;
    OutputDataBuffer sink(rest);
    EXPECT_TRUE(window.copyToOutput(sink, nullptr, io, MaxWait::hours(), log));
    EXPECT_EQ(rest.view(), "tai");
    window.initWindow(&data, 65540, INT64_MAX);
    EXPECT_FALSE(window.copyToOutput(sink, nullptr, io, MaxWait::hours(), log));
  }
}
