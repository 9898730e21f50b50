/*
 * Turns the code lengths of a deflate block into lookup tables whose 32-bit entries hold a
 * symbol's meaning and how many bits it takes. The meanings are worked out at compile time. At run
 * time the symbols are sorted by code, and buildDecodeTable joins each meaning with its code
 * length and spreads it over all the places it fits. BlockTables and HeaderTable feed that
 * function with their own meanings. LiteralGroups are derived from a finished litLen table, so
 * they have to be built after it and again whenever it changes.
 */
#include "compress/deflate/inflate_table.h"

#include <algorithm>
#include <span>

namespace tolvane::deflate {
namespace {

constexpr uint32_t plain(uint32_t value, uint32_t extraBits) { return value << 16 | extraBits; }
constexpr uint32_t special(uint32_t what) { return what << 16 | entry::kSpecial; }
// A plain meaning of value 11 with 1 extra bit, under a code of 7 bits, becomes 11 << 16 | 7 << 8
// | 8: the low byte counts code and extra bits together. A special one keeps 0 there. For a link,
// length is the width of its second table.
constexpr uint32_t withCode(uint32_t meaning, uint32_t length) {
  return meaning + (length << 8) + (meaning & entry::kSpecial ? 0 : length);
}

struct Meanings {
  uint32_t litLen[kNumLitLen], distance[kNumDistances];
};

constexpr Meanings makeMeanings(bool deflate64) {
  Meanings m{};
  for (uint32_t s = 0; s < kNumLitLen; s++) {
    m.litLen[s] = s < kEndOfBlock                 ? plain(s, 0) | entry::kLiteral
                  : s == kEndOfBlock              ? special(entry::kEnd)
                  : s > kLastLength               ? special(entry::kReserved)
                  : s == kLastLength && deflate64 ? special(entry::kLongLength)
                                                  : plain(lengthBase(s), lengthExtraBits(s)) | entry::kLength;
  }
  for (uint32_t s = 0; s < kNumDistances; s++) {
    const bool exists = s < kUsedDistances || deflate64;
    // Without kLength, after() leads from a distance back to litLen; the flag on the lengths above
    // leads to the distances.
    m.distance[s] = exists ? plain(distanceBase(s), distanceExtraBits(s)) : special(entry::kInvalid);
  }
  return m;
}

constexpr Meanings kMeanings[] = {makeMeanings(false), makeMeanings(true)};

constexpr auto kHeaderMeanings = [] {
  std::array<uint32_t, kNumHeaderSymbols> m{};
  for (uint32_t s = 0; s < m.size(); s++) m[s] = plain(s, s < kRepeatLast ? 0 : kRepeatBits[s - kRepeatLast]);
  return m;
}();

// The symbols in the order of their codes.
struct SortedSymbols {
  SortedSymbols(const uint8_t* lengths, uint32_t count) {
    // A short block uses few of the symbols. Counting the others too, each would wait for the one before.
    uint16_t used[kNumLitLen];
    uint32_t numUsed = 0;
#pragma GCC unroll 4
    for (uint32_t s = 0; s < count; s++) {
      used[numUsed] = uint16_t(s);
      // Each symbol is stored, but the place moves on only if it has a code, so the next one
      // overwrites an unused one.
      numUsed += lengths[s] != 0;
    }
    for (const uint16_t s : std::span(used, numUsed)) perLength[lengths[s]]++;
    uint32_t next[kMaxCodeLength + 1], place = 0;
    for (uint32_t length = 1; length <= kMaxCodeLength; length++) {
      next[length] = place;
      place += perLength[length];
      // Lengths 1, 2 and 2 take 1/2 + 1/4 + 1/4 of the space, which is exactly 1 <<
      // kMaxCodeLength. A smaller sum leaves some inputs without a symbol.
      codeSpace += perLength[length] << (kMaxCodeLength - length);
      if (perLength[length]) longest = length;
    }
    // Within a length the symbols stay in rising order, as deflate assigns its codes.
    for (const uint16_t s : std::span(used, numUsed)) symbols[next[lengths[s]]++] = s;
  }

