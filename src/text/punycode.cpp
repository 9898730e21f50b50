/*
 * Treats a text as a list of insertions: the ASCII characters stand first, and each other
 * character follows as a number that says what to insert and where. encode sorts these characters
 * and writes the numbers; decode reads them into Placed entries, which textOf moves to their final
 * places. Both directions must pass the same values to adaptedBias after each number, or they
 * would disagree about where the next one ends. The XString functions touch out only once the
 * whole text is converted.
 */
#include "text/punycode.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <string>
#include <string_view>
#include <vector>

#include "core/bytes/data_buffer.h"
#include "core/string/xstring.h"
#include "text/utf.h"

namespace tolvane {

namespace {

constexpr uint32_t kBase = 36, kMinThreshold = 1, kMaxThreshold = 26, kSkew = 38, kDamp = 700;
constexpr uint32_t kFirstBias = 72, kFirstCode = 128;

// count must be at least 1. The loop brings delta down to 455 or less, and each division by 35
// adds 36 to the bias. In "bücher" the first delta is 745 with 6 characters: 745 / 700 = 1, 1 / 6
// adds nothing, and 36 * 1 / 39 gives bias 0.
uint32_t adaptedBias(uint32_t delta, uint32_t count, bool first) {
  delta /= first ? kDamp : 2;
  delta += delta / count;
  uint32_t k = 0;
  for (; delta > (kBase - kMinThreshold) * kMaxThreshold / 2; k += kBase) delta /= kBase - kMinThreshold;
  return k + kBase * delta / (delta + kSkew);
}

uint32_t threshold(uint32_t k, uint32_t bias) { return k <= bias ? kMinThreshold : std::min(k - bias, kMaxThreshold); }

// Writes one number in digits whose worth depends on their place.
void writeNumber(uint32_t number, uint32_t bias, std::string& out) {
  const auto digit = [](uint32_t value) { return char(value < 26 ? 'a' + value : '0' + value - 26); };
  // A digit below its threshold ends the number, so no separator is needed. At bias 72 the
  // thresholds are 1, 1 and 26: 745 gives digit 10 (k) and leaves 21, which gives digit 21 (v) and
  // leaves 0, the last digit (a): "kva".
  for (uint32_t k = kBase;; k += kBase) {
    const uint32_t t = threshold(k, bias);
    if (number < t) break;
    out += digit(t + (number - t) % (kBase - t));
    number = (number - t) / (kBase - t);
  }
  out += digit(number);
}

int digitValue(char c) {
  if (c >= '0' && c <= '9') return c - '0' + 26;
  if (c >= 'a' && c <= 'z') return c - 'a';
  return c >= 'A' && c <= 'Z' ? c - 'A' : -1;
}

// Marks on the places of a text, counted in logarithmic time (a Fenwick tree). The textbook's way of going through the
// whole text for each character takes minutes for a megabyte.
class Places {
 public:
  explicit Places(size_t count) : m_sums(count + 1) {}

  void mark(size_t place) {
    for (size_t i = place + 1; i < m_sums.size(); i += i & -i) m_sums[i]++;
  }
  uint32_t markedBefore(size_t place) const {
    uint32_t count = 0;
    for (size_t i = place; i > 0; i &= i - 1) count += m_sums[i];
    return count;
  }
  size_t nthUnmarked(size_t n) const {  // from 0
    size_t place = 0;
    // A block with at most n unmarked places is skipped and its places are taken off n. With place
    // 1 of 4 marked and n = 1, the block of 4 has 3 and is not skipped, the block of 2 has 1 and
    // is, so the result is place 2.
    for (size_t step = std::bit_floor(m_sums.size()); step > 0; step /= 2) {
      if (place + step >= m_sums.size() || step - m_sums[place + step] > n) continue;
      place += step;
      n -= step - m_sums[place];
    }
    return place;
  }

