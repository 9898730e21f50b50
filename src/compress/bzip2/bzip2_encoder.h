// Writes one bzip2 stream from bytes that come in pieces of any size. One thread at a time may use an object.
#pragma once
#include <span>
#include <vector>

#include "compress/bzip2/block_sort.h"
#include "compress/bzip2/bzip2_format.h"

namespace tolvane {

class Bzip2Encoder {
 public:
  explicit Bzip2Encoder(uint32_t blockSize);  // 1 to 9, in units of 100,000 bytes

  // Takes bytes until a block is full, which it then codes. The result says how many it took.
  size_t take(const uint8_t* data, size_t length);
  void finish();
  // What was coded since the last call; valid until the next call of any method.
  std::span<const uint8_t> takeOutput();

 private:
  void flushRun();
  void writeBlock();
  void mtfEncodeBlock(bzip2::RecentBytes recent);
  void writeSymbols(uint32_t alphabetSize);
  void writeUsedBytes(const bool used[256]);
  void reserveOutput(size_t bytes);
  void putBits(uint32_t count, uint64_t value);  // at most 56

  const uint32_t m_blockMax;
  std::vector<uint8_t> m_block;
  uint8_t m_runByte = 0;  // the last bytes of the input, which further ones may yet join
  uint32_t m_runLength = 0;
  bzip2::BlockCrc m_blockCrc;
  uint32_t m_streamCrc = 0;

  BlockSorter m_sorter;
  std::vector<uint16_t> m_symbols;

  std::vector<uint8_t> m_output;
  size_t m_outputSize = 0;
  uint64_t m_bits = 0;  // the lowest m_bitCount of them wait for a whole byte
  uint32_t m_bitCount = 0;
};

}  // namespace tolvane
