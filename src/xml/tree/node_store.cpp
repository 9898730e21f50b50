/*
 * Takes over the bytes of a text, puts zero bytes behind them and hands out memory for its
 * elements from a chain of blocks, the newest first. The count of live elements starts at 2^62 for
 * the maker, which on leaving gives back all but the number of elements made. Whoever then brings
 * it to zero deletes the store.
 */
#include "xml/tree/node_store.h"

#include <algorithm>

#include "platform/large_pages.h"

namespace tolvane {

NodeStore::Maker NodeStore::create(DataBuffer& text) {
  Maker store(new NodeStore);
  store->m_text.setSecureFlag(text.isSecure());
  const size_t padded = size_t(text.getSize()) + kPadding;
  const bool ok = store->m_text.takeData(text) &&
                  (padded <= store->m_text.getCapacity() || store->m_text.reallocate(padded)) &&
                  store->m_text.appendCharN(0, kPadding);
  if (!ok) throw std::bad_alloc();
  return store;
}

bool NodeStore::copyText(std::string_view text, DataBuffer& out) {
  return out.reallocate(text.size() + kPadding) && out.append(text);
}

// Frees raw memory only: TreeNode::Delete runs the destructor of an element before it releases it
// here.
NodeStore::~NodeStore() {
  while (m_block) ::operator delete(std::exchange(m_block, m_block->earlier));
}

// The first block is sized by the text, since small documents come by the thousand.
void NodeStore::addBlock() {
  constexpr uint32_t kTextPerNode = 64, kFewest = 4, kMost = 1 << 19;
  // A text of 6,400 bytes gets 100 elements at first, then 200, 400 and so on up to 524,288.
  const uint32_t capacity = std::clamp(m_block ? m_capacity * 2 : m_text.getSize() / kTextPerNode, kFewest, kMost);
  const size_t size = sizeof(Block) + capacity * sizeof(TreeNode);
  void* memory = ::operator new(size);
  if (size >= kWorthLargePages) preferLargePages(memory, size);
  m_block = new (memory) Block{this, m_block};
  m_nodes = reinterpret_cast<TreeNode*>(m_block + 1);
  m_capacity = capacity;
  m_used = 0;
}

}  // namespace tolvane
