/*
 * Unpacks two old methods of Zip, shrinking and imploding, into a DataBuffer. Both decoders draw
 * their bits from a BitReader and run until `size` bytes are out. Unshrink rebuilds its strings in
 * a ShrinkTable as the codes arrive, while Implode first loads its trees, in a fixed order, and
 * then copies literals and earlier output. Input that ends too soon stops the loop but still gives
 * true, so a caller learns from the output's length whether everything came; bits that make no
 * sense are refused with a log entry.
 */
#include "compress/zip_legacy.h"

#include <algorithm>
#include <bitset>
#include <string>

#include "core/bytes/data_buffer.h"
#include "core/log/log_base.h"
#include "core/log/refuse.h"

namespace tolvane {
namespace {

// The least significant bit comes first. Beyond the end there are zeros.
class BitReader {
 public:
  explicit BitReader(std::span<const uint8_t> bytes) : m_bytes(bytes) {}
  // Reading exactly to the end is not past it. As take() moves on even where there are no bytes,
  // asking after a read is enough.
  bool isPastEnd() const { return m_position > m_bytes.size() * 8; }

  uint32_t take(uint32_t count) {  // at most 16
    uint32_t word = 0;
    // Three bytes are enough: at most 7 bits are skipped and 16 taken.
    for (size_t i = 0, first = m_position / 8; i < 3 && first + i < m_bytes.size(); i++)
      word |= m_bytes[first + i] << 8 * i;
    word >>= m_position % 8;
    m_position += count;
    return word & ((1 << count) - 1);
  }

 private:
  std::span<const uint8_t> m_bytes;
  size_t m_position = 0;
};

// A Shannon-Fano tree. With all bits inverted, its codes are the canonical ones of their lengths.
class Tree {
 public:
  bool load(BitReader& in, uint32_t symbolCount, const char* name, LogBase& log) {
    uint8_t lengths[256];
    uint32_t given = 0;
    // Each run is one byte: 0x35 gives the length 6 to the next 4 symbols. Runs that go beyond
    // symbolCount are not stored, and the sum then fails the test below.
    for (uint32_t runs = in.take(8) + 1; runs && given <= symbolCount; runs--) {
      const uint32_t length = in.take(4) + 1, count = in.take(4) + 1;
      if ((given += count) <= symbolCount) std::fill_n(lengths + given - count, count, uint8_t(length));
    }
    if (given != symbolCount) {
      log.LogError("(Implode) ReadLengths failed.");
      return refuse((std::string("(Implode) Loading of ") + name + " failed.").c_str(), log);
    }
    uint32_t placed = 0;
    // Sorts the symbols by length and then by value, the order in which decode() numbers the
    // codes.
    for (uint32_t length = 1; length <= kMaxLength; length++) {
      for (uint32_t symbol = 0; symbol < symbolCount; symbol++) {
        if (lengths[symbol] == length) m_symbols[placed++] = uint8_t(symbol), m_counts[length]++;
      }
    }
    return true;
  }

  int decode(BitReader& in) const {  // -1 for bits that are no code
    for (uint32_t length = 1, rank = 0, shorter = 0; length <= kMaxLength; length++) {
      // rank is the place among the codes of this length, after those of shorter codes are taken
      // off. With one code of length 1 and two of length 2, the bit 1 gives m_symbols[0], the bits
      // 0 1 give m_symbols[1], and 0 0 give m_symbols[2].
      rank = 2 * rank + !in.take(1);
      if (rank < m_counts[length]) return m_symbols[shorter + rank];
      rank -= m_counts[length];
      shorter += m_counts[length];
    }
    return -1;
  }

 private:
  static constexpr uint32_t kMaxLength = 16;
  uint16_t m_counts[kMaxLength + 1] = {};
  uint8_t m_symbols[256] = {};
};

// The strings of shrinking: LZW whose full table is thinned out instead of emptied.
class ShrinkTable {
 public:
  static constexpr uint32_t kMaxWidth = 13, kEscape = 256;

  ShrinkTable() { std::fill_n(m_parents, kCodes, kFree); }

  // The string of a code, valid until the next call; empty when the way to its first byte is broken.
  std::span<const uint8_t> expand(uint32_t code) {
    // The string is written backwards from the end of the buffer, as the parents lead from its
    // last byte to its first.
    uint8_t *const end = m_string + kCodes, *start = end;
    for (; code > kEscape; code = m_parents[code]) {
      // After a thinning a code may become its own ancestor. The second test ends such a circle
      // and leaves room for the first byte.
      if (m_parents[code] == kFree || start == m_string + 1) return {};
      *--start = m_lastBytes[code];
    }
    *--start = uint8_t(code);
    return {start, end};
  }

  uint32_t nextFree() {  // kCodes when there is none
    while (m_nextFree < kCodes && m_parents[m_nextFree] != kFree) m_nextFree++;
    return m_nextFree;
  }
  void define(uint32_t code, uint32_t parent, uint8_t lastByte) {
    // Ignores kNone, before there is a previous string, and kCodes, when the table is full.
    if (code < kCodes) m_parents[code] = uint16_t(parent), m_lastBytes[code] = lastByte;
  }

