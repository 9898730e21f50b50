// The memory of one parsed text: the text itself, in which tags, attributes and contents stay, and its elements, in a
// few large blocks. Elements may move to other documents, so the store goes with the last of them, in whichever thread.
#pragma once
#include <atomic>
#include <memory>
#include <new>
#include <vector>

#include "core/bytes/data_buffer.h"
#include "xml/tree/tree_node.h"

namespace tolvane {

class NodeStore {
 public:
  struct ReleaseMaker {
    void operator()(NodeStore* store) const { store->release(kHeldByMaker - store->m_made); }
  };
  using Maker = std::unique_ptr<NodeStore, ReleaseMaker>;

  // So many zero bytes follow the text, for those who read it in whole vectors.
  static constexpr size_t kPadding = 16;

  static Maker create(DataBuffer& text);                         // takes the bytes
  static bool copyText(std::string_view text, DataBuffer& out);  // with room for the padding
  char* text() { return reinterpret_cast<char*>(m_text.getData()); }

  TreeNode* newNode(TreeInfo* document, uint8_t lockNumber) {
    if (m_used == m_capacity) addBlock();
    ++m_made;
    const uint32_t slot = m_used++;
    return new (m_nodes + slot) TreeNode(document, lockNumber, slot);
  }
  static NodeStore* of(const TreeNode& node) {
    if (node.m_slot == TreeNode::kAllocatedAlone) return nullptr;
    return reinterpret_cast<const Block*>(&node - node.m_slot)[-1].store;
  }
  void release(uint64_t nodes) {
    if ((m_alive -= nodes) == 0) delete this;
  }

 private:
  struct Block {  // its elements follow
    NodeStore* store;
    Block* earlier;
  };
  static constexpr uint64_t kHeldByMaker = uint64_t(1) << 62;

  NodeStore() = default;
  ~NodeStore();
  void addBlock();

  DataBuffer m_text;
  Block* m_block = nullptr;
  TreeNode* m_nodes = nullptr;
  uint32_t m_used = 0, m_capacity = 0;
  uint64_t m_made = 0;
  std::atomic<uint64_t> m_alive{kHeldByMaker};
};

}  // namespace tolvane
