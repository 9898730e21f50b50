/*
 * Checks the base of StringBuffer: its memory, its terminator, its numbers and its wiping. The
 * first test makes random changes to a buffer and to a std::string and compares the two after each
 * step, which covers orders of calls that nobody would write down. The others pin down single
 * limits, such as the length at which a text leaves the inline space for the heap, or the smallest
 * integers.
 */
#include "core/string/string_buffer.h"

#include <gtest/gtest.h>
#include <stdlib.h>

#include <cerrno>
#include <climits>
#include <random>
#include <string>

#include "core/bytes/data_buffer.h"
#include "platform/system.h"

using namespace tolvane;

// The same random steps on a StringBuffer and a std::string, many of them with a part of the text itself as argument.
TEST(StringBuffer, AgreesWithStdString) {
  // The seed fixes the whole sequence, so the seed and step in a failure message are enough to
  // repeat it.
  for (uint32_t seed = 1; seed <= 60; ++seed) {
    std::mt19937 random(seed);
    // The upper bound is included, so from can be the end of the text, where the tail is empty and
    // n is 0.
    auto below = [&](size_t n) { return uint32_t(random() % (n + 1)); };
    StringBuffer sb;
    std::string expected;
    // Every third run is secure, so that the steps also pass through the code that wipes memory.
    sb.setSecureFlag(seed % 3 == 0);
    for (int step = 0; step < 400; ++step) {
      const int operation = int(below(15));
      uint32_t from = below(expected.size()), n = below(expected.size() - from);
      // Takes one to three characters, "a", "ab" or "ab,".
      const std::string word = std::string("ab,", 1 + below(2));
      // Copied before the switch, because the steps change expected while they still need the old
      // tail.
      const std::string tail = expected.substr(from);
      switch (operation) {
        case 0:
          // The argument points into the buffer's own memory. If append grows the buffer, it must
          // still have the old bytes when it copies them.
          ASSERT_TRUE(sb.append(sb.pointerAt(from)));
          expected += tail;
          break;
        case 1:
          ASSERT_TRUE(sb.appendN(sb.pointerAt(from), n));
          expected += expected.substr(from, n);
          break;
        case 2:
          // The condition lowers i before the body and the step expression run, so both add the
          // same letter.
          for (uint32_t i = below(100); i--; expected += char('a' + i % 3)) sb.appendChar(char('a' + i % 3));
          break;
        case 3:
          sb.setString(sb.pointerAt(from));
          expected = tail;
          break;
        case 4:
          sb.prepend(sb.pointerAt(from));
          expected.insert(0, tail);
          break;
        case 5: {
          StringBuffer other(word.c_str());
          sb.insertSbAt(other, from);
          expected.insert(from, word);
          break;
        }
        case 6:
          if (from < expected.size()) expected.erase(from, n);
          sb.removeRange(from, n);
          break;
        case 7: {
          const std::string find = expected.substr(from, 2), old = expected;
          uint32_t count = 0;
          // The search goes on behind the inserted word, so a match inside it is not replaced
          // again. An empty search text counts no match.
          for (size_t at = 0; !find.empty() && (at = expected.find(find, at)) != std::string::npos; ++count) {
            expected.replace(at, find.size(), word);
            at += word.size();
          }
          EXPECT_EQ(sb.replaceAllOccurrences(find.c_str(), word.c_str()), count);
          break;
        }
        case 8: {
          size_t at = expected.find(word);
          if (at != std::string::npos) expected.replace(at, word.size(), tail);
          // The replacement is the buffer's own tail, which the replacing itself may move.
          EXPECT_EQ(sb.replaceFirstOccurrence(word.c_str(), sb.pointerAt(from)), at != std::string::npos);
          break;
        }
        case 9:
          sb.shrinkToFit();
          break;
        case 10:
          sb.truncateTo(from);
          expected.resize(from);
          break;
        case 11: {
          StringBuffer other;
          other.takeSb(sb);
          EXPECT_EQ(sb.getSize(), 0u);
          // Gives sb a text of its own, so that taking the other one back must discard it.
          sb.append("replaced by what comes back");
          sb.takeSb(other);
          break;
        }
        case 12: {
          uint32_t length = 0, capacity = 0;
          char* block = sb.detachBufferWithCapacity(&length, &capacity);
          // The length leaves out the NUL, but the block contains it, so length + 1 bytes can be
          // read and the capacity must be greater than the length.
          EXPECT_EQ(std::string(block, length + 1), expected + '\0');
          EXPECT_GT(capacity, length);
          EXPECT_EQ(sb.getSize(), 0u);
          // The text has to be copied back before the block is freed, which is the caller's duty
          // after detaching.
          sb.append(std::string_view(block, length));
          free(block);
          break;
        }
        case 13: {
          DataBuffer db;
          db.takeSb(sb);
          ASSERT_TRUE(sb.takeDataBuffer(db));
          break;
        }
        case 14:
          if (below(5) == 0) sb.clear(), expected.clear();
          break;
        case 15:
          sb.appendCharN('x', n);
          expected.append(n, 'x');
          break;
      }
      // Steps that add the tail can double the text. shorten takes the number of bytes to drop, so
      // size minus 50 leaves 50.
      if (expected.size() > 20000) sb.shorten(uint32_t(expected.size()) - 50), expected.resize(50);
      ASSERT_EQ(sb.view(), expected) << "seed " << seed << ", step " << step << ", operation " << operation;
      // No step adds a NUL, so strlen finds a terminator that is missing or in the wrong place.
      ASSERT_EQ(strlen(sb.getString()), expected.size());
    }
  }
}

