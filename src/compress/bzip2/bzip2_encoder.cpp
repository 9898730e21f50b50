// Every choice here, down to the ties between equal weights, is the one that the bzip2 program makes, so its files and
// ours can be compared byte for byte. They differ in two cases, and are as valid: codes may be as long as the format
// allows (the program stops at 17 bits), and of the equal rotations of a periodic block another may be named.
#include "compress/bzip2/bzip2_encoder.h"

#include <utility>

#include "core/bytes/byte_order.h"

namespace tolvane {

using namespace bzip2;

namespace {

constexpr uint32_t kMaxRun = 255;

// The lightest node first. The low byte of a weight is the depth of the node's subtree.
class NodeHeap {
 public:
  struct Node {
    uint32_t weight, number;
  };
  uint32_t size() const { return m_size; }

  void push(Node node) {
    uint32_t at = ++m_size;
    for (; node.weight < m_nodes[at / 2].weight; at /= 2) m_nodes[at] = m_nodes[at / 2];
    m_nodes[at] = node;
  }

  Node pop() {
    const Node top = m_nodes[1], last = m_nodes[m_size--];
    uint32_t at = 1;
    for (uint32_t child = 2; child <= m_size; at = child, child *= 2) {
      child += child < m_size && m_nodes[child + 1].weight < m_nodes[child].weight;
      if (last.weight < m_nodes[child].weight) break;
      m_nodes[at] = m_nodes[child];
    }
    m_nodes[at] = last;
    return top;
  }

 private:
  Node m_nodes[kMaxAlphabet + 2] = {};  // the first has no weight and stops what moves up
  uint32_t m_size = 0;
};

void buildCodeLengths(uint8_t* lengths, const uint32_t* frequencies, uint32_t alphabetSize) {
  uint32_t weights[kMaxAlphabet];
  for (uint32_t i = 0; i < alphabetSize; i++) weights[i] = std::max(frequencies[i], 1u);
  for (;;) {
    NodeHeap heap;
    for (uint32_t i = 0; i < alphabetSize; i++) heap.push({weights[i] << 8, i});
    uint16_t parents[2 * kMaxAlphabet];
    uint32_t nodes = alphabetSize;
    for (; heap.size() > 1; nodes++) {
      const NodeHeap::Node a = heap.pop(), b = heap.pop();
      parents[a.number] = parents[b.number] = uint16_t(nodes);
      heap.push({((a.weight & ~255u) + (b.weight & ~255u)) | (1 + std::max(a.weight & 255, b.weight & 255)), nodes});
    }
    uint8_t depths[2 * kMaxAlphabet] = {};
    for (int32_t i = int32_t(nodes) - 2; i >= 0; i--) depths[i] = depths[parents[i]] + 1;
    std::copy_n(depths, alphabetSize, lengths);
    if (*std::max_element(lengths, lengths + alphabetSize) <= kMaxCodeLength) return;
    for (uint32_t i = 0; i < alphabetSize; i++) weights[i] = 1 + weights[i] / 2;
  }
}

// The Huffman tables of a block, and which of them codes each group of symbols.
class CodeTables {
 public:
  CodeTables(std::span<const uint16_t> symbols, uint32_t alphabetSize)
      : selectors((symbols.size() + kGroupSize - 1) / kGroupSize), m_symbols(symbols), m_alphabetSize(alphabetSize) {
    for (const size_t limit : {200, 600, 1200, 2400}) count += symbols.size() >= limit;
    divideAlphabet();
    for (int pass = 0; pass < 4; pass++) refine();
  }

  std::span<const uint16_t> group(size_t number) const {
    return m_symbols.subspan(number * kGroupSize, std::min<size_t>(kGroupSize, m_symbols.size() - number * kGroupSize));
  }

  void assignCanonicalCodes(uint32_t table, uint32_t* codes) const {
    uint32_t next[kMaxCodeLength + 2] = {};
    for (uint32_t i = 0; i < m_alphabetSize; i++) next[lengths[table][i] + 1]++;
    for (uint32_t length = 2; length <= kMaxCodeLength; length++) next[length] = (next[length] + next[length - 1]) * 2;
    for (uint32_t i = 0; i < m_alphabetSize; i++) codes[i] = next[lengths[table][i]]++;
  }

  uint32_t count = 2;
  uint8_t lengths[kMaxTables][kMaxAlphabet] = {};
  std::vector<uint8_t> selectors;