  void freeLeaves() {
    // All parents are marked before anything is freed, so only the present leaves go, and not the
    // codes that become leaves by it.
    std::bitset<kCodes> hasChild;
    for (uint32_t code = kEscape + 1; code < kCodes; code++) {
      if (m_parents[code] != kFree) hasChild[m_parents[code]] = true;
    }
    for (uint32_t code = kEscape + 1; code < kCodes; code++) {
      if (!hasChild[code]) m_parents[code] = kFree;
    }
    // Freed codes may lie anywhere, so the search begins again at the lowest.
    m_nextFree = kEscape + 1;
  }

 private:
  static constexpr uint32_t kCodes = 1 << kMaxWidth;
  static constexpr uint16_t kFree = kCodes;
  uint32_t m_nextFree = kEscape + 1;
  uint16_t m_parents[kCodes];
  uint8_t m_lastBytes[kCodes] = {}, m_string[kCodes];
};

}  // namespace

bool Unshrink::Decode(std::span<const uint8_t> bytes, uint64_t size, DataBuffer& out, LogBase& log) {
  constexpr uint32_t kWiden = 1, kThinOut = 2, kNone = UINT32_MAX;
  BitReader in(bytes);
  ShrinkTable table;
  uint32_t width = 9, previous = kNone;
  uint8_t firstByte = 0;  // of the previous string
  while (size) {
    const uint32_t code = in.take(width);
    if (in.isPastEnd()) break;
    if (code == ShrinkTable::kEscape) {
      // The order after the escape has the current width; a wider code applies only from the next
      // one on.
      const uint32_t order = in.take(width);
      if (order == kThinOut) table.freeLeaves();
      if (order == kWiden && ++width > ShrinkTable::kMaxWidth)
        return refuse("The shrunk data asks for codes of 14 bits.", log);
      continue;
    }
    // The string may be the one that is just being defined, which begins as the previous one does.
    const uint32_t added = previous == kNone ? kNone : table.nextFree();
    // The codes 97 and 257 show why this comes first: 257 is defined as "a" plus "a" and can be
    // expanded at once.
    table.define(added, previous, firstByte);
    const std::span<const uint8_t> string = table.expand(code);
    if (string.empty()) return refuse("The shrunk data uses a code that stands for nothing.", "code", code, log);
    firstByte = string[0];
    // Now the true last byte is known: after the codes 97 and 98, 257 changes from "aa" to "ab".
    table.define(added, previous, firstByte);
    previous = code;
    // The last string may be longer than what is still wanted.
    const size_t count = std::min<uint64_t>(string.size(), size);
    if (!out.append(string.data(), count)) return false;
    size -= count;
  }
  return true;
}

bool Implode::Explode(std::span<const uint8_t> bytes, uint64_t size, bool largeDictionary, bool literalTree,
                      DataBuffer& out, LogBase& log) {
  constexpr int kLongerFollows = 63;
  // Without this the zeros beyond the end would be read as a tree of one length and refused.
  if (bytes.empty()) return true;
  BitReader in(bytes);
  Tree literals, lengths, distances;
  if (literalTree && !literals.load(in, 256, "LitTree", log)) return false;
  if (!lengths.load(in, 64, "LengthTree", log) || !distances.load(in, 64, "DistanceTree", log)) return false;

  // The buffer may hold earlier data; distances count only from here.
  const uint32_t lowBits = largeDictionary ? 7 : 6, start = out.getSize();
  for (uint64_t done = 0; done < size;) {
    if (in.take(1)) {
      const int literal = literalTree ? literals.decode(in) : int(in.take(8));
      // This comes before the test of the literal, so that data which ends early is not reported
      // as a bad tree.
      if (in.isPastEnd()) break;
      if (literal < 0) return refuse("Failed to read shannon-fano tree (1)", log);
      if (!out.appendChar(uint8_t(literal))) return false;
      done++;
      continue;
    }
    const uint32_t low = in.take(lowBits);
    const int high = distances.decode(in), coded = lengths.decode(in);
    // The code 63 is followed by a byte to add: with a literal tree and the byte 10 the length is
    // 63 + 3 + 10 = 76. If coded is -1 the sum is worthless, but it is refused before use.
    uint32_t length = coded + (literalTree ? 3 : 2) + (coded == kLongerFollows ? in.take(8) : 0);
    if (in.isPastEnd()) break;
    if (high < 0) return refuse("Failed to read shannon-fano tree (2)", log);
    if (coded < 0) return refuse("Failed to read shannon-fano tree (3)", log);
    // With 6 low bits, high 5 and low 9 give 5 * 64 + 9 + 1 = 330.
    const uint32_t distance = (high << lowBits) + low + 1;
    for (; length && done < size; length--, done++) {  // before the data there are zeros
      // One byte at a time, because a copy may overlap its own output: distance 1 repeats the last
      // byte. With done 3 and distance 5, two zeros come first and then the data from its start.
      if (!out.appendChar(distance > done ? 0 : out.byteAt(uint32_t(start + done - distance)))) return false;
    }
  }
  return true;
}

}  // namespace tolvane
