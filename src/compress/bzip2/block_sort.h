// The Burrows-Wheeler transform: the last bytes of all rotations of a block, in the sorted order of the rotations.
// Both directions take linear time whatever the bytes are. An object keeps its working memory for the next block and
// belongs to one thread at a time.
#pragma once
#include <cstdint>
#include <memory>
#include <vector>

namespace tolvane {

// Working memory that grows on demand. It is not cleared: pages that nobody needs are never touched.
template <class T>
class Scratch {
 public:
  T* roomFor(size_t count) {
    if (count > m_count) m_items.reset(new T[count]), m_count = count;
    return m_items.get();
  }
  T* data() const { return m_items.get(); }

 private:
  std::unique_ptr<T[]> m_items;
  size_t m_count = 0;
};

class BlockSorter {
 public:
  // Replaces the block by its transform. The result is the row of the rotation that is the block itself.
  uint32_t sortBlock(uint8_t* block, uint32_t length);

 private:
  Scratch<uint8_t> m_text;
  Scratch<int32_t> m_suffixes, m_spare;
};

class BlockUnsorter {
 public:
  // Replaces a transform by its block. Any bytes are allowed; the length is below 2^24, the row below the length, and
  // `counts` says how often each value occurs.
  void unsortBlock(uint8_t* block, uint32_t length, uint32_t originRow, const uint32_t counts[256]);

 private:
  struct Stretch {
    uint32_t start = 0, length = 0;  // in m_stretchBytes
    uint32_t nextRow = 0;
  };
  void walkStretches(uint32_t length);

  Scratch<uint32_t> m_links;  // for each row: the next row, and below it the byte that leads there
  std::vector<Stretch> m_stretches;
  Scratch<uint8_t> m_stretchBytes;
};

}  // namespace tolvane
