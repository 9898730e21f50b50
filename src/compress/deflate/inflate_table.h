// The tables by which the deflate decoder turns the next bits of its input into a symbol.
#pragma once
#include <cstdint>

#include "compress/deflate/deflate_format.h"

namespace tolvane::deflate {

// An entry holds, from its lowest bit on:
//    8 bits  how much input the symbol takes, extra bits included; 0 in a special entry
//    5 bits  the length of its code; in a link, the width of the second table
//    3 bits  kLiteral, kSpecial, kLength
//   16 bits  the literal, the base of the length or distance, or what is special about it
namespace entry {
constexpr uint32_t kLiteral = 1 << 13, kSpecial = 1 << 14, kLength = 1 << 15;
// From kFirstLink on, the value is the place of a second table, for codes that are longer than the first is wide.
enum Special : uint32_t { kInvalid, kEnd, kReserved, kLongLength, kFirstLink };

constexpr uint32_t totalBits(uint32_t e) { return e & 0xFF; }
constexpr uint32_t codeBits(uint32_t e) { return e >> 8 & 0x1F; }
constexpr uint32_t value(uint32_t e) { return e >> 16; }
constexpr bool isLink(uint32_t e) { return (e & kSpecial) && value(e) >= kFirstLink; }
// The literal, length or distance, from the input that begins with its code. The shift takes in kLiteral, as the
// processor's does: a literal has no extra bits to lose.
constexpr uint32_t number(uint32_t e, uint64_t bits) {
  return value(e) + uint32_t((bits & ((uint64_t{1} << totalBits(e)) - 1)) >> (e >> 8 & 63));
}
}  // namespace entry

// Fills a table whose first level is rootBits wide. meanings has each symbol's entry without its code.
bool buildDecodeTable(const uint8_t* lengths, uint32_t count, const uint32_t* meanings, uint32_t rootBits,
                      uint32_t* table);

template <uint32_t kRootBits, uint32_t kEntries>
class DecodeTable {
 public:
  // False when there are more codes than their lengths allow. Fewer are accepted: the others decode as kInvalid.
  bool build(const uint8_t* lengths, uint32_t count, const uint32_t* meanings) {
    return buildDecodeTable(lengths, count, meanings, kRootBits, m_entries);
  }
  uint32_t first(uint64_t bits) const { return m_entries[bits & ((1 << kRootBits) - 1)]; }
  uint32_t follow(uint32_t link, uint64_t bits) const {
    return m_entries[entry::value(link) + (bits >> kRootBits & ((1u << entry::codeBits(link)) - 1))];
  }
  uint32_t find(uint64_t bits) const {
    const uint32_t e = first(bits);
    return entry::isLink(e) ? follow(e, bits) : e;
  }

 private:
  uint32_t m_entries[kEntries];
};

// Every second table but the last holds two codes at least, so 2048 + 145 * 16 entries would do. The size is that which
// lets the flag of a length lead from one table to the other.
using SymbolTable = DecodeTable<11, entry::kLength / sizeof(uint32_t)>;

struct BlockTables {
  // lengths has those of the literals and lengths, then those of the distances.
  bool build(const uint8_t* lengths, uint32_t numLitLen, uint32_t numDistances, bool deflate64);
  static const BlockTables& fixed(bool deflate64);

  // The table for the symbol behind that of this entry.
  const SymbolTable& after(uint32_t e) const {
    const char* table = reinterpret_cast<const char*>(this) + (e & entry::kLength);
    __asm__("" : "+r"(table));  // or the compiler adds the index first, which is known last
    return *reinterpret_cast<const SymbolTable*>(table);
  }

  SymbolTable litLen, distance;
};

// Finds several literals at a time, for blocks that hold little else.
template <class Entry, uint32_t kBits, uint32_t kMost>
class LiteralGroups {
 public:
  static constexpr uint32_t kWidth = kBits;

  // What the next bits begin with. From the lowest bit on: 8 bits for how much input it takes, 8 for how many literals
  // (0: something else comes), and the literals.
  Entry first(uint64_t bits) const { return m_entries[bits & ((1 << kBits) - 1)]; }
  void build(const SymbolTable& litLen);

 private:
  Entry m_entries[1 << kBits];
};
using LiteralPairs = LiteralGroups<uint32_t, 12, 2>;
using ShortLiterals = LiteralGroups<uint64_t, 10, 5>;  // of two bits or so, as in DNA

// The code in which a block's header gives the lengths of the other two. An entry's value is the symbol.
struct HeaderTable : DecodeTable<kMaxHeaderCodeLength, 1 << kMaxHeaderCodeLength> {
  bool build(const uint8_t* lengths);
};

}  // namespace tolvane::deflate
