// Each kind of processor has inner loops of its own for text. All must do what the plain ones do, at every length and
// alignment, and with damage anywhere. The address sanitizer sees whether they keep to their memory.
#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <random>
#include <string>
#include <vector>

#include "core/bytes/cpu.h"
#include "core/bytes/data_buffer.h"
#include "core/log/log_base.h"
#include "core/string/string_buffer.h"
#include "text/content_coding.h"
#include "text/encoding_convert.h"
#include "text/unicode.h"

using namespace tolvane;
using namespace std::string_literals;

namespace {

using Work = std::function<std::string(const char*, size_t)>;

// Masks to set against the plain run: one with two SSE flags, one with the bits below kCpuAvx512,
// one with all bits.
constexpr uint32_t kFeatures[] = {kCpuSsse3 | kCpuSse41, kCpuAvx512 - 1, ~0u};
// The fixed seed makes failures repeatable, but the tests share the generator, so the Base64 test
// run alone sees other texts than after the Unicode test.
std::mt19937 randomNumbers(1);
// The limit must not be 0, hence the + 1 wherever a size that may be 0 goes in.
size_t below(size_t limit) { return randomNumbers() % limit; }

// The text at the end of a block of its own, so that the sanitizer sees each byte that is read beyond it.
void compare(const std::string& text, const Work& work, const char* what) {
  // Starts from 0 to 63 move the text through the alignments within 64 bytes.
  const size_t shift = below(64);
  std::vector<char> block(shift + text.size());
  std::copy(text.begin(), text.end(), block.begin() + ptrdiff_t(shift));
  const auto run = [&](uint32_t features) {
    const CpuMask mask(features);
    return work(block.data() + shift, text.size());
  };
  const std::string plain = run(0);
  // A failed ASSERT leaves compare alone; the calling test goes on with its next comparison.
  for (const uint32_t features : kFeatures)
    ASSERT_TRUE(run(features) == plain) << what << ", " << text.size() << " bytes, features " << std::hex << features;
}

// The result carries the outcome too: + or - for the return value and ! for unconvertible
// characters. Two paths that write the same bytes but judge them differently thus still count as
// different.
Work conversion(uint32_t from, uint32_t to) {
  return [=](const char* text, size_t size) {
    LogNull log;
    DataBuffer out;
    EncodingConvert convert;
    convert.setErrorAction(1);
    convert.setErrorBytes("?", 1);
    const bool whole = convert.EncConvert(from, to, text, size, out, log);
    return std::string(out.view()) + (whole ? "+" : "-") + (convert.hasUnconvertible() ? "!" : "");
  };
}

// Round 51 gives 51 bytes, while round 100 gives 100 and up to 19,999 more, so short tails and
// long inner loops both get work.
size_t someLength(int round) { return size_t(round) % 300 + (round % 50 == 0 ? below(20'000) : 0); }

}  // namespace

TEST(VectorPaths, Unicode) {
  // Sorted by length in UTF-8, with the borders U+07FF, U+0800 and U+FFFF among them. A round
  // picks a stretch of neighbours, so its letters tend to be of like length.
  const std::vector<std::string> letters = {"a", " ", "é", "ÿ", "ю", "߿", "ࠀ", "€", "日", "\uFFFF", "😀", "\U0010FFFF"};
  const std::vector<std::string> damage = {"\0"s,
                                           "\x80",
                                           "\xBF",
                                           "\xC0\x80",
                                           "\xC1\xBF",
                                           "\xC3",
                                           "\xE2\x82",
                                           "\xE0\x9F\xBF",
                                           "\xED\xA0\x80",
                                           "\xF0\x9F",
                                           "\xF0\x8F\xBF\xBF",
                                           "\xF4\x90\x80\x80",
                                           "\xF8\x88\x80\x80\x80",
                                           "\xFF",
                                           "\u0085",
                                           "\xD8"};
  const Work toUtf16 = conversion(65001, 1200);
  for (int round = 0; round < 6000; round++) {
    const size_t first = below(letters.size()), kinds = 1 + below(letters.size() - first), length = someLength(round);
    // Two rounds in three repeat one letter, with a chance of 1 in 20 for a draw from the whole
    // stretch, which gives long runs broken at odd places.
    std::string text;
    while (text.size() < length) text += letters[round % 3 && below(20) ? first : first + below(kinds)];
    std::string utf16 = toUtf16(text.data(), text.size());
    // The text is still valid, so a single status sign stands behind the units; it has to go
    // before they serve as input.
    utf16.pop_back();
    // Replacing up to two bytes by a piece of another length can leave the UTF-16 with an odd size
    // or with shifted units.
    for (size_t count = below(3); count > 0; count--) {
      text.replace(below(text.size() + 1), below(3), damage[below(damage.size())]);
      utf16.replace(below(utf16.size() + 1), below(3), damage[below(damage.size())]);
    }
    const auto budget = uint32_t(below(2) ? 0 : 1 + below(text.size() + 1));
    compare(
        text, [=](const char* p, size_t n) { return std::to_string(isValidUtf8(p, n, budget)); }, "check");
    for (const uint32_t page : {1200, 1252, 28591}) {
      compare(text, conversion(65001, page), "from UTF-8");
      compare(text, conversion(page, 65001), "to UTF-8");
      // The conditionals keep a page from being converted to itself: page 1200 gets UTF-8 as its
      // partner.
      compare(utf16, conversion(page, page == 1200 ? 65001 : 1200), "to UTF-16");
      compare(utf16, conversion(1200, page == 1200 ? 65001 : page), "from UTF-16");
    }
  }
}

TEST(VectorPaths, Base64) {
  const auto inLines = [](uint32_t length) {
    return [length](const char* p, size_t n) {
      ContentCoding coding;
      coding.setLineLength(length);
      StringBuffer out;
      coding.encodeBase64(p, n, out);
      return std::string(out.view());
    };
  };
  const Work url = [](const char* p, size_t n) {
    StringBuffer out;
    ContentCoding::encodeBase64Url(p, n, out);
    return std::string(out.view());
  };
  const Work back = [](const char* p, size_t n) {
    DataBuffer out;
    ContentCoding::decodeBase64(p, n, out);
    return std::string(out.view());
  };
  // The order matters: "=" and the zero byte stand last and are drawn from in one round of eight.
  const std::vector<std::string> between = {"\r\n", "\n", " ", "-", "\xC3\xA9", "\x80", "=", "\0"s};
  for (int round = 0; round < 6000; round++) {
    std::string bytes(someLength(round), '\0');
    for (char& byte : bytes) byte = char(randomNumbers());
    const Work lines = inLines(uint32_t(round % 4 ? 76 : 10 + below(200)));
    compare(bytes, lines, "lines");
    compare(bytes, url, "URL");
    compare(bytes, back, "no base64");
    // Odd rounds use a limit that no text here reaches (at most 20,249 bytes, or 27,000
    // characters), so base64 without line ends is decoded too.
    std::string text = round % 2 ? inLines(1'000'000)(bytes.data(), bytes.size()) : lines(bytes.data(), bytes.size());
    EXPECT_EQ(back(text.data(), text.size()), bytes);
    for (size_t count = below(4); count > 0; count--)
      text.insert(below(text.size() + 1), between[below(round % 8 ? 6 : between.size())]);
    // After the insertions, agreement between the paths is asked for, not a certain result.
    compare(text, back, "decode");
  }
}
