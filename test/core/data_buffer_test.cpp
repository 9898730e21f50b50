/*
 * Drives DataBuffer through random edits next to a std::string that must stay equal, then pins
 * down what contents alone don't show: capacity, where the bytes lie, who owns them and whether
 * they are wiped. A buffer may own its block or borrow somebody else's, and the random steps
 * switch between the two, so each edit meets both states. The last tests read numbers at a cursor,
 * parse lists and change bytes in place.
 */
#include "core/bytes/data_buffer.h"

#include <gtest/gtest.h>
#include <stdlib.h>

#include <random>
#include <string>

#include "core/string/string_buffer.h"

using namespace tolvane;

// The same random steps on a DataBuffer and a std::string. Borrowed bytes may be changed, but never beyond their end.
TEST(DataBuffer, AgreesWithStdString) {
  for (uint32_t seed = 1; seed <= 60; ++seed) {
    std::mt19937 random(seed);
    // Unlike the usual form this includes n itself, so below(14) reaches all cases from 0 to 14.
    auto below = [&](size_t n) { return uint32_t(random() % (n + 1)); };
    std::string script, expected;  // script: memory that belongs to somebody else
    DataBuffer db;
    db.setSecureFlag(seed % 3 == 0);
    for (int step = 0; step < 400; ++step) {
      const int operation = int(below(14));
      // Appending the buffer to itself doubles it, so both sides are cut back to 50 bytes before
      // they grow without bound.
      if (expected.size() > 60000) db.shorten(uint32_t(expected.size()) - 50), expected.resize(50);
      // from + n never passes the end, because n is drawn from what is left behind from.
      uint32_t from = below(expected.size()), n = below(expected.size() - from), to = below(expected.size());
      const std::string part = expected.substr(from, n);
      switch (operation) {
        case 0:
          // The source lies inside the buffer itself. If append has to move to a larger block, it
          // must still read the old bytes.
          ASSERT_TRUE(db.append(db.getData() + from, n));
          expected += part;
          break;
        case 1:
          ASSERT_TRUE(db.appendDb(db));
          expected += expected;
          break;
        case 2:
          db.shorten(n);
          expected.resize(expected.size() - n);
          break;
        case 3:
          for (uint32_t i = below(100); i--; expected += char(i % 5)) db.appendChar(uint8_t(i % 5));
          break;
        case 4:
          db.removeHead(from);
          expected.erase(0, from);
          break;
        case 5:
          db.removeChunk(int32_t(from), int32_t(n));
          expected.erase(from, n);
          break;
        case 6:
          if (expected.empty()) break;
          // script is declared outside the loop because db goes on pointing into it during later
          // steps.
          script = expected;
          db.borrowData(script.data(), uint32_t(script.size()));
          break;
        case 7: {
          DataBuffer other;
          other.append("old", 3);
          ASSERT_TRUE(below(1) ? other.takeData(db) : other.swapData(db));
          // If db was empty, other may still hold "old", which takeData below would carry into db.
          if (expected.empty()) other.clear();
          // Both calls must leave db empty, so swapData may not hand "old" over to it.
          EXPECT_EQ(db.getSize(), 0u);
          script.assign(script.size(), '!');  // what was taken must not depend on it
          ASSERT_TRUE(db.takeData(other));
          break;
        }
        case 8:
          db.minimizeMemoryUsage();
          break;
        case 9: {
          uint32_t size = db.getSize();
          // The block belongs to the caller from here until replaceData gives it back. A null
          // block is fine for an empty buffer.
          uint8_t* block = db.releaseData();
          ASSERT_TRUE(block || size == 0);
          db.replaceData(block, size, size);
          break;
        }
        case 10: {
          // find is one or two bytes, or empty when to is at the end, and then nothing may be
          // replaced. with has up to three bytes, so the contents can grow, shrink or vanish.
          const std::string with = part.substr(0, 3), find = expected.substr(to, 1 + below(1));
          uint32_t count = 0;
          for (size_t at = 0; !find.empty() && (at = expected.find(find, at)) != std::string::npos; ++count) {
            expected.replace(at, find.size(), with);
            // Steps over what was just put in; otherwise replacing a by aa would never end.
            at += with.size();
          }
          EXPECT_EQ(db.replaceAllOccurances(find.data(), uint32_t(find.size()), with.data(), uint32_t(with.size())),
                    count);
          break;
        }
        case 11:
          db.reverseBytes();
          std::reverse(expected.begin(), expected.end());
          break;
        case 12: {
          DataBuffer copy;
          ASSERT_TRUE(copy.copyFrom(db) && copy.equals(db));
          db.clear();
          ASSERT_TRUE(db.copyFrom(copy));
          break;
        }
        case 13:
          // Here the source is part of the very bytes that have to make room at the front.
          ASSERT_TRUE(db.prepend(db.getData() + from, n));
          expected.insert(0, part);
          break;
        case 14:
          db.appendCharN(7, n);
          expected.append(n, 7);
          break;
      }
      ASSERT_EQ(db.view(), expected) << "seed " << seed << ", step " << step << ", operation " << operation;
    }
  }
}

