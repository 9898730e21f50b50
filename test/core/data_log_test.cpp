/*
 * Records named pieces of bytes in a DataLog and compares the rendered text, in which the pieces
 * stand in the order they were added.
 */
#include "core/log/data_log.h"

#include <gtest/gtest.h>

#include "core/string/string_buffer.h"

using namespace tolvane;

TEST(DataLog, RendersAsHexAndWithEscapes) {
  // A line is broken after an escaped \n or after 80 characters: 41 bytes in hex fill it with 40
  // and leave 11 for the next. A null or unknown encoding gives escapes.
  const struct {
    std::string bytes;
    const char* encoding;
    std::string expected;
  } cases[] = {
      {"A B", "esc", "A\\x20B"},
      {std::string("\0\t\r\n\"?~\x7f\xff", 9), nullptr, "\\0\\x09\\r\\n\r\n\t\\\"\\?~\\x7F\\xFF"},
      {std::string(81, 'x'), "other", std::string(80, 'x') + "\r\n\tx"},
      {std::string(41, '\x11'), "HEX", std::string(80, '1') + "\r\n\t11"},
  };
  for (const auto& c : cases) {
    DataLog log;
    log.addChunk("SendBytes", c.bytes.data(), c.bytes.size());
    StringBuffer out;
    log.render(c.encoding, out);
    EXPECT_EQ(out.view(), "\r\nSendBytes: " + c.expected + "\r\n");
  }
}

TEST(DataLog, KeepsPiecesInOrderUntilCleared) {
  DataLog log;
  // The last argument skips bytes at the front: 1 leaves "yz", while 4 of 4 leave nothing and the
  // piece does not appear.
  log.addChunk("b", "xyz", 3, 1);
  log.addChunk(nullptr, "a", 1);
  log.addChunk("b", "none", 4, 4);
  log.addChunk("b", "c", 1);
  StringBuffer out;
  log.render("esc", out);
  EXPECT_STREQ(out.getString(), "\r\nb: yz\r\nunnamed: a\r\nb: c\r\n");
  log.clear();
  out.clear();
  log.render("esc", out);
  EXPECT_STREQ(out.getString(), "\r\n");
}

TEST(DataLog, KeepsTheEndOfMuch) {
  DataLog log;
  const std::string piece(1 << 20, 'x');
  for (int i = 0; i < 30; ++i) log.addChunk(std::to_string(i).c_str(), piece.data(), uint32_t(piece.size()));
  StringBuffer out;
  log.render("esc", out);
  // Of 30 pieces of 1 MiB the oldest seven are gone, and 7 to 29 remain.
  EXPECT_TRUE(out.view().starts_with("\r\n7: x")) << out.view().substr(0, 20);
  EXPECT_NE(out.view().find("\r\n29: x"), std::string_view::npos);
}