  uint32_t perLength[kMaxCodeLength + 1] = {};
  uint32_t longest = 0, codeSpace = 0;
  uint16_t symbols[kNumLitLen];
};

}  // namespace

bool buildDecodeTable(const uint8_t* lengths, uint32_t count, const uint32_t* meanings, uint32_t rootBits,
                      uint32_t* table) {
  const SortedSymbols sorted(lengths, count);
  // This comes before any write: with too many codes, code would outgrow its length and index
  // beyond the table.
  if (sorted.codeSpace > 1 << kMaxCodeLength) return false;
  const uint16_t* symbol = sorted.symbols;
  uint32_t code = 0, length = 1;

  // The table doubles with each length, which repeats the shorter codes wherever they belong.
  table[0] = special(entry::kInvalid);
  // With lengths 1, 2, 2 for A, B, C, the first round gives [A, invalid]. The second copies that
  // to [A, invalid, A, invalid], then puts B (10, reversed 01) at 1 and C (11) at 3. The loop goes
  // on to rootBits even when the longest code is shorter, so that the whole first level is filled.
  for (; length <= rootBits; length++, code *= 2) {
    const uint32_t half = 1 << (length - 1);
    std::copy_n(table, half, table + half);
    for (uint32_t n = sorted.perLength[length]; n; n--)
      table[reverseCode(code++, length)] = withCode(meanings[*symbol++], length);
  }

  uint32_t used = 1 << rootBits;
  for (; length <= sorted.longest; length++, code *= 2) {
    const uint32_t width = sorted.longest - rootBits, size = 1 << width;
    for (uint32_t n = sorted.perLength[length]; n; n--) {
      const uint32_t bits = reverseCode(code++, length), e = withCode(meanings[*symbol++], length);
      uint32_t& link = table[bits & ((1 << rootBits) - 1)];
      // The first long code with these low bits opens the second table. No shorter code can own
      // the place, since none is a prefix of another, so it still holds kInvalid.
      if (!entry::isLink(link)) {
        link = withCode(special(used), width);
        std::fill_n(table + used, size, special(entry::kInvalid));
        used += size;
      }
      // With rootBits 11 and a longest code of 15, a second table has 16 entries, and a code of 13
      // bits fills every fourth of them.
      for (uint32_t i = bits >> rootBits; i < size; i += 1 << (length - rootBits)) table[entry::value(link) + i] = e;
    }
  }
  return true;
}

bool BlockTables::build(const uint8_t* lengths, uint32_t numLitLen, uint32_t numDistances, bool deflate64) {
  // If the distances fail, litLen has already been overwritten.
  return litLen.build(lengths, numLitLen, kMeanings[deflate64].litLen) &&
         distance.build(lengths + numLitLen, numDistances, kMeanings[deflate64].distance);
}

const BlockTables& BlockTables::fixed(bool deflate64) {
  static const struct Both {
    // The first call builds both sets, and C++ makes other threads wait for it.
    Both() {
      for (const bool wide : {false, true}) tables[wide].build(kFixedLengths.data(), kNumLitLen, kNumDistances, wide);
    }
    BlockTables tables[2];
  } both;
  return both.tables[deflate64];
}

template <class Entry, uint32_t kBits, uint32_t kMost>
void LiteralGroups<Entry, kBits, kMost>::build(const SymbolTable& litLen) {
  for (uint32_t bits = 0; bits < 1 << kBits; bits++) {
    uint32_t used = 0, count = 0;
    Entry literals = 0;
    bool fits = true;
#pragma GCC unroll 8
    for (uint32_t i = 0; i < kMost; i++) {
      const uint32_t e = litLen.first(bits >> used), end = used + entry::totalBits(e);
      // Above the kBits known bits the shift brings in zeros, which may pass for part of a code.
      // The check of end drops such a match, and once fits is false it stays so.
      fits = fits && e & entry::kLiteral && end <= kBits;
      literals |= Entry{fits ? entry::value(e) : 0} << 8 * i;
      used = fits ? end : used;
      count += fits;
    }
    // Literals 0x61 in 5 bits and 0x62 in 7 give the pair entry 0x6261020C: two literals, 12 bits.
    // Were the second code 8 bits long, the entry would be 0x00610105.
    m_entries[bits] = literals << 16 | count << 8 | used;
  }
}
// build is defined here and not in the header, so each size in use needs its line.
template class LiteralGroups<uint32_t, 12, 2>;
template class LiteralGroups<uint64_t, 10, 5>;

bool HeaderTable::build(const uint8_t* lengths) {
  return DecodeTable::build(lengths, kNumHeaderSymbols, kHeaderMeanings.data());
}

}  // namespace tolvane::deflate