 private:
  // To begin with, each table favours a range of the symbols, all about equally frequent.
  void divideAlphabet() {
    uint32_t frequencies[kMaxAlphabet] = {};
    for (const uint16_t symbol : m_symbols) frequencies[symbol]++;
    uint32_t left = uint32_t(m_symbols.size()), first = 0;
    for (uint32_t tables = count; tables > 0; tables--) {
      uint32_t end = first, sum = 0;
      while (sum < left / tables && end < m_alphabetSize) sum += frequencies[end++];
      if (end > first + 1 && tables != count && tables != 1 && (count - tables) % 2) sum -= frequencies[--end];
      for (uint32_t i = 0; i < m_alphabetSize; i++) lengths[tables - 1][i] = i >= first && i < end ? 0 : 15;
      first = end;
      left -= sum;
    }
  }

  // Each group picks its cheapest table, and each table is fitted to the groups that picked it.
  void refine() {
    using Costs = uint16_t __attribute__((vector_size(16)));  // under all tables at once
    Costs costOf[kMaxAlphabet] = {};
    for (uint32_t table = 0; table < count; table++) {
      for (uint32_t i = 0; i < m_alphabetSize; i++) costOf[i][table] = lengths[table][i];
    }
    uint32_t frequencies[kMaxTables][kMaxAlphabet] = {};
    for (size_t number = 0; number < selectors.size(); number++) {
      Costs costs = {};
#pragma GCC unroll 5
      for (const uint16_t symbol : group(number)) costs += costOf[symbol];
      uint32_t best = UINT32_MAX;
      for (uint32_t table = 0; table < count; table++) best = std::min(best, uint32_t(costs[table]) << 8 | table);
      selectors[number] = uint8_t(best);
#pragma GCC unroll 5
      for (const uint16_t symbol : group(number)) frequencies[uint8_t(best)][symbol]++;
    }
    for (uint32_t table = 0; table < count; table++)
      buildCodeLengths(lengths[table], frequencies[table], m_alphabetSize);
  }