 private:
  std::vector<uint32_t> m_sums;
};

// The order of the fields matters: the default comparison sorts by code, then by place, as encode
// needs.
struct Placed {
  uint32_t code, place;
  auto operator<=>(const Placed&) const = default;
};

// The characters beyond ASCII are inserted from the smallest on. A number says how far the next insertion lies from the
// last one, where passing the end of the text counts the character up.
bool encode(const std::vector<uint32_t>& text, std::string& out) {
  Places written(text.size());
  std::vector<Placed> others;
  for (uint32_t place = 0; place < text.size(); place++) {
    if (text[place] < kFirstCode) {
      out += char(text[place]);
      written.mark(place);
    } else {
      others.push_back({text[place], place});
    }
  }
  std::sort(others.begin(), others.end());
  uint32_t count = uint32_t(out.size()), lastCode = kFirstCode, behindLast = 0, bias = kFirstBias;
  if (count) out += '-';
  for (const auto [code, place] : others) {
    const uint32_t at = written.markedBefore(place);
    // This can't fall below zero: equal codes come in rising places, and a higher code adds at
    // least count, which exceeds behindLast. For the ü of "bücher" it is (252 - 128) * 6 + 1 - 0 =
    // 745.
    const uint64_t delta = uint64_t(code - lastCode) * ++count + at - behindLast;
    if (delta > UINT32_MAX) return false;
    writeNumber(uint32_t(delta), bias, out);
    // behindLast is 0 only before the first insertion, as it is at + 1 afterwards.
    bias = adaptedBias(uint32_t(delta), count, behindLast == 0);
    written.mark(place);
    lastCode = code;
    behindLast = at + 1;
  }
  return true;
}

// The last insertion has its final place, and each earlier one counts only the places that the later ones left free.
std::vector<uint32_t> textOf(const std::vector<Placed>& insertions) {
  std::vector<uint32_t> text(insertions.size());
  Places taken(text.size());
  for (size_t i = insertions.size(); i-- > 0;) {
    const size_t place = taken.nthUnmarked(insertions[i].place);
    text[place] = insertions[i].code;
    taken.mark(place);
  }
  return text;
}

bool decode(std::string_view text, std::vector<Placed>& out) {
  // The last hyphen counts, because the ASCII part may hold hyphens too. One at the very start is
  // no delimiter and then fails as a digit.
  const size_t delimiter = text.rfind('-');
  if (delimiter != std::string_view::npos && delimiter > 0) {
    for (const char c : text.substr(0, delimiter)) {
      if (uint8_t(c) >= kFirstCode) return false;
      out.push_back({uint8_t(c), uint32_t(out.size())});
    }
    text.remove_prefix(delimiter + 1);
  }
  uint64_t next = kFirstCode, at = 0;
  uint32_t bias = kFirstBias;
  for (size_t i = 0; i < text.size();) {
    const uint64_t before = at;
    uint64_t weight = 1;
    for (uint32_t k = kBase;; k += kBase) {
      const int digit = i < text.size() ? digitValue(text[i++]) : -1;
      if (digit < 0) return false;
      at += uint64_t(digit) * weight;
      if (at > UINT32_MAX) return false;
      const uint32_t t = threshold(k, bias);
      if (uint32_t(digit) < t) break;
      weight *= kBase - t;
      if (weight > UINT32_MAX) return false;
    }
    const uint32_t count = uint32_t(out.size()) + 1;
    bias = adaptedBias(uint32_t(at - before), count, before == 0);
    // Splits the sum that encode made: 745 / 6 raises the code by 124 to 252, and 745 % 6 is place
    // 1.
    next += at / count;
    at %= count;
    if (next > 0x10FFFF || (next >= 0xD800 && next < 0xE000)) return false;
    out.push_back({uint32_t(next), uint32_t(at++)});
  }
  return true;
}

}  // namespace

bool punycodeEncodeUtf32(const DataBuffer& codePoints, DataBuffer& out) {
  out.clear();
  std::vector<uint32_t> text(codePoints.getSize() / 4);
  if (!text.empty()) std::memcpy(text.data(), codePoints.getData(), text.size() * 4);
  std::string encoded;
  return encode(text, encoded) && out.append(encoded);
}

bool punycodeEncode(const XString& text, XString& out, LogBase&) {
  DataBuffer codePoints, encoded;
  // Bytes that are no UTF-8 are left out.
  const auto* p = reinterpret_cast<const uint8_t*>(text.getUtf8());
  for (const uint8_t* const end = p + text.getSizeUtf8(); p < end;) {
    uint32_t c;
    const int length = utf::readUtf8(p, end, c);
    if (length && !codePoints.append(&c, sizeof c)) return false;
    p += std::max(length, 1);
  }
  return punycodeEncodeUtf32(codePoints, encoded) && out.appendUtf8N(encoded.view().data(), encoded.getSize());
}

bool punycodeDecode(const XString& text, XString& out, LogBase&) {
  std::vector<Placed> insertions;
  if (!decode(text.view(), insertions)) return false;
  std::string utf8;
  for (const uint32_t c : textOf(insertions)) {
    uint8_t bytes[4];
    utf8.append(reinterpret_cast<const char*>(bytes), size_t(utf::storeUtf8(bytes, c) - bytes));
  }
  return out.appendUtf8N(utf8.data(), utf8.size());
}

}  // namespace tolvane