TEST(DataBuffer, GrowsInSteps) {
  DataBuffer db;
  db.appendChar(1);
  EXPECT_EQ(db.getCapacity(), 64u);
  db.clearWithDeallocate();
  db.appendCharN(1, 10);
  db.minimizeMemoryUsage();
  // 10 + 30000 gives a capacity of exactly 30010, without any spare room.
  db.append(std::string(30000, 'x'));
  EXPECT_EQ(db.getCapacity(), 30010u);
  // The new size would not fit into 32 bits. The call has to fail before it reads, since the
  // source is far shorter than the length given.
  EXPECT_FALSE(db.append(db.getData(), size_t(UINT32_MAX)));
  EXPECT_FALSE(db.ensureBuffer(size_t(1) << 33));
  EXPECT_EQ(db.getSize(), 30010u);
}

TEST(DataBuffer, StaysInPlaceWhenItsFrontIsRemoved) {
  DataBuffer db;
  db.appendCharN('x', 1000);
  const uint8_t* const before = db.getData();
  db.removeHead(10);
  db.removeChunk(0, 20);
  // 10 + 20 bytes were removed by moving the start forward, without copying the rest.
  EXPECT_EQ(db.getData(), before + 30);
  EXPECT_EQ(db.getSize(), 970u);
  db.removeHead(600);  // what is left is less than what was removed
  // 370 bytes are left and 630 lie unused before them, so the rest moves back to the start of the
  // block.
  EXPECT_EQ(db.getData(), before);
}

TEST(DataBuffer, LeavesBorrowedMemoryAlone) {
  char script[] = "script";
  DataBuffer db;
  db.setSecureFlag(true);
  db.borrowData(script, 6);
  EXPECT_EQ(db.getAllocatedSize(), 0u);
  // Even with the secure flag set, borrowed bytes must not be wiped; "ript" below is still read
  // from them.
  db.secureClear();
  db.borrowData(script, 6);
  db.removeHead(2);
  EXPECT_EQ(db.view(), "ript");
  // Written in place, the ! would overwrite the terminating zero of script. The buffer has to move
  // to memory of its own first.
  db.appendStr("!");
  db.clear();
  EXPECT_STREQ(script, "script");

  StringBuffer text;
  db.borrowData(script, 6);
  ASSERT_TRUE(text.takeDataBuffer(db));
  EXPECT_STREQ(text.getString(), "script");
  // The text must get a copy, not the borrowed pointer.
  EXPECT_NE(text.getString(), script);
}

TEST(DataBuffer, WipesSecureBytes) {
  DataBuffer db;
  db.setSecureFlag(true);
  db.appendStr("secret");
  // The wiped bytes are read through this pointer, so shorten and clear both have to keep the
  // block.
  const char* bytes = reinterpret_cast<const char*>(db.getData());
  db.shorten(2);
  EXPECT_EQ(std::string(bytes, 6), std::string("secr\0\0", 6));
  db.clear();
  EXPECT_EQ(std::string(bytes, 6), std::string(6, '\0'));
}

TEST(DataBuffer, ParsesAtACursor) {
  DataBuffer db, part;
  // The buffer holds 2 + 4 + 8 = 14 bytes: 01 02, then 06 05 04 03, then seven zeros and 07. When
  // parsing, true stands for the low byte first.
  db.appendUint16_be(0x0102);
  db.appendUint32_le(0x03040506);
  db.appendInt64_be(7);
  uint32_t i = 0, u32;
  uint16_t u16;
  EXPECT_TRUE(db.parseUint16(i, false, u16) && db.parseUint32(i, true, u32));
  EXPECT_EQ(u16, 0x0102);
  EXPECT_EQ(u32, 0x03040506u);
  EXPECT_EQ(i, 6u);
  // Three bytes are left at 11. A read of four fails and leaves the cursor where it was.
  i = 11;
  EXPECT_FALSE(db.parseUint32(i, true, u32));
  EXPECT_FALSE(db.parseBytes(i, 4, part));
  EXPECT_EQ(i, 11u);
  EXPECT_TRUE(db.parseBytes(i, 3, part));
  EXPECT_EQ(part.view(), std::string_view("\0\0\7", 3));
}

TEST(DataBuffer, ReadsListsOfBytes) {
  DataBuffer db;
  EXPECT_TRUE(db.appendDecList("1, 2,3\t255 "));
  EXPECT_EQ(db.view(), std::string_view("\1\2\3\xFF", 4));
  db.clear();
  // 256 does not fit into a byte. A list that fails adds nothing, as the size below shows.
  EXPECT_FALSE(db.appendDecList("256"));
  EXPECT_FALSE(db.appendDecList("x"));
  EXPECT_EQ(db.getSize(), 0u);
}

TEST(DataBuffer, ChangesInPlace) {
  const struct {
    int line;
    std::string_view before;
    void (*change)(DataBuffer&);
    std::string_view after;
  } kCases[] = {
      {__LINE__, "abcde", [](DataBuffer& db) { db.byteSwap16(); }, "badce"},
      {__LINE__, "abcdefg", [](DataBuffer& db) { db.byteSwap32(); }, "dcbagfe"},
      {__LINE__, {"a\0b\0c", 5}, [](DataBuffer& db) { db.keepEvenBytes(); }, "abc"},
  };
  // Incomplete groups differ: byteSwap16 leaves the single e alone, while byteSwap32 turns the
  // last efg into gfe.
  for (auto& c : kCases) {
    DataBuffer db;
    db.append(c.before);
    c.change(db);
    EXPECT_EQ(db.view(), c.after) << "line " << c.line;
  }
  StringBuffer hex;
  DataBuffer::hexEncodeToSb(reinterpret_cast<const uint8_t*>("\x01\xAB\xFF"), 3, true, hex);
  EXPECT_STREQ(hex.getString(), "01:AB:FF");
}