TEST(StringBuffer, GrowsFromInlineToHeap) {
  StringBuffer sb;
  EXPECT_EQ(sb.getAllocatedSize(), 0u);
  // 81 characters and their NUL still fit inline, where the allocated size is 0; the next one
  // moves the text to the heap.
  EXPECT_TRUE(sb.appendCharN('a', 81));
  EXPECT_EQ(sb.getAllocatedSize(), 0u);
  EXPECT_TRUE(sb.appendChar('a'));
  EXPECT_EQ(sb.getAllocatedSize(), 285u);
  // Empties the text but keeps the block for reuse; clear gives the block back.
  sb.clearKeepCapacity();
  EXPECT_EQ(sb.getAllocatedSize(), 285u);
  sb.clear();
  EXPECT_EQ(sb.getAllocatedSize(), 0u);
}

TEST(StringBuffer, KeepsNuls) {
  StringBuffer sb;
  sb.appendN("ab\0\0", 4);
  // appendN goes by its count and not by a NUL, so 4, 2 and 1 bytes make 7.
  sb.appendN("\0c", 2);
  sb.appendChar(0);
  EXPECT_EQ(sb.view(), std::string_view("ab\0\0\0c\0", 7));
}

TEST(StringBuffer, RefusesItselfAndHugeCounts) {
  StringBuffer sb("text");
  EXPECT_FALSE(sb.appendSb(sb));
  EXPECT_FALSE(sb.insertSbAt(sb, 2));
  // Setting a text to itself changes nothing and succeeds, while adding it to itself is refused.
  EXPECT_TRUE(sb.setStringSb(sb));
  // True does not mean that characters were added: with a count this high the text stays as it
  // was.
  EXPECT_TRUE(sb.appendCharN('x', 12582913));
  EXPECT_FALSE(sb.ensureCapacity(size_t(UINT32_MAX)));
  // Cut to 32 bits this size would be 0, so it must be tested before it is narrowed.
  EXPECT_FALSE(sb.ensureCapacity(size_t(1) << 33));
  EXPECT_STREQ(sb.getString(), "text");
}

TEST(StringBuffer, WritesNumbers) {
  StringBuffer sb;
  // The smallest integers have no positive counterpart of their type, so negating them before
  // writing the digits would overflow.
  sb.appendInt(INT_MIN), sb.appendChar(' '), sb.appendInt(0), sb.appendChar(' '), sb.appendUint32(UINT_MAX);
  sb.appendChar(' '), sb.appendInt64(INT64_MIN);
  EXPECT_STREQ(sb.getString(), "-2147483648 0 4294967295 -9223372036854775808");

  // A width pads with zeros or keeps only the last digits, so 0x1234 at width 2 is "34". Width 0
  // writes as many digits as needed, and zero stays a single "0" even at width 3.
  const struct {
    uint32_t value;
    bool lower;
    int width;
    const char* text;
  } kHex[] = {{0xAB, false, 8, "000000AB"}, {0xAB, true, 2, "ab"},      {0, false, 3, "0"},
              {0x1234, false, 2, "34"},     {0x1234, false, 0, "1234"}, {0xF0000001, true, 0, "f0000001"}};
  for (auto& c : kHex) {
    sb.clear();
    sb.appendHex(c.value, c.lower, c.width);
    EXPECT_STREQ(sb.getString(), c.text);
  }
}

TEST(StringBuffer, ReadsNumbers) {
  EXPECT_EQ(StringBuffer("  +0042x").uintValue(), 42u);
  EXPECT_EQ(StringBuffer(" \r\n-17").int64Value(), -17);
  EXPECT_EQ(StringBuffer("-9223372036854775808").int64Value(), INT64_MIN);
  // The value is 2^32 + 1, and only its low 32 bits are kept.
  EXPECT_EQ(StringBuffer("4294967297").intValue(), 1);
  EXPECT_EQ(StringBuffer("\t-2147483648 ").intValue(), INT_MIN);
  EXPECT_EQ(StringBuffer().intValue(), 0);
  EXPECT_EQ(StringBuffer::parseHexUint("1A;"), 26u);
  EXPECT_EQ(StringBuffer::parseHexUint(nullptr), 0u);
}

TEST(StringBuffer, ShowsSystemErrors) {
  StringBuffer sb(" failed: ");
  setLastErrorFromErrno(EACCES);
  sb.appendErrorText(getLastError());
  // The space at the front is gone: appendErrorText trims the whole buffer, not just what it adds.
  EXPECT_STREQ(sb.getString(), "failed: Permission denied");
  setLastErrorFromErrno(ENOSPC);
  const uint32_t full = getLastError();
  // Clears the last error, so the text can come only from the code passed in.
  setLastError(0);
  sb.clear();
  sb.appendErrorText(full);
  sb.appendErrorText(999);
  EXPECT_STREQ(sb.getString(), "No space left on devicex");
}

// What a secure text held must not be found in the memory that it let go.
TEST(StringBuffer, WipesSecureTexts) {
  StringBuffer sb;
  sb.setSecureFlag(true);
  sb.append("secret");
  // Points into the object itself, so it can still be read after the text has moved to the heap.
  const char* inlineText = sb.getString();
  sb.appendCharN('s', 200);
  EXPECT_NE(inlineText, sb.getString());
  EXPECT_EQ(std::string(inlineText, 6), std::string(6, '\0'));
  const char* heapText = sb.getString();
  // Keeps the block allocated, which is why the old pointer may still be read below; after clear
  // it could not.
  sb.clearKeepCapacity();
  EXPECT_EQ(std::string(heapText, 200), std::string(200, '\0'));
}