  std::span<const uint16_t> m_symbols;
  uint32_t m_alphabetSize;
};

}  // namespace

Bzip2Encoder::Bzip2Encoder(uint32_t blockSize) : m_blockMax(blockSize * kBlockUnit - 19) {
  reserveOutput(4);
  for (const char c : {'B', 'Z', 'h', char('0' + blockSize)}) putBits(8, uint8_t(c));
}

void Bzip2Encoder::reserveOutput(size_t bytes) {
  const size_t needed = m_outputSize + bytes + sizeof m_bits + 1;
  if (m_output.size() < needed) m_output.resize(needed);
}

inline void Bzip2Encoder::putBits(uint32_t count, uint64_t value) {
  const uint64_t bits = m_bits << count | value;
  const uint32_t total = m_bitCount + count;
  const size_t size = m_outputSize;
  writeUint64(false, bits << (64 - total), m_output.data() + size);
  m_outputSize = size + total / 8;
  m_bitCount = total % 8;
  m_bits = bits;
}

std::span<const uint8_t> Bzip2Encoder::takeOutput() { return {m_output.data(), std::exchange(m_outputSize, 0)}; }

void Bzip2Encoder::flushRun() {
  m_block.insert(m_block.end(), std::min(m_runLength, kRunThreshold), m_runByte);
  if (m_runLength >= kRunThreshold) m_block.push_back(uint8_t(m_runLength - kRunThreshold));
  m_runLength = 0;
}

size_t Bzip2Encoder::take(const uint8_t* data, size_t length) {
  const uint8_t carriedByte = m_runByte;
  const size_t carried = m_runLength;
  size_t taken = 0;
  while (taken < length && m_block.size() < m_blockMax) {
    while (taken < length && data[taken] == m_runByte && m_runLength < kMaxRun) taken++, m_runLength++;
    if (taken == length) break;
    flushRun();
    // What stands before the next long run is stored as it is, but for the bytes that may go on behind the limit.
    const size_t limit = std::min(length - taken, m_blockMax - std::min<size_t>(m_blockMax, m_block.size()));
    size_t plain = findRun(data + taken, limit);
    if (plain == limit && plain) {
      for (plain--; plain && data[taken + plain - 1] == data[taken + plain];) plain--;
    }
    m_block.insert(m_block.end(), data + taken, data + taken + plain);
    taken += plain;
    m_runByte = data[taken++];
    m_runLength = 1;
  }

  // The CRC covers what the block holds: the run that was open before, and not the one that is open now.
  if (carried + taken > m_runLength) {
    uint8_t run[kMaxRun];
    std::memset(run, carriedByte, carried);
    m_blockCrc.add(run, carried);
    m_blockCrc.add(data, taken - m_runLength);
  }
  if (m_block.size() >= m_blockMax) writeBlock();
  return taken;
}

void Bzip2Encoder::finish() {
  uint8_t run[kMaxRun];
  std::memset(run, m_runByte, m_runLength);
  m_blockCrc.add(run, m_runLength);
  flushRun();
  if (!m_block.empty()) writeBlock();
  reserveOutput(11);
  putBits(48, kEndMagic);
  putBits(32, m_streamCrc);
  if (m_bitCount) putBits(8 - m_bitCount, 0);
}

void Bzip2Encoder::writeBlock() {
  const uint32_t crc = std::exchange(m_blockCrc, {}).value();
  m_streamCrc = addToStreamCrc(m_streamCrc, crc);
  const uint32_t originRow = m_sorter.sortBlock(m_block.data(), uint32_t(m_block.size()));

  bool used[256] = {};
  for (const uint8_t byte : m_block) used[byte] = true;
  RecentBytes recent;
  for (uint32_t byte = 0; byte < 256; byte++) {
    if (used[byte]) recent.append(uint8_t(byte));
  }
  mtfEncodeBlock(recent);
  m_block.clear();

  constexpr size_t kMostForTables = 64 + kMaxTables * kMaxAlphabet * 2 * kMaxCodeLength / 8;
  reserveOutput(kMostForTables + m_symbols.size() * (kMaxCodeLength + 1) / 8);
  putBits(48, kBlockMagic);
  putBits(32, crc);
  putBits(1 + 24, originRow);  // not randomised
  writeUsedBytes(used);
  writeSymbols(recent.size() + 2);
}

void Bzip2Encoder::mtfEncodeBlock(RecentBytes recent) {
  m_symbols.resize(m_block.size() + 1);
  uint16_t* next = m_symbols.data();
  uint32_t repeats = 0;
  const auto putRepeats = [&] {  // the symbols 0 and 1 are digits worth 1 and 2, the least significant first
    for (; repeats; repeats = (repeats - 1) / 2) *next++ = (repeats - 1) % 2;
  };
  uint8_t front = recent.at(0);
  for (const uint8_t byte : m_block) {
    if (byte == front) {
      repeats++;
      continue;
    }
    putRepeats();
    const uint32_t place = recent.placeOf(byte);
    recent.moveToFront(place, byte);
    front = byte;
    *next++ = uint16_t(place + 1);
  }
  putRepeats();
  *next++ = uint16_t(recent.size() + 1);  // the end of the block
  m_symbols.resize(next - m_symbols.data());
}

void Bzip2Encoder::writeUsedBytes(const bool used[256]) {
  uint16_t ranges[16] = {};
  for (uint32_t byte = 0; byte < 256; byte++) ranges[byte / 16] |= used[byte] << (15 - byte % 16);
  for (const uint16_t range : ranges) putBits(1, range != 0);
  for (const uint16_t range : ranges) {
    if (range) putBits(16, range);
  }
}

void Bzip2Encoder::writeSymbols(uint32_t alphabetSize) {
  const CodeTables tables(m_symbols, alphabetSize);
  putBits(3, tables.count);
  putBits(15, tables.selectors.size());
  RecentBytes recent;
  for (uint8_t table = 0; table < tables.count; table++) recent.append(table);
  for (const uint8_t table : tables.selectors) {
    const uint32_t place = recent.placeOf(table);
    recent.moveToFront(place, table);
    putBits(place + 1, (2u << place) - 2);  // in unary
  }

  uint32_t codes[kMaxTables][kMaxAlphabet];
  for (uint32_t table = 0; table < tables.count; table++) {
    tables.assignCanonicalCodes(table, codes[table]);
    uint32_t length = tables.lengths[table][0];
    putBits(5, length);
    for (uint32_t i = 0; i < alphabetSize; i++) {
      for (; length < tables.lengths[table][i]; length++) putBits(2, 0b10);
      for (; length > tables.lengths[table][i]; length--) putBits(2, 0b11);
      putBits(1, 0);
    }
  }

  for (size_t number = 0; number < tables.selectors.size(); number++) {
    const uint8_t* const lengths = tables.lengths[tables.selectors[number]];
    const uint32_t* const code = codes[tables.selectors[number]];
    const std::span<const uint16_t> group = tables.group(number);
    for (size_t i = 0; i + 1 < group.size(); i += 2) {
      const uint16_t a = group[i], b = group[i + 1];
      putBits(lengths[a] + lengths[b], uint64_t(code[a]) << lengths[b] | code[b]);
    }
    if (group.size() % 2) putBits(lengths[group.back()], code[group.back()]);
  }
}

}  // namespace tolvane
